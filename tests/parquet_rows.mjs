// Prints what a parquet file says of its columns, and its rows, as a reader that is not DuckDB's sees them.
// `tools/install all` puts hyparquet into build/npm.
import { asyncBufferFromFile, parquetMetadataAsync, parquetReadObjects } from '../build/npm/hyparquet/src/node.js'

const file = await asyncBufferFromFile(process.argv[2])
const { schema } = await parquetMetadataAsync(file)
for (const { name, type, converted_type, logical_type } of schema.slice(1))
  console.log([name, type, converted_type, logical_type?.type].filter(Boolean).join(' '))
for (const row of await parquetReadObjects({ file }))
  console.log(JSON.stringify(Object.values(row), (_, x) => typeof x === 'bigint' ? Number(x) : x))

// Files whose names say that they hold a table as text: `get`, `cols`, `meta` and `select from` read them.
#pragma once

#include "mem/ref.h"

void q_formats_start();
ref q_io_resource_table(tal_t* source); // of csv, tsv, json, ndjson, jsonl and parquet files

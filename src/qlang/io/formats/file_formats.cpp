#include "qlang/io/formats/file_formats.h"

#include "qlang/io/files/named_files.h"
#include "qlang/io/files/set_get.h"
#include "qlang/io/formats/csv.h"
#include "qlang/io/formats/json.h"
#include "qlang/run/evaluation.h"
#include "vec/sym.h"

// Of csv, tsv, json, ndjson, jsonl and parquet files.
static ref q_io_resource_table(tal_t* source) {
    const std::string name = q_io_file_path(source);
    const std::string_view path = q_io_claim(name);
    if (path.ends_with(".csv")) return q_csv_read_table(source, 0);
    if (path.ends_with(".tsv")) return q_csv_read_table(source, '\t');
    if (path.ends_with(".json")) return q_json_read_table(source, q_json_framing::automatic);
    if (path.ends_with(".ndjson") || path.ends_with(".jsonl")) return q_json_read_table(source, q_json_framing::lines);
    if (!path.ends_with(".parquet")) return q_err(Q_ERR_TYPE);
    const ref none = tal_list_new(0);
    tal_t* args[] = {source, none, none};
    return q_apply_name(tal_sym_intern(".parquet.read"), args, 3);
}

void q_formats_start() { q_io_read_table = q_io_resource_table; }

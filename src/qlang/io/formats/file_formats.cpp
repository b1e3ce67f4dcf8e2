// One row says all about a format. `get`, `select` and `set` of files look here; boot/formats.q makes of it what scripts
// may add to: .h.tx, which `set`, `save` and downloads ask for the writer, and .h.ty, which responses ask for the content
// type.
#include "qlang/io/formats/file_formats.h"

#include <filesystem>

#include "qlang/io/files/file_format.h"
#include "qlang/io/formats/append_rows.h"
#include "qlang/io/formats/csv.h"
#include "qlang/io/formats/csv_write.h"
#include "qlang/io/formats/json.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/tables.h"
#include "runtime/file.h"
#include "vec/sym.h"

namespace {

ref read_csv(tal_t* file) { return q_csv_read_table(file, 0); }
ref read_tsv(tal_t* file) { return q_csv_read_table(file, '\t'); }
ref read_json(tal_t* file) { return q_json_read_table(file, q_json_framing::automatic); }
ref read_json_lines(tal_t* file) { return q_json_read_table(file, q_json_framing::lines); }
ref read_parquet(tal_t* file) {
    const ref none = tal_list_new(0);
    tal_t* args[] = {file, none, none};
    return q_apply_name(tal_sym_intern(".parquet.read"), args, 3);
}

failure write_csv(const std::string& path, tal_t* table) { return q_csv_write(path, table, ','); }
failure write_tsv(const std::string& path, tal_t* table) { return q_csv_write(path, table, '\t'); }

// DuckDB writes a file with the old rows and the new ones, which then takes the old one's place.
failure append_parquet(const std::string& path, tal_t* rows) {
    std::error_code gone;
    const std::filesystem::path place = std::filesystem::canonical(path, gone); // where a link leads
    if (gone) return q_err(Q_ERR_IO);
    const tal_new_file turn(place.c_str()); // others who add to it wait, and then read what we made
    if (!turn) return q_err(Q_ERR_IO);
    const std::string beside = place.parent_path() / ("." + place.filename().string() + ".more");
    const auto file = [](const std::string& name) { return tal_sym(tal_sym_intern(":" + name)); };
    const ref from = file(place), to = file(beside);
    tal_t* args[] = {from, rows, to};
    const ref written = q_apply_name(tal_sym_intern(".parquet.i.append"), args, 3);
    const auto rights = std::filesystem::status(place, gone).permissions();
    if (!written.failed() && !gone) std::filesystem::permissions(beside, rights, gone);
    if (!written.failed() && !gone && !tal_file_rename(beside.c_str(), place.c_str())) return {};
    std::filesystem::remove(beside, gone);
    return written.failed() ? written.share() : q_err(Q_ERR_IO);
}

constexpr q_file_format formats[] = {
    // clang-format off
    {"raw",     "application/octet-stream",       "enlist",       nullptr, nullptr, nullptr},
    {"json",    "application/json",               ".h.i.json",    read_json, q_json_write, q_json_append},
    {"jsonl",   "application/x-ndjson",           ".h.i.json",    read_json_lines, q_json_write, q_json_append},
    {"ndjson",  "application/x-ndjson",           ".h.i.json",    read_json_lines, q_json_write, q_json_append},
    {"csv",     "text/comma-separated-values",    ".h.cd",        read_csv, write_csv, q_csv_append},
    {"txt",     "text/plain",                     ".h.td",        nullptr, write_tsv, nullptr},
    {"tsv",     "text/tab-separated-values",      ".h.td",        read_tsv, write_tsv, q_csv_append},
    {"xml",     "text/plain",                     ".h.xd",        nullptr, nullptr, nullptr},
    {"xls",     "application/msexcel",            ".h.ed",        nullptr, nullptr, nullptr},
    {"parquet", "application/vnd.apache.parquet", ".h.i.parquet", read_parquet, nullptr, append_parquet},
    // clang-format on
};

} // namespace

void q_formats_start() { q_file_formats = formats; }

ref q_formats_fn(tal_t**, int64_t) {
    constexpr int64_t n = std::size(formats);
    ref columns[] = {tal_vec_of_len(TAL_SYM, n), tal_list_new(n), tal_vec_of_len(TAL_SYM, n)};
    for (int64_t i = 0; i < n && !columns[0].failed() && !columns[2].failed(); ++i) {
        tal_data<int64_t>(columns[0])[i] = tal_sym_intern(formats[i].ending);
        columns[1] = tal_list_push(std::move(columns[1]), tal_charv(formats[i].content_type));
        tal_data<int64_t>(columns[2])[i] = tal_sym_intern(formats[i].writer);
    }
    return q_table_of({"ending", "content_type", "writer"}, columns);
}

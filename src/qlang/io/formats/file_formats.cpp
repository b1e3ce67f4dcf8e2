// One row says all about a format. `get`, `select` and `set` of files look here; boot/formats.q makes of it what scripts
// may add to: .h.tx, which `set`, `save` and downloads ask for the writer, and .h.ty, which responses ask for the content
// type.
#include "qlang/io/formats/file_formats.h"

#include "qlang/io/files/file_format.h"
#include "qlang/io/files/named_files.h"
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
// The reader is a q function that is looked up by name at each call, so it has to be defined by
// then. Both of its other arguments are given as empty lists.
ref read_parquet(tal_t* file) {
    const ref none = tal_list_new(0);
    tal_t* args[] = {file, none, none};
    return q_apply_name(tal_sym_intern(".parquet.read"), args, 3);
}

failure write_csv(const std::string& path, tal_t* table) { return q_csv_write(path, table, ','); }
failure write_tsv(const std::string& path, tal_t* table) { return q_csv_write(path, table, '\t'); }

ref file_symbol(const std::string& path) { return tal_sym(tal_sym_intern(":" + path)); }

// DuckDB writes to a file of ours, which then takes the place of the old one, with its owner and rights. Others who write
// there wait meanwhile, and then go on from what we made.
template <class F>
failure write_beside(const std::string& path, F&& write) {
    // Asked before any directory is made, so that a refused path leaves no new directories behind.
    if (failure refused = q_io_write_refused(path)) return refused;
    if (!q_io_mkdir_parents(path)) return q_io_error(path);
    tal_new_file file(path.c_str());
    if (!file) return q_io_error(path);
    // Without a separate place to write to, the writer gets the path itself.
    const ref to = file_symbol(file.place().empty() ? path : file.place()), written = write(to);
    // Returning here skips take_place, so when the writer fails its output is not put in place of
    // the old file.
    if (written.failed()) return written.share();
    // The order counts: the new file takes its place only after `finish` has answered zero.
    // Anything else from either step becomes an error for the path.
    return file.finish() || file.take_place() ? failure(q_io_error(path)) : failure();
}

failure write_parquet(const std::string& path, tal_t* table) {
    const ref file = file_symbol(path), none = tal_list_new(0);
    tal_t* args[] = {file, table, none};
    const ref written = q_apply_name(tal_sym_intern(".parquet.write"), args, 3);
    return written.failed() ? failure(written.share()) : failure();
}

failure append_parquet(const std::string& path, tal_t* rows) {
    return write_beside(path, [&](tal_t* to) {
        // The old file is read as `from` while old and new rows together are written to `to`. That
        // is why this goes through write_beside, while write_parquet, which needs no old content,
        // passes the path on directly.
        const ref from = file_symbol(path);
        tal_t* args[] = {from, rows, to};
        return q_apply_name(tal_sym_intern(".parquet.i.append"), args, 3);
    });
}

// The ending comes first, then the content type and the name of the q function that makes the
// text, then the native functions that read, write and append. A nullptr means that there is no
// such native function: "txt" shares its writer with "tsv" but can be neither read nor appended to
// by this table.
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
    {"parquet", "application/vnd.apache.parquet", ".h.i.parquet", read_parquet, write_parquet, append_parquet},
    // clang-format on
};

} // namespace

// Has to run before anything looks a format up through q_file_formats. The table lives as long as
// the program, so it can be pointed to without a copy.
void q_formats_start() { q_file_formats = formats; }

// `write` is called with one argument, the file symbol of the place it should fill. On success the
// answer is the file that was asked for, not what `write` returned.
ref q_beside_fn(tal_t* file, tal_t* write) {
    if (!q_io_is_fsym(file)) return q_err(Q_ERR_TYPE);
    if (failure problem = write_beside(q_io_file_path(file), [&](tal_t* to) { return q_apply1(write, to); }))
        return problem;
    return share(file);
}

ref q_formats_fn(tal_t**, int64_t) {
    constexpr int64_t n = std::size(formats);
    // Symbols are held as their interned numbers, so the outer two columns are filled in place.
    // Content types are character vectors and need a general list.
    ref columns[] = {tal_vec_of_len(TAL_SYM, n), tal_list_new(n), tal_vec_of_len(TAL_SYM, n)};
    for (int64_t i = 0; i < n && !columns[0].failed() && !columns[2].failed(); ++i) {
        tal_data<int64_t>(columns[0])[i] = tal_sym_intern(formats[i].ending);
        columns[1] = tal_list_push(std::move(columns[1]), tal_charv(formats[i].content_type));
        tal_data<int64_t>(columns[2])[i] = tal_sym_intern(formats[i].writer);
    }
    return q_table_of({"ending", "content_type", "writer"}, columns);
}

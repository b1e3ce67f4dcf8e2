// `set` and `get` of files: the ending of the name, and a slash behind it, say how a value is kept.
#include "qlang/io/files/set_get.h"

#include <optional>

#include "interpreter/function.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/file_format.h"
#include "qlang/io/files/file_words.h"
#include "qlang/io/files/stored_table.h"
#include "qlang/io/files/text_source.h"
#include "qlang/run/call.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/value_of.h"
#include "qlang/values/damage.h"
#include "qlang/values/globals.h"
#include "qlang/values/provided_names.h"

namespace {

// Stores values in files and variables and gets them back, choosing the way by the form of the
// target. `q_io_set` hands files to `set_target`, which formats a table by the file's ending or
// goes through `set_file` to the binary writers. `q_io_get` tries the table formats before the
// binary reader. `q_dotq_change_fn` changes a stored value through `q_io_change_by`, or gets it,
// applies the function and sets the result. Failures travel as values, so they are tested before
// the next step. The assignment here hooks `q_io_get` into `q_outside` during static
// initialisation.
[[maybe_unused]] const bool installed = (q_outside.get = q_io_get, true);

// What stands behind the last point of a path; hidden files have no ending.
std::string_view ending_of(std::string_view path) {
    const size_t at = path.find_last_of("./");
    // `db/t.csv` gives `csv`. In `db.old/t` the last match is the slash, so the point in the
    // directory's name does not count; `db/.d` and `t.` have no ending either.
    if (at == path.npos || path[at] == '/' || at + 1 == path.size() || at == 0 || path[at - 1] == '/') return {};
    return path.substr(at + 1);
}

// The format of files that are read as a table, which no binary file pretends to be; null for other endings.
const q_file_format* table_format(std::string_view ending) {
    const q_file_format* format = q_file_format_of(ending);
    // A format that can be written but not read counts as none here.
    return format && format->read ? format : nullptr;
}

// The formatter that `.h.tx` has for files with this ending.
std::optional<ref> formatter(std::string_view ending) {
    const tal_t* all = ending.empty() ? nullptr : q_env_get(tal_sym_intern(".h.tx"));
    if (!all || all->type != TAL_DICT || tal_dict_keys(all)->type != TAL_SYM) return std::nullopt;
    const ref name = tal_sym(tal_sym_intern(ending));
    // Looking for the key first keeps an ending without a formatter apart from whatever value the
    // dictionary holds.
    if (tal_dict_find_sym(all, name->i64) < 0) return std::nullopt;
    return tal_dict_get(all, name);
}

ref set_file(tal_t* target, tal_t* value, const q_io_zip_how& how, const std::string& domain = "") {
    const std::string path = q_io_file_path(target);
    if (path.empty()) return q_err(Q_ERR_TYPE);
    // A closing slash asks for a directory of columns, so the value must yield a table. Without it
    // the value is written as it is, and `domain` plays no part.
    const ref table = path.ends_with('/') ? q_provided_table(value) : ref();
    if (table.failed()) return table.share();
    if (failure problem =
            path.ends_with('/') ? q_splay_write(path, domain, table, how) : q_wirefile_write(path, value, how))
        return problem;
    return share(target);
}

ref set_target(tal_t* x, tal_t* y) {
    // (file;log2 of the block;algorithm;level). This goes straight to `set_file`, so the ending is
    // not consulted: even `t.csv` gets the binary form when compression is given.
    if (x->type == TAL_LIST && x->len == 4 && q_io_is_fsym(tal_items(x)[0])) {
        q_io_zip_how how;
        tal_t** item = tal_items(x);
        if (!q_type_strict_i64(item[1], &how.log2_block) || !q_type_strict_i64(item[2], &how.algorithm) ||
            !q_type_strict_i64(item[3], &how.level)) {
            return q_err(Q_ERR_TYPE);
        }
        return set_file(item[0], y, how);
    }
    if (x->type == TAL_SYM && x->len == 2) { // (directory;domain)
        const ref directory = collection_elem(x, 0), domain = collection_elem(x, 1);
        if (!q_io_is_fsym(directory) || !q_io_is_fsym(domain)) return q_err(Q_ERR_NYI);
        const std::string symbols = q_io_file_path(domain);
        // Without its closing slash the directory would be taken for a plain file by `set_file`,
        // and the domain would be silently dropped.
        if (!q_io_file_path(directory).ends_with('/') || symbols.empty()) return q_err(Q_ERR_TYPE);
        return set_file(directory, y, q_wirefile_default_zip(), symbols);
    }
    if (!q_io_is_fsym(x)) return q_err(Q_ERR_NYI);
    const std::string_view ending = ending_of(tal_sym_text(x->i64));
    // Handled ahead of `.h.tx`, so a formatter there for this ending has no effect.
    if (ending == "parquet") { // it may be a table that DuckDB has already
        if (failure problem = q_file_format_of(ending)->write(q_io_file_path(x), y)) return problem;
        return share(x);
    }
    const std::optional<ref> format = formatter(ending);
    // An ending that `q_io_get` would read as a table is refused, since binary data under such a
    // name could not be read back. Other names, and directories with their closing slash, go to
    // the binary writers.
    if (!format) return table_format(ending) ? q_err(Q_ERR_NYI) : set_file(x, y, q_wirefile_default_zip());
    const ref table = q_provided_table(y);
    if (table.failed()) return table.share();
    if (!q_type_is_table(table))
        return q_err_why(Q_ERR_TYPE, "file " + q_io_file_path(x) + " takes a table without keys, as 0! makes it");
    const q_file_format* known = q_file_format_of(ending);
    // The built-in writer stands in for the formatter while `.h.tx` still holds the very object
    // that the writer's name has. The comparison is by identity, so a replaced entry is applied
    // instead.
    const bool is_own = known && known->write && q_env_peek(tal_sym_intern(known->writer)) == format->get();
    if (is_own && !q_io_is_address(q_io_file_path(x))) {
        if (failure problem = known->write(q_io_file_path(x), table)) return problem;
        return share(x);
    }
    const ref text = q_apply1(*format, table);
    if (text.failed()) return text.share();
    // Remote targets take text but not bytes, and the writing is left to a function called by
    // name.
    if (q_io_is_remote(q_io_file_path(x))) {
        if (text->type == TAL_U8) return q_err(Q_ERR_NYI);
        tal_t* args[] = {x, text.get()};
        return q_apply_name(tal_sym_intern(".duckdb.i.write0"), args, 2);
    }
    // A formatter may also return something other than one vector of bytes or characters;
    // `q_io_filetext` then does the writing.
    if (text->type != TAL_U8 && text->type != TAL_CHARV) return q_io_filetext(x, text);
    if (failure problem = q_io_write_all(q_io_file_path(x), {{tal_data<uint8_t>(text), size_t(text->len)}}))
        return problem;
    return share(x);
}

} // namespace

// Null means that the path has no readable table format, which the functions that change files in
// place require.
const q_file_format* q_io_format(std::string_view path) { return table_format(ending_of(path)); }

ref q_io_set(tal_t* x, tal_t* y) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (!y) return q_err(Q_ERR_TYPE);
    // These names are served by `q_provided` and must be sorted out before `set_target` would
    // treat them as files.
    if (q_is_vl(x)) return q_provided.set(x->i64, y);
    return q_catch_full([&] { return set_target(x, y); });
}

ref q_io_get(int64_t name) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const ref symbol = tal_sym(name);
    if (q_is_vl(symbol)) return q_provided.get(name);
    const std::string path = q_io_file_path(symbol);
    if (path.empty()) return q_err(Q_ERR_TYPE);
    // The ending decides before any binary read. An address without a table format ends in 'type
    // below, never reaching the binary reader.
    if (const q_file_format* format = table_format(ending_of(q_io_claim(path)))) return format->read(symbol);
    if (q_io_is_address(path)) return q_err(Q_ERR_TYPE);
    ref value = q_wirefile_read_column(path);
    // Only 'type leads on to the explanation below; a value or any other error goes back
    // unchanged.
    if (!q_err_is(value, Q_ERR_TYPE)) return value;
    const ref head = q_io_read_slice(path, 0, q_text_head);
    // The start of the file is looked at just to word the error. If that read fails too, `other`
    // stays empty and the general message is used.
    const std::string other = head.failed() ? "" : q_text_unread(path, chars_of(head));
    return q_err_why(Q_ERR_TYPE,
                     "file " + (other.empty() ? path + " was not written by set; read0 reads lines" : other));
}

// `x set y`: a variable, or a file when the symbol begins with a colon.
ref q_setg(tal_t* x, tal_t* y) {
    // Whatever is not a single symbol, such as the lists for compression or a domain, also goes to
    // `q_io_set`.
    if (x->type != -TAL_SYM || tal_sym_text(x->i64).starts_with(':')) return q_io_set(x, y);
    if (tal_sym_text(x->i64).empty()) return q_err(Q_ERR_TYPE);
    // Asked before the assignment, so that a failure leaves the variable as it was.
    if (failure damage = q_damage()) return damage;
    if (failure problem = q_env_handle_set(x->i64, y)) return problem;
    return share(x);
}

ref q_io_change_by(tal_t* file, const std::function<ref(tal_t*)>& statement) {
    // An empty path stands for every target that is no ordinary file, so one test refuses them
    // together with files of a table format.
    const std::string path = q_io_is_fsym(file) && !q_is_vl(file) ? q_io_file_path(file) : "";
    if (path.empty() || q_io_format(path)) return q_err(Q_ERR_NYI);
    if (failure problem = q_catch_full([&] { return q_stored_change(path, statement); })) return problem;
    return share(file);
}

ref q_dotq_change_fn(tal_t* name, tal_t* f) {
    if (name->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    // Files with a table format, such as one read by its ending, skip this branch: they are read
    // whole, changed and set again below.
    if (q_io_is_fsym(name) && !q_is_vl(name) && !q_io_format(q_io_file_path(name)))
        return q_io_change_by(name, [&](tal_t* value) { return q_apply1(f, value); });
    const ref old = q_eval_value(name);
    if (!old.failed() && !q_io_is_fsym(name) && q_type_is_mounted(old))
        return q_err(Q_ERR_SPLAY); // no file would change
    // When the old value cannot be had, its error passes through `now` and `done`, and neither `f`
    // nor `q_setg` is called.
    const ref now = old.failed() ? old.share() : q_apply1(f, old);
    const ref done = now.failed() ? now.share() : q_setg(name, now);
    return done.failed() ? done.share() : share(name);
}

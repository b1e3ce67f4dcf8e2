/*
 * Makes the variable that an enumeration looks into agree with the list file its positions were
 * written for. When a column is read, q_symbols_resolve finds the file and bind_file compares,
 * sets or extends the variable; if that holds some other list, the column comes back as plain
 * symbols. `agreed` remembers for a variable which state of the file it was matched with, so later
 * columns need no full comparison, and `in_use` has the variables that q_symbols_stay answers for.
 * q_dotq_en_fn goes the other way: it brings a table's symbols into the file, then binds the
 * variable.
 */
#include "qlang/io/files/symbol_variable.h"

#include <filesystem>
#include <map>
#include <set>

#include "interpreter/function.h"
#include "ops/rows/gather.h"
#include "ops/rows/write.h"
#include "qlang/io/files/symbol_file.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/run/evaluation.h"
#include "qlang/text/tokens.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"

namespace {

std::set<int64_t> in_use; // the variables that columns from files stand on

// A variable that begins with just what a file holds, as nobody need compare again: the reference keeps others from
// changing the list where it lies.
struct agreement {
    ref list;
    tal_file_stamp file;
    q_column_list names; // of the file

    // Names that were added to the file since then go behind the list.
    bool holds(int64_t variable, const tal_file& from, const tal_file_stamp& now) {
        if (!list || q_env_peek(variable) != list.get()) return false;
        if (file == now) return true;
        if (!names.fits(from, now)) return false;
        const ref texts = q_io_read_open(from, q_symbols_begin + names.bytes);
        const ref more = texts.failed() ? texts.share() : q_symbols_in({tal_data<uint8_t>(texts), size_t(texts->len)});
        if (more.failed() || (more->len && !extend(variable, more))) return false;
        if (more->len)
            names = q_list_start(from, now, names.names + more->len, names.bytes + bytes_of(more, more->len));
        file = now;
        return true;
    }
    bool extend(int64_t variable, tal_t* more) {
        // A variable longer than the known part has symbols of its own where the file's new ones
        // belong: 5 items against 3 names cannot be extended.
        if (list->len != names.names || !takes_items(list, more)) return false;
        // Both references are given up, this one and the variable's, so that the list can grow
        // where it lies.
        ref own = std::move(list);
        q_env_take(variable, own);
        const failure no_room = replace(own, with_room(std::move(own), more->len));
        if (!no_room) append_vector(own, more);
        // q_env_set comes first in the test, so the variable is set again even when there was no
        // room.
        if (q_env_set(variable, own) || no_room) return false;
        list = share(q_env_peek(variable));
        return true;
    }
    static int64_t bytes_of(const tal_t* symbols, int64_t n) {
        // Starts at n for the zero behind each text: a and bc take 2 + 1 + 2 = 5 bytes, and
        // holds() goes on reading behind them.
        int64_t bytes = n;
        for (int64_t i = 0; i < n; ++i) bytes += int64_t(tal_sym_text(tal_sym_at(symbols, i)).size());
        return bytes;
    }
};
std::map<int64_t, agreement> agreed; // by variable

bool begins_with(const tal_t* list, const tal_t* start) {
    bool same = list->len >= start->len;
    for (int64_t i = 0; same && i < start->len; ++i) same = tal_sym_at(list, i) == tal_sym_at(start, i);
    return same;
}

enum class binding : uint8_t { done, other_list, failed };

// The list becomes the variable that enumerations look into, if that is unbound or holds a part of it.
binding bind(int64_t name, tal_t* list, failure* problem) {
    if (!q_env_ident_ok(tal_sym_text(name)) || q_registry_is_reserved(name)) return binding::other_list;
    const tal_t* held = q_env_peek(name);
    if (held && held->type != TAL_SYM) return binding::other_list;
    // Held a b c and file a b: the variable stays as it is. Held a b and file a b c: it gets the
    // longer list. Held a x: other_list, and nothing is changed.
    if (!held || !begins_with(held, list)) {
        if (held && !begins_with(list, held)) return binding::other_list;
        if ((*problem = q_env_set(name, list))) return binding::failed;
    }
    in_use.insert(name);
    return binding::done;
}

// `read`: the file's list, where it had to be read.
binding bind_file(int64_t name, const std::string& path, const tal_file& file, ref* read, failure* problem) {
    // Taken before the file is read, so that a change during reading shows as a different stamp
    // next time.
    const tal_file_stamp now = tal_file_stamp::of(file);
    if (agreed[name].holds(name, file, now)) return binding::done;
    const q_symbol_places* known = q_symbols_known(now);
    int64_t count = known && known->begins(q_env_peek(name)) ? known->count : -1;
    if (count >= 0) {
        in_use.insert(name);
    } else {
        *read = q_wirefile_read_column(path);
        if (read->failed()) return *problem = read->share(), binding::failed;
        if ((*read)->type != TAL_SYM) return *problem = q_err(Q_ERR_CORRUPT), binding::failed;
        q_symbol_places places;
        places.learn(now, *read);
        q_symbols_keep(std::move(places));
        count = (*read)->len;
        // For other_list no agreement is noted, and `read` keeps the file's list for the caller to
        // look symbols up in.
        if (const binding done = bind(name, *read, problem); done != binding::done) return done;
    }
    ref held = share(q_env_peek(name));
    const int64_t bytes = agreement::bytes_of(held, count);
    agreed[name] = {std::move(held), now, q_list_start(file, now, count, bytes)};
    return binding::done;
}

} // namespace

ref q_symbols_missing(const std::string& directory, const q_data_file& column, std::string list) {
    if (!column.list.place.empty()) list = directory + column.list.place;
    if (list.empty()) list = directory + "../" + column.domain;
    const std::string here = tal_path_absolute("./");
    // /w/db/t/../sym becomes /w/db/sym here, and then db/sym when the process runs in /w/.
    list = std::filesystem::path(list).lexically_normal().string();
    if (list.starts_with(here)) list.erase(0, here.size());
    return tal_error("corrupt", "%s has names that are not in %s", column.path.c_str(), list.c_str());
}

failure q_symbols_place(const std::string& directory, const q_data_file& column, std::string* path) {
    path->clear();
    if (column.domain.empty()) return {};
    std::string refused;
    *path = column.list.find(directory, column.domain, &refused).path;
    if (!path->empty()) return {};
    // A new list would give the positions that are already there other symbols. Only a column
    // without rows that names no list, and for which none was refused, may start one.
    if (column.list || column.count || !refused.empty()) return q_symbols_missing(directory, column, refused);
    *path = q_symbol_path(directory, column.domain);
    return {};
}

ref q_symbols_resolve(const std::string& directory, const q_data_file& column_file, ref column) {
    const int64_t name = q_enum_domain(column);
    const q_column_list& said = column_file.list;
    std::string refused;
    const q_found_list found = said.find(directory, column_file.domain, &refused);
    if (!found) {
        // Without a file, the variable may be bound by hand.
        const bool is_there = said.place.empty() ? !refused.empty() : q_is_stored(directory + said.place);
        if (!is_there && (!said || said.fits(q_env_peek(name)))) return column;
        return q_symbols_missing(directory, column_file, refused);
    }
    ref list;
    failure problem;
    const binding bound = bind_file(name, found.path, found.file, &list, &problem);
    if (bound == binding::failed) return problem;
    // The file's count, not the variable's. With 3 names in the file and 5 in the variable,
    // position 3 would show the variable's fourth symbol, so the loop below refuses it.
    const int64_t names = bound == binding::done ? agreed[name].names.names : list->len;
    if (bound == binding::done && (said || q_env_peek(name)->len == names)) {
        if (!said) q_enum_doubt(name);
        return column;
    }
    // What the file's list lacks is not what the variable has there.
    for (int64_t position : items<int64_t>(column))
        if (position >= names) return q_symbols_missing(directory, column_file, found.path);
    if (bound == binding::done) return column;
    // The variable holds another list, so the positions are replaced by the symbols that the file
    // has there, and the attribute is carried over.
    return q_attr_believed(gather(list, tal_data<int64_t>(column), column->len), q_enum_attr(column));
}

// Whether `name` has to keep its list when `list` is offered. With a b held, a b c may take its
// place; a gives true with `other` false, and b a gives true with `other` true. `other` is not set
// when the answer is false.
bool q_symbols_stay(int64_t name, const tal_t* list, bool* other) {
    const tal_t* held = in_use.contains(name) ? q_env_peek(name) : nullptr;
    if (!held || held->type != TAL_SYM || (list->type == TAL_SYM && begins_with(list, held))) return false;
    *other = list->type != TAL_SYM || !begins_with(held, list);
    return true;
}

// The list of a file becomes the variable of its name. False in `bound`: that holds another one, and stays.
static failure q_symbols_bind(const std::string& path, const tal_file& list, bool* bound) {
    ref read;
    failure problem;
    const int64_t name = tal_sym_intern(q_name_in_folder(path));
    *bound = bind_file(name, path, list, &read, &problem) == binding::done;
    return problem;
}

// All three are kept by symbol id, which means nothing once the symbols are gone.
void q_symbols_forget() {
    q_symbol_places_forget();
    agreed.clear();
    in_use.clear();
}

// The table with its symbols enumerated over the list in `directory/sym`. They stay plain where the variable `sym` is
// another database's.
ref q_dotq_en_fn(tal_t* x, tal_t* given) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const ref table = q_provided_table(given);
    if (table.failed()) return table.share();
    if (!q_io_is_fsym(x) || !q_type_is_table(table)) return q_err(Q_ERR_TYPE);
    return q_catch_full([&]() -> ref {
        std::string path = q_io_file_path(x);
        if (!path.empty() && !path.ends_with('/')) path += '/';
        path += "sym";
        q_symbol_files lists;
        // The lock is held from here on, so others that take it cannot add symbols between giving
        // out positions and writing the texts.
        failure problem = lists.open({path});
        if (problem) return problem;
        q_symbol_file& symbols = *lists[0];
        ref out = q_table_map_cols(table, [&](tal_t* column) {
            return column->type == TAL_SYM ? q_attr_carried(symbols.enumerate(column), q_attr_letter(column))
                                           : share(column);
        });
        if (out.failed()) return out;
        bool bound = false;
        // Written before it is bound, because bind_file() takes the names from the file.
        problem = lists.commit();
        if (!problem) problem = q_symbols_bind(path, symbols.opened(), &bound);
        if (problem) return problem;
        return bound ? std::move(out) : table.share();
    });
}

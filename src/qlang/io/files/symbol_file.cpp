#include "qlang/io/files/symbol_file.h"

#include <algorithm>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

#include "interpreter/function.h"
#include "ops/rows/gather.h"
#include "ops/rows/write.h"
#include "qlang/io/files/attribute_note.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/run/evaluation.h"
#include "qlang/text/tokens.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "runtime/file.h"

namespace {

// Of the list used last: most work goes to one database.
q_symbol_places last_list;
std::set<int64_t> in_use; // the variables that columns from files stand on

// A variable that begins with just what a file holds, as nobody need compare again: the reference keeps others from
// changing the list where it lies.
struct {
    int64_t name = -1;
    ref list;
    q_symbol_places::stamp file;
    int64_t count = 0; // in the file

    bool is(int64_t variable, const q_symbol_places::stamp& now) const {
        return name == variable && list && file == now && q_env_peek(name) == list.get();
    }
    // Texts that were added to the file since then go behind the list.
    bool follow(int64_t variable, const q_symbol_places::stamp& now, const tal_file& from) {
        uint8_t last = 1;
        const bool grown = is(variable, {now.device, now.inode, file.size, file.changed_ns}) && now.size > file.size &&
                           list->len == count && q_io_read_at(from.get(), &last, 1, file.size - 1) == 1 && !last;
        if (!grown) return false;
        const ref texts = q_io_read_open(from, file.size);
        const ref more = texts.failed() ? texts.share() : q_symbols_in({tal_data<uint8_t>(texts), size_t(texts->len)});
        return !more.failed() && extend(more, now);
    }
    bool extend(tal_t* more, const q_symbol_places::stamp& now) {
        if (!takes_items(list, more)) return false;
        ref own = std::move(list);
        q_env_take(name, own);
        const failure no_room = replace(own, with_room(std::move(own), more->len));
        if (!no_room) append_vector(own, more);
        if (q_env_set(name, own) || no_room) return false;
        list = share(q_env_peek(name));
        count += more->len;
        file = file.size + bytes_of(more, more->len) == now.size ? now : q_symbol_places::stamp();
        return true;
    }
    // `n` symbols are in the file, unless somebody has added to it since it was looked at.
    void remember(int64_t variable, const q_symbol_places::stamp& now, int64_t n) {
        name = variable;
        list = share(q_env_peek(variable));
        count = n;
        file = q_symbols_begin + bytes_of(list, n) == now.size ? now : q_symbol_places::stamp();
    }

private:
    static int64_t bytes_of(const tal_t* symbols, int64_t n) {
        int64_t bytes = n;
        for (int64_t i = 0; i < n; ++i) bytes += int64_t(tal_sym_text(tal_sym_at(symbols, i)).size());
        return bytes;
    }
} agreed;

bool is_file(const std::string& path) { return tal_path_is(path.c_str()) == TAL_PATH_FILE; }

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
    if (!held || !begins_with(held, list)) {
        if (held && !begins_with(list, held)) return binding::other_list;
        if ((*problem = q_env_set(name, list))) return binding::failed;
    }
    in_use.insert(name);
    return binding::done;
}

} // namespace

std::string q_symbol_path(std::string_view directory) {
    while (directory.ends_with('/')) directory.remove_suffix(1);
    return std::string(directory.substr(0, directory.rfind('/') + 1)) + "sym";
}

// It stands beside the directory or in one above. When there is none yet: beside.
std::string q_symbol_path(const std::string& directory, int64_t name) {
    const std::string last(tal_sym_text(name)), beside = q_symbol_path(directory);
    std::string above = tal_path_absolute(directory);
    for (int up = 0; up < 4; ++up) {
        while (above.size() > 1 && above.ends_with('/')) above.pop_back();
        const size_t slash = above.rfind('/');
        if (slash == above.npos) break;
        above.resize(slash + 1);
        if (is_file(above + last)) return above + last;
    }
    return beside.substr(0, beside.size() - 3) + last;
}

ref q_symbols_resolve(const std::string& directory, ref column) {
    const int64_t name = q_enum_domain(column);
    const std::string path = q_symbol_path(directory, name);
    const tal_file file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    const auto now = q_symbol_places::stamp_of(file);
    if (!is_file(path) || (file && now.size == 0)) return column; // the variable may be bound by hand
    if (agreed.is(name, now) || agreed.follow(name, now, file)) return column;
    if (now == last_list.file && last_list.begins(q_env_peek(name))) {
        in_use.insert(name);
        agreed.remember(name, now, last_list.count);
        return column;
    }
    const ref list = q_wirefile_read_column(path);
    if (list.failed()) return list.share();
    if (list->type != TAL_SYM) return q_err(Q_ERR_CORRUPT);
    last_list.learn(now, list);
    failure problem;
    switch (bind(name, list, &problem)) {
    case binding::done: agreed.remember(name, now, list->len); return column;
    case binding::failed: return problem;
    case binding::other_list: break;
    }
    const ref positions = q_enum_positions(column);
    if (positions.failed()) return positions.share();
    return q_attr_believed(gather(list, tal_data<int64_t>(positions), positions->len), q_enum_attr(column));
}

bool q_symbols_stay(int64_t name, const tal_t* list, bool* other) {
    const tal_t* held = in_use.contains(name) ? q_env_peek(name) : nullptr;
    if (!held || held->type != TAL_SYM || (list->type == TAL_SYM && begins_with(list, held))) return false;
    *other = list->type != TAL_SYM || !begins_with(held, list);
    return true;
}

q_symbol_places::stamp q_symbol_places::stamp_of(const tal_file& file) {
    struct stat now;
    if (!file || fstat(file.get(), &now) != 0) return {};
    const int64_t ns = now.st_mtim.tv_sec * 1'000'000'000 + now.st_mtim.tv_nsec;
    return {int64_t(now.st_dev), int64_t(now.st_ino), now.st_size, ns};
}

void q_symbol_places::learn(const stamp& of, tal_t* list) {
    file = of;
    count = list->len;
    places.assign(tal_sym_count(), 0);
    for (int64_t i = count; i > 0; --i) places[size_t(tal_sym_at(list, i - 1))] = uint32_t(i); // the first place counts
}

bool q_symbol_places::begins(const tal_t* list) const {
    if (!list || list->type != TAL_SYM || list->len < count) return false;
    for (int64_t i = 0; i < count; ++i) {
        const size_t id = size_t(tal_sym_at(list, i));
        if (id >= places.size() || places[id] != uint32_t(i + 1)) return false;
    }
    return true;
}

failure q_symbol_file::open(const std::string& at) {
    if (file) return {};
    if (failure problem = q_io_write_refused(at)) return problem;
    if (!q_io_mkdir_parents(at)) return q_err(Q_ERR_IO);
    path = at;
    name = tal_sym_intern(std::string_view(path).substr(path.rfind('/') + 1));
    file = tal_file_open_locked(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_CREATE | TAL_FILE_REGULAR);
    if (!file) return q_err(Q_ERR_IO);
    const auto stamp = q_symbol_places::stamp_of(file);
    if (stamp.size && stamp == last_list.file) {
        known = std::exchange(last_list, {});
        return {};
    }
    known.file.size = stamp.size;
    q_data_file f;
    f.file = std::move(file);
    ref list;
    if (stamp.size) {
        if (failure problem = f.open(path)) return problem;
        if (f.kind != q_data_file::object || f.type != TAL_SYM) return q_err(Q_ERR_TYPE);
        list = f.read();
        int64_t none;
        if (!f.zipped) known.file.size = f.whole_end(q_symbols_begin, &none);
    } else {
        list = tal_column_new(TAL_SYM, 0);
    }
    file = std::move(f.file);
    if (list.failed()) return list.share();
    known.learn({stamp.device, stamp.inode, known.file.size, stamp.changed_ns}, list);
    return {};
}

ref q_symbol_file::positions_of(tal_t* symbols) {
    ref positions = tal_vec_of_len(TAL_I64, symbols->len);
    if (positions.failed()) return positions;
    known.places.resize(std::max<size_t>(known.places.size(), tal_sym_count()));
    for (int64_t i = 0; i < symbols->len; ++i) {
        const int64_t id = tal_sym_at(symbols, i);
        uint32_t& place = known.places[size_t(id)];
        if (!place) {
            added.push_back(id);
            place = uint32_t(known.count + int64_t(added.size()));
        }
        tal_data<int64_t>(positions)[i] = int64_t(place) - 1;
    }
    return q_enum_stamp(std::move(positions), name);
}

ref q_symbol_file::enumerate(tal_t* column) {
    if (column->type == TAL_SYM) return positions_of(column);
    tal_t* list = q_enum_domain(column) == name ? q_env_peek(name) : nullptr;
    if (added.empty() && known.begins(list)) {
        const ref all = positions_of(list);
        if (all.failed()) return all.share();
        if (known.count + int64_t(added.size()) == list->len) return share(column); // no symbol stands there twice
    }
    const ref symbols = q_enum_decay(column);
    return symbols.failed() ? symbols.share() : positions_of(symbols);
}

failure q_symbol_file::commit() {
    if (!file || (known.file.size && added.empty())) return {};
    constexpr int attribute_at = 3; // cleared: with more behind it, a sorted list need not be sorted
    const int64_t size = known.file.size;
    std::string texts(size ? 0 : 8, '\0');
    if (!size) texts.replace(0, 3, "\xff\x01\x0b");
    for (int64_t id : added) {
        if (!q_put_symbol(tal_sym_text(id), &texts)) return q_err(Q_ERR_DOMAIN);
    }
    q_io_zip_how how;
    failure problem;
    if (size) problem = q_io_zip_setting(path, &how);
    if (problem) return problem;
    if (how.algorithm) {
        const ref old = q_io_read_open(file);
        if (old.failed()) return old.share();
        tal_data<uint8_t>(old)[attribute_at] = 0;
        q_file_image whole;
        whole.head = q_chars({tal_data<uint8_t>(old), size_t(old->len)});
        whole.items = q_bytes(texts);
        q_io_batch batch;
        problem = q_wirefile_put(batch, path, whole, how);
        if (!problem) problem = batch.commit();
        if (problem) return problem;
    } else {
        // A new file has to keep its name, too.
        const std::string above = path.substr(0, path.rfind('/') + 1) + ".";
        const bool added_whole = (size || !tal_file_sync_dir(above.c_str())) &&
                                 (!size || !tal_file_write_at(file, "", 1, attribute_at)) &&
                                 ftruncate(file.get(), size) == 0 &&
                                 !tal_file_write_at(file, texts.data(), texts.size(), size) && !tal_file_sync(file);
        if (!added_whole) return ftruncate(file.get(), size) == 0 ? q_err(Q_ERR_IO) : q_err(Q_ERR_CORRUPT);
    }
    if (agreed.is(name, known.file) && agreed.list->len == known.count)
        committed = tal_vec_from_raw(TAL_SYM, added.data(), int64_t(added.size()));
    known.count += int64_t(added.size());
    added.clear();
    known.file = how.algorithm ? q_symbol_places::stamp() : q_symbol_places::stamp_of(file);
    return {};
}

q_symbol_file::~q_symbol_file() {
    if (!file) return;
    struct stat about;
    if (fstat(file.get(), &about) == 0 && about.st_size == 0) unlink(path.c_str()); // for a list that was never written
    else if (added.empty() && known.count) last_list = std::move(known);
}

failure q_symbol_file::bind() {
    bound = true;
    if (agreed.is(name, known.file)) return {};
    if (committed && !committed.failed() && agreed.extend(committed, known.file)) return {};
    if (known.begins(q_env_peek(name))) {
        agreed.remember(name, known.file, known.count);
        return {};
    }
    const ref list = q_wirefile_read_column(path);
    if (list.failed()) return list.share();
    failure problem;
    bound = ::bind(name, list, &problem) != binding::other_list;
    if (bound && !problem) agreed.remember(name, known.file, known.count);
    return problem;
}

void q_symbols_forget() {
    agreed = {};
    last_list = {};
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
        q_symbol_file symbols;
        failure problem = symbols.open(path + "sym");
        if (problem) return problem;
        ref out = q_table_map_cols(
            table, [&](tal_t* column) { return column->type == TAL_SYM ? symbols.enumerate(column) : share(column); });
        if (out.failed()) return out;
        problem = symbols.commit();
        if (!problem) problem = symbols.bind();
        if (problem) return problem;
        return symbols.bound ? std::move(out) : table.share();
    });
}

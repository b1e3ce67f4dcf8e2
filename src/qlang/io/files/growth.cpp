// A value goes behind what a file holds in the cheapest way that its kind allows. A list of messages stays open and
// takes one more (journal.h); vectors, lists of vectors and symbols grow where they lie; what is compressed or has
// another form is read, joined and written anew. The file is locked meanwhile. Another one may have taken its place
// before the lock was there: then all of it begins again.
#include "qlang/io/files/growth.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/behaviour/append.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/io/files/attribute_note.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/file_format.h"
#include "qlang/io/files/journal.h"
#include "qlang/io/files/set_get.h"
#include "qlang/io/files/stored_table.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/io/wire/number_bytes.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/attribute.h"
#include "qlang/values/damage.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/names.h"
#include "qlang/values/provided_names.h"
#include "runtime/held_back.h"
#include "runtime/interrupt.h"

namespace {

constexpr int attribute_at = 3, adding_at = 4, count_at = 8; // in a header
constexpr int writable = TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR;

failure texts_of(tal_t* symbols, std::string* out) {
    for (int64_t i = 0; i < q_count_names(symbols); ++i) {
        if (!q_put_symbol(tal_sym_text(q_name_at(symbols, i)), out)) return q_err(Q_ERR_DOMAIN);
    }
    return {};
}

// Whether texts, each with its zero, ascend behind the last one of a list that ends there.
bool stays_ascending(const q_data_file& f, int64_t end, std::string_view texts) {
    std::string last; // read from its end, as it may be long
    for (int64_t n = std::min<int64_t>(end - q_symbols_begin, 256);; n = std::min(end - q_symbols_begin, 2 * n)) {
        last.resize(size_t(n));
        if (q_io_read_at(f.file.get(), reinterpret_cast<uint8_t*>(last.data()), n, end - n) != n) return false;
        const size_t before = n > 1 ? last.rfind('\0', size_t(n) - 2) : last.npos;
        if (before == last.npos && n < end - q_symbols_begin) continue;
        last = last.substr(before == last.npos ? 0 : before + 1);
        break;
    }
    std::string_view previous = std::string_view(last).substr(0, last.size() - !last.empty());
    while (!texts.empty()) {
        const std::string_view text = texts.substr(0, texts.find('\0'));
        if (text < previous) return false;
        previous = text;
        texts.remove_prefix(text.size() + 1);
    }
    return true;
}

// Lists that this process adds to message by message.
std::map<std::string, q_journal> journals;
constexpr size_t most_journals = 16;

bool added_to_journal(const std::string& path, tal_t* message, failure* problem) {
    const auto known = journals.find(path);
    if (known == journals.end()) return false;
    const bool added = known->second.stands_at(path) && known->second.add(message, problem);
    if (!added || *problem) journals.erase(known);
    return added;
}

// `upsert` of a table that a file holds as a whole.
ref with_rows(const ref& table, tal_t* given) {
    const ref rows = q_provided_table(given);
    if (rows.failed()) return rows.share();
    return q_is_any_table(table) ? q_table_upsert(table.share(), rows, true, false) : q_err(Q_ERR_TYPE);
}

ref combined(const std::string& path, tal_t* value) {
    const ref old = q_wirefile_read_column(path);
    if (old.failed()) return old.share();
    if (q_type_is_plain_dict(old)) return q_err(Q_ERR_TYPE);
    ref both = old->type == TAL_TABLE || q_type_is_keyed(old) ? with_rows(old, value) : q_join(old, value);
    const char letter = q_attr_letter(old);
    if (both.failed() || !letter || letter == 's') return both;
    const ref marked = q_attr_set_letter(letter, both);
    return marked.failed() ? q_attr_set_letter(0, both) : marked.share();
}

} // namespace

byte_span q_file_growth::grown::more() const {
    if (!value) return q_bytes(own);
    return {static_cast<const uint8_t*>(tal_raw_data(value)), size_t(value->len) * tal_width(value)};
}

// Headers say 1 at `adding_at` while their file grows. A list of symbols has no such mark: it stops being sorted before
// the first text that shows it.
failure q_file_growth::write() {
    written = true;
    for (const grown& g : files) {
        std::string marked = g.is_vector() ? g.before : g.after;
        if (g.is_vector()) marked[adding_at] = 1;
        const bool needed = g.is_vector() || marked != g.before;
        if (needed && tal_file_write_at(g.file, marked.data(), marked.size(), g.head_at)) return q_io_error(g.path);
    }
    for (grown& g : files) {
        if (g.length > g.size && ftruncate(g.file.get(), g.size) != 0) return q_io_error(g.path);
        // Items may lie in other files, and memory may not keep them for the checksum: each part is read once for both.
        constexpr size_t part = 4 << 20;
        const byte_span more = g.more();
        g.sum = 0;
        for (size_t at = 0; at < more.size(); at += part) {
            const byte_span some = more.subspan(at, std::min(part, more.size() - at));
            if (at && tal_interrupted()) return q_err(Q_ERR_STOP);
            if (tal_file_fill(g.file, some.data(), some.size(), g.size + int64_t(at))) return q_io_error(g.path);
            g.sum = q_checksum(g.sum, some.data(), some.size());
        }
    }
    if (failure damage = q_damage()) return damage;
    for (size_t i = files.size(); i-- > 0;) {
        const grown& g = files[i];
        if (g.is_vector() && tal_file_write_at(g.file, g.after.data(), g.after.size(), g.head_at))
            return q_io_error(g.path);
    }
    return {};
}

failure q_file_growth::keep() {
    std::vector<q_growing::file> parts;
    for (grown& g : files) {
        q_growing::file& part = parts.emplace_back();
        part.open = &g.file;
        part.who = q_growth_note::member::of(g.file, std::string(table_note.empty() ? "" : q_name_in_folder(g.path)),
                                             &g.length);
        if (!part.who.inode) return q_io_error(g.path);
        part.more = g.more();
        part.is.size = g.size;
        if (g.head_at < 0) continue;
        part.is.head_at = uint16_t(g.head_at);
        part.is.attribute = uint8_t(g.before[attribute_at]);
        part.attribute = uint8_t(g.after[attribute_at]);
    }
    failure problem = growing.begin(parts, [&] { return look_through(); });
    if (!problem) problem = write();
    for (size_t i = 0; i < files.size(); ++i) parts[i].sum = files[i].sum;
    if (!problem) problem = growing.added(parts);
    if (!problem) files.clear();
    return problem;
}

q_file_growth::~q_file_growth() {
    for (size_t i = written ? files.size() : 0; i-- > 0;) {
        const grown& g = files[i];
        // A mark that stays means the same: what follows does not count.
        if (ftruncate(g.file.get(), g.size) == 0 && g.head_at >= 0)
            tal_file_write_at(g.file, g.before.data(), g.before.size(), g.head_at);
    }
}

// Ends of texts that do not ascend are damage, behind which nothing may be added. The last million is looked at.
failure q_file_growth::look_through() const {
    constexpr int64_t most = 1 << 20;
    for (const grown& g : files) {
        if (!g.has_ends) continue;
        const int64_t bytes = std::min(g.size - g.head_at - q_vector_head_bytes, most * 8);
        std::vector<int64_t> ends(size_t(bytes / 8));
        if (q_io_read_at(g.file.get(), reinterpret_cast<uint8_t*>(ends.data()), bytes, g.size - bytes) != bytes)
            return q_io_error(g.path);
        if (!std::ranges::is_sorted(ends) || (!ends.empty() && ends[0] < 0))
            return q_corrupt(g.path, "the ends of its items do not ascend");
    }
    return {};
}

failure q_column_fits(const q_data_file& f, int64_t rows, bool unfinished, const std::string& place) {
    if (unfinished ? f.count >= rows : f.count == rows) return {};
    const std::string table = q_folder_of(f.path);
    q_growth_note note;
    const bool copied = note.open(place) && note.is_copy();
    return q_corrupt(f.path, std::to_string(f.count) + " items where others have " + std::to_string(rows) +
                                 (copied ? "; `:" + table + " set get`:" + table + " keeps what all have" : ""));
}

bool q_stays_sorted(const q_data_file& f, int64_t rows, tal_t* more) {
    if (f.kind != q_data_file::vector || rows == 0) return false;
    const ref last = f.item(rows - 1), first = tal_vec_slice(more, 0, std::min<int64_t>(more->len, 1));
    if (last.failed() || first.failed()) return false;
    const ref border = tal_vec_concat(last, first);
    return !border.failed() && !q_attr_set_letter('s', border).failed() && !q_attr_set_letter('s', more).failed();
}

failure q_file_growth::add(q_data_file& f, tal_t* value, int64_t rows) {
    if (files.empty()) unfinished = f.adding;
    if (failure problem = q_column_fits(f, rows, unfinished, table_note)) return problem;
    grown ends, one;
    int64_t width = 8;
    const int64_t items_at = f.at;
    if (f.kind == q_data_file::nested_vector) {
        grown beside;
        beside.path = f.path + "#";
        beside.head_at = -1;
        beside.file = tal_file_open(beside.path.c_str(), writable);
        struct stat about;
        int64_t start = 0;
        if (!beside.file || fstat(beside.file.get(), &about) != 0 ||
            (rows && q_io_read_at(f.file.get(), reinterpret_cast<uint8_t*>(&start), 8, f.at + (rows - 1) * 8) != 8))
            return q_io_error(beside.path);
        if (start < 0 || start > about.st_size) return q_corrupt(beside.path, "shorter than " + f.path + " tells");
        beside.size = start;
        q_nested_items nested;
        const failure problem = nested.gather(value, start);
        if (problem || (nested.type && nested.type != f.type)) return q_lists_refused(q_name_in_folder(f.path));
        beside.own = std::move(nested.data);
        one.own = q_chars({reinterpret_cast<const uint8_t*>(nested.ends.data()), nested.ends.size() * 8});
        one.has_ends = true;
        files.push_back(std::move(beside));
    } else {
        one.value = value->type == -f.type ? q_enlist(value) : share(value);
        if (one.value.failed()) return one.value.share();
        value = one.value;
        if (value->type != f.type) return q_err(Q_ERR_TYPE);
        if (f.type == TAL_ENUM && tal_sym_text(tal_enum_domain(value)) != f.domain) return q_err(Q_ERR_TYPE);
        width = tal_type_sizes[f.type];
    }
    one.before = f.head;
    uint8_t* at = reinterpret_cast<uint8_t*>(one.before.data());
    at[adding_at] = 0;
    wire_store(at + count_at, rows, false);
    one.after = one.before;
    at = reinterpret_cast<uint8_t*>(one.after.data());
    if (f.attribute) at[attribute_at] = q_stays_sorted(f, rows, value);
    const int64_t more = int64_t(one.more().size()) / width;
    wire_store(at + count_at, rows + more, false);
    one.path = f.path;
    one.head_at = f.head_at;
    one.size = items_at + rows * width;
    one.file = std::move(f.file);
    files.push_back(std::move(one));
    return {};
}

// Texts behind those of the list. A reader counts only whole ones, so the header's count stays.
failure q_file_growth::add_symbols(q_data_file& f, tal_t* symbols) {
    grown list;
    int64_t none;
    list.size = f.whole_end(q_symbols_begin, &none);
    if (list.size < 0) return q_io_error(f.path);
    if (failure problem = texts_of(symbols, &list.own)) return problem;
    list.before = list.after = {'\xff', '\x01', char(TAL_SYM), char(f.attribute)};
    if (f.attribute && !stays_ascending(f, list.size, list.own)) list.after[attribute_at] = 0;
    list.path = f.path;
    list.head_at = 0;
    list.file = std::move(f.file);
    files.push_back(std::move(list));
    return {};
}

namespace {

// In its place, as far as the file's kind allows that. False when it must be written anew.
bool added_in_place(q_data_file& f, tal_t* value, failure* problem) {
    if (f.kind == q_data_file::object && !f.zipped && f.attribute <= 1 && f.type == TAL_SYM &&
        (value->type == TAL_SYM || value->type == -TAL_SYM)) {
        if (access((f.path + q_attr_beside).c_str(), F_OK) == 0) return false;
        q_file_growth growth;
        *problem = growth.add_symbols(f, value);
        if (!*problem) *problem = growth.keep();
        return true;
    }
    const bool fits = f.kind == q_data_file::nested_vector || value->type == f.type || value->type == -f.type;
    if (!f.grows() || !fits) return false;
    if (f.type == TAL_ENUM && tal_sym_text(tal_enum_domain(value)) != f.domain) return false;
    const ref items = value->type == -f.type ? q_enlist(value) : share(value);
    *problem = items.failed() ? failure(items.share()) : failure();
    if (*problem) return true;
    const q_attr_growth attribute(f, items);
    q_file_growth growth;
    *problem = growth.add(f, items, f.count);
    if (!*problem) *problem = growth.keep();
    if (!*problem) attribute.done();
    return true;
}

// An empty file may be open elsewhere, as a log that several write to. It stays the same file: it becomes a list without
// items, to which the value is added. False for values that are no such list.
bool begun(const std::string& path, const tal_file& empty, tal_t* value, failure* problem) {
    const int8_t type = int8_t(std::abs(value->type));
    if (type != TAL_LIST && type != TAL_SYM && !q_is_plain_type(type)) return false;
    const ref none = type == TAL_LIST ? tal_list_new(0) : tal_vec_new(type, 0);
    q_file_image image;
    *problem = none.failed() ? failure(none.share()) : q_wirefile_image(none, &image);
    if (*problem) return true;
    const std::string start = image.head.append(q_chars(image.items));
    if (tal_file_write_at(empty, start.data(), start.size(), 0)) *problem = q_io_error(path);
    return true;
}

// A file that is not there yet, or has nothing in it. False when it has meanwhile.
bool made(const std::string& path, const tal_file& empty, tal_t* value, failure* problem) {
    if (empty && !q_wirefile_default_zip().algorithm && begun(path, empty, value, problem)) return bool(*problem);
    q_io_batch batch;
    *problem = batch.open(path);
    if (*problem) return true;
    if (empty ? !tal_file_stands_at(empty, path.c_str()) : tal_path_is(path.c_str()) != TAL_PATH_NONE) return false;
    const ref items = value->type < 0 ? q_enlist(value) : share(value);
    q_file_image image;
    *problem = items.failed() ? failure(items.share()) : q_wirefile_image(items, &image);
    if (!*problem) *problem = q_wirefile_put(batch, path, image, q_wirefile_default_zip());
    if (!*problem) *problem = batch.commit();
    return true;
}

// With what it held and the value. False when another file stands there meanwhile.
bool made_anew(const q_data_file& f, tal_t* value, failure* problem) {
    q_io_zip_how how;
    if (f.zipped) *problem = q_io_zip_setting(f.path, &how);
    q_io_batch batch;
    if (!*problem) *problem = batch.open(f.path);
    if (*problem) return true;
    if (!tal_file_stands_at(f.file, f.path.c_str())) return false;
    const ref both = combined(f.path, value);
    *problem = both.failed() ? failure(both.share()) : q_wirefile_put_value(batch, f.path, both, how);
    if (!*problem) *problem = batch.commit();
    return true;
}

} // namespace

failure q_wirefile_append_path(const std::string& path, tal_t* value) {
    if (failure refused = q_io_write_refused(path)) return refused;
    failure problem;
    if (added_to_journal(path, value, &problem)) return problem;
    if (path.ends_with('/')) return q_splay_append(path, value);
    if (tal_path_is(path.c_str()) == TAL_PATH_DIR) return q_err(Q_ERR_TYPE);
    problem = q_table_settle(path);
    if (problem) return problem;
    for (;;) {
        q_data_file f;
        f.file = tal_file_open_locked(path.c_str(), writable);
        if (!f.file && errno != ENOENT) return q_io_error(path);
        if (f.file) problem = q_growth_recover(f.file, path);
        if (problem) return problem;
        struct stat about = {};
        if (f.file && fstat(f.file.get(), &about) != 0) return q_io_error(path);
        if (about.st_size == 0) {
            if (made(path, f.file, value, &problem)) return problem;
            continue;
        }
        problem = f.open(path, writable);
        if (problem) return problem;
        if (std::optional<q_journal> journal = q_journal::of(tal_file_open(path.c_str(), writable), path)) {
            if (journals.size() == most_journals) journals.clear();
            journals.emplace(path, std::move(*journal));
            f.file = {}; // it waits for the lock itself
            if (added_to_journal(path, value, &problem)) return problem;
            continue;
        }
        const bool typed = f.type > 0 && f.type < TAL_ENUM && f.kind != q_data_file::nested_vector;
        if (typed && value->type != f.type && value->type != -f.type && !q_enum_is(value)) return q_err(Q_ERR_TYPE);
        if (added_in_place(f, value, &problem) || made_anew(f, value, &problem)) return problem;
    }
}

ref q_wirefile_append(tal_t* target, tal_t* value) {
    if (!q_io_is_fsym(target)) return q_err(Q_ERR_TYPE);
    const std::string path = q_io_file_path(target);
    if (const q_file_format* format = q_io_format(path)) {
        // What an address holds is read first: to take it for missing would replace it.
        if (!q_io_is_address(path) && access(path.c_str(), F_OK) != 0) {
            if (failure refused = q_io_write_refused(path)) return refused;
            // Others who add the first rows at the same moment wait until the file is made, and then add to it.
            if (!q_io_mkdir_parents(path)) return q_io_error(path);
            const tal_new_file turn((path + ".first").c_str());
            if (!turn) return q_io_error(path);
            if (access(path.c_str(), F_OK) != 0) {
                const ref rows = q_type_is_plain_dict(value) ? q_enlist(value) : share(value);
                return rows.failed() ? rows.share() : q_io_set(target, rows);
            }
        }
        if (format->append && !q_io_is_address(path) && q_io_zip_length(path) < 0) {
            if (failure problem = q_catch_full([&] { return format->append(path, value); })) return problem;
            return share(target);
        }
        const ref rows = q_io_get(target->i64);
        const ref more = rows.failed() ? rows.share() : with_rows(rows, value);
        return more.failed() ? more.share() : q_io_set(target, more);
    }
    failure problem = q_catch_full([&] { return q_wirefile_append_path(path, value); });
    if (problem) return problem;
    return share(target);
}

void q_growth_finish() {
    tal_let_go();
    journals.clear();
    q_growing_finish();
}

void q_growth_restart() {
    journals.clear();
    q_growing_forget();
    ++q_machine_restarts;
}

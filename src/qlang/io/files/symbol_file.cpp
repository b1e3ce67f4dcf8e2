/*
 * Gives the symbols of columns their positions in list files and puts new symbols behind the old
 * ones. q_symbol_files::open locks the files and reads each into a table of places, enumerate
 * turns columns into positions and notes unknown symbols in `added`, commit writes their texts,
 * and facts then describes the list for a column's header, in that order. Tables of places outlive
 * the files in last_lists, where a file's stamp finds them; a locked file takes its table out of
 * there and may put it back at its end.
 */
#include "qlang/io/files/symbol_file.h"

#include <algorithm>
#include <cerrno>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/io/files/data_file.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/growth_note.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "runtime/interrupt.h"

namespace {

// Of the lists used last: most work goes to one database.
std::vector<q_symbol_places> last_lists;
constexpr size_t most_lists = 4;

} // namespace

// The pointer goes into last_lists, so it holds only until the next q_symbols_keep or
// q_symbol_places_forget.
q_symbol_places* q_symbols_known(const tal_file_stamp& now) {
    const auto at = std::ranges::find(last_lists, now, &q_symbol_places::file);
    return !now.size || at == last_lists.end() ? nullptr : &*at;
}

void q_symbols_keep(q_symbol_places places) {
    std::erase_if(last_lists, [&](const q_symbol_places& known) {
        return known.file.device == places.file.device && known.file.inode == places.file.inode;
    });
    if (last_lists.size() == most_lists) last_lists.erase(last_lists.begin());
    last_lists.push_back(std::move(places));
}

void q_symbol_places_forget() { last_lists.clear(); }

void q_symbol_places::learn(const tal_file_stamp& of, tal_t* list) {
    file = of;
    count = list->len;
    places.assign(tal_sym_count(), 0);
    for (int64_t i = count; i > 0; --i) places[size_t(tal_sym_at(list, i - 1))] = uint32_t(i); // the first place counts
}

// A file's list that repeats a symbol matches nothing: with a b a the third item has place 1, not
// 3. An id past the end of the table is a symbol that came after learn().
bool q_symbol_places::begins(const tal_t* list) const {
    if (!list || list->type != TAL_SYM || list->len < count) return false;
    for (int64_t i = 0; i < count; ++i) {
        const size_t id = size_t(tal_sym_at(list, i));
        if (id >= places.size() || places[id] != uint32_t(i + 1)) return false;
    }
    return true;
}

std::string q_symbol_path(const std::string& directory, std::string_view name) {
    const q_found_list above = q_column_list().find(directory, name);
    if (above && access(above.path.c_str(), W_OK) == 0) return above.path;
    // For db/t/ the slash has to go first: the folder of db/t is db/, and the list becomes db/sym.
    std::string_view table = directory;
    while (table.ends_with('/')) table.remove_suffix(1);
    return q_folder_of(table).append(name);
}

// ---- one file ----------------------------------------------------------------------------------

q_symbol_file::q_symbol_file(std::string at, tal_file opened)
    : path(std::move(at)), file(std::move(opened)), name(tal_sym_intern(q_name_in_folder(path))) {}

failure q_symbol_file::read() {
    const tal_file_stamp now = tal_file_stamp::of(file);
    if (!now.size) {
        known.file = now;
        return {};
    }
    if (!q_column_list().fits(file, now)) return tal_error("type", "no list of symbols: %s", path.c_str());
    if (q_symbol_places* last = q_symbols_known(now)) known = std::exchange(*last, {});
    const bool is_new = known.file != now;
    // Places that bind_file() learned come without a sum of the texts, so the bytes are read
    // again, but the list is not built a second time.
    if (is_new || known.sum.bytes == 0) {
        const ref bytes = q_io_read_open(file, q_symbols_begin);
        if (bytes.failed()) return bytes.share();
        const std::string_view texts = q_chars({tal_data<uint8_t>(bytes), size_t(bytes->len)});
        const ref list = is_new ? q_symbols_in(q_bytes(texts)) : ref();
        if (list.failed()) return list.share();
        if (is_new) known.learn(now, list);
        known.sum = {};
        // What follows the last zero is left out: of a, zero, b, zero, x only four bytes count.
        // Without any zero, npos + 1 is 0 and nothing counts.
        known.sum.add(texts.substr(0, texts.rfind('\0') + 1));
    }
    end = q_symbols_begin + known.sum.bytes;
    return {};
}

ref q_symbol_file::positions_of(tal_t* symbols) {
    ref positions = tal_vec_of_len(TAL_I64, symbols->len);
    if (positions.failed()) return positions;
    known.places.resize(std::max<size_t>(known.places.size(), tal_sym_count()));
    for (int64_t i = 0; i < symbols->len; ++i) {
        if (i % (1 << 20) == 0 && tal_interrupted()) return q_err(Q_ERR_STOP);
        const int64_t id = tal_sym_at(symbols, i);
        uint32_t& place = known.places[size_t(id)];
        // With 5 symbols in the file, the first new one gets place 6 and thus position 5. As the
        // place is set at once, the same symbol further on is not added twice.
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
    // With a new symbol already waiting, the variable's further symbols would get later places
    // than they have in the variable.
    if (added.empty() && known.begins(list)) {
        const ref all = positions_of(list);
        if (all.failed()) return all.share();
        // File a b and variable a b c: c is added, 2 + 1 is 3, and the column's positions hold in
        // the file as well. For a b c c it is 3 against 4, and the column goes through its
        // symbols.
        if (known.count + int64_t(added.size()) == list->len) return share(column); // no symbol stands there twice
    }
    const ref symbols = q_enum_decay(column);
    return symbols.failed() ? symbols.share() : positions_of(symbols);
}

failure q_symbol_file::commit() {
    if (end && added.empty()) return {};
    constexpr int attribute_at = 3; // cleared: with more behind it, a sorted list need not be sorted
    std::string texts;
    for (int64_t id : added) {
        if (!q_put_symbol(tal_sym_text(id), &texts)) return q_err(Q_ERR_DOMAIN);
    }
    const std::string head = end ? "" : std::string("\xff\x01\x0b", 3) + std::string(5, '\0');
    q_io_zip_how how;
    failure problem;
    if (end) problem = q_io_zip_setting(path, &how);
    if (problem) return problem;
    if (how.algorithm) {
        // A compressed file is written anew as a whole. Reading stops at `end`, so an unfinished
        // text is not taken along.
        const ref old = q_io_read_open(file, 0, end);
        if (old.failed()) return old.share();
        tal_data<uint8_t>(old)[attribute_at] = 0;
        const std::string all = std::string(q_chars({tal_data<uint8_t>(old), size_t(old->len)})) + texts;
        q_file_image whole;
        whole.items = q_bytes(all);
        q_io_batch batch;
        problem = q_wirefile_put(batch, path, whole, how);
        if (!problem) problem = batch.commit();
        if (problem) return problem;
        file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    } else {
        // A new file has to keep its name, too.
        const std::string above = q_folder_of(path) + ".", more = head + texts;
        // The order matters: the attribute is cleared before new texts stand behind the old ones,
        // ftruncate cuts off what a dead writer left, and the sync comes last. A step that fails
        // keeps the later ones from running.
        const bool added_whole = (end || !tal_file_sync_dir(above.c_str())) &&
                                 (!end || !tal_file_write_at(file, "", 1, attribute_at)) &&
                                 ftruncate(file.get(), end) == 0 &&
                                 !tal_file_write_at(file, more.data(), more.size(), end) && !tal_file_sync(file);
        if (!added_whole) {
            const ref why = q_io_error(path);
            // Cut back to `end`, the file has its old length again; where even that fails, the
            // error is another one.
            return ftruncate(file.get(), end) == 0 ? why.share() : q_err(Q_ERR_CORRUPT);
        }
    }
    known.count += int64_t(added.size());
    known.sum.add(texts);
    end = q_symbols_begin + known.sum.bytes;
    added.clear();
    const tal_file_stamp now = tal_file_stamp::of(file);
    q_list_has_grown(known.file, now, known.sum);
    known.file = now;
    return {};
}

q_column_list q_symbol_file::facts(const std::string& directory, const q_column_list& old) const {
    // Counts what is written: 5 symbols and 2 in `added` are 5 before commit() and 7 after it.
    if (old && old.names == known.count && old.sum == known.sum.value()) return old;
    const std::string& place = old.place;
    const bool same_place = !place.empty() && tal_file_stands_at(file, (directory + place).c_str());
    return {same_place ? place : q_place_of_list(directory, path), known.count, known.sum.bytes, known.sum.value()};
}

// Places of symbols that still wait in `added` are not in the file, so a table with such places is
// not kept for others.
q_symbol_file::~q_symbol_file() {
    if (!locked) return;
    if (!end) unlink(path.c_str()); // a list that was never written
    else if (added.empty() && known.count) q_symbols_keep(std::move(known));
}

// ---- several -----------------------------------------------------------------------------------

static failure open_list(const std::string& path, tal_file* file) {
    if (failure problem = q_io_write_refused(path)) return problem;
    for (bool again : {true, false}) {
        *file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_CREATE | TAL_FILE_REGULAR);
        if (*file) return {};
        if (!again || errno != ENOENT || !q_io_mkdir_parents(path)) break;
    }
    return q_io_error(path);
}

failure q_symbol_files::open(const std::vector<std::string>& paths) {
    for (bool all_there = false; !all_there;) {
        files.clear();
        by_path.clear();
        for (size_t i = 0; i < paths.size(); ++i) {
            const auto same = std::find(paths.begin(), paths.begin() + long(i), paths[i]) - paths.begin();
            by_path.push_back(same < long(i) ? by_path[size_t(same)] : nullptr);
            if (same < long(i) || paths[i].empty()) continue;
            tal_file file;
            if (failure problem = open_list(paths[i], &file)) return problem;
            const tal_file_stamp which = tal_file_stamp::of(file);
            // db/sym and db/./sym meet here by device and inode, and the second opening is
            // dropped. Nodes of a map do not move, so these pointers stay good as it grows.
            by_path[i] = &files.try_emplace({which.device, which.inode}, paths[i], std::move(file)).first->second;
        }
        all_there = true;
        // The map goes by device and inode, so two processes that want the same lists do not each
        // hold one and wait for the other.
        for (auto& [which, list] : files) {
            if (tal_file_lock_ex(list.file)) return q_io_error(list.path);
            // Who held the lock before may have put another file in its place.
            all_there = all_there && tal_file_stands_at(list.file, list.path.c_str());
            list.locked = all_there;
        }
    }
    for (auto& [which, list] : files) {
        failure problem = q_growth_settle(list.file, list.path);
        if (!problem) problem = list.read();
        if (problem) return problem;
    }
    return {};
}

failure q_symbol_files::commit() {
    for (auto& [which, list] : files) {
        if (failure problem = list.commit()) return problem;
    }
    return {};
}

#include "qlang/io/files/attribute_note.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "ops/index/find.h"
#include "ops/index/index.h"
#include "ops/index/sets.h"
#include "ops/rows/collect.h"
#include "qlang/io/files/column_list.h"
#include "qlang/io/files/column_map.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"

namespace {

constexpr size_t looked_at = 4096; // bytes at either end of the data

int64_t hash_of(std::string_view first, std::string_view last) {
    uint64_t hash = 0xcbf29ce484222325;
    for (std::string_view bytes : {first, last})
        for (char c : bytes) hash = (hash ^ uint8_t(c)) * 0x100000001b3;
    return int64_t(hash >> 1);
}

// Bytes of an image, which lie in two pieces.
std::string part_of(const q_file_image& image, size_t from, size_t n) {
    const std::string_view items = q_chars(image.items);
    const size_t in_head = std::min(from, image.head.size());
    std::string out = image.head.substr(in_head, n);
    return out.append(items.substr(std::min(from - in_head, items.size()), n - out.size()));
}

std::string part_of(const tal_file& file, int64_t from, size_t n) {
    std::string out(n, '\0');
    const int64_t got = q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(out.data()), int64_t(n), from);
    out.resize(size_t(std::max<int64_t>(got, 0)));
    return out;
}

template <class Source>
int64_t hash_of_data(const Source& data, size_t size) {
    return hash_of(part_of(data, 0, std::min(size, looked_at)),
                   size > looked_at ? part_of(data, size - looked_at, looked_at) : "");
}

constexpr const char* facts[] = {"ver", "attr", "count", "size", "hash"};

} // namespace

namespace {

failure note_of(char letter, int64_t count, size_t size, int64_t hash, std::string* out) {
    const ref note =
        tal_dict_new(symbol_vector(facts), tal_list_of(tal_i64(1), tal_sym(tal_sym_intern(&letter, 1)), tal_i64(count),
                                                       tal_i64(int64_t(size)), tal_i64(hash)));
    if (note.failed()) return note.share();
    q_file_image file;
    if (failure problem = q_wirefile_image(note, &file)) return problem;
    out->assign(file.head).append(q_chars(file.items));
    return {};
}

// The size of what the hash is of: the file's bytes, or as many as count while others are added.
int64_t size_in(const q_data_file& f) { return f.zipped ? tal_file_stamp::of(f.file).size : f.size; }

// ---- runs --------------------------------------------------------------------------------------

constexpr int64_t runs_magic = 0x32736e75726c76; // vlruns2
constexpr int open_runs = TAL_FILE_READ | TAL_FILE_REGULAR;

// What is noted of a column is worth its room. Of a compressed one the data count, which need not be expanded.
bool are_short(int64_t runs, int64_t bytes) { return runs && runs_bytes(runs) <= bytes / 10; }

// The data as they are now. Renaming a file changes nothing that counts here.
runs_head head_for(const tal_file& column, int64_t size) {
    struct stat about = {};
    runs_head head;
    head.magic = runs_magic;
    head.size = size;
    head.hash = hash_of_data(column, size_t(size));
    if (fstat(column.get(), &about) == 0)
        head.changed_ns = about.st_mtim.tv_sec * 1'000'000'000 + about.st_mtim.tv_nsec;
    return head;
}
bool is_about(const runs_head& runs, const runs_head& column) {
    return runs.magic == column.magic && runs.size == column.size && runs.hash == column.hash &&
           runs.changed_ns == column.changed_ns;
}

// The file of runs as a vector of longs, when it is about this column; else null.
ref runs_at(const std::string& path, const runs_head& column) {
    const tal_file file = q_open_stored(path, open_runs);
    runs_head is;
    if (!file || q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(&is), sizeof is, 0) != sizeof is ||
        !is_about(is, column) || !is.is_whole())
        return {};
    const int64_t bytes = tal_file_stamp::of(file).size;
    std::optional<ref> out = q_column_map(file.get(), 0, TAL_I64, bytes / 8);
    if (!out || out->failed()) return {};
    madvise(tal_data<char>(*out), size_t(bytes), MADV_RANDOM); // else the system reads many pages around each
    return std::move(*out);
}

// The way from a column to its runs, which nobody may ever ask for: what it was like, and a path.
ref way_to_runs(const std::string& path, const tal_file& file, int64_t size) {
    const runs_head is = head_for(file, size);
    constexpr size_t about = offsetof(runs_head, count);
    return tal_charv(std::string(reinterpret_cast<const char*>(&is), about) + tal_path_absolute(path) + q_runs_beside);
}
ref follow(const tal_t* way) {
    runs_head wanted;
    constexpr size_t about = offsetof(runs_head, count);
    std::copy_n(chars_of(way).data(), about, reinterpret_cast<char*>(&wanted));
    return runs_at(std::string(chars_of(way).substr(about)), wanted);
}
[[maybe_unused]] const bool installed = (index_noted_runs = follow, true);

// ---- letters -----------------------------------------------------------------------------------

// What a note says of the data in a file; 0 when it is about other data.
char letter_in(q_data_file& beside, const std::string& path, int64_t count, const tal_file& file, int64_t size) {
    if (beside.open(path)) return 0;
    const ref note = beside.read();
    if (note.failed() || note->type != TAL_DICT || tal_dict_keys(note)->type != TAL_SYM) return 0;
    const auto fact = [&](const char* name) {
        const ref key = tal_sym(tal_sym_intern(name));
        return tal_dict_get(note, key);
    };
    const auto is = [&](const char* name, int64_t x) {
        const std::optional<ref> value = fact(name);
        return value && !value->failed() && (*value)->type == -TAL_I64 && (*value)->i64 == x;
    };
    const std::optional<ref> attribute = fact("attr");
    if (!attribute || attribute->failed() || (*attribute)->type != -TAL_SYM || !is("ver", 1) || !is("count", count) ||
        !is("size", size) || !is("hash", hash_of_data(file, size_t(size))))
        return 0;
    const std::string_view letter = tal_sym_text((*attribute)->i64);
    return letter == "u" || letter == "p" || letter == "g" ? letter[0] : '\0';
}

// Whether none of the new items, which differ from each other, is among the old ones.
bool stay_unique(const q_data_file& column, tal_t* more) {
    const auto plain = [](const ref& x) { return x->type == TAL_ENUM ? q_enum_positions(x) : x.share(); };
    const ref old = column.read(), others = distinct_rows(more);
    if (old.failed() || others.failed() || others->len != more->len) return false;
    const ref values = plain(old), items = plain(others);
    const ref found = values.failed() || items.failed() ? tal_oom() : find_fn(values, items);
    return !found.failed() && std::ranges::all_of(::items<int64_t>(found), [](int64_t at) { return at < 0; });
}

} // namespace

failure q_attr_note_for(char letter, int64_t count, const q_file_image& image, std::string* out) {
    if (!letter || letter == 's') return {};
    const size_t size = image.head.size() + image.items.size();
    return note_of(letter, count, size, hash_of_data(image, size), out);
}

ref q_attr_from_note(ref column, const q_data_file& f) {
    const std::string& path = f.path;
    const int64_t size = size_in(f);
    q_data_file beside;
    beside.file = q_open_stored(path + q_attr_beside, TAL_FILE_READ | TAL_FILE_REGULAR);
    const char letter = beside.file ? letter_in(beside, path + q_attr_beside, column->len, f.file, size) : '\0';
    if (letter == 'u' && f.zipped && column->type != TAL_ENUM)
        return index_promise(std::move(column), index_mark::unique); // expands nothing yet
    if (letter != 'p') return letter ? q_attr_believed(std::move(column), letter) : std::move(column);
    ref way = way_to_runs(path, f.file, size);
    if (way.failed()) return way;
    column = index_promise_parted(std::move(column), std::move(way));
    if (!column.failed() && column->type == TAL_ENUM) q_enum_attr_set(column, letter);
    return column;
}

std::optional<std::vector<value_run>> q_attr_runs(const tal_t* column) {
    const int64_t bytes = column->len * tal_width(column);
    auto runs = runs_of(column, bytes / 10 / int64_t(sizeof(value_run)));
    return runs && are_short(std::ssize(*runs), bytes) ? std::move(runs) : std::nullopt;
}

static std::string runs_for(std::optional<std::vector<value_run>> runs, const tal_file& written, int64_t size) {
    if (!runs) return "";
    runs_head head = head_for(written, size);
    const std::string pages = runs_pages(std::move(*runs), &head);
    return std::string(reinterpret_cast<const char*>(&head), sizeof head) + pages;
}

failure q_attr_put(q_table_writer& writer, const std::string& name, char letter, int64_t count,
                   const q_file_image& image, std::optional<std::vector<value_run>> runs) {
    // A column that another program has changed in the middle says `p` until somebody reads all of it.
    if (runs && !runs_differ(*runs)) return {};
    std::string note;
    failure problem = q_attr_note_for(letter, count, image, &note);
    if (problem || note.empty()) return problem;
    problem = writer.write(name + q_attr_beside, {q_bytes(note)});
    if (problem || letter != 'p') return problem;
    const tal_file written = writer.written_file(name);
    const std::string file = runs_for(std::move(runs), written, tal_file_stamp::of(written).size);
    return file.empty() ? failure() : writer.write(name + q_runs_beside, {q_bytes(file)});
}

// Whether the new items stand together by value and none of them is among the old ones, but for the last, which may go on.
void q_attr_growth::see_parted(const q_data_file& column, tal_t* more) {
    letter = 0;
    for (int64_t i = 0; i < more->len; ++i)
        if (tal_vec_is_null(more, i)) return;
    std::optional<std::vector<value_run>> added = runs_of(more, more->len);
    const int64_t rows = column.count;
    const ref last = rows ? column.item(rows - 1) : ref();
    if (!added || (last && last.failed())) return;
    std::vector<int64_t> words;
    for (const value_run& run : *added) words.push_back(run.word);
    std::ranges::sort(words);
    if (std::ranges::adjacent_find(words) != words.end()) return;
    const bool goes_on = last && !added->empty() && runs_of(last, 1)->front().word == added->front().word;
    same_runs = std::ssize(*added) == goes_on;
    was = head_for(column.file, size_in(column));
    if (same_runs && !column.zipped) {
        letter = 'p';
        return;
    }
    const ref noted = runs_at(path + q_runs_beside, *was);
    if (noted) runs = noted_runs{noted}.all(rows);
    if (!runs) {
        const ref old = column.read();
        runs = old.failed() ? std::nullopt : runs_of(old, rows);
        // Where no file can hold them, each step would read all of the column.
        constexpr int64_t quickly_read = 1 << 20;
        if (runs && rows > quickly_read && !are_short(std::ssize(*runs), column.size)) return runs.reset();
    }
    if (!runs || !runs_differ(*runs)) return runs.reset();
    if (goes_on) added->erase(added->begin());
    for (const value_run& run : *runs) {
        const auto same = std::ranges::lower_bound(words, run.word);
        if (same != words.end() && *same == run.word && !(goes_on && &run == &runs->back())) return runs.reset();
    }
    letter = 'p';
    if (!runs->empty()) runs->back().end = uint32_t(rows + (goes_on && !added->empty() ? added->front().first : 0));
    for (value_run run : *added) {
        run.first += uint32_t(rows);
        if (run.end != value_run::open) run.end += uint32_t(rows);
        runs->push_back(run);
    }
    if (!runs->empty()) runs->back().end = value_run::open;
    if (!are_short(std::ssize(*runs), column.size)) runs.reset();
}

q_attr_growth::q_attr_growth(const q_data_file& column, tal_t* more) : path(column.path) {
    q_data_file beside;
    beside.file = tal_file_open((path + q_attr_beside).c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    is_noted = bool(beside.file);
    if (!is_noted) return;
    letter = letter_in(beside, path + q_attr_beside, column.count, column.file, size_in(column));
    count = column.count + more->len;
    size = column.size + more->len * tal_width(more);
    if (letter == 'p') see_parted(column, more);
    constexpr int64_t quickly_expanded = 1 << 20; // for each step
    if (letter == 'u' && ((column.zipped && column.count > quickly_expanded) || !stay_unique(column, more))) letter = 0;
}

void q_attr_growth::done() const {
    if (!is_noted) return;
    const std::string beside = path + q_attr_beside, runs_file = path + q_runs_beside;
    const tal_file file = letter ? tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR) : tal_file();
    std::string note;
    // A note is as long as the one before, and says itself whether it is true. Others may have added more by now.
    const bool written = file && tal_file_stamp::of(file).size == size &&
                         !note_of(letter, count, size_t(size), hash_of_data(file, size_t(size)), &note) &&
                         !tal_file_write_at(tal_file_open(beside.c_str(), TAL_FILE_WRITE), note.data(), note.size(), 0);
    if (!written) unlink(beside.c_str());
    if (letter != 'p' || !written) {
        unlink(runs_file.c_str());
        return;
    }
    std::string now;
    if (!same_runs) {
        now = runs_for(runs, file, size);
    } else if (const tal_file old = tal_file_open(runs_file.c_str(), open_runs)) {
        runs_head head;
        if (q_io_read_at(old.get(), reinterpret_cast<uint8_t*>(&head), sizeof head, 0) == sizeof head &&
            head.is_whole() && is_about(head, *was)) {
            const runs_head is = head_for(file, size);
            head.size = is.size, head.hash = is.hash, head.changed_ns = is.changed_ns;
            head.seal();
            now.assign(reinterpret_cast<const char*>(&head), sizeof head);
        }
    }
    // Who reads them meanwhile finds that pages and head don't belong together.
    const tal_file to = now.empty() ? tal_file() : tal_file_open(runs_file.c_str(), TAL_FILE_WRITE | TAL_FILE_CREATE);
    if (!to || tal_file_write_at(to, now.data(), now.size(), 0)) unlink(runs_file.c_str());
}

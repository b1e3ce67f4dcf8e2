#include "qlang/io/files/attribute_note.h"

#include <algorithm>
#include <cstring>
#include <unistd.h>

#include "ops/index/find.h"
#include "ops/index/index.h"
#include "ops/rows/collect.h"
#include "qlang/io/files/column_list.h"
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

// Which data the runs are about, in words of 8 bytes. The runs follow.
struct about_runs {
    int64_t magic = 0x31736e75726c76; // vlruns1
    int64_t size = 0, hash = 0, changed_ns = 0, count = 0;
};

// The column's data as they are now, and where their runs may stand.
ref way_to_runs(const std::string& path, const tal_file& file, int64_t size) {
    const about_runs is{
        .size = size, .hash = hash_of_data(file, size_t(size)), .changed_ns = tal_file_stamp::of(file).changed_ns};
    return tal_charv(std::string(reinterpret_cast<const char*>(&is), sizeof is) + tal_path_absolute(path) + ".vlruns");
}

std::optional<std::vector<int64_t>> read_runs(const tal_t* way) {
    about_runs wanted, is;
    const std::string_view text = chars_of(way);
    std::memcpy(&wanted, text.data(), sizeof wanted);
    const tal_file file = q_open_stored(std::string(text.substr(sizeof wanted)), TAL_FILE_READ | TAL_FILE_REGULAR);
    if (!file || q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(&is), sizeof is, 0) != sizeof is)
        return std::nullopt;
    wanted.count = is.count;
    if (std::memcmp(&wanted, &is, sizeof is) != 0 || is.count < 0 ||
        tal_file_stamp::of(file).size != int64_t(sizeof is) + 16 * is.count)
        return std::nullopt;
    std::vector<int64_t> runs(size_t(2 * is.count));
    const int64_t bytes = 16 * is.count;
    if (q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(runs.data()), bytes, sizeof is) != bytes)
        return std::nullopt;
    return runs;
}
[[maybe_unused]] const bool installed = (index_noted_runs = read_runs, true);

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

ref q_attr_from_note(ref column, const std::string& path, const tal_file& file, int64_t size) {
    q_data_file beside;
    beside.file = q_open_stored(path + ".vlattr", TAL_FILE_READ | TAL_FILE_REGULAR);
    const char letter = beside.file ? letter_in(beside, path + ".vlattr", column->len, file, size) : '\0';
    if (letter != 'p') return letter ? q_attr_believed(std::move(column), letter) : std::move(column);
    ref way = way_to_runs(path, file, size);
    if (way.failed()) return way;
    column = index_promise_parted(std::move(column), std::move(way));
    if (!column.failed() && column->type == TAL_ENUM) q_enum_attr_set(column, letter);
    return column;
}

std::string q_attr_runs_for(const tal_t* column, const tal_file& written) {
    const int64_t size = tal_file_stamp::of(written).size, most = (size / 10 - int64_t(sizeof(about_runs))) / 16;
    const auto runs = most > 0 && tal_type_sizes[column->type] ? index_runs(column, most) : std::nullopt;
    if (!runs) return "";
    const about_runs is{.size = size,
                        .hash = hash_of_data(written, size_t(size)),
                        .changed_ns = tal_file_stamp::of(written).changed_ns,
                        .count = std::ssize(*runs) / 2};
    std::string out(reinterpret_cast<const char*>(&is), sizeof is);
    return out.append(reinterpret_cast<const char*>(runs->data()), runs->size() * 8);
}

q_attr_growth::q_attr_growth(const q_data_file& column, tal_t* more) : path(column.path) {
    q_data_file beside;
    beside.file = tal_file_open((path + ".vlattr").c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    is_noted = bool(beside.file);
    if (!is_noted) return;
    letter = letter_in(beside, path + ".vlattr", column.count, column.file, column.size);
    count = column.count + more->len;
    if (letter == 'p' || (letter == 'u' && !stay_unique(column, more))) letter = 0;
}

void q_attr_growth::done() const {
    if (!is_noted) return;
    const std::string beside = path + ".vlattr";
    const tal_file file = letter ? tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR) : tal_file();
    const int64_t size = tal_file_stamp::of(file).size;
    std::string note;
    // A note is as long as the one before, and says itself whether it is true.
    const bool written = file && !note_of(letter, count, size_t(size), hash_of_data(file, size_t(size)), &note) &&
                         !tal_file_write_at(tal_file_open(beside.c_str(), TAL_FILE_WRITE), note.data(), note.size(), 0);
    if (!written) unlink(beside.c_str());
}

ref q_attr_believed(ref column, char letter) {
    if (column.failed() || !letter || letter == 's') return column;
    if (letter == 'u' && column->type != TAL_ENUM) return q_attr_rebuild(std::move(column), 'u'); // searches rely on it
    if (letter != 'u')
        column = index_promise(std::move(column), letter == 'p' ? index_mark::parted : index_mark::grouped);
    if (!column.failed() && column->type == TAL_ENUM) q_enum_attr_set(column, letter);
    return column;
}

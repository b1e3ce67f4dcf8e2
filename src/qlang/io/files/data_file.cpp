// `read_head` learns from a file's first bytes what it holds and where the items begin; then plain items are mapped and
// the rest is read.
#include "qlang/io/files/data_file.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <numeric>
#include <sys/stat.h>
#include <vector>

#include "interpreter/function.h"
#include "ops/rows/gather.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/io/files/attribute_note.h"
#include "qlang/io/files/column_map.h"
#include "qlang/io/files/compressed.h"
#include "qlang/io/files/stored_table.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/io/wire/number_bytes.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "runtime/pool.h"

namespace {

// In bytes, 65,536. Less than that is copied into memory.
constexpr int64_t worth_mapping = 64 << 10;
constexpr size_t longest_domain = 255;

ref corrupt() { return q_err(Q_ERR_CORRUPT); }

// A list to which items were added one by one, of which the last may not be whole. Its count is that of the items that
// were there when it was last written.
ref items_in(byte_span bytes) {
    // Items are taken one at a time: a length of 0 from q_wire_length means that the rest is not a
    // whole item and ends the list, while a negative one is damage.
    q_results out(1024);
    while (!bytes.empty()) {
        const int64_t n = q_wire_length(bytes);
        if (n == 0) break;
        if (n < 0) return corrupt();
        q_wire_decoded got = q_wire_read_obj(bytes, false, true);
        if (!out.add(std::move(got.value))) break;
        bytes = bytes.subspan(size_t(n));
    }
    return out.done();
}

} // namespace

// Each text ends with a zero. What stands behind the last zero is not finished and is dropped:
// `ab`, zero, `cd`, zero, `ef` gives two symbols.
ref q_symbols_in(byte_span texts) {
    while (!texts.empty() && texts.back()) texts = texts.first(texts.size() - 1);
    const int64_t n = std::count(texts.begin(), texts.end(), 0);
    ref out = tal_column_new(TAL_SYM, n);
    if (out.failed()) return out;
    // Names are interned in groups, so that views and ids fit into two small arrays on the stack
    // whatever the file's size.
    constexpr int64_t batch = 1024;
    std::string_view views[batch];
    int64_t ids[batch];
    const char* at = reinterpret_cast<const char*>(texts.data());
    for (int64_t done = 0; done < n;) {
        const int64_t now = std::min(batch, n - done);
        // Assigning `at` measures the text up to its zero, and the step goes one further, over the
        // zero. This stays within the bytes because the last of them is a zero by now.
        for (std::string_view& view : std::span(views, size_t(now))) at += (view = at).size() + 1;
        if (!tal_sym_intern_many(views, now, ids)) return q_err(Q_ERR_WSFULL);
        with_ids(out, [&]<class Id>(type_tag<Id>) { std::copy_n(ids, now, tal_data<Id>(out) + done); });
        done += now;
    }
    return out;
}

ref q_corrupt(const std::string& path, const std::string& why) {
    return tal_error("corrupt", "%s%s%s", path.c_str(), why.empty() ? "" : ": ", why.c_str());
}

// Adds the path to a corrupt error that has no text yet. One that already says more passes
// unchanged, as does any other result.
ref q_corrupt_in(const std::string& path, ref result) {
    return q_err_is(result, Q_ERR_CORRUPT) && !q_err_payload(result) ? q_corrupt(path) : std::move(result);
}

// The range is tested first, since the type is then an index into the table of sizes. Symbols are
// left out because files hold them as texts, not as items of a fixed width.
bool q_is_plain_type(int type) { return type > 0 && type <= TAL_TIME && type != TAL_SYM && tal_type_sizes[type]; }
bool q_is_domain_name(std::string_view name) {
    return !name.empty() && name.size() <= longest_domain && name.find_first_of("/\\") == name.npos;
}

// The header of a vector at `head`, whose items begin at `begin`.
failure q_data_file::vector_head(const uint8_t* head, int64_t begin, bool expanded) {
    // A code above q_nested_type means lists whose items have the type that is left after
    // subtraction.
    const int base = head[2] > q_nested_type ? head[2] - q_nested_type : head[2];
    if (head[2] == q_nested_type) return q_err(Q_ERR_NYI);
    if (!q_is_plain_type(base)) return q_err(Q_ERR_TYPE);
    kind = head[2] > q_nested_type ? nested_vector : vector;
    type = int8_t(base);
    attribute = head[3];
    // While this is set the count in the header is what holds, not the length of the file. In
    // compressed data it is ignored.
    adding = head[4] == 1 && !expanded;
    at = begin;
    // Remembered for open(), which reads the header a second time to see whether it has changed.
    head_at = begin - q_vector_head_bytes;
    // A nested column has positions of 8 bytes here, the ends of its items in `name#`, whatever
    // the type of those items.
    const int64_t width = kind == vector ? tal_type_sizes[type] : 8, bytes = size - at;
    // `size` is then the proven one, so the count follows from it and the header's own is not
    // looked at.
    if (proven) {
        attribute = proven->attribute;
        adding = false;
        count = bytes / width;
        return {};
    }
    count = wire_load<int64_t>(head + 8, false);
    // Takes what fits and refuses nothing: 20 bytes of longs are 2 items, and the 4 bytes left
    // over are ignored.
    if (torn) {
        count = adding ? std::clamp<int64_t>(count, 0, bytes / width) : bytes / width;
        return {};
    }
    // Compared by division, as a damaged count times the width could overflow.
    if (count < 0 || count > bytes / width) return corrupt();
    if (adding) return {};
    if (attribute <= 1) { // the length of the file counts: what was written last may not be in the header yet
        if (bytes % width) return corrupt();
        count = bytes / width;
    } else if (expanded && count == 0) {
        return q_err(Q_ERR_NYI);
    }
    return {};
}

// FE, a name, a zero, the count in 8 bytes, then positions of 4 bytes each. The count begins at the first multiple
// of 8 behind the zero, but not below 16, or 8 bytes later.
failure q_data_file::old_enum_head(byte_span head) {
    const auto zero = std::find(head.begin() + 1, head.end(), 0);
    if (zero == head.end() || size % 4) return corrupt();
    const int64_t end = zero - head.begin();
    kind = old_enumeration;
    type = TAL_ENUM;
    domain.assign(head.begin() + 1, zero);
    if (!q_is_domain_name(domain)) return corrupt();
    // With the zero at byte 4 both places are 16. With it at byte 20 they are 24 and 32, so both
    // have to be tried.
    const int64_t candidates[] = {std::max<int64_t>(16, end / 8 * 8 + 8), (end - 3) / 8 * 8 + 16};
    // A count that fills the file exactly is looked for at both places first. Only then is a
    // smaller one accepted, because at the wrong place some position could pass for one.
    for (bool exact : {true, false}) {
        for (int64_t begin : candidates) {
            if (begin + 8 > int64_t(head.size())) continue;
            const int64_t n = wire_load<int64_t>(head.data() + begin, false), room = (size - begin - 8) / 4;
            if (exact ? n != room : n < 0 || n > room) continue;
            at = begin + 8;
            count = n;
            return {};
        }
    }
    return corrupt();
}

failure q_data_file::read_head(byte_span head, bool expanded) {
    if (size < 2 || head.size() < 2) return q_err(Q_ERR_TYPE);
    if (head[0] == 0xff) {
        if (head[1] == 0x01) {
            // Read as a signed byte: atoms have negative types and skip the part below, which
            // needs the 8 bytes of a list's header.
            type = size > 2 ? int8_t(head[2]) : 0;
            at = 2;
            if (type >= 0 && type <= TAL_TIME) { // atoms and others may be shorter than a list's header
                if (size < 8) return corrupt();
                attribute = proven && type == TAL_SYM ? proven->attribute : head[3];
                count = wire_load<int32_t>(head.data() + 4, false);
            }
            return {};
        }
        if (head[1] != 0x20) return q_err(Q_ERR_NYI);
        if (size < q_vector_head_bytes || head[2] || head[3]) return corrupt();
        const int32_t code = wire_load<int32_t>(head.data() + 8, false);
        if (!q_is_plain_type(code)) return q_err(Q_ERR_TYPE);
        kind = vector;
        type = int8_t(code);
        at = q_vector_head_bytes;
        // This header has a count of 4 bytes, taken as unsigned, and it must fit into the file.
        // Here the length of the file does not replace it.
        count = wire_load<uint32_t>(head.data() + 12, false);
        if (count > (size - at) / tal_type_sizes[type]) return corrupt();
        return {};
    }
    if (head[0] == 0xfe) {
        // Any other second byte is already part of a name, as the older form has no mark of its
        // own.
        if (head[1] != 0x20) return old_enum_head(head);
        if (size < q_vector_head_bytes) return corrupt();
        return vector_head(head.data(), q_vector_head_bytes, expanded);
    }
    if (head[0] != 0xfd) return q_err(Q_ERR_TYPE);
    if (head[1] != 0x20) return q_err(Q_ERR_NYI);
    // Both are tested, since the size and the bytes that were read come from different calls.
    if (size < q_enum_head_bytes || head.size() < size_t(q_enum_head_bytes)) return corrupt();
    // The end of this first page is an ordinary vector header, directly in front of the items.
    // Where its type is not an enumeration, the file is a plain or nested vector that merely
    // begins later.
    const uint8_t* own = head.data() + q_enum_head_bytes - q_vector_head_bytes;
    if (own[2] != TAL_ENUM) return vector_head(own, q_enum_head_bytes, expanded);
    const char* name = reinterpret_cast<const char*>(head.data() + 16);
    // One more than the longest name is looked at, so a name without its zero comes out at 256
    // characters and is refused below.
    domain.assign(name, strnlen(name, longest_domain + 1));
    if (!q_is_domain_name(domain)) return corrupt();
    // Positions are laid out as longs are.
    uint8_t longs[q_vector_head_bytes];
    std::memcpy(longs, own, sizeof longs);
    longs[2] = TAL_I64;
    // vector_head sets kind and type for longs, so the real ones have to be put back after it. Its
    // problem is returned at the end, when domain and list are known too.
    failure problem = vector_head(longs, q_enum_head_bytes, expanded);
    kind = enumeration;
    type = TAL_ENUM;
    list = q_column_list::in(head.data());
    return problem;
}

failure q_data_file::open(const std::string& wanted, int flags) {
    path = wanted;
    // A file that the caller has already opened is kept, and `path` then serves for messages and
    // for finding the files beside it.
    if (!file) file = q_open_stored(path, flags | TAL_FILE_REGULAR);
    if (!file) return q_io_error(path);
    // Repeats until header and length are from the same state of the file, as another process may
    // be adding to it.
    for (;;) {
        struct stat about;
        uint8_t first[q_enum_head_bytes];
        const int64_t got = q_io_read_at(file.get(), first, sizeof first, 0);
        if (got < 0 || fstat(file.get(), &about) != 0) return q_io_error(path);
        // Writers have settled it before.
        if (!path.empty() && !(flags & TAL_FILE_WRITE)) proven = q_growth_proven(path, file);
        // What lies behind a proven size is not counted, though it is in the file.
        size = proven ? proven->size : int64_t(about.st_size);
        // Cleared in each round, as the round before may have found a header and this one may not.
        head_at = -1;
        const byte_span start(first, size_t(std::min(got, size)));
        zipped = start.size() >= q_io_zip_magic.size() && q_chars(start.first(q_io_zip_magic.size())) == q_io_zip_magic;
        if (zipped) return open_zipped();
        failure problem = read_head(start, false);
        if (head_at >= 0) head = q_chars(start.subspan(size_t(head_at), q_vector_head_bytes));
        // Header and length belong together only if nobody has added anything in between.
        uint8_t now[q_column_list_bytes + q_vector_head_bytes];
        // Where there is room in front of the header, the column list there is compared as well. A
        // header at 0 is compared alone.
        const int64_t from = std::max<int64_t>(head_at - q_column_list_bytes, 0),
                      n = head_at + q_vector_head_bytes - from;
        if (head_at < 0 || (flags & TAL_FILE_WRITE) || q_io_read_at(file.get(), now, n, from) != n ||
            std::memcmp(now, first + from, size_t(n)) == 0)
            return problem;
    }
}

failure q_data_file::open_zipped() {
    q_mapped_file packed;
    q_io_zip_map map;
    if (!packed.open(file)) return corrupt();
    // Opening needs just the start of the first block, so the lengths of the others are not read
    // yet.
    if (failure problem = q_io_zip_open(file, packed.bytes, &map, true)) return problem;
    // From here on size, count and `at` refer to the expanded data, not to the file.
    size = map.length;
    uint8_t first[q_enum_head_bytes];
    const std::span head(first, size_t(std::min(q_enum_head_bytes, map.size_of(0))));
    return map.expand_head(head) ? read_head(head, true) : failure(corrupt());
}

// Gives the place in the file where the last whole item ends, or -1 for damage. `added` counts the
// items behind `from`, but for symbols it stays 0: there the end is just the last zero.
int64_t q_data_file::whole_end(int64_t from, int64_t* added) const {
    *added = 0;
    q_mapped_file all; // of a long file only what is looked at comes into memory
    if (!all.open(file) || int64_t(all.bytes.size()) < from) return -1;
    byte_span rest = all.bytes.subspan(size_t(from));
    if (type == TAL_SYM) {
        while (!rest.empty() && rest.back()) rest = rest.first(rest.size() - 1);
        return from + int64_t(rest.size());
    }
    while (!rest.empty()) {
        const int64_t n = q_wire_length(rest);
        if (n < 0) return -1;
        if (n == 0) break;
        ++*added;
        rest = rest.subspan(size_t(n));
    }
    return int64_t(all.bytes.size() - rest.size());
}

// A vector of the items as they lie in the file.
ref q_data_file::items(int8_t item_type, int64_t n) const {
    const int64_t bytes = n * tal_type_sizes[item_type];
    // A mapped vector has its header just in front of the items, so they must begin at one of
    // these two places.
    const bool mappable =
        item_type != TAL_B8 && (at == q_vector_head_bytes || at == q_enum_head_bytes); // booleans are checked
    if (bytes >= worth_mapping && mappable) {
        std::optional<ref> mapped =
            zipped ? q_column_map_zipped(file, at, item_type, n) : q_column_map(file.get(), at, item_type, n);
        // If mapping is not possible the items are read in the ordinary way below.
        if (mapped) return std::move(*mapped);
    }
    if (zipped) {
        // All of the data is expanded here, so `at` is a place in it.
        const ref data = q_io_read_open(file);
        return data.failed() ? data.share() : q_wire_fixed_vec(item_type, tal_data<uint8_t>(data) + at, n, false);
    }
    ref out = tal_vec_of_len(item_type, n);
    if (out.failed()) return out;
    if (q_io_read_at(file.get(), tal_data<uint8_t>(out), bytes, at) != bytes) return q_io_error(path);
    // Any byte but zero becomes 1.
    if (item_type == TAL_B8)
        std::ranges::transform(::items<uint8_t>(out), tal_data<uint8_t>(out), [](uint8_t x) { return x != 0; });
    // Looks at the items, so it has to come after they have been read and settled.
    tal_vec_mark_nulls(out);
    return out;
}

ref q_data_file::read_object() const {
    // With a proven size the bytes behind it are left out; -1 reads to the end.
    const ref all = q_io_read_open(file, 0, proven ? size : -1);
    if (all.failed()) return all.share();
    const byte_span bytes(tal_data<uint8_t>(all), size_t(all->len));
    // Symbols are a row of texts behind a short header, not a value that q_wire_read_obj could
    // take.
    if (type == TAL_SYM) return q_attr_stamp_byte(q_symbols_in(bytes.subspan(q_symbols_begin)), attribute == 1);
    q_wire_decoded got = q_wire_read_obj(bytes.subspan(2), false, true);
    // The value must use up all bytes behind the two at the front. If some are left over, it is
    // not yet the whole content.
    if (!got.value.failed() && got.used == bytes.size() - 2) return std::move(got.value);
    if (got.bad_function) return std::move(got.value);
    // A general list can have grown since its count was written, so its items are read one by one.
    // They begin at 8, behind two bytes of mark, type, attribute and a count of 4.
    if (type == TAL_LIST) return items_in(bytes.subspan(8));
    return !got.value.failed() || q_err_is(got.value, Q_ERR_DOMAIN) ? corrupt() : std::move(got.value);
}

// The first bytes of `name#`. It is compressed only where this file is: texts may look like anything.
ref q_data_file::read_second(const tal_file& second, int64_t n) const {
    if (!second) return q_io_error(path + "#");
    if (zipped) return n < 0 ? corrupt() : q_io_read_open(second, 0, n);
    struct stat about;
    // `n` comes from the column itself, so it is compared with the file before memory is taken for
    // it.
    if (fstat(second.get(), &about) != 0 || n < 0 || n > about.st_size) return corrupt();
    ref bytes = tal_vec_of_len(TAL_U8, n);
    if (bytes.failed()) return bytes;
    return q_io_read_at(second.get(), tal_data<uint8_t>(bytes), n, 0) == n ? std::move(bytes) : corrupt();
}

// Many texts, which stay where they are.
ref q_data_file::read_texts(ref ends, const tal_file& second) const {
    // Needs at least one row: the last end is the number of bytes that are used of `name#`.
    const int64_t rows = ends->len, bytes = tal_data<int64_t>(ends)[rows - 1];
    if (tal_mmod(ends) == TAL_MMOD_MAPPED && bytes >= worth_mapping) {
        struct stat about;
        if (!second || fstat(second.get(), &about) != 0) return q_io_error(path + "#");
        // Touching a mapped page that lies wholly behind the end of a file kills the process, so a
        // short file is refused before it is mapped.
        if (!zipped && about.st_size < bytes) return corrupt();
        std::optional<ref> pool =
            zipped ? q_column_map_zipped(second, 0, TAL_U8, bytes) : q_column_map(second.get(), 0, TAL_U8, bytes);
        const bool there = pool && !pool->failed(); // texts that do not shrink may lie there plain
        std::optional<ref> out = there ? q_column_map_texts(ends.share(), std::move(*pool)) : std::nullopt;
        if (out) return std::move(*out);
    }
    const ref data = read_second(second, bytes);
    if (data.failed()) return data.share();
    const int64_t* end = tal_data<int64_t>(ends);
    // All ends are checked before the first text is made, as make_texts gets views that rely on
    // them.
    for (int64_t i = 0, last = 0; i < rows; last = end[i++]) {
        if (end[i] < last || end[i] > data->len) return corrupt();
    }
    const char* first = tal_data<char>(data);
    return make_texts(rows, [=](int64_t i) {
        const int64_t start = i ? end[i - 1] : 0;
        return std::string_view(first + start, size_t(end[i] - start));
    });
}

// A list whose items lie one after the other in `name#`. Behind the last one there may be what a writer has not
// finished.
ref q_data_file::read_nested(int64_t rows) const {
    const ref ends = items(TAL_I64, rows);
    if (ends.failed()) return ends.share();
    const int64_t width = tal_type_sizes[type];
    const int64_t* end = tal_data<int64_t>(ends);
    const tal_file second = q_open_stored(path + "#", TAL_FILE_READ | TAL_FILE_REGULAR);
    if (type == TAL_CHARV && rows >= long_texts) return read_texts(ends.share(), second);
    const ref data = read_second(second, rows ? end[rows - 1] : 0);
    if (data.failed()) return data.share();
    // Ends may repeat but not go back, and each item must be a whole number of elements: for
    // longs, 16, 16, 40 are items of 2, 0 and 3.
    for (int64_t i = 0, last = 0; i < rows; last = end[i++]) {
        if (end[i] < last || end[i] > data->len || (end[i] - last) % width) return corrupt();
    }
    ref out = tal_vec_of_len(TAL_LIST, rows);
    if (out.failed()) return out;
    // The list must hold nulls before the parallel part: if that is stopped, the list is released
    // with some slots unfilled.
    std::fill_n(tal_items(out), rows, nullptr);
    // Tasks cannot return an error, so a lack of memory is noted here and told once they are done.
    std::atomic<bool> full = false;
    const bool all = parallel_range(rows, [&](uint32_t, int64_t start, int64_t stop) {
        for (int64_t i = start; i < stop; ++i) {
            const int64_t from = i ? end[i - 1] : 0;
            ref item = q_wire_fixed_vec(type, tal_data<uint8_t>(data) + from, (end[i] - from) / width, false);
            if (item.failed()) full = true;
            tal_items(out)[i] = item.detach();
        }
    });
    if (!all) return q_err(Q_ERR_STOP);
    return full ? q_err(Q_ERR_WSFULL) : std::move(out);
}

ref q_data_file::read_enumeration(int64_t rows) const {
    const int64_t name = tal_sym_intern(domain);
    if (kind == old_enumeration) {
        // Positions have 4 bytes in this kind, so they are not simply stamped as below but handed
        // on with their width.
        const ref ints = items(TAL_I32, rows);
        return ints.failed() ? ints.share() : q_enum_from_indices(name, tal_raw_data(ints), ints->len, 4);
    }
    ref positions = items(TAL_I64, rows);
    if (positions.failed()) return positions;
    if (tal_mmod(positions) == TAL_MMOD_MAPPED) { // its header is our own: no copy for another name
        // Changed in place, header only. The mapping keeps that in a page of its own, so the file
        // stays as it is.
        positions->type = TAL_ENUM;
        positions->word[1] = uint64_t(name);
    } else {
        positions = q_enum_stamp(std::move(positions), name);
    }
    return positions;
}

ref q_data_file::read(int64_t rows) const {
    ref out;
    if (kind == object) {
        out = read_object();
        if (type == TAL_SYM && !out.failed() && rows < 0 && attribute != 1 && !zipped)
            return q_attr_from_note(std::move(out), *this);
        if (out.failed() || rows < 0 || !is_collection(out) || rows >= out->len) return out;
        // An object has no fixed width to stop at, so it is read whole and then cut to its first
        // rows.
        std::vector<int64_t> first(static_cast<size_t>(rows));
        std::iota(first.begin(), first.end(), 0);
        return gather(out, first.data(), rows);
    }
    if (rows < 0) rows = count;
    if (rows > count) return corrupt();
    switch (kind) {
    case object: break;
    case nested_vector: return read_nested(rows);
    case vector: out = items(type, rows); break;
    case enumeration:
    case old_enumeration: out = read_enumeration(rows); break;
    }
    if (out.failed()) return out;
    // An enumeration gets its attribute through a call of its own. It may be set for a part too,
    // since the first rows of something sorted are sorted.
    if (attribute == 1 && kind == enumeration) {
        q_enum_attr_set(out, 's');
        return out;
    }
    if (attribute == 1) return q_attr_stamp_byte(std::move(out), 1);
    // A note is about all items, so it is not used when only some were read.
    return rows != count ? std::move(out) : q_attr_from_note(std::move(out), *this);
}

ref q_data_file::item(int64_t row) const {
    // For an enumeration this gives the position as a long, not the symbol: row 3 of longs that
    // begin at 16 is read from byte 40.
    const int8_t plain = type == TAL_ENUM ? int8_t(TAL_I64) : type;
    const int64_t width = tal_type_sizes[plain];
    const ref one = q_io_read_open(file, at + row * width, width);
    if (one.failed()) return one.share();
    // A row behind the end gives fewer bytes than the width, and so an error.
    return one->len == width ? q_wire_fixed_vec(plain, tal_data<uint8_t>(one), 1, false) : corrupt();
}

// What read() would give for no rows, from the head alone: an enumeration keeps its domain, and
// nested columns become a general list.
ref q_data_file::empty() const {
    if (kind == vector) return tal_vec_new(type, 0);
    if (type == TAL_ENUM) return q_enum_null_col(tal_sym_intern(domain), 0);
    return kind == object && type == TAL_SYM ? tal_vec_new(TAL_SYM, 0) : tal_list_new(0);
}

ref q_wirefile_read_column(const std::string& path) {
    return q_catch_full([&]() -> ref {
        // A folder is read as a table only if the path ends with a slash.
        if (tal_path_is(path.c_str()) == TAL_PATH_DIR)
            return path.ends_with('/') ? q_splay_read(path) : tal_error("io", "is a directory: %s", path.c_str());
        q_data_file f;
        if (failure problem = f.open(path)) return problem;
        ref value = f.read();
        // Without a list of its own the value is complete. Otherwise its positions still have to
        // be matched with the symbols of the table's folder.
        if (value.failed() || !f.list) return value;
        const std::string directory = q_folder_of(path); // a column of the table there
        return q_symbols_resolve(directory.empty() ? "./" : directory, f, std::move(value));
    });
}

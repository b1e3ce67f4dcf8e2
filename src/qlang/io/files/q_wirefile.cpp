// `layout_of` learns from a file's first bytes what it holds and where the items begin; then plain items are mapped and
// the rest is read. Writing makes an image first, a head and the items as they lie in memory. Appending writes behind
// the items and corrects the count in the head; where that cannot do, the file is written anew.
#include "qlang/io/files/q_wirefile.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "lang/function.h"
#include "ops/rows/buffer.h"
#include "qlang/io/files/q_column_map.h"
#include "qlang/io/wire/q_wire.h"
#include "qlang/io/wire/q_wire_bytes.h"
#include "qlang/ops/q_insert.h"
#include "qlang/ops/q_join.h"
#include "qlang/run/q_eval.h"
#include "qlang/values/q_attr.h"
#include "qlang/values/q_enum.h"
#include "qlang/values/q_list.h"
#include "runtime/file.h"
#include "runtime/pool.h"

namespace {

// Sizes in bytes. Items that take less than `worth_mapping`, which is 65536, are read into memory
// instead of being mapped.
constexpr int64_t vector_head = 16, enum_head = 4096, worth_mapping = 64 << 10;
constexpr uint8_t nested = 77; // + the type of the items
constexpr size_t longest_domain = 255;

ref corrupt() { return q_err(Q_ERR_CORRUPT); }

// Types whose items have a fixed width and mean the same in a file as in memory. Symbols do not:
// in memory they are ids that hold for this process alone.
bool is_plain(int type) { return type > 0 && type <= TAL_TIME && type != TAL_SYM && tal_type_sizes[type]; }

// What the first bytes of a file say of the rest.
struct layout {
    enum { object, vector, nested_vector, enumeration, old_enumeration } kind = object;
    int8_t type = 0; // of the items; of an object, its first byte
    uint8_t attribute = 0;
    int64_t at = 0, count = 0; // where the items begin, and how many there are
    int64_t head_at = -1;      // the 16 bytes that say so, where they may be written again
    std::string domain;
};

// The header of a vector at `head`, whose items begin at `at`.
failure vector_layout(const uint8_t* head, int64_t at, int64_t size, bool expanded, layout* out) {
    const int type = head[2] > nested ? head[2] - nested : head[2];
    if (head[2] == nested) return q_err(Q_ERR_NYI);
    if (!is_plain(type)) return q_err(Q_ERR_TYPE);
    out->kind = head[2] > nested ? layout::nested_vector : layout::vector;
    out->type = int8_t(type);
    out->attribute = head[3];
    out->at = at;
    out->head_at = at - vector_head;
    // A nested vector stores no items here but where each one ends in the `#` file, 8 bytes
    // apiece, whatever their type.
    const int64_t width = out->kind == layout::vector ? tal_type_sizes[type] : 8, bytes = size - at;
    out->count = wire_load<int64_t>(head + 8, false);
    if (out->count < 0 || out->count > bytes / width) return corrupt();
    // With 8-byte items, 40 bytes behind the head make 5 items even if the head still says 4. This
    // also serves compressed files, whose count is blanked when they are written.
    if (out->attribute <= 1) { // the length of the file counts: what was written last may not be in the header yet
        if (bytes % width) return corrupt();
        out->count = bytes / width;
    } else if (expanded && out->count == 0) {
        // In a compressed file a count of 0 may be a blanked one, and under this attribute the
        // length of the file is not taken instead. So the number of items is not known.
        return q_err(Q_ERR_NYI);
    }
    return {};
}

bool is_domain_name(std::string_view name) {
    return !name.empty() && name.size() <= longest_domain && name.find_first_of("/\\") == name.npos;
}

// FE, a name, a zero, the count in 8 bytes, then positions of 4 bytes each. The count begins at the first multiple
// of 8 behind the zero, but not below 16, or 8 bytes later.
failure old_enum_layout(byte_span head, int64_t size, layout* out) {
    const auto zero = std::find(head.begin() + 1, head.end(), 0);
    if (zero == head.end() || size % 4) return corrupt();
    const int64_t end = zero - head.begin();
    out->kind = layout::old_enumeration;
    out->type = TAL_ENUM;
    out->domain.assign(head.begin() + 1, zero);
    if (!is_domain_name(out->domain)) return corrupt();
    // With a name of 3 letters the zero is byte 4, and both candidates are 16. With 14 letters it
    // is byte 15, and they are 16 and 24.
    const int64_t candidates[] = {std::max<int64_t>(16, end / 8 * 8 + 8), (end - 3) / 8 * 8 + 16};
    // The first round accepts a place only if its count fills the file to the last byte. Only when
    // neither does may the second round take a count that leaves bytes over. For a file of 64
    // bytes with the count at 16, the room is (64 - 24) / 4 = 10 positions.
    for (bool exact : {true, false}) {
        for (int64_t at : candidates) {
            if (at + 8 > int64_t(head.size())) continue;
            const int64_t count = wire_load<int64_t>(head.data() + at, false), room = (size - at - 8) / 4;
            if (exact ? count != room : count < 0 || count > room) continue;
            out->at = at + 8;
            out->count = count;
            return {};
        }
    }
    return corrupt();
}

failure layout_of(byte_span head, int64_t size, bool expanded, layout* out) {
    if (size < 2 || head.size() < 2) return q_err(Q_ERR_TYPE);
    if (head[0] == 0xff) {
        if (head[1] == 0x01) {
            out->type = size > 2 ? int8_t(head[2]) : 0;
            out->at = 2;
            if (out->type >= 0 && out->type <= TAL_TIME) { // atoms and others may be shorter than a list's header
                if (size < 8) return corrupt();
                out->attribute = head[3];
                out->count = wire_load<int32_t>(head.data() + 4, false);
            }
            return {};
        }
        if (head[1] != 0x20) return q_err(Q_ERR_NYI);
        if (size < vector_head || head[2] || head[3]) return corrupt();
        // This form has the type in 4 bytes at 8 and the count in 4 bytes at 12. `head_at` stays
        // -1, so `q_file_growth::add` declines such a file and it is written anew.
        const int32_t type = wire_load<int32_t>(head.data() + 8, false);
        if (!is_plain(type)) return q_err(Q_ERR_TYPE);
        out->kind = layout::vector;
        out->type = int8_t(type);
        out->at = vector_head;
        out->count = wire_load<uint32_t>(head.data() + 12, false);
        if (out->count > (size - vector_head) / tal_type_sizes[type]) return corrupt();
        return {};
    }
    if (head[0] == 0xfe) {
        if (head[1] != 0x20) return old_enum_layout(head, size, out);
        if (size < vector_head) return corrupt();
        return vector_layout(head.data(), vector_head, size, expanded, out);
    }
    if (head[0] != 0xfd) return q_err(Q_ERR_TYPE);
    if (head[1] != 0x20) return q_err(Q_ERR_NYI);
    if (size < enum_head || head.size() < size_t(enum_head)) return corrupt();
    // The last 16 bytes of the page are laid out like the head of a vector, so the same function
    // reads them. The name of a domain stands at byte 16 of the page.
    const uint8_t* at = head.data() + enum_head - 16;
    if (at[2] != TAL_ENUM) return vector_layout(at, enum_head, size, expanded, out);
    const char* name = reinterpret_cast<const char*>(head.data() + 16);
    // Looks one byte further than a name may be long. Text without a zero in that range becomes
    // 256 bytes long, which `is_domain_name` refuses.
    out->domain.assign(name, strnlen(name, longest_domain + 1));
    if (!is_domain_name(out->domain)) return corrupt();
    // Positions are laid out as longs are.
    uint8_t longs[16];
    std::memcpy(longs, at, 16);
    longs[2] = TAL_I64;
    failure problem = vector_layout(longs, enum_head, size, expanded, out);
    // `vector_layout` has just set the kind and type of a vector of longs, so these two must come
    // after it.
    out->kind = layout::enumeration;
    out->type = TAL_ENUM;
    return problem;
}

// An open data file, read only where it is asked for.
struct data_file {
    tal_file file;
    int64_t size = 0; // of the data
    layout what;
    bool zipped = false;

    failure open(const std::string& path) {
        file = tal_file_open(path.c_str(), TAL_FILE_READ);
        struct stat about;
        if (!file || fstat(file.get(), &about) != 0 || !S_ISREG(about.st_mode)) return q_err(Q_ERR_IO);
        size = about.st_size;
        // One page is enough for the longest head, that of an enumeration with its 4096 bytes.
        uint8_t first[enum_head];
        const ssize_t got = pread(file.get(), first, sizeof first, 0);
        if (got < 0) return q_err(Q_ERR_IO);
        byte_span head(first, size_t(got));
        zipped = head.size() >= q_io_zip_magic.size() && q_chars(head.first(q_io_zip_magic.size())) == q_io_zip_magic;
        if (!zipped) return layout_of(head, size, false, &what);
        q_mapped_file packed;
        q_io_zip_map map;
        if (!packed.open(file)) return corrupt();
        if (failure problem = q_io_zip_open(packed.bytes, &map)) return problem;
        size = map.length;
        // Only the first block is expanded here, which is enough to learn the layout. The items
        // are expanded later, in `items` or `q_io_read_slice`.
        const buffer<uint8_t> block(map.size_of(0));
        if (!block) return q_err(Q_ERR_WSFULL);
        if (!map.expand(0, block.get())) return corrupt();
        return layout_of({block.get(), size_t(std::min(enum_head, map.size_of(0)))}, size, true, &what);
    }

    // A vector of the items as they lie in the file.
    ref items(int8_t type, int64_t count) const {
        const int64_t n = count * tal_type_sizes[type];
        const bool mappable =
            type != TAL_B8 && (what.at == vector_head || what.at == enum_head); // booleans are checked
        if (n >= worth_mapping && mappable) {
            std::optional<ref> mapped = zipped ? q_column_map_zipped(file, what.at, type, count)
                                               : q_column_map(file.get(), what.at, type, count);
            // When mapping was not possible, the code falls through to reading the same items.
            if (mapped) return std::move(*mapped);
        }
        if (zipped) {
            q_mapped_file packed;
            const ref bytes = packed.open(file) ? q_io_unzip(packed.bytes) : corrupt();
            return bytes.failed() ? bytes.share()
                                  : q_wire_fixed_vec(type, tal_data<uint8_t>(bytes) + what.at, count, false);
        }
        ref out = tal_vec_of_len(type, count);
        if (out.failed()) return out;
        if (q_io_read_at(file.get(), tal_data<uint8_t>(out), n, what.at) != n) return q_err(Q_ERR_IO);
        // Any byte other than 0 counts as true and becomes 1. This is why booleans are not mapped:
        // their bytes may have to be changed.
        if (type == TAL_B8)
            std::ranges::transform(::items<uint8_t>(out), tal_data<uint8_t>(out), [](uint8_t x) { return x != 0; });
        tal_vec_mark_nulls(out);
        return out;
    }
};

// Symbols up to the end of the file: appending does not touch the count.
ref symbols_in(byte_span texts, uint8_t attribute) {
    // Each symbol ends in a zero, so a last byte other than zero means that the file ends in the
    // middle of one.
    if (!texts.empty() && texts.back()) return corrupt();
    const int64_t n = std::count(texts.begin(), texts.end(), 0);
    ref out = tal_column_new(TAL_SYM, n);
    if (out.failed()) return out;
    constexpr int64_t batch = 1024;
    std::string_view views[batch];
    int64_t ids[batch];
    const char* at = reinterpret_cast<const char*>(texts.data());
    for (int64_t done = 0; done < n;) {
        const int64_t now = std::min(batch, n - done);
        // Assigning `at` takes the text up to its zero, then `at` moves behind that zero. For `ab`
        // and `c`, stored in 5 bytes, it moves by 3 and then by 2. The check of the last byte
        // keeps this within the file.
        for (std::string_view& view : std::span(views, size_t(now))) at += (view = at).size() + 1;
        if (!tal_sym_intern_many(views, now, ids)) return q_err(Q_ERR_WSFULL);
        with_ids(out, [&]<class Id>(type_tag<Id>) { std::copy_n(ids, now, tal_data<Id>(out) + done); });
        done += now;
    }
    return attribute == 1 ? q_attr_stamp_byte(std::move(out), 1) : std::move(out);
}

ref read_object(const data_file& f, const std::string& path) {
    const ref all = q_io_read_slice(path);
    if (all.failed()) return all.share();
    if (all->len < f.size) return corrupt(); // cut short since it was opened
    const byte_span bytes(tal_data<uint8_t>(all), size_t(all->len));
    // Goes past the general decoder, which would need the count in the head, and takes all symbols
    // behind the 8 bytes of the head.
    if (f.what.type == TAL_SYM) return symbols_in(bytes.subspan(8), f.what.attribute);
    q_wire_decoded got = q_wire_read_obj(bytes.subspan(2), false, true);
    // A domain error from the decoder means that the bytes make no sense, and is reported below as
    // a corrupt file, as are bytes left over behind the object. Other errors, and those about a
    // function, are passed on as they are.
    if (got.value.failed() && (got.bad_function || !q_err_is(got.value, Q_ERR_DOMAIN))) return std::move(got.value);
    return got.value.failed() || got.used != bytes.size() - 2 ? corrupt() : std::move(got.value);
}

// A list whose items lie one after the other in `name#`.
ref read_nested(const data_file& f, const std::string& path) {
    const ref ends = f.items(TAL_I64, f.what.count), data = q_io_read_slice(path + "#");
    if (ends.failed() || data.failed()) return ends.failed() ? ends.share() : data.share();
    const int64_t width = tal_type_sizes[f.what.type], n = ends->len;
    const int64_t* end = tal_data<int64_t>(ends);
    // The ends count bytes from the start of the `#` file. Lists of 2 longs and 1 long have the
    // ends 16 and 24, so the second takes bytes 16 to 24. Each end must not lie before the last
    // one or beyond the data, and must leave a whole number of items.
    for (int64_t i = 0, last = 0; i < n; last = end[i++]) {
        if (end[i] < last || end[i] > data->len || (end[i] - last) % width) return corrupt();
    }
    // The last end must be the length of the data. Bytes beyond it would belong to no item.
    if (data->len != (n ? end[n - 1] : 0)) return corrupt();
    ref out = tal_vec_of_len(TAL_LIST, n);
    if (out.failed()) return out;
    // The slots are filled by several threads in no fixed order, so each starts as null and not as
    // a stray pointer.
    std::fill_n(tal_items(out), n, nullptr);
    std::atomic<bool> full = false;
    parallel_range(n, [&](uint32_t, int64_t start, int64_t stop) {
        for (int64_t i = start; i < stop; ++i) {
            const int64_t from = i ? end[i - 1] : 0;
            ref item = q_wire_fixed_vec(f.what.type, tal_data<uint8_t>(data) + from, (end[i] - from) / width, false);
            if (item.failed()) full = true;
            tal_items(out)[i] = item.detach();
        }
    });
    return full ? q_err(Q_ERR_WSFULL) : std::move(out);
}

ref read_data(const std::string& path) {
    data_file f;
    if (failure problem = f.open(path)) return problem;
    const layout& what = f.what;
    switch (what.kind) {
    case layout::object: return read_object(f, path);
    case layout::nested_vector: return read_nested(f, path);
    // Only the sorted attribute, 1, is taken over. With any other the items come without one.
    case layout::vector: return q_attr_stamp_byte(f.items(what.type, what.count), what.attribute == 1);
    case layout::old_enumeration: {
        const ref longs = f.items(TAL_I32, what.count);
        if (longs.failed()) return longs.share();
        return q_enum_from_indices(tal_sym_intern(what.domain), tal_raw_data(longs), longs->len, 4);
    }
    case layout::enumeration: break;
    }
    const int64_t domain = tal_sym_intern(what.domain);
    ref positions = f.items(TAL_I64, what.count);
    if (positions.failed()) return positions;
    if (tal_mmod(positions) == TAL_MMOD_MAPPED) { // its header is our own: no copy for another name
        positions->type = TAL_ENUM;
        positions->word[1] = uint64_t(domain);
    } else {
        positions = q_enum_stamp(std::move(positions), domain);
    }
    if (!positions.failed() && what.attribute == 1) q_enum_attr_set(positions, 's');
    return positions;
}

// FNV-1a: xor with the byte first, then multiply. The start value is passed in, so a second piece
// can be hashed on top of a first one.
uint64_t fnv(uint64_t hash, std::string_view bytes) {
    for (char c : bytes) hash = (hash ^ uint8_t(c)) * 0x100000001b3;
    return hash;
}

// Bytes of an image, which lie in two pieces.
std::string part_of(const q_file_image& image, size_t from, size_t n) {
    const std::string_view items = q_chars(image.items);
    // With a head of 16 bytes, 10 bytes from 10 are 6 of the head and the first 4 of the items.
    // From 20, `in_head` is 16, the head gives nothing, and the items start at 20 - 16 = 4.
    const size_t in_head = std::min(from, image.head.size());
    std::string out = image.head.substr(in_head, n);
    return out.append(items.substr(std::min(from - in_head, items.size()), n - out.size()));
}

} // namespace

ref q_wirefile_read_column(const std::string& path) {
    return q_catch_full([&]() -> ref {
        switch (tal_path_is(path.c_str())) {
        // A directory is read as a table, but only when the path says so with a slash at its end.
        case TAL_PATH_DIR: return path.ends_with('/') ? q_splay_read(path) : q_err(Q_ERR_IO);
        case TAL_PATH_FILE: return read_data(path);
        default: return q_err(Q_ERR_IO);
        }
    });
}

ref q_wirefile_empty_column(const std::string& path) {
    data_file f;
    if (failure problem = f.open(path)) return problem;
    switch (f.what.kind) {
    case layout::object: break;
    case layout::vector: return tal_vec_new(f.what.type, 0);
    case layout::nested_vector: return tal_list_new(0);
    // Both forms of enumeration come here. The empty column carries the name of its domain, which
    // `q_splay_append` needs to find the list of symbols.
    default: return q_enum_stamp(tal_vec_new(TAL_I64, 0), tal_sym_intern(f.what.domain));
    }
    return f.what.type == TAL_SYM ? tal_vec_new(TAL_SYM, 0) : tal_list_new(0);
}

q_io_zip_how q_wirefile_default_zip() {
    q_io_zip_how how;
    const tal_t* set = q_env_peek(tal_sym_intern(".z.zd"));
    // The setting counts only as three whole numbers whose second is not 0. Otherwise the default
    // comes back, as it does when the variable is not set.
    if (set && q_type_is_int_vec(set) && set->len == 3 && q_type_ivec_get(set, 1)) {
        how = {q_type_ivec_get(set, 0), q_type_ivec_get(set, 1), q_type_ivec_get(set, 2)};
    }
    return how;
}

std::string q_vector_head(uint8_t type, bool sorted, int64_t count) {
    std::string head(vector_head, '\0');
    head[0] = char(0xfe);
    head[1] = 0x20;
    head[2] = char(type);
    head[3] = sorted;
    std::memcpy(head.data() + 8, &count, 8);
    return head;
}

std::string q_enum_head(std::string_view domain, int64_t count) {
    // An empty result means that the name cannot be stored; `q_wirefile_image` turns it into a
    // type error.
    if (!is_domain_name(domain)) return {};
    std::string head(enum_head, '\0'), tail = q_vector_head(TAL_ENUM, false, count);
    head[0] = tail[0] = char(0xfd);
    head[1] = 0x20;
    tail[1] = 0;
    head.replace(16, domain.size(), domain);
    return head.replace(enum_head - 16, 16, tail);
}

failure q_wirefile_image(tal_t* x, q_file_image* out) {
    if (x->type == TAL_ENUM) {
        out->head = q_enum_head(tal_sym_text(tal_enum_domain(x)), x->len);
        if (out->head.empty()) return q_err(Q_ERR_TYPE);
        // Byte 4083, the fourth of the 16 that begin at 4080 and the place where `vector_layout`
        // looks for the attribute. The count follows at 4088.
        out->head[enum_head - 13] = q_attr_letter(x) == 's';
        out->count_at = enum_head - 8;
    } else if (is_plain(x->type)) {
        out->head = q_vector_head(uint8_t(x->type), q_attr_letter(x) == 's', x->len);
        out->count_at = 8;
    } else {
        // Everything else is stored in its wire form behind two marker bytes. `out` keeps that
        // form alive, because `items` points into it; in the other two cases the items lie in `x`,
        // which the caller must hold on to.
        out->body = q_wire_write_obj(x);
        if (out->body.failed()) return std::move(out->body);
        out->head = "\xff\x01";
        x = out->body;
    }
    out->items = {static_cast<const uint8_t*>(tal_raw_data(x)), size_t(x->len) * tal_width(x)};
    return {};
}

failure q_wirefile_put(q_io_batch& batch, const std::string& path, const q_file_image& image, const q_io_zip_how& how) {
    if (!how.algorithm) return batch.write(path, {q_bytes(image.head), image.items});
    std::string whole = image.head;
    // A blanked count leaves it to the reader to work out the number of items from the length of
    // the expanded file.
    if (image.count_at) std::fill_n(whole.begin() + long(image.count_at), 8, '\0');
    whole.append(q_chars(image.items));
    const ref file = q_io_zip(q_bytes(whole), how);
    if (file.failed()) return file.share();
    return batch.write(path, {{tal_data<uint8_t>(file), size_t(file->len)}});
}

failure q_wirefile_put_attr(q_io_batch& batch, const std::string& path, tal_t* x, const q_file_image& image) {
    if (path.ends_with(".vlattr")) return {};
    const std::string beside = path + ".vlattr";
    const char letter = q_attr_letter(x);
    // The head of the file itself can say that a column is sorted. For that, for no attribute, and
    // for types without plain items, a note left by an earlier value is removed.
    if (!is_plain(x->type) || !letter || letter == 's') {
        batch.remove(beside);
        return {};
    }
    constexpr size_t looked_at = 4096;
    const size_t size = image.head.size() + image.items.size();
    uint64_t hash = fnv(0xcbf29ce484222325, part_of(image, 0, std::min(size, looked_at)));
    // The first and the last 4096 bytes stand for the whole. In a file of 5000 bytes the second
    // piece begins at 904, so the two overlap; a file of up to 4096 bytes is hashed once.
    if (size > looked_at) hash = fnv(hash, part_of(image, size - looked_at, looked_at));
    ref names = tal_vec_new(TAL_SYM, 5);
    for (const char* name : {"ver", "attr", "count", "size", "hash"})
        names = tal_vec_push<int64_t>(std::move(names), tal_sym_intern(name));
    // The hash loses its lowest bit, so that it fits into a signed long without becoming negative.
    const ref facts =
        tal_dict_new(std::move(names), tal_list_of(tal_i64(1), tal_sym(tal_sym_intern(&letter, 1)), tal_i64(x->len),
                                                   tal_i64(int64_t(size)), tal_i64(int64_t(hash >> 1))));
    if (facts.failed()) return facts.share();
    q_file_image note;
    if (failure problem = q_wirefile_image(facts, &note)) return problem;
    return q_wirefile_put(batch, beside, note, {});
}

// ---- appending ---------------------------------------------------------------------------------

failure q_wirefile_write(const std::string& path, tal_t* value, const q_io_zip_how& how) {
    q_file_image image;
    failure problem = q_wirefile_image(value, &image);
    if (problem) return problem;
    q_io_batch batch;
    problem = q_wirefile_put(batch, path, image, how);
    if (!problem && !how.algorithm) problem = q_wirefile_put_attr(batch, path, value, image);
    if (problem) return problem;
    // Puts the file and its note in place after both have been written without a failure.
    return batch.commit();
}

namespace {

failure texts_of(tal_t* symbols, std::string* out) {
    // A single symbol has a negative type and counts as a list of one.
    for (int64_t i = 0; i < (symbols->type < 0 ? 1 : symbols->len); ++i) {
        if (!q_put_symbol(tal_sym_text(symbols->type < 0 ? symbols->i64 : tal_sym_at(symbols, i)), out))
            return q_err(Q_ERR_DOMAIN);
    }
    return {};
}

failure bodies_of(tal_t* value, std::string* out, int64_t* added) {
    *added = q_is_list(value) ? value->len : 1;
    for (int64_t i = 0; i < *added; ++i) {
        // A list adds each of its items as a message of its own, and anything else is added as one
        // item. Each is in its wire form, as items of a general list are.
        const ref item = q_is_list(value) ? q_item(value, i) : share(value);
        const ref body = item.failed() ? item.share() : q_wire_write_obj(item);
        if (body.failed()) return body.share();
        out->append(tal_data<char>(body), size_t(body->len));
    }
    return {};
}

// Whether items that follow the last one of a sorted file leave it sorted.
bool stays_sorted(const data_file& f, tal_t* more) {
    // Without a last item there is nothing to compare with, so the mark is given up.
    if (f.what.count == 0) return false;
    const int8_t type = f.what.type;
    uint8_t last[16];
    const int64_t width = tal_type_sizes[type];
    if (pread(f.file.get(), last, size_t(width), f.what.at + (f.what.count - 1) * width) != width) return false;
    // Joins the last stored item and the new ones and tries to mark the result as sorted. After 5,
    // the items 5 and 7 pass, while 4 fails. The rest of the file need not be read, as it is known
    // to be sorted.
    const ref one = q_wire_fixed_vec(type, last, 1, false),
              both = one.failed() ? one.share() : tal_vec_concat(one, more);
    if (both.failed()) return false;
    const ref sorted = q_attr_set_letter('s', both);
    return !sorted.failed();
}

ref combined(const std::string& path, tal_t* value) {
    const ref old = q_wirefile_read_column(path);
    if (old.failed()) return old.share();
    if (q_type_is_plain_dict(old)) return q_err(Q_ERR_TYPE);
    // Tables take the new value as rows by upsert, where a row with a known key replaces the old
    // one. Other values are joined end to end.
    ref both = old->type == TAL_TABLE || q_type_is_keyed(old) ? q_upsert_wrap(old, value) : q_join_wrap(old, value);
    const char letter = both.failed() ? 0 : q_attr_letter(both);
    // An attribute other than sorted is dropped before the result is written.
    return letter && letter != 's' ? q_attr_set_letter(0, both) : std::move(both);
}

} // namespace

bool q_put_symbol(std::string_view text, std::string* out) {
    // A zero ends each symbol in the file, so one inside the text would turn it into two symbols
    // when read.
    if (text.find('\0') != text.npos) return false;
    out->append(text).append(1, '\0');
    return true;
}

failure q_file_growth::write(const std::string& path, int64_t size, byte_span bytes, int64_t head_at,
                             std::string_view head) {
    grown g{tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE), size, head_at, std::string(head.size(), '\0')};
    if (!g.file || pread(g.file.get(), g.head.data(), g.head.size(), head_at) != ssize_t(g.head.size()))
        return q_err(Q_ERR_IO);
    // Recorded before the first byte is written, together with the old size and the old head, so
    // that the destructor can undo even a write that stops halfway.
    files.push_back(std::move(g));
    const tal_file& file = files.back().file;
    // The items go behind the old ones before the head speaks of them. For the `#` file and for
    // symbols `head` is empty, and the last step then writes nothing.
    const bool whole = lseek(file.get(), size, SEEK_SET) == size &&
                       tal_file_write(file, bytes.data(), bytes.size()) == TAL_OK &&
                       pwrite(file.get(), head.data(), head.size(), head_at) == ssize_t(head.size());
    if (!whole) return q_err(Q_ERR_IO);
    return {};
}

// Cuts each recorded file back to its old size and puts its old head back, for callers that return
// before `keep`. A file where this fails does not stop the others from being restored.
q_file_growth::~q_file_growth() {
    for (const grown& g : files) {
        if (ftruncate(g.file.get(), g.size) != 0 || pwrite(g.file.get(), g.head.data(), g.head.size(), g.head_at) < 0)
            continue;
    }
}

failure q_file_growth::add(const std::string& path, tal_t* value, bool* added) {
    *added = false;
    data_file f;
    failure problem = f.open(path);
    if (problem) return problem;
    const layout& what = f.what;
    // Returning without a failure while `added` is false tells the caller that this file cannot
    // grow in place and has to be written anew.
    if (f.zipped || what.attribute > 1) return {};
    if (what.kind == layout::object) {
        std::string bytes, head;
        int64_t more = 0;
        if (what.attribute) return {};
        // Only the texts are written. The count in the head is left as it is, since `symbols_in`
        // reads to the end of the file.
        if (what.type == TAL_SYM && (value->type == TAL_SYM || value->type == -TAL_SYM)) {
            problem = texts_of(value, &bytes);
        } else if (what.type == TAL_LIST) {
            problem = bodies_of(value, &bytes, &more);
            // The count of a general list has 4 bytes in the head, so more items than INT32_MAX
            // cannot be stated there.
            if (!problem && what.count + more > INT32_MAX) problem = q_err(Q_ERR_LIMIT);
            const int32_t count = int32_t(what.count + more);
            head.assign(reinterpret_cast<const char*>(&count), 4);
        } else {
            return {};
        }
        *added = true;
        if (problem) return problem;
        return write(path, f.size, q_bytes(bytes), 4, head);
    }
    if (what.head_at < 0) return {};

    q_nested_items nested_items;
    byte_span bytes;
    int64_t more = value->len;
    if (what.kind == layout::nested_vector) {
        const std::string beside = path + "#";
        struct stat about;
        if (stat(beside.c_str(), &about) != 0) return q_err(Q_ERR_IO);
        // The new ends go on from the present length of the `#` file: behind 24 bytes, an item of
        // 16 bytes ends at 40.
        problem = nested_items.gather(value, about.st_size);
        if (problem) return problem;
        if (nested_items.type != what.type && value->len) return q_err(Q_ERR_TYPE);
        // The data comes before the ends that point into it, so no end lies beyond the `#` file at
        // any moment.
        problem = write(beside, about.st_size, q_bytes(nested_items.data), 0, "");
        if (problem) return problem;
        bytes = {reinterpret_cast<const uint8_t*>(nested_items.ends.data()), nested_items.ends.size() * 8};
    } else {
        if (value->type != what.type) return {};
        // Positions in another domain mean other symbols, so they cannot be put behind these.
        if (what.kind == layout::enumeration && tal_sym_text(tal_enum_domain(value)) != what.domain) return {};
        bytes = {static_cast<const uint8_t*>(tal_raw_data(value)), size_t(value->len) * tal_width(value)};
    }
    uint8_t head[16];
    if (pread(f.file.get(), head, 16, what.head_at) != 16) return q_err(Q_ERR_IO);
    // The mark is kept for a plain vector if the new items follow in order. It is cleared for
    // nested vectors and enumerations, whose order is not checked here.
    if (what.attribute) head[3] = what.kind == layout::vector && stays_sorted(f, value);
    wire_store(head + 8, what.count + more, false);
    *added = true;
    return write(path, f.size, bytes, what.head_at, q_chars({head, 16}));
}

failure q_nested_items::gather(tal_t* list, int64_t start) {
    if (list->type != TAL_LIST && list->type != TAL_STR) return q_err(Q_ERR_TYPE);
    type = 0;
    for (int64_t i = 0; i < list->len; ++i) {
        std::string_view bytes;
        int8_t item_type = TAL_CHARV;
        if (list->type == TAL_STR) {
            bytes = tal_str_view(list, i);
        } else if (const tal_t* item = tal_items(list)[i]; !q_text_of(item, &bytes)) {
            item_type = item->type;
            if (!is_plain(item_type)) return q_err(Q_ERR_TYPE);
            bytes = {static_cast<const char*>(tal_raw_data(item)), size_t(item->len) * tal_width(item)};
        }
        if (type && item_type != type) return q_err(Q_ERR_TYPE);
        type = item_type;
        data += bytes;
        // Ends add up over the whole list: strings of 3, 0 and 2 letters give 3, 3 and 5, plus
        // `start`. An empty item repeats the end before it.
        ends.push_back(start + int64_t(data.size()));
    }
    // An empty list does not say what its items are, so it is stored as a list of texts.
    if (!type) type = TAL_CHARV;
    return {};
}

failure q_wirefile_append_path(const std::string& path, tal_t* value) {
    if (failure refused = q_io_write_refused(path)) return refused;
    if (path.ends_with('/')) return q_splay_append(path, value);
    struct stat about;
    const bool there = stat(path.c_str(), &about) == 0;
    if (there && !S_ISREG(about.st_mode)) return q_err(Q_ERR_TYPE);
    if (!there || about.st_size == 0) {
        // A single value becomes a list of one, so that the new file can take more items later.
        const ref items = value->type < 0 ? q_collect(&value, 1) : share(value);
        if (items.failed()) return items.share();
        return q_wirefile_write(path, items, q_wirefile_default_zip());
    }
    // The note describes the column before this append. It goes first, so that it does not outlive
    // the content it was made for.
    unlink((path + ".vlattr").c_str());
    q_file_growth growth;
    bool added;
    failure problem = growth.add(path, value, &added);
    if (problem) return problem;
    if (added) {
        growth.keep();
        return {};
    }
    data_file f;
    problem = f.open(path);
    if (problem) return problem;
    const int8_t type = f.what.type;
    // The file is written anew from here on. A value of another type would change the type of the
    // whole column, so it is refused; enumerations on either side are left to the join.
    if (type > 0 && type <= TAL_ENUM && value->type != type && value->type != -type && !q_enum_is(value) &&
        type != TAL_ENUM) {
        return q_err(Q_ERR_TYPE);
    }
    q_io_zip_how how;
    // A compressed file is compressed again with its own setting, and a plain one stays plain.
    if (f.zipped) problem = q_io_zip_setting(path, &how);
    if (problem) return problem;
    const ref both = combined(path, value);
    if (both.failed()) return both.share();
    return q_wirefile_write(path, both, how);
}

ref q_wirefile_append(tal_t* target, tal_t* value) {
    if (!q_io_is_fsym(target)) return q_err(Q_ERR_TYPE);
    failure problem = q_catch_full([&] { return q_wirefile_append_path(q_io_file_path(target), value); });
    if (problem) return problem;
    return share(target);
}

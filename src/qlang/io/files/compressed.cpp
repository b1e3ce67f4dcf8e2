/*
 * Builds and reads files made of separately deflated blocks. For writing, the data are cut into
 * blocks that are a power of two long and packed in parallel, then file_of puts the magic bytes in
 * front and the trailer behind. For reading, q_io_zip_open checks the trailer and finds the blocks
 * in a mapped file, and expand() turns one of them back into data. The blocks in a q_io_zip_map
 * are views, so the mapping must outlive them. q_io_zip_more joins both ways: it keeps the packed
 * blocks that do not change and copies them into the new file.
 */
#include "qlang/io/files/compressed.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "interpreter/function.h"
#include "ops/rows/collect.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/io/wire/deflate.h"
#include "runtime/file.h"
#include "runtime/pool.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

// Logarithms: a block has from 4,096 to 1,048,576 bytes.
constexpr int smallest_block = 12, largest_block = 20;
constexpr size_t magic_bytes = q_io_zip_magic.size();

// Copied to and from the file as it lies in memory, so the order and width of the fields are the
// format. They add up to 48 bytes without padding: 8 for the first four, 24 for the next three, 8
// for the two halves and 8 for the last.
struct trailer {
    int32_t version = 3;
    uint8_t method = 2, level = 0;
    int16_t reserved = 0;
    int64_t length = 0; // of the data
    int64_t at = 0;     // where the trailer begins
    int64_t block = 0;
    int32_t payload = 0;
    int32_t algorithm = 2; // 0: stored as it is
    int64_t blocks = 0;
};
static_assert(sizeof(trailer) == 48);

ref corrupt() { return q_err(Q_ERR_CORRUPT); }

// Null, or what is wrong with a trailer found at the end of a file.
failure trailer_problem(const trailer& t, int64_t file_size) {
    // The payload must fill what lies between magic bytes and trailer: a file of 156 bytes has 156
    // - 8 - 48 = 100 of it, and its trailer begins at 108.
    if (t.length < 0 || t.payload < 0 || t.blocks <= 0 || t.payload != file_size - int64_t(magic_bytes + sizeof t) ||
        t.at != t.payload + int64_t(magic_bytes)) {
        return corrupt();
    }
    // No stream grows more than 1,032 times, so a length that no data stands behind takes no memory.
    if (t.length / 1100 > t.payload) return corrupt();
    if (t.algorithm != 0 && t.algorithm != 2) return q_err(Q_ERR_NYI);
    const uint64_t block = uint64_t(t.block);
    // As an unsigned number a negative size is beyond the upper limit, and zero has no bit set, so
    // the division in the next check has a divisor.
    if (!std::has_single_bit(block) || block < 1u << smallest_block || block > 1u << largest_block) return corrupt();
    // Rounded up: 10,000 bytes in blocks of 4,096 need 3. The sum cannot overflow, as the length
    // has just been bounded by the payload. Too many blocks pass here, but not in q_io_zip_open.
    if (t.blocks < (t.length + t.block - 1) / t.block) return corrupt();
    return {};
}

// The trailer of a file. False when the file is not compressed; `problem` says why it cannot be used.
bool read_trailer(const std::string& path, trailer* t, int64_t* size, failure* problem) {
    const tal_file file = q_open_stored(path, TAL_FILE_READ | TAL_FILE_REGULAR);
    struct stat about;
    char magic[magic_bytes];
    if (!file || fstat(file.get(), &about) != 0 || !S_ISREG(about.st_mode)) {
        *problem = q_io_error(path);
        return false;
    }
    *size = about.st_size;
    // A file that does not begin so gives false with `problem` left empty. That is how callers
    // tell a plain file from one that could not be opened.
    if (pread(file.get(), magic, magic_bytes, 0) != ssize_t(magic_bytes) ||
        std::string_view(magic, magic_bytes) != q_io_zip_magic)
        return false;
    // Signed, so that a file of 20 bytes gives -28 and fails the test below instead of wrapping
    // round.
    const int64_t at = *size - int64_t(sizeof *t);
    const bool whole = at >= int64_t(magic_bytes) && pread(file.get(), t, sizeof *t, at) == ssize_t(sizeof *t);
    if (whole) *problem = trailer_problem(*t, *size);
    else *problem = corrupt();
    return true;
}

} // namespace

namespace {

// Packs the data block by block. `first`: what the first block holds, where that is not just data. `alone`: it is all that
// the file will hold.
failure pack(byte_span data, int64_t block, int level, bool alone, std::vector<ref>* out, byte_span first = {},
             size_t head = 0) {
    const size_t length = head + data.size();
    // Sized before the parallel part: each task then fills a slot of its own, and nothing moves
    // under it.
    out->resize((length + size_t(block) - 1) / size_t(block));
    const bool all = parallel_each(int64_t(out->size()), [&](uint32_t, int64_t i) {
        const size_t from = size_t(i * block);
        // Positions count from the head. With a head of 16 bytes and blocks of 4,096, block 1
        // begins at byte 4,080 of `data`. Block 0 would begin at -16, so the caller hands it over
        // complete in `first`.
        const byte_span part =
            i == 0 && head ? first : data.subspan(from - head, std::min(size_t(block), length - from));
        // A block of 4,096 bytes that still has more than 3,681 is packed again at level 0. The
        // single block of a whole file is left alone, since q_io_zip compares its size and can
        // store it without zlib.
        ref& packed = (*out)[size_t(i)] = q_gz_deflate_zlib(part, level);
        // Random bits hardly shrink, and take the longest to expand: stored as they are, they are read 50 times as fast.
        if (!(alone && out->size() == 1) && !packed.failed() && uint64_t(packed->len) > part.size() / 10 * 9)
            packed = q_gz_deflate_zlib(part, 0);
    });
    if (!all) return q_err(Q_ERR_STOP);
    for (const ref& packed : *out)
        if (!packed || packed.failed()) return q_err(Q_ERR_WSFULL);
    return {};
}

// A view only: `packed` must live until file_of has copied the bytes.
byte_span bytes_of(const ref& packed) { return {tal_data<uint8_t>(packed), size_t(packed->len)}; }

// The file around its blocks, of which there may be one that is stored as it is.
ref file_of(trailer t, const std::vector<byte_span>& blocks) {
    // A single block needs no length in front, because it is the whole payload. q_io_zip_open
    // relies on the same rule.
    const bool prefix = blocks.size() > 1;
    int64_t payload = prefix ? 8 * int64_t(blocks.size()) : 0;
    for (byte_span block : blocks) payload += int64_t(block.size());
    if (payload > INT32_MAX) return q_err(Q_ERR_LIMIT); // what the trailer can say
    t.blocks = int64_t(blocks.size());
    t.payload = int32_t(payload);
    t.at = payload + int64_t(magic_bytes);
    ref file = tal_vec_of_len(TAL_U8, t.at + int64_t(sizeof t));
    if (file.failed()) return file;
    uint8_t* at = tal_data<uint8_t>(file);
    // memcpy returns where it wrote, so `at` moves on by n with each piece.
    const auto put = [&](const void* bytes, size_t n) { at = static_cast<uint8_t*>(std::memcpy(at, bytes, n)) + n; };
    put(q_io_zip_magic.data(), magic_bytes);
    for (byte_span block : blocks) {
        const int64_t n = int64_t(block.size());
        if (prefix) put(&n, sizeof n);
        put(block.data(), block.size());
    }
    put(&t, sizeof t);
    return file;
}

} // namespace

// Algorithm 0, the default of q_io_zip_how, is refused too: a caller that wants no compression
// must decide so before it comes to q_io_zip.
failure q_io_zip_refused(const q_io_zip_how& how) {
    if (how.algorithm != 2) return tal_error("nyi", "2 is the only method of compression");
    const bool possible =
        how.log2_block >= smallest_block && how.log2_block <= largest_block && how.level >= 0 && how.level <= 9;
    return possible ? failure() : failure(q_err(Q_ERR_DOMAIN));
}

ref q_io_zip(byte_span data, const q_io_zip_how& how, std::string_view head) {
    if (failure refused = q_io_zip_refused(how)) return refused;
    // Without data there would be no blocks, and trailer_problem takes such a file for damaged.
    if (data.empty() && head.empty()) return q_err(Q_ERR_DOMAIN);
    trailer t;
    t.level = uint8_t(how.level);
    t.length = int64_t(head.size() + data.size());
    t.block = int64_t(1) << how.log2_block;
    std::string first(head);
    // The head is filled up with data to one full block: 16 bytes of head and blocks of 4,096 take
    // the first 4,080 bytes of `data`. A head longer than a block would make the subtraction wrap.
    if (!head.empty()) first.append(q_chars(data.first(std::min(size_t(t.block) - head.size(), data.size()))));
    std::vector<ref> packed;
    if (failure problem = pack(data, t.block, int(how.level), true, &packed, q_bytes(first), head.size()))
        return problem;
    std::vector<byte_span> blocks;
    for (const ref& block : packed) blocks.push_back(bytes_of(block));
    // Deflating gained nothing, so the bytes go in as they are. With a head they must come from
    // `first`, which in this case holds the head and all the data.
    if (blocks.size() == 1 && blocks[0].size() >= size_t(t.length)) {
        t.algorithm = 0;
        blocks[0] = head.empty() ? data : q_bytes(first);
    }
    return file_of(t, blocks);
}

ref q_io_zip_more(const tal_file& old, std::string_view head, byte_span more) {
    q_mapped_file mapped;
    q_io_zip_map map;
    if (!mapped.open(old)) return q_err(Q_ERR_IO);
    if (failure problem = q_io_zip_open(old, mapped.bytes, &map)) return problem;
    trailer t;
    // q_io_zip_open has checked these bytes. They are read again for the level, which the map does
    // not carry, and as the start of the new trailer.
    std::memcpy(&t, mapped.bytes.data() + mapped.bytes.size() - sizeof t, sizeof t);
    const auto expanded = [&](int64_t block) {
        std::string data(size_t(map.size_of(block)), '\0');
        if (!map.expand(block, reinterpret_cast<uint8_t*>(data.data()))) data.clear();
        return data;
    };
    std::vector<byte_span> blocks = map.blocks;
    std::vector<ref> first, last;
    std::string data = expanded(0);
    if (data.size() < head.size()) return corrupt();
    const bool same_head = data.starts_with(head);
    data.replace(0, head.size(), head);
    // A single block has no length in front and may be stored plain, neither of which fits a file
    // of several blocks. So it is built afresh, and q_io_zip decides again how to store it.
    if (blocks.size() == 1) {
        data.append(q_chars(more));
        return q_io_zip(q_bytes(data), {std::countr_zero(uint64_t(t.block)), 2, t.level});
    }
    // The first block is packed again only if the head really differs. `first` keeps the new bytes
    // alive for the view in `blocks`.
    if (!same_head) {
        if (failure problem = pack(q_bytes(data), t.block, t.level, false, &first)) return problem;
        blocks[0] = bytes_of(first[0]);
    }
    data.clear();
    // Only a last block that is not full is opened: of 10,000 bytes in blocks of 4,096 it holds
    // 1,808, and is packed again with `more` behind them. If the length is a multiple of the block
    // size, all old blocks stay.
    if (map.length % t.block) {
        data = expanded(int64_t(blocks.size()) - 1);
        if (data.empty()) return corrupt();
        blocks.pop_back();
    }
    data.append(q_chars(more));
    if (failure problem = pack(q_bytes(data), t.block, t.level, false, &last)) return problem;
    for (const ref& block : last) blocks.push_back(bytes_of(block));
    t.length += int64_t(more.size());
    // The blocks that were kept point into `mapped`, so they have to be copied before it is
    // closed.
    return file_of(t, blocks);
}

// The lengths of blocks are read, as each that is touched would bring many pages into memory.
failure q_io_zip_open(const tal_file& file, byte_span mapped, q_io_zip_map* out, bool first_only) {
    trailer t;
    if (mapped.size() < magic_bytes + sizeof t || q_chars(mapped.first(magic_bytes)) != q_io_zip_magic)
        return corrupt();
    std::memcpy(&t, mapped.data() + mapped.size() - sizeof t, sizeof t);
    if (failure problem = trailer_problem(t, int64_t(mapped.size()))) return problem;
    const byte_span payload = out->payload = mapped.subspan(magic_bytes, size_t(t.payload));
    out->length = t.length;
    out->block = t.block;
    out->stored = t.algorithm == 0;
    if (out->stored) {
        if (t.payload != t.length || t.length > t.block) return corrupt();
        out->blocks = {payload};
        return {};
    }
    // More blocks than the data needs are damage.
    if (t.blocks != (t.length + t.block - 1) / t.block || t.length == 0) return corrupt();
    size_t at = 0;
    for (int64_t i = 0; i < t.blocks; ++i) {
        // This stands for a single block, which has no length in front.
        int64_t n = int64_t(payload.size());
        if (t.blocks > 1) {
            if (payload.size() - at < 8) return corrupt();
            if (pread(file.get(), &n, 8, off_t(magic_bytes + at)) != 8) return corrupt();
            at += 8;
        }
        // Checked against what is left, so no view reaches beyond the payload.
        if (n <= 0 || uint64_t(n) > payload.size() - at) return corrupt();
        out->blocks.push_back(payload.subspan(at, size_t(n)));
        at += size_t(n);
        // The rest become empty views for find_block() to fill. Damage behind the first block is
        // not noticed here.
        if (first_only) {
            out->blocks.resize(size_t(t.blocks));
            return {};
        }
    }
    if (at != payload.size()) return corrupt();
    return {};
}

// `i` is at least 1. The search starts where the block before ends, so if that one is empty this
// one stays empty too, and with it those that follow.
void q_io_zip_map::find_block(int64_t i) {
    const byte_span before = blocks[size_t(i - 1)];
    if (before.empty()) return;
    const byte_span rest(before.data() + before.size(), payload.data() + payload.size());
    int64_t n;
    if (rest.size() < sizeof n) return;
    std::memcpy(&n, rest.data(), sizeof n);
    if (n > 0 && uint64_t(n) <= rest.size() - sizeof n) blocks[size_t(i)] = rest.subspan(sizeof n, size_t(n));
}

// `to` needs room for size_of(i) bytes. Stored data have a single block, so `i` is then 0.
bool q_io_zip_map::expand(int64_t i, uint8_t* to) const {
    if (!stored) return q_gz_inflate_zlib(blocks[size_t(i)], {to, size_t(size_of(i))});
    std::copy_n(blocks[0].data(), length, to);
    return true;
}

bool q_io_zip_map::expand_head(std::span<uint8_t> to) const {
    if (!stored) return q_gz_inflate_head(blocks[0], to);
    std::copy_n(blocks[0].data(), to.size(), to.data());
    return true;
}

ref q_io_unzip(const tal_file& file, int64_t offset, int64_t length) {
    q_mapped_file packed;
    q_io_zip_map map;
    if (!packed.open(file)) return q_err(Q_ERR_IO);
    if (failure problem = q_io_zip_open(file, packed.bytes, &map)) return problem;
    // An offset behind the end becomes the end and gives an empty vector. A negative length means
    // all the rest.
    offset = std::clamp<int64_t>(offset, 0, map.length);
    const int64_t rest = map.length - offset, n = length < 0 ? rest : std::min(length, rest);
    if (n == 0) return tal_vec_new(TAL_U8, 0);
    // With blocks of 4,096, offset 5,000 and n 4,000, the last byte is 8,999: blocks 1 and 2 are
    // expanded, and `start` is 4,096.
    const int64_t first = offset / map.block, blocks = (offset + n - 1) / map.block - first + 1,
                  start = first * map.block;
    ref out = tal_vec_of_len(TAL_U8, std::min(blocks * map.block, map.length - start));
    if (out.failed()) return out;
    uint8_t* data = tal_data<uint8_t>(out);
    std::atomic<bool> damaged = false;
    const bool all = parallel_each(blocks, [&](uint32_t, int64_t i) {
        if (!map.expand(first + i, data + i * map.block)) damaged = true;
    });
    if (damaged) return corrupt();
    if (!all) return q_err(Q_ERR_STOP);
    // Blocks were expanded whole, so what was asked for may begin further in, by 904 bytes in that
    // example. The two ranges can overlap, hence memmove.
    if (offset > start) std::memmove(data, data + (offset - start), size_t(n));
    out->len = n;
    return out;
}

int64_t q_io_zip_length(const std::string& path) {
    trailer t;
    int64_t size;
    failure problem;
    return read_trailer(path, &t, &size, &problem) && !problem ? t.length : -1;
}

failure q_io_zip_setting(const std::string& path, q_io_zip_how* out) {
    trailer t;
    int64_t size;
    failure problem;
    *out = {};
    // A plain file is no problem: `out` keeps its defaults, with algorithm 0.
    if (!read_trailer(path, &t, &size, &problem) || problem) return problem;
    *out = {std::countr_zero(uint64_t(t.block)), 2, t.level};
    return {};
}

// -21!: how a file is compressed.
ref q_io_zip_stats(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (!q_io_is_fsym(x)) return q_err(Q_ERR_TYPE);
    trailer t;
    int64_t size = 0;
    failure problem;
    const bool zipped = read_trailer(q_io_file_path(x), &t, &size, &problem);
    if (problem) return problem;
    if (!zipped) return tal_dict_new(tal_vec_new(TAL_SYM, 0), tal_list_new(0));
    ref names = symbol_vector({"compressedLength", "uncompressedLength", "algorithm", "logicalBlockSize", "zipLevel"});
    return tal_dict_new(std::move(names), tal_list_of(tal_i64(size), tal_i64(t.length), tal_i32(t.algorithm),
                                                      tal_i32(std::countr_zero(uint64_t(t.block))), tal_i32(t.level)));
}

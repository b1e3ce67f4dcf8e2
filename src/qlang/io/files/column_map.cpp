// The file's pages are mapped behind one of our own. The value's header ends in the file's first page, which therefore is
// a copy: when another program cuts a file short, the system takes back every page that was mapped from it, also those
// that we have changed. What is compressed is expanded by whoever first touches it (late_pages.h). What is damaged stops
// what runs, and `q_damage` tells why.
#include "qlang/io/files/column_map.h"

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <mutex>
#include <sys/mman.h>
#include <unistd.h>

#include "ops/rows/stretches.h"
#include "qlang/io/files/compressed.h"
#include "qlang/io/files/late_pages.h"
#include "qlang/io/files/named_files.h"
#include "qlang/run/run_text.h"
#include "qlang/values/damage.h"
#include "vec/str.h"

namespace {

constexpr int64_t page = 4096;
constexpr size_t in_pages(size_t bytes) { return (bytes + page - 1) / page * page; }

std::atomic<int64_t> mapped;

//   | own page      | file: header of its own, items ...
//   | ... value's header | items
// A file whose items begin at 16 leaves half of the value's header to the page in front.
enum : uint8_t { FAR_HEAD = 1, LATE = 2, NO_HEAD = 4 }; // in the value's spare byte
int64_t head_bytes(uint8_t spare) { return (spare & FAR_HEAD) ? page : (spare & NO_HEAD) ? 0 : 16; }

constexpr int anonymous = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

void* reserve(size_t bytes, int protection) {
    void* at = mmap(nullptr, bytes, protection, anonymous, -1, 0);
    return at == MAP_FAILED ? nullptr : at;
}

ref value_at(char* file, int64_t at, int8_t type, int64_t count, uint8_t spare) {
    tal_t* v = reinterpret_cast<tal_t*>(file + at) - 1;
    *v = {.order = TAL_MMOD_MAPPED << 6 | 5,
          .attrs = 0,
          .type = type,
          .spare = uint8_t(spare | (at == page ? FAR_HEAD
                                    : at == 0  ? NO_HEAD
                                               : 0)),
          .rc = 1};
    v->len = count;
    if (type != TAL_GUID && type != TAL_U8 && type != TAL_CHARV) v->attrs = TAL_ATTR_HAS_NULLS; // nobody has looked
    return ref(v);
}

// Plain columns are known by a note in the page in front of them, so that one whose file was cut short can be closed.
struct plain_column {
    plain_column *before, *next;
    size_t own, bytes; // pages of ours behind this one, and pages of the file behind those
    bool cut;
    uint8_t asked = 0;   // for a few rows
    char file[512] = ""; // its name, once it was cut short

    char* data() { return reinterpret_cast<char*>(this) + page + own; }
};
plain_column* plain_columns;
std::mutex plain_change; // nobody touches a column while he holds it

void know(plain_column* c) {
    const std::lock_guard lock(plain_change);
    c->next = plain_columns;
    if (c->next) c->next->before = c;
    plain_columns = c;
}
void forget(plain_column* c) {
    const std::lock_guard lock(plain_change);
    (c->before ? c->before->next : plain_columns) = c->next;
    if (c->next) c->next->before = c->before;
}

char* file_of(const tal_t* v) { return reinterpret_cast<char*>(const_cast<tal_t*>(v + 1)) - head_bytes(v->spare); }

// Where a page is missing, the system reads a good part of the column around it. Who has read here before has most of it.
void bring_only(const tal_t* v, const char* from, const char* to) {
    constexpr uint8_t often = 16;
    if ((v->spare & LATE) || from >= to) return;
    plain_column* c = reinterpret_cast<plain_column*>(file_of(v) - page);
    if (c->asked == often) return;
    ++c->asked;
    char* first = reinterpret_cast<char*>(uintptr_t(from) & ~uintptr_t(page - 1));
    if (first < c->data()) first = c->data();
    if (first < to) madvise(first, size_t(to - first), MADV_WILLNEED);
}

// The column that has this address, if it is a plain one; the lock is held.
plain_column* plain_column_at(const void* address) {
    const char* at = static_cast<const char*>(address);
    for (plain_column* c = plain_columns; c; c = c->next)
        if (at >= c->data() && at < c->data() + c->bytes) return c;
    return nullptr;
}

// A page that reads as zeros, in the place of one that is gone or closed.
bool put_zeros(const void* address) {
    void* at = reinterpret_cast<void*>(uintptr_t(address) & ~uintptr_t(page - 1));
    return mmap(at, page, PROT_READ | PROT_WRITE, anonymous | MAP_FIXED, -1, 0) == at;
}

std::atomic<const void*> damaged; // in a plain column, or in a compressed file

// Of a column that was closed because its file had been cut short.
bool read_as_zeros(const void* address) {
    const std::lock_guard lock(plain_change);
    const plain_column* c = plain_column_at(address);
    if (!c || !c->cut || !put_zeros(address)) return false;
    damaged = address;
    late_interrupt(late_lack::damage);
    return true;
}

struct sigaction before;

// Another program cut the file short: what is gone reads as zeros, until `found_damage` closes the column.
void on_missing_page(int signal, siginfo_t* info, void* state) {
    const int error = errno;
    if (info->si_code != BUS_ADRERR || !put_zeros(info->si_addr)) {
        if (before.sa_flags & SA_SIGINFO) return before.sa_sigaction(signal, info, state);
        sigaction(signal, &before, nullptr);   // it happens again, and ends the process
        if (info->si_code <= 0) raise(signal); // somebody sent it
        return;
    }
    const std::lock_guard lock(plain_change);
    plain_column* c = plain_column_at(info->si_addr);
    if (c) c->cut = true;
    if (c) damaged = info->si_addr;
    if (!c && q_mapped_writing::now) q_mapped_writing::now->lost = true;
    else late_interrupt(late_lack::damage);
    errno = error;
}

// The file that is mapped there, as far as its pages are still in their place; from the working folder, if it lies there.
std::string file_mapped_in(const void* from, size_t n) {
    std::ifstream mappings("/proc/self/maps");
    const auto first = uintptr_t(from);
    std::error_code none;
    const std::string here = std::filesystem::current_path(none).string() + "/";
    for (std::string line; std::getline(mappings, line);) {
        uintptr_t begin = 0, end = 0;
        const size_t name = line.find('/');
        if (name != line.npos && std::sscanf(line.c_str(), "%lx-%lx", &begin, &end) == 2 && begin < first + n &&
            end > first)
            return line.substr(name + (line.compare(name, here.size(), here) == 0 ? here.size() : 0));
    }
    return "";
}

failure found_damage() {
    const late_lack why = late_interrupted();
    if (why == late_lack::none) return {};
    tal_interrupt_clear();
    const void* const at = damaged.exchange(nullptr);
    // Of a column whose file was cut short nobody knows what is left, whatever has come into the file since.
    const std::lock_guard lock(plain_change);
    for (plain_column* c = plain_columns; c; c = c->next) {
        if (!c->cut) continue;
        if (!*c->file) file_mapped_in(c->data(), c->bytes).copy(c->file, sizeof c->file - 1);
        mmap(c->data(), c->bytes, PROT_NONE, anonymous | MAP_FIXED, -1, 0);
    }
    if (why == late_lack::memory) return tal_oom();
    const plain_column* c = plain_column_at(at);
    const std::string file = c ? c->file : file_mapped_in(at, 1);
    return file.empty() ? q_err(Q_ERR_CORRUPT) : tal_error("corrupt", "%s", file.c_str());
}

void unmap(tal_t* v) {
    char* const file = file_of(v);
    if (v->spare & LATE) {
        mapped -= late_pages_free(file);
        return;
    }
    const size_t bytes = in_pages(size_t(head_bytes(v->spare)) + size_t(v->len) * tal_type_sizes[v->type]);
    forget(reinterpret_cast<plain_column*>(file - page));
    mapped -= int64_t(page + bytes);
    munmap(file - page, page + bytes);
}

[[maybe_unused]] const bool installed = [] {
    tal_free_set_mapped_fn(unmap);
    mapped_stretches = {[](const tal_t* v) { return v->spare & LATE ? late_reading_begin(file_of(v)) : nullptr; },
                        late_reading_find, late_reading_end, bring_only,
                        [](const tal_t* v) { return v->spare & LATE ? late_pages_to_fill(file_of(v)) : int64_t{0}; }};
    q_damage_found = found_damage;
    q_collect_pages = late_collect;
    late_other_fault = read_as_zeros;
    struct sigaction action = {};
    action.sa_sigaction = on_missing_page;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    return sigaction(SIGBUS, &action, &before) == 0;
}();

} // namespace

constinit thread_local q_mapped_writing* q_mapped_writing::now = nullptr;

int64_t q_column_mapped_bytes() { return mapped; }
std::optional<ref> q_column_map(int descriptor, int64_t at, int8_t type, int64_t count) {
    const size_t n = size_t(at) + size_t(count) * tal_type_sizes[type], bytes = in_pages(n);
    char* base = static_cast<char*>(reserve(page + bytes, PROT_READ | PROT_WRITE));
    if (!base) return std::nullopt;
    char* file = base + page;
    // Where items begin at 0, the value's header lies in the page in front of the file's.
    const size_t own = at ? page : 0, copied = std::min(own, n);
    const auto give_up = [&] {
        munmap(base, page + bytes);
        return std::nullopt;
    };
    if (own && q_io_read_at(descriptor, reinterpret_cast<uint8_t*>(file), int64_t(copied), 0) != int64_t(copied))
        return give_up();
    if (n > own && mmap(file + own, n - own, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_FIXED | MAP_NORESERVE,
                        descriptor, off_t(own)) == MAP_FAILED)
        return give_up();
    know(new (base) plain_column{.own = own, .bytes = bytes - own});
    mapped += int64_t(page + bytes);
    return value_at(file, at, type, count, 0);
}

namespace {

// Such a column; `at`: where its items begin, with the value's header in front of them.
std::optional<ref> late_value(late_content content, int64_t at, int8_t type, int64_t count) {
    const size_t bytes = in_pages(size_t(content.bytes));
    char* const data = late_pages(std::move(content));
    if (!data) return std::nullopt;
    mapped += int64_t(page + bytes);
    if (!at || late_pages_touch(data, data + 1)) return value_at(data, at, type, count, LATE);
    mapped -= late_pages_free(data);
    failure problem = found_damage();
    return problem ? ref(std::move(problem)) : q_err(Q_ERR_CORRUPT);
}

// The blocks of a compressed file, each of which is found behind the one before it.
struct zipped_blocks {
    q_mapped_file file;
    q_io_zip_map zip;
    std::atomic<int64_t> found = 1; // so many are known
    std::mutex finding;

    bool expand(int64_t block, char* to) {
        if (block >= found) {
            const std::lock_guard lock(finding);
            for (; block >= found; ++found) zip.find_block(found);
        }
        const bool is_sound = zip.expand(block, reinterpret_cast<uint8_t*>(to));
        if (!is_sound) damaged = file.bytes.data();
        return is_sound;
    }
};

// The element of a text behind which there is enough to read 12 bytes: no call to copy a few of them.
tal_str_t element_at(const char* text, uint32_t length, uint64_t offset) {
    if (length > tal_str_inline_max) return tal_str_element({text, length}, offset);
    tal_str_t s;
    s.len = length;
    uint64_t first;
    uint32_t rest;
    std::memcpy(&first, text, sizeof first);
    std::memcpy(&rest, text + sizeof first, sizeof rest);
    first &= length < 8 ? (uint64_t{1} << 8 * length) - 1 : ~uint64_t{};
    rest &= length > 8 ? uint32_t((uint64_t{1} << 8 * (length - 8)) - 1) : 0;
    std::memcpy(s.inlined, &first, sizeof first);
    std::memcpy(s.inlined + sizeof first, &rest, sizeof rest);
    return s;
}

// False where an end does not fit, or something is damaged. What is read may be compressed, too.
bool make_elements(const late_content& all, tal_t* ends, tal_t* texts, int64_t block, tal_str_t* to) {
    const int64_t *end = tal_data<int64_t>(ends), n = all.size_of(block) / int64_t(sizeof *to);
    const char* bytes = tal_data<char>(texts);
    const int64_t first = block * all.block / int64_t(sizeof *to), before = std::max<int64_t>(first - 1, 0);
    if (!late_pages_touch(reinterpret_cast<const char*>(end + before), reinterpret_cast<const char*>(end + first + n)))
        return false;
    int64_t start = first ? end[first - 1] : 0;
    const int64_t stop = end[first + n - 1];
    if (start < 0 || stop < start || stop > texts->len || !late_pages_touch(bytes + start, bytes + stop)) return false;
    for (int64_t i = first; i < first + n; start = end[i++]) {
        if (end[i] < start || end[i] > stop || end[i] - start > int64_t(UINT32_MAX)) return false;
        const auto length = uint32_t(end[i] - start);
        *to++ = start + int64_t(tal_str_inline_max) <= stop ? element_at(bytes + start, length, uint64_t(start))
                                                            : tal_str_element({bytes + start, length}, uint64_t(start));
    }
    return true;
}

constexpr int64_t late_block = 64 << 10;

} // namespace

std::optional<ref> q_column_late(const tal_t* like, int64_t n,
                                 std::function<void(int64_t start, int64_t n, char* to)> make) {
    if (!n) return tal_vec_like(like, 0);
    const int64_t width = tal_width(like);
    late_content content{.bytes = n * width, .block = late_block, .reads_others = true};
    content.fill = [make = std::move(make), all = content, width](int64_t block, char* to) {
        make(block * all.block / width, all.size_of(block) / width, to);
        return true;
    };
    std::optional<ref> out = late_value(std::move(content), 0, like->type, n);
    if (!out) return out;
    tal_t* const v = *out;
    if (like->type == TAL_SYM) v->attrs = like->attrs & TAL_ATTR_SYM_WIDTH;
    if (like->type == TAL_ENUM) v->word[1] = uint64_t(tal_enum_domain(like));
    if (like->type == TAL_STR) {
        v->attrs = 0;
        if (tal_t* const pool = tal_str_pool(like)) v->pool = share(pool).detach();
    }
    return out;
}

std::optional<ref> q_column_map_zipped(const tal_file& descriptor, int64_t at, int8_t type, int64_t count) {
    const auto blocks = std::make_shared<zipped_blocks>();
    if (!blocks->file.open(descriptor)) return std::nullopt;
    q_io_zip_map& zip = blocks->zip;
    if (failure problem = q_io_zip_open(descriptor, blocks->file.bytes, &zip, true)) return problem;
    if (zip.length < at + count * tal_type_sizes[type]) return q_err(Q_ERR_CORRUPT);
    const auto expand = [blocks](int64_t block, char* to) { return blocks->expand(block, to); };
    return late_value({.bytes = zip.length, .block = zip.block, .fill = expand}, at, type, count);
}

std::optional<ref> q_column_map_texts(ref ends, ref bytes) {
    const int64_t n = ends->len;
    late_content elements{
        .bytes = n * int64_t(sizeof(tal_str_t)), .block = late_block, .reads_others = true, .is_quick = true};
    const auto sources = std::make_shared<std::pair<ref, ref>>(std::move(ends), bytes.share());
    elements.fill = [sources, all = elements](int64_t block, char* to) {
        return make_elements(all, sources->first, sources->second, block, reinterpret_cast<tal_str_t*>(to));
    };
    std::optional<ref> out = late_value(std::move(elements), 0, TAL_STR, n);
    if (!out) return out;
    (*out)->attrs = 0; // no string has a null of its own
    (*out)->pool = bytes.detach();
    return out;
}

// The file's pages are mapped behind one of our own. The value's header ends in the file's first page, which therefore is
// a copy: when another program cuts a file short, the system takes back every page that was mapped from it, also those
// that we have changed. A compressed file gets pages that nobody may touch: the first touch of a part raises a signal,
// whose handler expands that part in its place. What is damaged stops what runs, and `q_damage` tells why.
#include "qlang/io/files/column_map.h"

#include <atomic>
#include <csignal>
#include <memory>
#include <mutex>
#include <sys/mman.h>
#include <unistd.h>

#include "mem/limits.h"
#include "mem/pages.h"
#include "ops/rows/stretches.h"
#include "qlang/io/files/compressed.h"
#include "qlang/io/files/named_files.h"
#include "qlang/run/run_text.h"
#include "qlang/values/damage.h"
#include "runtime/pool.h"
#include "runtime/pool_break.h"
#include "vec/str.h"

namespace {

constexpr int64_t page = 4096, huge_page = 2 << 20;
constexpr size_t in_pages(size_t bytes, size_t size = page) { return (bytes + size - 1) / size * size; }

std::atomic<int64_t> mapped, expanded_blocks, expanded_bytes;
std::atomic<bool> damaged;

//   | own page      | file: header of its own, items ...
//   | ... value's header | items
// A file whose items begin at 16 leaves half of the value's header to the page in front.
enum : uint8_t { FAR_HEAD = 1, ZIPPED = 2, NO_HEAD = 4 }; // in the value's spare byte
int64_t head_bytes(uint8_t spare) { return (spare & FAR_HEAD) ? page : (spare & NO_HEAD) ? 0 : 16; }

constexpr int anonymous = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

void* reserve(size_t bytes, int protection) {
    void* at = mmap(nullptr, bytes, protection, anonymous, -1, 0);
    return at == MAP_FAILED ? nullptr : at;
}

// The same where `at + skip` lies at the beginning of a huge page.
char* reserve_aligned(size_t bytes, int protection, size_t skip) {
    char* at = static_cast<char*>(reserve(bytes + huge_page, protection));
    if (!at) return nullptr;
    const size_t before = (huge_page - (uintptr_t(at) + skip) % huge_page) % huge_page;
    if (before) munmap(at, before);
    munmap(at + before + bytes, huge_page - before);
    return at + before;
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
    uint8_t asked = 0; // for a few rows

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

// ---- compressed columns ----

enum : uint8_t { CLOSED, READY, OPEN, DAMAGED }; // a part; READY: all of it was expanded, aside
enum : uint8_t { PACKED, TAKEN, EXPANDED };      // a block; TAKEN: a thread is at it

constexpr int64_t worth_telling = 32 << 20; // bytes that are expanded

struct zipped_part {
    std::atomic<int64_t> expanded = 0; // blocks
    std::atomic<bool> sound = true;
    std::atomic<uint8_t> state = CLOSED;
};

// Each part that was opened is a mapping of its own, of which the system allows some 65,000 in all. So the first columns
// have many parts, and those of a database that is open with all its days have few.
constexpr int finely_cut = 64, most_columns = 2000;
constexpr int64_t parts_of(int columns) { return columns < finely_cut ? 256 : 8; }

// Pages that nobody may touch until their part is expanded. The first part is one block, as opening a column takes no
// longer than that; the others have more. The handler of faults looks through the list of these without a lock, so an
// entry stays when its column goes, and serves another one later.
//
//   | page of the header | data |    | as many bytes, where parts are expanded |
//
// The pages of parts that were expanded move to the data. What they leave behind is free for anybody. Those of the first
// part are a mapping apart.
struct zipped_column {
    std::atomic<char*> data = nullptr; // null while it is not in use
    char* workshop = nullptr;
    size_t bytes = 0;
    q_mapped_file file;
    q_io_zip_map zip;
    ref ends, texts;                      // of a string vector, whose elements are expanded from these instead
    int64_t blocks = 1;                   // in a part but the first two, which share that many
    std::unique_ptr<zipped_part[]> parts; // numbered from 0 to last_part()
    std::unique_ptr<std::atomic<uint8_t>[]> block_states;
    std::atomic<int64_t> found = 1; // so many of the file's blocks are known
    std::mutex finding, moving;     // the latter is held while parts go to their places, or have to stay
    bool read_whole = false;        // just now
    zipped_column* next = nullptr;

    int64_t last_part() const { return part_of(zip.length - 1); }
    int64_t part_of(int64_t at) const { return at < zip.block ? 0 : at / zip.block / blocks + 1; }
    int64_t first_block(int64_t part) const { return part < 2 ? part : (part - 1) * blocks; }
    int64_t end_block(int64_t part) const { return part ? std::min(part * blocks, int64_t(zip.blocks.size())) : 1; }
    char* aside(int64_t part) const { return workshop + (begin(part) - data); }
    char* begin(int64_t part) const { return data + first_block(part) * zip.block; }
    bool is_too_large() const { return bytes > worth_telling && bytes > tal_available_memory() / 2; } // to be all there
    int64_t expanded(int64_t from_part = 1) const {                                                   // bytes
        int64_t all = 0;
        for (int64_t part = from_part; part <= last_part(); ++part) all += parts[part].expanded;
        return all * zip.block;
    }
    size_t room_of(int64_t part) const { // none for the second of a column whose parts are single blocks
        return in_pages(size_t(std::min(end_block(part) * zip.block, zip.length) - first_block(part) * zip.block));
    }
};
std::atomic<zipped_column*> columns;
std::atomic<int> in_use;

std::mutex columns_change;

[[noreturn]] void no_memory() {
    constexpr std::string_view message = "no memory to expand a compressed column\n";
    if (write(STDERR_FILENO, message.data(), message.size()) < 0) {
    } // nobody to tell
    abort();
}

void* move_pages(void* from, size_t bytes, void* to) {
    return mremap(from, bytes, bytes, MREMAP_MAYMOVE | MREMAP_FIXED, to);
}

// The pages of the last column that was read whole and has gone, but its first part. The next one as long is expanded
// there: new pages would cost more than a sum. The system may take them meanwhile.
struct empty_pages {
    char* at = nullptr;
    size_t bytes = 0;

    void drop() {
        if (at) munmap(at, bytes);
        *this = {};
    }
    // Parts will be moved in any pieces, which the system grants only within one mapping. It joins those that have come
    // back together; this move tells whether it did.
    bool keep(char* from, size_t n) {
        drop();
        at = reserve_aligned(n, PROT_NONE, -uintptr_t(from) % huge_page);
        if (at && move_pages(from, n, at) == MAP_FAILED)
            at = nullptr; // what was reserved may be somebody else's by now
        if (!at) return false;
        madvise(at, n, MADV_FREE);
        bytes = n;
        return true;
    }
    bool take(char* to, size_t n) {
        if (n != bytes) return false;
        if (move_pages(at, n, to) == MAP_FAILED) no_memory();
        *this = {};
        return true;
    }
} left_behind; // changes under the lock

bool make_elements(const zipped_column& c, int64_t block, tal_str_t* to);

// Expands a block, aside, unless a thread has taken it already.
void expand_block(zipped_column& c, int64_t block) {
    uint8_t before = PACKED;
    if (!c.block_states[block].compare_exchange_strong(before, TAKEN)) return;
    if (block >= c.found) {
        const std::lock_guard lock(c.finding);
        for (; block >= c.found; ++c.found) c.zip.find_block(c.found);
    }
    char* to = c.workshop + block * c.zip.block;
    const int64_t number = c.part_of(block * c.zip.block);
    zipped_part& part = c.parts[number];
    if (!(c.ends ? make_elements(c, block, reinterpret_cast<tal_str_t*>(to))
                 : c.zip.expand(block, reinterpret_cast<uint8_t*>(to))))
        part.sound = false;
    c.block_states[block] = EXPANDED;
    c.block_states[block].notify_all();
    ++expanded_blocks;
    expanded_bytes += c.zip.block;
    tal_expanded_memory += c.zip.block;
    if (++part.expanded < c.end_block(number) - c.first_block(number)) return;
    part.state = READY;
    part.state.notify_all();
}

// A part that is ready goes to its place, whole: other threads see all of it or none. As each such change stops all of them
// for a moment, its neighbours go with it. A damaged part stays closed until somebody needs it, who is told; then it reads
// as zeros. False when another thread is at it, and this one is not `patient`.
bool move_ready(zipped_column& c, int64_t number, bool patient) {
    std::unique_lock lock(c.moving, std::defer_lock);
    if (patient) lock.lock();
    else if (!lock.try_lock()) return false;
    if (c.parts[number].state != READY) return true;
    const auto is_good = [&](int64_t part) { return c.parts[part].state == READY && c.parts[part].sound; };
    const bool good = is_good(number);
    int64_t first = number, end = number + 1;
    while (good && first > 1 && is_good(first - 1)) --first;
    while (good && number && end <= c.last_part() && is_good(end)) ++end;
    const size_t room = size_t(c.begin(end - 1) - c.begin(first)) + c.room_of(end - 1);
    char* const place = c.begin(first);
    const void* now_there = good ? move_pages(c.aside(first), room, place)
                                 : mmap(place, room, PROT_READ | PROT_WRITE, anonymous | MAP_FIXED, -1, 0);
    if (now_there == MAP_FAILED) no_memory();
    for (; first < end; ++first) {
        c.parts[first].state = good ? OPEN : DAMAGED;
        c.parts[first].state.notify_all();
    }
    return true;
}

std::atomic<int> opening;  // threads
std::atomic<bool> closing; // parts that were open

// False when it is damaged. Whoever has read up to here will read on, so as much again is expanded with it. Idle threads
// of the pool help. Those that work on a column together need the same part at the same time: while they would have to
// wait, they expand what comes next.
bool open_part(zipped_column& c, int64_t number) {
    constexpr int64_t most = 32, ahead = 128; // blocks
    std::atomic<uint8_t>& state = c.parts[number].state;
    struct busy { // whoever needs this part is not to lose others meanwhile
        busy() {
            ++opening;
            closing.wait(true);
        }
        ~busy() { --opening; }
    } here;
    int64_t end = number + 1;
    for (int64_t before = number - 1; before >= 0 && c.parts[before].state == OPEN; --before) {
        if (end > c.last_part() || (end - number) * c.blocks >= most) break;
        ++end;
    }
    const int64_t first = c.first_block(number), wanted = c.end_block(end - 1),
                  last = std::min(wanted + ahead, int64_t(c.zip.blocks.size()));
    if (state == CLOSED && tal_pool_threads() > 1) // a dispatch without others would only forget that it was cancelled
        (void)parallel_each(wanted - first, [&](uint32_t, int64_t i) { expand_block(c, first + i); });
    for (int64_t next = first; state < OPEN;) {
        if (next >= wanted && state == READY && move_ready(c, number, next == last)) break;
        if (next < last) expand_block(c, next++);
        else state.wait(CLOSED);
    }
    return state == OPEN;
}

zipped_column* column_at(const void* address) {
    const char* at = static_cast<const char*>(address);
    for (zipped_column* c = columns; c; c = c->next) {
        const char* data = c->data;
        if (data && at >= data && size_t(at - data) < c->bytes && data == c->data) return c;
    }
    return nullptr;
}

// Opens the parts that hold these bytes, where they are compressed. Who expands a part must not run into closed pages.
bool open_bytes(const char* from, const char* to) {
    zipped_column* c = from < to ? column_at(from) : nullptr;
    if (!c) return true;
    bool good = true;
    for (int64_t part = c->part_of(from - c->data), last = c->part_of(to - 1 - c->data); part <= last; ++part)
        good = good && (!c->room_of(part) || open_part(*c, part));
    return good;
}

// False where an end does not fit, or something is damaged.
bool make_elements(const zipped_column& c, int64_t block, tal_str_t* to) {
    const int64_t *end = tal_data<int64_t>(c.ends), n = c.zip.size_of(block) / int64_t(sizeof *to);
    const char* bytes = tal_data<char>(c.texts);
    const int64_t first = block * c.zip.block / int64_t(sizeof *to), before = std::max<int64_t>(first - 1, 0);
    if (!open_bytes(reinterpret_cast<const char*>(end + before), reinterpret_cast<const char*>(end + first + n)))
        return false;
    int64_t start = first ? end[first - 1] : 0;
    const int64_t stop = end[first + n - 1];
    if (start < 0 || stop < start || stop > c.texts->len || !open_bytes(bytes + start, bytes + stop)) return false;
    for (int64_t i = first; i < first + n; start = end[i++]) {
        if (end[i] < start || end[i] > stop || end[i] - start > int64_t(UINT32_MAX)) return false;
        *to++ = tal_str_element({bytes + start, size_t(end[i] - start)}, uint64_t(start));
    }
    return true;
}

void interrupt_as_damaged() {
    damaged = true;
    tal_interrupt();
}

// A column that is read from end to end for the first time: each stretch is found where it was expanded, and when the
// reader has gone, all parts go to their places in one move. Until then others who need them wait.
struct whole_reading {
    zipped_column& column;
    std::unique_lock<std::mutex> lock;
    std::vector<char> seam; // the stretch that begins in the first part, which is in its place
};

void* begin_stretches(const tal_t* v) {
    zipped_column* c = v->spare & ZIPPED ? column_at(v + 1) : nullptr;
    if (!c || c->ends || c->bytes < huge_page || c->is_too_large()) return nullptr;
    std::unique_lock lock(c->moving, std::try_to_lock);
    if (!lock) return nullptr;
    for (int64_t part = 1; part <= c->last_part(); ++part)
        if (c->parts[part].state != CLOSED) return nullptr;
    c->read_whole = true;
    return new whole_reading{*c, std::move(lock), {}};
}

const char* find_stretch(void* reading, const char* from, const char* to) {
    auto& [c, lock, seam] = *static_cast<whole_reading*>(reading);
    const char* const data = c.data;
    const int64_t size = c.zip.block, first = (from - data) / size, last = (to - 1 - data) / size;
    for (int64_t block = first; block <= last; ++block) expand_block(c, block);
    for (int64_t block = first; block <= last; ++block) {
        c.block_states[block].wait(TAKEN);
        if (!c.parts[c.part_of(block * size)].sound) interrupt_as_damaged();
    }
    if (last == 0) return from;
    if (first > 0) return c.workshop + (from - data);
    seam.assign(from, data + size);
    seam.insert(seam.end(), c.workshop + size, c.workshop + (to - data));
    return seam.data();
}

void end_stretches(void* reading) {
    zipped_column& c = static_cast<whole_reading*>(reading)->column;
    c.read_whole = false;
    delete static_cast<whole_reading*>(reading);
    for (int64_t part = 1; part <= c.last_part(); ++part)
        if (c.parts[part].state == READY && c.parts[part].sound) move_ready(c, part, true);
}

// Where a page is missing, the system reads a good part of the column around it. Who has read here before has most of it.
void bring_only(const tal_t* v, const char* from, const char* to) {
    constexpr uint8_t often = 16;
    if ((v->spare & ZIPPED) || from >= to) return;
    plain_column* c = reinterpret_cast<plain_column*>(file_of(v) - page);
    if (c->asked == often) return;
    ++c->asked;
    char* first = reinterpret_cast<char*>(uintptr_t(from) & ~uintptr_t(page - 1));
    if (first < c->data()) first = c->data();
    if (first < to) madvise(first, size_t(to - first), MADV_WILLNEED);
}

// All but the first part as it was in the beginning. Whoever reads on expands it again: nobody writes to a mapped column.
void close_again(zipped_column& c) {
    const int64_t last = c.last_part();
    bool can_close = c.parts[0].state == OPEN;
    for (int64_t part = 1; part <= last; ++part) can_close = can_close && c.parts[part].state != DAMAGED;
    char* const workshop = can_close ? reserve_aligned(c.bytes, PROT_READ | PROT_WRITE, 0) : nullptr;
    if (!workshop) return;
    const size_t kept = size_t(c.zip.block), others = c.bytes - kept;
    munmap(workshop, kept);
    madvise(workshop + kept, others, MADV_HUGEPAGE);
    for (int64_t part = 1; part <= last; ++part)
        if (c.parts[part].state != OPEN && c.room_of(part)) munmap(c.aside(part), c.room_of(part));
    if (mmap(c.data + kept, others, PROT_NONE, anonymous | MAP_FIXED, -1, 0) == MAP_FAILED) no_memory();
    c.workshop = workshop;
    tal_expanded_memory -= c.expanded();
    std::fill(&c.block_states[1], &c.block_states[0] + c.zip.blocks.size(), PACKED);
    for (int64_t part = 1; part <= last; ++part) {
        c.parts[part].expanded = 0;
        c.parts[part].sound = true;
        c.parts[part].state = CLOSED;
    }
}

// What is read once, from end to end, need not stay: it goes when it has taken as much memory as is left. Called while
// nobody reads but threads of others, such as those of a C library. They find closed pages, and wait to open them.
void give_back() {
    static int64_t known = 0;
    if (expanded_bytes - known < worth_telling || opening) return;
    known = expanded_bytes;
    const std::lock_guard lock(columns_change);
    int64_t all = 0;
    for (const zipped_column* c = columns; c; c = c->next) all += c->data ? c->expanded() : 0;
    if (all < worth_telling || tal_vm_has_room(size_t(all))) return;
    closing = true;
    for (zipped_column* c = columns; c && !opening; c = c->next)
        if (c->data && !c->read_whole && c->expanded() >= huge_page) close_again(*c);
    closing = false;
    closing.notify_all();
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

struct sigaction segv_before, bus_before;

void pass_on(const struct sigaction& before, int signal, siginfo_t* info, void* state) {
    if (before.sa_flags & SA_SIGINFO) return before.sa_sigaction(signal, info, state);
    sigaction(signal, &before, nullptr);   // it happens again, and ends the process
    if (info->si_code <= 0) raise(signal); // somebody sent it
}

void on_closed_page(int signal, siginfo_t* info, void* state) {
    const int error = errno;
    if (zipped_column* c = column_at(info->si_addr)) {
        if (!open_part(*c, c->part_of(static_cast<char*>(info->si_addr) - c->data))) interrupt_as_damaged();
    } else {
        const std::lock_guard lock(plain_change);
        const plain_column* cut = plain_column_at(info->si_addr);
        if (!cut || !cut->cut || !put_zeros(info->si_addr)) return pass_on(segv_before, signal, info, state);
        interrupt_as_damaged();
    }
    errno = error;
}

// Another program cut the file short: what is gone reads as zeros, until `found_damage` closes the column.
void on_missing_page(int signal, siginfo_t* info, void* state) {
    const int error = errno;
    if (info->si_code != BUS_ADRERR || !put_zeros(info->si_addr)) return pass_on(bus_before, signal, info, state);
    const std::lock_guard lock(plain_change);
    plain_column* c = plain_column_at(info->si_addr);
    if (c) c->cut = true;
    if (!c && q_mapped_writing::now) q_mapped_writing::now->lost = true;
    else interrupt_as_damaged();
    errno = error;
}

failure found_damage() {
    if (!damaged.load(std::memory_order_relaxed) || !damaged.exchange(false)) return {};
    tal_interrupt_clear();
    // Whoever touches a damaged part again is to be told again. Of a column whose file was cut short nobody knows what
    // is left, whatever has come into the file since.
    {
        const std::lock_guard lock(plain_change);
        for (plain_column* c = plain_columns; c; c = c->next)
            if (c->cut) mmap(c->data(), c->bytes, PROT_NONE, anonymous | MAP_FIXED, -1, 0);
    }
    const std::lock_guard lock(columns_change);
    for (zipped_column* c = columns; c; c = c->next) {
        const int64_t sound = c->ends ? 0 : 1; // the first part of others has the value's header, and was looked at
        for (int64_t part = sound; c->data && part <= c->last_part(); ++part) {
            if (c->parts[part].state != DAMAGED) continue;
            mmap(c->begin(part), c->room_of(part), PROT_NONE, anonymous | MAP_FIXED, -1, 0);
            std::fill(&c->block_states[c->first_block(part)], &c->block_states[c->end_block(part)], PACKED);
            tal_expanded_memory -= c->parts[part].expanded * c->zip.block;
            c->parts[part].expanded = 0;
            c->parts[part].sound = true;
            c->parts[part].state = CLOSED;
        }
    }
    return q_err(Q_ERR_CORRUPT);
}

void unmap(tal_t* v) {
    char* file = file_of(v);
    size_t bytes = in_pages(size_t(head_bytes(v->spare)) + size_t(v->len) * tal_type_sizes[v->type]);
    ref ends, texts; // go when the lock has
    if (v->spare & ZIPPED) {
        const std::lock_guard lock(columns_change);
        zipped_column* c = column_at(file);
        bytes = c->bytes;
        bool is_kept = bytes >= huge_page;
        // Neighbours that were not opened go at once.
        for (int64_t part = 0, end; part <= c->last_part(); part = end + 1) {
            size_t closed = 0;
            for (end = part; end <= c->last_part() && c->parts[end].state != OPEN; ++end) closed += c->room_of(end);
            if (!closed) continue;
            munmap(c->aside(part), closed);
            is_kept = false;
        }
        tal_expanded_memory -= c->expanded(0);
        const size_t first_part = size_t(c->zip.block);
        if (is_kept && left_behind.keep(file + first_part, bytes - first_part)) bytes = first_part;
        mapped -= int64_t(c->bytes - bytes);
        c->data = nullptr;
        if (!--in_use) tal_pool_break.wanted = false;
        c->file = {};
        c->zip = {};
        ends = std::move(c->ends);
        texts = std::move(c->texts);
        c->parts.reset();
        c->block_states.reset();
    } else {
        forget(reinterpret_cast<plain_column*>(file - page));
    }
    mapped -= int64_t(page + bytes);
    munmap(file - page, page + bytes);
}

bool handle(int signal, void (*handler)(int, siginfo_t*, void*), struct sigaction* before) {
    struct sigaction action = {};
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    return sigaction(signal, &action, before) == 0;
}

[[maybe_unused]] const bool installed = [] {
    tal_free_set_mapped_fn(unmap);
    tal_pool_break.take = give_back;
    mapped_stretches = {begin_stretches, find_stretch, end_stretches, bring_only};
    q_damage_found = found_damage;
    q_collect_pages = q_column_collect;
    return handle(SIGBUS, on_missing_page, &bus_before) && handle(SIGSEGV, on_closed_page, &segv_before);
}();

} // namespace

constinit thread_local q_mapped_writing* q_mapped_writing::now = nullptr;

int64_t q_column_mapped_bytes() { return mapped; }
int64_t q_column_expanded_blocks() { return expanded_blocks; }
void q_column_collect() {
    const std::lock_guard lock(columns_change);
    left_behind.drop();
}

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

// Pages that nobody may touch yet. Null when there is no room for them.
static zipped_column* closed_pages(q_mapped_file file, q_io_zip_map zip, ref ends, ref texts) {
    const size_t bytes = in_pages(size_t(zip.length));
    const int64_t most_parts = parts_of(in_use);
    int64_t blocks = (int64_t(zip.blocks.size()) + most_parts - 1) / most_parts;
    if (blocks > 1) blocks = (blocks * zip.block + huge_page - 1) / huge_page * huge_page / zip.block;
    char* base = reserve_aligned(page + bytes, PROT_NONE, page);
    if (!base) return nullptr;
    char* workshop = reserve_aligned(bytes, PROT_READ | PROT_WRITE, 0);
    if (workshop && bytes >= huge_page) {
        // The first part, which every column opens, takes no huge page.
        char* const others = workshop + zip.block;
        const size_t n = bytes - size_t(zip.block);
        const std::lock_guard lock(columns_change);
        if (!left_behind.take(others, n)) madvise(others, n, MADV_HUGEPAGE);
    }
    const auto give_up = [&] {
        munmap(base, page + bytes);
        if (workshop) munmap(workshop, bytes);
        return nullptr;
    };
    if (!workshop || mprotect(base, page, PROT_READ | PROT_WRITE) != 0) return give_up();
    zipped_column* c;
    {
        const std::lock_guard lock(columns_change);
        if (in_use == most_columns) return give_up();
        ++in_use;
        if (int64_t(bytes) >= worth_telling) tal_pool_break.wanted = true;
        for (c = columns; c && c->data; c = c->next) {
        }
        const bool fresh = !c;
        if (fresh) c = new zipped_column;
        c->bytes = bytes;
        c->file = std::move(file);
        c->zip = std::move(zip);
        c->ends = std::move(ends);
        c->texts = std::move(texts);
        c->blocks = blocks;
        c->workshop = workshop;
        c->found = c->ends ? int64_t(c->zip.blocks.size()) : 1;
        c->block_states = std::make_unique<std::atomic<uint8_t>[]>(c->zip.blocks.size());
        c->parts = std::make_unique<zipped_part[]>(size_t(c->last_part() + 1));
        c->data = base + page;
        if (fresh) {
            c->next = columns;
            columns = c;
        }
    }
    mapped += int64_t(page + bytes);
    return c;
}

std::optional<ref> q_column_map_zipped(const tal_file& descriptor, int64_t at, int8_t type, int64_t count) {
    q_mapped_file file;
    q_io_zip_map zip;
    if (!file.open(descriptor)) return std::nullopt;
    if (failure problem = q_io_zip_open(descriptor, file.bytes, &zip, true)) return problem;
    const int64_t n = at + count * tal_type_sizes[type];
    if (zip.length < n) return q_err(Q_ERR_CORRUPT);
    zipped_column* c = closed_pages(std::move(file), std::move(zip), {}, {});
    if (!c) return std::nullopt;
    // The value's header lies in the first part.
    const bool good = open_part(*c, 0);
    ref out = value_at(c->data, at, type, count, ZIPPED);
    return good ? std::move(out) : q_err(Q_ERR_CORRUPT);
}

std::optional<ref> q_column_map_texts(ref ends, ref bytes) {
    const int64_t n = ends->len, length = n * int64_t(sizeof(tal_str_t)), block = 64 << 10;
    q_io_zip_map elements{
        .length = length, .block = block, .blocks = std::vector<byte_span>((length + block - 1) / block)};
    ref pool = bytes.share();
    zipped_column* c = closed_pages({}, std::move(elements), std::move(ends), std::move(bytes));
    if (!c) return std::nullopt;
    ref out = value_at(c->data, 0, TAL_STR, n, ZIPPED);
    out->attrs = 0; // no string has a null of its own
    out->pool = pool.detach();
    return out;
}

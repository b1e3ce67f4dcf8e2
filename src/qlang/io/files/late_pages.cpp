// Pages that nobody may touch yet. The first touch of a part raises a signal, whose handler fills that part in its place, on
// all threads that have nothing better to do.
#include "qlang/io/files/late_pages.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <memory>
#include <mutex>
#include <string_view>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "mem/limits.h"
#include "mem/pages.h"
#include "ops/rows/stretches.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"
#include "runtime/pool_break.h"

namespace {

constexpr int64_t page = 4096, huge_page = 2 << 20;
constexpr size_t in_pages(size_t bytes) { return (bytes + page - 1) / page * page; }

std::atomic<int64_t> filled_blocks, filled_bytes;
std::atomic<late_lack> lack;

constexpr int anonymous = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

// Pages where `at + skip` lies at the beginning of a huge one.
char* reserve_aligned(size_t bytes, int protection, size_t skip) {
    void* const mapped = mmap(nullptr, bytes + huge_page, protection, anonymous, -1, 0);
    if (mapped == MAP_FAILED) return nullptr;
    char* const at = static_cast<char*>(mapped);
    const size_t before = (huge_page - (uintptr_t(at) + skip) % huge_page) % huge_page;
    if (before) munmap(at, before);
    munmap(at + before + bytes, huge_page - before);
    return at + before;
}

enum : uint8_t { CLOSED, READY, OPEN, MISSING }; // a part; READY: all of it was filled, aside
enum : uint8_t { EMPTY, TAKEN, FILLED, ALONE };  // a block; TAKEN: a thread is at it; ALONE: in its place already

constexpr int64_t worth_telling = 32 << 20; // bytes that are filled

struct late_part {
    std::atomic<int64_t> filled = 0; // blocks
    std::atomic<bool> sound = true;
    std::atomic<uint8_t> state = CLOSED;
};

// Each part that was opened is a mapping of its own, of which the system allows some 65,000 in all. So the first columns
// have many parts, and those of a database that is open with all its days have few.
constexpr int finely_cut = 64, most_columns = 2000;
constexpr int64_t parts_of(int columns) { return columns < finely_cut ? 256 : 8; }

// The first part is one block, as opening a column takes no longer than that; the others have more. The handler of faults
// looks through the list of these without a lock, so an entry stays when its column goes, and serves another one later.
//
//   | page of the header | data |    | as many bytes, where parts are filled |
//
// The pages of parts that were filled move to the data. What they leave behind is free for anybody. Those of the first
// part are a mapping apart.
struct late_column {
    std::atomic<char*> data = nullptr; // null while it is not in use
    char* workshop = nullptr;
    size_t bytes = 0;
    late_content content;
    int64_t blocks = 1;                 // in a part but the first two, which share that many
    std::unique_ptr<late_part[]> parts; // numbered from 0 to last_part()
    std::unique_ptr<std::atomic<uint8_t>[]> block_states;
    std::mutex moving;                   // held while parts go to their places, or have to stay
    std::atomic<int64_t> given_back = 0; // bytes, while one loop reads
    std::atomic<int64_t> alone = 0;      // blocks that are
    late_column* next = nullptr;

    int64_t last_part() const { return part_of(content.bytes - 1); }
    int64_t part_of(int64_t at) const { return at < content.block ? 0 : at / content.block / blocks + 1; }
    int64_t first_block(int64_t part) const { return part < 2 ? part : (part - 1) * blocks; }
    int64_t end_block(int64_t part) const { return part ? std::min(part * blocks, content.blocks()) : 1; }
    char* aside(int64_t part) const { return workshop + (begin(part) - data); }
    char* begin(int64_t part) const { return data + first_block(part) * content.block; }
    bool is_too_large() const { return bytes > worth_telling && bytes > tal_available_memory() / 2; } // to be all there
    int64_t filled(int64_t from_part = 1) const {                                                     // bytes
        int64_t all = alone;
        for (int64_t part = from_part; part <= last_part(); ++part) all += parts[part].filled;
        return all * content.block;
    }
    size_t room_of(int64_t part) const { // none for the second of a column whose parts are single blocks
        return in_pages(
            size_t(std::min(end_block(part) * content.block, content.bytes) - first_block(part) * content.block));
    }
    void forget(int64_t part) { // what was filled
        std::fill(&block_states[first_block(part)], &block_states[end_block(part)], EMPTY);
        parts[part].filled = 0;
        parts[part].sound = true;
        parts[part].state = CLOSED;
    }
};
std::atomic<late_column*> columns;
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

// ---- making room ----

std::atomic<int> opening;         // threads
std::atomic<bool> gave_back;      // some column did, while one loop reads
std::atomic<bool> closing;        // parts that were open
constinit thread_local int opens; // parts that this thread is at, one for the sake of another

struct at_it { // for others who need parts
    at_it() { ++opens; }
    ~at_it() { --opens; }
};

// One thread looks after all of them, or their list. What it needs of memory is not to come from them.
struct at_columns {
    const at_it here;
    const std::lock_guard<std::mutex> lock{columns_change};
};

// Whoever needs a part is not to lose others meanwhile.
struct busy {
    busy() {
        if (opens++) return;
        for (++opening; closing; ++opening) {
            --opening;
            closing.wait(true);
        }
    }
    ~busy() {
        if (!--opens) --opening;
    }
};

std::atomic<int64_t> blocks_alone; // of all columns

// As it was in the beginning, but for the first part where that is open. Whoever reads on fills it again.
void close_again(late_column& c) {
    const std::unique_lock still(c.moving, std::try_to_lock);
    const int64_t from = c.parts[0].state == OPEN, last = c.last_part();
    bool can_close = bool(still);
    for (int64_t part = 0; part <= last; ++part) can_close = can_close && c.parts[part].state != MISSING;
    char* const workshop = can_close ? reserve_aligned(c.bytes, PROT_READ | PROT_WRITE, 0) : nullptr;
    if (!workshop) return;
    const size_t first = size_t(c.content.block), kept = from ? first : 0;
    if (kept) munmap(workshop, kept);
    madvise(workshop + first, c.bytes - first, MADV_HUGEPAGE);
    for (int64_t part = from; part <= last; ++part)
        if (c.parts[part].state != OPEN && c.room_of(part)) munmap(c.aside(part), c.room_of(part));
    if (mmap(c.data + kept, c.bytes - kept, PROT_NONE, anonymous | MAP_FIXED, -1, 0) == MAP_FAILED) no_memory();
    c.workshop = workshop;
    const int64_t filled = c.filled(from);
    tal_expanded_memory -= filled;
    c.given_back += filled;
    gave_back = true;
    for (int64_t part = from; part <= last; ++part) c.forget(part);
    blocks_alone -= c.alone.exchange(0);
}

// What is read once, from end to end, need not stay: it goes when it has taken as much memory as is left, or when somebody
// else needs that. Threads that read it find closed pages, and wait to open them; so it is best done at a break of the pool,
// when only threads of others read, such as those of a C library.
std::atomic<int64_t> asked; // `filled_bytes` when the memory was last looked at
std::atomic<bool> scarce;   // memory: nothing is filled beforehand

int64_t all_filled() { // the lock is held
    int64_t all = 0;
    for (const late_column* c = columns; c; c = c->next) all += c->data ? c->filled() : 0;
    return all;
}
bool close_all() { // whether that gave anything back; the same
    bool any = false;
    closing = scarce = true;
    for (int turn = 0; opening && turn < 100'000; ++turn) std::this_thread::yield();
    for (late_column* c = columns; c && !opening; c = c->next)
        if (c->data && c->filled() >= huge_page) close_again(*c), any = true;
    closing = false;
    closing.notify_all();
    return any;
}
void at_break(bool last) {
    if (last && !opens && gave_back) {
        gave_back = false;
        for (late_column* c = columns; c; c = c->next) c->given_back = 0;
    }
    if (filled_bytes - asked < worth_telling || opening) return;
    const at_columns here;
    asked = filled_bytes.load();
    const int64_t all = all_filled();
    if (all < worth_telling || tal_vm_has_room(size_t(all))) scarce = false;
    else close_all();
}
// For whoever finds no other memory. False when asking again is no use.
bool give_way() {
    if (opens || (tal_expanded_memory < huge_page && !left_behind.bytes)) return false;
    const at_it here;
    const std::unique_lock lock(columns_change, std::try_to_lock);
    if (!lock) return at_columns(), true; // when that thread has done, which may have made room
    const bool had_pages = left_behind.bytes;
    left_behind.drop();
    return (tal_expanded_memory >= huge_page && close_all()) || had_pages;
}
// Whether there is memory for the next part. Who reads all over a column that does not fit into memory would fill it again
// and again, for minutes.
bool has_room(late_column& c) {
    constexpr int64_t often = 4;
    if (c.given_back > often * int64_t(c.bytes)) return c.given_back = 0, false;
    if (opens || filled_bytes - asked < worth_telling) return true;
    asked = filled_bytes.load();
    const int64_t next = tal_pool_threads() * 2 * huge_page; // parts that are filled at the same time
    if (tal_vm_has_room(size_t(next))) return true;
    closing.wait(true); // another thread was at it, and others have filled more since, which can go
    // Who was promised memory for an answer can read what it is made of. That takes some of what is kept free, and gives way.
    return tal_vm_has_room(0);
}

// ---- filling ----

void count_filled(int64_t bytes) {
    ++filled_blocks;
    filled_bytes += bytes;
    tal_expanded_memory += bytes;
}

// Fills a block, aside, unless a thread has taken it already.
void fill_block(late_column& c, int64_t block) {
    std::atomic<uint8_t>& state = c.block_states[block];
    uint8_t before = EMPTY;
    const bool fresh = state.compare_exchange_strong(before, TAKEN);
    if (!fresh && (before != ALONE || !state.compare_exchange_strong(before, TAKEN))) return;
    const int64_t size = c.content.block, number = c.part_of(block * size);
    late_part& part = c.parts[number];
    char* const to = c.workshop + block * size;
    if (fresh) {
        if (!c.content.fill(block, to)) part.sound = false;
        count_filled(size);
    } else {
        std::memcpy(to, c.data + block * size, size_t(c.content.size_of(block)));
        --c.alone, --blocks_alone;
    }
    state = FILLED;
    state.notify_all();
    if (++part.filled < c.end_block(number) - c.first_block(number)) return;
    part.state = READY;
    part.state.notify_all();
}

// The same, but waits for whoever has taken it.
void have_block(late_column& c, int64_t block) {
    while (fill_block(c, block), c.block_states[block] != FILLED) c.block_states[block].wait(TAKEN);
}

// A part that is ready goes to its place, whole: other threads see all of it or none. As each such change stops all of them
// for a moment, its neighbours go with it. A part that lacks something stays closed until somebody needs it, who is told;
// then it reads as zeros. False when another thread is at it, and this one is not `patient`.
bool move_ready(late_column& c, int64_t number, bool patient) {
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
        c.parts[first].state = good ? OPEN : MISSING;
        c.parts[first].state.notify_all();
    }
    return true;
}

// False when it is damaged. Whoever has read up to here will read on, so as much again is expanded with it. Idle threads
// of the pool help. Those that work on a column together need the same part at the same time: while they would have to
// wait, they expand what comes next.
bool open_part(late_column& c, int64_t number) {
    constexpr int64_t most = 32; // blocks
    const int64_t ahead = scarce || tal_interrupted() ? 0 : 128;
    std::atomic<uint8_t>& state = c.parts[number].state;
    if (!has_room(c)) late_interrupt(late_lack::memory); // until it stops, it has to find what it found before
    const busy here;
    int64_t end = number + 1;
    for (int64_t before = number - 1; before >= 0 && c.parts[before].state == OPEN; --before) {
        if (end > c.last_part() || (end - number) * c.blocks >= most) break;
        ++end;
    }
    const int64_t first = c.first_block(number), wanted = c.end_block(end - 1),
                  last = std::min(wanted + ahead, c.content.blocks());
    if (state == CLOSED && tal_pool_threads() > 1) // a dispatch without others would only forget that it was cancelled
        (void)parallel_each(wanted - first, [&](uint32_t, int64_t i) {
            const at_it for_this_part;
            fill_block(c, first + i);
        });
    for (int64_t next = first; state < OPEN;) {
        if (next >= wanted && state == READY && move_ready(c, number, next == last)) break;
        if (next < last) {
            fill_block(c, next++);
            continue;
        }
        for (int64_t block = c.first_block(number); state == CLOSED && block < c.end_block(number); ++block)
            have_block(c, block);
        state.wait(CLOSED);
    }
    return state == OPEN;
}

// Whoever reads a few items wants a block and not all the others of its part: it goes to its place while the part stays
// closed, and is copied when that is opened. As each is a mapping of its own, there are few. False where the part is to be
// opened; then it is not known whether the block is damaged.
bool open_block(late_column& c, int64_t at) {
    constexpr int64_t most_alone = 8192, one_in = 8;
    const int64_t size = c.content.block, block = at / size, part = c.part_of(at);
    std::atomic<uint8_t>& state = c.block_states[block];
    if (c.parts[part].state == OPEN || state == ALONE) return true;
    if (!reads_few_items::now || c.end_block(part) - c.first_block(part) == 1 ||
        c.alone >= c.content.blocks() / one_in || blocks_alone >= most_alone)
        return false;
    if (!has_room(c)) late_interrupt(late_lack::memory);
    const busy here;
    for (uint8_t before = EMPTY; !state.compare_exchange_strong(before, TAKEN); before = EMPTY) {
        if (before != TAKEN) return before == ALONE;
        state.wait(TAKEN);
    }
    const size_t room = in_pages(size_t(c.content.size_of(block)));
    void* const made = mmap(nullptr, room, PROT_READ | PROT_WRITE, anonymous | MAP_POPULATE, -1, 0);
    const bool good = made != MAP_FAILED && c.content.fill(block, static_cast<char*>(made)) &&
                      move_pages(made, room, c.data + block * size) != MAP_FAILED;
    if (good) ++c.alone, ++blocks_alone, count_filled(size);
    else if (made != MAP_FAILED) munmap(made, room);
    state = good ? ALONE : EMPTY;
    state.notify_all();
    return good;
}

late_column* column_at(const void* address) {
    const char* at = static_cast<const char*>(address);
    for (late_column* c = columns; c; c = c->next) {
        const char* data = c->data;
        if (data && at >= data && size_t(at - data) < c->bytes && data == c->data) return c;
    }
    return nullptr;
}

struct sigaction before;

void on_closed_page(int signal, siginfo_t* info, void* state) {
    const int error = errno;
    if (late_column* c = column_at(info->si_addr)) {
        const int64_t at = static_cast<char*>(info->si_addr) - c->data;
        if (!open_block(*c, at) && !open_part(*c, c->part_of(at))) late_interrupt(late_lack::damage);
        errno = error;
    } else if (late_other_fault && late_other_fault(info->si_addr)) {
        errno = error;
    } else if (before.sa_flags & SA_SIGINFO) {
        before.sa_sigaction(signal, info, state);
    } else {
        sigaction(signal, &before, nullptr);   // it happens again, and ends the process
        if (info->si_code <= 0) raise(signal); // somebody sent it
    }
}

// What fills a part may read another column's, so that the handler is called within itself.
[[maybe_unused]] const bool installed = [] {
    tal_pool_break.take = at_break;
    tal_vm_give_way = give_way;
    struct sigaction action = {};
    action.sa_sigaction = on_closed_page;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
    return sigaction(SIGSEGV, &action, &before) == 0;
}();

// A column that is read from end to end for the first time: each stretch is found where it was filled, and when the
// reader has gone, all parts go to their places in one move. Until then others who need them wait.
struct whole_reading {
    late_column& column;
    std::unique_lock<std::mutex> lock;
    std::vector<char> seam; // the stretch that begins in the first part, which is in its place
};

// What is quick to fill goes to a few pages of this thread's, where nothing of it is in its place yet.
const char* filled_here(late_column& c, const char* from, const char* to) {
    static thread_local std::vector<char> here;
    const int64_t size = c.content.block, first = (from - c.data) / size, last = (to - 1 - c.data) / size;
    if (c.parts[c.part_of(from - c.data)].state == OPEN) return from;
    here.resize(size_t((last - first + 1) * size));
    for (int64_t block = first; block <= last; ++block) {
        char* const at = here.data() + (block - first) * size;
        if (c.content.fill(block, at)) continue;
        std::memset(at, 0, size_t(size));
        late_interrupt(late_lack::damage);
    }
    return here.data() + (from - c.data - first * size);
}

} // namespace

// ---- for whoever has such pages ----

char* late_pages(late_content content) {
    const size_t bytes = in_pages(size_t(content.bytes));
    const int64_t most_parts = parts_of(in_use), block = content.block;
    int64_t blocks = (content.blocks() + most_parts - 1) / most_parts;
    auto block_states = std::make_unique<std::atomic<uint8_t>[]>(size_t(content.blocks()));
    if (blocks > 1) blocks = (blocks * block + huge_page - 1) / huge_page * huge_page / block;
    char* base = reserve_aligned(page + bytes, PROT_NONE, page);
    if (!base) return nullptr;
    char* workshop = reserve_aligned(bytes, PROT_READ | PROT_WRITE, 0);
    if (workshop && bytes >= huge_page) {
        // The first part, which every column opens, takes no huge page.
        char* const others = workshop + block;
        const size_t n = bytes - size_t(block);
        const at_columns here;
        if (!left_behind.take(others, n)) madvise(others, n, MADV_HUGEPAGE);
    }
    const auto give_up = [&] {
        munmap(base, page + bytes);
        if (workshop) munmap(workshop, bytes);
        return nullptr;
    };
    if (!workshop || mprotect(base, page, PROT_READ | PROT_WRITE) != 0) return give_up();
    const at_columns here;
    if (in_use == most_columns) return give_up();
    ++in_use;
    if (int64_t(bytes) >= worth_telling) tal_pool_break.wanted = true;
    late_column* c = columns;
    while (c && c->data) c = c->next;
    const bool fresh = !c;
    if (fresh) c = new late_column;
    c->bytes = bytes;
    c->content = std::move(content);
    c->blocks = blocks;
    c->workshop = workshop;
    c->block_states = std::move(block_states);
    c->parts = std::make_unique<late_part[]>(size_t(c->last_part() + 1));
    c->data = base + page;
    if (fresh) {
        c->next = columns;
        columns = c;
    }
    return base + page;
}

int64_t late_pages_free(const char* data) {
    late_content content; // goes when the lock has
    const at_columns here;
    late_column* c = column_at(data);
    size_t bytes = c->bytes;
    const int64_t all = int64_t(page + bytes);
    bool is_kept = bytes >= huge_page;
    // Neighbours that were not opened go at once.
    for (int64_t part = 0, end; part <= c->last_part(); part = end + 1) {
        size_t closed = 0;
        for (end = part; end <= c->last_part() && c->parts[end].state != OPEN; ++end) closed += c->room_of(end);
        if (!closed) continue;
        munmap(c->aside(part), closed);
        is_kept = false;
    }
    tal_expanded_memory -= c->filled(0);
    blocks_alone -= c->alone.exchange(0);
    char* const begin = c->data;
    const size_t first_part = size_t(c->content.block);
    if (is_kept && left_behind.keep(begin + first_part, bytes - first_part)) bytes = first_part;
    c->data = nullptr;
    if (!--in_use) tal_pool_break.wanted = false;
    content = std::move(c->content);
    c->parts.reset();
    c->block_states.reset();
    munmap(begin - page, page + bytes);
    return all;
}

bool late_pages_touch(const char* from, const char* to) {
    late_column* c = from < to ? column_at(from) : nullptr;
    if (!c) return true;
    const int64_t start = from - c->data, end = to - c->data, block = c->content.block;
    bool good = true;
    for (int64_t at = start / block * block; reads_few_items::now && good && at < end; at += block)
        good = open_block(*c, at) || open_part(*c, c->part_of(at));
    for (int64_t part = c->part_of(start), last = c->part_of(end - 1); !reads_few_items::now && part <= last; ++part)
        good = good && (!c->room_of(part) || open_part(*c, part));
    return good;
}

int64_t late_pages_to_fill(const char* data) {
    const late_column* c = column_at(data);
    return c ? std::max<int64_t>(0, int64_t(c->bytes) - c->filled(0)) : 0;
}

void* late_reading_begin(const char* data) {
    late_column* c = column_at(data);
    if (c && c->content.is_quick) return new whole_reading{*c, {}, {}};
    if (!c || c->content.reads_others || c->bytes < huge_page || c->is_too_large()) return nullptr;
    std::unique_lock lock(c->moving, std::try_to_lock);
    if (!lock || c->parts[0].state != OPEN) return nullptr;
    for (int64_t part = 1; part <= c->last_part(); ++part)
        if (c->parts[part].state != CLOSED) return nullptr;
    return new whole_reading{*c, std::move(lock), {}};
}

const char* late_reading_find(void* reading, const char* from, const char* to) {
    auto& [c, lock, seam] = *static_cast<whole_reading*>(reading);
    if (!lock) return filled_here(c, from, to);
    const char* const data = c.data;
    const int64_t size = c.content.block, first = (from - data) / size, last = (to - 1 - data) / size;
    for (int64_t block = first; block <= last; ++block) fill_block(c, block);
    for (int64_t block = first; block <= last; ++block) {
        have_block(c, block);
        if (!c.parts[c.part_of(block * size)].sound) late_interrupt(late_lack::damage);
    }
    if (last == 0) return from;
    if (first > 0) return c.workshop + (from - data);
    seam.assign(from, data + size);
    seam.insert(seam.end(), c.workshop + size, c.workshop + (to - data));
    return seam.data();
}

void late_reading_end(void* reading) {
    late_column& c = static_cast<whole_reading*>(reading)->column;
    const bool keeps = bool(static_cast<whole_reading*>(reading)->lock);
    delete static_cast<whole_reading*>(reading);
    for (int64_t part = 1; keeps && part <= c.last_part(); ++part)
        if (c.parts[part].state == READY && c.parts[part].sound) move_ready(c, part, true);
}

void late_interrupt(late_lack why) {
    late_lack none = late_lack::none;
    lack.compare_exchange_strong(none, why);
    tal_interrupt();
}

late_lack late_interrupted() {
    if (lack.load(std::memory_order_relaxed) == late_lack::none) return late_lack::none;
    // Whoever touches such a part again is to be told again.
    const at_columns here;
    for (late_column* c = columns; c; c = c->next) {
        for (int64_t part = 0; c->data && part <= c->last_part(); ++part) {
            const uint8_t state = c->parts[part].state;
            if (state != MISSING && (state != READY || c->parts[part].sound)) continue;
            if (state == MISSING) mmap(c->begin(part), c->room_of(part), PROT_NONE, anonymous | MAP_FIXED, -1, 0);
            tal_expanded_memory -= c->parts[part].filled * c->content.block;
            c->forget(part);
        }
    }
    return lack.exchange(late_lack::none);
}

int64_t late_blocks_filled() { return filled_blocks; }
void late_collect() {
    const at_columns here;
    left_behind.drop();
}

// The rows are cut into chunks, which the threads take one after another, and the items of each group are collected in parts.
// Where parts begin follows from how many rows of the group lie in the chunks before, so they are those of the group's own
// column, and so are the bits. Several chunks may fill one part: who brings its last items measures it, and its place serves
// the next one. So only the parts lie in memory that the threads are at:
//
//     chunk        |          0          |          1          |
//     a group's    | part | part | part  .  part | part | ...
#include "ops/groups/moments_by_group.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>
#include <type_traits>

#include "ops/groups/count_by_part.h"
#include "ops/groups/folds.h"
#include "ops/items/half_items.h"
#include "ops/items/lanes.h"
#include "ops/totals/real_reader.h"
#include "ops/totals/reduce.h"
#include "runtime/pool.h"

namespace {

template <class Item>
FOR_EACH_PROCESSOR void widen(const Item* items, int64_t n, double* x) {
    for (int64_t i = 0; i < n; ++i) x[i] = items[i];
}
template <class Item>
FOR_EACH_PROCESSOR void widen_pairs(const Item* pairs, int64_t n, double* x, double* y) {
    for (int64_t i = 0; i < n; ++i) x[i] = pairs[2 * i], y[i] = pairs[2 * i + 1];
}

// Items are kept as floats of 4 bytes while all allow it.
template <class Kept>
class measuring {
    static constexpr bool is_short = sizeof(Kept) == 4;
    // Between parts: else those that grow alike would fall on one place of the cache.
    static constexpr int64_t line = 64 / sizeof(Kept);

public:
    measuring(const tal_t* x, const tal_t* y, const row_groups& groups, moment_chunks& c)
        : left(x), right(y ? y : x), pairs(y != nullptr), nulls(operand::of(x).nulls || (y && operand::of(y).nulls)),
          wide_x(is_wide(x)), wide_y(y && is_wide(y)), numbers(groups), rows(x->len), chunks(c),
          items_of_row(pairs ? 2 : 1), width(items_of_row * part_items + line) {}

    std::vector<moments> run() {
        const int64_t count = chunks.first_part.back();
        measured = buffer<moments>(count);
        parts = buffer<part>::zeroed(count);
        if (!measured || !parts || !find_bases()) return {};
        // A thread that others hold up would leave parts open, while the rest goes on.
        const int64_t at_once = 4 * tal_pool_threads();
        for (int64_t c = 0; c < chunks.count; c += at_once) {
            const auto collect_next = [&](uint32_t, int64_t k) { collect(c + k); };
            if (!parallel_each(std::min(at_once, chunks.count - c), collect_next) || far || odd) return {};
        }
        std::vector<moments> all;
        for (int64_t g = 0; g < numbers.count; ++g) all.push_back(total(g));
        return all;
    }

    // Whether some rows are as they are to be kept.
    bool suits() const {
        constexpr int64_t looks = 64, some = 64;
        double block[some];
        Kept kept[some];
        bool fits = true;
        for (int64_t i = 0; fits && i + some <= rows; i += std::max(some, rows / looks))
            fits = keep(left.read(i, some, block), some, kept) && keep(right.read(i, some, block), some, kept);
        return fits;
    }

private:
    static const Kept* keep(const double* x, int64_t n, Kept* to) {
        if constexpr (is_short) return half_items::keeps(x, n, to) ? to : nullptr;
        else return x;
    }

    static bool is_wide(const tal_t* x) { return tal_width(x) == 8 && x->type != TAL_F64 && x->type != TAL_DATETIME; }

    // What some_value says of a group's own column. Each chunk looks for the groups that begin in it.
    bool find_bases() {
        base_x = buffer<double>::zeroed(numbers.count);
        base_y = buffer<double>::zeroed(numbers.count);
        if (!base_x || !base_y) return false;
        const auto find = [&](const real_reader& items, int64_t c, double* base) {
            std::vector<int64_t> left_to_see(size_t(numbers.count), 0);
            int64_t open = 0;
            for (int64_t g = 0; g < numbers.count; ++g) {
                if (chunks.before(c, g) || !chunks.before(c + 1, g)) continue;
                left_to_see[size_t(g)] = std::min(part_items, numbers.size(g));
                ++open;
            }
            for (int64_t i = c * chunks.size; open; ++i) {
                uint32_t scratch;
                const uint32_t g = *numbers.numbers({i, 1}, &scratch);
                if (!left_to_see[g]) continue;
                double block;
                const double item = *items.read(i, 1, &block);
                if (std::isfinite(item)) base[g] = item, left_to_see[g] = 0;
                else --left_to_see[g];
                open -= !left_to_see[g];
            }
        };
        const auto find_both = [&](uint32_t, int64_t c) {
            find(left, c, base_x.get());
            if (pairs) find(right, c, base_y.get());
        };
        // Mostly the first rows have all groups: sooner done than others are woken.
        bool begins = true;
        for (int64_t g = 0; g < numbers.count; ++g) begins &= chunks.before(1, g) > 0;
        if (begins) return find_both(0, 0), true;
        return parallel_each(chunks.count, find_both);
    }

    struct part {
        std::atomic<Kept*> items;
        std::atomic<int64_t> known; // of them are there
        char apart[48];             // several threads are at neighbours
    };

    // For parts that begin: those of others, once they are measured. A thread keeps what it has while it is in a chunk.
    class free_places {
    public:
        explicit free_places(measuring& m) : all(m) {}
        free_places(const free_places&) = delete;
        ~free_places() {
            const std::lock_guard hold(all.guard);
            all.unused.insert(all.unused.end(), own.begin(), own.end());
        }
        void add(Kept* place) { own.push_back(place); }
        Kept* take() {
            if (own.empty()) refill();
            Kept* const place = own.back();
            own.pop_back();
            return place;
        }

    private:
        void refill() {
            const std::lock_guard hold(all.guard);
            const int64_t some = all.numbers.count / 4 + 1;
            if (all.unused.empty()) {
                Kept* const more = all.memory.emplace_back(some * all.width).get();
                if (!more) throw std::bad_alloc();
                all.unused.reserve(all.memory.size() * size_t(some)); // for all that will come back
                for (int64_t k = some; k-- > 0;) all.unused.push_back(more + k * all.width);
            }
            const auto from = all.unused.end() - std::min(some, int64_t(all.unused.size()));
            own.assign(from, all.unused.end());
            all.unused.erase(from, all.unused.end());
        }
        measuring& all;
        std::vector<Kept*> own;
    };

    Kept* items_of(part& p, free_places& places) {
        Kept* there = p.items.load(std::memory_order_acquire);
        if (there) return there;
        Kept* const place = places.take();
        if (p.items.compare_exchange_strong(there, place, std::memory_order_acq_rel)) return place;
        places.add(place);
        return there;
    }

    struct portion {   // of a part, as far as a chunk has it
        int64_t at, n; // in the group
        Kept* items;   // of the part
    };
    int64_t part_of(int64_t g, int64_t at) const { return chunks.first_part[size_t(g)] + at / part_items; }
    int64_t size_of_part(int64_t g, int64_t at) const {
        return std::min(part_items, numbers.size(g) - at / part_items * part_items);
    }

    // Measures the part, if that was all.
    void close(int64_t g, const portion& done, free_places& places) {
        const int64_t number = part_of(g, done.at), n = size_of_part(g, done.at);
        if (done.n < n && parts[number].known.fetch_add(done.n, std::memory_order_acq_rel) + done.n < n) return;
        double x[part_items], y[part_items];
        const double* items = x;
        if (pairs) widen_pairs(done.items, n, x, y);
        else if constexpr (is_short) widen(done.items, n, x);
        else items = done.items;
        measured[number] = measure_part(items, pairs ? y : nullptr, n, nulls, base_x[g], base_y[g]);
        places.add(done.items);
    }

    struct space {
        Kept *next, *end;
    };
    // Writes rows to the spaces of their groups; answers which of them filled one, or `end`. By itself, as it is to have all
    // registers.
    template <bool Pairs>
    [[gnu::noinline]] static int64_t fill(space* spaces, const uint32_t* group, const Kept* x, const Kept* y, int64_t k,
                                          int64_t end) {
        constexpr int64_t step = Pairs ? 2 : 1;
        for (; k < end; ++k) {
            space& to = spaces[group[k]];
            Kept* const next = to.next;
            to.next = next + step;
            next[0] = x[k];
            if constexpr (Pairs) next[1] = y[k];
            fetch_to_write(next + line);
            if (next + step == to.end) return k;
        }
        return end;
    }

    void collect(int64_t c) {
        std::vector<portion> portions(size_t(numbers.count));
        std::vector<space> spaces(size_t(numbers.count));
        free_places places(*this);
        const auto open = [&](int64_t g, int64_t at) {
            const int64_t from = at % part_items, n = std::min(part_items - from, chunks.before(c + 1, g) - at);
            if (n == 0) return;
            Kept* const items = n == size_of_part(g, at) ? places.take() : items_of(parts[part_of(g, at)], places);
            portions[size_t(g)] = {at, n, items};
            spaces[size_t(g)] = {items + from * items_of_row, items + (from + n) * items_of_row};
        };
        for (int64_t g = 0; g < numbers.count; ++g) open(g, chunks.before(c, g));
        double x[part_items], y[part_items];
        Kept kept_x[part_items], kept_y[part_items];
        uint32_t scratch[part_items];
        const int64_t end = std::min(rows, (c + 1) * chunks.size);
        for (int64_t i = c * chunks.size; i < end; i += part_items) {
            const int64_t n = std::min(part_items, end - i);
            const double *items = left.read(i, n, x), *others = pairs ? right.read(i, n, y) : nullptr;
            // Each group's are read as distances then, by the word itself.
            if ((wide_x && beyond_floats(items, n)) || (wide_y && beyond_floats(others, n))) far = true;
            const Kept *const a = keep(items, n, kept_x), *const b = pairs ? keep(others, n, kept_y) : nullptr;
            if (!a || (pairs && !b)) odd = true;
            if (far.load(std::memory_order_relaxed) || odd.load(std::memory_order_relaxed)) return;
            const uint32_t* const group = numbers.numbers({i, n}, scratch);
            constexpr int64_t some = 64; // of which memory is asked for the next
            for (int64_t k = 0; k < n;) {
                if (k % some == 0) {
                    left.fetch(i + part_items + k, some);
                    if (pairs) right.fetch(i + part_items + k, some);
                }
                const int64_t last = std::min(n, k / some * some + some);
                k = (pairs ? fill<true> : fill<false>)(spaces.data(), group, a, b, k, last);
                if (k == last) continue;
                const int64_t g = group[k++];
                const portion done = portions[size_t(g)];
                close(g, done, places);
                open(g, done.at + done.n);
            }
        }
    }

    // Merged in the order of a single column.
    moments total(int64_t g) const {
        moments all;
        const int64_t count = (numbers.size(g) + part_items - 1) / part_items, in_block = fold_items / part_items;
        for (int64_t p = 0; p < count; p += in_block) {
            moments block;
            for (int64_t k = p; k < std::min(count, p + in_block); ++k)
                block.merge(measured[chunks.first_part[size_t(g)] + k]);
            if (p) all.merge(block);
            else all = block;
        }
        return all;
    }

    const real_reader left, right;
    const bool pairs, nulls, wide_x, wide_y; // longs
    std::atomic<bool> far = false, odd = false;
    const row_groups& numbers;
    const int64_t rows;
    moment_chunks& chunks;
    const int64_t items_of_row, width; // pairs lie side by side
    buffer<part> parts;                // group after group, as what is measured of them
    buffer<moments> measured;
    std::mutex guard; // of the places that no thread has
    std::vector<Kept*> unused;
    std::vector<buffer<Kept>> memory;
    buffer<double> base_x, base_y; // by group
};

} // namespace

bool measures_by_group(int64_t rows, int64_t groups) {
    constexpr int64_t most_groups = most_counted_parts; // the ends of what so many have so far stay in a core's cache
    return groups <= most_groups && rows >= std::max(groups * part_items, tal_pool_threads() * 8 * tal_task_items);
}

bool moment_chunks::open(const row_groups& numbers, int64_t rows) {
    groups = numbers.count;
    const stretch_counts& known = numbers.stretches;
    size = known.size ? known.size : rows_of_stretch(rows, groups);
    count = (rows + size - 1) / size;
    place = buffer<int64_t>::zeroed((count + 1) * groups);
    if (!place) return false;
    const bool ran = parallel_each(count - 1, [&](uint32_t, int64_t c) { // the last one has the rest
        if (known.size) std::copy_n(known.of(c), groups, &place[(c + 1) * groups]);
        else count_by_part(numbers, c * size, size, 0, groups, &place[(c + 1) * groups]);
    });
    if (!ran) return false;
    for (int64_t g = 0; g < groups; ++g) {
        for (int64_t c = 1; c < count; ++c) place[c * groups + g] += before(c - 1, g);
        place[count * groups + g] = numbers.size(g);
        first_part.push_back(first_part.back() + (numbers.size(g) + part_items - 1) / part_items);
    }
    return is_open = true;
}

std::vector<moments> moments_by_group(const tal_t* x, const tal_t* y, const row_groups& numbers,
                                      moment_chunks* chunks) {
    if (!chunks->is_open && !chunks->open(numbers, x->len)) return {};
    if (tal_pool_threads() > 1) { // a single thread has little to keep
        measuring<float> in_short(x, y, numbers, *chunks);
        std::vector<moments> found = in_short.suits() ? in_short.run() : std::vector<moments>();
        if (!found.empty()) return found;
    }
    return measuring<double>(x, y, numbers, *chunks).run();
}

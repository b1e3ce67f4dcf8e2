// The rows are cut into chunks, one after another for each thread. A chunk collects the items of each group until a part is
// full, and measures it there, in the cache. Where parts begin follows from how many rows of the group lie in the chunks
// before, so they are those of the group's own column, and so are the bits. A part that goes on in the next chunk lies in
// a bridge, which all of them fill, and is measured in the end:
//
//     chunk        |          0          |          1          |
//     a group's    | part | part | part  .  part | part | ...
//                                 bridge
#include "ops/groups/moments_by_group.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <type_traits>

#include "ops/groups/count_by_part.h"
#include "ops/items/half_items.h"
#include "ops/totals/real_reader.h"
#include "ops/totals/reduce.h"
#include "runtime/pool.h"

namespace {

constexpr int64_t usual_groups = 256, most_groups = 512;
// Items are kept as floats of 4 bytes while all allow it.
template <class Kept>
class measuring {
    static constexpr bool is_short = sizeof(Kept) == 4;
    // Between the spaces for parts: else those that grow alike would fall on one place of the cache.
    static constexpr int64_t line = 64 / sizeof(Kept);

public:
    measuring(const tal_t* x, const tal_t* y, const row_groups& groups, moment_chunks& c)
        : left(x), right(y ? y : x), pairs(y != nullptr), nulls(operand::of(x).nulls || (y && operand::of(y).nulls)),
          wide_x(is_wide(x)), wide_y(y && is_wide(y)), numbers(groups), rows(x->len), chunks(c),
          width((pairs ? 2 : 1) * part_items + line) {}

    std::vector<moments> run() {
        parts = buffer<moments>(chunks.first_part.back());
        bridged = buffer<Kept>(int64_t(chunks.bridges.size()) * width);
        if (!parts || !bridged || !find_bases()) return {};
        bool ran = parallel_each(chunks.count, [&](uint32_t, int64_t c) { collect(c); });
        ran = ran && parallel_each(int64_t(chunks.bridges.size()), [&](uint32_t, int64_t b) {
                  const auto [g, part] = chunks.bridges[size_t(b)];
                  const int64_t n = std::min(part_items, numbers.size(g) - part * part_items);
                  measure(g, part, &bridged[b * width], n);
              });
        if (!ran || far || odd) return {};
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

    void measure(int64_t g, int64_t part, const Kept* items, int64_t n) {
        double x[part_items], y[part_items];
        const double *a, *b;
        if constexpr (is_short) {
            a = std::copy_n(items, n, x) - n;
            b = pairs ? std::copy_n(items + part_items, n, y) - n : nullptr;
        } else {
            a = items, b = pairs ? items + part_items : nullptr;
        }
        parts[chunks.first_part[size_t(g)] + part] = measure_part(a, b, n, nulls, base_x[g], base_y[g]);
    }

    void collect(int64_t c) {
        const int64_t count = numbers.count;
        struct portion {   // of a part, as far as this chunk has it
            int64_t at, n; // in the group
            bool whole;
        };
        struct space {
            Kept *next, *end;
        };
        std::vector<portion> portions(size_t(count), {0, 0, false});
        std::vector<space> spaces(size_t(count), {nullptr, nullptr});
        buffer<Kept> own(count * width);
        if (!own) throw std::bad_alloc();
        const auto open = [&](int64_t g, int64_t at) {
            const int64_t end = chunks.before(c + 1, g), from = at % part_items,
                          n = std::min(part_items - from, end - at);
            if (n == 0) return;
            const bool whole = from == 0 && (n == part_items || end == numbers.size(g));
            Kept* const to =
                whole ? &own[g * width] : &bridged[chunks.bridge_of[(from ? c : c + 1) * count + g] * width + from];
            portions[size_t(g)] = {at, n, whole};
            spaces[size_t(g)] = {to, to + n};
        };
        const auto close = [&](int64_t g) __attribute__((noinline)) { // seldom: the loop is to keep its registers
            const portion done = portions[size_t(g)];
            if (done.whole) measure(g, done.at / part_items, &own[g * width], done.n);
            open(g, done.at + done.n);
        };
        for (int64_t g = 0; g < count; ++g) open(g, chunks.before(c, g));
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
            const auto add = [&, group = numbers.numbers({i, n}, scratch), all = spaces.data()](auto with_other) {
                for (int64_t k = 0; k < n; ++k) {
                    if (k % 64 == 0) {
                        left.fetch(i + part_items + k, 64);
                        if constexpr (with_other) right.fetch(i + part_items + k, 64);
                    }
                    space& to = all[group[k]];
                    Kept* const next = to.next++;
                    *next = a[k];
                    if constexpr (with_other) next[part_items] = b[k];
                    if (next + 1 == to.end) close(group[k]);
                }
            };
            if (pairs) add(std::true_type());
            else add(std::false_type());
        }
    }

    // Merged in the order of a single column.
    moments total(int64_t g) const {
        moments all;
        const int64_t count = (numbers.size(g) + part_items - 1) / part_items, in_block = fold_items / part_items;
        for (int64_t p = 0; p < count; p += in_block) {
            moments block;
            for (int64_t k = p; k < std::min(count, p + in_block); ++k)
                block.merge(parts[chunks.first_part[size_t(g)] + k]);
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
    const int64_t width;
    buffer<Kept> bridged;
    buffer<moments> parts;
    buffer<double> base_x, base_y; // by group
};

} // namespace

bool measures_by_group(int64_t rows, int64_t groups, bool shared) {
    // Where most parts would go on in the next chunk, and lie in memory until then, it is quicker to lay out all groups.
    const int64_t chunks = tal_pool_threads(), parts = chunks == 1 || shared ? 1 : groups > usual_groups ? 2 : 4;
    return groups <= most_groups && rows >= chunks * groups * part_items * parts;
}

bool moment_chunks::open(const row_groups& numbers, int64_t rows) {
    groups = numbers.count;
    const int64_t wanted = tal_pool_threads();
    const stretch_counts& known = numbers.stretches;
    const int64_t each = known.size ? std::max<int64_t>(1, known.count / wanted) : 0; // of those
    size = each ? each * known.size : (rows + wanted - 1) / wanted;
    count = (rows + size - 1) / size;
    place = buffer<int64_t>::zeroed((count + 1) * groups);
    bridge_of = buffer<int32_t>((count + 1) * groups);
    if (!place || !bridge_of) return false;
    const bool ran = parallel_each(count - 1, [&](uint32_t, int64_t c) { // the last one has the rest
        if (!each) return count_by_part(numbers, c * size, size, 0, groups, &before(c + 1, 0));
        for (int64_t s = c * each; s < (c + 1) * each; ++s) {
            for (int64_t g = 0; g < groups; ++g) before(c + 1, g) += known.of(s)[g];
        }
    });
    if (!ran) return false;
    first_part = {0};
    bridges.clear();
    for (int64_t g = 0; g < groups; ++g) {
        first_part.push_back(first_part.back() + (numbers.size(g) + part_items - 1) / part_items);
        for (int64_t c = 1; c < count; ++c) {
            const int64_t at = before(c, g) += before(c - 1, g);
            if (at % part_items == 0 || at == numbers.size(g)) continue;
            const std::pair<int64_t, int64_t> open{g, at / part_items};
            if (bridges.empty() || bridges.back() != open) bridges.push_back(open);
            bridge_of[c * groups + g] = int32_t(bridges.size() - 1);
        }
        before(count, g) = numbers.size(g);
    }
    return is_open = true;
}

std::vector<moments> moments_by_group(const tal_t* x, const tal_t* y, const row_groups& numbers,
                                      moment_chunks* chunks) {
    if (!chunks->is_open && !chunks->open(numbers, x->len)) return {};
    if (chunks->count > 1) { // a single thread has little to keep
        measuring<float> in_short(x, y, numbers, *chunks);
        std::vector<moments> found = in_short.suits() ? in_short.run() : std::vector<moments>();
        if (!found.empty()) return found;
    }
    return measuring<double>(x, y, numbers, *chunks).run();
}

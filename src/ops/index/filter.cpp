// Conditions that a sorted column or an index answers come first and leave a range of rows, or a list. The others
// are tested on what is left, block by block: each makes a byte for each row, and 64 of them become the bits of one
// word. A zone index passes or leaves out whole stretches without a look at their items.
#include "ops/index/filter.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <numeric>
#include <optional>
#include <tuple>
#include <vector>

#include "ops/index/index.h"
#include "ops/index/value_range.h"
#include "ops/items/kernels.h"
#include "ops/items/lanes.h"
#include "ops/keys/code_table.h"
#include "ops/rows/column.h"
#include "runtime/pool.h"

namespace {

type_class class_of(const tal_t* v) { return type_infos[std::abs(v->type)].cls; }

// Whole numbers of one type are equal as words; their range decides how a set of them is kept.
bool is_whole(const tal_t* column) {
    type_class cls = class_of(column);
    return cls != type_class::guid && cls != type_class::real && column->type != TAL_DATETIME &&
           column->type <= TAL_TIME;
}

template <class F>
auto with_whole_items(const tal_t* v, F&& f) {
    return with_items(v, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls == type_class::guid || T::is_float) return decltype(f(type_tag<type_row<TAL_I64>>{}))();
        else return f(type_tag<T>{});
    });
}

// A set of whole numbers: a bit for each value of its range, or a hash table.
class word_set {
public:
    bool open(const tal_t* values) {
        int64_t n = values->len;
        buffer<uint64_t> word(n);
        if (!word) return false;
        with_whole_items(values, [&]<class T>(type_tag<T>) {
            for (int64_t i = 0; i < n; ++i) word[i] = uint64_t(int64_t(tal_data<typename T::item>(values)[i]));
        });
        if (!n) return true;
        auto [low, high] = std::minmax_element(word.get(), word.get() + n);
        if (*high - *low < uint64_t(std::max<int64_t>(1 << 20, 64 * n))) {
            lowest = *low;
            range = *high - *low + 1;
            bits = buffer<uint64_t>::zeroed(int64_t(range / 64 + 1));
            if (!bits) return false;
            for (int64_t i = 0; i < n; ++i)
                bits[int64_t((word[i] - lowest) / 64)] |= uint64_t{1} << ((word[i] - lowest) % 64);
            return true;
        }
        // Twice as many places as values, or more; an empty place holds a value that belongs elsewhere.
        places = std::bit_ceil(uint64_t(2 * n));
        table = buffer<uint64_t>(int64_t(places));
        auto taken = buffer<uint8_t>::zeroed(int64_t(places));
        if (!table || !taken) return false;
        for (int64_t i = 0; i < n; ++i) {
            uint64_t at = code_hash(word[i]) & (places - 1);
            while (taken[int64_t(at)] && table[int64_t(at)] != word[i]) at = (at + 1) & (places - 1);
            taken[int64_t(at)] = 1;
            table[int64_t(at)] = word[i];
        }
        used = std::move(taken);
        return true;
    }

    bool has(uint64_t word) const {
        if (!places)
            return word - lowest < range && (bits[int64_t((word - lowest) / 64)] >> ((word - lowest) % 64) & 1);
        uint64_t at = code_hash(word) & (places - 1);
        for (; used[int64_t(at)]; at = (at + 1) & (places - 1)) {
            if (table[int64_t(at)] == word) return true;
        }
        return false;
    }

private:
    uint64_t lowest = 0, range = 0, places = 0;
    buffer<uint64_t> bits, table;
    buffer<uint8_t> used;
};

// One condition, prepared to be asked for any stretch of items.
class row_test {
public:
    bool open(const condition& c) {
        column = c.column;
        how = c.how;
        bool symbols = column->type == TAL_SYM;
        if (how == condition::in) return set.open(c.value);
        if (how == condition::compare && symbols) {
            id = c.value->i64;
            negate = c.op == tal_op::ne;
            if (is_id_of_width(id, tal_width(column))) same_id = symbol_loop(c.op, tal_width(column), atom_right);
            return true;
        }
        operand left = operand::of(column);
        if (how == condition::compare) {
            kernels[0].emplace(c.op, left, operand::of(c.value));
            return true;
        }
        for (int side = 0; side < 2; ++side) {
            bound[side] = collection_elem(c.value, side);
            if (bound[side].failed()) return false;
            kernels[side].emplace(side ? tal_op::le : tal_op::ge, left, operand::of(bound[side]));
        }
        return true;
    }

    void run(const void* items, int64_t n, uint8_t* out) const {
        if (how == condition::in) {
            with_whole_items(column, [&]<class T>(type_tag<T>) {
                auto* x = static_cast<const typename T::item*>(items);
                for (int64_t i = 0; i < n; ++i) out[i] = set.has(uint64_t(int64_t(x[i])));
            });
        } else if (!kernels[0]) {
            if (same_id) same_id(out, items, &id, n);
            else memset(out, negate, n);
        } else {
            kernels[0]->run(out, items, nullptr, n);
            if (!kernels[1]) return;
            uint8_t other[block_rows];
            kernels[1]->run(other, items, nullptr, n);
            for (int64_t i = 0; i < n; ++i) out[i] &= other[i];
        }
    }

    const tal_t* column = nullptr;

private:
    condition::kind how = condition::compare;
    std::optional<binary_kernel> kernels[2];
    ref bound[2];
    word_set set;
    int64_t id = 0;
    span_fn same_id = nullptr; // none: a symbol that no item of this width can be
    bool negate = false;
};

// What a zone index says about a condition of whole stretches of rows, before any of them is tested.
class zone_verdicts {
public:
    enum verdict : uint8_t { unknown, none, all };

    void open(const condition& c, const row_test& test) {
        zones known = tal_index_zones(c.column);
        value_range range;
        if (!known.count || !value_range::describes(c) || !range.open(c)) return;
        buffer<uint8_t> some(known.count), every(known.count), found(known.count);
        if (!some || !every || !found) return;
        range.judge(tal_raw_data(known.least), tal_raw_data(known.greatest), known.count, some.get(), every.get());
        uint8_t null_passes = 0;
        with_items(c.column, [&]<class T>(type_tag<T>) {
            auto null = T::null();
            test.run(&null, 1, &null_passes);
        });
        bool answered = false;
        for (int64_t z = 0; z < known.count; ++z) {
            int64_t rows = std::min(c.column->len - (z << known.log2), int64_t{1} << known.log2),
                    nulls = known.nulls[z];
            bool any = (nulls < rows && some[z]) || (nulls && null_passes);
            bool full = (nulls == rows || every[z]) && (!nulls || null_passes);
            found[z] = !any ? none : full ? all : unknown;
            answered |= found[z] != unknown;
        }
        tal_index_asked(index_route::filter_zone, answered);
        if (!answered) return;
        verdicts = std::move(found);
        log2 = known.log2;
    }

    verdict of(int64_t start, int64_t end) const {
        if (!verdicts || start >= end) return unknown;
        int64_t z = start >> log2, last = (end - 1) >> log2;
        uint8_t first = verdicts[z];
        while (z < last && verdicts[z + 1] == first) ++z;
        return z == last ? verdict(first) : unknown;
    }

    // Leaves out stretches at both ends in which no row passes.
    void narrow(int64_t* start, int64_t* end) const {
        if (!verdicts) return;
        while (*start < *end && verdicts[*start >> log2] == none)
            *start = std::min(*end, ((*start >> log2) + 1) << log2);
        while (*start < *end && verdicts[(*end - 1) >> log2] == none)
            *end = std::max(*start, ((*end - 1) >> log2) << log2);
    }

private:
    buffer<uint8_t> verdicts;
    int log2 = 0;
};

// With more than one row in so many a scan is as quick as following an index.
constexpr int64_t few_of = 16;

// Where items in ascending order meet the condition, when that can be told. Such an order begins with the nulls.
bool find_between(const condition& c, int64_t first_row, value_range* range) {
    const tal_t* x = c.column;
    if (x->len == 0 || !value_range::describes(c) || (c.how == condition::compare && c.op == tal_op::ne)) return false;
    // A NaN in a vector that is said to have none compares as no null does.
    bool strange = !tal_may_have_nulls(x) && (x->type == TAL_F32 || x->type == TAL_F64 || x->type == TAL_DATETIME) &&
                   column_view(x).is_null(first_row);
    return !strange && range->open(c);
}

} // namespace

bool condition_admits(const condition& c) {
    const tal_t *x = c.column, *v = c.value;
    if (!tal_is_vector(x) || x->type > TAL_TIME || x->type == TAL_GUID || !v) return false;
    switch (c.how) {
    case condition::in: return v->type == x->type && is_whole(x);
    case condition::within:
        if (!tal_is_vector(v) || v->len != 2 || v->type > TAL_TIME || v->type == TAL_GUID) return false;
        if (v->type == TAL_SYM || x->type == TAL_SYM) return false;
        return result_type(tal_op::ge, x->type, v->type) > 0;
    default:
        if (!tal_is_atom(v) || v->type < -TAL_TIME || v->type == -TAL_GUID) return false;
        if (x->type == TAL_SYM || v->type == -TAL_SYM)
            return x->type == -v->type && (c.op == tal_op::eq || c.op == tal_op::ne);
        return result_type(c.op, x->type, int8_t(-v->type)) > 0;
    }
}

namespace {

bool asks_for_values(const condition& c) {
    return (c.how == condition::in || (c.how == condition::compare && c.op == tal_op::eq)) &&
           c.column->type != TAL_F32 && c.column->type != TAL_F64 &&
           c.column->type != TAL_DATETIME && // they compare with a tolerance
           tal_index_admits(c.column, c.value);
}

// The rows that meet the condition, ascending, where an index knows them and they are no more than `limit`.
std::optional<ref> rows_by_index(const condition& c, int64_t limit) {
    const tal_t* x = c.column;
    if (!tal_vec_index(x)) return std::nullopt;
    if (tal_row_index(x) && asks_for_values(c)) {
        std::optional<ref> rows = tal_index_rows(x, c.value, limit);
        tal_index_asked(index_route::filter_hash, bool(rows));
        return rows;
    }
    if (tal_index_of_kind(x, index_kind::bloom) && asks_for_values(c) && c.how == condition::compare) {
        bool lacks = tal_index_lacks(x, c.value);
        tal_index_asked(index_route::filter_bloom, lacks);
        if (lacks) return tal_vec_new(TAL_I64, 0);
        return std::nullopt;
    }
    const tal_t* order = tal_index_order(x);
    value_range range;
    if (!order || !order->len || !find_between(c, tal_data<int64_t>(order)[0], &range)) return std::nullopt;
    const int64_t* row = tal_data<int64_t>(order);
    auto [start, end] = range.between(row, 0, x->len);
    // The rows have to be sorted, which takes longer than looking up those of a value.
    const bool few = end - start <= std::min(limit, std::max<int64_t>(x->len / 128, 64));
    tal_index_asked(index_route::filter_range, few);
    if (!few) return std::nullopt;
    ref rows = tal_vec_from_raw(TAL_I64, row + start, end - start);
    if (rows.failed()) return std::nullopt;
    std::sort(tal_data<int64_t>(rows), tal_data<int64_t>(rows) + rows->len);
    return rows;
}

// Keeps those of the rows that meet all conditions. Sorted columns and indexes answer first: they narrow the
// stretch of the table in which such rows can lie, or leave a few rows. What is left has to be tested.
class row_filter {
public:
    row_filter(const condition* conditions, int count, row_set* in_force)
        : rows(in_force), total(rows->table_rows()), end(total), before(rows->bitmap()) {
        for (int k = 0; k < count; ++k) left.push_back(&conditions[k]);
        int64_t first;
        if (rows->is_span(&first)) start = first, end = first + rows->count();
    }

    failure run() {
        if (rows->listed()) return test_list(rows->numbers());
        if (std::optional<ref> few = ask_indexes()) return test_list(std::move(*few));
        // A few rows of a long table are not worth a bit for each of its rows.
        if (!before && !left.empty() && end - start <= std::min(total / 64, 32 * tal_task_items))
            return test_list(row_set::span(start, end, total).numbers());
        if (failure problem = ask_zones()) return problem;
        if (before || !zones_pass_all()) return test_stretch();
        *rows = row_set::span(start, end, total);
        return {};
    }

private:
    // The rows of an index that knows the fewest.
    std::optional<ref> ask_indexes() {
        std::optional<ref> found;
        const condition* answered = nullptr;
        for (const condition* c : std::exchange(left, {})) {
            if (narrows(*c)) continue;
            left.push_back(c);
            if (before) continue; // the rows are bits already, and stay so
            std::optional<ref> some = rows_by_index(*c, found ? (*found)->len : total / few_of);
            if (some) found = std::move(some), answered = c;
        }
        if (!found) return found;
        std::erase(left, answered);
        std::span<int64_t> row = items<int64_t>(*found);
        auto from = std::lower_bound(row.begin(), row.end(), start), to = std::lower_bound(from, row.end(), end);
        return tal_vec_slice(*found, from - row.begin(), to - from);
    }

    // Whether the rows that meet the condition stand together: then the stretch ends where they do.
    bool narrows(const condition& c) {
        int64_t a, b;
        value_range range;
        if ((c.column->attrs & TAL_ATTR_SORTED) && find_between(c, 0, &range)) {
            tal_index_asked(index_route::filter_range, true);
            std::tie(start, end) = range.between(nullptr, start, end);
            return true;
        }
        if (!tal_row_index(c.column) || !asks_for_values(c) || c.how != condition::compare ||
            !tal_index_span(c.column, c.value, &a, &b))
            return false;
        tal_index_asked(index_route::filter_hash, true);
        start = std::max(start, a);
        end = std::max(start, std::min(end, b));
        return true;
    }

    failure open_tests() {
        tests = std::vector<row_test>(left.size());
        for (size_t k = 0; k < left.size(); ++k) {
            if (!tests[k].open(*left[k])) return TAL_ERR_OOM;
        }
        return {};
    }

    // Prepares the tests, and leaves out the ends of the stretch in which no row can pass one.
    failure ask_zones() {
        if (failure problem = open_tests()) return problem;
        known = std::vector<zone_verdicts>(left.size());
        for (size_t k = 0; k < left.size(); ++k) {
            if (!before && value_range::describes(*left[k])) tal_index_on_range(left[k]->column);
            known[k].open(*left[k], tests[k]);
            known[k].narrow(&start, &end);
        }
        return {};
    }
    bool zones_pass_all() const {
        return start == end ||
               std::ranges::all_of(known, [&](auto& zones) { return zones.of(start, end) == zone_verdicts::all; });
    }

    // Tests a few rows, in ascending order.
    failure test_list(ref list) {
        if (list.failed()) return list;
        if (failure problem = open_tests()) return problem;
        list = tal_cow(std::move(list));
        if (list.failed()) return list;
        int64_t *row = tal_data<int64_t>(list), n = 0;
        alignas(64) uint8_t meets[block_rows + 64];
        alignas(64) uint64_t scratch[block_rows];
        for (int64_t at = 0; at < list->len; at += block_rows) {
            int64_t m = std::min(block_rows, list->len - at);
            std::copy(row + at, row + at + m, row + n);
            for (const row_test& test : tests) {
                test.run(block_items(test.column, {0, m, row + n}, scratch), m, meets);
                int64_t kept = 0;
                for (int64_t i = 0; i < m; ++i) {
                    row[n + kept] = row[n + i];
                    kept += meets[i] != 0;
                }
                m = kept;
            }
            n += m;
        }
        list->len = n;
        *rows = row_set::ascending_list(std::move(list), total);
        return {};
    }

    // Tests every row of the stretch that is in force: a bit for each.
    failure test_stretch() {
        auto bits = buffer<uint64_t>::zeroed((total + 63) / 64 + 1);
        if (!bits) return TAL_ERR_OOM;
        int64_t origin = start / 64 * 64; // words belong to one task
        bool ran = parallel_range(end - origin, [&](uint32_t, int64_t task_start, int64_t task_end) {
            for (int64_t at = origin + task_start; at < origin + task_end; at += block_rows)
                test_block(at, std::min(block_rows, origin + task_end - at), &bits[at / 64]);
        });
        if (!ran) return TAL_ERR_CANCEL;
        *rows = row_set::bits(std::move(bits), total);
        return {};
    }

    void test_block(int64_t at, int64_t n, uint64_t* word) const {
        const int64_t words = (n + 63) / 64;
        if (before) memcpy(word, before + at / 64, words * 8);
        else memset(word, 0xff, words * 8);
        if (at < start) word[0] &= ~uint64_t{0} << (start - at);
        if (n % 64) word[words - 1] &= ~(~uint64_t{0} << (n % 64));
        for (size_t k = 0; k < tests.size(); ++k) {
            int64_t alive = 0;
            for (int64_t w = 0; w < words; ++w) alive += std::popcount(word[w]);
            if (!alive) return;
            auto verdict = known[k].of(std::max(at, start), at + n);
            if (verdict == zone_verdicts::all) continue;
            if (verdict == zone_verdicts::none) memset(word, 0, words * 8);
            else if (alive * 16 < n) test_marked(tests[k], at, words, word);
            else test_each(tests[k], at, n, word);
        }
    }

    static void test_each(const row_test& test, int64_t at, int64_t n, uint64_t* word) {
        alignas(64) uint8_t meets[block_rows + 64];
        const int64_t words = (n + 63) / 64;
        test.run(tal_data<char>(test.column) + at * tal_width(test.column), n, meets);
        memset(meets + n, 0, words * 64 - n); // every byte is packed, and must be 0 or 1
        for (int64_t w = 0; w < words; ++w) word[w] &= pack_flags(meets + 64 * w);
    }

    // The few rows that are left of a block.
    static void test_marked(const row_test& test, int64_t at, int64_t words, uint64_t* word) {
        alignas(64) uint8_t meets[block_rows + 64];
        alignas(64) uint64_t scratch[block_rows];
        int64_t picked[block_rows], m = 0;
        for (int64_t w = 0; w < words; ++w) {
            for (uint64_t b = word[w]; b; b &= b - 1) picked[m++] = at + w * 64 + std::countr_zero(b);
        }
        test.run(block_items(test.column, {0, m, picked}, scratch), m, meets);
        for (int64_t i = 0; i < m; ++i) {
            int64_t row = picked[i] - at;
            word[row / 64] &= ~(uint64_t{!meets[i]} << (row % 64));
        }
    }

    row_set* rows;
    int64_t total, start = 0, end;      // of the table, and the stretch in which rows can pass
    const uint64_t* before;             // a bit for each row in force, when they came so
    std::vector<const condition*> left; // to be tested
    std::vector<row_test> tests;        // one for each of them
    std::vector<zone_verdicts> known;
};

} // namespace

failure filter(const condition* conditions, int count, row_set* rows) {
    return row_filter(conditions, count, rows).run();
}

// The zone indexes: the least and the greatest item of each stretch of rows.
#include <algorithm>

#include "ops/index/kinds.h"
#include "runtime/pool.h"

namespace {

// Sums up a column by stretches of 2^log2 rows, keeping the least and greatest item and the number
// of nulls of each. Building covers every row, while appending covers only the new ones, resuming
// in the stretch where the old rows ended. An index is made on request, or after enough questions
// have been counted in the column's spare byte; the latter kind is marked as giving way. Range
// questions keep it only if the stretches differ enough from one another. Readers get pointers
// into the index itself.
struct zone_data {
    tal_t *least, *greatest, *nulls;
    int log2;
    bool gives_way = false;
};

constexpr int usual_log2 = 13; // as many rows as a task has: finer would not be read faster

// What a stretch holds so far. The loops go over several items at once, each lane on its own.
template <class T>
struct extremes {
    using item = typename T::item;
    // The start values are neutral: the first item that is no null replaces both. Floats start
    // from the infinities, so that an infinite item still compares correctly.
    static constexpr item most = T::is_float ? std::numeric_limits<item>::infinity() : std::numeric_limits<item>::max();
    static constexpr item fewest = T::is_float ? -most : std::numeric_limits<item>::min();

    item low = most, high = fewest;
    int64_t nulls = 0;

    void take(item x, item& lowest, item& highest) {
        bool null = T::is_null(x);
        nulls += null;
        lowest = !null && x < lowest ? x : lowest;
        highest = x > highest ? x : highest; // no null is above anything
    }

    // Lanes of 64 bytes together, so 8 longs at a time. With 35 longs, 32 go through the lanes and
    // 3 through the last loop; fewer than 32 take that loop alone. The lanes start from low and
    // high, so what was found before the call is kept.
    void add(const item* x, int64_t n) {
        constexpr int64_t lanes = 64 / sizeof(item);
        int64_t i = 0;
        if (n >= 4 * lanes) {
            item lows[lanes], highs[lanes];
            std::fill(lows, lows + lanes, low);
            std::fill(highs, highs + lanes, high);
            for (; i + lanes <= n; i += lanes) {
                for (int64_t k = 0; k < lanes; ++k) take(x[i + k], lows[k], highs[k]);
            }
            low = *std::min_element(lows, lows + lanes);
            high = *std::max_element(highs, highs + lanes);
        }
        for (; i < n; ++i) take(x[i], low, high);
    }
};

// Enters the rows from `known` on that lie in stretch z.
template <class T>
void cover(const zone_data& d, const tal_t* v, int64_t known, int64_t z) {
    auto& low = tal_data<typename T::item>(d.least)[z];
    auto& high = tal_data<typename T::item>(d.greatest)[z];
    int64_t& nulls = tal_data<int64_t>(d.nulls)[z];
    // With log2 = 13, known = 10000 and 10001 rows, stretch 1 starts at 8192, and only row 10000
    // is read; the 1808 rows before it are already in the stored values.
    int64_t start = z << d.log2, from = std::max(start, known), end = std::min(v->len, (z + 1) << d.log2);
    extremes<T> all;
    // If all the earlier rows were null, the stored least and greatest are nulls too and must not
    // be taken for extremes. Only their count carries over then.
    if (from > start && nulls < from - start) all = {low, high, nulls};
    else if (from > start) all.nulls = nulls;
    all.add(tal_data<typename T::item>(v) + from, end - from);
    bool none = all.nulls == end - start;
    low = none ? T::null() : all.low;
    high = none ? T::null() : all.high;
    nulls = all.nulls;
}

// Rounds up: 8193 rows at log2 = 13 make 2 stretches. The added entries hold nothing valid until
// cover_from has filled them, so the two calls belong together.
bool have_room(zone_data& d, int64_t rows) {
    int64_t count = (rows + (int64_t{1} << d.log2) - 1) >> d.log2;
    for (tal_t** part : {&d.least, &d.greatest, &d.nulls}) {
        if (!part_has_room(*part, count - (*part)->len)) return false;
        (*part)->len = count;
    }
    return true;
}

// False when it was interrupted.
bool cover_from(const zone_data& d, const tal_t* v, int64_t known) {
    // The first stretch may be half full already; it is covered again together with the new ones.
    // Each task writes only the entries of its own stretch, so no lock is needed.
    int64_t first = known >> d.log2, count = d.least->len - first;
    return with_items(v, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls == type_class::guid) return false;
        else if (count == 1) return cover<T>(d, v, known, first), true; // one more item, mostly
        else return parallel_each(count, [&](uint32_t, int64_t i) { cover<T>(d, v, known, first + i); });
    });
}

// Expects v to have its new length already; `known` is the number of rows that the index covered
// before.
bool extend(tal_t* index, const tal_t* v, int64_t known) {
    zone_data& d = index_data<zone_data>(index);
    return have_room(d, v->len) && cover_from(d, v, known);
}

ref build_zones(tal_t* v, index_kind kind, int log2) {
    ref index = new_index(kind, 3, v->len, zone_data{nullptr, nullptr, nullptr, log2});
    ref least = tal_vec_new(v->type, 0), greatest = tal_vec_new(v->type, 0), nulls = tal_vec_new(TAL_I64, 0);
    if (index.failed() || least.failed() || greatest.failed() || nulls.failed()) return tal_oom();
    zone_data& d = index_data<zone_data>(index);
    // Ownership passes to the index only after all four allocations have succeeded. Until then the
    // refs free whatever was made.
    d = {least.detach(), greatest.detach(), nulls.detach(), log2};
    if (!have_room(d, v->len)) return tal_oom();
    return cover_from(d, v, 0) ? std::move(index) : tal_error("cancel", nullptr);
}

// Whether a stretch holds, on average, less than a quarter of the range of all.
bool tells_apart(const zone_data& d) {
    return with_items(d.least, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls == type_class::guid) return false;
        else {
            double lowest = INFINITY, highest = -INFINITY, sum = 0;
            for (int64_t z = 0; z < d.least->len; ++z) {
                auto low = tal_data<typename T::item>(d.least)[z], high = tal_data<typename T::item>(d.greatest)[z];
                if (T::is_null(low)) continue;
                lowest = std::min(lowest, double(low));
                highest = std::max(highest, double(high));
                sum += double(high) - double(low);
            }
            // Multiplied out to avoid a division: for 64 stretches and a range of 1000, the widths
            // must sum to less than 16000, a mean below 250. A constant column compares 0 with 0
            // and one full of nulls 0 with minus infinity, so both give false.
            return sum < (highest - lowest) / 4 * double(d.least->len);
        }
    });
}

ref build_chunks(tal_t* v, int log2) {
    if (log2 == 0) log2 = 16;
    if (log2 < 8 || log2 > 22) return tal_error("domain", "chunk_zone: chunk_log2 out of range [8, 22]");
    if (v->len < int64_t{1} << log2) return tal_error("domain", "chunk_zone: column has fewer rows than one chunk");
    return build_zones(v, index_kind::chunk_zone, log2);
}

void describe(const tal_t* v, index_facts& facts) {
    zones all = index_zones(v);
    int64_t nulls = 0;
    for (int64_t z = 0; z < all.count; ++z) nulls += all.nulls[z];
    with_items(v, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls != type_class::guid) {
            extremes<T> whole;
            // The extremes of the stretches give those of the column without reading its rows. The
            // nulls counted here are stretches without items, hence the separate sum of rows
            // above.
            for (const tal_t* part : {all.least, all.greatest}) whole.add(tal_data<typename T::item>(part), all.count);
            if (nulls == v->len) whole.low = whole.high = 0;
            auto number = [](auto x) { return T::is_float ? tal_f64(double(x)) : tal_i64(int64_t(x)); };
            facts.emplace_back("min", number(whole.low));
            facts.emplace_back("max", number(whole.high));
        }
    });
    facts.emplace_back("n_nulls", tal_i64(nulls));
}

void describe_chunks(const tal_t* v, index_facts& facts) {
    zones all = index_zones(v);
    facts.emplace_back("n_chunks", tal_i64(all.count));
    facts.emplace_back("chunk_log2", tal_i64(all.log2));
}

} // namespace

const index_kind_row zone_kind{
    "zone", [](tal_t* v) { return build_zones(v, index_kind::zone, usual_log2); }, extend, nullptr, nullptr, describe,
};
const index_kind_row chunk_zone_kind{
    "chunk_zone", [](tal_t* v) { return build_chunks(v, 0); }, extend, nullptr, nullptr, describe_chunks,
};

// Refusal is checked first, before the whole column is read for nothing.
ref index_attach_chunk_zone(ref&& v, int log2) {
    if (failure problem = index_refusal(v, index_kind::chunk_zone)) return problem;
    return index_attach_built(std::move(v), build_chunks(v, log2));
}

static constexpr uint8_t questions = 8, no_range = 128; // counted in the spare byte; and where ranges get no help

// At least 64 stretches of 8192 rows, which is 524288 rows.
static bool can_have_zones(const tal_t* v) {
    constexpr int64_t worth_it = 64 << usual_log2;
    constexpr uint8_t fixed = TAL_ATTR_SLICE | TAL_ATTR_INDEX | TAL_ATTR_NOREF | TAL_ATTR_SORTED;
    return v->len >= worth_it && !(v->attrs & fixed) && tal_mmod(v) == TAL_MMOD_HEAP && !tal_parallel_flag;
}

static void keep_zones(tal_t* v, ref index) {
    index_data<zone_data>(index).gives_way = true;
    v->spare = 0;
    put_index(v, std::move(index));
}

void index_on_range(tal_t* v) {
    // The eighth question builds. An interrupted build starts the count again from 0, whereas
    // no_range ends the attempts from here.
    if (!can_have_zones(v) || v->spare >= no_range || ++v->spare < questions) return;
    v->spare = 0;
    ref index = build_zones(v, index_kind::zone, usual_log2);
    if (index.failed()) return;
    if (tells_apart(index_data<zone_data>(index))) keep_zones(v, std::move(index));
    else v->spare = no_range;
}

void index_on_first(tal_t* v) {
    if (!can_have_zones(v) || index_refusal(v, index_kind::zone)) return;
    // Starting from 0, the first call leaves 8 and the second builds. Here the zones are kept even
    // if they do not tell ranges apart.
    if (v->spare < questions) return void(v->spare += questions);
    if (ref index = build_zones(v, index_kind::zone, usual_log2); !index.failed()) keep_zones(v, std::move(index));
}

// Counts in the low seven bits and leaves no_range as it was: from 130 with times = 4, the calls
// leave 131 and then 128, and the second returns true. `times` must stay below 128, or the count
// would run into that bit. Zones that tell values apart stop the counting.
bool index_asked_for_value(tal_t* v, uint8_t times) {
    const tal_t* zone = index_of_kind(v, index_kind::zone);
    if (zone && tells_apart(index_data<zone_data>(zone))) return false;
    if ((++v->spare & ~no_range) < times) return false;
    v->spare &= no_range;
    return true;
}

bool index_gives_way(const tal_t* v) {
    for (const index_kind counting : {index_kind::narrow, index_kind::buckets}) // as long as there is nothing else
        if (const tal_t* index = index_of_kind(v, counting)) return !index_data<tal_t*>(index);
    // Only zones attached by keep_zones give way; those that were asked for stay.
    const tal_t* index = index_of_kind(v, index_kind::zone);
    return index && index_data<zone_data>(index).gives_way;
}

// The result borrows from the index and holds only as long as that does. It is empty for a column
// without zones of either kind.
zones index_zones(const tal_t* v) {
    const tal_t* index = tal_vec_index(v);
    if (!index || (kind_of_index(index) != index_kind::zone && kind_of_index(index) != index_kind::chunk_zone))
        return {};
    const zone_data& d = index_data<zone_data>(index);
    return {d.least, d.greatest, tal_data<int64_t>(d.nulls), d.least->len, d.log2};
}

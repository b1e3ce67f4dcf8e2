// The hash index, which the attributes stand on: where each value of a vector occurs. An open table leads from a
// value to its first row; for values that come again all over the vector, to a group, whose rows lie in chunks that
// double in size. Appending extends both.
#include <algorithm>
#include <atomic>
#include <numeric>

#include "mem/pages.h"
#include "ops/index/kinds.h"
#include "ops/index/slot_table.h"
#include "ops/keys/row_groups.h"
#include "ops/rows/buffer.h"
#include "ops/rows/fill.h"
#include "runtime/each_step.h"
#include "runtime/pool.h"

namespace {

// A place in the hash table is the first row of a value; grouped: the number of its group.
struct hash_data {
    // A filled slot holds hash bits in its upper half and the place plus one in its lower half, so
    // 0 can mean an empty slot and row 0 can still be entered.
    tal_t* slots;  // of a slot_table; null while `runs` answer
    tal_t* groups; // grouped only: a `group` for each distinct value, as bytes
    tal_t* pool;   // grouped only: the rows of values that occur more than once, as ints
    tal_t* runs;   // parted only: what a file says of them
    // The number of distinct values. In a grouped index it is also the number the next new group
    // gets, so it has to stay in step with the length of `groups`.
    int64_t values;
    index_mark mark;
    bool distinct = false; // and stays so
    uint8_t asked = 0;     // the runs
};

// The rows of a value fill one chunk of the pool after another, each with room for as many as came before:
//
//   | chunk before, 0 for none | rows used in it | room of this one | rows ... |
struct group {
    uint32_t first, count;
    uint32_t chunk, used; // the last chunk; none while there is one row
};
constexpr int64_t chunk_header = 3;
constexpr int64_t most_rows = slot_table::most_places;
constexpr int64_t block = 256; // rows whose slots are fetched before they are looked at

// Not const although the index is: a mere question may count itself in `asked` or replace the runs
// by a table.
hash_data& data_of(const tal_t* index) { return index_data<hash_data>(index); }

// The items of v, which begin right behind its header. It casts const away, so whoever writes
// through it must first have seen to it that the part is not shared.
template <class Item>
Item* of(const tal_t* v) {
    return reinterpret_cast<Item*>(const_cast<tal_t*>(v) + 1);
}

uint64_t word_at(const tal_t* v, int64_t row) {
    return with_words(v, [&]<class T>(type_tag<T>) { return word_of<T>(tal_data<typename T::item>(v)[row]); });
}

// Enters distinct values: place k is that of words[k]. False when it was to stop.
bool fill_distinct(const slot_table& table, const uint64_t* words, int64_t n) {
    uint64_t hash[block];
    const auto enter = [&](int64_t b) {
        const int64_t at = b * block;
        int64_t m = std::min(block, n - at);
        // The first pass only computes hashes and asks for their slots ahead of time; the second
        // looks at them. With 600 values there are three blocks, the last of 88.
        for (int64_t i = 0; i < m; ++i) table.prefetch(hash[i] = hash_u64(words[at + i]));
        // The test says no to every place, so find goes on to an empty slot. That suits only words
        // that differ: one that came twice would get two slots.
        for (int64_t i = 0; i < m; ++i)
            table.find(hash[i], [](uint32_t) { return false; }) = slot_table::filled(hash[i], at + i);
    };
    return each_step((n + block - 1) / block, enter, 256);
}

// ---- building ----------------------------------------------------------------------------------

// Enters rows start ... end - 1 of a vector that is unique, or of each run in it the first one. False when a value
// comes again, unless the index is only for searching: then the first row stays. `Shared`: other threads enter theirs.
template <class T, bool Shared>
bool enter_rows(const tal_t* v, const slot_table& table, index_mark mark, int64_t start, int64_t end,
                int64_t* entered) {
    const auto* x = tal_data<typename T::item>(v);
    // Equal neighbours are skipped except in a unique vector, where they have to reach the table
    // to be noticed as a repetition.
    const bool runs = mark != index_mark::unique;
    auto put = [](uint64_t& slot, uint64_t& seen, uint64_t mine) { // false when another thread was faster
        // The exchange may fail without cause, which is why both callers loop. On failure it puts
        // what the slot holds now into `seen`. Relaxed order is enough, since a slot only names a
        // row whose item was there before the threads began.
        if constexpr (Shared)
            return __atomic_compare_exchange_n(&slot, &seen, mine, true, __ATOMIC_RELAXED, __ATOMIC_RELAXED);
        slot = mine;
        return true;
    };
    uint64_t hash[block], word[block];
    int64_t row[block];
    for (int64_t at = start; at < end; at += block) {
        int64_t m = 0;
        for (int64_t i = at; i < std::min(at + block, end); ++i) {
            uint64_t w = word_of<T>(x[i]);
            // The row before is looked at even at the start of a part, so a run cut by two parts
            // is entered once, by the part that holds its beginning.
            if (runs && i > 0 && w == word_of<T>(x[i - 1])) continue;
            word[m] = w;
            table.prefetch(hash[m] = hash_u64(w));
            row[m++] = i;
        }
        for (int64_t k = 0; k < m; ++k) {
            uint64_t mine = slot_table::filled(hash[k], row[k]);
            for (uint64_t place = table.home(hash[k]);; place = (place + 1) & table.mask) {
                uint64_t& slot = table.slots[place];
                uint64_t seen = Shared ? __atomic_load_n(&slot, __ATOMIC_RELAXED) : slot;
                bool fresh = false;
                while (seen == 0 && !(fresh = put(slot, seen, mine))) {
                }
                if (fresh) {
                    ++*entered;
                    break;
                }
                // Differing hash bits settle it without a look at the vector. Equal ones do not
                // prove equal values, so the items decide.
                if (seen >> 32 != mine >> 32 || word_of<T>(x[uint32_t(seen) - 1]) != word[k]) continue;
                // A repetition: in a unique vector any, in a parted one a run whose value had a
                // run before, as the second 5 in 5 7 5.
                if (mark != index_mark::search) return false;
                // Both entries have the same upper half, so the smaller one has the smaller row.
                // Whatever order the threads come in, the first row of the value stays: an entry
                // for row 40 gives way to one for row 12.
                while (mine < seen && !put(slot, seen, mine)) {
                }
                break;
            }
        }
    }
    return true;
}

template <class T>
failure enter_all(const tal_t* v, const slot_table& table, hash_data& d) {
    std::atomic<int64_t> values = 0;
    std::atomic<bool> holds = true;
    auto part = [&]<bool Shared>(int64_t start, int64_t end) {
        int64_t entered = 0;
        if (holds && !enter_rows<T, Shared>(v, table, d.mark, start, end, &entered)) holds = false;
        values += entered;
    };
    const bool alone = v->len <= 2 * tal_task_items || tal_pool_threads() == 1;
    const bool done = parallel_range(
        v->len,
        [&](uint32_t, int64_t start, int64_t end) {
            if (alone) part.template operator()<false>(start, end);
            else part.template operator()<true>(start, end);
        },
        alone ? 2 * tal_task_items : tal_task_items);
    d.values = values;
    if (!done) return TAL_ERR_CANCEL;
    return holds ? TAL_OK : TAL_ERR_DOMAIN;
}

// Runs, not distinct values: 5 5 7 5 has three. An empty vector has none.
int64_t count_runs(const tal_t* v) {
    return with_words(v, [&]<class T>(type_tag<T>) {
        int64_t runs = v->len > 0;
        const auto* x = tal_data<typename T::item>(v);
        for (int64_t i = 1; i < v->len; ++i) runs += word_of<T>(x[i]) != word_of<T>(x[i - 1]);
        return runs;
    });
}

failure build_single(const tal_t* v, hash_data& d) {
    ref slots = new_slots(d.mark == index_mark::parted ? count_runs(v) : v->len);
    if (slots.failed()) return slots;
    d.slots = slots.detach();
    return with_words(v, [&]<class T>(type_tag<T>) { return enter_all<T>(v, slot_table(d.slots), d); });
}

// Lets group_rows number the values, enters each with its number into the table, then lays out the
// pool in two passes over the rows: one counts, the other fills. `d` gets the parts only when all
// are complete.
failure build_grouped(tal_t* v, hash_data& d) {
    key_rows keys;
    row_groups found;
    const int8_t type = v->type;
    if (type == TAL_ENUM) v->type = TAL_I64; // grouped by position, whatever symbols stand there
    tal_err_t status = keys.open(&v, 1);
    if (!status) status = group_rows(keys, &found);
    // The type is put back before the status is looked at, so an error does not leave an enum
    // vector marked as I64.
    v->type = type;
    if (status) return failure(status);
    int64_t n = v->len, count = found.count;
    ref slots = new_slots(count), groups = zeroed_bytes(count * int64_t(sizeof(group)));
    buffer<uint64_t> words(count);
    if (slots.failed() || groups.failed() || !words) return tal_oom();
    with_words(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        for (int64_t g = 0; g < count; ++g) words[g] = word_of<T>(x[found.first[g]]);
    });
    if (!fill_distinct(slot_table(slots), words.get(), count)) return TAL_ERR_CANCEL;

    group* all = of<group>(groups);
    const uint32_t* number = found.numbers();
    if (!each_step(n, [&](int64_t i) { ++all[number[i]].count; })) return TAL_ERR_CANCEL;
    int64_t end = 1; // place 0 stands for no chunk
    // A value with one row takes no place in the pool. Counts of 3, 1 and 2 give chunks at 1 and 7
    // and a pool of 12 ints.
    for (int64_t g = 0; g < count; ++g) {
        all[g].first = uint32_t(found.first[g]);
        if (all[g].count < 2) continue;
        all[g].chunk = uint32_t(end);
        end += chunk_header + all[g].count;
        if (end > most_rows) return tal_error("limit", nullptr);
    }
    ref pool = tal_vec_of_len(TAL_I32, end);
    if (pool.failed()) return pool;
    uint32_t* rows = of<uint32_t>(pool);
    for (int64_t g = 0; g < count; ++g) {
        if (!all[g].chunk) continue;
        uint32_t* chunk = rows + all[g].chunk;
        chunk[0] = chunk[1] = 0;
        chunk[2] = all[g].count;
    }
    // Rows go in ascending, and rows_of_value::copy hands them out in that order.
    const bool entered = each_step(n, [&](int64_t i) {
        group& g = all[number[i]];
        if (g.chunk) rows[g.chunk + chunk_header + g.used++] = uint32_t(i);
    });
    if (!entered) return TAL_ERR_CANCEL;
    d.values = count;
    d.slots = slots.detach();
    d.groups = groups.detach();
    d.pool = pool.detach();
    return {};
}

// ---- extending ---------------------------------------------------------------------------------

bool add_to_group(hash_data& d, group& g, uint32_t row) {
    // Takes a new chunk when there is none or the last is full. A value known by row 5 alone gets
    // room for 4, with 5 as the first of them; when 4 rows are there, the next chunk has room for
    // 4, and the one after it for 8.
    if (!g.chunk || g.used == of<uint32_t>(d.pool)[g.chunk + 2]) {
        uint32_t room = std::max<uint32_t>(g.count, 4);
        int64_t at = d.pool->len;
        if (at + chunk_header + room > most_rows || !part_has_room(d.pool, chunk_header + room)) return false;
        d.pool->len = at + chunk_header + room;
        uint32_t* chunk = of<uint32_t>(d.pool) + at;
        chunk[0] = g.chunk;
        // What is used of the older chunk moves into the header of the new one, as the group
        // itself keeps that number for the last chunk only.
        chunk[1] = g.used;
        chunk[2] = room;
        if (!g.chunk) chunk[chunk_header] = g.first;
        g.used = g.chunk ? 0 : 1;
        g.chunk = uint32_t(at);
    }
    of<uint32_t>(d.pool)[g.chunk + chunk_header + g.used++] = row;
    ++g.count;
    return true;
}

template <class T>
bool enter_new(hash_data& d, const tal_t* v, int64_t known) {
    const auto* x = tal_data<typename T::item>(v);
    bool grouped = d.mark == index_mark::grouped;
    for (int64_t row = known; row < v->len; ++row) {
        if (!slots_have_room(owner(d.slots), d.values)) return false;
        const uint64_t word = word_of<T>(x[row]), hash = hash_u64(word);
        group* groups = grouped ? of<group>(d.groups) : nullptr;
        uint64_t& slot = slot_table(d.slots).find(
            hash, [&](uint32_t place) { return word_of<T>(x[groups ? groups[place].first : place]) == word; });
        if (slot) {
            if (d.mark == index_mark::search) continue;
            if (d.distinct && !T::is_null(x[row])) return false;
            // Without groups this is a unique vector, and a repetition ends it. The test has to
            // come before `groups` is used, which is null then.
            if (!grouped || !add_to_group(d, groups[uint32_t(slot) - 1], uint32_t(row))) return false;
            continue;
        }
        if (grouped) {
            if (!part_has_room(d.groups, sizeof(group))) return false;
            // Its number is the count of values before it, the same that goes into the slot below.
            of<group>(d.groups)[d.values] = {uint32_t(row), 1, 0, 0};
            d.groups->len += sizeof(group);
        }
        slot = slot_table::filled(hash, grouped ? d.values : row);
        ++d.values;
    }
    return true;
}

// ---- consulting --------------------------------------------------------------------------------

// The rows of a value whose first row, or group, is known.
struct rows_of_value {
    int64_t first, count;
    const group* chunks = nullptr; // null where the rows stand together

    // Fills `out` from the back, as the chunks lead from the last to the first, and so yields
    // ascending rows. Six rows in chunks of 4 and 2: the 2 go to out + 4, then the 4 to out. A
    // group of one row has no chunk and takes the first branch.
    void copy(const hash_data& d, int64_t* out) const {
        if (!chunks || !chunks->chunk) return std::iota(out, out + count, first);
        const uint32_t* pool = of<uint32_t>(d.pool);
        int64_t end = count;
        // `used` must be read before `chunk` moves on: the header of the newer chunk says how much
        // of the older is used.
        for (uint32_t chunk = chunks->chunk, used = chunks->used; chunk; used = pool[chunk + 1], chunk = pool[chunk]) {
            end -= used;
            std::copy(pool + chunk + chunk_header, pool + chunk + chunk_header + used, out + end);
        }
    }
};

// `place` is what the slot leads to: a group's number where grouped, else a row, which for a run
// must be its first.
rows_of_value rows_at(const tal_t* v, const hash_data& d, uint32_t place) {
    if (d.mark == index_mark::unique) return {place, 1};
    if (d.mark == index_mark::grouped) {
        const group& g = of<group>(d.groups)[place];
        return {g.first, g.count, &g};
    }
    // The run's end: strides that double, then halves.
    return with_words(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        uint64_t word = word_of<T>(x[place]);
        // `low` stays within the run. For rows 10 to 15 it goes to 11 and 13, row 17 fails, and
        // the halving between 13 and 17 ends with `high` at 16: six rows.
        int64_t low = place, stride = 1;
        while (low + stride < v->len && word_of<T>(x[low + stride]) == word) low += stride, stride *= 2;
        int64_t high = std::min(low + stride, v->len); // the first row known to be beyond
        while (high - low > 1) {
            int64_t middle = low + (high - low) / 2;
            (word_of<T>(x[middle]) == word ? low : high) = middle;
        }
        return rows_of_value{place, high - place};
    });
}

// The table of a parted vector whose runs are noted: made of these, or of its items where they turn out to be damaged.
bool fill_slots(const tal_t* v, hash_data& d) {
    // `slots` is set only at the end, so after a failure the runs still stand and a later question
    // can try again.
    if (d.slots) return true;
    const auto runs = noted_runs{d.runs}.all(v->len);
    ref slots = new_slots(runs ? std::ssize(*runs) : count_runs(v));
    if (slots.failed()) return false;
    const slot_table table(slots);
    if (runs) {
        for (const value_run& run : *runs) {
            const uint64_t hash = hash_u64(uint64_t(run.word));
            table.find(hash, [](uint32_t) { return false; }) = slot_table::filled(hash, run.first);
        }
        d.values = std::ssize(*runs);
    } else if (with_words(v, [&]<class T>(type_tag<T>) { return enter_all<T>(v, table, d); })) {
        return false;
    }
    d.slots = slots.detach();
    owner(d.runs) = ref();
    return true;
}

// Where a value is, -1 when it does not occur.
int64_t place_of(const tal_t* v, const hash_data& d, uint64_t word) {
    const group* groups = d.mark == index_mark::grouped ? of<group>(d.groups) : nullptr;
    uint64_t slot = slot_table(d.slots).find(
        hash_u64(word), [&](uint32_t place) { return word_at(v, groups ? groups[place].first : place) == word; });
    // An empty slot is 0, which becomes -1 here without a test.
    return int64_t(uint32_t(slot)) - 1;
}

int64_t first_with(const tal_t* v, uint64_t word) { // without any table
    for (int64_t i = 0; i < v->len; ++i)
        if (word_at(v, i) == word) return i;
    return -1;
}

// Asks the noted runs for up to 64 questions, then the table, and if that cannot be made the
// vector itself, item by item. A value that does not occur gives a count of 0.
rows_of_value rows_with(const tal_t* v, hash_data& d, uint64_t word) {
    constexpr uint8_t few = 64; // questions, for which it is not worth while to read all runs
    value_run run;
    if (!d.slots && d.asked < few && ++d.asked && noted_runs{d.runs}.find(int64_t(word), v->len, &run))
        return {run.first, run.end - run.first};
    const int64_t place = fill_slots(v, d) ? place_of(v, d, word) : first_with(v, word);
    return place < 0 ? rows_of_value{0, 0} : rows_at(v, d, uint32_t(place));
}

} // namespace

ref index_build(tal_t* v, index_mark mark) {
    if (v->type <= 0 || v->type > TAL_ENUM || v->type == TAL_GUID || !tal_type_sizes[v->type])
        return tal_error("type", nullptr);
    if (v->len > most_rows) return tal_error("limit", nullptr);
    if (mark == index_mark::parted && tal_may_have_nulls(v)) {
        for (int64_t i = 0; i < v->len; ++i) {
            if (tal_vec_is_null(v, i)) return tal_error("domain", nullptr);
        }
    }
    ref index = new_index(index_kind::hash, 4, v->len, hash_data{nullptr, nullptr, nullptr, nullptr, 0, mark});
    if (index.failed()) return index;
    hash_data& d = data_of(index);
    if (failure problem = mark == index_mark::grouped ? build_grouped(v, d) : build_single(v, d)) return problem;
    return index;
}

ref index_of_runs(const tal_t* v, ref runs) {
    const int64_t count = noted_runs{runs}.head().count;
    ref index = new_index(index_kind::hash, 4, v->len,
                          hash_data{nullptr, nullptr, nullptr, nullptr, count, index_mark::parted});
    if (!index.failed()) data_of(index).runs = runs.detach();
    return index;
}

void index_on_search(tal_t* v, int64_t values) {
    constexpr int64_t worth_it = 1000;
    constexpr uint8_t searches = 16, fixed = TAL_ATTR_SLICE | TAL_ATTR_NOREF | TAL_ATTR_SORTED;
    // The count comes last, so only searches that pass the other tests are counted; the 16th goes
    // on to the build. A vector of 1600 items counts searches for up to 100 values.
    if (!tal_is_vector(v) || v->len < worth_it || values > v->len / searches || (v->attrs & fixed) ||
        (tal_has_index(v) && !index_gives_way(v)) || tal_mmod(v) != TAL_MMOD_HEAP || tal_parallel_flag ||
        ++v->spare < searches) {
        return;
    }
    v->spare = 0;
    if (!tal_vm_has_room_for_search(v->len)) return;
    ref index = index_build(v, index_mark::search);
    if (index.failed()) return;
    // The old index goes only when the new one is there; a failure before this leaves the vector
    // with the index it had.
    tal_vec_detach_index(v);
    put_index(v, std::move(index));
}

index_mark mark_of_index(const tal_t* index) { return data_of(index).mark; }
int64_t index_values(const tal_t* index) { return data_of(index).values; }
bool index_is_distinct(const tal_t* index) {
    return data_of(index).distinct || data_of(index).mark == index_mark::unique;
}
bool index_keep_distinct(tal_t* v) {
    int64_t nulls = 0;
    for (int64_t i = 0; tal_may_have_nulls(v) && i < v->len; ++i) nulls += tal_vec_is_null(v, i);
    hash_data& d = data_of(v->index);
    // The nulls share one entry, so they are taken off as one value and as so many items. For 1,
    // null, 2, null that is 3 - 1 against 4 - 2: distinct.
    return d.distinct = d.values - (nulls > 0) == v->len - nulls;
}

// The three widths of whole numbers may be mixed, and an enum counts as I64. `values` may be an
// atom, hence its type without the sign.
bool index_admits(const tal_t* v, const tal_t* values) {
    int a = v->type == TAL_ENUM ? int(TAL_I64) : v->type, b = std::abs(values->type);
    auto whole = [](int type) { return type == TAL_I16 || type == TAL_I32 || type == TAL_I64; };
    return a == b || (whole(a) && whole(b));
}

bool index_span(const tal_t* v, const tal_t* atom, int64_t* start, int64_t* end) {
    hash_data& d = data_of(v->index);
    // Rows of a group need not stand together, so no span can describe them.
    if (d.mark == index_mark::grouped) return false;
    // A miss gives an empty span and still true: the answer is known.
    const rows_of_value rows = rows_with(v, d, atom_word(atom));
    *start = rows.first;
    *end = rows.first + rows.count;
    return true;
}

int64_t index_find(const tal_t* v, const tal_t* atom) {
    hash_data& d = data_of(v->index);
    if (!d.slots) {
        const rows_of_value rows = rows_with(v, d, atom_word(atom));
        return rows.count ? rows.first : -1;
    }
    int64_t place = place_of(v, d, atom_word(atom));
    return place < 0 || d.mark != index_mark::grouped ? place : of<group>(d.groups)[place].first;
}

bool index_find_all(const tal_t* v, const tal_t* values, int64_t* rows) {
    hash_data& d = data_of(v->index);
    // The table is made here, before the threads start, so that they only read it.
    if (!fill_slots(v, d)) return false;
    const group* groups = d.mark == index_mark::grouped ? of<group>(d.groups) : nullptr;
    const slot_table table(d.slots);
    return with_words(v, [&]<class T>(type_tag<T>) {
        const auto* x = tal_data<typename T::item>(v);
        return with_words(values, [&]<class V>(type_tag<V>) {
            if constexpr (T::code != V::code) {
                return false; // the caller saw to that
            } else {
                const auto* wanted = tal_data<typename V::item>(values);
                return parallel_range(values->len, [&](uint32_t, int64_t start, int64_t end) {
                    uint64_t word[block], hash[block];
                    for (int64_t at = start; at < end; at += block) {
                        int64_t m = std::min(block, end - at);
                        for (int64_t i = 0; i < m; ++i)
                            table.prefetch(hash[i] = hash_u64(word[i] = word_of<V>(wanted[at + i])));
                        for (int64_t i = 0; i < m; ++i) {
                            auto first = [&](uint32_t place) { return groups ? groups[place].first : place; };
                            uint64_t slot = table.find(
                                hash[i], [&](uint32_t place) { return word_of<T>(x[first(place)]) == word[i]; });
                            rows[at + i] = slot ? int64_t(first(uint32_t(slot) - 1)) : -1;
                        }
                    }
                });
            }
        });
    });
}

std::optional<ref> index_rows(const tal_t* v, const tal_t* values, int64_t limit) {
    hash_data& d = data_of(v->index);
    std::vector<rows_of_value> found;
    auto look_up = [&](uint64_t word) {
        const rows_of_value rows = rows_with(v, d, word);
        if (rows.count) found.push_back(rows);
    };
    if (tal_is_atom(values)) look_up(atom_word(values));
    else
        for (int64_t i = 0; i < values->len; ++i) look_up(word_at(values, i));
    // A value asked for twice has the same first row twice, and two values cannot share one, so
    // the first row is enough to drop duplicates.
    std::ranges::sort(found, {}, &rows_of_value::first);
    const auto is_same = [](const rows_of_value& x, const rows_of_value& y) { return x.first == y.first; };
    found.erase(std::unique(found.begin(), found.end(), is_same), found.end());

    int64_t total = 0;
    for (const rows_of_value& some : found) {
        total += some.count;
        if (total > limit) return std::nullopt;
    }
    ref out = tal_vec_of_len(TAL_I64, total);
    if (out.failed()) return std::nullopt;
    int64_t* rows = tal_data<int64_t>(out);
    for (const rows_of_value& some : found) {
        some.copy(d, rows);
        rows += some.count;
    }
    // The rows of each value ascend, but those of two values may interleave: 0 5 and 2 3 become 0
    // 2 3 5. `rows` stands at the end by now.
    if (found.size() > 1) std::sort(tal_data<int64_t>(out), rows);
    return out;
}

namespace {

bool extend(tal_t* index, const tal_t* v, int64_t known) {
    hash_data& d = data_of(index);
    // A parted index is turned away first, as its `slots` may be null, and the steps below need a
    // table.
    if (d.mark == index_mark::parted || v->len > most_rows) return false;
    // The hash table is written in any case.
    if (tal_is_shared(d.slots)) {
        ref slots = tal_cow(std::move(owner(d.slots)));
        if (slots.failed()) return false;
        owner(d.slots) = std::move(slots);
    }
    // Room for 0 more is asked because a value that comes again changes its group and its chunk in
    // place even when neither part grows.
    if (d.groups && !part_has_room(d.groups, 0)) return false;
    if (d.pool && !part_has_room(d.pool, 0)) return false;
    return with_words(v, [&]<class T>(type_tag<T>) { return enter_new<T>(d, v, known); });
}

std::optional<ref> first_rows(const tal_t* v) {
    const hash_data& d = data_of(v->index);
    if (d.mark == index_mark::search) return std::nullopt;
    ref out = tal_vec_of_len(TAL_I64, d.values);
    if (out.failed()) return out;
    int64_t* rows = tal_data<int64_t>(out);
    if (d.mark == index_mark::unique) {
        std::iota(rows, rows + d.values, 0);
    } else if (d.mark == index_mark::grouped) {
        for (int64_t g = 0; g < d.values; ++g) rows[g] = of<group>(d.groups)[g].first;
    } else {
        // Jumps from run to run: 7 7 7 2 2 9 gives 0, 3 and 5. Both bounds are tested because
        // `values` may come from noted runs rather than from the items.
        int64_t row = 0;
        out->len = 0;
        for (; out->len < d.values && row < v->len; ++out->len) {
            rows[out->len] = row;
            row += rows_at(v, d, uint32_t(row)).count;
        }
    }
    return out;
}

std::optional<ref> rows_by_group(const tal_t* v) {
    const hash_data& d = data_of(v->index);
    if (d.mark == index_mark::search) return std::nullopt;
    ref list = tal_vec_of_len(TAL_LIST, d.values);
    if (list.failed()) return list;
    // The length grows with the items put in, so a list given up halfway does not reach an unset
    // one.
    list->len = 0;
    int64_t row = 0;
    for (int64_t k = 0; k < d.values && row < v->len; ++k) {
        rows_of_value some = rows_at(v, d, uint32_t(d.mark == index_mark::grouped ? k : row));
        row += some.count;
        ref rows = tal_vec_of_len(TAL_I64, some.count);
        if (rows.failed()) return rows;
        some.copy(d, tal_data<int64_t>(rows));
        tal_items(list)[list->len++] = rows.detach();
    }
    return list;
}

void describe(const tal_t* v, index_facts& facts) {
    const tal_t* slots = data_of(v->index).slots;
    // A slot takes 8 bytes. While the runs answer there is no table and the capacity is 0.
    facts.emplace_back("capacity", tal_i64(slots ? slots->len / 8 : 0));
    facts.emplace_back("n_keys", tal_i64(index_values(v->index)));
}

} // namespace

const index_kind_row hash_kind{
    "hash", [](tal_t* v) { return index_build(v, index_mark::grouped); }, extend, first_rows, rows_by_group, describe,
};

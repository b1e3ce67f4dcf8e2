// The shortest way that answers: an attribute or index of the column, a plain scan for one value, the order of keys that
// ascend, else a hash table of the rows. With fewer probes than rows the table holds the probes, and the rows run past it.
#include "ops/index/find.h"

#include <algorithm>
#include <atomic>

#include "mem/extremes.h"
#include "ops/expression/member_set.h"
#include "ops/index/index.h"
#include "ops/index/keyed_rows.h"
#include "ops/keys/find_ordered.h"
#include "ops/keys/row_groups.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "ops/rows/row_set.h"
#include "runtime/pool.h"
#include "vec/dict.h"
#include "vec/str.h"

namespace {

// An atom as a column of one item; a list's slot keeps the value as it is.
ref one_item(tal_t* x) {
    // Types at or past the enum have no item type to dispatch on here: a string goes into a string
    // vector, and the others into a list.
    if (tal_is_atom(x) && x->type > -TAL_ENUM) {
        return with_type(x->type, [&]<class T>(type_tag<T>) {
            auto item = atom_item<T>(x);
            return tal_vec_from_raw(T::code, &item, 1);
        });
    }
    if (x->type == -TAL_STR) return tal_str_vec_append(tal_vec_new(TAL_STR, 1), string_of(x));
    ref list = tal_list_new(1);
    if (list.failed()) return list;
    return tal_list_append(std::move(list), x);
}

// The first row whose word is `wanted`: a plain loop, in blocks so that it stops soon after the hit.
tal_err_t scan(const key_rows& keys, const key_rows& probe, int64_t probe_row, int64_t* row) {
    // The probe is reduced to one word once. Each row is then compared by word first, and in full
    // only where the words agree.
    uint64_t wanted;
    probe.words(probe_row, 1, &wanted);
    int64_t n = keys.len();
    // Shared by all tasks and starting at n, which means no hit. A task stops at the next block
    // once a hit lies before it, but goes on while it could still find an earlier one.
    std::atomic<int64_t> found = n;
    auto part = [&](uint32_t, int64_t start, int64_t end) {
        constexpr int64_t block = 1024;
        uint64_t made[block];
        for (int64_t at = start; at < end && at < found; at += block) {
            int64_t m = std::min(block, end - at);
            // Keys that already lie in memory as words are read there; others are made block by
            // block into the local array.
            const uint64_t* word = keys.in_place() ? keys.in_place() + at : made;
            if (word == made) keys.words(at, m, made);
            // The first loop has no branch and only tells whether the block holds the word at all.
            // The second, which looks for the place, runs just for blocks that do.
            uint64_t any = 0;
            for (int64_t i = 0; i < m; ++i) any |= word[i] == wanted;
            if (!any) continue;
            for (int64_t i = 0; i < m; ++i) {
                // Equal words alone do not settle it: the rows themselves must be the same too, or
                // the search goes on within the block.
                if (word[i] != wanted || !keys.same(at + i, probe, probe_row)) continue;
                // Tasks finish in no fixed order, so the least row is kept rather than the last
                // one stored. Later rows of this part cannot be less, hence the return.
                keep_least(found, at + i);
                return;
            }
        }
    };
    if (n <= 8 * tal_task_items) part(0, 0, n);
    else if (!parallel_range(n, part)) return TAL_ERR_CANCEL;
    *row = found < n ? found.load() : -1;
    return keys.finished();
}

// The first of n items that equals `wanted`, or -1: whole blocks are compared before any is looked at.
template <class T>
int64_t first_equal(const typename T::item* x, int64_t n, const typename T::item& wanted) {
    using item = typename T::item;
    // Takes the comparison as a parameter so that the null search and the plain search share one
    // loop. With n = 600 it tests the blocks at 0 and 256 and leaves 512 to 599 to the final
    // search.
    auto search = [=](auto equal) -> int64_t {
        constexpr int64_t block = 256;
        int64_t start = 0;
        for (; start + block <= n; start += block) {
            // The flag is as wide as the items when they have eight bytes, and 32 bits otherwise,
            // which suits a loop over several items at once.
            std::conditional_t<sizeof(item) == 8, uint64_t, uint32_t> any = 0;
            for (int64_t i = start; i < start + block; ++i) any |= equal(x[i]);
            if (any) break;
        }
        // Starts at the block that has a hit, or at the tail that is too short for a block, so
        // nothing before it is read again.
        const item* found = std::find_if(x + start, x + n, equal);
        return found == x + n ? -1 : found - x;
    };
    // A NaN equals nothing, itself included, so a null float is looked for as the item that
    // differs from itself.
    if (T::is_float && T::is_null(wanted)) return search([](const item& i) { return i != i; });
    return search([wanted](const item& i) { return i == wanted; });
}

// A value that is looked for in a list, and what can be told from an item's header alone: mostly that it is another.
struct sought_value {
    // A null pointer counts as a value of the null type. Whether the value is a null is told by
    // its hash, whatever its type.
    explicit sought_value(const tal_t* v)
        : value(v), type(v ? v->type : int8_t(TAL_NULL)), null(atom_hash(v) == null_hash) {}

    // The tests before the last line can only rule an item out; a match is always decided by
    // atom_eq. A sought null skips them all, since it may equal an item of another type.
    bool is(const tal_t* item) const {
        if (!null && item && item->type == type) {
            // For these two types the payload is one integer, so a difference there settles it
            // without a call.
            if ((type == -TAL_I64 || type == -TAL_SYM) && item->i64 != value->i64) return false;
            if (is_collection(item) && item->len != value->len) return false;
        } else if (!null && item && item->type < 0 && type > TAL_LIST && item->type != -TAL_STR) {
            return false; // an atom is no vector
        } else if (!null && type == -TAL_SYM && item && item->type != -TAL_ENUM) {
            // Items of the symbol's own type were dealt with above, so this one has another type.
            // Only an enum item can still equal a symbol, and it is left to atom_eq.
            return false;
        }
        return atom_eq(item, value);
    }

private:
    const tal_t* value;
    int8_t type;
    bool null; // nulls of all types are equal
};

// The first place of each of a few values in a list, or -1, in one pass.
constexpr int64_t few_values = 4;
// The arrays hold few_values entries, so the caller must not pass more values than that. Each
// value keeps its own least place, starting at n for not found.
tal_err_t scan_list(const tal_t* list, std::span<tal_t* const> values, int64_t* out) {
    const int64_t n = list->len;
    tal_t* const* items = tal_items(list);
    std::atomic<int64_t> found[few_values];
    std::optional<sought_value> sought[few_values];
    for (size_t k = 0; k < values.size(); ++k) sought[k].emplace(values[k]), found[k] = n;
    const auto part = [&](uint32_t, int64_t start, int64_t end) {
        constexpr int64_t block = 256;
        // All values are tried on one block before the next is read, so the items are still at
        // hand for the second value and those after it.
        for (int64_t at = start; at < end; at += block) {
            for (size_t k = 0; k < values.size(); ++k) {
                // The place already found also bounds the loop. With a hit at 100, the block at
                // 256 stops at 100 and looks at nothing, while a block before the hit is still
                // searched for an earlier one.
                for (int64_t i = at, stop = std::min({at + block, end, found[k].load()}); i < stop; ++i) {
                    if (!sought[k]->is(items[i])) continue;
                    keep_least(found[k], i);
                    break;
                }
            }
        }
    };
    if (n <= 8 * tal_task_items) part(0, 0, n);
    else if (!parallel_range(n, part)) return TAL_ERR_CANCEL;
    for (size_t k = 0; k < values.size(); ++k) out[k] = found[k] < n ? found[k].load() : -1;
    return tal_interrupted() ? TAL_ERR_CANCEL : TAL_OK; // the items may have been compared in part
}

// For each probe the first equal row of the keys, or -1.
tal_err_t find_all(const key_rows& keys, const key_rows& probes, int64_t* out) {
    // Chooses by size: a scan for each of up to four probes, then the order of the keys if
    // find_ordered can use it, then a hash table over the side with fewer rows. Misses are -1 on
    // all of these ways.
    int64_t n = keys.len(), m = probes.len();
    if (n == 0 || m == 0) {
        std::fill(out, out + m, -1);
        return TAL_OK;
    }
    if (m <= 4) {
        for (int64_t i = 0; i < m; ++i) {
            if (tal_err_t status = scan(keys, probes, i, &out[i])) return status;
        }
        return TAL_OK;
    }
    // No value means that this way does not apply. A value is the final status, be it success or
    // failure, and must not be followed by another attempt.
    if (const std::optional<tal_err_t> found = find_ordered(keys, probes, out)) return *found;
    row_table table;
    // With at least as many probes as keys the table holds the keys, and each task writes only its
    // own stretch of the output.
    if (m >= n) {
        if (tal_err_t status = table.build(keys, m)) return status;
        bool done = parallel_range(
            m, [&](uint32_t, int64_t start, int64_t end) { table.find(probes, start, end - start, out + start); });
        return done ? keys.finished() : TAL_ERR_CANCEL;
    }
    // Fewer probes than rows: the table holds the probes, the rows run past it, and each slot
    // remembers the earliest row that hit it.
    if (tal_err_t status = table.build(probes, n)) return status;
    buffer<int64_t> hit(m);
    if (!hit) return TAL_ERR_OOM;
    // The row count n stands for a probe that no row has hit, and it is greater than each real
    // row, so keep_least needs no special case.
    std::fill(&hit[0], &hit[m], n);
    bool done = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        constexpr int64_t block = 512;
        int64_t probe[block];
        for (int64_t at = start; at < end; at += block) {
            int64_t some = std::min(block, end - at);
            // The roles are reversed here: rows of the keys are looked up, and what comes back is
            // the number of a probe, or a negative number for none.
            table.find(keys, at, some, probe);
            for (int64_t i = 0; i < some; ++i) {
                if (probe[i] < 0) continue;
                // Rows from different tasks may hit the same probe at once, hence the atomic
                // reference and the least row.
                keep_least(std::atomic_ref(hit[probe[i]]), at + i);
            }
        }
    });
    // Equal probes share the slot of the first of them.
    done = done && parallel_range(m, [&](uint32_t, int64_t start, int64_t end) {
               // Looking the probes up in their own table leads each to the first equal one. If
               // probes 0 and 5 are equal and row 7 is the first match, only hit[0] is 7; probe 5
               // finds 0 and takes 7 from there.
               table.find(probes, start, end - start, out + start);
               for (int64_t i = start; i < end; ++i) out[i] = out[i] >= 0 && hit[out[i]] < n ? hit[out[i]] : -1;
           });
    return done ? keys.finished() : TAL_ERR_CANCEL;
}

ref misses_as_null(ref rows) {
    if (rows.failed()) return rows;
    int64_t* row = tal_data<int64_t>(rows);
    return fill_items(std::move(rows), [row](int64_t start, int64_t end) {
        bool missing = false;
        for (int64_t i = start; i < end; ++i) {
            // The sign is spread over the whole word, so the choice needs no branch: -1 gives all
            // bits and becomes INT64_MIN, while 5 gives zero and stays 5.
            const int64_t miss = row[i] >> 63; // all bits or none
            row[i] = (row[i] & ~miss) | (INT64_MIN & miss);
            missing |= miss;
        }
        // Tells whether this stretch got a null.
        return missing;
    });
}

// Misses stay -1 here, for callers that test the sign; positions below turns them into nulls.
ref partners(const key_rows& keys, const key_rows& probes) {
    ref answer = tal_vec_of_len(TAL_I64, probes.len());
    if (answer.failed()) return answer;
    if (tal_err_t status = find_all(keys, probes, tal_data<int64_t>(answer))) return failure(status);
    return answer;
}

ref positions(const key_rows& keys, const key_rows& probes) {
    ref answer = partners(keys, probes);
    return misses_as_null(std::move(answer));
}

// What x's attribute answers about an atom or vector of its own type, without a look at the items.
std::optional<ref> find_by_attribute(const tal_t* x, tal_t* y) {
    // No value means that the attribute cannot tell, and the caller goes on to the next way. That
    // holds for another type as well as for enums.
    if ((y->type != x->type && y->type != -x->type) || x->type == TAL_ENUM) return std::nullopt;
    // Asked before any lookup, as a value that is known to be absent needs none.
    if (tal_is_atom(y) && index_lacks(x, y)) return tal_i64(INT64_MIN);
    if (index_of_kind(x, index_kind::hash)) {
        if (tal_is_atom(y)) {
            int64_t row = index_find(x, y);
            return tal_i64(row < 0 ? INT64_MIN : row);
        }
        ref rows = tal_vec_of_len(TAL_I64, y->len);
        if (rows.failed()) return rows;
        // The only failure reported here is a cancelled search, as the room for the rows was
        // tested before.
        if (!index_find_all(x, y, tal_data<int64_t>(rows))) return failure(TAL_ERR_CANCEL);
        return misses_as_null(std::move(rows));
    }
    constexpr int64_t most = 16; // of so many rows: more are sooner found together
    // Floating types are left out, as the lookup compares key words and not values.
    if (tal_keys_table(x) && type_infos[x->type].cls != type_class::real) {
        tal_t* const keys = const_cast<tal_t*>(x);
        const auto place = [keys](int64_t word) {
            const int64_t at = tal_keys_search(keys, word);
            return at < 0 ? INT64_MIN : at;
        };
        if (tal_is_atom(y)) return tal_i64(place(tal_key_word(y)));
        // With 1600 rows up to 100 probes are looked up one by one; from 101 on they are left to
        // the ways that handle them together.
        if (y->len <= x->len / most) {
            return with_key_words(y, [&]<class Word>(type_tag<Word>) {
                return make_items(TAL_I64, y->len, [&](char* out, int64_t start, int64_t end) {
                    int64_t* const rows = reinterpret_cast<int64_t*>(out);
                    bool missing = false;
                    // A miss is already INT64_MIN when it is stored, so the sign serves as the
                    // test for a null and misses_as_null is not needed.
                    for (int64_t i = start; i < end; ++i)
                        missing |= (rows[i] = place(int64_t(tal_data<Word>(y)[i]))) < 0;
                    return missing;
                });
            });
        }
    }
    // What follows is a binary search, which needs items that are sorted by value. Only a single
    // atom is looked up this way.
    if (!(x->attrs & TAL_ATTR_SORTED) || !tal_is_atom(y) || x->type >= TAL_ENUM || x->type == TAL_SYM)
        return std::nullopt;
    return with_items(x, [&]<class T>(type_tag<T>) -> std::optional<ref> {
        if constexpr (T::is_float || T::cls == type_class::guid || T::cls == type_class::symbol) {
            return std::nullopt;
        } else {
            const auto* items = tal_data<typename T::item>(x);
            auto wanted = atom_item<T>(y);
            // Gives the first item that is not less than the wanted one, so among equal items the
            // first is returned. For 5 in 3 5 5 8 that is place 1; for 6 it stops at the 8, which
            // differs, and the answer is null.
            const auto* at = std::lower_bound(items, items + x->len, wanted);
            return tal_i64(at != items + x->len && *at == wanted ? at - items : INT64_MIN);
        }
    });
}

// The items of a value as a list.
ref listed(tal_t* x) {
    // A list is shared as it is and an atom becomes a list of one; only a typed vector has to be
    // taken apart item by item.
    if (!tal_is_vector(x)) return is_collection(x) ? share(x) : tal_list_of(share(x));
    ref list = tal_list_new(x->len);
    for (int64_t i = 0; i < x->len && !list.failed(); ++i) list = tal_list_push(std::move(list), collection_elem(x, i));
    return list;
}

// The same for texts, GUIDs and lists that are searched again and again.
std::optional<ref> find_by_table(tal_t* x, tal_t* y) {
    const bool single = !is_collection(y);
    // Asked first, with the number of probes, so that no items are made when this way is closed.
    if (!keyed_rows_may_serve(x, single ? 1 : y->len)) return std::nullopt;
    const ref items = x->type == TAL_LIST ? listed(y) : single ? one_item(y) : share(y);
    // A failure to make the items counts as no answer here, so the caller tries the other ways
    // instead of giving up.
    std::optional<ref> rows = items.failed() ? std::nullopt : keyed_rows_find_items(x, items);
    if (!rows) return rows;
    ref found = misses_as_null(std::move(*rows));
    // For a single value the answer is unpacked into an atom. Its miss has become a null by then,
    // so it needs no test.
    return single && !found.failed() ? tal_i64(tal_data<int64_t>(found)[0]) : std::move(found);
}

} // namespace

// The ways are tried from the cheapest on, and each either answers in full or leaves the arguments
// to the next. Misses are INT64_MIN in all results, as an atom for an atom and as a vector for a
// collection.
ref find_fn(tal_t* x, tal_t* y) {
    if (!is_collection(x)) return tal_error("type", "find: first arg must be a list, got %s", tal_type_name(x->type));
    if (x->attrs & (TAL_ATTR_INDEX | TAL_ATTR_SORTED)) {
        std::optional<ref> known = find_by_attribute(x, y);
        index_asked(index_route::find, bool(known));
        if (known) return std::move(*known);
    }
    if (std::optional<ref> known = find_by_table(x, y)) return std::move(*known);
    // A vector this short is scanned directly in the calling thread. A longer one falls through to
    // the scan at the end, which can be shared among tasks.
    if (tal_is_atom(y) && y->type == -x->type && x->type != TAL_ENUM && x->type != TAL_STR &&
        x->len <= 8 * tal_task_items) {
        return with_items(x, [&]<class T>(type_tag<T>) {
            // Without this test the id would be cut to the item's width and could match another
            // symbol: 300 in one byte is 44.
            if constexpr (T::cls == type_class::symbol) {
                // An id that a narrow vector cannot hold is not in it.
                if (uint64_t(y->i64) > std::numeric_limits<std::make_unsigned_t<typename T::item>>::max())
                    return tal_i64(INT64_MIN);
            }
            int64_t at = first_equal<T>(tal_data<typename T::item>(x), x->len, atom_item<T>(y));
            return tal_i64(at < 0 ? INT64_MIN : at);
        });
    }
    const bool single = !is_collection(y);
    if (x->type == TAL_LIST && (single || (y->len > 0 && y->len <= few_values))) {
        const ref values = single ? ref() : listed(y);
        if (values.failed()) return values.share();
        // For a single value the span covers the argument itself, so no list is built around it.
        const std::span<tal_t* const> wanted = single ? std::span(&y, 1) : std::span(tal_items(values), size_t(y->len));
        int64_t rows[few_values];
        if (tal_err_t status = scan_list(x, wanted, rows)) return failure(status);
        return single ? tal_i64(rows[0] < 0 ? INT64_MIN : rows[0])
                      : misses_as_null(tal_vec_from_raw(TAL_I64, rows, y->len));
    }
    const ref probes = single ? one_item(y) : share(y);
    if (probes.failed()) return probes.share();
    key_rows keys, wanted;
    tal_t* probe = probes;
    if (tal_err_t status = key_rows::open_pair(keys, &x, wanted, &probe, 1)) return failure(status);
    // Many probes go through find_all, which picks its way by the sizes. One probe needs only the
    // scan, which stops early.
    if (!single) {
        key_rows::narrow(keys, wanted);
        return positions(keys, wanted);
    }
    int64_t row;
    if (tal_err_t status = scan(keys, wanted, 0, &row)) return failure(status);
    return tal_i64(row < 0 ? INT64_MIN : row);
}

ref in_fn(tal_t* x, tal_t* y) {
    // Two atoms of one type are simply compared. All other cases need a set to search.
    if (x->type == y->type && tal_is_atom(x)) return tal_bool(atom_eq(x, y));
    ref found, set = is_collection(y) ? values_for_column(x->type, y) : one_item(y);
    if (set.failed()) return set;
    member_set members;
    // A set with an index is left to find_fn, which can use it. The type error also serves as the
    // sign that member_set does not apply, so it leads on to the search while other errors are
    // returned.
    const tal_err_t status = x->type == set->type && !tal_vec_index(set) ? members.open(set) : TAL_ERR_TYPE;
    if (!status) {
        return make_items(TAL_B8, x->len, [&](char* out, int64_t start, int64_t end) {
            // Equal types with a collection as the set mean that x is a collection too, so its
            // items can be reached by byte offset.
            const uint32_t width = tal_width(x);
            members.test(x->type, width, tal_data<char>(x) + start * width, end - start,
                         reinterpret_cast<uint8_t*>(out) + start);
            return false;
        });
    }
    if (status != TAL_ERR_TYPE) return failure(status);
    // The roles are swapped: the set is searched, and the items of x are the probes.
    found = find_fn(set, x);
    if (found.failed()) return found;
    if (tal_is_atom(found)) return tal_bool(found->i64 >= 0);
    const int64_t* row = tal_data<int64_t>(found);
    return make_items(TAL_B8, found->len, [row](char* out, int64_t start, int64_t end) {
        // Misses are INT64_MIN, so the sign alone tells whether the item is in the set.
        for (int64_t i = start; i < end; ++i) out[i] = row[i] >= 0;
        return false;
    });
}

// Few rows of whole numbers, moments and symbols are looked through before a table would be made. False for all others.
static bool find_few(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows, int64_t* row) {
    constexpr int64_t few = 32, most_columns = 4;
    // The cast turns a negative row count into a huge one, so one comparison refuses both that and
    // too many rows.
    if (columns > most_columns || uint64_t(probe_rows) > uint64_t(few)) return false;
    const int64_t n = keys[0]->len;
    int64_t have[most_columns][few], want[most_columns][few];
    for (int k = 0; k < columns; ++k) {
        const tal_t *const key = keys[k], *const probe = probes[k];
        const bool plain = key->type > TAL_LIST && key->type <= TAL_TIME && key->type != TAL_GUID &&
                           type_infos[key->type].cls != type_class::real;
        // Everything is checked before anything is written to the output, so after false the
        // caller can go on with its other ways.
        if (!plain || probe->type != key->type || key->len != n || n > few || probe->len != probe_rows) return false;
        const auto copy = [](const tal_t* from, int64_t* to) {
            // Words of each width are widened to 64 bits, so a column and its probe may be stored
            // in different widths.
            with_key_words(from, [=]<class Word>(type_tag<Word>) { std::copy_n(tal_data<Word>(from), from->len, to); });
        };
        copy(key, have[k]), copy(probe, want[k]);
    }
    for (int64_t i = 0; i < probe_rows; ++i) {
        const auto is_same = [&](int64_t at) {
            int k = 0;
            while (k < columns && have[k][at] == want[k][i]) ++k;
            return k == columns;
        };
        // Rows are tried from the first on, so the first match wins. With at most 32 rows on each
        // side that is no more than 1024 comparisons of rows.
        int64_t at = 0;
        while (at < n && !is_same(at)) ++at;
        row[i] = at < n ? at : -1;
    }
    return true;
}

// A row without a partner is negative, but not always -1: the answer of find_by_attribute has
// INT64_MIN there. Callers must test the sign.
ref find_partners(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows, equality same) {
    if (columns == 0) return tal_vec_of_len(TAL_I64, 0); // without columns there are no rows
    // The array has to hold as many rows as find_few accepts.
    if (int64_t few[32]; find_few(keys, probes, columns, probe_rows, few))
        return tal_vec_from_raw(TAL_I64, few, probe_rows);
    const bool together = columns > 1 || keys[0]->type == TAL_STR || keys[0]->type == TAL_GUID;
    if (!together && is_collection(keys[0]) && keys[0]->type == probes[0]->type && probes[0]->len == probe_rows) {
        // Comes before the attribute is asked, so that an index which this call may leave on the
        // column is used at once.
        index_on_search(keys[0], probe_rows);
        if (std::optional<ref> known = find_by_attribute(keys[0], probes[0])) return std::move(*known);
    }
    // The kept tables are asked only when the caller's equality is the plain one, and only with
    // fewer probes than rows.
    if (together && same == atom_eq && columns <= key_limit && probe_rows >= 0 && probe_rows < keys[0]->len) {
        ref rows = tal_vec_of_len(TAL_I64, probe_rows);
        if (rows.failed()) return rows;
        // When this way gives no answer the vector is dropped and the general search starts
        // afresh.
        if (keyed_rows_find(keys, probes, columns, probe_rows, tal_data<int64_t>(rows))) return rows;
    }
    key_rows have, want;
    if (tal_err_t status = key_rows::open_pair(have, keys, want, probes, columns, probe_rows, same))
        return failure(status);
    key_rows::narrow(have, want);
    return partners(have, want);
}

// Hands the partners over in stretches of up to 512 probes. Tasks may call f at the same time and
// in no fixed order, so it must write only to places of its own stretch and must not keep the
// span, whose array is used again.
tal_err_t each_partner(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows,
                       const std::function<void(int64_t start, std::span<const int64_t> partners)>& f) {
    constexpr int64_t some = 512;
    key_rows have, want;
    row_table table;
    tal_err_t status = key_rows::open_pair(have, keys, want, probes, columns, probe_rows);
    if (!status) key_rows::narrow(have, want);
    // Without keys no table is built, and the lookup below is skipped for the same reason.
    if (!status && have.len()) status = table.build(have, want.len());
    if (status) return status;
    const bool done = parallel_range(want.len(), [&](uint32_t, int64_t start, int64_t end) {
        int64_t partner[some];
        // With no keys these -1 are what f gets for each probe; otherwise the lookup overwrites
        // them.
        std::fill_n(partner, some, -1);
        for (int64_t at = start; at < end; at += some) {
            const int64_t n = std::min(some, end - at);
            if (have.len()) table.find(want, at, n, partner);
            f(at, {partner, size_t(n)});
        }
    });
    return done ? have.finished() : TAL_ERR_CANCEL;
}

ref have_partners(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows) {
    ref flags = tal_vec_of_len(TAL_B8, probe_rows);
    if (flags.failed()) return flags;
    const tal_err_t status =
        each_partner(keys, probes, columns, probe_rows, [&](int64_t start, std::span<const int64_t> partners) {
            // Each call writes only the flags from its own start on, so the tasks need no lock.
            std::ranges::transform(partners, tal_data<uint8_t>(flags) + start, [](int64_t row) { return row >= 0; });
        });
    return status ? ref(failure(status)) : std::move(flags);
}

ref find_rows_fn(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows, equality same) {
    ref rows = find_partners(keys, probes, columns, probe_rows, same);
    return misses_as_null(std::move(rows));
}

// Answers with all equal rows of each probe, not just the first. For keys a b a the probe a finds
// row 0, whose group holds rows 0 and 2.
ref find_rows_class_fn(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows) {
    key_rows have, want;
    if (tal_err_t status = key_rows::open_pair(have, keys, want, probes, columns, probe_rows)) return failure(status);
    row_groups groups;
    buffer<int64_t> first(want.len());
    if (!first) return tal_oom();
    tal_err_t status = group_rows(have, &groups);
    // The order matters: rows are collected by the groups just made, and the lists below are cut
    // from what this step lays out.
    if (!status) status = collect_rows(&groups);
    if (!status) status = find_all(have, want, first.get());
    if (status) return failure(status);
    ref answer = tal_list_new(want.len());
    for (int64_t i = 0; i < want.len() && !answer.failed(); ++i) {
        // The first equal row is only a way to the group: its group number gives the start and
        // size of the stretch with all its rows. A probe without a match gets an empty vector, so
        // the answer keeps one entry per probe.
        int64_t g = first[i] < 0 ? -1 : int64_t(groups.numbers()[first[i]]);
        ref equal =
            g < 0 ? tal_vec_new(TAL_I64, 0) : tal_vec_from_raw(TAL_I64, &groups.rows[groups.start[g]], groups.size(g));
        if (equal.failed()) return equal;
        answer = tal_list_push(std::move(answer), std::move(equal));
    }
    return answer;
}

/*
 * Compares what an indexed vector answers with what its rows say, first for the marks grouped,
 * unique and parted, then for the kinds of index listed in the middle. For marks, expect_right
 * rebuilds the knowledge with a std::map; for kinds, expect_same_rows runs the same conditions on
 * a plain and an indexed column. Other tests append, overwrite or search repeatedly, and check
 * when an index stays, goes or appears. Appending takes two steps throughout: with_room first,
 * whose result replaces the vector, then the write in place.
 */
#include "ops/index/index.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "ops/columns.h"
#include "ops/groups/group.h"
#include "ops/index/filter.h"
#include "ops/index/find.h"
#include "ops/index/sets.h"
#include "ops/notation.h"
#include "ops/order/sort.h"
#include "ops/rows/equal.h"
#include "ops/rows/gather.h"
#include "ops/rows/write.h"

namespace {

std::vector<int64_t> as_longs(const tal_t* x) { return {tal_data<int64_t>(x), tal_data<int64_t>(x) + x->len}; }

// What an index should know, from a look at every row.
std::map<int64_t, std::vector<int64_t>> rows_by_value(const tal_t* v) {
    std::map<int64_t, std::vector<int64_t>> rows;
    for (int64_t i = 0; i < v->len; ++i) {
        ref item = collection_elem(v, i);
        // Adding 0.0 turns -0.0 into 0.0, so both zeros get one key. The bits serve as key because
        // a NaN has no place in the order of a map. Rows are visited upwards, so each list ascends
        // and its front is the first row of the value.
        rows[v->type == TAL_F64 ? std::bit_cast<int64_t>(item->f64 + 0.0) : item->i64].push_back(i);
    }
    return rows;
}

// Needs a vector with an index. Asks it for the number of values, the rows of each value, the
// first rows and the groups.
void expect_right(const tal_t* v) {
    auto rows = rows_by_value(v);
    ASSERT_EQ(index_values(v->index), int64_t(rows.size()));
    std::vector<int64_t> first;
    for (auto& [value, all] : rows) {
        ref item = collection_elem(v, all[0]), found = index_rows(v, item, v->len).value();
        EXPECT_EQ(index_find(v, item), all[0]);
        EXPECT_EQ(as_longs(found), all);
        first.push_back(all[0]);
    }
    // The map goes by value, while the index lists first rows in ascending order, so these are
    // sorted before comparing.
    std::sort(first.begin(), first.end());
    ref known = index_first_rows(v).value(), groups = index_group_rows(v).value();
    EXPECT_EQ(as_longs(known), first);
    // Groups come in the order of their first rows: group g begins with the g-th of them.
    for (int64_t g = 0; g < groups->len; ++g) EXPECT_EQ(tal_data<int64_t>(tal_items(groups)[g])[0], first[size_t(g)]);
}

// Items that come later are entered one by one and in bulk, also where another vector shares the index.
TEST(index, grows_with_its_vector) {
    std::mt19937_64 random(1);
    for (int8_t type : {TAL_I64, TAL_I32, TAL_I16, TAL_U8, TAL_F64, TAL_SYM, TAL_DATE}) {
        for (uint64_t values : {1, 50, 30'000}) {
            auto some = [&](int64_t n) { return random_column(type, n, values, random); };
            SCOPED_TRACE(std::string(tal_type_name(type)) + " " + std::to_string(values));
            ref v = index_attach(some(1000), index_mark::grouped);
            expect_right(v);
            // A second holder of the vector, kept while v grows. It has to go on answering for its
            // 1000 rows alone, the count of values included.
            ref other = v.share();
            for (int i = 0; i < 300; ++i) {
                // Every twentieth round, the first among them, brings 100 items and the others
                // one: 15 times 100 and 285 single ones, 1785 in all.
                ref more = some(i % 20 == 0 ? 100 : 1);
                v = with_room(std::move(v), more->len);
                append_vector(v, more);
            }
            ASSERT_TRUE(tal_vec_index(v));
            expect_right(v);
            ASSERT_EQ(other->len, 1000);
            expect_right(other);
        }
    }
}

TEST(index, refuses_what_does_not_hold) {
    auto longs = [](std::initializer_list<int64_t> x) {
        return tal_vec_from_raw(TAL_I64, x.begin(), int64_t(x.size()));
    };
    struct {
        ref v;
        // Unique wants no value twice. Parted wants equal values next to each other, in whatever
        // order: 2 2 1 1 1 will do, 2 1 2 will not. One null counts as a value for unique, but
        // parted refuses any null.
        bool unique, parted;
    } cases[] = {
        {longs({}), true, true},
        {longs({3, 1, 2}), true, true},
        {longs({2, 2, 1, 1, 1}), false, true},
        {longs({2, 1, 2}), false, false},
        {longs({INT64_MIN, 1}), true, false},
        {longs({INT64_MIN, 1, INT64_MIN}), false, false},
    };
    for (auto& c : cases) {
        for (index_mark mark : {index_mark::unique, index_mark::parted}) {
            // Attaching takes over its argument, so a share is handed in and the case keeps its
            // vector for the second mark.
            ref v = index_attach(c.v.share(), mark);
            EXPECT_EQ(!v.failed(), mark == index_mark::unique ? c.unique : c.parted);
            if (!v.failed()) expect_right(v);
            else EXPECT_STREQ(tal_err_code(v), "domain");
        }
    }
}

// A value that comes again ends the promise, and every other write the index.
TEST(index, goes_when_it_would_be_wrong) {
    int64_t one_to_three[] = {1, 2, 3}, again = 2;
    ref v = index_attach(tal_vec_from_raw(TAL_I64, one_to_three, 3), index_mark::unique);
    ref two = tal_i64(2), four = tal_i64(4);
    // Room for both atoms appended below, as append_atom writes into the vector it is given.
    v = with_room(std::move(v), 2);
    append_atom(v, four);
    EXPECT_TRUE(tal_vec_index(v));
    // 2 is already there, so the values are no longer unique. The item goes in all the same and
    // the index is dropped.
    append_atom(v, two);
    EXPECT_FALSE(tal_vec_index(v));
    v = index_attach(std::move(v), index_mark::grouped);
    // A grouped index allows repeats, so no promise is broken here; the index goes because an
    // existing row was overwritten.
    v = tal_vec_set(std::move(v), 0, &again);
    EXPECT_FALSE(tal_vec_index(v));
}

// ---- every kind --------------------------------------------------------------------------------

constexpr index_kind kinds[] = {index_kind::hash,       index_kind::sort, index_kind::zone,   index_kind::bloom,
                                index_kind::chunk_zone, index_kind::dict, index_kind::buckets};

// Chunk zones have an attaching function of their own, which takes one more argument. The result
// may be a failure, as not each kind takes each type, so callers look at failed() first.
ref with_kind(const ref& v, index_kind kind) {
    return kind == index_kind::chunk_zone ? index_attach_chunk_zone(v.share(), 8) : index_attach(v.share(), kind);
}

// In the order of arrival: ascending but for neighbours that changed places.
ref in_rough_order(const ref& v, std::mt19937_64& random) {
    ref order = iasc_fn(v);
    std::vector<int64_t> rows = as_longs(order);
    // Shuffles blocks of 300 within the sorted order, so no item strays further than 299 rows. The
    // last block is left alone: of 9000 rows, the 29 blocks before row 8700 are shuffled.
    for (size_t i = 0; i + 300 < rows.size(); i += 300) std::shuffle(rows.begin() + i, rows.begin() + i + 300, random);
    return gather(v, rows.data(), v->len);
}

// `column op value`, `column within value`, `column in value`.
struct condition {
    // The column is only borrowed and may be exchanged between runs, which is how one condition is
    // put to both the plain and the indexed column. The operator counts only for compare.
    enum kind { compare, within, in } how;
    tal_op op;
    tal_t* column;
    ref value;

    // Returns the number of the test within e, or a negative one if the expression does not take
    // these types.
    int add_to(expression& e) const {
        const int x = e.column(column);
        return how == compare ? e.apply(op, x, e.constant(value)) : how == within ? e.within(x, value) : e.in(x, value);
    }
};

std::vector<int64_t> rows_that_meet(const condition& c, row_set rows) {
    expression e;
    const int test = c.add_to(e);
    // filter narrows rows in place and returns something false on success. The set came by value,
    // so the caller's own is untouched.
    EXPECT_FALSE(filter(e, &test, 1, &rows));
    ref numbers = rows.numbers();
    return as_longs(numbers);
}

// Whatever is known of a column, a condition is met in the same rows as in a plain one.
void expect_same_rows(const ref& plain, const ref& known, std::mt19937_64& random) {
    // Takes an item of the column itself, so that conditions often fall exactly on a value that is
    // there. The column must not be empty, as its length is the divisor.
    auto some_item = [&](int8_t type) {
        ref item = collection_elem(plain, int64_t(random() % uint64_t(plain->len)));
        // One in eight becomes the null of the type, for which an index may keep separate counts.
        if (random() % 8 == 0)
            item = with_type(type, [&]<class T>(type_tag<T>) {
                auto null = T::null();
                return atom_of_item(type, &null);
            });
        if (type == TAL_F64 && random() % 4 == 0) item->f64 *= 1 + 0x1p-44; // equal, but for a rounding
        // One long in four is asked for as a float, so the index also has to answer for a value of
        // another type.
        return random() % 4 == 0 && type == TAL_I64 ? tal_f64(double(item->i64)) : std::move(item);
    };
    for (int i = 0; i < 40; ++i) {
        auto op = tal_op(int(tal_op::eq) + i % 6);
        // Of each eight rounds six compare, one asks within and one asks in. The operators are
        // counted up from eq, which relies on six comparisons standing side by side in tal_op.
        condition c{i % 8 < 6 ? condition::compare : i % 8 == 6 ? condition::within : condition::in, op, plain, {}};
        ref a = some_item(plain->type), b = some_item(plain->type);
        if (c.how == condition::compare) {
            c.value = std::move(a);
        } else {
            // A long and a float cannot share the vector built below. The two are not put in order
            // either, so within also meets ranges that are upside down.
            if (a->type != b->type) continue;
            // The type of an atom is the negative of its vector's type.
            c.value = tal_vec_new(int8_t(-a->type), 2);
            for (const ref& atom : {a.share(), b.share()}) {
                with_type(atom->type, [&]<class T>(type_tag<T>) {
                    auto item = atom_item<T>(atom);
                    c.value = tal_vec_append(std::move(c.value), &item);
                });
            }
        }
        // Builds the condition once just to see whether it is allowed for this type; the
        // expression is thrown away.
        if (expression e; c.add_to(e) < 0) continue;
        int64_t n = plain->len, start = int64_t(random() % uint64_t(n));
        auto every_third = buffer<uint64_t>::zeroed(n / 64 + 2);
        // One bit for each row, 64 to a word: row 66 is bit 2 of word 1.
        for (int64_t row = 0; row < n; row += 3) every_third[row / 64] |= uint64_t{1} << row % 64;
        // Three ways to hold the rows still in question: all, a stretch up to the end, and a
        // bitmap. An index has to respect each, and not bring back rows already ruled out.
        const row_set before[] = {row_set::all(n), row_set::span(start, n, n),
                                  row_set::bits(std::move(every_third), n)};
        for (const row_set& rows : before) {
            c.column = plain;
            std::vector<int64_t> right = rows_that_meet(c, rows.share());
            c.column = known;
            ASSERT_EQ(rows_that_meet(c, rows.share()), right)
                << int(c.how) << ' ' << int(op) << ' ' << text_of(c.value);
        }
    }
}

TEST(index, answers_conditions_as_a_scan_does) {
    std::mt19937_64 random(2);
    for (int8_t type : column_types) {
        if (type == TAL_LIST || type == TAL_GUID || type == TAL_STR) continue;
        for (uint64_t values : {5, 1'000'000}) {
            ref mixed = random_column(type, 9'000, values, random), rough = in_rough_order(mixed, random);
            ref sorted = tal_cow(asc_fn(mixed));
            ref plain = sorted.share();
            // With two holders tal_cow makes a real copy. Without it, clearing the sorted mark on
            // plain would clear it on sorted too, and both runs would go the same way.
            plain = tal_cow(std::move(plain));
            plain->attrs &= ~TAL_ATTR_SORTED;
            sorted->attrs |= TAL_ATTR_SORTED;
            SCOPED_TRACE(std::string(tal_type_name(type)) + " " + std::to_string(values));
            expect_same_rows(plain, sorted, random);
            for (index_kind kind : kinds) {
                SCOPED_TRACE(index_name(kind));
                // In the rough column neighbours have near values, so zones can rule out whole
                // stretches; in the mixed one they seldom can.
                for (const ref* column : {&mixed, &rough}) {
                    ref known = with_kind(*column, kind);
                    // A kind may decline a type, but only by saying that it is not yet
                    // implemented.
                    if (known.failed()) EXPECT_STREQ(tal_err_code(known), "nyi");
                    else expect_same_rows(*column, known, random);
                }
            }
        }
    }
}

TEST(index, answers_searches_and_sorts_as_a_scan_does) {
    std::mt19937_64 random(3);
    for (int8_t type : column_types) {
        ref plain = random_column(type, 3'000, 400, random);
        for (index_kind kind : kinds) {
            ref known = with_kind(plain, kind);
            if (known.failed()) continue;
            SCOPED_TRACE(std::string(tal_type_name(type)) + " " + index_name(kind));
            ref order = iasc_fn(plain), same_order = iasc_fn(known);
            // The row numbers have to be the same one by one, so equal items must keep the same
            // order with and without an index.
            EXPECT_EQ(as_longs(order), as_longs(same_order));
            tal_t *a = plain, *b = known;
            ref groups = group_columns(&a, 1), same_groups = group_columns(&b, 1);
            EXPECT_TRUE(atom_eq(groups, same_groups));
            ref distinct = distinct_rows(plain), same_distinct = distinct_rows(known);
            EXPECT_TRUE(atom_eq(distinct, same_distinct));
            ref others = random_column(type, 100, 800, random);
            for (int64_t i = 0; i < others->len; ++i) {
                ref item = collection_elem(others, i);
                ref row = find_fn(plain, item), same_row = find_fn(known, item);
                EXPECT_EQ(row->i64, same_row->i64);
            }
        }
    }
}

// Items that come later are entered, or the index is gone: never does it speak for them without knowing them.
TEST(index, of_any_kind_grows_or_goes) {
    std::mt19937_64 random(4);
    for (int8_t type : {TAL_I64, TAL_F64, TAL_I16, TAL_U8, TAL_DATE}) {
        for (index_kind kind : kinds) {
            ref v = with_kind(random_column(type, 300, 1000, random), kind);
            if (v.failed()) continue;
            SCOPED_TRACE(std::string(tal_type_name(type)) + " " + index_name(kind));
            ref before = v.share();
            for (int i = 0; i < 400; ++i) {
                ref more = random_column(type, i % 20 == 0 ? 100 : 1, 1000, random);
                v = with_room(std::move(v), more->len);
                append_vector(v, more);
            }
            // These two kinds are dropped when the vector grows; the others take in the new items.
            EXPECT_EQ(tal_vec_index(v) != nullptr, kind != index_kind::sort && kind != index_kind::buckets);
            ref plain = tal_cow(v.share());
            // The copy comes first, so that v keeps its index when the plain one loses it.
            tal_vec_detach_index(plain);
            expect_same_rows(plain, v, random);
            EXPECT_EQ(before->len, 300);
            EXPECT_TRUE(tal_vec_index(before));
            if (index_zones(v).count) {
                // Zones that grew with the appended items have to match zones built afresh over
                // all rows: least, greatest and the nulls of each. Kinds without zones give a
                // count of 0 and skip this.
                ref again = with_kind(plain, kind);
                zones grown = index_zones(v), built = index_zones(again);
                EXPECT_TRUE(atom_eq(grown.least, built.least) && atom_eq(grown.greatest, built.greatest));
                EXPECT_TRUE(std::equal(grown.nulls, grown.nulls + grown.count, built.nulls));
            }
            auto row = int64_t(random() % 300);
            ref item = collection_elem(plain, 5);
            // Writing to an existing row ends every kind of index, even where the item happens to
            // equal the old one.
            store_items(v, &row, 1, item);
            EXPECT_FALSE(tal_vec_index(v));
        }
    }
}

// A column that is asked for ranges gets an index where that helps, and loses it to one that helps more.
TEST(index, comes_by_itself) {
    std::mt19937_64 random(5);
    constexpr int64_t n = 600'000;
    for (bool rough : {true, false}) {
        ref v = tal_vec_of_len(TAL_I64, n);
        // Rough values climb with the row, give or take 1000, so a range covers one stretch of
        // rows. The others lie between 0 and 999 everywhere, so a range meets rows all over the
        // column.
        for (int64_t i = 0; i < n; ++i) tal_data<int64_t>(v)[i] = (rough ? i : 0) + int64_t(random() % 1000);
        condition above{condition::compare, tal_op::ge, v, tal_i64(500)};
        std::vector<int64_t> first = rows_that_meet(above, row_set::all(n));
        // Asked again and again, the answer must not change at the moment when an index appears.
        for (int i = 0; i < 10; ++i) EXPECT_EQ(rows_that_meet(above, row_set::all(n)), first);
        // An index that came by itself may be replaced. For the scattered values none came, so
        // there is nothing to give way.
        EXPECT_EQ(index_gives_way(v), rough);
        // Reports searches directly, without running any. After twenty a hash index is there in
        // both cases, in the rough one in place of the earlier index.
        for (int i = 0; i < 20; ++i) index_on_search(v, 1);
        EXPECT_TRUE(index_of_kind(v, index_kind::hash));
    }
}

// So does one that is asked for values, where they leave few rows. A few rows that are added are found, too.
TEST(index, of_values_comes_by_itself) {
    std::mt19937_64 random(6);
    for (uint64_t values : {4, 100}) {
        ref v = random_column(TAL_SYM, 70'000, values, random);
        const condition one{condition::compare, tal_op::eq, v, collection_elem(v, 7)};
        for (int i = 0; i < 12; ++i) {
            // Looked at before each of the twelve searches, so an index must not come before the
            // twelfth.
            EXPECT_FALSE(tal_vec_index(v));
            rows_that_meet(one, row_set::all(v->len));
        }
        // With 4 values a search leaves about a quarter of the rows and no index is made; with 100
        // it leaves about one in a hundred.
        EXPECT_EQ(index_of_kind(v, index_kind::buckets) != nullptr, values == 100);
        if (values < 100) continue;
        for (const int64_t more : {900, 900}) {
            // True for the first 900 only. The index outlives those, but not the 1800 that have
            // come by the second round; the answers have to be right either way.
            const bool few = v->len == 70'000;
            v = with_room(std::move(v), more);
            const ref added = random_column(TAL_SYM, more, values, random);
            append_vector(v, added);
            EXPECT_EQ(tal_vec_index(v) != nullptr, few);
            ref plain = tal_cow(v.share());
            tal_vec_detach_index(plain);
            expect_same_rows(plain, v, random);
        }
    }
}

} // namespace

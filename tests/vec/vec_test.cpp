/*
 * Checks the vectors of plain items and the lists by building small ones, changing them and
 * reading the result back. Vectors share storage between handles, so many cases hold a second
 * handle or a slice and look at it again after the write. Others follow the marks for nulls and
 * for sorted items through each operation, as later code may rely on them. Failures come back as
 * error values, which are turned into text and compared word for word.
 */
#include "vec/vec.h"

#include <gtest/gtest.h>

#include "vec/str.h"
#include "vec/sym.h"

namespace {

ref longs(std::initializer_list<int64_t> xs) { return tal_vec_from_raw(TAL_I64, std::data(xs), int64_t(xs.size())); }
// Reads the items as 64-bit integers, so it suits only vectors whose items are that wide.
std::vector<int64_t> read(const tal_t* v) { return {tal_data<int64_t>(v), tal_data<int64_t>(v) + v->len}; }
// Puts code and message together, so "oom: " in the cases below stands for an error with an empty
// message.
std::string error_of(const tal_t* v) {
    return tal_is_error(v) ? std::string(tal_err_code(v)) + ": " + tal_error_msg(v) : "no error";
}

constexpr int64_t null_long = type_row<TAL_I64>::null();

TEST(vec, grows_and_keeps_items) {
    ref v = tal_vec_new(TAL_I64, 4);
    for (int64_t i = 0; i < 100'000; ++i)
        v = i % 2 ? tal_vec_push<int64_t>(std::move(v), i) : tal_vec_append(std::move(v), &i);
    ASSERT_EQ(v->len, 100'000);
    for (int64_t i = 0; i < v->len; ++i) ASSERT_EQ(tal_data<int64_t>(v)[i], i);
}

TEST(vec, writing_leaves_other_holders_alone) {
    // All three handles look at the same four items, the slice at the 2 and the 3. Each write
    // below gets a share of its own, so it finds other holders and must work on a copy.
    ref v = longs({1, 2, 3, 4}), held = v.share(), slice = tal_vec_slice(v, 1, 2);
    int64_t x = 9;
    ref appended = tal_vec_append(v.share(), &x), pushed = tal_vec_push<int64_t>(slice.share(), 9);
    ref set = tal_vec_set(slice.share(), 0, &x), inserted = tal_vec_insert_at(slice.share(), 1, &x);
    EXPECT_EQ(read(appended), (std::vector<int64_t>{1, 2, 3, 4, 9}));
    EXPECT_EQ(read(pushed), (std::vector<int64_t>{2, 3, 9}));
    EXPECT_EQ(read(set), (std::vector<int64_t>{9, 3}));
    EXPECT_EQ(read(inserted), (std::vector<int64_t>{2, 9, 3}));
    EXPECT_EQ(read(held), (std::vector<int64_t>{1, 2, 3, 4}));
    EXPECT_EQ(read(slice), (std::vector<int64_t>{2, 3}));

    ref text = tal_str_vec_append(tal_vec_new(TAL_STR, 0), "a text of more than twelve bytes");
    text = tal_str_vec_append(std::move(text), "b");
    ref window = tal_vec_slice(text, 0, 1);
    // Both long texts are 32 bytes, so a write over the old bytes in a shared pool would fit
    // exactly and show up in the first vector.
    ref changed = tal_str_vec_set(window.share(), 0, "another text of more than twelve");
    EXPECT_EQ(tal_str_view(changed, 0), "another text of more than twelve");
    EXPECT_EQ(tal_str_view(text, 0), "a text of more than twelve bytes");
}

TEST(vec, null_mark_follows_every_way_in) {
    // A negative type makes an atom, so this null is a single value and not a vector.
    ref plain = longs({1, 2, 3}), one = tal_typed_null(-TAL_I64), nulls = longs({1, null_long, 3});
    ref at = longs({1});
    struct {
        const char* way;
        ref result;
        int64_t at;
    } cases[] = {
        {"from raw", nulls.share(), 1},
        {"append", tal_vec_append(plain.share(), &null_long), 3},
        {"push", tal_vec_push<int64_t>(longs({1, 2, 3}), null_long), 3},
        {"set", tal_vec_set(plain.share(), 0, &null_long), 0},
        {"insert", tal_vec_insert_at(plain.share(), 2, &null_long), 2},
        {"slice", tal_vec_slice(nulls, 1, 1), 0},
        {"join", tal_vec_concat(plain, nulls), 4},
        {"insert vector", tal_vec_insert_vec_at(plain, 1, nulls), 2},
        {"insert atoms", tal_vec_insert_many(plain, at, one), 1},
    };
    // The expected place follows from the operation: joining puts the null at 3 + 1 = 4, inserting
    // the vector at 1 puts it at 1 + 1 = 2, and the slice starting at 1 has it at 0.
    for (auto& [way, result, at] : cases) EXPECT_TRUE(tal_vec_is_null(result, at)) << way;
    // The writes above were given shares of this vector, so neither its items nor its null mark
    // may have changed.
    EXPECT_FALSE(tal_may_have_nulls(plain));

    ref places = tal_vec_of_len(TAL_ENUM, 1), nowhere = tal_typed_null(-TAL_ENUM);
    EXPECT_TRUE(store_typed_elem(places, 0, nowhere) && tal_vec_is_null(places, 0));

    for (int8_t type = 1; type < TAL_STR; ++type) {
        // Some numbers in this range stand for no type and have no name.
        if (!type_infos[type].name) continue;
        ref v = tal_vec_of_len(type, 2);
        // Filling both items with bytes of 1 makes them ordinary values, so a null found later can
        // only come from the call below.
        memset(tal_raw_data(v), 1, 2 * tal_width(v));
        // These four types have no null. Setting one must fail with a type error, and the item
        // must still read as a value.
        bool nullable = type != TAL_B8 && type != TAL_U8 && type != TAL_CHARV && type != TAL_SYM;
        EXPECT_EQ(tal_vec_set_null(v, 1), nullable ? TAL_OK : TAL_ERR_TYPE) << tal_type_name(type);
        EXPECT_EQ(tal_vec_is_null(v, 1), nullable) << tal_type_name(type);
        EXPECT_FALSE(tal_vec_is_null(v, 0)) << tal_type_name(type);
        ref atom = collection_elem(v, 1);
        EXPECT_EQ(tal_atom_is_null(atom), nullable) << tal_type_name(type);
    }
}

TEST(vec, sorted_mark_stays_only_while_true) {
    tal_sym_init();
    // Sets the mark without looking at the items, so callers must pass items that really are in
    // order.
    auto sorted = [](ref v) {
        v->attrs |= TAL_ATTR_SORTED;
        return v;
    };
    auto kept = [](const ref& v) { return bool(v->attrs & TAL_ATTR_SORTED); };
    int64_t x = 2;
    // An equal item at the end keeps the order, so 1, 2, 2 stays marked.
    EXPECT_TRUE(kept(tal_vec_append(sorted(longs({1, 2})), &x)));
    // Null ranks below every number: in front of 1 it is in order, but after 3 it breaks the
    // order.
    EXPECT_TRUE(kept(tal_vec_push<int64_t>(sorted(longs({null_long, 1})), 2)));
    EXPECT_FALSE(kept(tal_vec_push<int64_t>(sorted(longs({1, 3})), 2)));
    EXPECT_FALSE(kept(tal_vec_push<int64_t>(sorted(longs({1, 3})), null_long)));
    // The result 2, 3 is still in order, but replacing an item drops the mark all the same.
    EXPECT_FALSE(kept(tal_vec_set(sorted(longs({1, 3})), 0, &x)));
    EXPECT_FALSE(kept(tal_vec_insert_at(sorted(longs({1, 3})), 0, &x)));
    // Symbols are ordered by their texts, not by the order in which they were met.
    int64_t z = tal_sym_intern("z"), a = tal_sym_intern("a");
    ref names = sorted(tal_vec_from_raw(TAL_SYM, &a, 1));
    names = tal_vec_append(std::move(names), &z);
    EXPECT_TRUE(kept(names));
    names = tal_vec_append(std::move(names), &a);
    EXPECT_FALSE(kept(names));
}

TEST(vec, symbols_of_different_widths_join) {
    ref narrow = tal_sym_vec_new(TAL_SYM_W8, 2), wide = tal_sym_vec_new(TAL_SYM_W32, 2);
    // An append reads its item at the width of the vector, so each variable has the type that
    // matches: one byte here and four below.
    uint8_t small = 250;
    uint32_t large = 70'000;
    narrow = tal_vec_append(std::move(narrow), &small);
    wide = tal_vec_append(std::move(wide), &large);
    ref both = tal_vec_concat(narrow, wide);
    // The result takes the wider of the two widths, since 70,000 does not fit in 16 bits. The 250
    // must also stay 250 when widened and not turn into -6.
    EXPECT_EQ(tal_width(both), 4);
    EXPECT_EQ(tal_sym_at(both, 0), 250);
    EXPECT_EQ(tal_sym_at(both, 1), 70'000);
}

TEST(vec, inserts_many_at_once) {
    ref dest = longs({10, 20, 30}), at = longs({3, 0, 0}), values = longs({1, 2, 3});
    ref out = tal_vec_insert_many(dest, at, values);
    // Places refer to the vector as it was before, and need not be sorted. The 1 goes behind all
    // three items, while 2 and 3 share place 0 and keep their given order.
    EXPECT_EQ(read(out), (std::vector<int64_t>{2, 3, 10, 20, 30, 1}));
    ref list = tal_list_of(tal_i64(0), tal_i64(1)), more = tal_list_of(tal_i64(7)), twice = longs({1, 1});
    // A single value serves both places, so the list ends up holding the same object twice, which
    // the comparison of pointers below confirms.
    ref longer = tal_list_insert_many(list, twice, more);
    ASSERT_EQ(longer->len, 4);
    EXPECT_EQ(tal_list_get(longer, 1), tal_list_get(longer, 2));
}

TEST(vec, refuses_with_a_reason_and_leaves_the_vector) {
    // The same handle is moved into several refused calls below. That works only because a refused
    // call leaves the vector with its caller, as the last check confirms.
    ref v = longs({1, 2}), text = tal_vec_new(TAL_STR, 0), bytes = tal_vec_new(TAL_U8, 0), three = longs({3});
    int64_t x = 0;
    struct {
        ref result;
        const char* error;
    } cases[] = {
        {tal_vec_new(3, 1), "type: vec_new: type must be a positive concrete vector type, got ?"},
        {tal_vec_new(TAL_I64, -1), "range: vec_new: capacity must be non-negative, got -1"},
        {tal_vec_new(TAL_I64, INT64_MAX / 4), "oom: "},
        {tal_sym_vec_new(4, 1), "type: sym_vec_new: invalid sym width, expected one of TAL_SYM_W8/W16/W32/W64, got 4"},
        {tal_vec_from_raw(TAL_I32, nullptr, 3), "domain: vec_from_raw: data pointer is null but count is 3"},
        {tal_vec_set(std::move(v), 2, &x), "range: vec_set: index out of bounds [0,2), got 2"},
        {tal_vec_insert_at(std::move(v), 3, &x), "range: vec_insert_at: index out of bounds [0,2], got 3"},
        {tal_vec_append(std::move(text), &x), "type: vec_append: str vectors use tal_str_vec_append, got STR"},
        {tal_vec_slice(v, 1, 2), "range: vec_slice: offset+len must stay within [0,2], got offset 1 len 2"},
        {tal_vec_concat(v, bytes), "type: concat: operands must have matching type, got I64 and U8"},
        {tal_vec_insert_many(v, three, three), "range: vec_insert_many: index out of bounds [0,2], got 3"},
        {tal_list_new(-1), "range: list_new: capacity must be non-negative, got -1"},
    };
    // Setting takes places below the length only, while inserting also takes the length itself,
    // hence "[0,2)" in one message and "[0,2]" in the other.
    for (auto& [result, error] : cases) EXPECT_EQ(error_of(result), error);
    EXPECT_EQ(read(v), (std::vector<int64_t>{1, 2}));
}

TEST(vec, too_large_a_request_leaves_the_vector) {
    ref v = longs({1, 2});
    // At 8 bytes an item this is just under 2^63 bytes. The size still fits in an int64_t, but no
    // allocation that large can succeed.
    ref grown = tal_vec_reserve(std::move(v), INT64_MAX / 8);
    EXPECT_EQ(error_of(grown), "oom: ");
    EXPECT_EQ(read(v), (std::vector<int64_t>{1, 2}));
}

TEST(list, slices_and_copies_hold_their_items) {
    ref item = tal_i64(5);
    ref list = tal_list_of(item.share(), item.share(), item.share());
    // One reference is held here and three by the list.
    EXPECT_EQ(item->rc, 4);
    {
        ref slice = tal_vec_slice(list, 1, 2);
        // From here on only the slice keeps the first list's items alive.
        list = ref();
        ref changed = tal_list_set(slice.share(), 0, &__tal_null);
        EXPECT_EQ(tal_list_get(slice, 0), item.get());
        EXPECT_EQ(tal_list_get(changed, 1), item.get());
        // The slice keeps the whole first list with its three references, the changed copy holds
        // one more beside its null, and the fifth is the one held here.
        EXPECT_EQ(item->rc, 5);
    }
    // With the slice and the copy gone, each reference they held must have been given back.
    EXPECT_EQ(item->rc, 1);
    ref two = tal_list_of(tal_i64(1), tal_i64(2));
    two = tal_list_insert_at(std::move(two), 1, item);
    EXPECT_EQ(tal_list_get(two, 1), item.get());
    EXPECT_EQ(tal_list_get(two, 2)->i64, 2);
    // The list now has three items, so place 3 is past the end and gives a null pointer, not an
    // error value.
    EXPECT_EQ(tal_list_get(two, 3), nullptr);
}

} // namespace

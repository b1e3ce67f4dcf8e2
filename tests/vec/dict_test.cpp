/*
 * Checks dictionaries and tables through the calls that build, change and search them. A change
 * takes the collection by move and answers the one to go on with, or an error, so most tests
 * assign the answer back to the same `ref`. A second `ref` to the same collection must not see
 * such a change. Comparing pointers, not contents, shows that a value or column is stored itself
 * and not as a copy.
 */
#include "vec/dict.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "vec/sym.h"

namespace {

ref empty_dict(int8_t keys = TAL_SYM) { return tal_dict_new(tal_vec_new(keys, 0), tal_list_new(0)); }

// A dictionary does what a map does, on both sides of the length at which keys get a hash table.
TEST(dict, agrees_with_a_map) {
    // Keys go up to 299, more than 8 bits can tell apart, so the dictionary that starts with
    // TAL_SYM_W8 has to outgrow that width on the way.
    for (uint8_t width : {TAL_SYM_W64, TAL_SYM_W8}) {
        ref dict = tal_dict_new(tal_sym_vec_new(width, 0), tal_list_new(0));
        std::map<int64_t, int64_t> map;
        std::mt19937 random(7);
        for (int step = 0; step < 20'000; ++step) {
            int64_t key = random() % 300;
            ref key_atom = tal_sym(key), value = tal_i64(step);
            ref held;
            // With a second owner the change below must leave the old dictionary as it was. `held`
            // ends with the step, so the other steps work on a dictionary with one owner.
            if (step % 500 == 0) held = dict.share();
            int64_t len = tal_dict_len(dict);
            // Two steps in three insert or overwrite, the third removes, often a key that is not
            // there. The size so settles near 200 of the 300 keys.
            if (random() % 3) {
                dict = tal_dict_upsert_sym(std::move(dict), key, value);
                map[key] = step;
            } else {
                dict = tal_dict_remove(std::move(dict), key_atom);
                map.erase(key);
            }
            ASSERT_FALSE(dict.failed());
            if (held) {
                ASSERT_EQ(tal_dict_len(held), len);
            }
            int64_t probe = random() % 300;
            tal_t* found = tal_dict_probe_sym_borrowed(dict, probe);
            ASSERT_EQ(found != nullptr, map.count(probe) == 1);
            if (found) {
                // `found` belongs to the dictionary and is not released here. The key is known to
                // be in the map, so map[probe] adds nothing.
                ASSERT_EQ(found->i64, map[probe]);
            }
        }
        EXPECT_EQ(tal_dict_len(dict), int64_t(map.size()));
    }
}

TEST(dict, search_follows_keys_changed_elsewhere) {
    ref keys = tal_vec_of_len(TAL_SYM, 1000);
    for (int64_t i = 0; i < 1000; ++i) tal_data<int64_t>(keys)[i] = i;
    ref dict = tal_dict_new(std::move(keys), tal_list_new(0));
    for (int i = 0; i < 3; ++i) EXPECT_EQ(tal_dict_find_sym(dict, 999), 999);
    int64_t other = 5000;
    // Item 0 of a dictionary is its keys. Changing them through the slot goes past the
    // dictionary's own calls, so a search that relied on what it learned before would still find
    // 999.
    ref& slot = owner(tal_items(dict)[0]);
    slot = tal_vec_set(std::move(slot), 999, &other);
    EXPECT_EQ(tal_dict_find_sym(dict, 999), -1);
    EXPECT_EQ(tal_dict_find_sym(dict, 5000), 999);
}

TEST(dict, keys_of_every_type) {
    for (int8_t type = 1; type < TAL_STR; ++type) {
        if (!type_infos[type].name) continue;
        ref dict = empty_dict(type), keys = tal_vec_of_len(type, 3);
        memset(tal_raw_data(keys), 0, 3 * tal_width(keys));
        memset(tal_raw_data(keys), 1, tal_width(keys)); // 1s, zeros, and a null where the type has one
        // The null is a third key only where the type takes one; GUID is tried with two.
        bool third = tal_vec_set_null(keys, 2) == TAL_OK && type != TAL_GUID;
        for (int64_t i = 0; i < 2 + third; ++i) {
            ref key = collection_elem(keys, i), value = tal_i64(i);
            EXPECT_EQ(tal_dict_find_idx(dict, key), -1) << tal_type_name(type);
            dict = tal_dict_upsert(std::move(dict), key, value);
            EXPECT_EQ(tal_dict_find_idx(dict, key), i) << tal_type_name(type);
        }
    }
    ref dict = empty_dict(TAL_LIST + TAL_STR), key = tal_str("a text of more than twelve"), one = tal_i32(1);
    dict = tal_dict_upsert(std::move(dict), key, one);
    EXPECT_EQ(tal_dict_get(dict, key)->get(), one.get());
    EXPECT_FALSE(tal_dict_get(dict, one));
}

TEST(dict, failure_leaves_it_whole) {
    ref dict = empty_dict(), value = tal_i64(1), key = tal_i64(5);
    dict = tal_dict_upsert_sym(std::move(dict), 3, value);
    // `dict` is used again after the move: a refused change leaves it with the caller. The answer
    // goes to another `ref`, since assigning it to `dict` would put the error in its place.
    ref refused = tal_dict_upsert(std::move(dict), key, value);
    EXPECT_STREQ(tal_error_msg(refused),
                 "dict upsert: key type does not match keys vector, got i64 key for SYM vector");
    EXPECT_EQ(tal_dict_probe_sym_borrowed(dict, 3), value.get());
    EXPECT_EQ(tal_dict_len(dict), 1);
}

TEST(dict, typed_values_become_a_list) {
    int64_t raw[] = {7, 8};
    ref dict = tal_dict_new(tal_vec_from_raw(TAL_I64, raw, 2), tal_vec_from_raw(TAL_I64, raw, 2));
    ref key = tal_i64(8), value = tal_f64(1), narrow = tal_i32(8);
    dict = tal_dict_upsert(std::move(dict), key, value);
    EXPECT_EQ(tal_dict_vals(dict)->type, TAL_LIST);
    EXPECT_EQ(tal_list_get(tal_dict_vals(dict), 0)->i64, 7);
    EXPECT_EQ(tal_list_get(tal_dict_vals(dict), 1), value.get());
    // An i32 8 does not find the i64 key 8: the type is part of the key.
    EXPECT_EQ(tal_dict_find_idx(dict, narrow), -1);
}

TEST(table, columns_by_name_and_place) {
    int64_t raw[] = {1, 2, 3};
    ref column = tal_vec_from_raw(TAL_I64, raw, 3), other = tal_vec_from_raw(TAL_I64, raw, 3);
    ref table = tal_table_new(0);
    EXPECT_EQ(tal_table_nrows(table), 0);
    table = tal_table_add_col(std::move(table), 10, column);
    ref held = table.share();
    table = tal_table_add_col(std::move(table), 11, other);
    EXPECT_EQ(tal_table_ncols(held), 1);
    EXPECT_EQ(tal_table_ncols(table), 2);
    EXPECT_EQ(tal_table_get_col(table, 11), other.get());
    EXPECT_EQ(tal_table_get_col(table, 12), nullptr);
    EXPECT_EQ(tal_table_nrows(table), 3);
    // The setters below give no new table back but change this one, so the other owner is let go
    // first.
    held = ref();
    tal_table_set_col_idx(table, 0, other);
    tal_table_set_col_name(table, 0, 20);
    EXPECT_EQ(tal_table_get_col(table, 20), other.get());
    EXPECT_EQ(tal_table_col_name(table, 2), -1);

    // The empty segment counts as no rows: 3 + 0 + 3 = 6.
    ref parted = tal_list_of(column.share(), ref(), other.share());
    parted->type = TAL_PARTED + TAL_I64;
    EXPECT_EQ(tal_parted_nrows(parted), 6);
}

} // namespace

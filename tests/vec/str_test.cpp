/*
 * Builds vectors of texts, then appends, replaces, joins and compacts them, and compares what is
 * read back with plain strings. Texts of up to twelve bytes need no pool while longer ones do, so
 * the cases choose lengths on both sides of that limit and watch the length of the pool. The last
 * test compares single text atoms instead of vectors.
 */
#include "vec/str.h"

#include <gtest/gtest.h>

namespace {

ref strings(std::initializer_list<std::string_view> texts) {
    ref v = tal_vec_new(TAL_STR, 0);
    for (std::string_view text : texts) v = tal_str_vec_append(std::move(v), text);
    return v;
}
std::vector<std::string> read(const tal_t* v) {
    std::vector<std::string> texts;
    for (int64_t i = 0; i < v->len; ++i) texts.emplace_back(tal_str_view(v, i));
    return texts;
}
using texts = std::vector<std::string>;

const std::string twelve(12, 'b'), thirteen(13, 'c'), thirty(30, 'd');

TEST(str, short_texts_need_no_pool) {
    ref v = strings({"", "a", twelve});
    EXPECT_EQ(v->pool, nullptr);
    v = tal_str_vec_append(std::move(v), thirteen);
    EXPECT_EQ(v->pool->len, 13);
    EXPECT_EQ(read(v), (texts{"", "a", twelve, thirteen}));
}

TEST(str, a_text_of_the_vector_itself_can_be_added) {
    ref v = strings({thirty});
    for (int i = 0; i < 100; ++i) {
        // The view may point into the very storage that the append has to enlarge, so the text
        // must survive a move of its own bytes.
        std::string_view last = tal_str_view(v, i);
        v = tal_str_vec_append(std::move(v), last);
    }
    EXPECT_EQ(read(v), texts(101, thirty));
}

TEST(str, replaced_texts_are_dropped_when_compacted) {
    ref v = strings({thirty, "x", thirteen}), held = v.share();
    v = tal_str_vec_set(std::move(v), 0, "short");
    v = tal_str_vec_set(std::move(v), 1, thirty);
    v = tal_str_vec_set(std::move(v), 1, "y");
    // Replacing leaves the old bytes in the pool: 30 + 13 from the start and 30 for the text put
    // in place of "x" make 73. Once "y" is set only the 13 are still in use.
    EXPECT_EQ(v->pool->len, 73);
    v = tal_str_vec_compact(std::move(v));
    EXPECT_EQ(v->pool->len, 13);
    EXPECT_EQ(read(v), (texts{"short", "y", thirteen}));
    EXPECT_EQ(read(held), (texts{thirty, "x", thirteen}));
}

TEST(str, joins_slices_inserts) {
    ref a = strings({"a", thirty}), b = strings({thirteen, "b", twelve});
    ref tail = tal_vec_slice(b, 0, 2), both = tal_vec_concat(a, tail);
    EXPECT_EQ(read(both), (texts{"a", thirty, thirteen, "b"}));
    ref inserted = tal_str_vec_insert_at(both, 1, thirteen);
    EXPECT_EQ(read(inserted), (texts{"a", thirteen, thirty, thirteen, "b"}));
    const char* parts[] = {"a", thirty.data(), thirteen.data()};
    uint32_t lens[] = {1, 30, 13};
    // A 1 in the mask makes its item read as empty, whatever text and length are given for it.
    uint8_t mask[] = {0, 1, 0};
    ref built = tal_str_vec_from_parts(parts, lens, mask, 3);
    EXPECT_EQ(read(built), (texts{"a", "", thirteen}));
}

TEST(str, writing_drops_an_attached_index) {
    ref v = strings({"a", thirty});
    v->index = tal_vec_new(TAL_I64, 1).detach();
    v->attrs |= TAL_ATTR_INDEX | TAL_ATTR_SORTED;
    // The texts would still be in order after this, "a" before the c's, yet the sorted mark has to
    // go along with the index.
    v = tal_str_vec_set(std::move(v), 1, thirteen);
    EXPECT_FALSE(v->attrs & (TAL_ATTR_INDEX | TAL_ATTR_SORTED));
    EXPECT_EQ(read(v), (texts{"a", thirteen}));
}

TEST(str, atoms_are_ordered_by_bytes) {
    // The byte 0xff has to count as 255 and come after 'a', which is 97. Compared as a signed char
    // it would be -1 and come first.
    ref six = tal_str("abcdef"), seven = tal_str("abcdefg"), empty = tal_str(""), high = tal_str("\xff");
    EXPECT_EQ(string_of(six), "abcdef");
    EXPECT_EQ(string_of(seven), "abcdefg");
    EXPECT_LT(tal_str_cmp(six, seven), 0);
    EXPECT_LT(tal_str_cmp(empty, six), 0);
    EXPECT_GT(tal_str_cmp(high, six), 0);
}

} // namespace

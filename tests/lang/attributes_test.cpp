/*
 * Checks attributes, attached indexes and links on small vectors that are written as text, and
 * compares what comes back as text too. An error is turned into text in the same way as a value,
 * so one table of cases can hold both. Symbols are set up once before the tests, which intern
 * names of attributes and columns. Links find their table through a global hook, which the last
 * test replaces and puts back.
 */
#include "lang/words/attributes.h"

#include <gtest/gtest.h>

#include "ops/index/attributes.h"
#include "ops/index/index.h"
#include "ops/joins/link.h"
#include "ops/notation.h"
#include "vec/dict.h"

namespace {

// A value without attributes gives "s:", an empty vector of symbols.
std::string attributes_of(const ref& x) {
    ref names = tal_attr_get_fn(x);
    return text_of(names);
}
// The empty string means that there was nothing to follow. It differs from the text of an empty
// column, which still has its type in front.
std::string linked(const ref& link, const char* column) {
    std::optional<ref> items = link_deref(link, tal_sym_intern(column));
    return items ? text_of(*items) : "";
}

struct attributes : testing::Test {
    static void SetUpTestSuite() { ASSERT_EQ(tal_sym_init(), TAL_OK); }
};

TEST_F(attributes, hold_or_are_refused) {
    struct {
        const char *name, *vector, *answer; // the attributes, or the error
    } cases[] = {
        {"sorted", "j: 0N 1 2", "s: sorted"},  {"sorted", "j: 3 1 2", "'domain"},
        {"sorted", "s: a b", "'nyi"},          {"sorted", "j 1", "'type"},
        {"unique", "j: 1 2 1", "'domain"},     {"unique", "s: a b", "s: unique"},
        {"grouped", "j: 1 2 1", "s: grouped"}, {"grouped", "g: 1 2", "'nyi"},
        {"parted", "j: 1 1 2", "s: parted"},   {"parted", "j: 1 2 1", "'domain"},
        {"quick", "j: 1 2", "'domain"},
    };
    for (auto& c : cases) {
        // Initialized from left to right, so x and name exist before marked is made of them. x
        // stays in scope to show below that marking made another value.
        ref x = value(c.vector), name = tal_sym(tal_sym_intern(c.name)), marked = tal_attr_set_fn(name, x);
        EXPECT_EQ(marked.failed() ? text_of(marked) : attributes_of(marked), c.answer) << c.name << ' ' << c.vector;
        if (marked.failed()) continue;
        EXPECT_EQ(attributes_of(x), "s:"); // the value given is not changed
        EXPECT_EQ(attributes_of(without_attributes(marked)), "s:");
    }
}

TEST_F(attributes, indexes_say_what_they_are) {
    struct {
        index_kind kind;
        const char *vector, *answer; // "name value ..." behind those that all have; or the error
    } cases[] = {
        {index_kind::hash, "j: 5 0N 5", "capacity 16 n_keys 2"},
        {index_kind::sort, "j: 3 1 2", "perm_len 3"},
        {index_kind::zone, "h: 3 0N -7 0N", "min -7 max 3 n_nulls 2"},
        {index_kind::zone, "f: 0N 0.5 -0W", "min -0W max 0.5 n_nulls 1"},
        {index_kind::zone, "x: 200 3", "min 3 max 200 n_nulls 0"},
        {index_kind::zone, "f: 0N", "min 0 max 0 n_nulls 1"},
        {index_kind::zone, "d:", "min 0 max 0 n_nulls 0"},
        {index_kind::bloom, "j: 1 2 3 4 5 6 7 8 9", "m_bits 128 k 3 n_keys 9"},
        {index_kind::zone, "s: a", "'nyi"},
        {index_kind::sort, "g: 1", "'nyi"},
        {index_kind::dict, "j: 1", "'nyi"},
        {index_kind::chunk_zone, "j: 1", "'domain"},
        {index_kind::bloom, "j 1", "'type"},
    };
    for (auto& c : cases) {
        // share() hands over a reference of its own, so that x can be looked at afterwards and be
        // found without an index.
        ref x = value(c.vector), indexed = index_attach(x.share(), c.kind);
        std::string said = indexed.failed() ? text_of(indexed) : "";
        if (!indexed.failed()) {
            ref info = tal_idx_info_fn(indexed);
            const tal_t *names = tal_dict_keys(info), *values = tal_dict_vals(info);
            // The first four entries are skipped, as all kinds have them. Without its type letter,
            // "j 16" leaves " 16", which makes "capacity 16" with the name.
            for (int64_t i = 4; i < names->len; ++i)
                said += (i > 4 ? " " : "") + std::string(tal_sym_text(tal_sym_at(names, i))) +
                        text_of(tal_list_get(values, i)).substr(1);
        }
        EXPECT_EQ(said, c.answer) << c.vector;
        EXPECT_FALSE(tal_has_index(x));
    }
}

TEST_F(attributes, links_follow_the_table_that_a_name_has) {
    // Static, so that the lambda can use it without a capture: one with captures would not convert
    // to the plain function pointer of the hook.
    static ref table;
    auto before = std::exchange(tal_link_lookup, [](int64_t) -> tal_t* { return table; });
    auto define = [](const char* column) {
        ref items = value(column);
        table = tal_table_add_col(tal_table_new(1), tal_sym_intern("city"), items);
    };
    define("j: 10 20 30");
    for (const char* rows : {"j: 2 0 0N -1 3", "i: 2 0 0N -1 3"}) {
        ref link = link_attach(value(rows), 1);
        // A null row, a negative one and row 3 of a table of three rows all give nulls.
        EXPECT_EQ(linked(link, "city"), "j: 30 10 0N 0N 0N");
        EXPECT_EQ(linked(tal_vec_slice(link, 0, 2), "city"), "j: 30 10");
        EXPECT_EQ(linked(link, "street"), "");
        // The link is moved away here, so this has to be its last use in the round.
        EXPECT_EQ(linked(link_detach(std::move(link)), "city"), "");
    }
    // Attached while the column holds longs, and followed after it holds symbols: the table is
    // looked up when the link is followed.
    ref link = link_attach(value("j: 1"), 1);
    define("s: a b");
    EXPECT_EQ(linked(link, "city"), "s: b");
    EXPECT_EQ(text_of(link_attach(value("h: 1"), 1)), "'type");
    // Now the hook returns null: a new link is refused, and the old one leads nowhere.
    table = ref();
    EXPECT_EQ(text_of(link_attach(value("j: 1"), 1)), "'name");
    EXPECT_EQ(linked(link, "city"), "");
    tal_link_lookup = before;
}

} // namespace

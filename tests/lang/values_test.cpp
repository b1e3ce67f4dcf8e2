/*
 * Checks how values are built, joined, cast, combined and shown, by comparing the text of each
 * result with what is expected. Inputs are written in a short notation or put together by the
 * small helpers at the top. Two texts are in use: text_of gives the type with the items and the
 * code of an error, while shown gives source form and the message of an error. Symbols are set up
 * once, before the tests intern any.
 */
#include "lang/values.h"

#include <gtest/gtest.h>

#include "lang/atomic.h"
#include "lang/format.h"
#include "ops/items/kernels.h"
#include "ops/items/unary.h"
#include "ops/notation.h"

namespace {

struct values : testing::Test {
    static void SetUpTestSuite() { ASSERT_EQ(tal_sym_init(), TAL_OK); }
};

ref str(std::string_view s) { return tal_str(s); }
ref sym(std::string_view s) { return tal_sym(tal_sym_intern(s)); }
// An error gives its message, so that a case can check the wording and not just the code.
std::string shown(const ref& x) {
    return x.failed() ? std::string(tal_error_msg(x)) : format_value(x, fmt_mode::source);
}

// Moves the references into the list, so a value that is still needed has to be passed as a copy
// or by share().
template <class... Refs>
ref list(Refs... items) {
    return tal_list_of(std::move(items)...);
}
template <class... Refs>
ref enlist(Refs... items) {
    // Bare pointers, which hold for the call because the parameters own the values until this
    // function returns.
    tal_t* all[] = {items.get()...};
    return tal_enlist_fn(all, sizeof...(items));
}
ref table(std::string_view name, ref column) {
    return tal_table_add_col(tal_table_new(1), tal_sym_intern(name), column);
}

// A long beside a float becomes a float, and a null long stays null in a vector of longs. Strings,
// and a number beside a symbol, stay items of a list.
TEST_F(values, enlist_makes_a_vector_where_it_can) {
    EXPECT_EQ(text_of(enlist(value("j 1"), value("f 2.5"))), "f: 1 2.5");
    EXPECT_EQ(text_of(enlist(value("j 0N"), value("j 1"))), "j: 0N 1");
    EXPECT_EQ(shown(enlist(str("a"), str("bc"))), "[\"a\" \"bc\"]");
    EXPECT_EQ(shown(enlist(value("j 1"), sym("b"))), "(list 1 b)");
}

// Every kind beside every other.
TEST_F(values, concat) {
    struct {
        ref x, y;
        const char* result;
    } cases[] = {
        {str("ab"), str("cd"), "\"abcd\""},
        {value("j 1"), value("j: 2 3"), "[1 2 3]"},
        {value("c: 97"), value("c 98"), "[a b]"},
        {value("j 0N"), value("j 1"), "[0Nl 1]"},
        {value("j 1"), value("f 1"), "(list 1 1.0)"},
        {value("j: 1"), value("f: 2"), "(list 1 2.0)"},
        {value("j 1"), value("f: 2"), "concat: cannot concatenate i64 and F64"},
        {value("j: 1"), list(value("j 2"), sym("a")), "(list 1 2 a)"},
        {list(value("j 2"), sym("a")), value("j 1"), "(list 2 a 1)"},
        {str("a"), enlist(str("b")), "concat: unsupported element type STR"},
        {table("a", value("j: 1")), table("a", value("j: 2")), "(table [a] (list [1 2]))"},
        {table("a", value("j: 1")), table("a", value("f: 2")), "concat: column type mismatch, got I64 and F64"},
        {tal_dict_new(value("s: a b"), value("j: 1 2")), tal_dict_new(value("s: b c"), value("j: 3 4")),
         "{a:1 b:3 c:4}"},
    };
    // Atoms of two types make a list, and so do vectors of two types, but an atom with a vector of
    // another type is refused. Of two dictionaries the right one wins: b is 2 on the left and 3 in
    // the result.
    for (auto& c : cases) {
        ref both = tal_concat_fn(c.x, c.y);
        EXPECT_EQ(shown(both), c.result);
    }
}

TEST_F(values, raze) {
    // One list holds vectors, an empty one among them, and the other mixes a vector with atoms.
    // Both have to end as one flat vector.
    ref parts = list(value("j: 1 0N"), value("j:"), value("j: 2")),
        mixed = list(value("j: 1"), value("j 2"), value("j 3"));
    ref flat = tal_raze_fn(parts), pairwise = tal_raze_fn(mixed);
    EXPECT_EQ(text_of(flat), "j: 1 0N 2");
    EXPECT_EQ(text_of(pairwise), "j: 1 2 3");
}

TEST_F(values, dictionaries_and_tables) {
    ref keys = value("s: a b"), five = value("j 5"), short_list = list(value("j 1"));
    // A single value is repeated for every key, while a list that is too short is filled up with
    // nulls of its type.
    ref all = tal_dict_fn(keys, five), some = tal_dict_fn(keys, short_list);
    EXPECT_EQ(shown(all), "{a:5 b:5}");
    EXPECT_EQ(shown(some), "{a:1 b:0Nl}");

    // Each inner list becomes a column: 1 and 2.5 meet as floats, and the strings stay strings.
    ref columns = list(list(value("j 1"), value("f 2.5")), list(str("x"), str("y")));
    ref made = tal_table_fn(keys, columns);
    EXPECT_EQ(shown(made), "(table [a b] (list [1.0 2.5] [\"x\" \"y\"]))");
    // A long and a symbol have no type in common, so the table is refused, and the message names
    // the type that the first item set.
    ref wrong = list(list(value("j 1"), sym("x")), value("j: 1 2")), error = tal_table_fn(keys, wrong);
    EXPECT_EQ(shown(error), "table: I64 column element type mismatch, got sym");

    // Each key is repeated for the items of its group: a twice and b three times, in step with 1
    // to 5.
    ref names = value("s: s v"), nested = list(value("s: a b"), list(value("j: 1 2"), value("j: 3 4 5")));
    ref grouped = tal_table_fn(names, nested), flat = tal_ungroup_fn(grouped);
    EXPECT_EQ(shown(flat), "(table [s v] (list [a a b b b] [1 2 3 4 5]))");
}

TEST_F(values, choosing) {
    // The positions that come out are longs, so they also serve as the wrong kind of argument for
    // the second call.
    ref flags = value("b: 1 0 1"), where = tal_where_fn(flags), refused = tal_where_fn(where);
    EXPECT_EQ(text_of(where), "j: 0 2");
    EXPECT_EQ(shown(refused), "where: argument must be a b8 vector, got I64");
    // 5 lies between 2 and 8; 1 and 9 lie outside on either side.
    ref x = value("j: 1 5 9"), range = value("j: 2 8"), inside = tal_within_fn(x, range);
    EXPECT_EQ(text_of(inside), "b: 0 1 0");
}

TEST_F(values, casts_from_and_to_text) {
    struct {
        const char* type;
        ref x;
        const char* result;
    } cases[] = {
        {"i64", str("12abc"), "j 12"},
        {"I32", str("99999999999"), "i 2147483647"},
        {"u8", str("300"), "x 44"},
        {"date", str("2024.02.30"), "d 8826"},
        {"date", str("2024.13.01"), "'domain"}, // no such month
        {"time", str("12:30"), "t 45000000"},
        {"time", str("00:00:01.05"), "t 1050"},
        {"timestamp", str("2024-03-01T10:00:00+01:00"), "p 762598800000000000"},
        {"timestamp", str("2024.03.01D09:00:00"), "p 762598800000000000"},
        {"guid", str("00000000-0000-0000-0000-00000000000g"), "'domain"},
        {"i64", str(""), "'domain"},
        {"sym", value("f 0.1"), "s 0.10000000000000001"},
        {"sym", value("c 97"), "s 97"},
        {"i64", list(value("j 1"), value("f 2.5"), str("3")), "j: 1 2 3"},
        {"i64", list(sym("a")), "'type"},
        {"date", value("j 0N"), "d 0N"},
        {"f32", value("j 1"), "'domain"},
    };
    // Text is read as far as it makes a number, an I32 stops at its largest value, and a u8 wraps:
    // 300 less 256 is 44. 2024.02.30 runs over into the first of March, day 8826 from 2000.01.01.
    // Ten o'clock at +01:00 is nine o'clock, the same timestamp as in the line after it.
    for (auto& c : cases) {
        ref type = sym(c.type), result = tal_cast_fn(type, c.x);
        EXPECT_EQ(text_of(result), c.result) << c.type;
    }
    // The sign of a negative zero is not to show in the text.
    ref to_str = sym("str"), to_dict = sym("dict"), to_table = sym("table"), zero = tal_f64(-0.0);
    // The table goes to a dictionary and back, and has to come out as it went in.
    ref text = tal_cast_fn(to_str, zero), t = table("a", value("j: 1")), dict = tal_cast_fn(to_dict, t),
        back = tal_cast_fn(to_table, dict);
    EXPECT_EQ(shown(text), "\"0\"");
    EXPECT_EQ(shown(back), shown(t));
}

TEST_F(values, atoms_as_text) {
    const char* cases[][2] = {
        {"f 2.5", "2.5"},
        {"f 3", "3.0"},
        {"f 0.05", "5.00e-02"},
        {"f 1234567", "1.23e+06"},
        {"f 0N", "0Nf"},
        {"f -0W", "-inf"},
        {"c 97", "a"},
        {"c 32", "null"},
        {"x 10", "0x0a"},
        {"b 1", "true"},
        {"m -1", "1999.12m"},
        {"d 59", "2000.02.29"},
        {"p -1", "1999.12.31D23:59:59.999999999"},
        {"z 0.5", "2000.01.01T12:00:00.000"},
        {"n -1", "-0D00:00:00.000000001"},
        {"t -1", "-00:00:00.001"},
        {"u 61", "01:01"},
        {"v 3661", "01:01:01"},
        {"i 0N", "0Ni"},
    };
    // Dates count from 2000.01.01, so day 59 is the leap day, and -1 falls in 1999. Spans of time
    // keep a minus sign instead. Floats that are small or large are cut to three digits with an
    // exponent.
    for (auto& c : cases) {
        ref x = value(c[0]);
        EXPECT_EQ(shown(x), c[1]);
    }
}

TEST_F(values, display_stays_within_a_line) {
    ref many = tal_vec_of_len(TAL_I64, 100);
    // Filled by reference before it is formatted, as the vector was made by length alone.
    for (auto& x : items<int64_t>(many)) x = 123456789;
    std::string line = format_value(many, fmt_mode::display);
    // Eight of the hundred numbers fit, and ".." stands for the others.
    EXPECT_EQ(line, "[123456789 123456789 123456789 123456789 123456789 123456789 123456789 123456789 ..]");
    ref small = table("a", value("j: 1 2"));
    // The last line, with the counts, is 37 characters wide and so sets the width of the frame;
    // the one column is stretched to fill it.
    EXPECT_EQ(format_value(small, fmt_mode::display), "┌─────────────────────────────────────┐\n"
                                                      "│                  a                  │\n"
                                                      "│                 I64                 │\n"
                                                      "├─────────────────────────────────────┤\n"
                                                      "│ 1                                   │\n"
                                                      "│ 2                                   │\n"
                                                      "├─────────────────────────────────────┤\n"
                                                      "│ 2 rows (2 shown) 1 columns (1 shown)│\n"
                                                      "└─────────────────────────────────────┘");
    // Shares the long vector, which must be shortened within a dictionary just as it was on its
    // own.
    ref dict = tal_dict_new(value("s: first second"), list(many.share(), value("j: 1")));
    EXPECT_EQ(format_pretty(dict), "{\n  first: " + line + "\n  second: [1]\n}");
}

TEST_F(values, words_of_atoms_reach_into_lists) {
    // A vector, an atom and a list within the list, so that the words have to go down to different
    // depths.
    ref x = list(value("j: 1 2"), value("j 3"), list(value("f 4"))), one = value("j 1");
    EXPECT_EQ(shown(atomic_map_binary_op(add_fn, x, one)), "(list [2 3] 4 [5.0])");
    EXPECT_EQ(shown(atomic_map_binary_op(add_fn, x, x)), "(list [2 4] 6 [8.0])");
    EXPECT_EQ(shown(atomic_map_unary(neg_fn, x)), "(list [-1 -2] -3 [-4.0])");
    // Three items against two: lists are paired item by item, so the lengths have to be the same.
    ref two = value("j: 1 2");
    EXPECT_EQ(text_of(atomic_map_binary_op(add_fn, x, two)), "'length");
}

TEST_F(values, logic) {
    struct {
        // A pointer to the word, so that "and" and "or" go through one loop.
        ref (*word)(tal_t*, tal_t*);
        const char *x, *y, *result;
    } cases[] = {
        {tal_and_fn, "b: 1 0 1", "b: 1 1", "b: 1 0"},
        {tal_and_fn, "b: 1 0", "j 0", "b: 0 0"},
        {tal_or_fn, "i 0", "j 0", "b 1"}, // of the zeros, only the long and the float one are false
        {tal_or_fn, "j 0N", "f 0", "b 0"},
    };
    // Vectors of unequal length give an answer as long as the shorter one, and an atom is paired
    // with every item. A null long and a float zero both count as false.
    for (auto& c : cases) {
        ref x = value(c.x), y = value(c.y);
        EXPECT_EQ(text_of(c.word(x, y)), c.result);
    }
    // The answer keeps the shape of what is given: a vector for a vector, an atom for an atom.
    ref flags = value("b: 1 0"), zero = value("j 0");
    EXPECT_EQ(text_of(tal_not_fn(flags)), "b: 0 1");
    EXPECT_EQ(text_of(tal_not_fn(zero)), "b 1");
}

} // namespace

/*
 * Checks the operations on two operands, both the type and the values they give. Cases are written
 * in the notation that value reads and text_of writes, so a result or a refusal is compared as
 * text. The expected types stand in tables, the values in a list of cases, and mixtures of vectors
 * and atoms are held against each other. The last tests turn to long slices and to results written
 * into an operand's own memory.
 */
#include "ops/items/kernels.h"

#include <gtest/gtest.h>

#include "ops/notation.h"

namespace {

// One letter a type, the rows' operand on the left. "." is refused, "O" and "S" with texts of their own.
constexpr char order[] = "bxhijefcpmdznuvt";
// rows[i][j] is the type letter for order[i] on the left and order[j] on the right, so a change to
// order moves rows and columns in all tables. Under sub, the row of d has i in the column of d: a
// date less a date is an int. The row of p has S there, so p less d is refused with the text for
// type_from_finer.
struct {
    tal_op op;
    const char* rows[16];
} tables[] = {
    {tal_op::add,
     {"iiiijef.pmdznuvt", "ixiijef.pmdznuvt", "iiiijef.pmdznuvt", "iiiijef.pmdznuvt", "jjjjjef.pmdznuvt",
      "eeeeeef.pmdznuvt", "ffffffffOOzzOOOO", "......f.pmdznuvt", "ppppppOpn...pppp", "mmmmmmOm....pppp",
      "ddddddzd....pppp", "zzzzzzzz........", "nnnnnnOnppp.nnnn", "uuuuuuOuppp.nuvt", "vvvvvvOvppp.nvvt",
      "ttttttOtppp.nttt"}},
    {tal_op::sub,
     {"iiiijefipmdznuvt", "ixiijefipmdznuvt", "iiiijefipmdznuvt", "iiiijefipmdznuvt", "jjjjjefjpmdznuvt",
      "eeeeeefepmdznuvt", "ffffffff....nuvt", "......f.pmdznuvt", "ppppppppn.S.pppp", "mmmmmmmm.i..pppp",
      "dddddddd..i.pppp", "zzzzzzzz...f....", "nnnnnnnnppp.nnnn", "uuuuuuuuppp.nuvt", "vvvvvvvvppp.nvvt",
      "ttttttttppp.nttt"}},
    {tal_op::mul,
     {"iiiijef.pmdznuvt", "ixiijef.pmdznuvt", "iiiijef.pmdznuvt", "iiiijef.pmdznuvt", "jjjjjef.pmdznuvt",
      "eeeeeef.pmdznuvt", "ffffffffffzzffff", "......f.pmdznuvt", "ppppppfp........", "mmmmmmfm........",
      "ddddddzd........", "zzzzzzzz........", "nnnnnnfn........", "uuuuuufu........", "vvvvvvfv........",
      "ttttttft........"}},
    {tal_op::mod,
     {"iiiijef.pmdznuvt", "iiiijef.pmdznuvt", "iiiijef.pmdznuvt", "iiiijef.pmdznuvt", "jjjjjef.pmdznuvt",
      "ffffffffffzzffff", "ffffffffffzzffff", "......f.pmdznuvt", "nnnnnnfn........", "iiiiiifi........",
      "iiiiii.i........", "ffffffff........", "nnnnnnfn........", "uuuuuufu........", "vvvvvvfv........",
      "ttttttft........"}},
    {tal_op::min2,
     {"bxhijefcpmdznuvt", "xxhijefcpmdznuvt", "hhhijefcpmdznuvt", "iiiijefcpmdznuvt", "jjjjjefcpmdznuvt",
      "eeeeeefcpmdznuvt", "fffffffcpmdznuvt", "ccccccccpmdznuvt", "ppppppppppppnuvt", "mmmmmmmmpmd.....",
      "ddddddddpddz....", "zzzzzzzzp.zznuvt", "nnnnnnnnn..nnnnn", "uuuuuuuuu..unuvt", "vvvvvvvvv..vnvvt",
      "ttttttttt..tnttt"}},
};

TEST(kernels, result_types) {
    for (auto& table : tables) {
        for (int i = 0; i < 16; ++i) {
            for (int j = 0; j < 16; ++j) {
                int8_t type = result_type(table.op, type_of_letter(order[i]), type_of_letter(order[j]));
                // Positive codes are types. Two of the other codes have letters of their own, and
                // whatever remains counts as a plain refusal.
                char letter = type > 0                   ? type_infos[type].letter
                              : type == type_needs_whole ? 'O'
                              : type == type_from_finer  ? 'S'
                                                         : '.';
                EXPECT_EQ(letter, table.rows[i][j])
                    << "operation " << int(table.op) << ": " << order[i] << " and " << order[j];
            }
        }
    }
}

// Each row computes x fn y. A colon after the type letter makes a vector, without it the operand
// is an atom; 0N is null and 0W infinity. Whole division rounds down and the remainder takes the
// divisor's sign: -7 by 2 gives -4 and 1, 7 by -2 gives -4 and -1. A bucket is that quotient times
// the width: -7 by 3 gives -9. d 1 plus u 1 is a day and a minute in nanoseconds, 86460000000000.
// Sums wrap, so x 200 plus x 100 is 300 - 256 = 44.
struct {
    ref (*fn)(tal_t*, tal_t*);
    const char *x, *y, *result;
} cases[] = {
    // Integers wrap at the width of the result, and what lands on the null is one.
    {add_fn, "h: 30000 0N", "h 30000", "i: 60000 0N"},
    {add_fn, "x 200", "x 100", "x 44"},
    {add_fn, "i: 2147483647 1", "i 1", "i: 0N 2"},
    {add_fn, "j 9223372036854775807", "j 1", "j 0N"},
    {add_fn, "j: 9007199254740993 0N", "j: 1 1", "j: 9007199254740994 0N"},
    {sub_fn, "x 3", "x 5", "x 254"},
    {mul_fn, "i: 65536 3", "i: 65536 -4", "i: 0 -12"},
    {add_fn, "i: 1 2 0N", "f 0.5", "f: 1.5 2.5 0N"},
    {add_fn, "e: 1.5", "e: 0N", "e: 0N"},
    {add_fn, "j 0N", "s a", "'type"},
    {add_fn, "j: 1 2 3", "j: 1 2", "'length"},
    {add_fn, "j:", "f 1.5", "f:"},
    {add_fn, "s:", "j 1", "j:"},
    // Times
    {add_fn, "p 10", "e -2.5", "p 8"},
    {add_fn, "d 5", "j 4294967299", "d 8"},
    {add_fn, "d 10", "f 2.5", "z 12.5"},
    {add_fn, "m: 1 0N -1", "n 5", "p: 2678400000000005 0N -2678399999999995"},
    {add_fn, "d: 1", "u: 1", "p: 86460000000000"},
    {add_fn, "u 7", "v 3", "v 423"},
    {add_fn, "t 1", "n 5", "n 1000005"},
    {sub_fn, "n: 10", "d: 1", "p: -86399999999990"},
    {sub_fn, "d: 5 0N", "d 2", "i: 3 0N"},
    {sub_fn, "z 2.5", "z 1", "f 1.5"},
    {sub_fn, "j: 10", "c: 32", "j: -22"},
    {sub_fn, "p 1", "d 1", "'type"},
    {mul_fn, "m 10", "e 2.5", "m 25"},
    {mul_fn, "n 4611686018427387904", "e 4", "n 0N"},
    {mul_fn, "n 10", "f 2.5", "f 25"},
    {mul_fn, "c 97", "f 2", "f 194"},
    // Division
    {div_fn, "j: 7 -7 0", "j 0", "f: 0W -0W 0N"},
    {div_fn, "p 10", "p 4", "f 2.5"},
    {idiv_fn, "j: 7 -7 7 -7", "j: 2 2 -2 -2", "j: 3 -4 -4 3"},
    {mod_fn, "j: 7 -7 7 -7", "j: 2 2 -2 -2", "j: 1 1 -1 -1"},
    {idiv_fn, "j: 5 0N 5", "j: 0 1 0N", "j: 0N 0N 0N"},
    {idiv_fn, "i: 7 -7 0N 2147483647 -2147483647", "i 3", "i: 2 -3 0N 715827882 -715827883"},
    {idiv_fn, "j: 7 -7 -9223372036854775807", "j 3", "j: 2 -3 -3074457345618258603"},
    {idiv_fn, "i: -2147483647 0N", "i -1", "i: 2147483647 0N"},
    {idiv_fn, "j 9223372036854775807", "j -1", "j -9223372036854775807"},
    {idiv_fn, "f: 7.5 7.5", "f: 0 0W", "f: 0N 0"},
    {idiv_fn, "i 7", "f 0.000000001", "i -1589934592"},
    {idiv_fn, "j 7", "f 1e-300", "j 0N"},
    {idiv_fn, "c 32", "j 3", "i 10"},
    {mod_fn, "d: 0 9 -1", "j 7", "i: 0 2 6"},
    {mod_fn, "p: 10 -10", "j 3", "n: 1 2"},
    {mod_fn, "f: -7.5 7.5", "f: 2 -2", "f: 0.5 -0.5"},
    {mod_fn, "j -7", "e 2.5", "e 0.5"},
    {mod_fn, "i 7", "j 0", "j 0N"},
    // Buckets
    {xbar_fn, "j: 7 -7 0N", "j 3", "j: 6 -9 0N"},
    {xbar_fn, "j: 7 -7 0N", "j -3", "j: 9 -6 0N"},
    {xbar_fn, "j: 7 -7 0N", "j -1", "j: 7 -7 0N"},
    {xbar_fn, "p: 130000000000 0N", "t 7", "p: 129997000000 0N"},
    {xbar_fn, "p: 130000000000", "v 7", "p: 126000000000"},
    {xbar_fn, "d: 17", "n 604800000000000", "d: 14"},
    {xbar_fn, "h 7", "h 3", "h 6"},
    {xbar_fn, "f: 7.5 -7.5 0N", "f 2", "f: 6 -8 0N"},
    {xbar_fn, "j: 7", "j 0", "'domain"},
    {xbar_fn, "p 1", "f 2", "'type"},
    // Comparison: long integers exactly, floats within their rounding, nulls first
    {eq_fn, "j 9007199254740993", "j 9007199254740992", "b 0"},
    {eq_fn, "j: 1 2 3", "f 1.00000000000001", "b: 1 0 0"},
    {lt_fn, "f: 1 0N 0N -0W 1", "f: 1.00000000000001 1 0N 0W 0W", "b: 0 1 0 1 1"},
    {lte_fn, "f: 0N 1 0W", "f: 0N 0N 0W", "b: 1 0 1"},
    {gt_fn, "i: 1 0N 7", "j 3000000000", "b: 0 0 0"},
    {gt_fn, "i: 1 0N 7", "j 0N", "b: 1 0 1"},
    {gte_fn, "x: 1 200", "j 200", "b: 0 1"},
    {gte_fn, "x: 0 200", "j 0N", "b: 1 1"},
    {lt_fn, "c: 32 97 9", "c: 97 32 32", "b: 1 0 0"},
    {eq_fn, "i 0N", "p 0N", "b 1"},
    {eq_fn, "j 0N", "s a", "b 0"},
    {lt_fn, "j 0N", "s a", "'type"},
    {lt_fn, "s: b a aa", "s aa", "b: 0 1 0"},
    {eq_fn, "s: b a aa", "s a", "b: 0 1 0"},
    {neq_fn, "g: 1 2", "g 1", "b: 0 1"},
    {eq_fn, "d: 1 0", "p 86400000000000", "b: 1 0"},
    {eq_fn, "m: 1", "d: 31", "b: 1"},
    {lt_fn, "u 1", "v 61", "b 1"},
    {eq_fn, "p: 86460000000000 0N", "u 1", "b: 1 0"},
    {eq_fn, "z 1.5", "p 129600000000000", "b 1"},
    // The lesser, the greater, the filled-in
    {min2_fn, "j: 1 0N 3", "j: 2 2 0N", "j: 1 0N 0N"},
    {max2_fn, "j: 1 0N 3", "j: 2 2 0N", "j: 2 2 3"},
    {max2_fn, "f: 1 0N 3", "f: 2 2 0N", "f: 2 2 3"},
    {min2_fn, "j 1", "f 2.5", "f 1"},
    {min2_fn, "i: 1 2", "j: 3 4", "j: 1 2"},
    {min2_fn, "s a", "s b", "'type"},
    {max2_fn, "c: 32 97", "c: 9 98", "c: 9 98"},
    {fill_fn, "j: 0 0N 0", "j: 1 0N 3", "j: 1 0N 3"},
    {fill_fn, "c 45", "c: 97 32", "c: 97 45"},
    {fill_fn, "d: 5 5", "m: 0N 1", "d: 5 31"},
    {pow_fn, "j: 2 -8 0N -1", "f: 10 0.5 2 0W", "f: 1024 0N 0N 0N"},
    {xlog_fn, "j 2", "j: 8 0N", "f: 3 0N"},
};

TEST(kernels, values) {
    // Symbols such as s a need the symbol table in place before value reads them.
    ASSERT_EQ(tal_sym_init(), TAL_OK);
    for (auto& c : cases) {
        ref x = value(c.x), y = value(c.y), result = c.fn(x, y);
        // The text carries the type letter and the colon, so i 10 for j 10 fails, and so does an
        // atom where a vector is due.
        EXPECT_EQ(text_of(result), c.result) << c.x << " with " << c.y;
    }
}

// Whatever the types, an item of a result is what the two atoms give: each of these numbers with each.
TEST(kernels, vectors_agree_with_atoms) {
    const char* numbers[] = {"1", "0", "0N", "-7", "100", "0W", "-0W"};
    std::string lefts, rights;
    for (std::string a : numbers) {
        for (std::string b : numbers) {
            // The left number changes every seven items and the right one with each, so 49 items
            // hold all pairs: item 9 sets numbers[1], 0, against numbers[2], 0N.
            lefts += " " + a;
            rights += " " + b;
        }
    }
    // Counts through the numeric values of tal_op up to fill, so an operation numbered after fill
    // is not tried here.
    for (int op = 0; op <= int(tal_op::fill); ++op) {
        for (const char* a = order; *a; ++a) {
            for (const char* b = order; *b; ++b) {
                ref x = value(std::string(1, *a) + ":" + lefts), y = value(std::string(1, *b) + ":" + rights);
                ref both = apply_binary(tal_op(op), x, y);
                for (int64_t i = 0; i < x->len; ++i) {
                    ref p = collection_elem(x, i), q = collection_elem(y, i), one = apply_binary(tal_op(op), p, q);
                    std::string expected = text_of(one),
                                where = text_of(p) + " and " + text_of(q) + " by " + std::to_string(op);
                    // A refused vector has no items to read, so its error is compared with that of
                    // the first pair of atoms and the loop ends.
                    if (both.failed()) {
                        ASSERT_EQ(expected, text_of(both)) << where;
                        break;
                    }
                    // Item i of x is p and item i of y is q, so at place i the vector pair and
                    // both mixtures of vector and atom must repeat the atoms' result.
                    ref right = apply_binary(tal_op(op), x, q), left = apply_binary(tal_op(op), p, y);
                    for (const ref* v : {&both, &right, &left}) {
                        ref item = collection_elem(*v, i);
                        ASSERT_EQ(text_of(item), expected) << where;
                    }
                }
            }
        }
    }
}

// Long vectors run in parts; a slice reads within its parent and keeps its nulls.
TEST(kernels, long_vectors_and_slices) {
    const int64_t n = 300'007;
    ref x = tal_vec_of_len(TAL_I32, n);
    for (int64_t i = 0; i < n; ++i) tal_data<int32_t>(x)[i] = int32_t(i - 1000);
    EXPECT_EQ(tal_vec_set_null(x, n - 1), TAL_OK);
    // Item i of the window is item i + 1 of x, hence i - 999 in the sum below. The window has n -
    // 1 items, the last being the null at n - 2, which the loop leaves out. 3000000000 does not
    // fit 32 bits, so the long operand also has to widen the sum.
    ref window = tal_vec_slice(x, 1, n - 1), y = value("j 3000000000"), sum = add_fn(window, y);
    ASSERT_EQ(sum->type, TAL_I64);
    for (int64_t i = 0; i + 2 < n; ++i) ASSERT_EQ(tal_data<int64_t>(sum)[i], i - 999 + 3'000'000'000);
    EXPECT_TRUE(tal_vec_is_null(sum, n - 2));
}

TEST(kernels, write_in_place_only_what_nobody_else_holds) {
    // Refusal is an empty answer, and the operands must then be as before.
    auto refused = [](tal_op op, ref& x, ref& y) { return !apply_binary_in_place(op, x, y); };
    // held makes x shared, so writing into it would change what held shows.
    ref one = value("j 1"), x = value("j: 1 2 3"), held = x.share();
    EXPECT_TRUE(refused(tal_op::add, x, one));
    EXPECT_EQ(text_of(x), "j: 1 2 3");
    held = ref();
    // The address is kept to tell reuse from a new vector. one is an atom with no room for three
    // items, so only x can take the result.
    tal_t* block = x;
    ref sum = apply_binary_in_place(tal_op::sub, one, x).value(); // the right side gives its room too
    EXPECT_EQ(sum.get(), block);
    EXPECT_EQ(text_of(sum), "j: 0 -1 -2");
    EXPECT_TRUE(refused(tal_op::lt, sum, one)) << "the result has another type";
    ref more = value("j: 1 0N 3"), less = value("j: 1 2");
    EXPECT_TRUE(refused(tal_op::add, more, less)) << "lengths differ";
    // The sum is 0 -1 -2, and times 1 0N 3 it gives 0, null and -6.
    sum = apply_binary_in_place(tal_op::mul, sum, more).value();
    EXPECT_EQ(text_of(sum), "j: 0 0N -6");
}

} // namespace

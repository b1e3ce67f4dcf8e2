/*
 * Checks the small conversions around types and errors: type letters, numbers and names into each
 * other, the type that two types have in common, the numbers that integer and float readers
 * accept, and the text and kind that an error value carries. Most tests walk a table and print its
 * text when a row fails. Literals go through q_parse, so these tests also rest on the parser that
 * the fixture sets up.
 */
#include "qlang/values/type_letters.h"

#include "qlang/parser_fixture.h"

namespace {

struct type : front_end {};

TEST_F(type, common_type_of_two) {
    const struct {
        const char* pair;
        char common;
    } cases[] = {
        {"if", 'f'}, {"dp", 'p'}, {"mz", 0},   {"ss", 0},   {"gg", 0},   {"bb", 'b'}, {"jc", 'c'},
        {"xh", 'h'}, {"tn", 'n'}, {"vu", 'v'}, {"dm", 'd'}, {"pt", 't'}, {"dt", 0},   {"jz", 'z'},
    };
    // A zero means that the pair has nothing in common, and two equal letters are no exception:
    // "ss" and "gg" give 0, while "bb" gives b. The second check swaps the pair, so the order may
    // not matter.
    for (const auto& c : cases) {
        const int8_t a = q_type_of_char(c.pair[0]), b = q_type_of_char(c.pair[1]);
        EXPECT_EQ(q_type_char(q_type_common(a, b)), c.common) << c.pair;
        EXPECT_EQ(q_type_common(a, b), q_type_common(b, a)) << c.pair;
    }
    for (int8_t other : {0, 21, 22, -7}) EXPECT_EQ(q_type_common(other, TAL_I64), 0);
}

TEST_F(type, names_and_letters) {
    EXPECT_EQ(q_type_of_char('c'), TAL_CHARV);
    EXPECT_EQ(q_type_of_char('s'), TAL_SYM);
    EXPECT_EQ(q_type_of_char('a'), 0);
    EXPECT_EQ(q_type_of_qname("symbol"), TAL_SYM);
    EXPECT_STREQ(q_type_qname(TAL_ENUM), "symbol");
    for (int none : {0, 3, 21, -7, 99}) EXPECT_EQ(q_type_qname(none), nullptr) << none;
    // The sign is ignored here, whereas q_type_qname has no name for -7.
    EXPECT_EQ(q_type_char(-TAL_DATE), 'd');
}

TEST_F(type, readers_take_what_they_should) {
    const struct {
        const char* text;
        int strict, count;
        double f;
    } cases[] = {
        // -1: refused
        {"5", 5, 5, 5},        {"5h", 5, 5, 5},      {"0x05", 5, 5, 5},   {"12:00", 720, 720, 720}, {"1b", -1, 1, -1},
        {"\"a\"", -1, -1, -1}, {"2.5", -1, -1, 2.5}, {"1 2", -1, -1, -1}, {"2.5e", -1, -1, 2.5},
    };
    for (const auto& c : cases) {
        ref x = q_parse(c.text);
        // The outputs start at -1, the table's mark for a refusal, so a refusing reader must also
        // leave its output untouched. For "1b" the strict reader refuses and leaves -1, while the
        // count reader stores 1.
        int64_t strict = -1, count = -1;
        double f = -1;
        EXPECT_EQ(q_type_strict_i64(x, &strict), c.strict >= 0) << c.text;
        EXPECT_EQ(q_type_count_i64(x, &count), c.count >= 0) << c.text;
        EXPECT_EQ(q_type_strict_f64(x, &f), c.f >= 0) << c.text;
        EXPECT_EQ(strict, c.strict) << c.text;
        EXPECT_EQ(count, c.count) << c.text;
        EXPECT_EQ(f, c.f) << c.text;
    }
    const struct {
        double real;
        int64_t as;
    } reals[] = {{2.9, 2}, {-2.9, -2}, {1e30, INT64_MIN}, {NAN, INT64_MIN}};
    // A real is cut towards zero, so -2.9 becomes -2. What no 64-bit integer can hold, 1e30 or
    // NaN, becomes INT64_MIN.
    for (const auto& r : reals) {
        ref x = tal_f32(float(r.real));
        EXPECT_EQ(q_type_as_i64(x), r.as);
    }
}

TEST_F(type, infinities) {
    for (const char* text : {"0Wh", "-0Wh", "0W", "-0W", "0w", "0Wd", "-0Wt", "0We"}) {
        ref x = q_parse(text);
        EXPECT_TRUE(q_type_is_inf(x)) << text;
    }
    // Nulls are not infinite, and neither is a list that holds an infinity, as "0W 1" does. 32767
    // without its h is just a number.
    for (const char* text : {"0Nh", "0N", "0n", "1", "32767", "0W 1", "0xff", "\"a\""}) {
        ref x = q_parse(text);
        EXPECT_FALSE(q_type_is_inf(x)) << text;
    }
}

TEST_F(type, errors_carry_their_own_text) {
    const struct {
        const char* text;
        q_err_kind kind;
    } cases[] = {
        {"type", Q_ERR_TYPE},   {"fork", Q_ERR_FORK},   {"typ", Q_ERR_NAME},
        {"signal", Q_ERR_NAME}, {"return", Q_ERR_NAME}, {"", Q_ERR_NAME},
    };
    // Text that names no kind becomes a Q_ERR_NAME that keeps the text. "signal" and "return" are
    // treated like that too.
    for (const auto& c : cases) {
        ref e = q_err_from_text(c.text);
        EXPECT_TRUE(q_err_is(e, c.kind)) << c.text;
        EXPECT_EQ(q_err_text(e), c.text);
    }
    ref text = tal_charv("type"), signal = q_err_signal(Q_ERR_SIGNAL, text);
    EXPECT_FALSE(q_err_is(signal, Q_ERR_TYPE));
    EXPECT_EQ(q_err_text(signal), "type");
    EXPECT_EQ(q_err_class(signal), "signal");
    ref later = q_err(Q_ERR_MISMATCH), engine = tal_error("range", "the engine says why");
    EXPECT_EQ(q_err_text(later), "mismatch");
    EXPECT_EQ(q_err_text(engine), "range");
    EXPECT_FALSE(q_err_has_kind(engine));
    // Asked again after two more errors were made: a new error may not overwrite the text of an
    // older one.
    EXPECT_EQ(q_err_text(signal), "type");
    EXPECT_NE(q_err_serial(signal), q_err_serial(later));
    EXPECT_EQ(q_err_serial(signal), q_err_serial(signal));
    EXPECT_TRUE(q_err_is(signal, Q_ERR_SIGNAL));
}

} // namespace

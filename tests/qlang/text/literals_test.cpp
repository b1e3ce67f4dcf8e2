/*
 * Checks the two ways from text to a value. q_tok_literal scans a literal at the front of a text,
 * moves a position past it and decides the type from the whole run of items. q_tok reads a
 * complete text as one atom of a type given beforehand, and answers most unreadable text with that
 * type's null instead of an error. Both are driven by tables of text and expected value, the
 * latter as tree_text prints it.
 */
#include "qlang/text/literals.h"

#include "qlang/parser_fixture.h"
#include "qlang/values/from_text.h"

namespace {

struct literal : front_end {
    // The value, and behind a bar what the literal left in the text.
    static std::string scanned(std::string_view text) {
        size_t pos = 0;
        std::optional<ref> value = q_tok_literal(text, &pos);
        // No value at all means a malformed literal. That differs from a value which holds an
        // error, as a run with too many items gives.
        if (!value) return "bad";
        std::string out = tree_text(*value);
        return pos == text.size() ? out : out + "|" + std::string(text.substr(pos));
    }
};

TEST_F(literal, numbers) {
    // One type holds for the whole run: a fraction anywhere turns 1 2.5 into two floats, and a
    // letter counts only behind the last item, so 1 2 3h is three shorts while 1h 2 is bad. A
    // minus after a blank belongs to the next number, but a plus ends the literal. -32768h is
    // refused because that value is the null of its type; 9223372036854775808 is too large for a
    // long, yet fine with an f.
    const struct {
        const char *text, *value;
    } cases[] = {
        {"42", "42"},
        {"42]", "42|]"},
        {"1 2 3", "1 2 3"},
        {"1 -2 +3", "1 -2| +3"},
        {"1 2.5", "1f 2.5f"},
        {"1 2 3h", "1h 2h 3h"},
        {"1h 2", "bad"},
        {"32767h", "32767h"},
        {"40000h", "bad"},
        {"-32768h", "bad"},
        {"3000000000i", "bad"},
        {"9223372036854775807", "9223372036854775807"},
        {"9223372036854775808", "bad"},
        {"9223372036854775808f", "9.22337e+18f"},
        {"1e", "1e"},
        {"1e5", "100000f"},
        {"1.5e-3 2", "0.0015f 2f"},
        {".5", "0.5f"},
        {"1.", "1f"},
        {"1.2.3", "1.2f|.3"},
        {"1.5h", "bad"},
        {"0N 1", "-9223372036854775808 1"},
        {"0n 1", "nanf 1f"},
        {"0Ni", "-2147483648i"},
        {"-0W 0W", "-9223372036854775807 9223372036854775807"},
        {"0Wh", "32767h"},
        {"0w", "inff"},
        {"0Ng", "guid"},
        {"0Nc", "' "},
        {"0Nc 1", "bad"},
    };
    for (const auto& c : cases) EXPECT_EQ(scanned(c.text), c.value) << c.text;
}

TEST_F(literal, bits_and_bytes) {
    // An odd number of hex digits is filled up in front: 0x123 is read as 01 23, which gives 1 and
    // 35. Under a closing b the digits of all items are joined, so 10 1b is the three bits 1 0 1.
    const struct {
        const char *text, *value;
    } cases[] = {
        {"0x", "0#x"}, {"0x1", "1x"},        {"0x123", "1x 35x"},    {"0x12g", "bad"},
        {"1b", "1b"},  {"101b", "1b 0b 1b"}, {"1 0 1b", "1b 0b 1b"}, {"10 1b", "1b 0b 1b"},
        {"2b", "bad"}, {"1 2b", "bad"},      {"1 0x01", "1| 0x01"},
    };
    for (const auto& c : cases) EXPECT_EQ(scanned(c.text), c.value) << c.text;
}

TEST_F(literal, dates_and_clocks) {
    // Dates count days and months count months from the start of 2000: 2020.01.02 is 20*365 + 5
    // leap days + 1 = 7306, and 2020.01m is 20*12 = 240. The digits behind the seconds pick the
    // clock: three make milliseconds, four make nanoseconds. 200000D is bad because its
    // nanoseconds do not fit 64 bits. 2020.01 needs its m, or it is a float.
    const struct {
        const char *text, *value;
    } cases[] = {
        {"2020.01.02", "7306d"},
        {"2020.02.30", "bad"},
        {"2020.01", "2020.01f"},
        {"2020.01m", "240m"},
        {"2020.13m", "bad"},
        {"2020.01 2020.02m", "240m 241m"},
        {"12:34", "754u"},
        {"12:34:56", "45296v"},
        {"12:34:56.789", "45296789t"},
        {"12:34:56.7891", "45296789100000n"},
        {"1D12:34:56", "131696000000000n"},
        {"1D", "86400000000000n"},
        {"200000D", "bad"},
        {"-12:34", "-754u"},
        {"12:60", "bad"},
        {"12:00 1.5", "bad"},
        {"5t", "5t"},
        {"5d", "5|d"},
        {"2020.01.01 5", "7305d 5d"},
        {"2020.01.02D", "631238400000000000p"},
        {"2020.01.02D12:00", "631281600000000000p"},
        {"2020.01.02D12:", "bad"},
        {"2020.01.02T12:34:56.123p", "631283696123000000p"},
        {"2000.01.02T12:00:00", "1.5z"},
        {"2020.01.02T12:34:56.1234", "bad"},
        {"2020.01.02p", "631238400000000000p"},
        {"2020.01.02D 2020.01.03", "631238400000000000p 631324800000000000p"},
        {"12:00:00 12:00t", "43200000t 43200000t"}, // under one letter, clocks of all kinds meet
        {"12:00 12:00:00", "bad"},
        {"2020.01.02 0Nd", "7306d -2147483648d"},
        {"0Np", "-9223372036854775808p"},
        {"0Wd", "2147483647d"},
        {"-0Wn", "-9223372036854775807n"},
        {"0wz", "infz"},
        {"0wd", "inff|d"},
        {"5000000000t", "bad"},
    };
    for (const auto& c : cases) EXPECT_EQ(scanned(c.text), c.value) << c.text;
}

TEST_F(literal, length_and_nulls) {
    std::string text = "1";
    // 4096 items are the most a literal may have. One more gives an error as its value, so value()
    // below does not throw.
    for (int i = 1; i < 4096; ++i) text += " 1";
    size_t pos = 0;
    ref most = q_tok_literal(text, &pos).value();
    ASSERT_TRUE(most);
    EXPECT_EQ(most->len, 4096);
    // A run without nulls must be known to have none, and a single 0N among the items has to take
    // that mark away.
    EXPECT_FALSE(tal_may_have_nulls(most));
    pos = 0;
    EXPECT_TRUE(q_tok_literal(text + " 1", &pos).value().failed());
    pos = 0;
    ref nulls = q_tok_literal("1 0N", &pos).value();
    EXPECT_TRUE(tal_may_have_nulls(nulls));
}

// Text to one atom of a type, as casts and typed files read it.
TEST_F(literal, atoms_from_text) {
    const struct {
        char type;
        const char *text, *value;
    } cases[] = {
        {'b', "y", "1b"},
        {'b', "true", "0b"},
        {'x', "ff", "255x"},
        {'x', "100", "0x"},
        {'h', "40000", "-32768h"},
        {'h', " 12 ", "12h"},
        {'h', "\t12", "-32768h"},
        {'i', "10.0.0.1", "167772161i"},
        {'i', "-2147483648", "-2147483648i"},
        {'j', "9223372036854775807", "9223372036854775807"},
        {'j', "12x", "-9223372036854775808"},
        {'j', "+5", "5"},
        {'f', "1e400", "inff"},
        {'f', "-1e-400", "-0f"},
        {'f', "1.5x", "nanf"},
        {'f', "nan", "nanf"},
        {'c', " ab", "'a"},
        {'c', "", "' "},
        {'s', " a b ", "a b"},
        {'d', "2020.02.29", "7364d"},
        {'d', "2019.02.29", "-2147483648d"},
        {'d', "20200102", "7306d"},
        {'d', "01/02/2020", "7306d"},
        {'d', "", "-2147483648d"},
        {'m', "2020.01", "240m"},
        {'m', "202013", "-2147483648m"},
        {'p', "2020.01.02D", "631238400000000000p"},
        {'p', "2020.01.02 12:00:00.5", "631281600500000000p"},
        {'p', "2020.01.02D12:34", "631283640000000000p"},
        {'p', "946684800", "0p"},
        {'p', "2300.01.01", "-9223372036854775808p"},
        {'n', "1D00:00:01", "86401000000000n"},
        {'n', "12:00", "43200000000000n"},
        {'n', "-1D", "-9223372036854775808n"},
        {'u', "7", "420u"},
        {'u', "0730", "450u"},
        {'u', "", "-2147483648u"},
        {'v', "12:34:56", "45296v"},
        {'t', "12:34:56.7891", "45296789t"},
        {'t', "12:60:00", "-2147483648t"},
        {'t', "1234567", "45296700t"},
        {'z', "2000.01.02T12:00:00", "1.5z"},
    };
    for (const auto& c : cases) {
        ref atom = q_tok(q_type_of_char(c.type), c.text);
        EXPECT_EQ(tree_text(atom), c.value) << c.type << " " << c.text;
    }
    // With the day first the same text is 1 February instead of 2 January: 7305 + 31 = 7336.
    q_tok_date_order_set(1);
    ref day_first = q_tok(TAL_DATE, "01/02/2020");
    EXPECT_EQ(tree_text(day_first), "7336d");
    // The order outlives this test, so it has to be put back. EXPECT_EQ does not leave the
    // function on failure, so this line is reached even then.
    q_tok_date_order_set(0);
}

TEST_F(literal, addresses_as_guids) {
    // Compared are byte 0 and the last four bytes. An IPv4 address fills the last four, also
    // behind ::ffff:, and an IPv6 address fills all sixteen, with two bytes for each group: 7 and
    // 8 at the end give 0 7 0 8. Seven groups without a gap, or two gaps, give zeros.
    const struct {
        const char* text;
        uint8_t last[4];
        uint8_t first;
    } cases[] = {
        {"00112233-4455-6677-8899-aabbccddeeff", {0xcc, 0xdd, 0xee, 0xff}, 0},
        {"10.0.0.1", {10, 0, 0, 1}, 0},
        {"::", {0, 0, 0, 0}, 0},
        {"2001:db8::1", {0, 0, 0, 1}, 0x20},
        {"1:2:3:4:5:6:7:8", {0, 7, 0, 8}, 0},
        {"1:2:3:4:5:6:7", {0, 0, 0, 0}, 0},
        {"1::2::3", {0, 0, 0, 0}, 0},
        {"::ffff:1.2.3.4", {1, 2, 3, 4}, 0},
    };
    for (const auto& c : cases) {
        ref atom = q_tok(TAL_GUID, c.text);
        const uint8_t* bytes = tal_data<uint8_t>(atom);
        EXPECT_TRUE(std::equal(c.last, c.last + 4, bytes + 12)) << c.text;
        EXPECT_EQ(bytes[0], c.first) << c.text;
    }
}

} // namespace

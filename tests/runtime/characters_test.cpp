/*
 * Checks how UTF-8 text is measured in terminal columns, divided into letters that keep their
 * marks, cut to a width, and accepted as a name. Broken bytes are among the inputs and must give
 * an answer too.
 */
#include <gtest/gtest.h>

#include "runtime/characters.h"

TEST(characters, take_the_room_that_terminals_give_them) {
    const std::pair<const char*, int64_t> cases[] = {
        {"abc", 3},
        {"größe", 5},
        {"北京", 4},
        {"한국", 4},
        {"\u1112\u1161\u11ab", 2}, // a syllable in parts
        {"สวัสดี", 4},
        {"हिन्दी", 5},
        {"שָׁלוֹם", 4},
        {"مُحَمَّد", 4},
        {"e\u0301", 1},
        {"\U0001f600", 2},
        {"\u200e\u200d", 0},
        {"\xff\xe5\x8c", 3},
        {"12345678é12345678", 17},
    };
    // Wide characters count as two and marks as none. Each byte of broken UTF-8 takes one column.
    for (const auto& [text, columns] : cases) EXPECT_EQ(tal_text_width(text), columns) << text;
    // Escape sequences take no room, not even the unfinished one at the end.
    EXPECT_EQ(tal_term_visual_width("\033[1;31m北\033[0m\033"), 2);
}

TEST(characters, are_not_parted_from_their_marks) {
    const struct {
        std::string_view text;
        size_t first, last_begins;
    } cases[] = {
        {"ab", 1, 1},       {"e\u0301e\u0301", 3, 3}, {"ที่นี่", 9, 9},
        {"दीदी", 6, 6},     {"🇩🇪🇫🇷", 8, 8},           {"👨‍👩‍👧a", 18, 18},
        {"\xe0\xb8", 1, 1}, {"a\xff\u0301", 1, 2},    {"\n\u0301", 1, 1},
    };
    // Both numbers are bytes: e with its accent has 1 + 2, so the second letter begins at 3. A
    // mark does not join a broken byte or a newline.
    for (const auto& c : cases) {
        EXPECT_EQ(tal_first_letter(c.text).bytes, c.first) << c.text;
        EXPECT_EQ(tal_letter_before(c.text, c.text.size()), c.last_begins) << c.text;
    }
    EXPECT_EQ(tal_letter_before("", 0), 0u);
    // The second character would need a fourth column, so it is left out whole.
    EXPECT_EQ(tal_first_columns("北京", 3), "北");
    EXPECT_EQ(tal_first_columns("aที่ที่", 2), "aที่");
}

TEST(characters, make_names_in_any_script) {
    for (const char* name :
         {"a1_", "größe", "城市", "ελλ", "סכום", "قيمة", "نام\u200cها", "हिन्दी", "ราคา", "e\u0301", "二〇", "क१"})
        EXPECT_TRUE(tal_is_name(name)) << name;
    // A digit of any script may follow a letter but not begin a name: "क१" passes above and "१"
    // fails here.
    for (const char* text :
         {"", "1a", "_a", "a b", "a\u00a0b", "“a”", "\u0301e", "१", "\u200dа", "a\xff", "x²", "a。", "😀", "a.b"})
        EXPECT_FALSE(tal_is_name(text)) << text;
}

// Patterns as the engine reads them; how q reads them is in the transcript of `like`.
#include "ops/items/glob.h"

#include <cstring>
#include <random>

#include <gtest/gtest.h>

namespace {

bool matches(std::string_view text, std::string_view pattern, glob_dialect dialect = glob_dialect::engine) {
    return glob(pattern, dialect).matches(text);
}

TEST(glob, of_the_engine) {
    // A null list holds no texts, while an empty string holds one empty text: "|a|ab" stands for
    // the empty text, a and ab. The rows fix the odd readings: a ] placed first is a member of its
    // set, ^ and the backslash are plain characters, and an unclosed set ends with the pattern.
    const struct {
        const char *pattern, *yes, *no; // texts behind "|"
    } cases[] = {
        {"", "", "a"},
        {"*", "|a|ab", nullptr},
        {"***", "|a|ab", nullptr},
        {"a*b*c", "abc|axbxc|abbc", "acb|ab|xabc"},
        {"a?", "ab|aa", "a|abc"},
        {"*ab*", "xaab|ab", "ba|a"},
        {"a[", nullptr, "a|a[|ab"},
        {"a[!", "ab|a!", "a|abc"},
        {"[abc", "a|b|c", "[|ab|d"},
        {"[]a]", "]|a", "b|]a]"},
        {"[!]a]", "b|!", "]|a"},
        {"[a-]", "a|-", "b"},
        {"[a-c]x", "bx", "dx|b"},
        {"[!a-c]", "d|-", "b"},
        {"[^a]", "^|a", "b"},
        {"\\*", "\\|\\x", "x"},
    };
    auto each = [](const char* texts, auto f) {
        if (!texts) return;
        for (std::string_view rest = texts;;) {
            const size_t end = rest.find('|');
            // With no further bar, end is npos and substr takes the whole rest, so the last text
            // is handed over before the return.
            f(rest.substr(0, end));
            if (end == rest.npos) return;
            rest.remove_prefix(end + 1);
        }
    };
    for (const auto& c : cases) {
        each(c.yes,
             [&](std::string_view text) { EXPECT_TRUE(matches(text, c.pattern)) << c.pattern << " on " << text; });
        each(c.no,
             [&](std::string_view text) { EXPECT_FALSE(matches(text, c.pattern)) << c.pattern << " on " << text; });
    }
}

TEST(glob, without_regard_to_case) {
    constexpr auto nocase = glob_dialect::engine_nocase;
    EXPECT_TRUE(matches("ABC", "a*C", nocase));
    EXPECT_TRUE(matches("q", "[A-Z]", nocase));
    EXPECT_TRUE(matches("Q", "[a-z]", nocase));
    // Folded, Q lies within a-z, so the negated set refuses it.
    EXPECT_FALSE(matches("Q", "[!a-z]", nocase));
    EXPECT_FALSE(matches("_", "[A-_]", nocase)); // read as a to _, where nothing lies between
    EXPECT_FALSE(matches("\xe9", "\xc9", nocase));
}

// One star after the other tries every length.
bool plainly(std::string_view text, std::string_view pattern) {
    if (pattern.empty()) return text.empty();
    // The star either ends here or swallows one more character: for ab and *b it swallows a, then
    // ends, and b meets b. The work can grow exponentially, which short texts keep bearable.
    if (pattern[0] == '*')
        return plainly(text, pattern.substr(1)) || (!text.empty() && plainly(text.substr(1), pattern));
    return !text.empty() && (pattern[0] == '?' || pattern[0] == text[0]) && plainly(text.substr(1), pattern.substr(1));
}

TEST(glob, stars_take_what_is_needed) {
    std::mt19937 random(1);
    auto some = [&](const char* letters, size_t most) {
        // Lengths run from 0 to most, so empty texts and patterns occur too; the two letters make
        // near matches frequent.
        std::string s(random() % (most + 1), ' ');
        for (char& c : s) c = letters[random() % strlen(letters)];
        return s;
    };
    for (int i = 0; i < 50'000; ++i) {
        const std::string text = some("ab", 9), pattern = some("ab*?", 6);
        ASSERT_EQ(matches(text, pattern), plainly(text, pattern)) << pattern << " on " << text;
    }
}

} // namespace

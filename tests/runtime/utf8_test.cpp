#include <gtest/gtest.h>

#include "runtime/utf8.h"

TEST(utf8, a_character_is_written_as_it_is_read) {
    const std::pair<uint32_t, const char*> cases[] = {
        {65, "A"}, {233, "\u00e9"}, {8364, "\u20ac"}, {128512, "\U0001f600"}};
    for (const auto& [code, bytes] : cases) {
        EXPECT_EQ(tal_utf8_text(code), bytes);
        EXPECT_EQ(tal_utf8_first(bytes).code, code);
    }
}

/*
 * Checks that the symbol table gives one id to one text, by interning texts, looking them up and
 * reading them back. The table is set up once for the suite and keeps its symbols from test to
 * test, so counts are compared with an earlier count and not with fixed numbers. Dotted names are
 * also split into segments, and several threads intern the same names at once.
 */
#include "vec/sym.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

struct sym : testing::Test {
    static void SetUpTestSuite() { ASSERT_EQ(tal_sym_init(), TAL_OK); }
};

TEST_F(sym, one_id_for_one_text) {
    EXPECT_EQ(tal_sym_intern(""), 0);
    EXPECT_EQ(tal_sym_find("nobody has made this one"), -1);
    // Around the length up to which a text lies in the table itself, and with a zero inside.
    for (size_t n = 1; n < 70; ++n) {
        std::string text(n, 'x');
        text[n / 2] = 0;
        int64_t id = tal_sym_intern(text);
        EXPECT_EQ(tal_sym_intern(std::string(text)), id);
        EXPECT_EQ(tal_sym_find(text), id);
        EXPECT_EQ(tal_sym_text(id), text);
        EXPECT_EQ(tal_sym_text(id).data()[n], 0);
        // One bit changes and the length stays the same, so the id must depend on the bytes as
        // well as the length.
        text[0] ^= 1;
        EXPECT_NE(tal_sym_intern(text), id);
    }
    for (int64_t id : {int64_t(-1), int64_t(tal_sym_count()), INT64_MAX}) EXPECT_EQ(tal_sym_text(id), "");
}

TEST_F(sym, dotted_names_have_segments) {
    auto segments = [](std::string_view name) {
        const int64_t* ids = nullptr;
        int64_t id = tal_sym_intern(name);
        int n = tal_sym_segs(id, &ids);
        EXPECT_EQ(tal_sym_is_dotted(id), n > 0) << name;
        std::string joined;
        for (int i = 0; i < n; ++i) joined += (i ? " " : "") + std::string(tal_sym_text(ids[i]));
        return joined;
    };
    // A leading dot belongs to the first segment, so this name has two segments and ".z" alone has
    // none.
    EXPECT_EQ(segments(".z.ts"), ".z ts");
    EXPECT_EQ(segments("a.b.c"), "a b c");
    for (const char* plain : {"", ".", "a", ".z", "a.", "a..b", "..", ".a."}) EXPECT_EQ(segments(plain), "") << plain;
    std::string many = "a";
    for (int i = 0; i < 254; ++i) many += ".a";
    // 255 letters joined by 254 spaces make 509 characters. One more segment is over the limit,
    // and then the name counts as plain.
    EXPECT_EQ(segments(many).size(), 2 * 255 - 1);
    EXPECT_EQ(segments(many + ".a"), "");
}

TEST_F(sym, threads_agree_on_every_id) {
    constexpr int threads = 4, names = 50'000;
    std::vector<std::vector<int64_t>> ids(threads, std::vector<int64_t>(names));
    uint32_t before = tal_sym_count();
    std::vector<std::thread> running;
    for (int t = 0; t < threads; ++t) {
        running.emplace_back([&, t] {
            for (int i = 0; i < names; ++i) {
                // Even threads count up and odd ones down, so names are met in opposite orders.
                // Each thread writes only to its own row, which needs no lock.
                int k = t % 2 ? names - 1 - i : i;
                ids[t][k] = tal_sym_intern("agreed" + std::to_string(k));
            }
        });
    }
    for (std::thread& thread : running) thread.join();
    // The 200,000 calls may add only 50,000 symbols, one for each name. This needs names that no
    // earlier test has interned.
    EXPECT_EQ(tal_sym_count(), before + names);
    for (int t = 1; t < threads; ++t) EXPECT_EQ(ids[t], ids[0]);
    std::vector<std::string> texts;
    for (int k = 0; k < names; ++k) texts.push_back("agreed" + std::to_string(k));
    std::vector<std::string_view> views(texts.begin(), texts.end());
    std::vector<int64_t> again(names);
    EXPECT_TRUE(tal_sym_intern_many(views.data(), names, again.data()));
    EXPECT_EQ(again, ids[0]);
    EXPECT_EQ(tal_sym_text(again[777]), "agreed777");
}

TEST(hash, is_wyhash) { EXPECT_EQ(tal_hash_bytes("", 0), 0x93228a4de0eec5a2); }

} // namespace

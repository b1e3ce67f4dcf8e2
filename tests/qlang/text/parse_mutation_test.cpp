/*
 * Breaks sample texts at random and feeds the results to the parser, the tokenizer, the check for
 * open strings and the reader of atoms. One generator drives both the choice of mutations and the
 * test loop, so a seed fixes the whole run. The test asks for no particular tree, just that an
 * answer comes back and that the tokens still add up to the text.
 */
#include <cstdlib>
#include <random>

#include "qlang/parser_fixture.h"
#include "qlang/text/tokens.h"
#include "qlang/values/from_text.h"

namespace {

struct parse_mutation : front_end {};

// Between them the seeds touch queries, tables, lambdas, literals, embedded blocks, commands and
// language prefixes, and mutation also splices pieces of one into another.
const char* const seeds[] = {
    "vwap:{[t;s:`s] exec size wavg price by 5 xbar time from t where sym=s,not null x}",
    "([k:1 2;j:`a`b]v:3 4;w:2020.01.01D12:00 2020.01.02)",
    "select[5;>p] distinct a,b:sum[c]%2 from (select from t) lj u",
    "a.b[1;;2]+:'[f;g]/:\\:' x -1 0x01ff 101b 0Wp -0w 1e5 .5 12:34:56.789 1D00:00:01 2020.01m",
    "``sql select $a,'x' /* $b */ from t where $c::int = 1``, \"a\\101\\n\\q\", `:host:5000`.z.ts",
    "{:x;'`bad;{y}[z] each (+/)x;[a;b;];if[1;2];x::5}[;2] / comment\n  -1!(::) ,/:",
    "k)q)s)\\t 1+1",
    "delete a from t;update b:1 by c from`t where i in exec i from u",
};

std::string mutated(std::mt19937& random) {
    // Gives a number below n, and 0 for an empty range, where the remainder would divide by zero.
    const auto pick = [&](size_t n) { return n ? random() % n : 0; };
    const std::string_view other = seeds[pick(std::size(seeds))];
    std::string text = seeds[pick(std::size(seeds))];
    for (size_t steps = 1 + pick(6); steps; --steps) {
        // The position may equal the length, which erase and insert accept as the end of the text.
        const size_t at = pick(text.size() + 1), n = pick(8);
        switch (random() % 6) {
        case 0: text.resize(at); break; // cut off
        case 1: text.erase(at, n); break;
        case 2: text.insert(at, 1, char(random())); break;
        // The string has 36 characters, so index 36 picks its closing zero and a zero byte gets
        // into the text too.
        case 3: text.insert(at, 1, "()[]{};`\"'/\\:.-0123456789eDTnNwWp_ \n"[pick(37)]); break;
        case 4: text.insert(at, other.substr(pick(other.size()), n * 3)); break;
        case 5:
            // Up to 299 copies of as many as seven characters: a repeated bracket gets past the
            // parser's limit on nesting this way.
            for (size_t times = pick(300), len = std::min(n, text.size() - at); times; --times)
                text.insert(at, text.substr(at, len));
        }
    }
    return text;
}

// Whatever is written, the answer is a tree or an error, and no value is left over. To look longer:
//   MUTATIONS=10000000 build/asan/vorlen_tests --gtest_filter='parse_mutation*'
TEST_F(parse_mutation, broken_text_is_safe) {
    const char* wanted = std::getenv("MUTATIONS");
    const char* seed = std::getenv("SEED");
    // Without SEED the generator starts from 1, so that a failure comes back on the next run.
    std::mt19937 random(seed ? unsigned(std::atoi(seed)) : 1);
    int trees = 0;
    for (int64_t left = wanted ? std::atoll(wanted) : 20'000; left; --left) {
        // In a block of its own size, so that a sanitizer sees a look behind the end.
        const std::string text = mutated(random);
        const std::vector<char> exact(text.begin(), text.end());
        const std::string_view view(exact.data(), exact.size());
        ref tree = q_parse(view);
        // Even a failed parse has to give a ref that holds an error, never an empty one.
        ASSERT_TRUE(tree);
        trees += !tree.failed();
        if (ref tokens = q_parse_tokens(view); !tokens.failed()) {
            std::string joined;
            for (tal_t* piece : items<tal_t*>(tokens)) joined.append(chars_of(piece));
            ASSERT_EQ(joined, text); // the pieces are the text
        }
        q_open_state state;
        q_parse_open_feed(&state, view);
        // Any prefix of up to 39 bytes is read as each type below TAL_ENUM. The atom is dropped at
        // once, since only reading and releasing it matter here.
        for (int8_t type = 1; type < TAL_ENUM; ++type) ref atom = q_tok(type, view.substr(0, random() % 40));
    }
    // If every text failed, the checks above would hold without a single tree having been built.
    EXPECT_GT(trees, 0);
}

} // namespace

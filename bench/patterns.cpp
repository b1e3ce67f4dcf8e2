// `like` and `rlike` over a million texts, beside RE2 called in a plain loop, on one thread.
#include <random>
#include <re2/re2.h>
#include <string>
#include <vector>

#include "measure.h"
#include "qlang/ops/like.h"
#include "qlang/ops/regular_expressions.h"
#include "qlang/session/startup.h"
#include "vec/sym.h"
#include "vec/vec.h"

namespace {

// Times like and rlike over a list of strings and over a symbol column with the same texts, each
// beside one plain RE2 loop over the same texts as std::string. A glob and a regex are passed in
// pairs and have to accept the same texts, or the times are of different work. main makes the
// texts once, after the runtime is up, and calls this for three such pairs.
void run(const std::vector<std::string>& texts, tal_t* list, tal_t* symbols, const char* glob, const char* regex) {
    ref like_pattern = tal_charv(glob), rlike_pattern = tal_charv(regex);
    const double plain = best_of(5, [&] {
        // Compiled inside the timed part, since like and rlike too are handed their pattern as
        // text on each call.
        re2::RE2 program(regex);
        std::vector<bool> out(texts.size());
        for (size_t i = 0; i < texts.size(); ++i) out[i] = re2::RE2::PartialMatch(texts[i], program);
        keep(out);
    });
    std::printf("%s, %s\n", glob, regex);
    compare("  like, strings",
            best_of(5,
                    [&] {
                        ref x = q_like(list, like_pattern);
                        keep(x);
                    }),
            "RE2", plain);
    compare("  rlike, strings",
            best_of(5,
                    [&] {
                        ref x = q_rlike(list, rlike_pattern);
                        keep(x);
                    }),
            "RE2", plain);
    compare("  like, 10,000 symbols",
            best_of(5,
                    [&] {
                        ref x = q_like(symbols, like_pattern);
                        keep(x);
                    }),
            "RE2", plain);
    compare("  rlike, 10,000 symbols",
            best_of(5,
                    [&] {
                        ref x = q_rlike(symbols, rlike_pattern);
                        keep(x);
                    }),
            "RE2", plain);
}

} // namespace

int main() {
    if (!q_runtime_create(0, nullptr)) return 1;
    std::mt19937 random(1);
    std::vector<std::string> texts;
    ref list = tal_list_new(1'000'000), symbols = tal_vec_new(TAL_SYM, 1'000'000);
    for (int i = 0; i < 1'000'000; ++i) {
        texts.push_back("order " + std::to_string(random() % 10'000) + " of customer");
        list = tal_list_push(std::move(list), tal_charv(texts.back()));
        // The number in a text is below 10,000, so a million rows share at most 10,000 ids.
        const int64_t id = tal_sym_intern(texts.back());
        symbols = tal_vec_append(std::move(symbols), &id);
    }
    // A glob has to cover the whole text while PartialMatch looks anywhere in it: stars at both
    // ends equal no anchor, and a glob without a star at its end needs $ in the regex.
    run(texts, list, symbols, "*99*", "99");
    run(texts, list, symbols, "order 1*", "^order 1");
    run(texts, list, symbols, "order [1-3]* of ?ustomer", "^order [1-3].* of .ustomer$");
    // Let go by hand, because the destructors at the end of main would run only after the runtime
    // is gone.
    list = ref(), symbols = ref();
    q_runtime_destroy();
}

/*
 * Finds the brackets or quotes to mark for a cursor in a line of text. One scan records the
 * partner of each matched position and, for each cursor place, the opener it lies in. The lookup
 * then tries the character at the cursor, the one before it, and that enclosing opener. Positions
 * are byte offsets, and -1 in both fields means no pair.
 */
#include "runtime/terminal_pair.h"

#include <cctype>
#include <cstdint>
#include <string>
#include <vector>

namespace {

constexpr size_t longest = 4096; // this runs after every key

// One pass finds every pair of the line, and the pair around each place.
struct pairs {
    std::vector<int64_t> partner; // by position, -1 for none
    std::vector<int64_t> around;  // by cursor: the opening bracket or quote that the place lies in

    explicit pairs(std::string_view line) : partner(line.size(), -1), around(line.size() + 1, -1) {
        constexpr std::string_view open = "([{", close = ")]}";
        std::vector<int64_t> waiting;
        int64_t quote = -1;
        for (size_t i = 0; i < line.size(); ++i) {
            const char c = line[i];
            around[i] = quote >= 0 ? quote : waiting.empty() ? -1 : waiting.back();
            if (quote >= 0) {
                // An escaped character is stepped over, so that \" does not end the text; its
                // place is filled here because the loop will not visit it.
                if (c == '\\' && i + 1 < line.size()) around[++i] = quote;
                else if (c == '"') join(quote, int64_t(i)), quote = -1;
            } else if (c == '/' && (i == 0 || isspace(uint8_t(line[i - 1])))) { // a comment opens and closes nothing
                for (; i + 1 < line.size() && line[i + 1] != '\n'; ++i) around[i + 1] = around[i];
            } else if (c == '"') {
                quote = int64_t(i);
            } else if (open.find(c) != open.npos) {
                waiting.push_back(int64_t(i));
            } else if (const size_t kind = close.find(c); kind != close.npos && !waiting.empty()) {
                // A wrong closer, as in "(]", still uses up the opener, and both stay without a
                // partner.
                if (line[size_t(waiting.back())] == open[kind]) join(waiting.back(), int64_t(i));
                waiting.pop_back();
            }
        }
        around[line.size()] = quote >= 0 ? quote : waiting.empty() ? -1 : waiting.back();
    }
    void join(int64_t a, int64_t b) { partner[size_t(a)] = b, partner[size_t(b)] = a; }
};

} // namespace

tal_term_pair tal_term_match_pair(std::string_view line, size_t cursor) {
    if (line.empty() || line.size() > longest || cursor > line.size()) return {};
    const pairs found(line);
    const auto pair_at = [&](int64_t at) {
        const int64_t partner = at >= 0 && at < int64_t(line.size()) ? found.partner[size_t(at)] : -1;
        return partner < 0 ? tal_term_pair{} : tal_term_pair{at, partner};
    };
    // For "(a)" with the cursor at 3, nothing stands at 3, and position 2 gives the pair 2, 0.
    for (const int64_t at : {int64_t(cursor), int64_t(cursor) - 1, found.around[cursor]})
        if (const tal_term_pair pair = pair_at(at); pair.first >= 0) return pair;
    return {};
}

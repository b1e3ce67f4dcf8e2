/*
 * Keeps the entered lines in a deque and walks them with one index, `shown`; when it equals the
 * size, the line being typed is the current one.
 */
#include "runtime/terminal_history.h"

#include <algorithm>

void tal_hist_t::add(std::string_view entry) {
    if (entry.empty()) return;
    if (entries.empty() || entries.back() != entry) {
        if (entries.size() == limit) entries.pop_front();
        entries.emplace_back(entry);
    }
    shown = entries.size();
    draft.clear();
}

bool tal_hist_t::prev(std::string* line) {
    if (shown == 0) return false;
    // Only the step away from the typed line saves it; a later step would overwrite the draft with
    // an old entry.
    if (shown == entries.size()) draft = *line;
    *line = entries[--shown];
    return true;
}

bool tal_hist_t::next(std::string* line) {
    if (shown == entries.size()) return false;
    *line = ++shown == entries.size() ? std::move(draft) : entries[shown];
    return true;
}

int64_t tal_hist_t::search(std::string_view text, int64_t from) const {
    if (text.empty()) return -1;
    for (int64_t i = std::min(from, int64_t(entries.size()) - 1); i >= 0; --i)
        if (entries[size_t(i)].find(text) != std::string::npos) return i;
    return -1;
}

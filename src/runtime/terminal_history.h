// The lines that were entered, oldest first: walked with the arrow keys, searched with Ctrl-R.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

struct tal_hist_t {
    static constexpr size_t limit = 5000;

    std::deque<std::string> entries;

    void add(std::string_view entry); // nothing when it is empty or the same as the newest
    // An older or newer entry takes the line's place. What was being typed comes back behind the newest.
    bool prev(std::string* line);
    bool next(std::string* line);
    int64_t search(std::string_view text, int64_t from) const; // the newest up to `from` that holds it, or -1

private:
    size_t shown = 0; // as many as there are entries: none of them
    std::string draft;
};

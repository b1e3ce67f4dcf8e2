// The line editor: turns the keys of a terminal into finished lines. It shows the line in colours, what it
// could become, and the bracket that belongs to the one at the cursor; what it is typed in, its owner knows.
#pragma once

#include <functional>
#include <vector>

#include "runtime/terminal_history.h"
#include "runtime/terminal_pair.h"

using tal_take_name = std::function<void(std::string_view name)>;

struct tal_term_language {
    // The line with colour sequences; brackets at these positions stand out, -1 for none.
    std::string (*highlight)(std::string_view line, int64_t mark, int64_t other_mark) = nullptr;
    // Gives each name that begins with the word at the end of the line. There may be very many, at every key.
    void (*complete)(std::string_view line, std::string_view word, const tal_take_name& take) = nullptr;
    // Whether Enter begins another row, since the entry is not whole yet. Without it every Enter ends the entry.
    bool (*unfinished)(std::string_view entry) = nullptr;
};

// An entry may have several rows: those of pasted text, and those that an unfinished one goes on with.
class tal_term_t {
public:
    explicit tal_term_t(tal_term_language known) : language(known) {}

    enum event { MORE, LINE, END, INTERRUPT }; // END: Ctrl-D on an empty line; INTERRUPT: Ctrl-C there
    event feed(uint8_t byte);                  // changes the line; `draw` shows it, once for many keys
    bool within_key() const { return !sequence.empty(); }
    void key_ended() { sequence.clear(); } // nothing follows: it was Esc alone
    std::string take() { return std::move(line); }

    void begin(std::string_view prompt, std::string typed = "");
    void draw();
    void redraw() { stale = true, draw(); }
    void hide(); // until the next draw, which begins where the cursor is then
    // Stands on the empty line until something is typed; Tab puts its beginning into the line.
    void set_hint(std::string_view text, size_t accepted);

    tal_hist_t history;

private:
    struct place {
        int row = 0, column = 0;
    };

    event press(int key);
    event search_key(uint8_t key);
    event submit();
    event cancel();
    void edit(size_t from, size_t to, std::string_view text); // replaces, and puts the cursor behind it
    void move(size_t to);
    void show_entry(bool found);
    size_t row_begin(size_t at) const, row_end(size_t at) const; // of the row that has this place
    bool move_by_row(bool down);                                 // false at the first or last one
    void insert_pasted();
    void accept_match();
    size_t char_before(size_t at) const, char_after(size_t at) const;
    size_t word_before(size_t at) const, word_after(size_t at) const;

    void suggest();
    void each_name(std::string_view word, const tal_take_name& take) const;
    bool accept_ghost();
    void tab();
    void cycle(size_t to);

    std::string in_rows(std::string_view text, std::string_view marker) const;
    place walk(place from, std::string_view text, int width) const;
    place walk(place from, std::string_view text) const { return walk(from, text, columns); }
    void place_after_resize(int column);
    size_t row_start(std::string_view text, int row) const;
    void paint(std::string_view plain, std::string_view coloured, size_t cursor_at);
    void draw_search();
    void leave_line(std::string_view behind); // its last look, and the cursor on a new row

    tal_term_language language;
    std::string prompt, line;
    size_t cursor = 0;
    bool stale = true;  // what is on the screen is not the line
    int cursor_row = 0; // of the screen's cursor, from the row of the prompt
    std::string shown;  // what stands before it
    int rows = 24, columns = 80;
    std::string sequence; // of a key that sends more than one byte, as far as it came
    bool pasting = false; // what comes is text
    std::string pasted;   // what has come of it
    bool after_return = false;
    int columns_before = 0; // since when the terminal has another width, and was asked where its cursor is

    std::string hint, ghost;
    size_t hint_accepted = 0;
    bool suggested = false;         // the ghost is that of the line
    std::vector<std::string> names; // that Tab goes through
    size_t word_start = 0;
    int64_t cycling = -1; // the name that Tab put in last

    bool searching = false;
    std::string query;
    int64_t match = -1;
};

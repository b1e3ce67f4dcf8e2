// talric's text becomes the values that its evaluator runs: `(f x)` a list, a name a symbol, `[1 2]` a vector,
// `{a: 1}` a dictionary. Nothing is evaluated here.
#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "interpreter/quoted.h"

// Where the forms of a text stand, so that errors can say it. A list of four: the name of the text (a path, or
// "repl"), the text itself, the addresses of its nodes in ascending order, and their spans, both as longs.
//
// A span is four times 16 bits, from the lowest: first line, last line, first column, last column, from 0.
uint64_t tal_nfo_get(const tal_t* nfo, const tal_t* node); // 0 when the node is not in there

// Reads a text form by form.
class talric_reader {
public:
    talric_reader(std::string_view text, std::string_view name);

    bool at_end();   // nothing but blanks and comments is left
    ref next();      // one form, or what is wrong with it
    ref take_nfo();  // where what was read since the last call stands; for as long as it lives
    uint64_t here(); // where the reader is now

private:
    std::string_view text;
    ref name, source;
    size_t at = 0;
    size_t seen = 0, line_start = 0; // lines are counted up to `seen`
    int64_t line = 0;
    int depth = 0;
    std::vector<std::pair<int64_t, int64_t>> spans; // by node

    friend ref tal_parse_with_nfo(std::string_view, std::string_view, ref*);
    struct place {
        int64_t line, column;
    };
    place locate(size_t offset); // offsets ascend
    void record(const tal_t* node, place from);

    char peek(size_t ahead = 0) const { return at + ahead < text.size() ? text[at + ahead] : '\0'; }
    bool ended() const { return at >= text.size(); }
    void skip_blanks();
    std::string_view name_run();
    ref form();
    ref word();
    ref number();
    ref clock_or_date(size_t start, size_t digits, bool negative);
    ref string();
    ref quoted();
    ref list();
    ref vector();
    ref dictionary();
};

// The one form of a text; several become `(do ...)`. With `nfo`, also where they stand.
ref tal_parse_with_nfo(std::string_view text, std::string_view name, ref* nfo);
inline ref tal_parse(std::string_view text) { return tal_parse_with_nfo(text, "", nullptr); }

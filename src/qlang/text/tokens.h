// Cuts q text into tokens. What depends on characters and blanks is settled here: comments, the two
// meanings of a minus, names that stand between their arguments, strings, symbols, text blocks.
#pragma once

#include <string_view>
#include <vector>

#include "qlang/values/word_values.h"

enum q_token_kind : uint8_t {
    Q_TOK_END,
    Q_TOK_NOUN, // a finished literal
    Q_TOK_NAME,
    Q_TOK_VERB, // a glyph, or a name that is written between its arguments
    Q_TOK_ITER,
    Q_TOK_LPAREN,
    Q_TOK_RPAREN,
    Q_TOK_LBRACE,
    Q_TOK_RBRACE,
    Q_TOK_LBRACKET,
    Q_TOK_RBRACKET,
    Q_TOK_SEMI,
};

struct q_token {
    q_token_kind kind = Q_TOK_END;
    bool sql = false; // a text block in SQL
    uint32_t start = 0, len = 0;
    union {
        int64_t sym = 0; // of a name or verb; the id of an iterator
        tal_t* value;    // of a noun, owned; in the form that a tree has for it
    };
};

struct q_tokens {
    std::vector<q_token> all; // the last one is the end
    bool open_string = false; // after a failed scan: the text ended inside a string,
    int open_fence = 0;       // or inside a block opened by so many backticks,
    bool full = false;        // or there is no memory for a name,
    ref refused;              // or a literal is none that can be, which this error says,
    std::string_view foreign; // or it goes on with a character beyond ASCII that begins nothing
    size_t stopped = 0;       // where that was

    q_tokens();
    q_tokens(const q_tokens&) = delete;
    ~q_tokens();
    bool scan(std::string_view text); // false: some character begins no token
    ref problem() const;              // why the scan failed
};

// Follows the lines of one statement while it is read: more lines belong to it while a string or a
// block is open.
struct q_open_state {
    bool open_string = false, stopped = false, started = false;
    int open_fence = 0;
    bool is_open() const { return open_string || open_fence; }
};
void q_parse_open_feed(q_open_state* state, std::string_view line);
// Whether a bracket is open at the end: a line that begins with the one that closes it belongs to the statement, too.
bool q_bracket_is_open(std::string_view statement);
inline bool q_begins_with_closing(std::string_view line) {
    return !line.empty() && (line[0] == '}' || line[0] == ')' || line[0] == ']');
}

inline bool q_is_query_word(std::string_view w) {
    return w == "select" || w == "exec" || w == "update" || w == "delete";
}

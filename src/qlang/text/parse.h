// From q text to parse trees. A tree is made of ordinary values:
//
//   name              symbol atom without Q_SYM_LITERAL
//   constant          any value that is no symbol atom, symbol vector or list
//   quoted symbol     one-item symbol vector without Q_SYM_LIST
//   quoted value      one-item list whose item is not the list builder
//   function          a function value where a verb's name stood
//   application       list: head, first argument, ...
//   list              list headed by `q_registry_list_value()`
//   sequence          list headed by the char ";"; an absent item is an empty statement
//   return, signal    (":"; value) and ("'"; value)
//   elided argument   `q_hole_obj`
//
// An assignment is an application of the name `:`, of `::` for a global, or of a name such as `+:`.
#pragma once

#include <span>
#include <string_view>
#include <unordered_map>

#include "vec/vec.h"

// Marks in the attribute byte of a node; test the node's type first.
enum : uint8_t {
    Q_NODE_OPEN = 0x02,     // application: its argument has an open end, so a function there composes
    Q_NODE_NO_RIGHT = 0x04, // (verb; left; hole): nothing stood on the verb's right
    Q_SYM_LITERAL = 0x20,   // symbol atom: a literal, or in qSQL a column
    Q_SYM_LIST = 0x40,      // one-item symbol vector: a list, not a quoted symbol
};

ref q_parse(std::string_view text);                        // one text: statements as a sequence; errors are values
ref q_parse_tokens(std::string_view text);                 // the token list of `-4!`
ref q_parse_lang_tree(char letter, std::string_view text); // text in another language: its handler applied

// Where the text being parsed stands; lambdas remember it. Set by who reads a script, 0 for nowhere.
struct q_parse_place {
    int64_t file = 0, line = 0;
    std::span<const int64_t> gaps = {}; // as q_line_number takes them
};
extern q_parse_place q_parse_origin;

// Where trees, and the nodes made of them, begin in their text. Nothing keeps this: when a trace is shown, the text is
// read again with one of these in force.
struct q_text_places {
    std::unordered_map<const void*, size_t> starts;
    size_t stopped = std::string_view::npos; // where reading ended, when the text is no q
    void add(const void* what, size_t start) { starts.insert_or_assign(what, start); }
    void carry_over(const void* from, const void* to) {
        if (auto at = starts.find(from); at != starts.end()) add(to, at->second);
    }
};
inline constinit thread_local q_text_places* q_places_wanted = nullptr;

// Drops prefixes such as `k)` from the text and answers the last one's letter, 0 without one.
char intake_lang(std::string_view* text);
bool q_parse_is_assign(const tal_t* tree); // the console shows no value of these

inline bool q_parse_is_seq_head(const tal_t* x) { return x && x->type == -TAL_CHARV && x->u8 == ';'; }

ref q_parse_builtin_fn(tal_t* x); // `parse, -5!x`
ref q_tokens_fn(tal_t* x);        // `-4!x`

// The recursive descent that parse.cpp and parse_query.cpp share. q reads from right to left: an
// expression is a term, then a verb with everything behind it, or an argument with everything behind it.
#pragma once

#include "qlang/text/parse.h"
#include "qlang/text/tokens.h"

inline constexpr int q_parse_nesting_limit = 512;

// What a rule of the grammar found.
struct q_expr {
    enum kind_t : uint8_t { NONE, NOUN, VERB, FAILED } kind = NONE;
    bool open = false; // ends in a verb without its right argument: a function behind it composes
    int64_t sym = -1;  // a verb that is still its name; otherwise the tree holds what was found
    ref tree;
    uint32_t start = 0;

    bool failed() const { return kind == FAILED; }
    ref take() { return sym >= 0 ? tal_sym(sym) : std::move(tree); } // as a value; absent when there is nothing
    static q_expr noun(ref tree, bool open = false) {
        const kind_t kind = tree.failed() ? FAILED : NOUN;
        return {kind, open, -1, std::move(tree)};
    }
    static q_expr error(q_err_kind kind) { return {FAILED, false, -1, q_err(kind)}; }
};

// Where an expression stands inside a query; outside of one it is PLAIN.
enum q_place : uint8_t { Q_PLAIN, Q_COLUMNS, Q_BY, Q_FROM, Q_WHERE };

// Head and items as one node; absent items become the filler.
ref q_node_of(ref head, ref items, tal_t* filler);

struct q_parser {
    std::string_view text;
    q_token* at;                 // the current token; the last one is the end
    uint8_t* implicit = nullptr; // bits for x, y and z of the lambda being parsed
    int lambda_depth = 0;
    int nesting = 0;
    std::string_view why;     // reading stopped, where the word at which it did says nothing
    std::vector<ref> pending; // items collected for lists under construction, innermost last

    // One level deeper for as long as it lives.
    struct deeper {
        q_parser& p;
        int by;
        deeper(q_parser& parser, int levels = 1) : p(parser), by(levels) { p.nesting += by; }
        ~deeper() { p.nesting -= by; }
        bool too_deep() const { return p.nesting > q_parse_nesting_limit; }
    };

    // Collects the items of one list on `pending`.
    struct collector {
        q_parser& p;
        size_t from;
        explicit collector(q_parser& parser) : p(parser), from(p.pending.size()) {}
        ~collector() { p.pending.resize(from); }
        size_t size() const { return p.pending.size() - from; }
        ref& operator[](size_t i) { return p.pending[from + i]; }
        bool is_blank() const { return size() == 1 && !p.pending.back(); } // nothing but one empty expression
        void add(ref item) { p.pending.push_back(std::move(item)); }
        ref list(); // of the items; absent ones stay so
        ref node(ref head, tal_t* filler) { return q_node_of(std::move(head), list(), filler); }
    };

    bool is_verb(char glyph) const { return at->kind == Q_TOK_VERB && at->sym == q_glyph_sym(glyph) && at->len == 1; }
    bool is_name(std::string_view word) const {
        return at->kind == Q_TOK_NAME && text.substr(at->start, at->len) == word;
    }
    bool take(q_token_kind kind) { return at->kind == kind && ++at; }
    static void place(q_expr& e, uint32_t start) { // where what was found begins
        e.start = start;
        if (__builtin_expect(q_places_wanted != nullptr, 0) && e.tree) q_places_wanted->add(e.tree.get(), start);
    }

    failure statements(collector& out); // expressions between semicolons
    q_expr expression(q_place phrase = Q_PLAIN);
    q_expr continued(q_expr left, q_place phrase);
    q_expr term(q_place phrase);
    q_expr plain_term(q_place phrase);
    q_expr prefix(q_expr verb, q_expr argument);
    q_expr juxtaposition(q_expr left, q_expr argument);
    q_expr dyadic(q_expr left, q_expr verb, q_place phrase);
    q_expr parenthesised();
    q_expr table_literal();
    q_expr lambda();
    failure parameters(ref* names, ref* types);
    q_expr query();
    failure limit_and_sort(ref* limit, ref* sort);
    failure sort_column(ref* sort);
    failure phrases(q_place phrase, ref* out);
};

// A verb as a noun: its function value where it has one for the valence, else its name.
ref q_embed(int64_t name, int valence);
ref q_embed(q_expr verb, int valence);
ref bang_tree(ref x, ref y); // x!y

// A name as it stands in a tree, and whether a tree is one.
inline bool q_is_name(const tal_t* x) { return x && x->type == -TAL_SYM && !(x->attrs & Q_SYM_LITERAL); }
// (`:`; name; value): a named column.
bool binding_node(const tal_t* tree, int64_t* name, tal_t** value);
failure names_are_free(const tal_t* phrases); // fails with the first that the language has taken
// A text block in SQL: the text alone, or with a dictionary of the q variables that it names as `$x`.
ref text_capture(ref sql, uint8_t* implicit);

inline constexpr int64_t Q_NO_ALIAS = -1;
int64_t qsql_derive_alias(const tal_t* converted);

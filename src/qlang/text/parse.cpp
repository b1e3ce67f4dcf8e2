// The grammar of q, and the entry points for one text. Errors are values on their way up; whatever
// was collected so far dies with its owner.
#include "qlang/text/parse.h"

#include <algorithm>
#include <cstring>

#include "ops/rows/collect.h"
#include "qlang/text/parser.h"
#include "runtime/ascii.h"
#include "runtime/characters.h"

// Turns the text of one q statement or script into a tree of lists whose first item is what gets
// applied. Control runs from q_parse, which sends text for another language and backslash commands
// to handlers, through parse_text, which scans tokens, to a recursive descent over statements,
// expressions and terms. A right operand is read whole before its node is built, so evaluation
// order is right to left by the shape of the tree. The methods share the cursor at, the pending
// items of open collectors, and the lambda state. Errors come back in the same ref as a tree, so a
// result is tested with failed() before it is read.
q_parse_place q_parse_origin;

namespace {

constexpr size_t max_statements = 4096, max_parameters = 8;

// The head is a character, not a function, so a return or a signal differs in shape from an
// application. A bare value slot is filled with null, which keeps the node at two items.
ref char_node(char mark, ref value) {
    ref head = tal_char(mark);
    if (!value) value = tal_null();
    return tal_list_of(head, value);
}

ref or_null(ref value) { return value ? std::move(value) : tal_null(); }

// One of the verb characters, alone or with a colon: what may not begin an expression.
char single_glyph(int64_t sym) {
    const std::string_view name = tal_sym_text(sym);
    // The test for an empty name comes first because name[0] is read next. A plus sign alone and
    // one with a colon both give '+', while a lone colon, a double colon and <= give 0.
    if (name.empty() || name[0] == ':' || !std::strchr("+-*%!&|<>=~,^#_$?@.", name[0])) return 0;
    return name.size() == 1 || (name.size() == 2 && name[1] == ':') ? name[0] : '\0';
}

q_expr no_prefix(char glyph) {
    q_expr e = q_expr::error(Q_ERR_NAME);
    e.tree = q_err_name({&glyph, 1});
    return e;
}

bool ends_expression(const q_token& t) {
    return t.kind == Q_TOK_RPAREN || t.kind == Q_TOK_RBRACE || t.kind == Q_TOK_RBRACKET || t.kind == Q_TOK_SEMI;
}
// A left bracket is missing here on purpose: behind a glyph it opens an argument list, as in
// +[1;2], and must not count as a prefix use.
bool begins_operand(const q_token& t) {
    return t.kind == Q_TOK_NOUN || t.kind == Q_TOK_NAME || t.kind == Q_TOK_VERB || t.kind == Q_TOK_LPAREN ||
           t.kind == Q_TOK_LBRACE;
}

// A name, or an item of one.
bool is_assignable(const tal_t* tree) {
    // An indexed name is a list with the name in front and at least one index behind it, so a[0]
    // passes and a bare literal does not.
    return q_is_name(tree) || (tree && tree->type == TAL_LIST && tree->len > 1 && q_is_name(tal_items(tree)[0]));
}
// `f:'[g;h]`, `a:[b:1;b+1]` and `a+:[..]` behind a name assign: the colon belongs to neither quote nor bracket.
bool assigns_what_follows(const q_token* verb) {
    // Without this look ahead, term would bind the quote or bracket to the colon and build a
    // derived or applied verb. Reading verb[1] is in range because a verb is not the end token.
    if (verb->kind != Q_TOK_VERB) return false;
    const bool plain = verb->sym == q_sym_colon || verb->sym == q_sym_double_colon;
    if (verb[1].kind == Q_TOK_ITER) return plain && verb[1].sym == Q_EACH;
    return verb[1].kind == Q_TOK_LBRACKET && (plain || q_marker_row(verb->sym));
}

// What the verb of a derived function finally works on.
const tal_t* innermost_operand(const tal_t* derived) {
    // Peels iterator nodes of the form (iterator; operand) from the outside in. For +/' it steps
    // over the quote and the slash and gives the plus.
    while (derived && derived->type == TAL_LIST && derived->len == 2 &&
           q_carrier(tal_items(derived)[0]) == Q_ITERATOR) {
        derived = tal_items(derived)[1];
    }
    return derived;
}

// One statement stands for itself, several are a sequence.
ref sequence_of(q_parser::collector& statements) {
    if (statements.size() == 1) return or_null(std::move(statements[0]));
    // Blank statements stay null pointers here, since no filler is passed; q_parse_builtin_fn
    // replaces them before the tree becomes a q value.
    return statements.node(tal_char(';'), nullptr);
}

void mark(const ref& node, uint8_t bits) {
    // A failed ref holds an error instead of a node, so its attributes are left alone.
    if (!node.failed()) node->attrs |= bits;
}

} // namespace

// Moves the items out, so the collector holds blanks afterwards and the list can be taken once. An
// item that failed becomes the result itself.
ref q_parser::collector::list() {
    ref out = tal_vec_of_len(TAL_LIST, int64_t(size()));
    if (out.failed()) return out;
    for (size_t i = 0; i < size(); ++i) {
        if ((*this)[i].failed()) return std::move((*this)[i]);
        tal_items(out)[i] = (*this)[i].detach();
    }
    return out;
}

// Builds (head; items...) by moving the items out of their list, which must therefore not be
// shared with another owner. The filler is stored without a retain, so callers pass a static
// object or nullptr, which leaves blanks as they are.
ref q_node_of(ref head, ref items, tal_t* filler) {
    if (head.failed()) return head;
    if (items.failed()) return items;
    ref out = tal_vec_of_len(TAL_LIST, items->len + 1);
    if (out.failed()) return out;
    tal_t** to = tal_items(out);
    *to++ = head.detach();
    for (int64_t i = 0; i < items->len; ++i) {
        tal_t* item = std::exchange(tal_items(items)[i], nullptr);
        *to++ = item ? item : filler;
    }
    return out;
}

// Turns a verb's name into the value placed in the tree. The double colon becomes null, and the
// single colon stays a symbol because it stands for assignment. A name that the registry does not
// know for this valence stays a symbol too.
ref q_embed(int64_t name, int valence) {
    if (name == q_sym_double_colon) return tal_null();
    if (const q_op_row* row = q_marker_row(name)) {
        tal_t* fn = q_registry_row_value(row, 1); // `#:` is the one-argument form
        return fn ? share(fn) : tal_sym(name);
    }
    tal_t* fn = name == q_sym_colon ? nullptr : q_registry_lookup(name, valence);
    return fn ? share(fn) : tal_sym(name);
}
// A derived verb already has its tree, so the valence matters just for a plain one.
ref q_embed(q_expr verb, int valence) { return verb.tree ? std::move(verb.tree) : q_embed(verb.sym, valence); }

ref bang_tree(ref x, ref y) {
    ref bang = q_embed(q_glyph_sym('!'), 2), left = or_null(std::move(x)), right = or_null(std::move(y));
    return tal_list_of(bang, left, right);
}

// ---- expressions ---------------------------------------------------------------------------------

failure q_parser::statements(collector& out) {
    // The guard counts nesting until the function returns, so deeply nested text ends in a limit
    // error instead of exhausting the stack.
    deeper level(*this, 2);
    if (level.too_deep()) return q_err(Q_ERR_LIMIT);
    for (;;) {
        q_expr e = expression();
        if (e.failed()) return std::move(e.tree);
        out.add(e.take());
        // Success says nothing about the token that ended the list. The caller must check for its
        // own closing bracket or for the end of the text.
        if (at->kind != Q_TOK_SEMI) return {};
        // The check comes when another semicolon follows, so 4096 items pass and a semicolon
        // behind the last of them is refused, even with nothing after it.
        if (out.size() == max_statements) {
            why = "more than 4096 items in one list";
            return q_err(Q_ERR_PARSE);
        }
        ++at;
    }
}

// Reads one expression up to a closer, a semicolon or a word that ends the query phrase. Where
// nothing stands, the result is NONE and the cursor has not moved; that is how blank items arise.
q_expr q_parser::expression(q_place phrase) {
    // `:x` returns from a lambda, `'x` signals.
    const bool returns = lambda_depth && is_verb(':') && !ends_expression(at[1]);
    // A quote before a bracket is left to plain_term, where it composes functions, and a quote
    // before a closer is the iterator as a value. In ''x the outer quote signals what the inner
    // expression gives.
    const bool signals =
        at->kind == Q_TOK_ITER && at->sym == Q_EACH && (begins_operand(at[1]) || at[1].kind == Q_TOK_ITER);
    if (returns || signals) {
        ++at;
        deeper level(*this);
        if (level.too_deep()) return q_expr::error(Q_ERR_LIMIT);
        q_expr value = expression(phrase);
        if (value.failed()) return value;
        return q_expr::noun(char_node(returns ? ':' : '\'', value.take()));
    }
    const uint32_t start = at->start;
    if (at->kind == Q_TOK_NAME && q_is_query_word(text.substr(at->start, at->len))) {
        q_expr whole = query();
        place(whole, start);
        return whole;
    }
    if (at->kind == Q_TOK_VERB) {
        // Glyphs have two arguments; the words for one are spelt out.
        if (const char glyph = single_glyph(at->sym)) {
            // Iterators between glyph and operand are skipped, so +/x is refused just as +x is.
            // Both +[1;2] and +/[x] go on, because a bracket begins no operand.
            const q_token* next = at + 1;
            while (next->kind == Q_TOK_ITER) ++next;
            if (begins_operand(*next)) return no_prefix(glyph);
        }
    }
    q_expr left = term(phrase);
    if (left.kind == q_expr::NONE || left.failed()) return left;
    deeper level(*this);
    if (level.too_deep()) return q_expr::error(Q_ERR_LIMIT);
    if (left.kind == q_expr::NOUN && is_assignable(left.tree) && assigns_what_follows(at)) {
        const int64_t verb = at++->sym;
        return dyadic(std::move(left), {q_expr::VERB, false, verb, ref(), start}, phrase);
    }
    return continued(std::move(left), phrase);
}

// Decides by the next term what the one already read is for. In 2*3+4 the next term is a verb, so
// dyadic reads 3+4 as its right side and the tree gives 14. In f x+1 the next term is a noun, so
// x+1 is finished first and f is applied to it.
q_expr q_parser::continued(q_expr left, q_place phrase) {
    q_expr next = term(phrase);
    if (next.failed()) return next;
    if (next.kind == q_expr::NONE) {
        if (left.kind != q_expr::VERB) return left;
        if (left.tree) { // a derived verb
            left.open = true;
            return left;
        }
        // A verb standing alone, as in (+), becomes its two-argument value. It counts as open when
        // that value is a function, not when it is null or still a symbol.
        ref value = q_embed(left.sym, 2);
        const bool open = !value.failed() && !tal_is_null(value) && value->type != -TAL_SYM;
        return q_expr::noun(std::move(value), open);
    }
    if (next.kind == q_expr::VERB && left.kind == q_expr::NOUN) {
        // Behind a blank `::` is the value that says nothing, not an assignment.
        const q_token& t = at[-1];
        // The blank decides: in f :: the null is an argument of f, while a::5 assigns. Testing
        // t.start first keeps the look at the preceding character inside the text.
        const bool nothing = next.sym == q_sym_double_colon && t.len == 2 && t.start &&
                             (text[t.start - 1] == ' ' || text[t.start - 1] == '\t');
        if (!nothing) return dyadic(std::move(left), std::move(next), phrase);
        next = q_expr::noun(tal_null());
    }
    deeper level(*this);
    if (level.too_deep()) return q_expr::error(Q_ERR_LIMIT);
    q_expr argument = continued(std::move(next), phrase);
    if (argument.failed()) return argument;
    return left.kind == q_expr::VERB ? prefix(std::move(left), std::move(argument))
                                     : juxtaposition(std::move(left), std::move(argument));
}

// Builds (verb; left; right) for a verb between two operands, after reading the entire rest of the
// expression as the right one.
q_expr q_parser::dyadic(q_expr left, q_expr verb, q_place phrase) {
    const bool assigns = verb.sym == q_sym_colon;
    const uint32_t start = verb.start;
    // A colon needs a name, a list or a symbol vector on its left, so 1:2 is a parse error before
    // its right side is read.
    if (assigns && !q_is_name(left.tree) && left.tree->type != TAL_LIST && left.tree->type != TAL_SYM) {
        return q_expr::error(Q_ERR_PARSE);
    }
    deeper level(*this);
    if (level.too_deep()) return q_expr::error(Q_ERR_LIMIT);
    q_expr right = expression(phrase);
    if (right.failed()) return right;
    const bool missing = right.kind == q_expr::NONE;
    if (missing) {
        // With no right side, as in a::, the double colon turns into @, so the node is an
        // application waiting for an argument and not an assignment.
        if (verb.sym == q_sym_double_colon) verb.sym = q_glyph_sym('@');
        // The hole keeps the node at three items, so 2+ becomes (+; 2; hole) and can be told from
        // an application to one argument.
        right.tree = ref(&q_hole_obj);
    } else {
        right.tree = right.take();
    }
    // For a+:1 the symbol itself must stay as head, since q_embed would turn the marker into a
    // one-argument function. q_parse_is_assign recognises the assignment by that symbol.
    ref head = verb.sym >= 0 && q_marker_row(verb.sym) ? tal_sym(verb.sym) : q_embed(std::move(verb), 2);
    const bool builtin = q_is_builtin(head);
    ref node = tal_list_of(head, left.tree, right.tree);
    if (right.open) mark(node, Q_NODE_OPEN);
    if (missing && builtin) mark(node, Q_NODE_NO_RIGHT);
    // Openness travels outwards: in 2+3* the inner product lacks its right side, so the sum around
    // it is open as well.
    q_expr made = q_expr::noun(std::move(node), right.open || missing);
    place(made, start);
    return made;
}

q_expr q_parser::prefix(q_expr verb, q_expr argument) {
    if (verb.sym >= 0) {
        if (const char glyph = single_glyph(verb.sym); glyph && tal_sym_text(verb.sym).size() == 1)
            return no_prefix(glyph);
        // A colon before an argument cannot assign, as it has no left side. As a double colon it
        // is embedded as null, which gives (null; value).
        if (verb.sym == q_sym_colon) verb.sym = q_sym_double_colon;
    } else {
        // Here the verb is derived. f'x is a parse error when f is a name, a builtin or a lambda,
        // whereas f'[x] and (f')x reach this point as nouns and are accepted.
        const tal_t* operand = innermost_operand(verb.tree);
        if (q_is_name(operand) || q_is_builtin(operand) || (operand && operand->type == TAL_QFN))
            return q_expr::error(Q_ERR_PARSE);
    }
    const uint32_t start = verb.start;
    ref head = q_embed(std::move(verb), 1), value = or_null(argument.take());
    ref node = tal_list_of(head, value);
    if (argument.open) mark(node, Q_NODE_OPEN);
    q_expr made = q_expr::noun(std::move(node), argument.open);
    place(made, start);
    return made;
}

q_expr q_parser::juxtaposition(q_expr left, q_expr argument) {
    ref value = or_null(argument.take());
    if ((left.tree->type == TAL_BINARY || left.tree->type == TAL_VARY) && argument.kind == q_expr::NOUN &&
        !q_is_builtin(value)) {
        // A verb in parentheses before one argument means its form for one.
        tal_t* monadic = q_registry_row_value(q_registry_operand_row(left.tree), 1);
        // The swap happens where the registry has a form for one argument; otherwise the
        // two-argument value stays as head.
        if (monadic) left.tree = share(monadic);
    }
    ref node = tal_list_of(left.tree, value);
    if (argument.open) mark(node, Q_NODE_OPEN);
    q_expr made = q_expr::noun(std::move(node), argument.open);
    place(made, left.start);
    return made;
}

// ---- terms ---------------------------------------------------------------------------------------

q_expr q_parser::term(q_place phrase) {
    const uint32_t start = at->start;
    q_expr e = plain_term(phrase);
    place(e, start);
    // Brackets and iterators bind to the term before anything to its right is looked at, leftmost
    // first. In f'[x] the quote makes a verb of f, and the bracket then makes a noun of the
    // result.
    while (e.kind == q_expr::NOUN || e.kind == q_expr::VERB) {
        if (at->kind == Q_TOK_LBRACKET) {
            ++at;
            collector arguments(*this);
            if (failure error = statements(arguments)) return q_expr::noun(std::move(error));
            if (!take(Q_TOK_RBRACKET)) return q_expr::error(Q_ERR_PARSE);
            ref head = e.kind == q_expr::VERB ? q_embed(std::move(e), 2) : std::move(e.tree);
            // A single blank is an argument, so f[] applies f to null. With more than one item a
            // blank is a hole, so f[;2] becomes (f; hole; 2).
            e = q_expr::noun(arguments.node(std::move(head), arguments.size() == 1 ? &__tal_null : &q_hole_obj));
            place(e, start);
        } else if (at->kind == Q_TOK_ITER) {
            ref iterator = share(q_registry_iter_value(q_iter_id(at++->sym)));
            ref operand = e.kind == q_expr::VERB ? q_embed(std::move(e), 2) : std::move(e.tree);
            e = q_expr::noun(tal_list_of(iterator, operand));
            place(e, start);
            // The kind changes even when the operand was a noun, so in x f'y the derived f' is
            // taken as the verb between x and y.
            if (!e.failed()) e.kind = q_expr::VERB;
        } else {
            break;
        }
    }
    return e;
}

q_expr q_parser::plain_term(q_place phrase) {
    q_token& t = *at;
    switch (t.kind) {
    case Q_TOK_NAME: {
        const std::string_view word = text.substr(t.start, t.len);
        if (phrase) {
            // Inside a query some words end a phrase, and where they cannot stand they are errors.
            const bool by = word == "by", from = word == "from", where = word == "where";
            // In select a by b from t where c, the columns end at by, the by phrase at from and
            // the table at where. The cursor stays on the word, so the query reader finds it
            // there.
            if ((by && phrase == Q_COLUMNS) || (from && (phrase == Q_COLUMNS || phrase == Q_BY)) ||
                (where && phrase == Q_FROM)) {
                return {};
            }
            if ((by && (phrase == Q_FROM || phrase == Q_WHERE)) || (from && phrase == Q_WHERE))
                return q_expr::error(Q_ERR_PARSE);
        }
        if (q_is_query_word(word)) return query();
        // Records which default parameters a lambda without a parameter list uses: x is 1, y is 2
        // and z is 4, so {x+z} leaves 5. The pointer is null where nobody needs to know.
        if (implicit && t.len == 1 && word[0] >= 'x' && word[0] <= 'z') *implicit |= uint8_t(1 << (word[0] - 'x'));
        ++at;
        return q_expr::noun(tal_sym(t.sym));
    }
    case Q_TOK_NOUN: {
        // The value moves out of the token, so a noun token can be read once; going back over it
        // would find it empty.
        ref value(std::exchange(t.value, nullptr));
        ++at;
        if (t.sql) return q_expr::noun(text_capture(std::move(value), implicit));
        return q_expr::noun(std::move(value));
    }
    case Q_TOK_VERB:
        // A comma separates the parts of a phrase, except behind from. Parentheses and brackets go
        // through statements, which passes no phrase on, so in (a,b) the comma is the verb again.
        if (phrase && phrase != Q_FROM && is_verb(',')) return {};
        ++at;
        return {q_expr::VERB, false, t.sym, ref()};
    case Q_TOK_ITER: {
        ++at;
        if (t.sym != Q_EACH || at->kind != Q_TOK_LBRACKET)
            return q_expr::noun(share(q_registry_iter_value(q_iter_id(t.sym))));
        ++at; // '[f;g] composes
        collector functions(*this);
        if (failure error = statements(functions)) return q_expr::noun(std::move(error));
        if (!take(Q_TOK_RBRACKET)) return q_expr::error(Q_ERR_PARSE);
        return q_expr::noun(functions.node(share(q_registry_compose_value()), &q_hole_obj));
    }
    case Q_TOK_LPAREN: ++at; return at->kind == Q_TOK_LBRACKET ? table_literal() : parenthesised();
    case Q_TOK_LBRACE: return lambda();
    case Q_TOK_LBRACKET: {
        ++at;
        // A bracket where an operand is expected is a block, such as [b:1;b+1], and stands for its
        // statements in sequence.
        collector block(*this);
        if (failure error = statements(block)) return q_expr::noun(std::move(error));
        return take(Q_TOK_RBRACKET) ? q_expr::noun(sequence_of(block)) : q_expr::error(Q_ERR_PARSE);
    }
    default: return {};
    }
}

q_expr q_parser::parenthesised() {
    collector items(*this);
    if (failure error = statements(items)) return q_expr::noun(std::move(error));
    if (!take(Q_TOK_RPAREN)) return q_expr::error(Q_ERR_PARSE);
    if (items.size() == 1) {
        // One item in parentheses is grouping, not a list. The result is a plain noun whatever was
        // inside, so (f') can be applied by juxtaposition.
        if (items[0]) return q_expr::noun(std::move(items[0]));
        // Collected items lie on the shared pending stack, so dropping its last one empties this
        // collector and the node is left with the list head alone.
        pending.pop_back(); // () has no items
    }
    return q_expr::noun(items.node(share(q_registry_list_value()), &q_hole_obj));
}

// ---- lambdas -------------------------------------------------------------------------------------

// `[a;b:`j]`: names, and types where some are declared.
failure q_parser::parameters(ref* names, ref* types) {
    std::vector<int64_t> ids, codes;
    bool typed = false;
    // An immediate closing bracket is accepted just before the first name. After a semicolon
    // another name must follow, so [a;] is a parse error.
    while (at->kind != Q_TOK_RBRACKET || !ids.empty()) {
        if (at->kind != Q_TOK_NAME) return q_err(Q_ERR_PARSE);
        if (q_registry_is_reserved(at->sym)) return q_name_refused(at->sym);
        // Checked before the name is added, so eight parameters pass and the ninth is refused.
        if (ids.size() == max_parameters) return q_err(Q_ERR_PARAMS);
        ids.push_back(at++->sym);
        int64_t code = 0;
        if (is_verb(':')) {
            const tal_t* letter = (++at)->kind == Q_TOK_NOUN ? at->value : nullptr;
            if (!letter || letter->type != TAL_SYM || tal_sym_text(tal_sym_at(letter, 0)).size() != 1)
                return q_err(Q_ERR_PARSE);
            const char c = tal_sym_text(tal_sym_at(letter, 0))[0];
            // Setting bit 32 makes the letter small for the lookup. `j and `J thus find the same
            // code, which is stored negative for the first and positive for the second.
            code = q_type_of_char(char(c | 32));
            if (!code) return q_err(Q_ERR_PARSE);
            if (c & 32) code = -code; // a small letter is an atom
            typed = true;
            ++at;
        }
        codes.push_back(code);
        if (at->kind == Q_TOK_RBRACKET) break;
        if (!take(Q_TOK_SEMI)) return q_err(Q_ERR_PARSE);
    }
    ++at;
    // An empty list still gives one entry in both vectors, which keeps them the same length.
    // Because names is then set, lambda does not fall back on x, y and z.
    if (ids.empty()) ids.push_back(tal_sym_intern("")), codes.push_back(0);
    *names = symbol_vector(ids);
    if (typed) *types = tal_vec_from_raw(TAL_I64, codes.data(), int64_t(codes.size()));
    return {};
}

q_expr q_parser::lambda() {
    const size_t from = at->start;
    ++at;
    ref names, types;
    if (at->kind == Q_TOK_LBRACKET) {
        ++at;
        if (failure error = parameters(&names, &types)) return q_expr::noun(std::move(error));
    }
    uint8_t used = 0;
    // A nested lambda records its own use of x, y and z, so in {{y}[1;2]+x} the y does not give
    // the outer one a second parameter. With declared parameters nothing is recorded.
    uint8_t* outer = std::exchange(implicit, names ? nullptr : &used);
    ++lambda_depth;
    collector body(*this);
    failure error = statements(body);
    // Depth and pointer are put back before the error is looked at, because implicit would
    // otherwise keep pointing at a local variable after the return.
    --lambda_depth;
    implicit = outer;
    if (error) return q_expr::noun(std::move(error));
    if (at->kind != Q_TOK_RBRACE) return q_expr::error(Q_ERR_PARSE);
    // The source includes both braces: for {x+1} at offset 3 the closing brace is at 7, and 7 + 1
    // - 3 gives 5 characters.
    const std::string_view source = text.substr(from, at->start + 1 - from);
    ++at;

    if (!names) {
        const int64_t xyz[] = {tal_sym_intern("x"), tal_sym_intern("y"), tal_sym_intern("z")};
        // The highest name used sets the count, since arguments go by position: z alone still
        // needs x and y before it. A body that uses none of them gets x.
        names = tal_vec_from_raw(TAL_SYM, xyz, used & 4 ? 3 : used & 2 ? 2 : 1);
    }
    if (names.failed()) return q_expr::noun(std::move(names));
    if (types.failed()) return q_expr::noun(std::move(types));
    for (size_t i = 0; i < body.size(); ++i) body[i] = or_null(std::move(body[i]));
    ref statements = body.list();
    if (statements.failed()) return q_expr::noun(std::move(statements));
    ref fn = q_lambda_new(names, statements, source, types);
    if (!fn.failed() && q_parse_origin.file) {
        const int64_t before = std::count(text.begin(), text.begin() + int64_t(from), '\n');
        const int64_t lines = std::count(source.begin(), source.end(), '\n');
        std::vector<int64_t> gaps;
        // Gaps are kept when they fall within the lambda and are then counted from its first line.
        // With 2 line breaks before it and 3 inside, gaps 3 to 5 become 1 to 3, and 2 or 6 is
        // dropped.
        for (const int64_t gap : q_parse_origin.gaps)
            if (gap > before && gap <= before + lines) gaps.push_back(gap - before);
        const int64_t line = q_line_number(q_parse_origin.line, q_parse_origin.gaps, before);
        q_lambda_set_origin(fn, q_parse_origin.file, line, gaps);
    }
    return q_expr::noun(std::move(fn));
}

// ---- table literals ------------------------------------------------------------------------------

namespace {

// names!(values), the names taken from assignments or derived.
ref table_lit_dict(ref columns) {
    if (columns.failed()) return columns;
    // Empty brackets collect one blank item, which here means no columns at all.
    if (columns->len == 1 && !tal_items(columns)[0]) columns->len = 0;
    if (failure taken = names_are_free(columns)) return taken;
    std::vector<int64_t> names;
    for (tal_t*& column : items<tal_t*>(columns)) {
        int64_t name;
        tal_t* value;
        if (binding_node(column, &name, &value)) {
            // A name that was written out must be new, and a clash is an error. A derived name
            // gives way instead and is made distinct by q_name_dedup.
            if (std::find(names.begin(), names.end(), name) != names.end()) return q_err(Q_ERR_DUP);
            // The value belongs to the assignment node in this slot, so it is retained before the
            // node is released; the other order could free it first.
            tal_retain(value);
            tal_release(std::exchange(column, value));
        } else {
            name = qsql_derive_alias(column);
            if (name == Q_NO_ALIAS) name = tal_sym_intern("x");
            name = q_name_dedup(name, names.data(), int64_t(names.size()), false);
        }
        names.push_back(name);
    }
    ref keys = symbol_vector(names);
    // A symbol literal such as `j is a symbol vector in these trees too, so a list of one name
    // carries a mark to tell the two apart.
    if (names.size() == 1) mark(keys, Q_SYM_LIST);
    if (names.size() > 1) keys = tal_list_of(keys);
    return bang_tree(std::move(keys), q_node_of(share(q_registry_list_value()), std::move(columns), &__tal_null));
}

// A table is the flip of its column dictionary, so the tree is + applied to names!(values).
ref table_lit_flip(ref columns) {
    ref flip = q_embed(q_glyph_sym('+'), 1), dict = table_lit_dict(std::move(columns));
    return tal_list_of(flip, dict);
}

} // namespace

// ([keys] columns); without columns it is the dictionary of the keys.
q_expr q_parser::table_literal() {
    ++at;
    collector keys(*this);
    if (failure error = statements(keys)) return q_expr::noun(std::move(error));
    if (!take(Q_TOK_RBRACKET)) return q_expr::error(Q_ERR_PARSE);
    const bool keyed = !keys.is_blank();
    // The semicolon behind the key columns may be left out: ([k:1 2]v:3 4) and ([k:1 2];v:3 4)
    // read the same.
    if (keyed) take(Q_TOK_SEMI);
    ref key_table;
    if (keyed) {
        if (take(Q_TOK_RPAREN)) return q_expr::noun(table_lit_dict(keys.list()));
        key_table = table_lit_flip(keys.list());
        if (key_table.failed()) return q_expr::noun(std::move(key_table));
    }
    collector columns(*this);
    if (failure error = statements(columns)) return q_expr::noun(std::move(error));
    if (!take(Q_TOK_RPAREN)) return q_expr::error(Q_ERR_PARSE);
    ref table = table_lit_flip(columns.list());
    if (!keyed || table.failed()) return q_expr::noun(std::move(table));
    // A keyed table is a dictionary from the table of keys to the table of the other columns.
    return q_expr::noun(bang_tree(std::move(key_table), std::move(table)));
}

// ---- entry points --------------------------------------------------------------------------------

namespace {

// The error of a text that is no q, with the word at which reading stopped.
ref stopped_at(std::string_view text, size_t start, size_t len, bool open) {
    if (q_places_wanted) q_places_wanted->stopped = start;
    constexpr int64_t shown = 40;
    const std::string_view word = tal_first_columns(text.substr(start, len), shown);
    // An unclosed string may run to the end of the text, so just its first line is shown. Without
    // a line break find gives npos, and substr keeps the whole word.
    if (open) return q_err_why(Q_ERR_PARSE, std::string(word.substr(0, word.find('\n'))) + " is never closed");
    return word.empty() ? q_err_why(Q_ERR_PARSE, "something is missing at the end") : q_err_why(Q_ERR_PARSE, word);
}

// Where the parser gave up. At the end of the text the bracket that is still open says more.
ref stopped_at(const q_parser& parser, const q_token* first) {
    const std::string_view text = parser.text;
    const q_token* const last = parser.at;
    const auto stopped_here = [&] {
        // This call also records the stopping place, so it is made even when parser.why then
        // replaces its message.
        ref word = stopped_at(text, last->start, last->len, false);
        return parser.why.empty() ? std::move(word) : q_err_why(Q_ERR_PARSE, parser.why);
    };
    if (last->kind != Q_TOK_END) return stopped_here();
    // Walks back from the end, counting closers that still await their opener. In (a;[b] the ]
    // raises the count to 1, the [ brings it back to 0, and the ( then finds 0 and is reported.
    int closed = 0;
    for (const q_token* t = last; t != first;) {
        --t;
        const bool opens = t->kind == Q_TOK_LPAREN || t->kind == Q_TOK_LBRACE || t->kind == Q_TOK_LBRACKET;
        closed += t->kind == Q_TOK_RPAREN || t->kind == Q_TOK_RBRACE || t->kind == Q_TOK_RBRACKET;
        if (opens && closed-- == 0) return stopped_at(text, t->start, t->len, true);
    }
    return stopped_here();
}

ref parse_text(std::string_view text) {
    q_tokens tokens;
    if (!tokens.scan(text)) {
        if (tokens.full || tokens.refused || !tokens.foreign.empty()) {
            // These errors word themselves and bypass stopped_at, so the place has to be recorded
            // here.
            if (q_places_wanted) q_places_wanted->stopped = tokens.stopped;
            return tokens.problem();
        }
        // The search begins one character further on, so the word has at least the offending
        // character even if that is a separator. If stopping at 2 in x:12zz;y, it finds the
        // semicolon at 6 and shows 12zz. Without a separator min cuts npos down to the text
        // length.
        const size_t end = std::min(text.find_first_of(" \t\n;)]}", tokens.stopped + 1), text.size());
        const bool open = tokens.open_string || tokens.open_fence;
        return stopped_at(text, tokens.stopped, (open ? text.size() : end) - tokens.stopped, open);
    }
    q_parser parser{text, tokens.all.data()};
    parser.pending.reserve(64);
    q_parser::collector all(parser);
    ref problem = parser.statements(all);
    // Reading without an error is not enough: in a) the statements end quietly at the stray
    // bracket, and the test for the end token catches it.
    if (!problem && parser.at->kind == Q_TOK_END) return sequence_of(all);
    if (!problem || q_err_is(problem, Q_ERR_PARSE)) return stopped_at(parser, tokens.all.data());
    // Errors of another kind, such as a limit or a name, keep their own wording and just get a
    // place.
    if (q_places_wanted) q_places_wanted->stopped = parser.at->start;
    return problem;
}

// A keyword or handler applied to text.
ref intake_tree(std::string_view name, ref payload) {
    ref head = tal_sym(tal_sym_intern(name));
    return tal_list_of(head, payload);
}

} // namespace

// Strips prefixes like k) as long as they repeat, and the last one wins: q)k)x gives k and leaves
// x. A letter followed by two closing parentheses is not a prefix. Without one the result is 0.
char intake_lang(std::string_view* text) {
    char letter = 0;
    while (text->size() >= 2 && is_letter((*text)[0]) && (*text)[1] == ')' &&
           (text->size() == 2 || (*text)[2] != ')')) {
        letter = (*text)[0];
        text->remove_prefix(2);
    }
    return letter;
}

ref q_parse_lang_tree(char letter, std::string_view text) {
    if (letter == 'q') return intake_tree("value", tal_charv(text));
    if (letter == 's') {
        ref tree = text_capture(tal_charv(text), nullptr);
        return tree.failed() ? std::move(tree) : intake_tree(".s.e", std::move(tree));
    }
    if (letter == 'k') {
        // Clients ask for the settings in this form.
        if (trim_end(text, " \t\r\n") == R"(.:'["\\",/:"cCegopPstTWz"])")
            return parse_text(R"(value each "\\",/:"cCegopPstTWz")");
    }
    // The remaining letters go to a handler named after them, so p yields a call of .p.e with the
    // unparsed text as argument.
    const char handler[] = {'.', letter, '.', 'e'};
    return intake_tree({handler, 4}, tal_charv(text));
}

ref q_parse(std::string_view text) {
    // Verbs are looked up in the registry while the tree is built, so nothing can be parsed before
    // it is ready.
    if (!q_registry_ready()) return q_err(Q_ERR_INIT);
    const char language = intake_lang(&text);
    if (language && language != 'q' && !text.empty()) return q_parse_lang_tree(language, text);
    if (const std::string_view line = trim_start(text); line.starts_with('\\')) {
        const std::string_view command = line.substr(1);
        // A command of one character is passed as a character atom and a longer one as a vector,
        // the way q reads such strings.
        return intake_tree("system", command.size() == 1 ? tal_char(command[0]) : tal_charv(command));
    }
    return parse_text(text);
}

bool q_parse_is_assign(const tal_t* tree) {
    if (!tree || tree->type != TAL_LIST || !tree->len) return false;
    tal_t** item = tal_items(tree);
    // For a sequence the last statement decides, so a:1;b is no assignment and b;a:1 is one.
    if (q_parse_is_seq_head(item[0])) return tree->len > 1 && q_parse_is_assign(item[tree->len - 1]);
    // The double colon appears as a null head because q_embed turns it into null; forms like +:
    // appear as their symbol.
    const bool assigns = tal_is_null(item[0]) || q_is_assign_head(item[0]) ||
                         (item[0] && item[0]->type == -TAL_SYM && q_marker_row(item[0]->i64));
    // Three items are required, which leaves out a null applied to one argument, and a hole on the
    // right means that the value is missing.
    if (!assigns || tree->len != 3 || q_is_hole(item[2])) return false;
    return is_assignable(item[1]);
}

ref q_parse_builtin_fn(tal_t* x) {
    std::string_view text;
    if (!q_text_of(x, &text)) return q_err(Q_ERR_TYPE);
    ref tree = q_parse(text);
    if (!tree || tree->type != TAL_LIST || !tree->len || !q_parse_is_seq_head(tal_items(tree)[0])) return tree;
    // Starts at 1 to step over the sequence head. For 1;;2 the blank in the middle becomes an
    // empty list, so the q value holds no null pointer there.
    for (int64_t i = 1; i < tree->len; ++i) { // empty statements become ()
        if (tal_items(tree)[i]) continue;
        ref empty = tal_list_new(0);
        if (!empty.failed()) tal_items(tree)[i] = empty.detach();
    }
    return tree;
}

ref q_tokens_fn(tal_t* x) {
    std::string_view text;
    return q_text_of(x, &text) ? q_parse_tokens(text) : q_err(Q_ERR_TYPE);
}

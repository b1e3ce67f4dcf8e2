// One pass over the text with a table of character classes. Literals become values here and are
// moved into the tree later; names and verbs are only symbols.
#include "qlang/text/tokens.h"

#include <algorithm>
#include <array>
#include <string>

#include "qlang/text/literals.h"
#include "qlang/text/parse.h"
#include "runtime/ascii.h"
#include "runtime/characters.h"
#include "runtime/interrupt.h"

namespace {

// Text becomes an array of tokens, closed by an end token, which the parser then walks. For each
// token scanner::next chooses a reader by the first character, and the reader appends through add,
// which moves `pos` and notes in `after_noun` whether an operand now stands on the left. That flag
// decides whether a minus begins a number and whether a name is infix, so tokens must be added in
// text order. A reader that fails returns false and may leave its reason in q_tokens, from which
// problem makes the error and q_parse_open_feed learns what a line left open.
constexpr size_t max_name = 255;

enum : uint8_t { DIGIT = 1, LETTER = 2, VERB = 4, ITER = 8, BLANK = 16, NAME = DIGIT | LETTER };

constexpr std::array<uint8_t, 256> classes = [] {
    std::array<uint8_t, 256> table{};
    for (int c = '0'; c <= '9'; ++c) table[c] = DIGIT;
    for (int c = 'a'; c <= 'z'; ++c) table[c] = table[c - 32] = LETTER;
    table['_'] = LETTER;
    // Classes are added with `|=` because `_` is both a letter and a verb: inside `a_b` it
    // continues the name, while at the start of a token next treats it as a verb.
    for (char c : std::string_view(":+-*%!&|<>=~,^#_$?@.")) table[uint8_t(c)] |= VERB;
    for (char c : std::string_view("'/\\")) table[uint8_t(c)] = ITER;
    for (char c : std::string_view(" \t\n\r")) table[uint8_t(c)] = BLANK;
    return table;
}();

// Keeps the room of the last token array for the next one, unless a text was very long.
thread_local std::vector<q_token> spare;
constexpr size_t worth_keeping = 1 << 14;

struct scanner {
    std::string_view text;
    q_tokens& out;
    size_t pos = 0;
    bool after_noun = false;
    uint64_t heads = 0; // a bit for each open bracket: it heads a lambda, table or query, and is no operand

    bool begins_head() const {
        if (out.all.empty()) return false;
        const q_token& t = out.all.back();
        return t.kind == Q_TOK_LBRACE || t.kind == Q_TOK_LPAREN ||
               (t.kind == Q_TOK_NAME && q_is_query_word(text.substr(t.start, t.len)));
    }

    // Past the end this answers a zero character, so readers can look ahead without testing the
    // length.
    char peek(size_t i) const { return i < text.size() ? text[i] : '\0'; }
    bool is(size_t i, uint8_t cls) const { return i < text.size() && classes[uint8_t(text[i])] & cls; }

    // The token spans from `pos` to `end`, so a reader must leave `pos` at the token's start until
    // it calls this. The reference holds until the next token is added, as the array may move.
    q_token& add(q_token_kind kind, size_t end) {
        q_token& t = out.all.emplace_back();
        t.kind = kind;
        t.start = uint32_t(pos);
        t.len = uint32_t(end - pos);
        pos = end;
        after_noun = kind == Q_TOK_NOUN || kind == Q_TOK_NAME || kind == Q_TOK_RPAREN || kind == Q_TOK_RBRACE ||
                     kind == Q_TOK_RBRACKET;
        return t;
    }
    // The token takes over the reference; q_tokens releases what its noun tokens still hold.
    bool noun(ref value, size_t end) {
        if (!value || value.failed()) return false;
        add(Q_TOK_NOUN, end).value = value.detach();
        return true;
    }
    bool verb(int64_t sym, size_t end) {
        add(Q_TOK_VERB, end).sym = sym;
        return true;
    }

    // A minus or a point right before a digit begins a number where no operand stands directly before it.
    bool may_begin_number() const { return !after_noun || !pos || is(pos - 1, BLANK); }

    bool number() {
        size_t end = pos;
        std::optional<ref> value = q_tok_literal(text, &end);
        // A literal that was recognised but is wrong keeps its own error for problem; text that is
        // no literal at all leads to the general parse error.
        if (value && value->failed()) return out.refused = std::move(*value), false;
        if (value && !is_ascii(peek(end)) && segment_end(end) > end) return false; // as behind `1x`
        return value && noun(std::move(*value), end);
    }

    // The end of name characters, which may be of any script.
    size_t segment_end(size_t i) const {
        const size_t from = i;
        while (is(i, NAME)) ++i;
        // Only a character outside ASCII needs the slower lookup; `i > from` tells it whether the
        // name has already begun.
        return is_ascii(peek(i)) ? i : tal_name_end(text, i, i > from);
    }

    // Name characters and dotted segments; a last point without a segment belongs to the name.
    size_t name_end(size_t i) const {
        const size_t from = i;
        while (is(i, NAME)) ++i;
        return peek(i) == '.' || !is_ascii(peek(i)) ? long_name_end(from) : i;
    }
    // Starts again from the beginning of the name, for dotted names and for other scripts. For
    // `a.b.` the segments are a, b and an empty one, which ends the loop with the last point
    // included.
    [[gnu::noinline]] size_t long_name_end(size_t i) const {
        i = segment_end(i);
        while (peek(i) == '.') {
            const size_t segment = i + 1;
            if ((i = segment_end(segment)) == segment) break;
        }
        return i;
    }

    bool name() {
        const size_t end = name_end(pos);
        if (end - pos > max_name) return false;
        const int64_t sym = tal_sym_intern(text.substr(pos, end - pos));
        // A name that cannot be interned is reported as lack of memory and not as a parse error.
        if (sym < 0) return out.full = true, false;
        // An infix word counts as a verb only with an operand on its left: it is one in `x in y`,
        // but a plain name at the start of an expression.
        bool infix = after_noun && q_registry_is_infix(sym);
        if (infix) {
            size_t next = end;
            while (peek(next) == ' ' || peek(next) == '\t') ++next;
            // With a single colon behind it, blanks allowed, the word is a name that is being
            // assigned. A double colon leaves it a verb.
            infix = peek(next) != ':' || peek(next + 1) == ':'; // not where a column or variable is named so
        }
        add(infix ? Q_TOK_VERB : Q_TOK_NAME, end).sym = sym;
        return true;
    }

    bool string() {
        size_t end = pos + 1;
        while (end < text.size() && text[end] != '"' && text[end] != '\\') ++end;
        // Without a backslash the bytes are taken straight from the text; only strings with
        // escapes are copied and rebuilt.
        if (peek(end) == '"') return text_value(text.substr(pos + 1, end - pos - 1), end + 1);
        std::string bytes(text.substr(pos + 1, end - pos - 1));
        while (end < text.size() && text[end] != '"') {
            char c = text[end++];
            if (c == '\\' && end < text.size()) {
                const char escaped = text[end];
                const size_t known = std::string_view("nrt\"\\").find(escaped);
                if (known != text.npos) {
                    // Both strings list the escapes in the same order, so they must be changed
                    // together: `t` is at index 2 in one and the tab at index 2 in the other.
                    c = "\n\r\t\"\\"[known];
                    ++end;
                } else if (escaped >= '0' && escaped <= '7') {
                    int code = 0;
                    // Up to three octal digits make one byte: `\101` is 64 + 1 = 65, the letter A.
                    // Behind any other character the backslash stays in the string as it is.
                    for (int i = 0; i < 3 && peek(end) >= '0' && peek(end) <= '7'; ++i)
                        code = code * 8 + (text[end++] - '0');
                    c = char(code);
                }
            }
            bytes += c;
        }
        if (end < text.size()) return text_value(bytes, end + 1);
        // Tells q_parse_open_feed that the next line continues this string.
        out.open_string = true;
        return false;
    }
    bool text_value(std::string_view bytes, size_t end) {
        // A single character becomes an atom; any other length, zero included, a vector.
        return noun(bytes.size() == 1 ? tal_char(bytes[0]) : tal_charv(bytes), end);
    }

    // ``sql select ... `` and ``raw ...``: everything up to as many backticks.
    bool fence(size_t ticks, bool* found) {
        const std::string_view rest = text.substr(pos + ticks);
        const size_t word = rest.starts_with("SELECT") ? 6 : rest.starts_with("sql") || rest.starts_with("raw") ? 3 : 0;
        // The word must be followed by a blank, else these are ordinary empty symbols. The answer
        // is then true with `*found` false, and nothing has been consumed.
        const char behind = peek(pos + ticks + word);
        *found = word && (behind == ' ' || behind == '\t' || behind == '\n');
        if (!*found) return true;
        // `SELECT` is part of the statement and stays in the text; `sql` and `raw` are dropped
        // together with the one blank behind them.
        const size_t from = pos + ticks + (word == 6 ? 0 : word + 1);
        for (size_t at = from; (at = text.find('`', at)) != text.npos;) {
            size_t end = at;
            while (peek(end) == '`') ++end;
            // A run of another length is content: between double backticks, single and triple ones
            // may occur.
            if (end - at == ticks) {
                const bool sql = !rest.starts_with("raw");
                if (!noun(tal_charv(text.substr(from, at - from)), end)) return false;
                out.all.back().sql = sql;
                return true;
            }
            at = end;
        }
        // The number of backticks is kept, because only a run of the same length can close the
        // fence on a later line.
        out.open_fence = int(ticks);
        return false;
    }

    size_t symbol_end(size_t i) const {
        // Behind a leading colon, as in `:dir/file.txt`, points, slashes and colons are taken
        // freely, whether or not a name follows.
        if (peek(i) == ':') {
            for (;;) {
                while (peek(i) == '.' || peek(i) == '/' || peek(i) == ':') ++i;
                const size_t end = segment_end(i);
                if (end == i) return i;
                i = end;
            }
        }
        // An underscore directly behind the backtick ends an empty symbol and is then read as a
        // verb.
        if (peek(i) == '_') return i;
        for (;;) {
            i = name_end(i);
            size_t next = i;
            while (peek(next) == '/' || peek(next) == ':') ++next;
            // A slash or colon joins two parts only when another part follows: `a/b` is one
            // symbol, while a slash at the end is left for the next token.
            if (next == i || !(segment_end(next) > next || peek(next) == '.')) return i;
            i = next;
        }
    }

    // A symbol in the form of a tree: one quoted, a list as a quoted value.
    bool symbols() {
        size_t ticks = 1;
        while (peek(pos + ticks) == '`') ++ticks;
        if (ticks > 1) {
            bool found;
            if (!fence(ticks, &found)) return false;
            if (found) return true;
        }
        ref vec = tal_column_new(TAL_SYM, 0);
        size_t end = pos;
        // Symbols without a blank between them form one vector, and two backticks in a row put an
        // empty symbol in it.
        while (peek(end) == '`') {
            const size_t from = end + 1;
            end = symbol_end(from);
            const int64_t sym = tal_sym_intern(text.substr(from, end - from));
            if (sym < 0) return out.full = true, false;
            vec = tal_vec_append(std::move(vec), &sym);
            if (vec.failed()) return false;
        }
        // In a tree a one-item vector is a quoted symbol; a longer vector is quoted by the
        // one-item list around it.
        return noun(vec->len == 1 ? std::move(vec) : tal_list_of(vec), end);
    }

    bool glyph(char c) {
        const char next = peek(pos + 1);
        if ((c == '<' && (next == '=' || next == '>')) || (c == '>' && next == '=')) {
            return verb(tal_sym_intern(text.substr(pos, 2)), pos + 2);
        }
        if (next != ':') return verb(q_glyph_sym(c), pos + 1);
        if (c == ':') return verb(q_sym_double_colon, pos + 2);
        // A second colon is swallowed without changing the symbol, so `,::` and `,:` give the same
        // verb.
        return verb(q_marker_sym(c), pos + (peek(pos + 2) == ':' ? 3 : 2));
    }

    bool iterator(char c) {
        const bool colon = peek(pos + 1) == ':';
        // The forms with a colon lie three behind the plain ones, so the six iterator values must
        // keep that order.
        add(Q_TOK_ITER, pos + 1 + colon).sym = (c == '\'' ? Q_EACH : c == '/' ? Q_OVER : Q_SCAN) + 3 * colon;
        return true;
    }

    bool next() {
        const char c = text[pos], following = peek(pos + 1);
        const bool number_follows = is(pos + 1, DIGIT) || (following == '.' && is(pos + 2, DIGIT));
        switch (c) {
        case '-':
            // `a-1` is a subtraction, while `a -1` has a number in it. Before a byte literal the
            // minus stays a verb even where a number could begin.
            return number_follows && !q_tok_byte_lit_starts(text, pos + 1) && may_begin_number() ? number() : glyph(c);
        case '.':
            if (is(pos + 1, DIGIT)) return may_begin_number() ? number() : glyph(c);
            return is(pos + 1, LETTER) || segment_end(pos + 1) > pos + 1 ? name() : glyph(c);
        case '0':
        case '1':
        case '2':
            // These digits with a colon directly behind them are verbs; with a second colon the
            // symbol has three characters.
            if (following != ':') return number();
            return verb(tal_sym_intern(text.substr(pos, peek(pos + 2) == ':' ? 3 : 2)),
                        pos + (peek(pos + 2) == ':' ? 3 : 2));
        // Handled before the class table, where the letter class would make a name of it.
        case '_': return following == ':' ? verb(q_marker_sym(c), pos + 2) : verb(q_glyph_sym(c), pos + 1);
        case '"': return string();
        case '`': return symbols();
        case '(': add(Q_TOK_LPAREN, pos + 1); return true;
        case ')': add(Q_TOK_RPAREN, pos + 1); return true;
        case '{': add(Q_TOK_LBRACE, pos + 1); return true;
        case '}': add(Q_TOK_RBRACE, pos + 1); return true;
        case '[': {
            // begins_head looks at the token before the bracket, so it must run before the bracket
            // is added.
            heads = heads << 1 | begins_head();
            add(Q_TOK_LBRACKET, pos + 1);
            return true;
        }
        case ']':
            add(Q_TOK_RBRACKET, pos + 1);
            // This corrects what add has just set: in `{[x]-1}` the bracket closes the parameters
            // and -1 is a number, while in `f[x]-1` it closes an operand and the minus is a verb.
            after_noun = !(heads & 1);
            heads >>= 1;
            return true;
        case ';': add(Q_TOK_SEMI, pos + 1); return true;
        }
        if (!is_ascii(c)) {
            if (segment_end(pos) > pos) return name();
            out.foreign = text.substr(pos);
            return false;
        }
        const uint8_t cls = classes[uint8_t(c)];
        if (cls & DIGIT) return number();
        if (cls & LETTER) return name();
        if (cls & VERB) return glyph(c);
        // A character of no class fails here without a reason of its own and becomes a general
        // parse error.
        return cls & ITER && iterator(c);
    }

    bool run() {
        for (;;) {
            const size_t from = pos;
            while (is(pos, BLANK)) ++pos;
            if (pos >= text.size()) break;
            // A slash begins a comment at the start of the text or behind a blank; directly behind
            // anything else it is an iterator. The line's end is left in place and skipped as a
            // blank, so a slash that begins the next line starts a comment too.
            if (text[pos] == '/' && (!from || pos > from)) {
                pos = std::min(text.find('\n', pos), text.size());
                continue;
            }
            // `pos` moves only when a token is added, so after a failed reader it still marks
            // where the unreadable token begins.
            if (!next() || tal_interrupted()) return out.stopped = pos, false;
        }
        add(Q_TOK_END, pos);
        return true;
    }
};

ref piece(std::string_view text) { return tal_charv(text); }

// What stands between two tokens, cut where its lines end.
ref add_gap(ref list, std::string_view gap) {
    while (!gap.empty() && !list.failed()) {
        size_t text = 0;
        while (text < gap.size() && classes[uint8_t(gap[text])] & BLANK) ++text;
        // The line end is searched behind the leading blanks, so a piece may begin with line ends
        // but has none after its first other character: " /note\n  " is cut into " /note" and "\n
        // ". Every round takes at least one character.
        const size_t end = std::min(gap.find('\n', text), gap.size());
        list = tal_list_push(std::move(list), piece(gap.substr(0, end)));
        gap.remove_prefix(end);
    }
    return list;
}

} // namespace

// The spare array is moved out, so a second q_tokens that lives at the same time finds none and
// grows its own.
q_tokens::q_tokens() : all(std::move(spare)) { all.clear(); }

q_tokens::~q_tokens() {
    for (q_token& t : all) {
        if (t.kind == Q_TOK_NOUN) tal_release(t.value);
    }
    // The larger array wins when several are given back. It may still hold old tokens, whose
    // values have been released above; the constructor clears them before use.
    if (all.capacity() > spare.capacity() && all.capacity() <= worth_keeping) spare = std::move(all);
}

// Tokens store their start and length in 32 bits, so longer texts are refused.
bool q_tokens::scan(std::string_view text) { return text.size() < UINT32_MAX && scanner{text, *this}.run(); }

ref q_tokens::problem() const {
    // The order matters: a cause that was recorded comes before the general error, and the last
    // part needs a foreign character to describe.
    if (full) return q_err(Q_ERR_WSFULL);
    if (refused) return refused.share();
    if (foreign.empty()) return q_err(Q_ERR_PARSE);
    const tal_utf8_char c = tal_utf8_first(foreign);
    if (!c.valid) return tal_error("parse", "invalid UTF-8, a byte 0x%02x", uint8_t(foreign[0]));
    const tal_char_kind kind = tal_char_of(c.code).kind;
    return tal_error("parse", "U+%04X%s", c.code,
                     kind == tal_char_kind::blank   ? " looks like a blank, and is none here"
                     : kind == tal_char_kind::quote ? " looks like a quote, and is none here"
                                                    : " begins no name");
}

void q_parse_open_feed(q_open_state* state, std::string_view line) {
    // Once stopped, the state never changes again: a text that begins as a command or in another
    // language is not watched for open strings.
    if (state->stopped) return;
    if (!state->started) {
        state->started = true;
        const char language = intake_lang(&line);
        if ((language && language != 'q' && !line.empty()) || trim_start(line).starts_with('\\')) {
            state->stopped = true;
            return;
        }
    }
    if (!q_registry_ready()) return;
    std::string text;
    // Each line is scanned alone, so the opening that an earlier line left is put in front of it.
    // `raw` serves for every fence, as only the closing run matters here.
    if (state->open_fence) text = std::string(size_t(state->open_fence), '`') + "raw ";
    else if (state->open_string) text = "\"";
    text += line;
    q_tokens tokens;
    tokens.scan(text);
    // The result of the scan is ignored: a line that fails for another reason simply leaves
    // nothing open.
    state->open_string = tokens.open_string;
    state->open_fence = tokens.open_fence;
}

bool q_bracket_is_open(std::string_view statement) {
    // Texts without an opening bracket are answered without a scan.
    if (std::all_of(statement.begin(), statement.end(), [](char c) { return c != '{' && c != '(' && c != '['; }))
        return false;
    if (!q_registry_ready()) return false;
    q_tokens tokens;
    // What cannot be read counts as not open, so no further lines are awaited for it.
    if (!tokens.scan(statement)) return false;
    // All kinds share one count and are not matched with each other: `f[(1;2` leaves 2 open.
    // Brackets in strings and comments do not count, since only tokens are looked at.
    int64_t open = 0;
    for (const q_token& t : tokens.all) {
        open += t.kind == Q_TOK_LPAREN || t.kind == Q_TOK_LBRACE || t.kind == Q_TOK_LBRACKET;
        open -= t.kind == Q_TOK_RPAREN || t.kind == Q_TOK_RBRACE || t.kind == Q_TOK_RBRACKET;
    }
    return open > 0;
}

ref q_parse_tokens(std::string_view text) {
    if (text.size() >= INT32_MAX) return q_err(Q_ERR_DOMAIN);
    if (!q_registry_ready()) return q_err(Q_ERR_INIT);
    q_tokens tokens;
    if (!tokens.scan(text)) return tokens.problem();
    // Room for two items a token, itself and a gap before it; gaps of several lines may need more.
    ref list = tal_list_new(int64_t(tokens.all.size()) * 2);
    size_t from = 0;
    for (const q_token& t : tokens.all) {
        // Gaps and tokens together cover the text without loss, so the pieces joined give it back.
        // The end token adds no piece, but its gap brings the blanks or comment at the end.
        list = add_gap(std::move(list), text.substr(from, t.start - from));
        if (t.kind != Q_TOK_END) list = tal_list_push(std::move(list), piece(text.substr(t.start, t.len)));
        from = t.start + t.len;
        if (list.failed()) break;
    }
    return list;
}

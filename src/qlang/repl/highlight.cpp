// The line is cut anew at every key, by simple rules that know a line which is not finished yet, as the parser does
// not. What a name is, the variables tell that are there now.
#include "qlang/repl/highlight.h"

#include <array>
#include <unistd.h>

#include "qlang/run/evaluation.h"
#include "qlang/show/console.h"
#include "qlang/text/literals.h"
#include "qlang/values/globals.h"
#include "runtime/ascii.h"
#include "runtime/characters.h"
#include "vec/vec.h"

namespace {

// These values index the table below and the painter's colours, so both orders must agree. PLAIN
// stays last: it has no entry, and put tests for it before it looks up a colour.
enum role : int { KEYWORD, STRING, ESCAPED, COMMENT, SYMBOL, NUMBER, TEMPORAL, VERB, SYSTEM, COMMAND, MATCH, PLAIN };
constexpr struct {
    std::string_view name, colour;
} roles[] = {
    {"kw", "38;5;33"},   {"str", "38;5;114"}, {"esc", "38;5;168"}, {"cmt", "38;5;244"},
    {"sym", "38;5;37"},  {"num", "38;5;166"}, {"tmp", "38;5;136"}, {"op", "38;5;141"},
    {"sys", "38;5;127"}, {"cmd", "38;5;160"}, {"match", "1;31"},
};

// What the user chose for a role: a colour's number, or the parameters of a colour sequence.
std::string chosen_colour(tal_t* choices, std::string_view name) {
    const ref key = tal_sym(tal_sym_intern(name)), value = q_apply1(choices, key);
    std::string_view text;
    int64_t number;
    // An empty result tells colours() to take the built-in one.
    if (!value || value.failed()) return {};
    if (q_type_is_int_atom(value) && q_type_strict_i64(value, &number) && number >= 0 && number <= 255)
        return "38;5;" + std::to_string(number);
    // The text is put between `\033[` and `m` as it stands, so only digits and semicolons may
    // pass, as in `1;31`; another letter would end the sequence early.
    if (q_text_of(value, &text) && text.size() <= 44 && text.find_first_not_of("0123456789;") == text.npos)
        return std::string(text);
    return {};
}

std::array<std::string, std::size(roles)> colours() {
    // The choices are read again for each painter, so a change of `.vl.hl` shows at the next
    // painting. The shared reference keeps the dictionary while it is applied to each role.
    tal_t* bound = q_env_peek(tal_sym_intern(".vl.hl"));
    const ref choices = q_type_is_plain_dict(bound) ? share(bound) : ref();
    std::array<std::string, std::size(roles)> out;
    for (size_t i = 0; i < out.size(); ++i) {
        if (choices) out[i] = chosen_colour(choices, roles[i].name);
        if (out[i].empty()) out[i] = roles[i].colour;
    }
    return out;
}

bool is_blank(char c) { return c == ' ' || c == '\t' || c == '\n'; }

// The name must not be empty, as its first character is read. Names under `.z.` are SYSTEM whether
// or not they have a value, while those of the other namespaces must be bound, so a mistyped one
// stays plain.
role role_of_name(std::string_view name) {
    const auto is_word = [](std::string_view word) {
        const int64_t id = tal_sym_find(word);
        return id >= 0 && (q_registry_is_reserved(id) || word == "from" || word == "by");
    };
    if (name.starts_with(".q.")) return is_word(name.substr(3)) ? KEYWORD : PLAIN;
    if (name[0] != '.') return is_word(name) ? KEYWORD : PLAIN;
    if (name.starts_with(".z.")) return SYSTEM;
    for (std::string_view space : {".Q.", ".h.", ".j.", ".vl.", ".help."})
        if (const int64_t id = name.starts_with(space) ? tal_sym_find(name) : -1; id >= 0 && q_env_peek(id))
            return SYSTEM;
    return PLAIN;
}

// Goes over the line once. `at` moves only in put, which copies all it passes, so without the
// colour sequences the output is the line itself. The line is borrowed, and run moves the result
// out, so a painter is good for one run.
class painter {
public:
    painter(std::string_view text, int64_t mark, int64_t other) : line(text), marks{mark, other} {}

    std::string run() {
        while (at < line.size()) {
            const char c = line[at];
            const bool first = at == 0 || line[at - 1] == '\n';
            // Blanks leave after_noun alone; a minus behind one is judged by the blank itself.
            if (c == ' ' || c == '\t') {
                put(1, PLAIN);
            } else if (first && c == '\\') {
                put(line_end() - at, COMMAND);
            } else if (c == '/' && (first || is_blank(line[at - 1]))) {
                put(line_end() - at, COMMENT);
            } else {
                after_noun = token(c);
            }
        }
        return std::move(out);
    }

private:
    std::string_view line;
    int64_t marks[2];
    size_t at = 0;
    bool after_noun = false; // there a minus is a verb
    std::string out;
    const std::array<std::string, std::size(roles)> colour = colours();

    size_t line_end() const { return std::min(line.find('\n', at), line.size()); }

    void put(size_t n, role r) {
        const std::string_view text = line.substr(at, n);
        if (r != PLAIN) out += "\033[" + colour[r] + "m";
        out += text;
        if (r != PLAIN) out += "\033[0m";
        // Moves by what substr gave, which may be less than n, so `at` cannot pass the end of the
        // line.
        at += text.size();
    }

    bool token(char c) { // whether it is a noun
        if (c == '"') return string();
        if (c == '`') {
            // After a backtick and colon the symbol is a path, so slashes and further colons
            // belong to it, as in `:dir/file.q` behind the backtick. Without that colon the symbol
            // ends at the first of them.
            const bool file = at + 1 < line.size() && line[at + 1] == ':';
            size_t end = tal_dotted_end(line, at + 1);
            while (file && end < line.size() && (line[end] == '/' || line[end] == ':'))
                end = tal_dotted_end(line, end + 1);
            put(end - at, SYMBOL);
            return true;
        }
        const char next = at + 1 < line.size() ? line[at + 1] : 0;
        const auto begins_name = [&](size_t i) {
            return is_letter(line[i]) || (!is_ascii(line[i]) && tal_name_end(line, i) > i);
        };
        if (begins_name(at) || (c == '.' && next && begins_name(at + 1))) {
            const size_t n = tal_dotted_end(line, at) - at;
            const role r = role_of_name(line.substr(at, n));
            put(n, r);
            return r != KEYWORD;
        }
        // In `x-1` the minus follows a noun and is a verb; in `x -1` and `(-1` it belongs to the
        // number.
        const bool may_be_negative = at == 0 || is_blank(line[at - 1]) || !after_noun;
        if (is_digit(c) || (c == '.' && is_digit(next)) || (c == '-' && is_digit(next) && may_be_negative))
            return number();
        // A mark that is no position in the line matches nothing. Marks count only for single
        // characters here and inside strings, not within names or numbers.
        if (int64_t(at) == marks[0] || int64_t(at) == marks[1]) put(1, MATCH);
        else put(1, std::string_view(":+-*%!&|<>=~,^#_$?@.'/\\").find(c) != std::string_view::npos ? VERB : PLAIN);
        // A closing bracket ends a noun, so the minus in `(x)-1` is a verb.
        return c == ')' || c == ']' || c == '}';
    }

    bool string() {
        // A backslash takes the next character along, so an escaped quote does not close the
        // string. That step can pass the end of an unfinished string, hence the cut below.
        size_t end = at + 1;
        while (end < line.size() && line[end] != '"') end += line[end] == '\\' ? 2 : 1;
        end = std::min(end + 1, line.size());
        while (at < end) {
            size_t stop = at;
            // Stops at a mark or an escape, and what lies before is painted as one piece. A
            // backslash that begins no known escape is passed together with its neighbour, so the
            // second of the two is not taken for a new start.
            while (stop < end && int64_t(stop) != marks[0] && int64_t(stop) != marks[1] && !escape_at(stop, end))
                stop += line[stop] == '\\' ? std::min<size_t>(2, end - stop) : 1;
            if (stop > at) put(stop - at, STRING);
            if (at == end) break;
            const size_t escaped = escape_at(at, end);
            // An escape wins over a mark at the same place, as it has to be painted whole.
            put(escaped ? escaped : 1, escaped ? ESCAPED : MATCH);
        }
        return true;
    }
    size_t escape_at(size_t from, size_t end) const { // its length, 0 for none
        if (line[from] != '\\' || from + 1 >= end) return 0;
        if (std::string_view("\"\\nrt").find(line[from + 1]) != std::string_view::npos) return 2;
        // Up to three octal digits count: `\101` gives 4 with its backslash, `\7` gives 2.
        size_t digits = from + 1;
        while (digits < std::min(end, from + 4) && line[digits] >= '0' && line[digits] <= '7') ++digits;
        return digits > from + 1 ? digits - from : 0;
    }

    bool number() {
        const bool negative = line[at] == '-';
        const size_t from = at + negative;
        const size_t word_end = tal_dotted_end(line, from);
        if (q_tok_byte_lit_starts(line, from)) {
            // A byte literal has no sign, so the minus is painted apart as a verb; put then leaves
            // `at` at from.
            if (negative) put(1, VERB);
            put(word_end - from, NUMBER);
            return true;
        }
        size_t end = from;
        q_tok_num element;
        char letter = 0;
        // What cannot be read as a number is still painted as one up to the end of the word. At
        // least one character behind the minus is taken, so the painter gets on.
        if (q_tok_magnitude(line, &end, &element) <= 0) {
            put(std::max(word_end, from + 1) - at, NUMBER);
            return true;
        }
        const char behind = end < line.size() ? line[end] : 0;
        // `0:`, `1:` and `2:` are painted with their colon, which is the one that handle adds to
        // the length. In `-8!x` the piece is `-8`, and the `!` follows as a verb. Neither is a
        // noun, so a minus right behind starts a number.
        const bool handle = !negative && end == from + 1 && line[from] <= '2' && behind == ':';
        if (handle || (negative && behind == '!')) {
            put(end + handle - at, SYSTEM);
            return false;
        }
        // The letter may move end, so it has to be read before the length is taken.
        const bool lettered = q_tok_type_letter(line, &end, &letter, element);
        // Without a letter the form decides, and there TAL_MONTH is left out and painted as a
        // number. The comparison needs the forms of nulls and infinities to lie below those of
        // dates and times.
        const bool temporal = lettered ? std::string_view("pmdznuvt").find(letter) != std::string_view::npos
                                       : element.form > Q_NUM_NEG_INFINITY && element.form != TAL_MONTH;
        const bool special = element.form >= Q_NUM_NULL && element.form <= Q_NUM_NEG_INFINITY;
        put(end - at, temporal || special ? TEMPORAL : NUMBER);
        return true;
    }
};

} // namespace

std::string q_highlight(std::string_view line, int64_t mark, int64_t other_mark) {
    // Without colours the marks are not shown either.
    if (!q_console_color(isatty(STDOUT_FILENO))) return std::string(line);
    return painter(line, mark, other_mark).run();
}

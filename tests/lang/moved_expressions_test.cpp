// Random expressions over random columns, each asked twice: written into a query, and moved into functions of one's own,
// with `let`, closures, and parameters that are called like columns. Both say the same.
//
// SEED and EXPRESSIONS in the environment choose other ones, and how many.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <random>
#include <set>

#include "interpreter/engine.h"
#include "lang/evaluate.h"
#include "lang/format.h"

namespace {

// What counts as a column when parts are moved into functions. The table t below has no "i", but
// it is passed as an argument like the others.
const std::vector<std::string> columns = {"a", "b", "f", "s", "w", "d", "n", "i"};

// A tree of source text: a leaf has text and no parts, a list has parts and no text, and its first
// part is mostly the word that is called. The constructors convert implicitly, so that call() can
// take literals, strings and forms side by side.
struct form {
    std::string text; // of a name or a constant
    std::vector<form> parts;

    form(const char* text) : text(text) {}
    form(std::string text) : text(std::move(text)) {}
    form(std::vector<form> parts) : parts(std::move(parts)) {}

    bool is_column() const { return parts.empty() && std::ranges::count(columns, text); }
};

// Writes a tree as source: the parts +, a and (neg b) become "(+ a (neg b))". Text that is still
// empty marks the first part, which gets the bracket in place of a space.
std::string text_of(const form& x) {
    if (x.parts.empty()) return x.text;
    std::string text;
    for (const form& part : x.parts) text += (text.empty() ? "(" : " ") + text_of(part);
    return text + ")";
}

void add_columns(const form& x, std::set<std::string>* out) {
    if (x.is_column()) out->insert(x.text);
    for (const form& part : x.parts) add_columns(part, out);
}
// The set drops repeated names and sorts them, so (* b (+ a b)) gives a and b. Parameters and
// arguments are both made from this one list, which keeps them in step.
std::vector<std::string> columns_of(const form& x) {
    std::set<std::string> found;
    add_columns(x, &found);
    return {found.begin(), found.end()};
}

// Makes random expressions by kind of result, and rewrites them with moved(). Both draw from one
// generator, so what is drawn for one expression also decides the later ones. The depth that the
// methods hand down is what ends their recursion.
class expression_maker {
public:
    explicit expression_maker(unsigned seed) : random(seed) {}

    bool maybe(int one_in = 2) { return random() % unsigned(one_in) == 0; }
    std::string one_of(std::vector<std::string> choices) { return choices[random() % choices.size()]; }

    // From depth 4 on there are only leaves; before that, one in four is a leaf. "lim" is a global
    // name and not a column, so it is not turned into a parameter.
    form number(int depth = 0) {
        if (depth > 3 || maybe(4)) return one_of({"a", "b", "f", "n", "3", "2.5", "0", "-1", "0N", "lim"});
        const int deeper = depth + 1;
        switch (random() % 20) {
        case 0: return call("if", condition(deeper), number(deeper), number(deeper));
        case 1: return call(one_of({"neg", "abs", "floor", "ceil", "round"}), number(deeper));
        case 2:
        case 3: return total(deeper);
        case 4: return call("as", "'F64", number(deeper));
        case 5: return call("strlen", text(deeper));
        case 6: return call(one_of({"yyyy", "mm", "dd"}), "d");
        case 7: return "i";
        // The function is one leaf as far as the tree knows, so moved() and renamed() leave its q
        // alone.
        case 8: return call("map", "(fn [q] (+ q 1))", number(deeper));
        case 9: return call("fold", "+", one_of({"a", "b"}));
        case 10: return call(one_of({"xbar", "pow"}), number(deeper), "2");
        // abs and the remainder by 3 keep a number within 0 to 2, the positions of the three
        // items: 8 gives 2, and so 7.
        case 11: return call("at", "[5 6 7]", call("%", call("abs", one_of({"a", "b", "i"})), "3"));
        case 12: {
            // Made once and used twice, so that both operands have the same text, which moved()
            // looks for to bind them to one name.
            const form twice = number(deeper);
            return call(one_of({"+", "-", "*"}), twice, twice);
        }
        case 13:
            // Clauses are lists that begin with a condition and not with a word, which is why
            // moved() treats "cond" apart.
            return call("cond", call(condition(deeper), number(deeper)), call(condition(deeper), number(deeper)),
                        call("else", number(deeper)));
        default: return call(one_of({"+", "-", "*", "div", "%", "/"}), number(deeper), number(deeper));
        }
    }
    form total(int depth = 0) {
        switch (random() % 8) {
        case 0: return call("count", call("distinct", one_of({"s", "a", "b", "n"})));
        case 1: return call(one_of({"first", "last"}), call(one_of({"reverse", "asc", "desc"}), one_of({"a", "b"})));
        case 2: return call("sum", condition(depth + 1));
        default:
            return call(one_of({"sum", "min", "max", "avg", "count", "first", "last", "med", "dev", "var", "prod"}),
                        number(depth + 1));
        }
    }
    form condition(int depth = 0) {
        const int deeper = depth + 1;
        // When deep, only the first five cases are left. Of these just the first calls another
        // maker, and symbol() answers with "s" at such a depth.
        switch (random() % (depth > 3 ? 5 : 10)) {
        case 0: return call(one_of({"==", "!="}), symbol(deeper), one_of({"'x", "'y", "'nobody", "s"}));
        case 1: return call(one_of({"in", "not-in"}), one_of({"a", "n", "b"}), "[1 3 0N 7]");
        case 2: return call("within", one_of({"a", "b"}), "[2 8]");
        case 3: return call("like", one_of({"s", "w"}), one_of({"\"x*\"", "\"?\"", "\"[ab]*\""}));
        case 4: return call(one_of({"<", ">", "<=", ">="}), one_of({"a", "b", "f", "n"}), "3");
        case 5: return call("not", condition(deeper));
        case 6: return call("nil?", number(deeper));
        case 7: return call(one_of({"<", ">", "<=", ">=", "==", "!="}), number(deeper), number(deeper));
        default: return call(one_of({"and", "or"}), condition(deeper), condition(deeper));
        }
    }
    form symbol(int depth) {
        return depth > 2 || maybe() ? form("s") : call("if", condition(depth + 1), "s", one_of({"'x", "s"}));
    }
    form text(int depth) {
        if (depth > 3 || maybe()) return "w";
        const int deeper = depth + 1;
        switch (random() % 8) {
        case 0: return call("concat", text(deeper), "\"!\"");
        case 1: return call("substr", text(deeper), "0", "1");
        case 2: return call("replace", text(deeper), "\"b\"", "\"cc\"");
        case 3: return call("if", condition(deeper), text(deeper), text(deeper));
        case 4: return call("as", "'STR", one_of({"a", "b", "n"}));
        default: return call(one_of({"upper", "lower", "trim"}), text(deeper));
        }
    }
    // About one in six is text, one in six a condition, one in nine a symbol, and the other five
    // in nine are numbers.
    form any() { return maybe(6) ? text(0) : maybe(5) ? condition() : maybe(6) ? symbol(0) : number(); }

    // The same, with some of its parts moved into functions. Those that get names are defined first.
    form moved(const form& x, std::string* definitions, int depth = 0) {
        // Each whole expression counts its functions from moved1 again, and so redefines those of
        // the one before.
        if (!depth) defined = 0;
        if (x.parts.empty()) return x;
        // A clause of "cond" has to stay where it is, so the parts within it are moved and the
        // clause itself is not.
        const bool clauses = x.parts[0].text == "cond";
        form whole = x;
        for (size_t i = 1; i < x.parts.size(); ++i) {
            if (clauses) {
                for (form& part : whole.parts[i].parts) part = moved(part, definitions, depth + 1);
            } else {
                whole.parts[i] = moved(x.parts[i], definitions, depth + 1);
            }
        }
        // These words take a column as a whole, so they can't be wrapped in a function that is
        // called for one row at a time.
        const bool for_columns =
            std::ranges::count(std::vector<std::string>{"distinct", "reverse", "asc", "desc"}, x.parts[0].text);
        if (!for_columns && maybe(20)) whole = call("same", std::move(whole)); // called row by row
        // Inner parts are wrapped one time in three; the outermost form goes on to the choices
        // below.
        if (depth && !maybe(3)) return whole;
        // (* (neg a) (neg a)) becomes (let z (neg a) (* z z)). The texts are compared after the
        // operands were moved, each by its own draws, so equal ones may have become different by
        // now.
        if (!clauses && whole.parts.size() == 3 && text_of(whole.parts[1]) == text_of(whole.parts[2])) {
            form value = whole.parts[1];
            return call("let", "z", std::move(value), call(whole.parts[0], "z", "z"));
        }
        if (!clauses && maybe(3)) { // one argument comes in by name, or from a function that makes this one
            const std::string name = one_of({"u", "v", "m"});
            // A name that already occurs within would be mixed up with the new one, so the form is
            // then left as it is.
            if (uses(whole, name)) return whole;
            // Part 0 is the word called and is not taken. With u for the second operand, (+ a b)
            // becomes (+ a u), and b is the value to bind.
            form value = std::exchange(whole.parts[1 + random() % (whole.parts.size() - 1)], name);
            const std::vector<std::string> given = columns_of(whole);
            if (given.empty() || maybe()) return call("let", name, std::move(value), std::move(whole));
            // Goes on with that example: (((fn [u] (fn [a] (+ a u))) b) a). The outer function
            // keeps b, and the inner one is called with the columns that are still in the body.
            return applied(call(call("fn", "[" + name + "]", call("fn", parameters(given), std::move(whole))), value),
                           given);
        }
        const std::vector<std::string> given = columns_of(whole);
        if (given.empty()) return whole;
        std::vector<std::string> names = given; // called like columns, perhaps like other ones
        // With b and a for a and b, (+ a b) becomes ((fn [b a] (+ b a)) a b): the parameters hide
        // the columns that they are called like, and the sum is still that of a and b.
        std::ranges::shuffle(names, random);
        if (maybe()) {
            for (std::string& name : names) name += "1";
        }
        form body = renamed(whole, given, names), function = call("fn", parameters(names), body);
        if (body.parts[0].text == "let" && maybe()) // two forms in place of one
            function = call("fn", parameters(names), call("let", body.parts[1], body.parts[2]), body.parts[3]);
        // The body does not use k; what matters is that the function called is one that another
        // function has returned.
        if (maybe(3)) function = call(call("fn", "[k]", std::move(function)), "lim"); // a closure
        if (maybe()) {
            // Parts are moved before the form around them, so definitions are appended from the
            // inside out, and a function finds those that it calls already set.
            const std::string name = "moved" + std::to_string(++defined);
            *definitions += "(set " + name + " " + text_of(function) + ")\n";
            function = name;
        }
        return applied(std::move(function), given);
    }

private:
    // Converts every argument to a form and keeps their order; the first becomes the head of the
    // list.
    template <class... Parts>
    static form call(Parts&&... parts) {
        return form(std::vector<form>{form(std::forward<Parts>(parts))...});
    }
    static std::string parameters(const std::vector<std::string>& names) {
        std::string text = "[";
        for (const std::string& name : names) text += (text.size() > 1 ? " " : "") + name;
        return text + "]";
    }
    // Adds the columns in the order of the list from which the parameters were made. Both callers
    // have checked that it is not empty.
    static form applied(form function, const std::vector<std::string>& given) {
        form made = call(std::move(function));
        for (const std::string& column : given) made.parts.emplace_back(column);
        return made;
    }
    // Compares whole leaves, so a parameter list such as "[u]" does not count as u, but a u in the
    // body does.
    static bool uses(const form& x, const std::string& name) {
        return x.text == name || std::ranges::any_of(x.parts, [&](const form& part) { return uses(part, name); });
    }
    // Parameters of functions within stay as they are, and so do the names that these hide.
    static form renamed(const form& x, const std::vector<std::string>& from, const std::vector<std::string>& to) {
        if (x.parts.empty()) {
            // Each leaf is looked up by its old name, so a and b can trade places in one pass
            // without one change undoing the other.
            const auto at = std::ranges::find(from, x.text);
            return at == from.end() ? x : form(to[size_t(at - from.begin())]);
        }
        if (x.parts[0].text == "fn") return x; // it names nothing but its own
        form made = x;
        for (form& part : made.parts) part = renamed(part, from, to);
        return made;
    }

    std::mt19937 random;
    int defined = 0;
};

std::string answer_to(const std::string& text) {
    const ref answer = tal_eval_str(text);
    // Of an error only the code is kept, as its message may name things that differ between the
    // two ways of writing.
    return answer.failed() ? std::string("error ") + tal_err_code(answer) : format_value(answer, fmt_mode::source);
}

// Answers that come row by row may stand in a list, or be of another type of number.
std::string items_of(std::string text) {
    // "(list 1 2)" becomes "[1 2)" here, and the next line closes it. The search can start anew
    // each time, since what was found is gone.
    for (size_t at; (at = text.find("(list ")) != text.npos;) text.replace(at, 6, "[");
    std::ranges::replace(text, ')', ']');
    for (size_t at = 0; (at = text.find("0Nf", at)) != text.npos;) text[at + 2] = 'l';
    return text;
}

// Floats may differ in their last digits, as sums are added up in another order.
bool say_the_same(const std::string& x, const std::string& y) {
    const char *a = x.c_str(), *b = y.c_str();
    while (*a && *b) {
        // Equal characters that are no digits are stepped over, so words such as "inf" are
        // compared letter by letter. Digits, and places where the texts differ, are read as
        // numbers.
        if (*a == *b && !std::isdigit(*a)) {
            ++a, ++b;
            continue;
        }
        char *after_a, *after_b;
        const double p = std::strtod(a, &after_a), q = std::strtod(b, &after_b);
        const bool rounded =
            std::string_view(a, size_t(after_a - a)).find('e') != std::string_view::npos ||
            std::string_view(b, size_t(after_b - b)).find('e') != std::string_view::npos; // to three digits
        if (after_a == a || after_b == b) return false;
        // The tolerance is relative, but not below that for 0.001, so that results near zero may
        // differ by 1e-12. Written with a negation, it also turns down NaN, for which no
        // comparison holds.
        if (!(std::abs(p - q) <= (rounded ? 1e-2 : 1e-9) * std::max(std::abs(p), 1e-3))) return false;
        a = after_a, b = after_b;
    }
    // True only if both texts end together.
    return *a == *b;
}

// To look longer:
//   EXPRESSIONS=1000000 SEED=2 build/release/vorlen_tests --gtest_filter='moved_expressions*'
TEST(moved_expressions, answer_as_if_they_stood_in_the_query) {
    const char *wanted = std::getenv("EXPRESSIONS"), *seed = std::getenv("SEED");
    ASSERT_EQ(tal_runtime_create(), TAL_OK);
    // "same" names itself in a branch that is not taken, so it returns its argument and yet is
    // recursive. The table repeats short lists to fill 12 rows, with nulls in a and n and an empty
    // string in w.
    for (const char* text : {"(set lim 4)", "(set same (fn [x] (if false (same x) x)))",
                             "(set t (table [s a b f w d n] (list (take ['x 'y 'xy 'x 'z 'y] 12) "
                             "(take [5 0N 1 3 3 8 0N 2 7 6 4] 12) (take [4 9 2 2 7 5 1] 12) "
                             "(/ (take [4 9 21 2 7 5 1] 12) 4) (take [\"b\" \"\" \"ab\" \"c\" \"a\"] 12) "
                             "(+ 2024.01.30 (take [0 400 3] 12)) (take [1 2 3 0N] 12))))"})
        ASSERT_FALSE(tal_eval_str(text).failed()) << text;
    expression_maker make(seed ? unsigned(std::atoi(seed)) : 1);
    int64_t answered = 0, different = 0;
    const int64_t count = wanted ? std::atoll(wanted) : 4000;
    // Ten differences are enough to look into, so the loop stops there.
    for (int64_t i = 0; i < count && different < 10; ++i) {
        // Among these are a table of one row, one of none, and a condition that no row meets, as a
        // holds no 99.
        const std::string start = make.one_of(
            {"select {from: t r: ", "select {from: t q: a r: ", "select {from: t take: 5 desc: b q: a r: ",
             "select {from: (take t 1) r: ", "select {from: (take t 0) q: a r: ",
             "select {from: t where: (== a 99) r: ", "select {from: t by: {g: (div a 2)} r: ",
             "select {from: t where: ", "select {from: t by: s r: ", "select {from: t by: [s n] q: (sum a) r: ",
             "select {from: t where: (> b 3) r: ", "select {from: t by: {g: ", "update {from: t r: ",
             "update {from: t where: (> b 3) a: ", "update {from: t by: s r: "});
        // The end of the start tells what has to follow: a condition after "where: ", a key of
        // groups after "g: ".
        const bool where = start.ends_with("where: "), by = start.ends_with("g: ");
        const form phrase = where ? make.condition() : make.maybe(3) ? make.total() : make.any();
        if (columns_of(phrase).empty()) continue; // that may stand in every row, or be one
        std::string definitions;
        const form moved = make.moved(phrase, &definitions);
        // For a key, the brace of the groups is closed first and a count is added, so that the
        // sizes of the groups are compared too.
        const std::string end = by ? "} c: (count a)})" : "})";
        const std::string written = answer_to("(" + start + text_of(phrase) + end);
        // Has to come before the moved query, which may call these functions by name.
        if (!definitions.empty()) answer_to("(do " + definitions + ")");
        const std::string answer = answer_to("(" + start + text_of(moved) + end);
        const bool same = say_the_same(items_of(answer), items_of(written));
        EXPECT_TRUE(same) << "(" << start << text_of(phrase) << end << "\n"
                          << written << "\n"
                          << definitions << "(" << start << text_of(moved) << end << "\n"
                          << answer << "\n";
        different += !same;
        answered += !written.starts_with("error");
    }
    // Two equal errors count as the same, so more than half of the expressions must have had an
    // answer. This does not apply after a difference, which may have stopped the loop early.
    EXPECT_TRUE(different || answered > count / 2);
    tal_runtime_destroy();
}

} // namespace

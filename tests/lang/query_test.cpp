// Random queries, answered by the engine's short ways and by evaluating every form as it stands.
#include <gtest/gtest.h>

#include <random>

#include "interpreter/engine.h"
#include "lang/evaluate.h"
#include "lang/format.h"
#include "lang/query/query.h"
#include "vec/sym.h"

namespace {

// Writes random queries over the tables of make_table. The generator is not given a seed and so
// starts from its default one, which makes every maker begin with the same numbers.
struct query_maker {
    std::mt19937 random;

    // The length comes from the braced list itself, so a choice can be added without a count to
    // keep.
    template <size_t N>
    std::string one_of(const char* const (&choices)[N]) {
        return choices[random() % N];
    }
    // Deeper than 2 there are only leaves. "lim" and "twice" are globals of make_table, so queries
    // also meet a variable and a function from outside.
    std::string number(int depth = 0) {
        if (depth > 2 || random() % 3 == 0) return one_of({"a", "b", "f", "i", "3", "2.5", "lim"});
        return "(" + one_of({"+", "-", "*", "div", "twice"}) + " " + number(depth + 1) + " " + number(depth + 1) + ")";
    }
    std::string condition(int depth = 0) {
        // The first six cases call no other condition, so nesting ends at depth 2.
        switch (random() % (depth > 1 ? 6 : 9)) {
        case 0: return "(== s '" + one_of({"x", "y", "nobody"}) + ")";
        case 1: return "(" + one_of({"in", "not-in"}) + " " + one_of({"a", "f"}) + " [1 3 0N 7])";
        case 2: return "(within b [2 8])";
        case 3: return "(like s \"" + one_of({"x*", "?", "[xy]"}) + "\")";
        case 4: return "(" + one_of({"<", ">", "<=", ">=", "==", "!="}) + " " + number(1) + " " + number(1) + ")";
        case 5: return "(nil? " + one_of({"a", "f"}) + ")";
        case 6: return "(> " + number(1) + " (avg b))";
        case 7: return "(not " + condition(depth + 1) + ")";
        default: return "(" + one_of({"and", "or"}) + " " + condition(depth + 1) + " " + condition(depth + 1) + ")";
        }
    }
    // What a group can be reduced to: plain totals, arithmetic on totals, totals of computed
    // columns, and ones within a function.
    std::string total() {
        return one_of({"(sum a)",
                       "(count b)",
                       "(max f)",
                       "(min a)",
                       "(first s)",
                       "(last f)",
                       "(avg b)",
                       "(med b)",
                       "(count (distinct s))",
                       "(- (max a) (min a))",
                       "(twice (sum a) 1)",
                       "(sum (* a b))",
                       "(dev b)",
                       "(/ (sum (* a b)) (sum b))",
                       "(neg (+ 1 (max f)))",
                       "(first (reverse b))",
                       "(sum (twice a b))",
                       "(max (asc f))",
                       "(sum (if (> b 5) a b))",
                       "(prod a)",
                       "(count (distinct f))",
                       "(min (as 'F64 a))",
                       "(sum (strlen s))",
                       "(max w)",
                       "(min (upper w))",
                       "(sum (in a b))",
                       "(max (bin a 3))"});
    }
    // The table itself, or something that has its columns.
    std::string source(int depth = 0) {
        // At depth 2 the remainder is 0, which is the table itself. The other cases keep a, b, f,
        // s and w, so the clauses around them can name these whatever the source is.
        switch (random() % (depth > 1 ? 1 : 8)) {
        case 1: return "(select {from: " + source(depth + 1) + " where: " + condition(1) + "})";
        case 2: return "(select {from: " + source(depth + 1) + " a: " + number(1) + " b: b f: f s: s w: w})";
        case 3: return "(select {from: " + source(depth + 1) + " desc: " + one_of({"a", "f", "s"}) + " take: 30})";
        case 4:
            return "(select {from: " + source(depth + 1) + " by: b a: (max a) f: (sum f) s: (first s) w: (last w)})";
        case 5:
        case 6:
            return "(" + one_of({"inner-join [", "left-join [", "anti-join [", "asof-join ["}) +
                   one_of({"s", "a", "s a"}) + "] " + source(depth + 1) + " " +
                   one_of({"u", "(select {from: u where: (> more 1)})"}) + ")";
        default: return "t";
        }
    }
    std::string query() {
        std::string text = "(select {from: " + source();
        if (random() % 3) text += " where: " + condition();
        const bool by = random() % 2;
        if (by) text += " by: " + one_of({"s", "a", "[s a]", "{s: s big: (> b 5)}", "(div a 3)"});
        // Groups get one to three outputs. Without groups there are none to two, and none leaves
        // the columns of the source.
        const int outputs = int(random() % 3) + int(by);
        // Without groups, o0 names a column, while number() might give a mere constant for the
        // later ones.
        for (int i = 0; i < outputs; ++i)
            text += " o" + std::to_string(i) + ": " + (by ? total() : i ? number() : one_of({"a", "s", "(* a b)"}));
        if (random() % 3 == 0) text += " " + one_of({"asc", "desc"}) + ": " + (outputs ? "o0" : by ? "b" : "f");
        // Also takes none, more than the 40 rows of t, a negative number, and a pair.
        if (random() % 3 == 0) text += " take: " + one_of({"3", "1", "0", "100", "(- 0 2)", "[1 2]"});
        return text + "})";
    }
};

std::string answer_to(const std::string& text) {
    const ref answer = tal_eval_str(text);
    return answer.failed() ? std::string("error ") + tal_err_code(answer) : format_value(answer, fmt_mode::source);
}

// f holds whole numbers divided by 4, which doubles hold exactly, so adding them up in another
// order does not change the text. u has x twice, a null in a, and a q that t has not, so joins
// meet repeated, null and unmatched keys.
void make_table() {
    for (const char* text : {"(set twice (fn [x y] (+ x (+ y y))))", "(set lim 4)",
                             "(set t (table [s a b f w] (list (take ['x 'y 'xy 'x 'z 'y] 40) "
                             "(take [5 0N 1 3 3 8 0N 2 7 6 4] 40) (rand 40 12) (/ (at (rand 40 90) (til 40)) 4) "
                             "(take [\"b\" \"\" \"ab\" \"c\" \"a\" \"b\" \"bb\"] 40))))",
                             "(set u (table [s a more] (list ['x 'z 'x 'q] [3 0N 1 8] [1 2 3 4])))"})
        ASSERT_FALSE(tal_eval_str(text).failed()) << text;
}

bool random_bit(query_maker& make) { return make.random() % 2; }

// As it stands, as one plan that was improved, and every form evaluated word by word.
TEST(talric_query, short_ways_answer_as_the_long_one) {
    ASSERT_EQ(tal_runtime_create(), TAL_OK);
    make_table();
    query_maker make;
    int answered = 0;
    // Kept to be put back at the end, as it is global to the process. With the largest number,
    // queries are answered as they stand; 0 is set below for the improved plan.
    const int64_t usual = std::exchange(talric_query_improved_from, INT64_MAX);
    for (int i = 0; i < 4000; ++i) {
        const std::string text = make.query();
        const std::string quick = answer_to(text);
        talric_query_improved_from = 0;
        EXPECT_EQ(answer_to(text), quick) << text;
        // Set after the improved answer was compared, so each EXPECT checks one of the other ways
        // against the quick answer.
        talric_query_plain = true;
        EXPECT_EQ(quick, answer_to(text)) << text;
        talric_query_plain = false;
        talric_query_improved_from = INT64_MAX;
        answered += !quick.starts_with("error");
    }
    talric_query_improved_from = usual;
    // Ways that agree on an error also pass above, so more than half of the queries have to give a
    // real answer.
    EXPECT_GT(answered, 2000);
    tal_runtime_destroy();
}

// What a function says is answered as if it stood in the query.
TEST(talric_query, functions_answer_as_what_they_say) {
    ASSERT_EQ(tal_runtime_create(), TAL_OK);
    make_table();
    query_maker make;
    int answered = 0;
    for (int i = 0; i < 2000; ++i) {
        // A total goes with groups, and only a query without groups can have its phrase as the
        // condition.
        const bool by = random_bit(make), where = !by && random_bit(make);
        std::string phrase = by ? make.total() : where ? make.condition() : make.number();
        if (!by && random_bit(make))
            phrase = "(if " + make.condition() + " " + make.number() + " " + make.number() + ")";
        const std::string start = std::string("(select {from: t ") + (by ? "by: s " : "") + (where ? "where: " : "r: ");
        const std::string written = answer_to(start + phrase + "})");
        // The parameters are called like the columns, so the phrase can stand in the body
        // unchanged.
        answer_to("(set moved (fn [a b f s w] " + phrase + "))");
        EXPECT_EQ(answer_to(start + "(moved a b f s w)})"), written) << start << phrase;
        // Here a, b and s are bound again from parameters with other names. f and w are not
        // passed, so a phrase that uses them has to find the columns of the query from within the
        // function.
        answer_to("(set moved (fn [x y z] (let a x) (let b y) (let s z) " + phrase + "))");
        EXPECT_EQ(answer_to(start + "(moved a b s)})"), written) << start << phrase;
        answered += !written.starts_with("error");
    }
    EXPECT_GT(answered, 1000);
    tal_runtime_destroy();
}

TEST(talric_query, a_form_that_ends_early_leaves_its_table) {
    ASSERT_EQ(tal_runtime_create(), TAL_OK);
    answer_to("(set t (table [a s] (list [1 2] [\"one\" \"two\"])))");
    {
        // In a block of its own, so that the target is gone before the table is asked for. It has
        // taken the table and ends without storing a result, yet t must still hold its rows.
        query_target target;
        ASSERT_FALSE(target.open("insert", tal_sym(tal_sym_intern("t"))));
        target.take();
    }
    EXPECT_EQ(answer_to("(at t 's)"), "[\"one\" \"two\"]");

    // So many longs fill a block of 8 MiB: one more, and each column needs another.
    for (const std::string change : {"(insert 't (list [1 2 3] [4 5 6]))", "(upsert 't 'a (list [1 -2 -3] [4 5 6]))"}) {
        int refused = 0;
        // Each round allows 8 MiB more than the one before, so that memory runs out at a later
        // step each time, until the change succeeds.
        for (uint64_t mib = 0;; mib += 8) {
            // 1048572 longs take 8388576 bytes, 32 short of 8 MiB. The table is made before the
            // limit is set, so only the change can hit it.
            answer_to("(set t (table [a b] (list (til 1048572) (til 1048572))))");
            tal_heap_gc();
            tal_heap_set_limit(tal_heap_pool_bytes() + (mib << 20));
            const std::string answer = answer_to(change);
            tal_heap_set_limit(0);
            if (answer == "t") break;
            ASSERT_EQ(answer, "error oom");
            // 0 to 1048571 add up to 549751095306. The upsert would change b in the row where a is
            // 1 and add two rows, so a change that stopped halfway would show in the count or in a
            // sum.
            ASSERT_EQ(answer_to("(list (count t) (sum (at t 'a)) (sum (at t 'b)))"),
                      "[1048572 549751095306 549751095306]");
            ++refused;
        }
        // Had no round been refused, the checks after a failure would not have run.
        EXPECT_GT(refused, 0);
    }
    tal_runtime_destroy();
}

} // namespace

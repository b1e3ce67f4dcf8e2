/*
 * Checks the table of words and the registry that turns a word and a valence into a function. The
 * tests go from a name to its row, from the row to a function value, and back from that value to a
 * row, a name or a wire number. Others cover infix words, words defined in q, names made usable,
 * and the rank of lambdas, projections, derived functions and compositions. Functions are compared
 * by address, so equal means the same object.
 */
#include <set>

#include "qlang/parser_fixture.h"

namespace {

struct registry : front_end {
    // The pointer is borrowed: a test that keeps the function in a ref wraps it in share first.
    static tal_t* fn(std::string_view name, int valence) { return q_registry_lookup_name(name, valence); }
};

TEST_F(registry, words_and_their_rows) {
    std::set<std::string_view> names;
    for (const q_op_row& row : q_word_rows) {
        EXPECT_TRUE(names.insert(row.name).second) << row.name;
        // Comparing addresses shows that the lookup ends at this very row and not at another with
        // the same name.
        EXPECT_EQ(q_ops_find(row.name), &row);
    }
    for (const char* name : {"", "xe", "in ", "0"}) EXPECT_EQ(q_ops_find(name), nullptr) << name;
    EXPECT_EQ(q_ops_alias_target(q_ops_find("not")), q_ops_find("~"));
    const struct {
        const char *word, *dyad;
    } folds[] = {{"sum", "+"}, {"prd", "*"}, {"max", "|"}, {"min", "&"}, {"avg", "+"}};
    // The dyad is the one that the word folds with, so avg leads to + just as sum does.
    for (const auto& f : folds) EXPECT_EQ(q_ops_nested_dyad(q_ops_find(f.word)), q_ops_find(f.dyad)) << f.word;
    EXPECT_EQ(q_ops_nested_dyad(q_ops_find("wavg")), nullptr);
}

TEST_F(registry, which_words_stand_between_their_arguments) {
    for (const char* word : {"in", "xexp", "each", "sublist", "mod"}) EXPECT_TRUE(q_registry_is_infix(word)) << word;
    for (const char* word : {"count", "neg", "tables", "mine"}) EXPECT_FALSE(q_registry_is_infix(word)) << word;
    // "mine" was refused above while it had no definition. Now .q.mine holds a function of two
    // arguments, so the name becomes infix and the parser puts it before a and b. {x} takes one
    // argument, so "other" does not.
    ref two = q_parse("{x+y}"), one = q_parse("{x}");
    (void)q_env_set(tal_sym_intern(".q.mine"), two);
    (void)q_env_set(tal_sym_intern(".q.other"), one);
    EXPECT_TRUE(q_registry_is_infix("mine"));
    EXPECT_FALSE(q_registry_is_infix("other"));
    EXPECT_EQ(parsed("a mine b"), "(mine a b)");
}

TEST_F(registry, functions_lead_back_to_their_word) {
    EXPECT_EQ(fn("not", 1), fn("~", 1));
    EXPECT_NE(fn("neg", 1), fn("-", 1));
    EXPECT_EQ(fn("count", 1), fn("#", 1));
    // count and # are one function, yet its row is that of count. The provenance of not, below,
    // names ~ instead.
    EXPECT_EQ(q_registry_row_of(fn("count", 1), 1), q_ops_find("count"));
    EXPECT_EQ(q_registry_row_of(fn("reverse", 1), 1), q_ops_find("reverse"));
    EXPECT_EQ(q_registry_row_of(fn("+", 2), 2), q_ops_find("+"));
    q_registry_prov p;
    ASSERT_TRUE(q_registry_provenance(fn("not", 1), &p));
    EXPECT_STREQ(p.q_name, "~");
}

TEST_F(registry, wire_numbers) {
    int valence = 0;
    // neg and the monadic - are different functions with the same number 2. Going back from 2
    // gives -, so the way there and back does not end at neg.
    EXPECT_EQ(q_registry_wire_op_of(fn("neg", 1), &valence), 2);
    EXPECT_EQ(valence, 1);
    EXPECT_EQ(q_registry_wire_op_value(2, 1), fn("-", 1));
    EXPECT_EQ(q_registry_wire_op_value(16, 1), fn("!", 1));
    EXPECT_EQ(q_registry_wire_op_value(-1, 1), nullptr);
}

// A word without a function answers 'nyi until somebody writes it.
TEST_F(registry, every_native_form_has_a_value) {
    for (const q_op_row& row : q_word_rows) {
        // Both sides are truth values, so this also demands null for a form of another kind. An
        // alias counts for the monadic form only.
        EXPECT_EQ(row.monadic.kind == Q_FORM_NATIVE || row.monadic.kind == Q_FORM_ALIAS, fn(row.name, 1) != nullptr)
            << row.name;
        EXPECT_EQ(row.dyadic.kind == Q_FORM_NATIVE, fn(row.name, 2) != nullptr) << row.name;
    }
}

TEST_F(registry, words_written_in_q_are_bound_after_their_script) {
    // Nothing has defined the .q names yet, so binding fails. The loop then gives one lambda to
    // each name that a row takes from q, under the name in its spec, and the second binding
    // succeeds. That is why "each" ends as f itself.
    EXPECT_EQ(q_registry_bind_qsrc(), TAL_ERR_NYI);
    ref f = q_parse("{x}");
    for (const q_op_row& row : q_word_rows) {
        for (const q_op_spec* spec : {&row.monadic, &row.dyadic}) {
            if (spec->kind == Q_FORM_QSRC) q_env_bind(tal_sym_intern(".q." + std::string(spec->name)), f);
        }
    }
    EXPECT_EQ(q_registry_bind_qsrc(), TAL_OK);
    EXPECT_EQ(fn("each", 2), f.get());
}

TEST_F(registry, names_made_fit_for_use) {
    // Characters that do not fit are dropped, and an "a" goes in front where a letter must begin
    // the name: "1a-b" loses its dash and becomes "a1ab".
    const struct { const char *from, *to; } cases[] = {{"1a-b", "a1ab"}, {"_x", "a_x"}, {"", "a"}, {"ok", "ok"}};
    for (const auto& c : cases) EXPECT_EQ(tal_sym_text(q_registry_name_sanitize(tal_sym_intern(c.from))), c.to);
    const int64_t used[] = {tal_sym_intern("a"), tal_sym_intern("a1")};
    // "a" and "a1" are taken, so the first free number is 2. With the last argument true, "count"
    // gets a number although the list of used names is empty.
    EXPECT_EQ(tal_sym_text(q_name_dedup(used[0], used, 2, false)), "a2");
    EXPECT_EQ(tal_sym_text(q_name_dedup(tal_sym_intern("count"), nullptr, 0, true)), "count1");
}

TEST_F(registry, ranks) {
    const struct {
        const char* text;
        int rank;
    } cases[] = {
        {"{x+y+z}", 3},
        {"{[]1}", 1},
        {"+", 2},
        {"'", 1},
    };
    for (const auto& c : cases) {
        ref f = q_parse(c.text);
        EXPECT_EQ(q_fn_rank(f), c.rank) << c.text;
    }
    ref f = q_parse("{x+y+z}"), one = tal_i64(1), plus = share(fn("+", 2)), neg = share(fn("neg", 1));
    // A null argument leaves a hole. One argument given to a function of three leaves rank 2. With
    // the first and third given, only the hole in the middle is open, so the rank is 1.
    tal_t* args[] = {one, nullptr, one};
    ref first = q_projection_of(f, args, 1), ends = q_projection_of(f, args, 3);
    EXPECT_EQ(q_fn_rank(first), 2);
    EXPECT_EQ(q_fn_rank(ends), 1);
    EXPECT_TRUE(q_is_hole(q_slot(ends, Q_PROJ_ARGS + 1)));
    // Arguments beyond those given have no slot, which differs from a hole.
    EXPECT_EQ(q_slot(first, Q_PROJ_ARGS + 1), nullptr);
    ref not_a_function = q_projection_of(one, args, 1);
    EXPECT_TRUE(q_err_is(not_a_function, Q_ERR_DOMAIN));
    const struct {
        q_iter_id iter;
        int of_plus, of_neg;
    } derived[] = {{Q_EACH, 2, 1}, {Q_OVER, -1, -1}, {Q_EACH_LEFT, 2, 2}, {Q_PRIOR, -1, 1}};
    // Each keeps the rank of its function, 2 for plus and 1 for neg, and each-left is 2 for both.
    // The others can answer -1, as over does for both and prior for plus.
    for (const auto& d : derived) {
        ref a = q_derived_new(d.iter, plus, nullptr), b = q_derived_new(d.iter, neg, nullptr);
        EXPECT_EQ(q_fn_rank(a), d.of_plus) << d.iter;
        EXPECT_EQ(q_fn_rank(b), d.of_neg) << d.iter;
    }
    // The arguments go to plus, the second one given, so the rank is 2 and not the 1 of neg.
    ref both = q_composition_new(neg, plus);
    EXPECT_EQ(q_fn_rank(both), 2);
}

TEST_F(registry, lambdas_are_named_once_and_from_the_outside_in) {
    ref f = q_parse("{ {x}; {{y}} }");
    q_lambda_set_name(f, "f");
    // The second naming must change nothing. The first has already named the lambdas inside,
    // adding one @ for each level: {{y}} is "f@" and the {y} in it "f@@".
    q_lambda_set_name(f, "g");
    EXPECT_EQ(tree_text(q_slot(f, Q_LAM_NAME)), "\"f\"");
    tal_t* second = tal_items(q_slot(f, Q_LAM_BODY))[1];
    EXPECT_EQ(tree_text(q_slot(second, Q_LAM_NAME)), "\"f@\"");
    EXPECT_EQ(tree_text(q_slot(tal_items(q_slot(second, Q_LAM_BODY))[0], Q_LAM_NAME)), "\"f@@\"");
}

} // namespace

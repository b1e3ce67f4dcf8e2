/*
 * Checks how names find their values: in global namespaces, through cells that remember a
 * variable, and in frames of locals and table columns. Names are interned first, and the helpers
 * of env turn results into text, so that a test reads as a list of steps and answers. The steps
 * build on each other, since bindings, the context and the frames are state shared by all calls
 * within a test. Much of it is about copying: a namespace held by somebody else must keep its
 * contents when a variable changes.
 */
#include "qlang/parser_fixture.h"
#include "qlang/values/frame.h"

namespace {

int64_t sym(std::string_view name) { return tal_sym_intern(name); }

struct env : front_end {
    // A failure counts as true when it holds an error, so "done" means that nothing went wrong.
    static std::string said(failure problem) { return problem ? std::string(q_err_text(problem.get())) : "done"; }
    static std::string set(std::string_view name, int64_t value) {
        ref atom = tal_i64(value);
        return said(q_env_set(sym(name), atom));
    }
    static std::string unbind(std::string_view name) { return said(q_env_unbind(sym(name))); }
    static std::string get(std::string_view name) {
        std::optional<ref> value = q_env_resolve(sym(name));
        // No value is told apart from a variable that holds ::, which prints as "::".
        return value ? tree_text(*value) : "unbound";
    }
};

// Two leading dots name the root, so ..x and x are the same variable here, while .x is a namespace
// of its own. Printing .a.b shows an empty name with :: in front of its entries. Removing a name
// that does not exist is no error.
TEST_F(env, names_and_namespaces) {
    EXPECT_EQ(set("x", 1), "done");
    EXPECT_EQ(set(".a.b.c", 2), "done");
    EXPECT_EQ(set("..y", 3), "done");
    EXPECT_EQ(get("x"), "1");
    EXPECT_EQ(get("..x"), "1");
    EXPECT_EQ(get("y"), "3");
    EXPECT_EQ(get(".a.b.c"), "2");
    EXPECT_EQ(get(".a.b"), "``c!(:: 2)");
    EXPECT_EQ(get(".a.b.c.d"), "unbound");
    EXPECT_EQ(get(".x"), "unbound");
    EXPECT_EQ(get("...x"), "unbound");
    EXPECT_EQ(set(".a.b.c.d", 1), "assign"); // a number holds nothing
    EXPECT_EQ(get(".a.b.c"), "2");
    EXPECT_EQ(unbind(".a.b.c"), "done");
    EXPECT_EQ(get(".a.b.c"), "unbound");
    EXPECT_EQ(unbind(".no.such.name"), "done");
}

TEST_F(env, context_decides_what_a_bare_name_means) {
    set("x", 1);
    ref boot = tal_i64(9);
    // boot is bound through q_env_bind and is found from .a.b as well; x, assigned through
    // q_env_set, is not.
    q_env_bind(sym("boot"), boot);
    q_env_ctx_set(sym(".a.b"));
    set("y", 2);
    EXPECT_EQ(get("y"), "2");
    EXPECT_EQ(get(".a.b.y"), "2");
    EXPECT_EQ(get("x"), "unbound");
    EXPECT_EQ(get("..x"), "1");
    EXPECT_EQ(get("boot"), "9");
    // The call returns the scope that was in force, which has to be handed back afterwards.
    const int64_t before = q_env_scope(0); // a lambda of the root runs
    EXPECT_EQ(get("x"), "1");
    q_env_scope(before);
    int64_t ns;
    // The full name is the result, and the namespace comes back through the pointer.
    EXPECT_EQ(tal_sym_text(q_env_fullname(sym("z"), &ns)), ".a.b.z");
    EXPECT_EQ(tal_sym_text(ns), ".a.b");
    q_env_ctx_set(0);
    EXPECT_EQ(get("y"), "unbound");
}

TEST_F(env, paths_reach_into_dictionaries_and_tables) {
    ref keys = q_parse("`p`q"), numbers = q_parse("5 6");
    // A parsed list of symbols is wrapped in a list of one item, so the vector itself is item 0.
    // The numbers are parsed as a bare vector, and shared because the table and the view use them
    // again.
    ref dict = tal_dict_new(share(tal_items(keys)[0]), numbers.share());
    EXPECT_EQ(said(q_env_set(sym("d"), dict)), "done");
    EXPECT_EQ(get("d.q"), "6");
    ref table = tal_table_add_col(tal_table_new(1), sym("c"), numbers);
    EXPECT_EQ(said(q_env_set(sym("t"), table)), "done");
    EXPECT_EQ(get("t.c"), "5 6");
    EXPECT_EQ(get("t.d"), "unbound");
    ref view = q_view_new(numbers, nullptr, nullptr);
    EXPECT_EQ(said(q_env_set(sym("v"), view)), "done");
    // A path into a view is found but answers with an error, which differs from "unbound".
    EXPECT_EQ(get("v.x"), "'nyi");
}

// Somebody who holds a namespace keeps what he saw; nobody else pays for a copy.
TEST_F(env, assigns_in_place_unless_the_namespace_is_held) {
    set(".a.x", 1);
    // A bare pointer on purpose: a ref would count as a holder and force the copy that must not
    // happen here.
    const tal_t* before = q_env_ns_view(sym(".a"))->get();
    set(".a.x", 2);
    EXPECT_EQ(q_env_ns_view(sym(".a"))->get(), before);
    ref held = q_env_ns_view(sym(".a")).value();
    set(".a.x", 3);
    set(".a.y", 4);
    // The holder still sees 2 and no y, because the first assignment after taking the ref went to
    // a copy.
    EXPECT_EQ(tree_text(held), "``x!(:: 2)");
    EXPECT_EQ(get(".a"), "``x`y!(:: 3 4)");
}

TEST_F(env, cells_follow_their_variable) {
    // One cell serves all reads below, so whatever it remembers has to survive each change of the
    // namespace.
    q_env_cell cell;
    const auto read = [&] { return tree_text(q_env_cell_get(&cell, sym(".a.x"))); };
    EXPECT_EQ(read(), "null");
    set(".a.x", 1);
    EXPECT_EQ(read(), "1");
    set(".a.x", 2);
    EXPECT_EQ(read(), "2");
    // A hundred new names make the namespace grow, and the cell must still find x.
    for (int i = 0; i < 100; ++i) set(".a.n" + std::to_string(i), i);
    EXPECT_EQ(read(), "2");
    {
        // The ref forces the assignment onto a copy, so a cell that kept looking at the old
        // dictionary would still read 2.
        ref held = q_env_ns_view(sym(".a")).value();
        set(".a.x", 3);
    }
    EXPECT_EQ(read(), "3");
    unbind(".a");
    // With the namespace gone the cell must give nothing, not the last value it saw.
    EXPECT_EQ(read(), "null");
}

TEST_F(env, cells_that_write_respect_who_else_holds_the_namespace) {
    q_env_cell cell;
    const auto write = [&](int64_t x) {
        ref atom = tal_i64(x);
        return said(q_env_cell_set(&cell, sym(".a.x"), atom));
    };
    for (int i = 0; i < 3; ++i) write(i);
    EXPECT_EQ(get(".a.x"), "2");
    // From here on the namespace has a second holder. The next write through the cell must go to a
    // copy, and the one after it must land in that copy too.
    ref held = q_env_resolve(sym(".a")).value();
    write(3);
    write(4);
    EXPECT_EQ(tree_text(held), "``x!(:: 2)");
    EXPECT_EQ(get(".a.x"), "4");
    set(".q.x", 1);
    q_env_cell sealed;
    ref five = tal_i64(5);
    EXPECT_EQ(said(q_env_cell_set(&sealed, sym("x"), five)), "done");
    q_registry_seal();
    // x is also a name in .q and thus sealed now. The cell wrote it a moment ago, and that earlier
    // success must not let it skip the check.
    EXPECT_EQ(said(q_env_cell_set(&sealed, sym("x"), five)), "assign");
}

TEST_F(env, takes_a_value_out_to_amend_it) {
    set("x", 1);
    tal_t* value = q_env_get(sym("x"));
    ref other = tal_i64(1);
    // Being equal is not enough: other is a 1 as well, but not the very object the variable holds.
    EXPECT_FALSE(q_env_take(sym("x"), other));
    ref mine = share(value);
    EXPECT_TRUE(q_env_take(sym("x"), mine));
    // The variable has given up its reference and reads as :: meanwhile, so mine is the sole owner
    // and can be changed in place until it is bound again.
    EXPECT_EQ(mine->rc, 1);
    EXPECT_EQ(get("x"), "::");
    q_env_bind(sym("x"), mine);
    EXPECT_EQ(get("x"), "1");
}

TEST_F(env, sealed_words_cannot_be_rebound) {
    EXPECT_EQ(set(".q.rank", 1), "done");
    // Sealing covers the built-in words and what .q holds at this moment. rank was put there just
    // before and is sealed; mine comes later and stays free, as does count in another namespace.
    q_registry_seal();
    for (const char* name : {"count", "select", "rank", "..count", ".q.rank", ".q.count"}) {
        EXPECT_EQ(set(name, 1), "assign") << name;
        EXPECT_EQ(unbind(name), "assign") << name;
    }
    EXPECT_EQ(set(".q.mine", 1), "done");
    EXPECT_EQ(set(".a.count", 1), "done");
    EXPECT_EQ(unbind(".q"), "assign");
    ref dotq = q_env_ns_view(sym(".q")).value();
    EXPECT_EQ(said(q_env_set(sym(".q"), dotq)), "done"); // keeps what is sealed
}

TEST_F(env, root_takes_a_dictionary) {
    ref names = q_parse("`a`b"), values = q_parse("1 2");
    ref dict = tal_dict_new(share(tal_items(names)[0]), std::move(values));
    EXPECT_EQ(said(q_env_set(sym("."), dict)), "done");
    EXPECT_EQ(get("b"), "2");
    // Eight raw bytes make one long. The keys are numbers and not symbols, so they cannot name
    // variables.
    ref bad = tal_dict_new(tal_vec_from_raw(TAL_I64, "12345678", 1), tal_vec_from_raw(TAL_I64, "12345678", 1));
    EXPECT_EQ(said(q_env_set(sym("."), bad)), "type");
}

TEST_F(env, listings_by_kind) {
    set("b", 1);
    set("a", 1);
    ref lambda = q_parse("{x}"), table = tal_table_new(0);
    EXPECT_EQ(said(q_env_set(sym("f"), lambda)), "done");
    EXPECT_EQ(said(q_env_set(sym("t"), table)), "done");
    set(".n.x", 1);
    // Kind 0 lists variables, 1 functions and 2 tables, so t appears twice. The names come out
    // sorted, although b was set before a.
    const char* const expected[] = {"`a`b`t", "`f", "`t"};
    for (int kind = 0; kind < 3; ++kind) {
        ref names = q_env_ns_names(0, kind).value();
        EXPECT_EQ(tree_text(names), expected[kind]);
    }
    ref roster = q_env_ns_roster();
    EXPECT_EQ(tree_text(roster), "`n");
}

TEST_F(env, frames) {
    const int64_t names[] = {sym("a"), sym("b")};
    // The values are detached, so no ref in this test releases them while a frame still uses them.
    tal_t* outer[] = {tal_i64(1).detach(), nullptr};
    tal_t* inner[] = {tal_i64(3).detach(), nullptr};
    set("b", 9);
    ASSERT_TRUE(q_frame_push({.names = names, .values = outer, .count = 2}));
    EXPECT_EQ(get("a"), "1");
    EXPECT_EQ(get("b"), "9"); // a local without a value does not hide the global
    ref five = tal_i64(5);
    *q_env_local_slot(sym("b")) = five.share().detach();
    EXPECT_EQ(get("b"), "5");
    // A name that is no local of the frame has no slot, and none is made for it.
    EXPECT_EQ(q_env_local_slot(sym("made")), nullptr);

    struct columns : q_table_scope {
        static std::optional<ref> read(q_table_scope*, int64_t name) {
            // Saying nothing for other names lets the search go on to the frame around the table,
            // which is how a is found below.
            if (name != sym("price")) return std::nullopt;
            return tal_i64(7);
        }
    } table{{columns::read}};
    ASSERT_TRUE(q_frame_push({.table = &table}));
    EXPECT_EQ(get("price"), "7");
    EXPECT_EQ(get("a"), "1"); // a phrase sees the lambda around it
    // A lambda's frame ends the search: it finds its own a, 3, but not the columns of the table in
    // use where it was called.
    ASSERT_TRUE(q_frame_push({.names = names, .values = inner, .count = 1}));
    EXPECT_EQ(get("a"), "3");
    EXPECT_EQ(get("price"), "unbound");
    // Looks out from one frame further down without popping anything, so the table's columns are
    // visible again until the old view is put back.
    const int view = q_frame_view(1);
    EXPECT_EQ(get("price"), "7");
    q_frame_view(view);
    q_frame_pop();
    q_frame_pop();
    // Hides the frames for a while. There is no global a, so the name is unbound until the floor
    // is restored.
    const int floor = q_frame_floor(-1);
    EXPECT_EQ(get("a"), "unbound");
    q_frame_floor(floor);
    q_frame_pop();
    int depth = 0;
    while (q_frame_push({})) ++depth;
    // Empty frames are pushed until one is refused, so the limit is exact and reaching it is an
    // answer, not a crash.
    EXPECT_EQ(depth, q_frame_limit);
    while (q_frame_depth()) q_frame_pop();
}

} // namespace

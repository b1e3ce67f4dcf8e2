// Plans of the engine against q queries that say the same.
#include "ops/plan/plan.h"

#include <gtest/gtest.h>

#include <random>

#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"

namespace {

// Texts may be held in either of these two column types.
bool is_text(int8_t type) { return type == TAL_LIST || type == TAL_STR; }

// Steps and a query side by side.
class plan_and_query {
public:
    // The query starts as the name t, so the q global t must be the very table passed in. Members
    // are initialised in the order they are declared, so p has to stay above step, which calls it.
    plan_and_query(unsigned seed, const ref& table)
        : random(seed), step(p.table(table)), texts(is_text(tal_table_get_col_idx(table, 0)->type)) {}

    // Wraps one more operation around both the step and the query. Every case leaves columns named
    // s, j and f, so any operation can follow any other.
    void add() {
        switch (random() % 7) {
        case 0:
        case 1: {
            const auto [test, text] = flags();
            const auto [more, other] = flags();
            step = p.filter(step, {test, more});
            query = "select from(" + query + ")where " + text + "," + other;
            return;
        }
        case 2: {
            const bool descends = random() % 2;
            const std::string by = column();
            // The final match looks at the order of rows too, so ties must fall as xasc and xdesc
            // leave them.
            step = p.sort(step, {{.step = p.column(by), .descends = descends}});
            query = "`" + by + (descends ? " xdesc " : " xasc ") + query;
            return;
        }
        case 3:
        case 4: {
            // n runs from 0 to 499, so it can ask for nothing or for more rows than are left; a
            // negative sublist counts from the end.
            const int n = int(random() % 500);
            const bool last = random() % 2;
            step = last ? p.tail(step, n) : p.head(step, n);
            query = std::to_string(last ? -n : n) + " sublist " + query;
            return;
        }
        case 5: {
            const auto [a, first] = number();
            const auto [b, second] = number();
            // Both new columns are worked out from the old j and f, even though they take over
            // those names.
            step = p.project(step, {{p.column("s")}, {.step = a, .name = name("j")}, {.step = b, .name = name("f")}});
            query = "select s,j:" + first + ",f:" + second + " from " + query;
            return;
        }
        default: {
            const auto [value, text] = number();
            const int j = p.column("j");
            step = p.group(step, {{p.column("s")}},
                           {{.step = value, .name = name("j"), .total = agg::sum},
                            {.step = j, .name = name("f"), .total = agg::count}});
            step = p.sort(step, {{p.column("s")}}); // q's groups come so
            // 0! turns the keyed result of by into a plain table, which the next operation can
            // take.
            query = "0!select j:sum " + text + ",f:count j by s from " + query;
        }
        }
    }
    void check() {
        // The list is filled before the loop starts, so improve has already run when the original
        // step is tried; that root must still give its answer.
        for (const int root : {step, p.improve(step)}) {
            const ref answer = p.run(root);
            ASSERT_FALSE(answer.failed()) << p.text(root);
            (void)q_env_set(name("answer"), answer);
            const ref same = q_eval_text("answer~0!" + query);
            // The type is tested first because a failed query gives an error, whose u8 says
            // nothing about a match.
            ASSERT_TRUE(same->type == -TAL_B8 && same->u8) << query << "\n" << p.text(root);
        }
    }

private:
    std::mt19937 random;
    plan p;
    int step;
    bool texts;
    std::string query = "t";
    using both = std::pair<int, std::string>;

    static int64_t name(const char* text) { return tal_sym_intern(text); }
    // Each of the three names comes up a third of the time.
    std::string column() { return random() % 3 == 0 ? "s" : random() % 2 ? "j" : "f"; }
    // Makes a step and the q text of the same number. The text is put in parentheses because q has
    // no precedence: j*3<f without them would mean j*(3<f). The constant runs from 0 to 19, so
    // division by zero is among the cases.
    both number() {
        const std::string x = random() % 2 ? "j" : "f";
        const ref atom = tal_i64(int64_t(random() % 20));
        const int constant = p.constant(atom);
        const std::string text = std::to_string(atom->i64);
        switch (random() % 4) {
        case 0: return {p.column(x), x};
        case 1: return {p.apply(plan_op::mul, p.column(x), constant), "(" + x + "*" + text + ")"};
        case 2: return {p.apply(plan_op::idiv, p.column(x), constant), "(" + x + " div " + text + ")"};
        default: return {p.apply(plan_op::sub, p.column("j"), p.column("f")), "(j-f)"};
        }
    }
    both flags() {
        // Comparing with a symbol makes sense only where s holds symbols. For texts the && stops
        // before the draw, so one seed leads to different steps on a table of texts than on the
        // other two.
        if (!texts && random() % 4 == 0) {
            const ref b = tal_sym(name("b"));
            return {p.apply(plan_op::ne, p.column("s"), p.constant(b)), "(s<>`b)"};
        }
        const auto [x, left] = number();
        const auto [y, right] = number();
        return random() % 2 ? both{p.apply(plan_op::lt, x, y), "(" + left + "<" + right + ")"}
                            : both{p.apply(plan_op::ge, x, y), "(" + left + ">=" + right + ")"};
    }
};

TEST(plan, answers_what_q_answers) {
    q_runtime_create(0, nullptr);
    {
        // j is null or 0 to 39, and f is null or goes in quarters from -2 to 10.25. Quarters are
        // exact in binary, so sums of them do not hang on the order of adding.
        const ref t = q_eval_text("t:([]s:3000?`a`b`c`;j:3000?0N,til 40;f:3000?0n,-2+til[50]%4)");
        ASSERT_FALSE(t.failed());
        // The same names as symbols, as an enumeration, and as texts.
        for (const char* names : {"t", "dom:``c`b`a;t:update s:`dom$s from t", "t:update s:string s from t"}) {
            ASSERT_FALSE(q_eval_text(names).failed());
            const ref table = q_eval_text("t");
            plan p;
            const int j = p.column("j"), x = p.table(table);
            const plan_use count{.step = p.column("s"), .name = tal_sym_intern("n"), .total = agg::distinct};
            // Distinct names are counted once by j and once over the whole table; the groups are
            // sorted because q returns them in order of j.
            const ref by_j = p.run(p.sort(p.group(x, {{j}}, {count}), {{j}})), total = p.run(p.group(x, {}, {count}));
            ASSERT_FALSE(by_j.failed() || total.failed()) << names;
            (void)q_env_set(tal_sym_intern("by_j"), by_j);
            (void)q_env_set(tal_sym_intern("total"), total);
            const ref right =
                q_eval_text("(by_j~0!select n:count distinct s by j from t)&total~select n:count distinct s from t");
            ASSERT_TRUE(right->type == -TAL_B8 && right->u8) << names;
            // An ASSERT inside check leaves only check, so the loop has to ask for a fatal failure
            // itself in order to stop.
            for (unsigned seed = 1; seed <= 200 && !HasFatalFailure(); ++seed) {
                SCOPED_TRACE(names);
                plan_and_query made(seed, table);
                // A seed makes one to six steps: seed 6 makes one, seed 5 makes six.
                for (unsigned i = 0; i <= seed % 6; ++i) made.add();
                made.check();
            }
        }
    }
    q_runtime_destroy();
}

} // namespace

// Plans beside DuckDB, and beside q's own query over the same table; then what describing, improving and running a small
// one costs. DuckDB as in duckdb.h.
#include "ops/plan/plan.h"

#include <functional>

#include "columns.h"
#include "measure.h"
#include "ops/index/filter.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"

namespace {

// Runs four queries in three forms, as a plan built by hand, as q text and as SQL, over the same
// tables, and then measures what a plan costs when there is hardly any data. A query's lambda adds
// its steps to a plan and answers the number of the last one; this function improves from that
// step, runs the result and ends the program on an error. The second part sets a plan of one
// filter beside direct calls of the filter kernel, and times describing and improving by
// themselves.
ref run(plan& p, int step) {
    ref answer = p.run(p.improve(step));
    if (answer.failed()) std::printf("%s: %s\n", tal_err_code(answer), tal_error_msg(answer)), exit(1);
    return answer;
}

} // namespace

int main(int argc, char** argv) {
    const int64_t rows = argc > 1 ? atoll(argv[1]) : 10'000'000;
    q_runtime_create(0, nullptr);
    tal_pool_init(7);
    duckdb peer;
    const ref t = make_trades(peer, rows);
    ref u = tal_table_new(2);
    // The ids are the even numbers from 0 to 999,998, each once, so a row of t with an odd id
    // finds no partner and the inner join drops it.
    add_column(u, "id", column<int64_t>(TAL_I64, 500'000, [](uint64_t i) { return 2 * i; }));
    add_column(u, "rank", column<int64_t>(TAL_I64, 500'000, [](uint64_t i) { return scatter(i) % 1000; }));
    peer.run("create table u as select 2*i id,(scatter(i)%1000)::bigint as rank from range(500000) r(i)");
    (void)q_env_set(tal_sym_intern("t"), t);
    (void)q_env_set(tal_sym_intern("u"), u);

    const ref fifty = tal_f64(50);
    // Adds two steps behind x, a group that sums size and a sort with the largest sum first, and
    // answers the number of the sort. The sort finds the sums under size_sum, the name the group
    // gives them. x must be a step of the same p.
    const auto sums = [&](plan& p, int x, const char* by) {
        const int groups = p.group(x, {{p.column(by)}}, {{.step = p.column("size"), .total = agg::sum}});
        return p.sort(groups, {{.step = p.column("size_sum"), .descends = true}});
    };
    // The three forms of a case have to ask for the same thing, so a change to one belongs in the
    // others too. ours is a function and not a finished plan because each run describes a new one.
    const struct {
        const char* what;
        std::function<int(plan&)> ours;
        const char *q, *sql;
    } cases[] = {
        {"filter, group, sort, ten rows",
         [&](plan& p) {
             const int test = p.apply(plan_op::gt, p.column("price"), p.constant(fifty));
             return p.head(sums(p, p.filter(p.table(t), {test}), "sym"), 10);
         },
         "10#`size xdesc 0!select sum size by sym from t where price>50",
         "select sym,sum(size) total from t where price>50 group by sym order by total desc limit 10"},
        {"ten largest of a million groups", [&](plan& p) { return p.head(sums(p, p.table(t), "id"), 10); },
         "10#`size xdesc 0!select sum size by id from t",
         "select id,sum(size) total from t group by id order by total desc limit 10"},
        {"all of them, sorted", [&](plan& p) { return sums(p, p.table(t), "id"); },
         "`size xdesc 0!select sum size by id from t",
         "select id,sum(size) total from t group by id order by total desc"},
        {"a join of two tables",
         [&](plan& p) { return p.join(plan_join::inner, p.table(t), p.table(u), {{p.column("id")}}); }, "t ij 1!u",
         "select t.*,u.rank from t join u on t.id=u.id"},
    };
    for (const int threads : {1, 8}) {
        std::printf("%lld rows, %d threads\n", (long long)rows, threads);
        tal_pool_use(uint32_t(threads) - 1);
        peer.run("set threads=" + std::to_string(threads));
        for (const auto& c : cases) {
            // Larger than any time measured here, so the first round replaces both.
            double ours = 1e99, q = 1e99;
            for (int i = 0; i < 5; ++i) { // in turns, so that both meet the same disturbances and the same memory
                ours = std::min(ours, best_of(1, [&] {
                                    // Made inside the timed part: describing and improving count
                                    // for the plan, as reading the text counts for q.
                                    plan p;
                                    keep(run(p, c.ours(p)));
                                }));
                q = std::min(q, best_of(1, [&] { keep(q_eval_text(c.q)); }));
            }
            compare(c.what, ours, "q", q);
            if (peer) {
                // Storing the answer makes DuckDB produce all its rows; replacing the table lets
                // the same statement run again.
                const std::string sql = std::string("create or replace temp table r as ") + c.sql;
                compare(c.what, ours, "DuckDB", best_of(5, [&] { peer.run(sql); }));
            }
        }
    }

    // Ten rows: nothing but what stands around the kernels. Times are of a thousand runs.
    const auto thousand = [](auto&& f) {
        return best_of(20, [&] {
            for (int i = 0; i < 1000; ++i) f();
        });
    };
    ref few = tal_table_new(1);
    add_column(few, "price", column<double>(TAL_F64, 10, [](uint64_t i) { return double(i * 10); }));
    plan one;
    // The prices are 0, 10 and so on to 90, so four rows pass: 60, 70, 80 and 90. This plan is
    // described once and run as it stands, without improve, so that its time holds the running
    // alone.
    const int filtered = one.filter(one.table(few), {one.apply(plan_op::gt, one.column("price"), one.constant(fifty))});
    const double kernel = thousand([&] {
        expression e;
        const int test = e.apply(tal_op::gt, e.column(tal_table_get_col_idx(few, 0)), e.constant(fifty));
        // Starts with all ten rows; filter narrows it to those that pass, and column below then
        // takes just these from the price column.
        row_set in_force = row_set::all(10);
        keep(filter(e, &test, 1, &in_force));
        ref out = tal_table_new(1);
        const ref column = in_force.column(tal_table_get_col_idx(few, 0));
        keep(tal_table_add_col(std::move(out), tal_table_col_name(few, 0), column));
    });
    compare("1,000 plans of one step", thousand([&] { keep(one.run(filtered)); }), "the kernel", kernel);
    const double described = thousand([&] {
        plan p;
        keep(cases[0].ours(p));
    });
    const double improved = thousand([&] {
        plan p;
        keep(p.improve(cases[0].ours(p)));
    });
    // The figures are seconds for a thousand runs, so times 1e3 gives microseconds for one: 0.002
    // s is 2 us. improved contains the describing as well, which is why it is taken off.
    std::printf("describing ten steps %.2f us, improving them %.2f us\n", described * 1e3,
                (improved - described) * 1e3);
}

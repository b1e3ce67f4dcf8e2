// Plans: what they answer, how they look once they are improved, and that improving them changes no answer.
#include "ops/plan/lazy.h"

#include <gtest/gtest.h>

#include "../columns.h"
#include "../notation.h"
#include "mem/blocks.h"
#include "ops/index/sets.h"
#include "ops/totals/totals.h"
#include "patience.h"
#include "runtime/interrupt.h"
#include "runtime/progress.h"

namespace {

// Names are interned here, so tal_sym_init must have run before. Cases that don't begin with
// trades() call it themselves.
ref table_of(const std::vector<std::pair<const char*, const char*>>& columns) {
    ref out = tal_table_new(int64_t(columns.size()));
    for (auto [name, text] : columns) {
        const ref column = value(text);
        out = tal_table_add_col(std::move(out), tal_sym_intern(name), column);
    }
    return out;
}

// Symbols may have ids of any width.
std::string column_text(const tal_t* column) {
    // Reads symbols through column_view rather than as items of one fixed width. A null symbol
    // shows as empty text, which is why some expected texts have a space before the semicolon.
    if (column->type != TAL_SYM) return text_of(column);
    std::string out = "s:";
    for (int64_t i = 0; i < column->len; ++i) out += " " + std::string(column_view(column).text(i));
    return out;
}

// Anything but a table, an error above all, goes to text_of, so a case can expect 'schema or 'type
// in the same way as it expects a table.
std::string table_text(const ref& table) {
    if (table.failed() || table->type != TAL_TABLE) return text_of(table);
    std::string out;
    for (int64_t c = 0; c < tal_table_ncols(table); ++c) {
        out += (c ? "; " : "") + std::string(tal_sym_text(tal_table_col_name(table, c))) + " " +
               column_text(tal_table_get_col_idx(table, c));
    }
    return out;
}

ref trades() {
    (void)tal_sym_init();
    // Six rows with repeated symbols in no order. The nulls of size and price are in different
    // rows, so size * price is null in two of them.
    return table_of({{"sym", "s: b a b c a b"}, {"size", "j: 3 0N 5 1 4 2"}, {"price", "f: 1.5 2 3 0N 7 0.5"}});
}

// A plan with constants at hand.
struct notes : plan {
    int number(int64_t x) { return atom(tal_i64(x)); }
    int flag(bool x) { return atom(tal_bool(x)); }
    int atom(const ref& x) { return constant(x); }
    int compare(const char* name, plan_op op, int64_t x) { return apply(op, column(name), number(x)); }
    // Runs the step as it was built. Callers pass an improved step to test that form.
    std::string answer(int step) const { return table_text(run(step)); }
    // Without its frame.
    std::string shape(int step) {
        // The frame takes 19 characters at each end, so a text of 100 leaves the 62 from position
        // 19 on. If the frame changes its length, both numbers here must follow.
        const std::string all = text(improve(step));
        return all.substr(19, all.size() - 19 - 19);
    }
};

// Each case is a step and the text of its answer, checked both as built and improved. Steps are
// numbers within one plan, so cases share their inputs freely.
TEST(plan, answers_its_steps) {
    const ref t = trades();
    notes p;
    const int x = p.table(t), sym = p.column("sym"), size = p.column("size"), price = p.column("price");
    // Leaves sizes 3, 5, 4 and 2: a null is not >= 2, so its row goes along with that of size 1.
    const int large = p.filter(x, {p.compare("size", plan_op::ge, 2)});
    // Groups come in the order of their first rows, b before a: b adds 3 + 5 + 2 = 10 and a has 4.
    // A total without a step counts rows, and its name is made from its position, _e1_count.
    const int sums = p.group(large, {{sym}}, {{.step = size, .total = agg::sum}, {.total = agg::count}});
    // Gives 4.5, null, 15, null, 28 and 1, so its sum is 48.5.
    const int worth = p.apply(plan_op::mul, size, price);
    // Rules that the cases fix: sums no longer has a column size, so sorting it by size is
    // 'schema. An ascending sort puts nulls first. A choose over a long and a double gives doubles
    // even where the long is picked, and arms of unlike types fail even if the flag is constant.
    // Over no rows, totals without keys still give one row, with count and sum 0, but with keys
    // they give none. Seventeen keys are over the limit.
    const std::pair<int, const char*> cases[] = {
        {large, "sym s: b b a b; size j: 3 5 4 2; price f: 1.5 3 7 0.5"},
        {p.head(large, 0), "sym s:; size j:; price f:"},
        {p.tail(large, 1), "sym s: b; size j: 2; price f: 0.5"},
        {sums, "sym s: b a; size_sum j: 10 4; _e1_count j: 3 1"},
        {p.head(sums, 1), "sym s: b; size_sum j: 10; _e1_count j: 3"},
        {p.filter(sums, {p.compare("size_sum", plan_op::lt, 10)}), "sym s: a; size_sum j: 4; _e1_count j: 1"},
        {p.head(p.sort(sums, {{size}}), 1), "'schema"},
        {p.head(p.sort(x, {{.step = size, .descends = true}}), 2), "sym s: b a; size j: 5 4; price f: 3 7"},
        {p.project(p.sort(x, {{sym}, {size}}), {{size}, {worth}}), "size j: 0N 4 2 3 5 1; _e1 f: 0N 28 1 4.5 15 0N"},
        {p.project(large, {{p.number(7)}, {.step = sym, .name = tal_sym_intern("who")}}),
         "_e0 j: 7 7 7 7; who s: b b a b"},
        {p.group(x, {}, {{.step = worth, .total = agg::sum}, {.step = price, .total = agg::avg}}),
         "_e0_sum f: 48.5; price_mean f: 2.8"},
        {p.group(p.sort(x, {{.step = size, .descends = true}}), {{sym}}, {{.step = size, .total = agg::first}}),
         "sym s: b a c; size_first j: 5 4 1"},
        {p.project(x, {{p.apply(plan_op::choose, p.compare("size", plan_op::gt, 2), size, p.number(0))},
                       {p.apply(plan_op::choose, p.flag(false), size, size)},
                       {p.apply(plan_op::in, sym, p.atom(value("s: a c")))}}),
         "_e0 j: 3 0 5 0 4 0; _e1 j: 3 0N 5 1 4 2; _e2 b: 0 1 0 1 1 0"},
        {p.project(x, {{p.apply(plan_op::choose, p.compare("size", plan_op::gt, 2), price, size)},
                       {p.apply(plan_op::choose, p.flag(false), price, size)}}),
         "_e0 f: 1.5 0N 3 1 7 2; _e1 f: 3 0N 5 1 4 2"},
        {p.project(x, {{p.apply(plan_op::choose, size, size, size)}}), "'type"},
        {p.project(x, {{p.apply(plan_op::choose, p.flag(true), size, sym)}}), "'type"},
        // no rows
        {p.group(p.head(x, 0), {},
                 {{.total = agg::count},
                  {.step = size, .total = agg::sum},
                  {.step = size, .total = agg::avg},
                  {.step = size, .total = agg::first},
                  {.step = sym, .total = agg::max},
                  {.step = size, .total = agg::med},
                  {.step = size, .total = agg::distinct}}),
         "_e0_count j: 0; size_sum j: 0; size_mean f: 0N; size_first j: 0N; sym_max s: ; size_median f: 0N; "
         "size_distinct j: 0"},
        {p.group(p.head(x, 0), {{sym}}, {{.step = sym, .total = agg::max}, {.step = size, .total = agg::med}}),
         "sym s:; sym_max s:; size_median f:"},
        {p.filter(x, {p.column("none")}), "'schema"},
        {p.filter(x, {size}), "'type"},
        {p.group(x, {{sym}}, {{.step = sym, .total = agg::sum}}), "'type"},
        {p.group(x, plan_uses(17, {sym}), {}), "'limit"},
    };
    for (const auto& [step, right] : cases) {
        EXPECT_EQ(p.answer(step), right) << p.text(step);
        // Improving may change how the answer is found but not the answer, errors included.
        EXPECT_EQ(p.answer(p.improve(step)), right) << p.text(p.improve(step));
    }
    // A thousand heads, one on the other, must end in an error instead of using up the stack.
    int deep = x;
    for (int i = 0; i < 1000; ++i) deep = p.head(deep, 5);
    EXPECT_EQ(p.answer(deep), "'limit");
}

// Covers steps whose answer for a row depends on other rows: windows, pivots and the search for
// the nearest vectors.
TEST(plan, looks_at_neighbours) {
    ref t = trades();
    // One vector of two numbers for each row, in mixed number types, so the distances must be
    // worked out whatever type a row is stored in.
    const ref at = tal_list_of(value("f: 0 0"), value("j: 0 3"), value("f: 4 3"), value("e: 0 1"), value("f: 9 9"),
                               value("i: 1 0"));
    t = tal_table_add_col(std::move(t), tal_sym_intern("at"), at);
    notes p;
    const int x = p.table(t), sym = p.column("sym"), size = p.column("size"), price = p.column("price");
    const int all = p.project(x, {{sym}, {size}}), none = p.head(all, 0);
    // The window orders size within each sym with nulls last, though the sort beneath puts them
    // first. For a that means 4, then null: the null row comes first in the table, yet it has row
    // number 2, lag 4 and running sum 4. Answers stay in the order of the incoming rows.
    const int sums = p.window(p.sort(all, {{size}}), {{sym}}, {{size}},
                              {{.step = size, .name = tal_sym_intern("so_far"), .word = window_word::sum},
                               {.step = size, .word = window_word::lag},
                               {.word = window_word::row_number}},
                              true);
    const int twice = p.apply(plan_op::mul, size, p.number(2));
    // Descending order puts the null first, so it has rank 1, then 5 has rank 2, down to 1 with
    // rank 6.
    const int ranks = p.window(all, {}, {{.step = twice, .descends = true}}, {{.word = window_word::rank}}, false);
    // Without an index column the pivot gives a single row, with one column for each symbol: b is
    // 3 + 5 + 2 and a is 4.
    const int wide =
        p.pivot(p.filter(x, {p.compare("size", plan_op::gt, 1)}), {}, sym, {.step = size, .total = agg::sum});
    // The filter works before the search. The vector 0 1 is at distance 1 but belongs to size 1
    // and is gone, so the three nearest are sizes 3, 2 and 5 at distances 0, 1 and 5.
    const int first =
        p.project(p.nearest(p.filter(x, {p.compare("size", plan_op::gt, 1)}),
                            {.vector = {0, 0}, .k = 3, .column = tal_sym_intern("at"), .metric = vector_metric::l2}),
                  {{size}, {p.column("_dist")}});
    // Also fixed here: a window over no rows adds no column, a sum without a step is null
    // throughout, and pivot columns are named after their values, as in true. A vector of three
    // numbers against rows of two is 'type, and k = 0 is 'schema.
    const std::pair<int, const char*> cases[] = {
        {sums, "sym s: a c b b a b; size j: 0N 1 2 3 4 5; so_far j: 4 1 2 5 4 10; _w1 j: 4 0N 0N 2 0N 3; "
               "_w2 j: 2 1 1 2 1 3"},
        {p.head(p.filter(sums, {p.compare("so_far", plan_op::gt, 4)}), 1),
         "sym s: b; size j: 3; so_far j: 5; _w1 j: 2; _w2 j: 2"},
        {ranks, "sym s: b a b c a b; size j: 3 0N 5 1 4 2; _w0 j: 4 1 2 6 3 5"},
        {p.window(none, {{sym}}, {}, {{.word = window_word::count}}, false), "sym s:; size j:"},
        {p.window(all, {}, {}, {{.word = window_word::sum}}, false),
         "sym s: b a b c a b; size j: 3 0N 5 1 4 2; _w0 j: 0N 0N 0N 0N 0N 0N"},
        {p.window(all, plan_uses(17, {sym}), {}, {}, false), "'limit"},
        {wide, "b j: 10; a j: 4"},
        {p.pivot(p.head(x, 3), {{size}}, p.apply(plan_op::gt, price, p.number(1)), {.step = sym, .total = agg::last}),
         "size j: 3 0N 5; true s: b a b"},
        {p.pivot(x, {{sym}}, p.column("none"), {.total = agg::count}), "'schema"},
        {first, "size j: 3 2 5; _dist f: 0 1 5"},
        {p.nearest(x, {.vector = {0, 0, 0}, .k = 1, .column = tal_sym_intern("at")}), "'type"},
        {p.nearest(x, {.vector = {0}, .k = 0, .column = tal_sym_intern("at")}), "'schema"},
    };
    for (const auto& [step, right] : cases) {
        EXPECT_EQ(p.answer(step), right) << p.text(step);
        EXPECT_EQ(p.answer(p.improve(step)), right) << p.text(p.improve(step));
    }
    // The text starts at the last step and indents each input by two more spaces. NEAREST expects
    // as many rows as its k.
    EXPECT_EQ(p.shape(p.window(first, {{size}}, {}, {{.step = size, .word = window_word::sum}}, true)),
              "WINDOW(running, size, _w0:SUM(size)) ~3 rows\n  SELECT(size:size, _dist:_dist) ~3 rows\n"
              "    NEAREST(at, N=3) ~3 rows\n      FILTER(GT(size, 1)) ~3 rows\n        CONST(table) ~6 rows\n");
}

// The damaged middle part serves as a probe: an answer can be right only if that part was never
// needed.
TEST(plan, reads_of_a_table_in_parts_what_it_needs) {
    (void)tal_sym_init();
    // Three parts of 2, 1 and 3 rows. The middle one holds a double where the column's type
    // promises longs.
    ref size = tal_list_of(value("j: 1 2"), value("f: 0.5"), value("j: 3 4 5")); // one part is damaged
    size->type = TAL_PARTED + TAL_I64;
    // Holds the days 1, 2 and 3 and how many rows each has, 2, 1 and 3, in step with the parts of
    // size.
    ref day = tal_list_of(value("j: 1 2 3"), value("j: 2 1 3"));
    day->type = TAL_MAPCOMMON;
    const ref first = tal_table_add_col(tal_table_new(2), tal_sym_intern("size"), size);
    const ref t = tal_table_add_col(first.share(), tal_sym_intern("day"), day);
    notes p;
    // day <> 2 rules out the damaged part as a whole, and size > 1 then leaves 2 from day 1 and 3,
    // 4, 5 from day 3. Hence the means 2 and 4, and the median 3.5.
    const int x = p.table(t), odd = p.filter(x, {p.compare("day", plan_op::ne, 2), p.compare("size", plan_op::gt, 1)});
    const int whole = p.column("size"), days = p.column("day");
    EXPECT_EQ(p.answer(p.group(odd, {{days}}, {{.step = whole, .total = agg::avg}})), "day j: 1 3; size_mean f: 2 4");
    EXPECT_EQ(p.answer(p.group(odd, {}, {{.step = whole, .total = agg::med}})), "size_median f: 3.5");
    // Counting by day needs just the row counts kept with the days, so the damage doesn't show.
    EXPECT_EQ(p.answer(p.group(x, {{days}}, {{.total = agg::count}})), "day j: 1 2 3; _e0_count j: 2 1 3");
    // With no filter on day the sum has to read the middle part, and the error comes out.
    EXPECT_EQ(p.answer(p.group(x, {{days}}, {{.step = whole, .total = agg::sum}})), "'schema");
}

TEST(plan, joins) {
    const ref t = trades(), u = table_of({{"sym", "s: b d a b"}, {"size", "j: 3 1 9 4"}, {"rank", "i: 1 2 3 4"}});
    notes p;
    // A size > 0 drops the row whose size is null, which leaves b 3, b 5, c 1, a 4 and b 2.
    const int left = p.filter(p.table(t), {p.compare("size", plan_op::gt, 0)}), sym = p.column("sym");
    const int x = p.project(left, {{sym}, {p.column("size")}});
    // Leaves d, a and b with ranks 2, 3 and 4. Here d has no partner on the left, and c has none
    // on the right.
    const int y = p.filter(p.table(u), {p.compare("rank", plan_op::gt, 1)});
    const int ranks = p.project(y, {{sym}, {p.column("rank")}});
    // In the full join the unmatched d comes last with an empty sym, since the key is taken from
    // the left. The as-of joins match sym exactly and take the last size that isn't larger: b 5
    // finds b 4, b 3 finds nothing, and a 4 finds nothing because the right side has a 9. The
    // inner form drops the rows without a match.
    const std::pair<int, const char*> cases[] = {
        {p.join(plan_join::inner, x, ranks, {{sym}}), "sym s: b b a b; size j: 3 5 4 2; rank i: 4 4 3 4"},
        {p.join(plan_join::left, x, ranks, {{sym}}), "sym s: b b c a b; size j: 3 5 1 4 2; rank i: 4 4 0N 3 4"},
        {p.join(plan_join::full, x, ranks, {{sym}}), "sym s: b b c a b ; size j: 3 5 1 4 2 0N; rank i: 4 4 0N 3 4 2"},
        {p.join(plan_join::as_of, x, y, {{sym}, {p.column("size")}}),
         "sym s: b b c a b; size j: 3 5 1 4 2; rank i: 0N 4 0N 0N 0N"},
        {p.join(plan_join::inner_as_of, x, y, {{sym}, {p.column("size")}}), "sym s: b; size j: 5; rank i: 4"},
        {p.antijoin(x, ranks, {{sym}}), "sym s: c; size j: 1"},
        {p.filter(p.join(plan_join::left, x, ranks, {{sym}}), {p.compare("size", plan_op::lt, 3)}),
         "sym s: c b; size j: 1 2; rank i: 0N 4"},
    };
    for (const auto& [step, right] : cases) {
        EXPECT_EQ(p.answer(step), right) << p.text(step);
        EXPECT_EQ(p.answer(p.improve(step)), right) << p.text(p.improve(step));
    }
}

// Phrases see all rows that come to their step, and may answer with fewer or more.
TEST(plan, works_out_phrases_over_all_rows) {
    const ref t = trades();
    notes p;
    const int x = p.table(t), sym = p.column("sym"), size = p.column("size");
    int calls = 0;
    // The mean of 3, 5, 1, 4 and 2 is 3, nulls left out. The counter shows how often a plan calls
    // the phrase in one run.
    const int mean =
        p.phrase([&](const auto& columns, const phrase_call&) { return ++calls, avg_fn(columns[0]); }, {size});
    const int some = p.phrase([](const auto& columns, const phrase_call&) { return distinct_fn(columns[0]); }, {sym});
    const int above = p.apply(plan_op::ge, size, mean), large = p.compare("size", plan_op::gt, 3);
    // The first two cases must not be treated as one. In a single filter the mean is 3 and both 5
    // and 4 pass. In two filters the phrase sees what the first one left, 5 and 4, so the mean is
    // 4.5 and 5 alone passes. A phrase may also set the number of rows, 3 for distinct symbols or
    // 1 for a mean, but columns of 3 and 6 side by side are 'length.
    const std::pair<int, const char*> cases[] = {
        {p.filter(x, {large, above}), "sym s: b a; size j: 5 4; price f: 3 7"},
        {p.filter(p.filter(x, {large}), {above}), "sym s: b; size j: 5; price f: 3"},
        {p.head(p.project(x, {{p.apply(plan_op::sub, size, mean)}}), 1), "_e0 f: 0"},
        {p.project(x, {{.step = some, .name = tal_sym_intern("some")}}), "some s: b a c"},
        {p.project(x, {{mean}}), "_e0 f: 3"},
        {p.project(x, {{some}, {size}}), "'length"},
    };
    for (const auto& [step, right] : cases) {
        // Set to zero for each case, so the check below covers the one run of the step as built.
        calls = 0;
        EXPECT_EQ(p.answer(step), right) << p.text(step);
        EXPECT_LE(calls, 1);
        EXPECT_EQ(p.answer(p.improve(step)), right) << p.text(p.improve(step));
    }
}

// Fixes the exact shape after improving, so a new or changed rewrite shows up here first. The row
// estimates are part of the text: a filter expects half of its input, rounded down, so 6 gives 3
// and 3 gives 1, however many tests it holds.
TEST(plan, is_improved) {
    const ref t = trades(), u = table_of({{"sym", "s: b d a"}, {"rank", "i: 1 2 3"}});
    notes p;
    const int x = p.table(t), sym = p.column("sym"), size = p.column("size");
    const int some = p.compare("size", plan_op::gt, 2),
              b = p.apply(plan_op::eq, sym, p.atom(tal_sym(tal_sym_intern("b"))));
    // Once projected under the name size, this shows that a filter moved below the projection must
    // test MUL(size, 2), not the stored column.
    const int twice = p.apply(plan_op::mul, size, p.number(2));
    // Its key sym can be tested before grouping, but size_sum exists only afterwards, so a filter
    // on both is split in two.
    const int sums = p.group(x, {{sym}}, {{.step = size, .total = agg::sum}});
    const std::string table = "CONST(table) ~6 rows\n";
    // Some cases pin what must stay. AND(true, size) remains because size is no boolean and its
    // type error must survive. 2^53 + 1 = 2^53 is false for longs though it would hold for
    // doubles. A filter stays above HEAD, or other rows would be among the first three. The last
    // size after an ascending sort needs no sorting, but the first does: it is the null in front,
    // not the least value.
    const std::pair<int, std::string> cases[] = {
        // constants
        {p.filter(x, {p.apply(plan_op::gt, size, p.apply(plan_op::add, p.number(1), p.number(1)))}),
         "FILTER(GT(size, 2)) ~3 rows\n  " + table},
        {p.filter(x, {p.apply(plan_op::both, p.flag(true), some)}), "FILTER(GT(size, 2)) ~3 rows\n  " + table},
        {p.filter(x, {p.apply(plan_op::both, p.flag(true), size)}), "FILTER(AND(true, size)) ~3 rows\n  " + table},
        {p.filter(x, {p.apply(plan_op::either, some, p.flag(true))}), table},
        {p.filter(x, {some, p.flag(false)}), "HEAD(N=0)\n  " + table},
        {p.filter(x, {p.apply(plan_op::eq, p.number((1ll << 53) + 1), p.number(1ll << 53))}), "HEAD(N=0)\n  " + table},
        // filters
        {p.filter(p.filter(x, {p.apply(plan_op::both, some, b)}), {p.compare("size", plan_op::eq, 3)}),
         "FILTER(EQ(sym, `b), EQ(size, 3), GT(size, 2)) ~3 rows\n  " + table},
        {p.filter(p.filter(x, {p.apply(plan_op::lt, p.apply(plan_op::greatest, sym, size), size)}), {some}),
         "FILTER(GT(size, 2)) ~1 rows\n  FILTER(LT(MAX2(sym, size), size)) ~3 rows\n    " + table}, // the type is wrong
        {p.filter(p.sort(x, {{size}}), {b}), "SORT(size) ~3 rows\n  FILTER(EQ(sym, `b)) ~3 rows\n    " + table},
        {p.filter(p.project(x, {{.step = twice, .name = tal_sym_intern("size")}}), {some}),
         "SELECT(size:MUL(size, 2)) ~3 rows\n  FILTER(GT(MUL(size, 2), 2)) ~3 rows\n    " + table},
        {p.filter(sums, {b, p.compare("size_sum", plan_op::gt, 2)}),
         "FILTER(GT(size_sum, 2))\n  GROUP(sym, size_sum:size)\n    FILTER(EQ(sym, `b)) ~3 rows\n      " + table},
        {p.filter(p.head(x, 3), {b}), "FILTER(EQ(sym, `b)) ~1 rows\n  HEAD(N=3) ~3 rows\n    " + table},
        {p.filter(p.join(plan_join::left, x, sums, {{sym}}), {some}),
         "JOIN(left, sym) ~3 rows\n  FILTER(GT(size, 2)) ~3 rows\n    " + table + "  GROUP(sym, size_sum:size)\n    " +
             table},
        {p.filter(p.join(plan_join::inner, x, p.table(u), {{sym}}), {some, p.compare("rank", plan_op::lt, 3)}),
         "JOIN(inner, sym) ~3 rows\n  FILTER(GT(size, 2)) ~3 rows\n    " + table +
             "  FILTER(LT(rank, 3)) ~1 rows\n    CONST(table) ~3 rows\n"},
        {p.head(p.project(x, {{twice}}), 2), "SELECT(_e0:MUL(size, 2)) ~2 rows\n  HEAD(N=2) ~2 rows\n    " + table},
        // idioms
        {p.group(p.sort(x, {{size}}), {}, {{.step = size, .total = agg::last}}),
         "GROUP(size_last:size) ~1 rows\n  " + table},
        {p.group(p.sort(x, {{size}}), {}, {{.step = size, .total = agg::first}}),
         "GROUP(size_first:size) ~1 rows\n  SORT(size) ~6 rows\n    " + table},
        {p.group(p.group(x, {{sym}}, {}), {}, {{.total = agg::count}}), "GROUP(_e0_count:sym) ~1 rows\n  " + table},
    };
    for (const auto& [step, right] : cases) {
        EXPECT_EQ(p.shape(step), right);
        // The right answer isn't written out here. It is enough that both forms agree, as the
        // shape is what the case is about.
        EXPECT_EQ(p.answer(step), p.answer(p.improve(step))) << right;
    }
}

TEST(plan, truncates_times) {
    (void)tal_sym_init();
    // Answers are in nanoseconds whatever the unit of the column: dates count days and times count
    // milliseconds.
    constexpr int64_t day = 86'400'000'000'000, hour = day / 24;
    const ref t =
        table_of({{"at", "p: -1 0N 86399999999999"}, {"date", "d: 400 0N -1"}, {"time", "t: 3600001 0N 59999"}});
    notes p;
    // Builds the step that cuts a column down to the start of a unit, with the unit given as a
    // symbol.
    const auto cut = [&](const char* name, const char* unit) {
        return p.apply(plan_op::trunc, p.column(name), p.atom(tal_sym(tal_sym_intern(unit))));
    };
    // Each column has its null in the middle row, which must stay null.
    const auto longs = [](int64_t x, int64_t y) { return "p: " + std::to_string(x) + " 0N " + std::to_string(y); };
    // Cutting goes down, not towards zero, so -1 falls to the start of the day before. Day 400
    // lies after a year of 366 days and a January of 31, so its year starts at 366 and its month
    // at 397. Day -1 belongs to the December before day 0: its year starts at -365 and its month
    // at -31.
    EXPECT_EQ(
        p.answer(p.project(p.table(t),
                           {{cut("at", "day")}, {cut("date", "year")}, {cut("date", "month")}, {cut("time", "hour")}})),
        "_e0 " + longs(-day, 0) + "; _e1 " + longs(366 * day, -365 * day) + "; _e2 " + longs(397 * day, -31 * day) +
            "; _e3 " + longs(hour, 0));
    // An unknown unit is an error of the plan, not a column of nulls.
    EXPECT_EQ(p.answer(p.project(p.table(t), {{cut("at", "week")}})), "'domain");
}

TEST(plan, is_run_once_for_all_who_hold_a_lazy_value) {
    const ref t = trades();
    auto p = std::make_shared<notes>();
    const ref all = make_lazy(p, p->sort(p->table(t), {{p->column("size")}}));
    // Takes the steps before anything was run, so that two can be built on top of them while all
    // is still waiting.
    const lazy_steps begun = steps_of_lazy(all);
    const ref two = make_lazy(begun.steps, begun.steps->head(begun.root, 2)), other = all.share();
    EXPECT_EQ(table_text(force_lazy(two)), "sym s: a c; size j: 0N 1; price f: 2 0N");
    const ref first = force_lazy(all), second = force_lazy(other);
    // The same address shows that both holders got the one table, not two equal ones.
    EXPECT_EQ(first.get(), second.get());
    EXPECT_EQ(tal_table_nrows(first), 6);
    // A lazy value still gives up its steps after it has been run, and more can be added to them.
    const lazy_steps more = steps_of_lazy(all);
    const ref last = make_lazy(more.steps, more.steps->tail(more.root, 1));
    EXPECT_EQ(table_text(force_lazy(last)), "sym s: b; size j: 5; price f: 3");
    // A value that isn't lazy comes back as it is.
    EXPECT_EQ(force_lazy(t).get(), t.get());
}

// A run that was cancelled must not be kept as the value's answer: once the interrupt is cleared,
// the same lazy value yields its table.
TEST(plan, asks_again_for_a_lazy_value_that_was_interrupted) {
    const ref t = trades();
    auto p = std::make_shared<notes>();
    const ref two = make_lazy(p, p->head(p->table(t), 2));
    tal_interrupt();
    EXPECT_EQ(table_text(force_lazy(two)), "'cancel");
    tal_interrupt_clear();
    EXPECT_EQ(table_text(force_lazy(two)), "sym s: b a; size j: 3 0N; price f: 1.5 2");
}

TEST(plan, tells_how_far_its_steps_are) {
    std::vector<progress_report> seen;
    const auto listen = [](const progress_report& r, void* user) {
        static_cast<std::vector<progress_report>*>(user)->push_back(r);
    };
    constexpr int64_t rows = 400'000;
    const ref x = tal_vec_of_len(TAL_I64, rows);
    // 7919 has no factor in common with 400'000, so the column holds each number from 0 to 399'999
    // once, out of order. The filter x >= 100 therefore leaves exactly rows - 100.
    for (int64_t i = 0; i < rows; ++i) tal_data<int64_t>(x)[i] = i * 7919 % rows;
    notes p;
    const ref t = tal_table_add_col(tal_table_new(1), tal_sym_intern("x"), x);
    const int sorted = p.sort(p.filter(p.table(t), {p.compare("x", plan_op::ge, 100)}), {{p.column("x")}});
    // The listener writes to seen, a local vector, so the callback is taken away again before the
    // reports are read and the vector goes.
    tal_progress_set_callback(listen, &seen, 1, 1);
    // The plan runs inside the condition, so each time it is asked there is a new run that may
    // send reports.
    ASSERT_TRUE(becomes([&] { return (void)p.run(sorted), !seen.empty(); }));
    tal_progress_set_callback(nullptr, nullptr, 2000, 100);
    for (const progress_report& r : seen) EXPECT_LE(r.done, r.total);
    EXPECT_STREQ(seen.back().operation, "SORT");
    // The last report belongs to the sort, whose rows are those that the filter left.
    EXPECT_EQ(seen.back().done, uint64_t(rows - 100));
    EXPECT_TRUE(seen.back().final);
}

#ifdef TAL_BLOCKS_FROM_MALLOC
// Refuses one block per run, the first, then the second and so on, so that each allocation in turn
// is the one that fails. The answer must then be either the right table or 'oom, never a table
// with a part missing.
TEST(plan, tells_when_there_is_no_memory) {
    const ref t = trades();
    notes p;
    const int some = p.filter(p.table(t), {p.compare("size", plan_op::gt, 1)}), sym = p.column("sym");
    const plan_uses totals{{.step = p.column("size"), .total = agg::sum},
                           {.step = p.column("price"), .total = agg::sdev}};
    const int groups = p.sort(p.group(some, {{sym}}, totals), {{sym}});
    for (const int root : {some, groups, p.join(plan_join::left, some, groups, {{sym}})}) {
        // Worked out before any block is refused.
        const std::string right = p.answer(root);
        for (int64_t nth = 1, left = 0; left == 0; ++nth) {
            blocks_refuse(nth);
            const ref answer = p.run(root);
            // Lifts the refusal before the answer is turned into text and tells what was left of
            // the count. Something left means that the run asked for fewer than nth blocks, so
            // none was refused and the loop can end.
            left = blocks_refuse(0);
            const std::string text = table_text(answer);
            EXPECT_TRUE(text == right || text == "'oom") << nth << " " << text << "\n" << p.text(root);
        }
    }
}
#endif

TEST(plan, groups_sorted_by_their_keys_are_sorted) {
    (void)tal_sym_init();
    std::mt19937_64 random(3);
    for (const int8_t type : column_types) {
        ref t = tal_table_new(2);
        for (const char* name : {"a", "b"}) {
            // With about 9 distinct items in each of two columns, the 200 rows hold many repeated
            // pairs, and sorting must use the second key as well.
            const ref column = random_column(type, 200, 9, random);
            t = tal_table_add_col(std::move(t), tal_sym_intern(name), column);
        }
        notes p;
        const int a = p.column("a"), b = p.column("b"),
                  groups = p.group(p.table(t), {{b}, {a}}, {{.total = agg::count}});
        // At most 200 groups exist, so this tail keeps them all. It merely stands between the
        // grouping and the sort, which makes a plain sort the measure for the two forms below,
        // where the sort follows the grouping directly.
        const std::string right = p.answer(p.sort(p.tail(groups, 1000), {{b}, {a}}));
        EXPECT_EQ(p.answer(p.sort(groups, {{b}, {a}})), right);
        EXPECT_EQ(p.answer(p.head(p.sort(groups, {{b}, {a}}), 1000)), right);
    }
}

// A long table's rows are tested while they are grouped.
TEST(plan, groups_what_a_filter_leaves_by_its_first_rows) {
    // Long enough for the filter to be worked out together with the grouping.
    constexpr int64_t rows = 700'000;
    ref t = tal_table_new(2);
    for (const auto& [name, count] : {std::pair("k", 50), std::pair("x", 1000)}) {
        const ref column = tal_vec_of_len(TAL_I64, rows);
        // Both columns come from the same remainder, and 50 divides 1000, so k is always x % 50. A
        // filter on x thus decides which groups are left.
        for (int64_t i = 0; i < rows; ++i) tal_data<int64_t>(column)[i] = i * 7919 % 10'007 % count;
        t = tal_table_add_col(std::move(t), tal_sym_intern(name), column);
    }
    notes p;
    const int k = p.column("k"), x = p.column("x");
    // 0 lets every x pass, 990 leaves the groups 40 to 49, 999 leaves group 49 alone, and 5000
    // leaves no rows. Group 7 is always shut out by the second test.
    for (const int64_t least : {0, 300, 990, 999, 5000}) {
        const int left = p.filter(p.table(t), {p.compare("x", plan_op::ge, least), p.compare("k", plan_op::ne, 7)});
        const auto sums = [&](int of) { return p.group(of, {{k}}, {{.step = x, .total = agg::sum}}); };
        // The other way to the same answer: run the filter by itself, then group the finished
        // table. The texts also compare the order of the groups.
        const ref alone = p.run(left);
        EXPECT_EQ(p.answer(sums(left)), p.answer(sums(p.table(alone)))) << least;
    }
}

// Random steps, each with the table that it answers when it runs alone.
class random_plans {
public:
    explicit random_plans(unsigned seed) : random(seed) {}

    // Grows one plan p by up to six steps. After each, three answers must agree: the step alone on
    // the stored table of the step before, the whole plan from its start, and the whole plan
    // improved. An error in one must be the same error in the others.
    void check() {
        notes p;
        // Two times in three the table is short, under 200 rows. Otherwise it may have up to
        // 29'999.
        const int64_t rows = int64_t(random() % 3 ? random() % 200 : random() % 30'000);
        ref alone = random_table(rows), other = random_table(int64_t(random() % 50));
        int step = p.table(alone);
        for (int i = 0; i < 6; ++i) {
            notes q;
            // Drawn once and given to both calls of add, so that p and q get the same step even
            // though their inputs differ.
            const unsigned kind = unsigned(random()), seed = unsigned(random());
            const int next = add(p, step, alone, other, kind, seed),
                      one = add(q, q.table(alone), alone, other, kind, seed);
            ref answer = q.run(one);
            const ref whole = p.run(next);
            const int better = p.improve(next);
            const ref improved = p.run(better);
            ASSERT_EQ(whole.failed(), answer.failed()) << p.text(next) << table_text(whole) << table_text(answer);
            ASSERT_TRUE(same(whole, answer)) << p.text(next) << q.text(one);
            ASSERT_TRUE(same(improved, answer)) << p.text(next) << p.text(better) << table_text(improved) << "\n"
                                                << table_text(answer);
            // Nothing can be built on an error, and joins and other steps could make the table
            // ever wider.
            if (answer.failed() || tal_table_ncols(answer) > 12) return;
            step = next;
            // The answer just checked becomes the table for the next lone step, so a mistake is
            // caught at the step where it first appears.
            alone = std::move(answer);
        }
    }

private:
    std::mt19937_64 random;

    // The text shows doubles to fifteen digits but also tells of a null without its mark, so it is
    // compared as well as the values themselves.
    static bool same(const ref& x, const ref& y) {
        return x.failed() ? tal_err_from_obj(x) == tal_err_from_obj(y)
                          : table_text(x) == table_text(y) && tal_equal(x, y);
    }
    ref random_table(int64_t rows) {
        ref out = tal_table_new(5);
        // The first column, a, has about 5 distinct symbols because joins use it as their key and
        // need matches. The third is of a random type.
        const int8_t types[] = {TAL_SYM, TAL_I64, column_types[random() % std::size(column_types)], TAL_F64, TAL_B8};
        for (int i = 0; i < 5; ++i) {
            const ref column = random_column(types[i], rows, i ? 40 : 5, random);
            out = tal_table_add_col(std::move(out), tal_sym_intern(std::string(1, char('a' + i))), column);
        }
        return out;
    }

    // Uses a generator of its own made from seed, so equal arguments give equal steps in either
    // plan. The table serves for its column names and isn't read otherwise.
    static int add(notes& p, int x, const ref& table, const ref& other, unsigned kind, unsigned seed) {
        std::mt19937 random(seed);
        const auto any = [&] {
            // The 1 keeps the remainder from dividing by zero when the table has no columns.
            const int64_t c = int64_t(random()) % std::max<int64_t>(tal_table_ncols(table), 1);
            return p.column(tal_table_col_name(table, c));
        };
        // Half of the time a plain column, otherwise a sum, a greatest or sometimes a choose. The
        // two arms of a choose are mostly the same column, as arms of unlike types would end the
        // plan in an error too often.
        const auto value = [&] {
            const int y = any();
            if (random() % 2) return y;
            if (random() % 6 == 0)
                return p.apply(plan_op::choose, p.apply(plan_op::lt, any(), any()), y, random() % 4 ? y : any());
            return p.apply(random() % 2 ? plan_op::add : plan_op::greatest, y, random() % 2 ? any() : p.number(3));
        };
        const auto test = [&] {
            constexpr plan_op compares[] = {plan_op::eq, plan_op::ne, plan_op::lt, plan_op::ge};
            const auto one = [&] {
                const int left = value();
                if (random() % 4 == 0) return p.apply(plan_op::is_null, left);
                return p.apply(compares[random() % 4], left, random() % 2 ? value() : p.number(int64_t(random() % 9)));
            };
            // One test in five starts from a constant flag, true three times in four, which gives
            // the improver something to fold.
            const int flags = random() % 5 ? one() : p.flag(random() % 4);
            return random() % 2 ? flags : p.apply(random() % 3 ? plan_op::both : plan_op::either, flags, one());
        };
        // Three of the nine kinds are filters, the step that can be moved past most others.
        switch (kind % 9) {
        case 0:
        case 1:
        case 2: return p.filter(x, {test()});
        case 3: return p.sort(x, {{.step = value(), .descends = bool(random() % 2)}, {any()}});
        case 4: return p.head(x, random() % 100);
        case 5: return p.tail(x, random() % 1000);
        case 6: {
            plan_uses outputs;
            // Outputs are named a to d again, so later steps, joins on a among them, still find
            // their columns.
            for (int i = 0; i < 4; ++i)
                outputs.push_back({.step = value(), .name = tal_sym_intern(std::string(1, char('a' + i)))});
            return p.project(x, outputs);
        }
        case 7: {
            constexpr agg words[] = {agg::count, agg::sum, agg::min, agg::max, agg::first, agg::last, agg::distinct};
            plan_uses keys, totals;
            // None, one or two keys. The body sees i already lowered, so two keys are named a and
            // then b, and a single one is named b.
            for (unsigned i = random() % 3; i--;)
                keys.push_back({.step = value(), .name = tal_sym_intern(i ? "a" : "b")});
            for (int i = 0; i < 3; ++i)
                totals.push_back({.step = value(), .total = words[random() % std::size(words)]});
            return p.group(x, keys, totals);
        }
        default: {
            const int key = p.column("a"), y = p.table(other);
            const unsigned how = random() % 4;
            // Values 0 to 2 stand for a kind of join and 3 for the antijoin. The right side of a
            // join is cut to 5 rows, so a row on the left can match 5 times at most. If a is gone,
            // the error has to be alike everywhere.
            return how == 3 ? p.antijoin(x, y, {{key}}) : p.join(plan_join(how), x, p.head(y, 5), {{key}});
        }
        }
    }
};

TEST(plan, answers_alike_in_one_step_by_step_and_improved) {
    // A failed ASSERT leaves check() but not this loop, hence the test for a fatal failure. The
    // trace names the seed, which is enough to build the same plan again.
    for (unsigned seed = 1; seed <= 200 && !HasFatalFailure(); ++seed) {
        SCOPED_TRACE(seed);
        random_plans(seed).check();
    }
}

} // namespace

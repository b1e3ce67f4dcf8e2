// The table of q's built-in words: one row says all that the rest of the program knows of a word (values/word_row.h).
// Order counts: the first row that carries a wire number is what the number stands for.
#include "ops/groups/aggregate.h"
#include "ops/items/kernels.h"
#include "ops/items/result_type.h"
#include "ops/items/unary.h"
#include "ops/rows/reverse.h"
#include "ops/totals/totals.h"
#include "qlang/behaviour/binary_search.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/behaviour/search.h"
#include "qlang/behaviour/sort.h"
#include "qlang/io/files/file_words.h"
#include "qlang/io/files/set_get.h"
#include "qlang/io/native/plugins.h"
#include "qlang/io/net/handles.h"
#include "qlang/ops/arithmetic.h"
#include "qlang/ops/group_items.h"
#include "qlang/ops/insert.h"
#include "qlang/ops/keying.h"
#include "qlang/ops/like.h"
#include "qlang/ops/matrix_words.h"
#include "qlang/ops/meta.h"
#include "qlang/ops/plain_library.h"
#include "qlang/ops/regular_expressions.h"
#include "qlang/ops/running_words.h"
#include "qlang/ops/sets.h"
#include "qlang/ops/strings.h"
#include "qlang/ops/table_joins.h"
#include "qlang/ops/take.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/ops/total_words.h"
#include "qlang/ops/trap.h"
#include "qlang/ops/vs_sv.h"
#include "qlang/query/fby.h"
#include "qlang/query/select.h"
#include "qlang/run/amend.h"
#include "qlang/run/value_of.h"
#include "qlang/run/views.h"
#include "qlang/session/commands.h"
#include "qlang/session/dot_q.h"
#include "qlang/session/startup.h"
#include "qlang/show/value_text.h"
#include "qlang/values/attribute.h"
#include "qlang/values/globals.h"
#include "qlang/values/match.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"
#include "vec/vec.h"

namespace {

// ---- how a row is written ----------------------------------------------------------------------

constexpr q_op_spec none;

// What is said of a form, in any order, behind its function.
constexpr struct {
} atomic;
// The structs from here on hold no data. What counts is that each has a type of its own, since
// that type picks the overload of say that sets the flag.
constexpr struct {
} texts;
constexpr struct {
} any_thread;
// Brings any_thread with it but not texts. That is why upper, lower and the three trims name both
// each_text and texts, while vs, ss and ssr name only this one.
constexpr struct {
} each_text;
// Brings texts with it, so fills names this alone and has both flags.
constexpr struct {
} keeps_texts;
constexpr struct {
} carriers;
constexpr struct {
} of_table;
// Wraps a function that stands among the facts for another purpose than a plain one. Without the
// wrapper q_raze_spent would be a bare function, and say would store it in plain1 instead of
// spends1.
template <class F>
struct spends { // tables
    F f;
};
// Deduces F from an argument taken by value, so a function's name decays to a pointer.
// spends{q_unite_spent} thus becomes spends<tal_binary_fn>, which is the type that say looks for.
template <class F>
spends(F) -> spends<F>;
using enum q_enum_use;

// A fact finds its overload by type alone. A new sort of fact needs an overload and a type of its
// own, or its rows do not compile or set another field. spread_of reads this flag later and lets
// it win over the row's family.
constexpr void say(q_op_spec& s, decltype(atomic)) { s.atomic = true; }
constexpr void say(q_op_spec& s, decltype(texts)) { s.texts = true; }
constexpr void say(q_op_spec& s, decltype(any_thread)) { s.any_thread = true; }
constexpr void say(q_op_spec& s, decltype(each_text)) { s.each_text = s.any_thread = true; }
constexpr void say(q_op_spec& s, decltype(keeps_texts)) { s.keeps_texts = s.texts = true; }
constexpr void say(q_op_spec& s, decltype(carriers)) { s.carriers = true; }
constexpr void say(q_op_spec& s, decltype(of_table)) { s.of_table = true; }
constexpr void say(q_op_spec& s, spends<tal_unary_fn> what) { s.spends1 = what.f; }
constexpr void say(q_op_spec& s, spends<tal_binary_fn> what) { s.spends2 = what.f; }
// Bare names such as whole and positions in the rows are values of this enum, brought in by the
// using declaration above. A form has one such field, so of two uses named together the later one
// would stand.
constexpr void say(q_op_spec& s, q_enum_use use) { s.enums = use; }
// A side named here lasts for forms that do not spread atomically, such as the left of like. For
// the others row replaces it with both, unless the row is random.
constexpr void say(q_op_spec& s, q_by_item side) { s.by_item = side; }
// Short for a rule of one total without further steps: agg::max becomes {1, {agg::max}}.
constexpr void say(q_op_spec& s, agg op) { s.by_group = {1, {op}}; }
constexpr void say(q_op_spec& s, const q_group_rule& rule) { s.by_group = rule; }
constexpr void say(q_op_spec& s, tal_op op) { s.op = op; }
constexpr void say(q_op_spec& s, q_sorts way) { s.sorts = way; }
// Saying direct has no effect, as spread_of takes that value to mean that nothing was said.
constexpr void say(q_op_spec& s, q_spread way) { s.spread = way; } // where the family speaks of the other form

// A bare function among the facts ends up here or in the overload below, by its number of
// arguments: plain_any goes to plain1, plain_xrank to plain2.
constexpr void say(q_op_spec& s, tal_unary_fn plain) { s.plain1 = plain; } // a word written in q has no other function
constexpr void say(q_op_spec& s, tal_binary_fn plain) { s.plain2 = plain; }

// The signature of f decides which slot is filled, not the column where the form stands. A
// two-argument function in the first column compiles, but fills f2 of the one-argument form.
constexpr void run(q_op_spec& s, tal_unary_fn f) { s.f1 = f; }
constexpr void run(q_op_spec& s, tal_binary_fn f) { s.f2 = f; }
constexpr void run(q_op_spec& s, tal_vary_fn f) { s.fv = f; }

// Applies the facts from left to right, so where two of them set the same field the last one
// counts. Kind and name are set before them, and no fact changes those.
template <class... Facts>
constexpr q_op_spec form(q_op_source kind, const char* name, const Facts&... facts) {
    q_op_spec s;
    s.kind = kind;
    s.name = name;
    (say(s, facts), ...);
    return s;
}
// f has its own parameter and does not go among the facts, where say would store it as a plain
// function. run accepts three signatures: one argument, two, or an array with its length.
template <class F, class... Facts>
constexpr q_op_spec native(const char* name, F f, const Facts&... facts) {
    q_op_spec s = form(Q_FORM_NATIVE, name, facts...);
    run(s, f);
    return s;
}
// The name given to a form need not be the word of its row: the row % has the form "/", and the
// row mod has the form "%". Looking up a word by the names of forms would therefore find the wrong
// one.
template <class F, class... Facts>
constexpr q_op_spec engine(const char* name, F f, const Facts&... facts) {
    q_op_spec s = native(name, f, facts...);
    s.engine = true;
    return s;
}
// Sets no function, so the slots that run fills keep their defaults. A C++ function can still come
// along as a plain one, as for sublist and wsum.
template <class... Facts>
constexpr q_op_spec qsrc(const char* name, const Facts&... facts) {
    return form(Q_FORM_QSRC, name, facts...);
}
// Puts the name of another row where other forms have their own: not leads to ~ and type to @. The
// facts of that row are not copied here, so an alias states its own.
template <class... Facts>
constexpr q_op_spec alias(const char* row, const Facts&... facts) {
    return form(Q_FORM_ALIAS, row, facts...);
}
// A function of .q that trees know by its name.
template <class... Facts>
constexpr q_op_spec named(const Facts&... facts) {
    // row tests for a missing form by this kind, so a named form in the second column would count
    // as missing there. The table uses it only in the first column, where facts such as plain_med
    // give it content.
    return form(Q_FORM_NONE, nullptr, facts...);
}

// Names for the two flags in q_identity, so that a row does not show a pair of bare trues. The row
// - has false in the place of seeds, and the row of the comma leaves fills out.
constexpr bool seeds = true, fills = true;

// Rows set these by designated initializers, which C++ accepts only in the order of declaration.
// Moving a field breaks the rows that name it with others, such as wire, over, scan and identity
// on +.
struct traits {
    // -1 means that the row carries no number. Words can share one, as # and count share 13, so a
    // number alone does not identify a row.
    int8_t wire = -1;
    // For functions of more than two arguments: 3 for aj and ssr, 4 for wj. Such a row has its
    // function in the first column and none in the second.
    uint8_t arguments = 0;
    // The words that a fold and a running fold with this row's function amount to, sum and sums
    // for +. Null where no word is named: the comma has raze for the fold and nothing for the
    // scan.
    const char *over = nullptr, *scan = nullptr;
    uint8_t nested_fold = 0;
    // row stores the opposite of random, and never marks a random row as working item by item.
    bool side_effect = false, random = false;
    q_iter_id iterator = Q_NO_ITER;
    q_identity identity = {};
};

// Relies on q_family_names being in the order of the enum, because the index of the name becomes
// the value. A name in the wrong place there would give rows another family without any error.
constexpr q_family family_of(std::string_view name) {
    for (size_t i = 0; i < std::size(q_family_names); ++i) {
        if (q_family_names[i] == name) return q_family(i);
    }
    // Q_OPS is constexpr, so its rows are built by the compiler, and a throw that is reached there
    // stops the compilation. A misspelt family in the table is found at build time.
    throw "no such family";
}

// The family speaks of the two-argument form where there is one.
constexpr q_spread spread_of(const q_op_spec& form, q_family family, bool speaks) {
    // What the form says itself goes before the family. The one-argument form of * needs this:
    // first is an aggregate though its row's family is atomic.
    if (form.spread != q_spread::direct) return form.spread;
    // The flag holds whatever the family: floor in the row _ is atomic though that family is none.
    // The family atomic reaches a form only if it speaks of it, so iasc in the row < falls through
    // to direct.
    if (form.atomic || (speaks && family == q_family::atomic)) return q_spread::atomic;
    if (speaks && family == q_family::index) return q_spread::index;
    // Aggregate and map do not ask whether the family speaks of this form, so both forms get them,
    // also a missing one.
    if (family == q_family::aggregate) return q_spread::aggregate;
    return family == q_family::map ? q_spread::map : q_spread::direct;
}

constexpr q_op_row row(const char* name, q_op_class cls, q_op_spec monadic, q_op_spec dyadic, const char* family_name,
                       traits t) {
    const q_family family = family_of(family_name);
    // The one-argument form follows an atomic or index family only when it is alone. reverse under
    // | has a second form beside it and stays direct, while hsym has none and becomes atomic by
    // its family.
    monadic.spread = spread_of(monadic, family, dyadic.kind == Q_FORM_NONE);
    // A missing second form is given a spread as well: that of abs comes out atomic. Only kind
    // tells whether there is a form.
    dyadic.spread = spread_of(dyadic, family, true);
    for (q_op_spec* form : {&monadic, &dyadic}) {
        // Reads the spreads, so they must be settled first, and overwrites a side that the row
        // named. The two-argument = has no atomic flag and still gets both, by its family.
        if (form->spread == q_spread::atomic && !t.random) form->by_item = q_by_item::both;
    }
    // The values match the fields of q_op_row by position. Neighbours of one type, such as over
    // and scan or the two bools before them, can change places without a compile error.
    return {name,          cls,    monadic, dyadic,        t.iterator, family,      !t.random,
            t.side_effect, t.over, t.scan,  t.nested_fold, t.wire,     t.arguments, t.identity};
}
constexpr q_op_row glyph(const char* name, q_op_spec monadic, q_op_spec dyadic, const char* family, traits t = {}) {
    return row(name, Q_OP_GLYPH, monadic, dyadic, family, t);
}
// One function may stand in a row of each class, as min2_fn does for & and for the word and.
// Nothing ties such rows together, so a change to the facts of one does not reach the other.
constexpr q_op_row keyword(const char* name, q_op_spec monadic, q_op_spec dyadic, const char* family, traits t = {}) {
    return row(name, Q_OP_KEYWORD, monadic, dyadic, family, t);
}
// Has no forms; the id is all that it adds. over and scan are keywords with the same ids as / and
// \, but with a form written in q.
constexpr q_op_row iterator(const char* name, q_iter_id id) {
    return row(name, Q_OP_ITERATOR, none, none, "none", {.iterator = id});
}

// ---- totals that are made of others ------------------------------------------------------------

constexpr q_group_rule weighted_sum{1, {agg::sum}, q_wsum_columns, nullptr, q_wsum_steps};
// Two sums, which q_wavg_of turns into one answer; weighted_sum has null in that place because its
// one sum is the answer. For a weighted mean, weights 1 3 on values 10 20 give 70 and 4, hence
// 17.5.
constexpr q_group_rule weighted_mean{2, {agg::sum, agg::sum}, q_wavg_columns, q_wavg_of, q_wavg_steps};
// Over truth values the largest tells whether some are true, the smallest whether all are: 1 0 1
// has the maximum 1 and the minimum 0. So any and all need no total of their own.
constexpr q_group_rule some_true{1, {agg::max}, q_truth_column}, all_true{1, {agg::min}, q_truth_column};

// ---- the table ---------------------------------------------------------------------------------

//  word, one-argument form, two-argument form, family, traits
constexpr q_op_row Q_OPS[] = {
    glyph("+", native("flip", q_flip, texts, carriers), engine("+", add_fn, atomic, tal_op::add), "atomic",
          {.wire = 1, .over = "sum", .scan = "sums", .identity = {q_identity::zero, seeds, fills}}),
    glyph("-", native("neg", q_neg, atomic), engine("-", sub_fn, atomic, tal_op::sub), "atomic",
          {.wire = 2, .identity = {q_identity::zero, false, fills}}),
    glyph("*", native("first", q_first, any_thread, texts, positions, agg::first, q_spread::aggregate),
          engine("*", mul_fn, atomic, tal_op::mul), "atomic",
          {.wire = 3, .over = "prd", .scan = "prds", .identity = {q_identity::one, seeds, fills}}),
    glyph("%", qsrc("reciprocal"), engine("/", div_fn, atomic, tal_op::div), "atomic",
          {.wire = 4, .identity = {q_identity::one}}),
    glyph("<", native("iasc", q_iasc, texts), engine("<", lt_fn, atomic, tal_op::lt), "atomic", {.wire = 9}),
    glyph(">", native("idesc", q_idesc, texts), engine(">", gt_fn, atomic, tal_op::gt), "atomic", {.wire = 10}),
    glyph("<=", none, engine("<=", lte_fn, atomic, tal_op::le), "atomic"),
    glyph(">=", none, engine(">=", gte_fn, atomic, tal_op::ge), "atomic"),
    glyph("=", native("group", q_group, texts), native("==", eq_fn, compared, tal_op::eq), "atomic", {.wire = 8}),
    glyph("<>", none, native("!=", neq_fn, compared, tal_op::ne), "atomic"),
    glyph("#", engine("count", q_count_fn, texts, whole, carriers, agg::count),
          native("take", q_take, texts, positions), "none", {.wire = 13}),
    glyph("_", native("floor", q_floor, atomic), native("drop", q_drop, texts, positions), "none", {.wire = 14}),
    glyph("|", engine("reverse", reverse_fn, any_thread, texts, positions), native("or", max2_fn, atomic, tal_op::max2),
          "atomic", {.wire = 6, .over = "max", .scan = "maxs"}),
    glyph("&", native("where", q_where), native("and", min2_fn, atomic, tal_op::min2), "atomic",
          {.wire = 5, .over = "min", .scan = "mins"}),
    glyph(",", engine("enlist", q_enlist_all, texts, whole, carriers), native("concat", q_join, texts, one_domain),
          "structural", {.wire = 12, .over = "raze", .identity = {q_identity::empty, seeds}}),
    glyph("~", native("not", q_not, atomic), native("match", q_match, texts, whole), "none", {.wire = 15}),
    glyph("^", native("nil?", q_null, q_spread::atomic), native("fill", q_fill, whole), "atomic", {.wire = 7}),
    glyph("!", native("key", q_key, texts, whole, carriers), native("dict", q_bang_or_update, texts, whole, carriers),
          "structural", {.wire = 16}),
    glyph("?", native("distinct", q_distinct, any_thread, texts), native("rand", q_select, texts), "index",
          {.wire = 17, .random = true}),
    glyph("$", engine("string", q_string_fn), native("as", q_dollar, texts, whole, q_by_item::right), "none",
          {.wire = 11}),
    glyph(":", none, native("assign", q_index_assign), "none", {.wire = 0}),
    glyph("@", engine("type", type_fn, texts, whole, carriers), native("at", q_eval_at, texts, whole, carriers), "none",
          {.wire = 18, .side_effect = true}),
    glyph(".", native("value", q_eval_value, texts, whole, carriers),
          native("apply", q_eval_dot, texts, whole, carriers), "none", {.wire = 19, .side_effect = true}),
    keyword("div", none, engine("div", idiv_fn, atomic, tal_op::idiv), "atomic", {.wire = 31}),
    keyword("mod", none, engine("%", mod_fn, atomic, tal_op::mod), "atomic"),
    keyword("xexp", none, native("xexp", pow_fn, atomic), "atomic", {.wire = 32}),
    keyword("xlog", none, native("xlog", xlog_fn, atomic), "atomic"),
    keyword("each", none, qsrc("each"), "none", {.iterator = Q_EACH}),
    keyword("in", none, native("in", q_in, texts, compared, q_by_item::left), "none", {.wire = 23}),
    keyword("and", none, native("and", min2_fn, atomic, tal_op::min2), "atomic", {.wire = 5}),
    keyword("or", none, native("or", max2_fn, atomic, tal_op::max2), "atomic", {.wire = 6}),
    keyword("within", none, native("within", q_within, q_by_item::left), "none", {.wire = 24}),
    keyword("cut", none, native("cut", q_cut, texts), "index"),
    keyword("rotate", none, native("rotate", q_rotate, texts, positions), "index"),
    keyword("sublist", none, qsrc("sublist", plain_sublist), "index"),
    keyword("vs", none, native("vs", q_vs, each_text), "none"),
    keyword("sv", none, native("sv", q_sv, texts), "none"),
    keyword("except", none, native("except", q_except, texts, whole), "rowid"),
    keyword("union", none, native("union", q_union, texts), "rowid"),
    keyword("inter", none, native("sect", q_inter, texts, whole), "rowid"),
    keyword("cross", none, native("cross", q_cross), "structural"),
    keyword("lj", none, native("lj", q_lj, texts), "structural"),
    keyword("ljf", none, native("ljf", q_ljf, texts), "structural"),
    keyword("ij", none, native("ij", q_ij, texts), "structural"),
    keyword("ijf", none, native("ijf", q_ijf, texts), "structural"),
    keyword("uj", none, native("uj", q_uj, texts, spends{q_unite_spent}), "structural"),
    keyword("ujf", none, native("ujf", q_ujf, texts, spends{q_unite_spent}), "structural"),
    keyword("pj", none, native("pj", q_pj, texts), "structural"),
    keyword("asof", none, native("asof", q_asof, texts), "structural"),
    keyword("ej", engine("ej", q_ej, texts), none, "structural", {.arguments = 3}),
    keyword("aj", engine("aj", q_aj, texts), none, "structural", {.arguments = 3}),
    keyword("aj0", engine("aj0", q_aj0, texts), none, "structural", {.arguments = 3}),
    keyword("ajf", engine("ajf", q_ajf, texts), none, "structural", {.arguments = 3}),
    keyword("ajf0", engine("ajf0", q_ajf0, texts), none, "structural", {.arguments = 3}),
    keyword("wj", engine("wj", q_wj, texts), none, "structural", {.arguments = 4}),
    keyword("wj1", engine("wj1", q_wj1, texts), none, "structural", {.arguments = 4}),
    keyword("bin", none, native("bin", q_bin, q_by_item::right), "rowid", {.wire = 26}),
    keyword("binr", none, native("binr", q_binr, q_by_item::right), "rowid", {.wire = 34}),
    keyword("xrank", none, qsrc("xrank", plain_xrank), "rowid"),
    keyword("xbar", none, native("xbar", q_xbar), "atomic"),
    keyword("sums", native("sums", q_sums), none, "map"),
    keyword("prds", native("prds", q_prds), none, "map"),
    keyword("prd", native("prd", q_prd, agg::prd), none, "aggregate", {.wire = 26, .nested_fold = 1}),
    keyword("maxs", native("maxs", q_maxs), none, "map"),
    keyword("mins", native("mins", q_mins), none, "map"),
    keyword("avgs", native("avgs", q_avgs), none, "map"),
    keyword("ratios", native("ratios", q_ratios), none, "map"),
    keyword("wsum", none, qsrc("wsum", weighted_sum, plain_wsum), "aggregate", {.wire = 29}),
    keyword("wavg", none, native("wavg", wavg_fn, weighted_mean), "aggregate", {.wire = 30, .nested_fold = 3}),
    keyword("var", engine("var_pop", var_pop_fn, agg::var), none, "aggregate", {.wire = 42, .nested_fold = 3}),
    keyword("svar", engine("var", var_fn, agg::svar), none, "aggregate", {.nested_fold = 3}),
    keyword("sdev", engine("stddev", stddev_fn, agg::sdev), none, "aggregate", {.nested_fold = 3}),
    keyword("cor", none, engine("pearson_corr", pearson_corr_fn, agg::cor), "aggregate", {.wire = 36}),
    keyword("cov", none, qsrc("cov", agg::cov), "aggregate", {.wire = 35}),
    keyword("scov", none, qsrc("scov", agg::scov), "aggregate"),
    keyword("fby", none, native("fby", q_fby, texts), "none"),
    keyword("msum", none, native("msum", q_msum), "map"),
    keyword("mavg", none, native("mavg", q_mavg), "map"),
    keyword("mmax", none, native("mmax", q_mmax), "map"),
    keyword("mmin", none, native("mmin", q_mmin), "map"),
    keyword("mcount", none, native("mcount", q_mcount), "map"),
    keyword("mdev", none, native("mdev", q_mdev), "map"),
    keyword("ema", none, native("ema", q_ema), "map"),
    keyword("mmu", none, native("mmu", q_mmu), "none"),
    keyword("inv", native("inv", q_inv), none, "none"),
    keyword("lsq", none, native("lsq", q_lsq), "none"),
    keyword("over", none, qsrc("over"), "none", {.iterator = Q_OVER}),
    keyword("scan", none, qsrc("scan"), "none", {.iterator = Q_SCAN}),
    keyword("prior", none, qsrc("prior"), "none", {.iterator = Q_PRIOR}),
    keyword("peach", none, qsrc("peach"), "none", {.iterator = Q_EACH}),
    keyword("not", alias("~", atomic), none, "none"),
    keyword("type", alias("@", whole, carriers), none, "none", {.side_effect = true}),
    keyword("neg", native("neg", q_neg, atomic), none, "atomic", {.wire = 2}),
    keyword("til", native("til", q_til), none, "none", {.wire = 16}),
    keyword("count", engine("count", q_count_fn, texts, whole, carriers, agg::count), none, "none", {.wire = 13}),
    keyword("first", native("first", q_first, any_thread, texts, positions, agg::first), none, "aggregate",
            {.wire = 3}),
    keyword("last", native("last", q_last, any_thread, texts, positions, agg::last), none, "aggregate", {.wire = 24}),
    keyword("xprev", none, native("xprev", q_xprev, texts, positions), "index"),
    keyword("fills", native("fills", q_fills, keeps_texts), none, "map"),
    keyword("where", native("where", q_where), none, "none", {.wire = 5}),
    keyword("reverse", engine("reverse", reverse_fn, any_thread, texts, positions), none, "index", {.wire = 6}),
    keyword("sum", native("sum", q_sum, agg::sum), none, "aggregate", {.wire = 25, .nested_fold = 1}),
    keyword("group", native("group", q_group, texts), none, "rowid", {.wire = 8}),
    keyword("iasc", native("iasc", q_iasc, texts), none, "rowid", {.wire = 9}),
    keyword("idesc", native("idesc", q_idesc, texts), none, "rowid", {.wire = 10}),
    keyword("avg", native("avg", q_avg, agg::avg), none, "aggregate", {.wire = 23, .nested_fold = 2}),
    keyword("floor", native("floor", q_floor, atomic), none, "atomic", {.wire = 14}),
    keyword("key", native("key", q_key, texts, whole, carriers), none, "structural", {.wire = 16}),
    keyword("tables", none, none, "structural"),
    keyword("views", none, none, "structural"),
    keyword("view", native("view", q_view), none, "none"),
    keyword("value", native("value", q_eval_value, texts, whole, carriers), none, "structural", {.wire = 19}),
    keyword("get", native("value", q_eval_value, texts, whole, carriers), none, "structural", {.wire = 19}),
    keyword("set", none, native("set-g", q_setg, texts, whole, carriers), "none", {.side_effect = true}),
    keyword("distinct", native("distinct", q_distinct, any_thread, texts), none, "rowid", {.wire = 17}),
    keyword("string", engine("string", q_string_fn), none, "atomic", {.wire = 11}),
    keyword("upper", engine("upper", q_upper_fn, each_text, texts), none, "atomic"),
    keyword("lower", engine("lower", q_lower_fn, each_text, texts), none, "atomic"),
    keyword("trim", engine("trim", q_trim_fn, each_text, texts), none, "none"),
    keyword("ltrim", engine("ltrim", q_ltrim_fn, each_text, texts), none, "none"),
    keyword("rtrim", engine("rtrim", q_rtrim_fn, each_text, texts), none, "none"),
    keyword("like", none, native("like", q_like, texts, q_by_item::left), "none", {.wire = 25}),
    keyword("ss", none, native("ss", q_ss, each_text), "none", {.wire = 27}),
    keyword("ssr", engine("ssr", q_ssr, each_text), none, "none", {.arguments = 3}),
    keyword("rlike", none, native("rlike", q_rlike, texts, q_by_item::left), "none"),
    keyword("show", engine("show", show_fn, texts, whole, carriers), none, "none", {.side_effect = true}),
    keyword("system", engine("system", q_system_fn), none, "none", {.side_effect = true}),
    keyword("exit", native("exit", q_exit), none, "none", {.wire = 29, .side_effect = true}),
    keyword("meta", engine("meta", q_meta_fn, texts, carriers), none, "structural"),
    keyword("cols", engine("cols", q_cols_fn, texts, carriers), none, "structural"),
    keyword("attr", native("attr", q_attr, texts, whole, carriers), none, "structural"),
    keyword("abs", engine("abs", abs_fn, atomic), none, "atomic", {.wire = 31}),
    keyword("null", native("nil?", q_null), none, "atomic", {.wire = 7}),
    keyword("dev", engine("dev", dev_fn, agg::dev), none, "aggregate", {.wire = 43, .nested_fold = 3}),
    keyword("exp", engine("exp", exp_fn, atomic), none, "atomic", {.wire = 34}),
    keyword("log", engine("log", log_fn, atomic), none, "atomic", {.wire = 33}),
    keyword("max", engine("max", max_fn, agg::max), none, "aggregate", {.wire = 28, .nested_fold = 1}),
    keyword("min", engine("min", min_fn, agg::min), none, "aggregate", {.wire = 27, .nested_fold = 1}),
    keyword("raze", native("raze", q_raze, texts, spends{q_raze_spent}), none, "structural"),
    keyword("enlist", native("enlist", q_enlist_all, texts, whole, carriers), none, "structural", {.wire = 41}),
    keyword("sqrt", engine("sqrt", sqrt_fn, atomic), none, "atomic", {.wire = 32}),
    keyword("sin", native("sin", q_sin, atomic), none, "atomic", {.wire = 35}),
    keyword("cos", native("cos", q_cos, atomic), none, "atomic", {.wire = 37}),
    keyword("tan", native("tan", q_tan, atomic), none, "atomic", {.wire = 39}),
    keyword("asin", native("asin", q_asin, atomic), none, "atomic", {.wire = 36}),
    keyword("acos", native("acos", q_acos, atomic), none, "atomic", {.wire = 38}),
    keyword("atan", native("atan", q_atan, atomic), none, "atomic", {.wire = 40}),
    keyword("signum", native("signum", q_signum), none, "atomic"),
    keyword("ceiling", native("ceiling", q_ceiling, atomic), none, "atomic"),
    keyword("flip", native("flip", q_flip, texts, carriers), none, "structural", {.wire = 1}),
    keyword("keys", native("keys", q_keys, texts, carriers), none, "structural"),
    keyword("fkeys", native("fkeys", q_fkeys, texts), none, "structural"),
    keyword("ungroup", native("ungroup", q_ungroup), none, "structural"),
    keyword("xkey", none, native("xkey", q_xkey, texts), "structural"),
    keyword("xcol", none, qsrc("xcol"), "structural"),
    keyword("xcols", none, qsrc("xcols"), "structural"),
    keyword("xasc", none, qsrc("xasc", plain_xasc, of_table), "rowid"),
    keyword("xdesc", none, qsrc("xdesc", plain_xdesc, of_table), "rowid"),
    keyword("xgroup", none, native("xgroup", q_xgroup, texts), "rowid"),
    keyword("insert", none, native("insert", q_insert, texts), "structural", {.wire = 28, .side_effect = true}),
    keyword("upsert", none, native("upsert", q_upsert, texts, carriers), "structural", {.side_effect = true}),
    keyword("any", named(some_true, plain_any), none, "aggregate"),
    keyword("all", named(all_true, plain_all), none, "aggregate"),
    keyword("hopen", native("hopen", q_hopen), none, "none", {.wire = 44, .side_effect = true}),
    keyword("hclose", native("hclose", q_hclose), none, "none", {.side_effect = true}),
    glyph("0:", native("read0", q_read0), native("file-text", q_io_filetext, texts), "none",
          {.wire = 20, .side_effect = true}),
    glyph("1:", native("read1", q_read1), native("file-binary", q_io_filebinary), "none",
          {.wire = 21, .side_effect = true}),
    glyph("2:", none, native("dynamic-load", q_dl), "none", {.wire = 22, .side_effect = true}),
    keyword("hsym", native("hsym", q_hsym), none, "atomic"),
    keyword("read0", native("read0", q_read0), none, "none", {.wire = 20, .side_effect = true}),
    keyword("read1", native("read1", q_read1), none, "none", {.wire = 21, .side_effect = true}),
    keyword("hdel", native("hdel", q_hdel), none, "none", {.side_effect = true}),
    keyword("getenv", native("getenv", q_getenv), none, "none", {.wire = 30}),
    keyword("setenv", none, native("setenv", q_setenv), "none", {.wire = 33, .side_effect = true}),
    keyword("gtime", native("gtime", q_gtime), none, "atomic"),
    keyword("ltime", native("ltime", q_ltime), none, "atomic"),
    iterator("'", Q_EACH),
    iterator("/", Q_OVER),
    iterator("\\", Q_SCAN),
    iterator("':", Q_PRIOR),
    iterator("/:", Q_EACH_RIGHT),
    iterator("\\:", Q_EACH_LEFT),
    row("med", Q_OP_LIBRARY, named(agg::med, plain_med), none, "aggregate", {}),
    row("differ", Q_OP_LIBRARY, named(plain_differ), none, "none", {}),
    row("rank", Q_OP_LIBRARY, named(plain_rank), none, "none", {}),
    row("rand", Q_OP_LIBRARY, named(plain_rand), none, "none", {.random = true}),
    row("asc", Q_OP_LIBRARY, named(q_sorts::upwards, plain_asc), none, "none", {}),
    row("desc", Q_OP_LIBRARY, named(q_sorts::downwards, plain_desc), none, "none", {}),
};

// Hands the table over while static objects are initialized. C++ does not fix the order of that
// across source files, so an initializer elsewhere cannot count on q_word_rows being set.
// Everything here has internal linkage, which makes this assignment the table's only way out.
[[maybe_unused]] const bool installed = (q_word_rows = Q_OPS, true);

} // namespace

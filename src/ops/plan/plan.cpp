/*
 * Builds plans step by step and tells what can be known of them before they run. The building
 * methods check their arguments and hand a step to `add()`, which appends it and returns its
 * number; a negative number means it was refused, and building on it is refused in turn. Steps
 * name their inputs by such numbers, so the steps form a graph in which one may be read several
 * times. The later methods walk that graph from a root down to foretell columns, types and row
 * counts, or to print it.
 */
#include "ops/plan/plan.h"

#include <algorithm>

#include "ops/items/cast.h"
#include "ops/plan/run.h"
#include "ops/rows/parts.h"

// The values follow the order in which the fields are declared. A field added to plan_step must be
// added here too: one at the end that is forgotten would silently get its default in the copy.
// What is held by shared pointer is shared between both.
plan_step plan_step::copy() const {
    return {op,     {tables[0], tables[1]},
            uses,   value.share(),
            name,   count,
            from,   kind,
            called, unary,
            binary, type,
            rows,   running,
            near,   phrase,
            origin, sees_all,
            depth};
}

// ---- steps -------------------------------------------------------------------------------------------------

int plan::add(plan_step&& step) {
    // Sets what follows from the inputs before the step goes in: its depth, whether it sees all
    // rows, and the names and types of its columns. The inputs have to be in the plan already.
    step.depth = 1;
    bool fits = true;
    step.sees_all = step.op == plan_op::phrase;
    each_input(step, [&](int input) {
        const plan_step& below = steps[size_t(input)];
        step.depth = std::max(step.depth, below.depth + 1);
        // The mark of a phrase climbs through values up to the step over tables that uses them,
        // and ends there: a filter with a phrase in its test has it, a sort above that filter
        // doesn't get it from there.
        step.sees_all |= below.sees_all && !makes_table(below.op);
    });
    if (makes_table(step.op)) {
        // Just as many tables are checked as the op takes, since a filter or sort has -1 in the
        // second place. This is where a refused table is caught for the building methods below.
        for (int i = 0; i < opcode(step.op).inputs; ++i) fits &= step.tables[i] >= 0;
    }
    // The walks further down call themselves once per level, so this limit bounds them as well. A
    // value that failed to be made, such as the list of bounds in a window join, is turned away
    // here too.
    if (!fits || step.depth > deepest || step.value.failed()) return refused;
    if (step.op == plan_op::project || step.op == plan_op::group) {
        for (size_t i = 0; i < step.uses.size(); ++i) {
            plan_use& use = step.uses[i];
            use.name = name_of(step, i);
            // Looks into the table below, so it has to come after the check that there is one. A
            // count without a step starts from type 0.
            use.type = use.step < 0 ? int8_t(0) : type(step.tables[0], use.step);
            if (use.total) use.type = aggregate_type(*use.total, use.type);
        }
    }
    // The vector may move its items when it grows. Numbers of steps outlast an `add()`, references
    // to them don't.
    steps.push_back(std::move(step));
    return size() - 1;
}

// A value that was refused, where one is needed.
bool plan::is_unfit(const plan_uses& uses) {
    // A use without a total differs from agg::count as well, so a key without a step is unfit;
    // only a count may do without.
    return std::ranges::any_of(uses, [](const plan_use& use) { return use.step < 0 && use.total != agg::count; });
}

int plan::column(int64_t name) { return add({.op = plan_op::column, .name = name}); }
int plan::row_number() { return add({.op = plan_op::row_number}); }
int plan::constant(tal_t* value) { return add({.op = plan_op::constant, .value = share(value)}); }

int plan::phrase(plan_phrase value, const std::vector<int>& columns) {
    plan_uses uses;
    for (const int column : columns) uses.push_back({column});
    if (is_unfit(uses)) return refused;
    return add({.op = plan_op::phrase,
                .uses = std::move(uses),
                .phrase = std::make_shared<const plan_phrase>(std::move(value))});
}

// The list is cut to what the op takes before it is checked, so an unused `y` or `z` can't cause a
// refusal. For NEG just `x` is left.
int plan::apply(plan_op op, int x, int y, int z) {
    plan_uses uses{{x}, {y}, {z}};
    uses.resize(size_t(opcode(op).inputs));
    return is_unfit(uses) ? refused : add({.op = op, .uses = std::move(uses)});
}
// The type of the result has to come from the caller: `type()` passes it on and doesn't try the
// function.
int plan::call(const char* name, ref (*word)(tal_t*), int x, int8_t type) {
    return x < 0 ? refused : add({.op = plan_op::call, .uses = {{x}}, .called = name, .unary = word, .type = type});
}
int plan::call(const char* name, ref (*word)(tal_t*, tal_t*), int x, int whole, int8_t type) {
    if (x < 0 || whole < 0) return refused;
    return add({.op = plan_op::call, .uses = {{x}, {whole}}, .called = name, .binary = word, .type = type});
}

int plan::table(tal_t* table) { return add({.op = plan_op::table, .value = share(table)}); }

// Limits the table to some of its rows; `rows_of()` counts these then, not the whole table.
int plan::table(tal_t* table, const row_set& rows) {
    return add({.op = plan_op::table, .value = share(table), .rows = std::make_shared<const row_set>(rows.share())});
}

int plan::filter(int table, const std::vector<int>& tests) {
    plan_uses uses;
    for (const int test : tests) uses.push_back({test});
    return is_unfit(uses) ? refused : add({.op = plan_op::filter, .tables = {table, -1}, .uses = std::move(uses)});
}
int plan::sort(int table, plan_uses keys) {
    if (keys.empty() || keys.size() > size_t(key_limit) || is_unfit(keys)) return refused;
    return add({.op = plan_op::sort, .tables = {table, -1}, .uses = std::move(keys)});
}
// Keys and totals share one list, parted by `count`: two keys and three totals make five uses, of
// which uses[2] is the first total. Without keys there is a single group.
int plan::group(int table, plan_uses keys, plan_uses totals) {
    const size_t count = keys.size();
    if (count > size_t(key_limit) || totals.size() > size_t(aggregate_limit)) return refused;
    keys.insert(keys.end(), totals.begin(), totals.end());
    if (is_unfit(keys)) return refused;
    return add({.op = plan_op::group, .tables = {table, -1}, .uses = std::move(keys), .count = int64_t(count)});
}
int plan::first_rows(int table, plan_uses keys) {
    if (keys.empty() || keys.size() > size_t(key_limit) || is_unfit(keys)) return refused;
    const int64_t count = int64_t(keys.size());
    return add({.op = plan_op::first_rows, .tables = {table, -1}, .uses = std::move(keys), .count = count});
}
int plan::project(int table, plan_uses columns, int64_t for_sort) {
    if (is_unfit(columns)) return refused;
    return add({.op = plan_op::project, .tables = {table, -1}, .uses = std::move(columns), .count = for_sort});
}
int plan::join(plan_join kind, int left, int right, plan_uses keys) {
    if (keys.empty() || keys.size() > size_t(key_limit) || is_unfit(keys)) return refused;
    return add({.op = plan_op::join, .tables = {left, right}, .uses = std::move(keys), .kind = kind});
}
int plan::antijoin(int left, int right, plan_uses keys) {
    if (keys.empty() || keys.size() > size_t(key_limit) || is_unfit(keys)) return refused;
    return add({.op = plan_op::antijoin, .tables = {left, right}, .uses = std::move(keys)});
}
// Keys go before totals, with `count` as the border, and the two bounds travel as a list in
// `value`. One key at least is needed, because run_window_join passes the last one apart and asks
// for `count - 1` others.
int plan::window_join(int left, int right, plan_uses keys, const ref& low, const ref& high, plan_uses totals,
                      bool prevailing) {
    const size_t count = keys.size();
    keys.insert(keys.end(), totals.begin(), totals.end());
    if (count == 0 || count > size_t(key_limit) || is_unfit(keys)) return refused;
    return add({.op = plan_op::window_join,
                .tables = {left, right},
                .uses = std::move(keys),
                .value = tal_list_of(low.share(), high.share()),
                .count = int64_t(count),
                .running = prevailing});
}
// A negative number of rows is taken as none.
int plan::head(int table, int64_t rows, int64_t from) {
    return add({.op = plan_op::head, .tables = {table, -1}, .count = std::max<int64_t>(rows, 0), .from = from});
}
int plan::tail(int table, int64_t rows) {
    return add({.op = plan_op::tail, .tables = {table, -1}, .count = std::max<int64_t>(rows, 0)});
}

// The uses are partition keys, order keys and calls, in this order. `count` marks just the end of
// the first part; run_window knows the calls by their words.
int plan::window(int table, plan_uses keys, plan_uses order, plan_uses calls, bool running) {
    const size_t count = keys.size();
    if (count > size_t(key_limit) || order.size() > size_t(key_limit)) return refused;
    keys.insert(keys.end(), order.begin(), order.end());
    // Checked before the calls are added, since a call may have no step.
    if (is_unfit(keys)) return refused;
    for (size_t i = 0; i < calls.size(); ++i) {
        // The number is the place among the calls, named ones included: if only the second of two
        // has no name, it becomes _w1.
        if (calls[i].name < 0) calls[i].name = tal_sym_intern("_w" + std::to_string(i));
    }
    keys.insert(keys.end(), calls.begin(), calls.end());
    return add({.op = plan_op::window,
                .tables = {table, -1},
                .uses = std::move(keys),
                .count = int64_t(count),
                .running = running});
}
// Becomes two steps, a grouping and the pivot over it. The numbers are checked before `type()` is
// asked, because nothing has gone through `add()` yet.
int plan::pivot(int table, plan_uses index, int across, plan_use total) {
    const int8_t cells = table >= 0 && total.step >= 0 ? type(table, total.step) : int8_t(0);
    const bool narrow = cells == TAL_B8 || cells == TAL_I16 || cells == TAL_I32;
    if (total.total == agg::sum && narrow) { // such sums are longs here
        const auto long_items = [](tal_t* x) { return cast_items(TAL_I64, x); };
        // The cast goes in below the total, so the items are longs before they are summed.
        total.step = call("LONG", long_items, total.step, TAL_I64);
    }
    // The column that goes across becomes the last key: index a with across b groups by a and b,
    // and the total follows. If the grouping is refused, so is the pivot.
    index.push_back({.step = across});
    return add({.op = plan_op::pivot, .tables = {group(table, std::move(index), {total}), -1}});
}
int plan::nearest(int table, nearest_query wanted) {
    // `k` is repeated in `count`, where `rows_of()` and `text()` look for head, tail and nearest
    // alike.
    return add({.op = plan_op::nearest,
                .tables = {table, -1},
                .count = wanted.k,
                .near = std::make_shared<const nearest_query>(std::move(wanted))});
}

// Counts for each step how often it is read by the steps that can be reached from the root. The
// root itself has 1, and what can't be reached has 0.
std::vector<int> plan::readers(int root) const {
    std::vector<int> count(steps.size());
    auto walk = [&](auto&& self, int step) -> void {
        // Counts each arrival but goes down only at the first. The inputs of a shared step would
        // otherwise be counted again for each of its readers.
        if (count[size_t(step)]++) return;
        each_input(steps[size_t(step)], [&](int input) { self(self, input); });
    };
    if (root >= 0) walk(walk, root);
    return count;
}

// ---- what is known of the results --------------------------------------------------------------------------

int64_t plan::name_of(const plan_step& s, size_t place) const {
    static constexpr const char* suffixes[] = {
        "_count",      "_sum",     "_prod",   "_mean", "_min", "_max", "_first", "_last",     "",     "",    "_median",
        "_stddev_pop", "_var_pop", "_stddev", "_var",  "",     "_cov", "_scov",  "_distinct", "_top", "_bot"};
    // The suffixes are looked up by the number of the total, so both lists must have the same
    // order and length; this checks the length.
    static_assert(std::size(suffixes) == size_t(agg::bot) + 1);
    const plan_use& use = s.uses[place];
    if (use.name >= 0) return use.name;
    const plan_step* of = use.step >= 0 ? &steps[size_t(use.step)] : nullptr;
    const bool column = of && of->op == plan_op::column;
    if (column && !use.total) return of->name;
    // Totals are counted from the first total on: with two keys, a total over an expression in
    // place 3 starts with _e1.
    const size_t number = use.total ? place - size_t(s.count) : place;
    std::string name = column ? std::string(tal_sym_text(of->name)) : "_e" + std::to_string(number);
    if (use.total) name += suffixes[size_t(*use.total)];
    return tal_sym_intern(name);
}

// A key without `other` has the same name on both sides. Only plain columns count: a key that is
// computed hides no column of the right table.
bool plan::is_right_key(const plan_uses& keys, int64_t name) const {
    return std::ranges::any_of(keys, [&](const plan_use& use) {
        const plan_step& key = steps[size_t(use.other < 0 ? use.step : use.other)];
        return key.op == plan_op::column && key.name == name;
    });
}

// f(name, type) for the columns of a step, until it says true. A type is 0 where it cannot be told.
static bool any_column(const plan& p, int step, const std::function<bool(int64_t name, int8_t type)>& f) {
    const plan_step& s = p[step];
    switch (opcode(s.op).columns) {
    case plan_columns::own:
        // A value that is no table has no columns to offer, and the loop doesn't start.
        for (int64_t c = 0; s.value->type == TAL_TABLE && c < tal_table_ncols(s.value); ++c) {
            if (f(tal_table_col_name(s.value, c), type_of_items(tal_table_get_col_idx(s.value, c)))) return true;
        }
        return false;
    case plan_columns::made:
        return std::ranges::any_of(s.uses, [&](const plan_use& use) { return f(use.name, use.type); });
    case plan_columns::more:
        if (any_column(p, s.tables[0], f)) return true; // those of the left table come first
        if (s.op == plan_op::nearest) return f(tal_sym_intern("_dist"), TAL_F64);
        if (s.op == plan_op::join)
            return any_column(p, s.tables[1], [&](int64_t name, int8_t type) {
                // Must leave out the same columns as run_join does, or the plan would foretell
                // columns that the result lacks.
                return !p.is_right_key(s.uses, name) && f(name, type);
            });
        // For windows and window joins. The keys among their uses have neither word nor total and
        // add no column; the types of the others aren't told.
        return std::ranges::any_of(s.uses,
                                   [&](const plan_use& use) { return (use.word || use.total) && f(use.name, 0); });
    case plan_columns::same: return any_column(p, s.tables[0], f);
    case plan_columns::unknown: break;
    }
    // Name -1 says that there may be columns nobody can name. What to make of it is up to `f`:
    // `has_column()` takes it for a yes, `columns()` gives up.
    return f(-1, 0);
}

// The first column of that name decides, so in a join the left table goes before the right one. A
// name that isn't found gives 0, just as an unknown type does.
static int8_t column_type(const plan& p, int table, int64_t name) {
    int8_t found = 0;
    any_column(p, table, [&](int64_t column, int8_t type) { return column == name && (found = type, true); });
    return found;
}

bool plan::has_column(int table, int64_t name) const {
    return any_column(*this, table, [&](int64_t column, int8_t) { return column == name || column < 0; });
}

// A table without rows that shows the names and types of the result. It is an empty reference when
// some column can't be told, and an error when making it failed.
ref plan::columns(int table) const {
    ref out = tal_table_new(8);
    const bool unknown = any_column(*this, table, [&](int64_t name, int8_t type) {
        const bool known = name >= 0 && type > 0 && (type <= TAL_TIME || type == TAL_STR);
        if (!known) return true;
        const ref none = tal_vec_new(type, 0);
        out = none.failed() ? none.share() : tal_table_add_col(std::move(out), name, none);
        return out.failed();
    });
    // The walk also stops when making a column failed, so this has to be told apart from a column
    // that is unknown.
    return unknown && !out.failed() ? ref() : std::move(out);
}

// Works from the inputs up and notes the type of each step, where -1 is not yet asked and 0 can't
// be told. Without these notes a sum of x with itself, summed with itself again and so on, would
// double the work at each level.
int8_t plan::type(int table, int value) const {
    if (steps[size_t(value)].op == plan_op::column) return column_type(*this, table, steps[size_t(value)].name);
    std::vector<int8_t> known(steps.size(), -1);
    auto find = [&](auto&& self, int step) -> int8_t {
        // Stays valid through the calls below, because `known` has its full size from the start.
        int8_t& type = known[size_t(step)];
        if (type >= 0) return type;
        const plan_step& s = steps[size_t(step)];
        if (s.op == plan_op::column) return type = column_type(*this, table, s.name);
        // Single values have the negative of the type that a vector of them has; the sign is
        // dropped to get the type of the items.
        if (s.op == plan_op::constant) return type = int8_t(std::abs(s.value->type));
        if (s.op == plan_op::phrase || s.op == plan_op::row_number) return type = 0;
        if (s.op == plan_op::call) return type = s.type;
        if (s.op == plan_op::choose) {
            const int8_t yes = self(self, s.uses[1].step), no = self(self, s.uses[2].step);
            // Both branches matter only if the condition is of booleans. A pair of types that
            // don't go together gives 0.
            const int8_t either = self(self, s.uses[0].step) == TAL_B8 ? int8_t(type_of_either(yes, no)) : int8_t(0);
            return type = std::max<int8_t>(either, 0);
        }
        const int8_t x = self(self, s.uses[0].step), y = s.uses.size() > 1 ? self(self, s.uses[1].step) : int8_t(0);
        // Of something unknown the answer may be an error.
        return type = x ? opcode(s.op).type(x, y) : int8_t(0);
    };
    return find(find, value);
}

// A rough guess, for steps over tables only. A filter over 1000 rows counts as 500, a grouping of
// these as 50, and a head of 20 over that as 20. Joins go by their left table alone, and few rows
// may be divided down to 0.
int64_t plan::rows_of(int step) const {
    const plan_step& s = steps[size_t(step)];
    if (s.op == plan_op::table)
        return s.rows ? s.rows->count() : s.value->type == TAL_TABLE ? tal_table_nrows(s.value) : 0;
    if (s.op == plan_op::group && !s.count) return 1;
    const int64_t rows = rows_of(s.tables[0]) / opcode(s.op).rows_to_one;
    const bool counted = s.op == plan_op::head || s.op == plan_op::tail || s.op == plan_op::nearest;
    return counted ? std::min(s.count, rows) : rows;
}

// ---- as text -----------------------------------------------------------------------------------------------

namespace {

// By window_word.
constexpr const char* window_words[] = {"ROW_NUMBER", "RANK",  "DENSE_RANK", "NTILE", "SUM",   "AVG",  "MIN",
                                        "MAX",        "COUNT", "LAG",        "LEAD",  "FIRST", "LAST", "NTH"};
// The words are looked up by number, so a new window_word needs its text at the same place.
static_assert(std::size(window_words) == size_t(window_word::nth) + 1);

// Single values are written out, but vectors, lists and guids only by their type, so that a large
// constant doesn't flood the plan.
std::string text_of_constant(const tal_t* x) {
    if (x->type == -TAL_SYM) return "`" + std::string(tal_sym_text(x->i64));
    if (x->type == -TAL_B8) return x->u8 ? "true" : "false";
    if (x->type == -TAL_F64 || x->type == -TAL_F32 || x->type == -TAL_DATETIME) {
        char digits[32];
        // Fifteen digits with sign, point and exponent stay well within the 32 characters.
        snprintf(digits, sizeof digits, "%.15g", x->f64);
        return digits;
    }
    // Types of one byte are read from `u8`, the rest from `i64`.
    if (tal_is_atom(x) && x->type >= -TAL_TIME && x->type != -TAL_GUID)
        return std::to_string(x->type == -TAL_U8 || x->type == -TAL_CHARV ? x->u8 : x->i64);
    return std::string(tal_type_name(x->type)) + (tal_is_vector(x) ? " of " + std::to_string(x->len) : "");
}

} // namespace

// Steps over tables get a line each, indented by two spaces per level, with their expressions
// written inside the brackets. Both walks mark what they wrote in `shown`.
std::string plan::text(int root) const {
    std::string out = "=== Query Plan ===\n";
    std::vector<uint8_t> shown(steps.size());
    auto value = [&](auto&& self, int step) -> std::string {
        const plan_step& s = steps[size_t(step)];
        if (s.op == plan_op::column) return std::string(tal_sym_text(s.name));
        if (s.op == plan_op::constant) return text_of_constant(s.value);
        if (s.op == plan_op::row_number) return opcode(s.op).name;
        std::string text = s.called ? s.called : opcode(s.op).name;
        // An expression that is shared and more than three levels deep is written out once and
        // shortened after that; the text could otherwise double with each level of sharing.
        if (std::exchange(shown[size_t(step)], 1) && s.depth > 3) return text + "(...)"; // it stands there already
        text += "(";
        for (const plan_use& use : s.uses) text += (&use == s.uses.data() ? "" : ", ") + self(self, use.step);
        return text + ")";
    };
    auto walk = [&](auto&& self, int step, size_t depth) -> void {
        const plan_step& s = steps[size_t(step)];
        out.append(2 * depth, ' ');
        out += opcode(s.op).name;
        std::string details;
        const auto add = [&](const std::string& more) { details += (details.empty() ? "" : ", ") + more; };
        if (s.op == plan_op::table) add("table");
        if (s.op == plan_op::nearest)
            add(s.near->index ? "index of " + std::to_string(s.near->index->size()) + " vectors"
                              : std::string(tal_sym_text(s.near->column)));
        if (s.op == plan_op::window && s.running) add("running");
        // The offset appears only when it isn't 0, as in N=10 from 5.
        if (s.op == plan_op::head || s.op == plan_op::tail || s.op == plan_op::nearest)
            add("N=" + std::to_string(s.count) + (s.from ? " from " + std::to_string(s.from) : ""));
        if (s.op == plan_op::join) {
            // In the order of plan_join, on which run_join relies too.
            static constexpr const char* kinds[] = {"inner", "left", "full", "as-of", "inner as-of"};
            add(kinds[size_t(s.kind)]);
        }
        for (const plan_use& use : s.uses) {
            // A count may have no step, and then nothing follows its name.
            std::string text = use.step >= 0 ? value(value, use.step) : "";
            if (use.other >= 0) text += "=" + value(value, use.other);
            if (use.word) text = std::string(window_words[size_t(*use.word)]) + "(" + text + ")";
            if (use.total || use.word || s.op == plan_op::project)
                text = std::string(tal_sym_text(use.name)) + ":" + text;
            add(text + (use.descends ? " desc" : ""));
        }
        if (!details.empty()) out += "(" + details + ")";
        // A guess of 0 is left out, as it may just be a small number divided down.
        if (const int64_t rows = rows_of(step)) out += " ~" + std::to_string(rows) + " rows";
        out += "\n";
        // A table that is read twice gets its line both times, but what lies below it is shown
        // only under the first.
        if (std::exchange(shown[size_t(step)], 1)) return;
        for (const int table : s.tables) {
            if (table >= 0) self(self, table, depth + 1);
        }
    };
    // For a root that was refused only the two frame lines are left.
    if (root >= 0) walk(walk, root, 0);
    return out + "==================\n";
}

// Tables in parts: a plan reads the columns that it names, of the parts whose keys may meet its conditions, and where it can
// without a copy.
#include "ops/rows/parts.h"

#include <algorithm>
#include <numeric>

#include "ops/plan/run.h"

namespace {

// All columns that a step names, or one that it stands on.
std::vector<int64_t> names_in(const plan& steps, int root) {
    std::vector<int64_t> names;
    const std::vector<int> readers = steps.readers(root);
    for (int s = 0; s < int(readers.size()); ++s) {
        if (readers[size_t(s)] && steps[s].op == plan_op::column) names.push_back(steps[s].name);
    }
    return names;
}

// What others are given of a table's columns as they are, when the columns of a step are given to somebody.
enum class given : uint8_t { nothing, named, all };
given given_of(const plan& steps, const plan_step& table, int step, given out) {
    const plan_step& s = steps[step];
    if (&s == &table) return out;
    const bool made = opcode(s.op).columns == plan_columns::made;
    const bool shares = s.op == plan_op::project && std::ranges::all_of(s.uses, [&](const plan_use& use) {
                            return steps[use.step].op == plan_op::column;
                        });
    if (opcode(s.op).columns == plan_columns::more) out = given::all;
    else if (made) out = shares && out != given::nothing ? given::named : given::nothing;
    given most = given::nothing;
    for (const int input : s.tables) {
        if (input >= 0) most = std::max(most, given_of(steps, table, input, out));
    }
    return most;
}

// The filters right above a table, the lowest first. A phrase in one of them has to see all rows.
std::vector<const plan_step*> filters_above(const plan& steps, const std::vector<int>& readers,
                                            const plan_step* table) {
    std::vector<const plan_step*> filters;
    for (int s = 0; s < int(readers.size()); ++s) { // who reads a step was added behind it
        const plan_step& above = steps[s];
        if (!readers[size_t(s)] || above.tables[0] < 0 || &steps[above.tables[0]] != table) continue;
        const bool sees_all = std::ranges::any_of(
            above.uses, [&](const plan_use& use) { return use.step >= 0 && steps[use.step].sees_all; });
        if (above.op != plan_op::filter || sees_all || readers[size_t(above.tables[0])] > 1) break;
        filters.push_back(table = &above);
    }
    return filters;
}

// Keeps the parts that conditions leave which look at nothing but keys.
failure choose_parts(plan_run& run, const plan_step& table, std::vector<int64_t>* parts) {
    const ref keys = part_keys_of(table.value);
    if (keys.failed() || tal_table_ncols(keys) == 0) return keys.failed() ? failure(keys.share()) : failure();
    const plan_rows all(keys.share());
    row_values values(run, all);
    const auto is_key = [&](int64_t name) { return tal_table_find_col(keys, name) >= 0; };
    for (const plan_step* filter : filters_above(run.steps, run.steps.readers(run.root), &table)) {
        for (const plan_use& use : filter->uses) {
            if (!std::ranges::all_of(names_in(run.steps, use.step), is_key)) continue;
            const ref test = values.column(use.step);
            if (test.failed()) return test.share();
            std::erase_if(*parts, [&](int64_t p) { return test->type == TAL_B8 && !tal_data<uint8_t>(test)[p]; });
        }
    }
    return {};
}

} // namespace

ref plan_run::read_parts(const plan_step& table) {
    std::vector<int64_t> rows;
    if (failure problem = rows_of_parts(table.value, &rows)) return problem;
    std::vector<int64_t> parts(rows.size());
    std::iota(parts.begin(), parts.end(), 0);
    if (!steps.numbers_rows()) { // those count the rows of all parts
        if (failure problem = choose_parts(*this, table, &parts)) return problem;
    }
    const given out = given_of(steps, table, root, given::all);
    const std::vector<int64_t> names = names_in(steps, root);
    const auto is_read = [&](int64_t name) { return out == given::all || std::ranges::count(names, name) > 0; };
    if (!pieces) pieces = std::make_unique<columns_in_pieces>();
    return join_parts(table.value, rows, parts, is_read, out == given::nothing ? pieces.get() : nullptr);
}

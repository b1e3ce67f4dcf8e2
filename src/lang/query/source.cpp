/*
 * Describes what stands after `from:` as steps of the caller's plan, so that an inner select or
 * join is not first evaluated to a table. rows_of_source has to accept a form before `open` is
 * called: `open` takes names, joins and dictionaries apart without testing them again. It then
 * recurses, with each side of a join and each inner select adding to the same plan. When it
 * answers false, the steps made so far stay behind, so the plan is to be given up.
 */
#include "lang/query/source.h"

#include "lang/query/functions.h"
#include "lang/query/select.h"
#include "lang/reader.h"

namespace {

const tal_t* word_at(const talric_place& place, const tal_t* form) {
    const tal_t* head = form->type == TAL_LIST && form->len > 1 ? tal_items(form)[0] : nullptr;
    // A name bound at this place, such as a local called `select`, hides the engine's word; the
    // form is then an ordinary call.
    const bool own = head && is_name(head) && tal_is_bound_at(place, head->i64);
    return own ? nullptr : word_of_call(form);
}

tal_t* dictionary_of(const tal_t* form) { return tal_items(form)[1]->type == TAL_DICT ? tal_items(form)[1] : nullptr; }

} // namespace

int64_t rows_of_source(const talric_place& place, tal_t* form) {
    if (is_name(form)) {
        const ref table = tal_value_at(place, form);
        return table && table->type == TAL_TABLE ? tal_table_nrows(table) : -1;
    }
    // Nested queries recurse, so a short stack counts as a form that cannot be read here.
    const tal_t* word = tal_stack_is_short() ? nullptr : word_at(place, form);
    if (!word) return -1;
    if (word == tal_lang_builtin("select")) {
        const tal_t* dictionary = dictionary_of(form);
        tal_t* from = dictionary ? tal_dict_probe_sym_borrowed(dictionary, tal_sym_intern("from")) : nullptr;
        return from ? rows_of_source(place, from) : -1;
    }
    if (!join_of(word)) return -1;
    int64_t rows = 0;
    for (tal_t* side : items<tal_t*>(form).subspan(1)) {
        if (side->type == TAL_SYM) continue; // the keys
        const int64_t more = rows_of_source(place, side);
        // One side that cannot be read refuses the whole join. Otherwise sides add up: 3000 and
        // 500 rows give 3500.
        if (more < 0) return -1;
        rows += more;
    }
    return rows;
}

// `rows` needs the step and table of `from`, which exist only once that is open, hence the
// optional.
struct query_source::inner_query {
    talric_query query;
    query_source from;
    std::optional<query_steps> rows;

    inner_query(const talric_place& place, plan& steps) : query{"select", place}, from(place, steps) {}
};

query_source::query_source(const talric_place& place, plan& steps) : place(place), steps(steps) {}
// Defined here because inner_query has to be complete where its unique_ptr is destroyed.
query_source::~query_source() = default;

bool query_source::open_join(tal_t* form, read_join join) {
    std::vector<tal_t*> args;
    for (tal_t* side : items<tal_t*>(form).subspan(1)) {
        // The keys get an entry too, though it is never opened, so that `sides` and `args` share
        // their indexes. The entries also own the tables that `args` borrows.
        query_source& given = *sides.emplace_back(std::make_unique<query_source>(place, steps));
        if (side->type != TAL_SYM && !given.open(side)) return false;
        args.push_back(given.table ? given.table.get() : side);
    }
    if (join.open(args.data(), int64_t(args.size()))) return false;
    // The keys may come first: the two tables are then at 1 and 2, else at 0 and 1.
    const size_t first = args[0]->type == TAL_TABLE ? 0 : 1;
    step = join.describe(steps, sides[first]->step, sides[first + 1]->step);
    return step >= 0;
}

bool query_source::open(tal_t* form) {
    if (is_name(form)) {
        table = tal_value_at(place, form);
        step = steps.table(table);
        return true;
    }
    const tal_t* word = word_at(place, form);
    if (std::optional<read_join> join = join_of(word)) {
        if (!open_join(form, std::move(*join))) return false;
    } else {
        tal_t* dictionary = dictionary_of(form);
        inner = std::make_unique<inner_query>(place, steps);
        talric_query& query = inner->query;
        if (query.read(&dictionary, 1) || query.nearest || !inner->from.open(query.from)) return false;
        const int before = steps.size();
        // Functions can be written out only now that the columns of the source are known. If some
        // are still called, the form has to be evaluated by itself.
        if (write_out_functions(query, inner->from.table) || query.calls_by_row) return false;
        inner->rows.emplace(query, steps, inner->from.step, inner->from.table);
        if (describe_select(query, *inner->rows, &step) || step < 0) return false;
        // Rows are numbered as they lie in a table, not as a query answers them.
        if (!is_name(query.from) && steps.numbers_rows(before)) return false;
    }
    // The outer query looks its names up in this table of columns; without it nothing can be
    // described on top.
    table = steps.columns(step);
    return table && !table.failed();
}

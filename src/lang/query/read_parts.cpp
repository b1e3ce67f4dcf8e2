/*
 * Cuts a table that is kept in parts down to the plain table that one query needs. The candidates
 * begin as all parts; unless rows are numbered, the conditions on keys are then run as a small
 * filter plan over the table of keys, and the parts that pass replace the list. join_parts gets
 * this list together with a test of column names. The query keeps its conditions, so a part too
 * many only costs time, while a part too few would lose rows.
 */
#include "lang/query/read_parts.h"

#include <algorithm>
#include <numeric>

#include "lang/query/steps.h"
#include "ops/rows/parts.h"
#include "vec/sym.h"

namespace {

// Whether a form names the column, quoted or within a vector too.
bool names(const tal_t* form, int64_t column) {
    // `where` and `by` may be absent, and what is absent names nothing.
    if (!form) return false;
    if (form->type == -TAL_SYM) {
        const int64_t* segments;
        // A dotted name counts for its first segment too: a.b names the columns a.b and a, but not
        // b.
        const bool dotted = tal_sym_is_dotted(form->i64) && tal_sym_segs(form->i64, &segments) > 1;
        return form->i64 == column || (dotted && segments[0] == column);
    }
    if (form->type == TAL_SYM) {
        for (int64_t i = 0; i < form->len; ++i) {
            if (tal_sym_at(form, i) == column) return true;
        }
        return false;
    }
    if (form->type == TAL_DICT) return names(tal_dict_keys(form), column) || names(tal_dict_vals(form), column);
    return form->type == TAL_LIST &&
           std::any_of(tal_items(form), tal_items(form) + form->len, [&](const tal_t* x) { return names(x, column); });
}

// Without outputs nothing lists the columns of the answer, so each one counts as read.
bool is_read(const talric_query& query, int64_t column) {
    const auto read = [&](const named_form& output) { return names(output.form, column); };
    return query.outputs.empty() || names(query.where, column) || names(query.by, column) ||
           std::any_of(query.outputs.begin(), query.outputs.end(), read) ||
           std::any_of(query.sorts.begin(), query.sorts.end(), read);
}

// Conditions on nothing but keys are asked of the keys, once for each part.
failure choose_parts(const talric_query& query, const tal_t* table, std::vector<int64_t>* parts) {
    const ref keys = part_keys_of(table);
    if (keys.failed()) return keys.share();
    // One that looks at all rows, such as (> size (avg size)), needs them.
    if (!query.where || tal_table_ncols(keys) == 0 || !looks_at_keys(table, table, query.where)) return {};
    // An `and` is taken apart, so that with a key `date` the condition (and (> date 5) (> price
    // 50)) still chooses by date; the test of price is passed over, which can only leave more
    // parts.
    std::vector<tal_t*> tests = {query.where};
    const tal_t* word = word_of_call(query.where);
    if (word && std::string_view(tal_fn_name(word)) == "and")
        tests.assign(tal_items(query.where) + 1, tal_items(query.where) + query.where->len);
    plan steps;
    talric_query asked{query.word, query.place};
    query_steps left(asked, steps, steps.table(keys), keys);
    for (tal_t* test : tests) {
        if (!looks_at_keys(table, keys, test)) continue;
        // Each call filters what the one before left in `left.rows`, so the tests add up.
        asked.where = test;
        if (failure problem = left.where()) return problem;
    }
    const plan_rows found = left.run_rows(left.rows);
    const ref numbers = found.failed() ? found.table.share() : found.rows.numbers();
    if (numbers.failed()) return numbers.share();
    // Row n of the keys stands for part n: when rows 1 and 3 pass, the parts are 1 and 3.
    parts->assign(tal_data<int64_t>(numbers), tal_data<int64_t>(numbers) + numbers->len);
    return {};
}

// The parts whose keys may meet the conditions.
failure open_parts(const talric_query& query, const tal_t* table, std::vector<int64_t>* rows,
                   std::vector<int64_t>* parts) {
    if (failure problem = rows_of_parts(table, rows)) return problem;
    parts->resize(rows->size());
    // Three parts give 0, 1, 2. This list stands when choose_parts returns early.
    std::iota(parts->begin(), parts->end(), 0);
    // The rows of an index are those of the whole table, and `i` numbers them.
    const int64_t row_number = tal_sym_intern("i");
    // Leaving out a first part of 100 rows would turn row 100 into row 0.
    const bool numbered =
        query.nearest || names(query.where, row_number) || names(query.by, row_number) ||
        std::ranges::any_of(query.outputs, [&](const named_form& x) { return names(x.form, row_number); });
    return numbered ? failure() : choose_parts(query, table, parts);
}

} // namespace

ref read_parts(const talric_query& query, tal_t* table, columns_in_pieces* pieces) {
    std::vector<int64_t> rows, parts;
    if (failure problem = open_parts(query, table, &rows, &parts)) return problem;
    return join_parts(
        table, rows, parts, [&](int64_t name) { return query.nearest || is_read(query, name); }, pieces);
}

// Functions that somebody wrote, in the phrases of a query. A call such as `(g price)` is replaced by what the function
// says, with its arguments in their places: then `if` looks at each row, a total at the column, and words mean what they
// mean in queries. What cannot be written out, such as a function that calls itself or sets a global, is called row by
// row (by_row.h), or with the columns where it asks for a total of them.
#pragma once

#include "lang/query/query.h"
#include "lang/run_state.h"

// Changes the query's phrases, which talric_query::as_written gives back.
failure write_out_functions(talric_query& query, const tal_t* table);

// Asks with the phrases written out. When that fails, the places in the functions are not known: they are found by
// asking once more as it was written.
template <class F>
ref ask_written_out(talric_query& query, const tal_t* table, F&& ask) {
    if (failure problem = write_out_functions(query, table)) return problem;
    const size_t before = talric_trace_length();
    ref answer = ask();
    if (!answer.failed() || query.written_out.empty() || query.calls_by_row) return answer;
    query.restore();
    const size_t first = talric_trace_length();
    const ref again = ask();
    const bool same = again.failed() && std::string_view(tal_err_code(again)) == tal_err_code(answer) &&
                      std::string_view(tal_error_msg(again)) == tal_error_msg(answer);
    if (same) talric_trace_cut(before, first);
    else talric_trace_cut(first);
    return answer;
}

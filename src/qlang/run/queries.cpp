// Queries as nodes, and what `first`, `last` and `count` say of their rows.
#include "qlang/run/queries.h"

#include <algorithm>

#include "qlang/run/call.h"
#include "qlang/run/debugger.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/function_values.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/values/word_values.h"

namespace {

// The cast is unchecked: n must have been built as a query_node.
const query_node& as_query(const q_node& n) { return static_cast<const query_node&>(n); }

// Hands over the frame's pointer, not a copy, so the result must not outlive the frame. An empty
// slot reads as an empty answer.
q_locals_now in_frame(tal_t** locals) {
    constexpr auto read = [](void* all, int slot) -> q_out {
        tal_t* const x = static_cast<tal_t**>(all)[slot];
        return x ? look_at(x) : q_out{};
    };
    return {read, locals};
}

// Runs the query in full. args holds one value per kid after the first, with the table in args[0].
val rows_of(const q_node& query, tal_t** args) {
    const int n = query.count - 1;
    const bool by_name = args[0] && args[0]->type < 0; // which nobody has been asked about
    const q_for_now asked(q_few_asked, !by_name && static_cast<const query_node&>(query).known);
    q_works(query);
    ref answer = q_catch_full([&] { return q_call_native(query.value, args, n); });
    // A null answer becomes a type error, so callers can test failed() without a null check.
    if (!answer) answer = q_err(Q_ERR_TYPE);
    return answer.failed() ? val(q_dbg_filter(std::move(answer), query.value, args, n)) : q_unboxed(std::move(answer));
}

// Most arguments are constants, which are given as they are.
val run_query(const q_node& self, const q_node& query, tal_t** locals) {
    // Owns the computed arguments until the query is done, also on an early return; args merely
    // borrows from here or from constant nodes.
    ref made[q_most_clauses];
    tal_t* args[q_most_clauses];
    // Goes from last to first, so the table at i == 1 comes after the other clauses and part_for
    // finds them already in made and args.
    for (int i = query.count - 1; i > 0; --i) {
        const q_node& kid = *query.kids[i];
        if (kid.kind != Q_RUN_CONST) {
            val v =
                i == 1 && as_query(query).reads_part ? run::part_for(query, made, args, locals) : q_run(kid, locals);
            if (v.failed()) return v;
            made[i - 1] = std::move(v).box();
        }
        args[i - 1] = kid.kind == Q_RUN_CONST ? kid.value : made[i - 1].get();
    }
    // What is known of the query does not hold where its part was put into other clauses.
    const bool others = as_query(query).reads_part && as_query(query).known &&
                        std::any_of(made + 1, std::end(made), [](const ref& x) { return bool(x); });
    // An empty answer means the shortcut did not apply or failed, and the whole query then runs on
    // the same arguments.
    val answer = others ? val() : run::ask_few(self, args[0], in_frame(locals));
    return answer.is(val::none) ? run::answer_query(self, args) : std::move(answer);
}

} // namespace

bool run::updates_own(const q_node& query, tal_t* table, q_locals_now locals) {
    if (!as_query(query).known || tal_interrupted() || tal_parallel_flag) return false;
    return q_update_own(as_query(query), table, locals);
}

// An error is dropped for an empty answer, so the caller cannot tell it from a query that does not
// qualify.
val run::read_few(const q_node& n, tal_t* table, q_locals_now locals) {
    const bool plain = n.run == run::query && as_query(n).known && !tal_interrupted() && !tal_parallel_flag;
    val items = plain ? q_read_few(as_query(n), table, locals) : val();
    return items.failed() ? val() : std::move(items);
}
// n is a query, or a word around one in kids[1], whose number then says which end is wanted.
val run::ask_few(const q_node& n, tal_t* table, q_locals_now locals, int64_t* row) {
    const bool whole = n.run != end_of_query;
    const query_node& query = as_query(whole ? n : *n.kids[1]);
    if (!query.known || tal_interrupted() || tal_parallel_flag) return {};
    val answer = q_catch_full([&] {
        val some = q_ask_few(query, table, locals, whole ? q_end::none : q_end(n.number), row);
        if (whole || !some.is(val::none)) return some;
        // The word had no shortcut of its own, so the rows are fetched the quick way and the word
        // is applied to them. row is not passed on here.
        some = q_ask_few(query, table, locals, q_end::none, nullptr);
        return some.is(val::none) || some.failed() ? val() : q_ask_word(n.value, &some, 1);
    });
    // Errors are hidden, which lets run_query take the ordinary path and report them from there.
    return answer.failed() ? val() : std::move(answer);
}

q_out run::query(const q_node& self, tal_t** locals) {
    // After an update in place the local itself is the answer; otherwise the query runs as usual.
    if (self.slot >= 0 && updates_own(self, locals[self.slot], in_frame(locals))) return val::from(locals[self.slot]);
    return run_query(self, self, locals);
}
// Same body as query, but a separate runner: read_few and is_end_of_query compare with run::query
// and so pass over these nodes.
q_out run::query_of_part(const q_node& self, tal_t** locals) { return run_query(self, self, locals); }
q_out run::end_of_query(const q_node& self, tal_t** locals) { return run_query(self, *self.kids[1], locals); }

bool run::is_end_of_query(const q_node& n, int64_t* end) {
    constexpr const char* words[] = {"first", "last", "count"}; // as q_end
    const q_node& query = *n.kids[1];
    if (query.run != run::query || query.count != 5 || query.value != q_registry_lookup(q_glyph_sym('?'), 2))
        return false;
    // The position in words becomes *end: `last` gives 1. Another word leaves 3 there, so *end
    // counts only when the answer is true.
    const auto* const word =
        std::ranges::find_if(words, [&](auto* name) { return n.value == q_registry_lookup_name(name, 1); });
    *end = word - words;
    return word != std::end(words);
}

bool run::has_plain_clauses(const q_node& n) {
    const auto is_constant = [](const q_node* kid) { return kid->kind == Q_RUN_CONST; };
    // Five kids are the head, the table and three clauses. The table in kids[1] may be computed,
    // so the test starts at kids[2].
    return n.count == 5 && std::all_of(n.kids + 2, n.kids + n.count, is_constant);
}
bool run::is_plain_update(const q_node& n) {
    return n.value == q_registry_lookup(q_glyph_sym('!'), 2) && has_plain_clauses(n);
}

bool run::gives_row_of_local(const q_node& n) {
    // The runner is tested first, since only then is kids[1] known to be a query with a table in
    // its own kids[1].
    return n.run == end_of_query && q_end(n.number) != q_end::count && n.kids[1]->kids[1]->kind == Q_RUN_LOCAL;
}

// args belong to the inner query even when n is the word around it; the word is applied to the
// rows afterwards, and failed rows are answered without it.
val run::answer_query(const q_node& n, tal_t** args) {
    if (n.run != end_of_query) return rows_of(n, args);
    const q_node& query = *n.kids[1];
    const ref rows = rows_of(query, args).box();
    if (rows.failed()) return val(rows.share());
    tal_t* given[] = {rows};
    q_works(n);
    return q_unboxed(q_apply_row(n.value, n.row, given, 1));
}

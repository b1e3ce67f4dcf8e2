// (window {from: t part: sym order: time frame: 'running funcs: {total: (sum size)}}): the table with a column for each
// function, which looks at the rows of its row's partition.
#include "lang/query/query.h"
#include "lang/reader.h"
#include "lang/values.h"
#include "ops/plan/plan.h"
#include "vec/sym.h"

namespace {

// The text of the error in tal_window_fn spells this limit out, so the two have to change
// together.
constexpr int64_t calls_max = 32;

constexpr std::pair<std::string_view, window_word> words[] = {
    {"sum", window_word::sum},     {"avg", window_word::avg},     {"min", window_word::min},  {"max", window_word::max},
    {"count", window_word::count}, {"first", window_word::first}, {"last", window_word::last}};

ref wrong(const char* text) { return tal_error("domain", "window: %s", text); }

failure find_column(const tal_t* table, int64_t name) {
    if (tal_table_find_col(table, name) >= 0) return {};
    return tal_error("domain", "window: no column '%s'", std::string(tal_sym_text(name)).c_str());
}

// A name, or a vector of them; anything else names no column.
failure read_keys(const tal_t* table, const tal_t* given, plan& steps, plan_uses* out) {
    // A clause that is absent gives no names and is no error. For `order:` that leaves the list
    // empty, which read_call hears of as `ordered` being false.
    std::vector<int64_t> names;
    if (given && is_name(given)) names.push_back(given->i64);
    for (int64_t i = 0; given && given->type == TAL_SYM && i < given->len; ++i) names.push_back(tal_sym_at(given, i));
    for (const int64_t name : names) {
        if (tal_sym_text(name).empty() || int64_t(out->size()) == query_columns_max) continue;
        if (failure problem = find_column(table, name)) return problem;
        out->push_back({.step = steps.column(name)});
    }
    return {};
}

// The call is matched as it stands and not evaluated: its head and input are read as names. So
// (sum size) is accepted, while (sum (* size 2)) is refused because its input is a list.
failure read_call(const tal_t* table, const tal_t* form, int64_t entry, bool ordered, plan& steps, plan_use* out) {
    if (form->type != TAL_LIST || form->len < 2)
        return tal_error("domain",
                         "window: `funcs:` value must be a function call like (min v), got wrong shape at entry %lld",
                         (long long)entry);
    const tal_t *head = tal_items(form)[0], *input = tal_items(form)[1];
    if (head->type != -TAL_SYM) return wrong("function name must be a symbol");
    const std::string_view name = tal_sym_text(head->i64);
    if (name.empty()) return wrong("unknown function");
    const auto* known =
        std::find_if(std::begin(words), std::end(words), [&](auto& word) { return word.first == name; });
    if (known == std::end(words))
        return tal_error("domain", "window: unsupported window function '%s'", std::string(name).c_str());
    out->word = known->second;
    // Which row is first or last depends on how a partition is sorted; the other words can do
    // without an order.
    if (!ordered && (out->word == window_word::first || out->word == window_word::last))
        return wrong("first/last require order:");
    if (input->type != -TAL_SYM) return wrong("function input must be a column name symbol");
    if (tal_sym_text(input->i64).empty()) return wrong("unknown input column");
    // The step is added before the column is looked up. On an error the caller returns at once,
    // and the plan is dropped with it.
    out->step = steps.column(input->i64);
    return find_column(table, input->i64);
}

} // namespace

ref tal_window_fn(tal_t** args, int64_t n, const talric_place& place) {
    if (n < 1) return tal_error("arity", "window: expects a query dict, got %lld args", (long long)n);
    const tal_t* dict = args[0];
    if (dict->type != TAL_DICT) return tal_error("type", "window: argument must be a dict, got %s", type_name(dict));
    // The dict keeps ownership of what this finds, so the pointers hold only as long as the dict
    // does. Null means that the clause is not there.
    const auto clause = [&](const char* name) { return tal_dict_probe_sym_borrowed(dict, tal_sym_intern(name)); };
    tal_t* from = clause("from");
    if (!from) return wrong("missing `from:` clause");
    // Only `from:` is evaluated. The other clauses are read just as they stand in the dict.
    ref table = tal_eval_at(place, from);
    if (table.failed()) return table;
    if (table->type != TAL_TABLE)
        return tal_error("type", "window: `from:` must evaluate to a table, got %s", type_name(table));
    const tal_t* funcs = clause("funcs");
    if (!funcs || funcs->type != TAL_DICT) return wrong("missing or invalid `funcs:` clause (must be a dict)");
    const int64_t count = tal_dict_len(funcs);
    // The count has to be checked before it becomes the size of `calls` below.
    if (count < 1 || count > calls_max)
        return tal_error("domain", "window: `funcs:` must have 1-32 entries, got %lld", (long long)count);
    bool running = false;
    if (const tal_t* given = clause("frame")) {
        // A frame that is no symbol is read as "?", which matches neither word and so ends in the
        // same error as an unknown name. Without the clause, `running` stays false and the frame
        // is the whole partition.
        const std::string_view text = given->type == -TAL_SYM ? tal_sym_text(given->i64) : "?";
        running = text == "running";
        if (!running && text != "whole" && !text.empty()) return wrong("frame must be 'whole or 'running");
    }
    plan steps;
    // `calls` has its full length from the start, as each entry is filled in place by its index.
    plan_uses keys, order, calls{size_t(count)};
    if (failure problem = read_keys(table, clause("part"), steps, &keys)) return problem;
    // The order is read before the functions, because read_call must know whether there is one.
    if (failure problem = read_keys(table, clause("order"), steps, &order)) return problem;
    for (int64_t i = 0; i < count; ++i) {
        plan_use& call = calls[size_t(i)];
        // Function and name are paired by their position in the dict. Both refs live for one turn
        // of the loop, and what the plan needs from them is copied out as steps and numbers.
        const ref form = collection_elem(tal_dict_vals(funcs), i), name = collection_elem(tal_dict_keys(funcs), i);
        if (failure problem = read_call(table, form, i, !order.empty(), steps, &call)) return problem;
        if (name->type == -TAL_SYM) call.name = name->i64;
    }
    // Every clause has been read by now, so a query with a wrong one fails before the plan runs,
    // though `from:` has been evaluated.
    return steps.run(steps.window(steps.table(table), std::move(keys), std::move(order), std::move(calls), running));
}

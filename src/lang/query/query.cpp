// Phrases are lowered as functions of the columns that they name.
#include "lang/query/query.h"

#include <algorithm>

#include "lang/evaluate.h"
#include "lang/query/words.h"
#include "lang/reader.h"
#include "lang/values.h"
#include "ops/items/temporal.h"
#include "ops/rows/collect.h"
#include "ops/rows/column.h"
#include "ops/rows/parts.h"
#include "vec/sym.h"

bool talric_query_plain = false;
int64_t talric_query_improved_from = 1000;

namespace {

constexpr int64_t most_keys = 256;

int64_t row_number() { return tal_sym_intern("i"); }

} // namespace

// ---- the dictionary ----------------------------------------------------------------------------------------

failure talric_query::read(tal_t** args, int64_t n) {
    // The clauses are kept as plain pointers into the dictionary, which therefore has to outlive
    // the query.
    if (n < 1) return tal_error("arity", "%s: expects a query dict, got %lld args", word, (long long)n);
    const tal_t* dict = args[0];
    if (dict->type != TAL_DICT) return tal_error("type", "%s: query must be a dict, got %s", word, type_name(dict));
    const tal_t *keys = tal_dict_keys(dict), *values = tal_dict_vals(dict);
    // A dictionary of another shape counts as having no entries, and so ends in the error about
    // the missing `from:`.
    const int64_t entries = keys->type == TAL_SYM && values->type == TAL_LIST ? keys->len : 0;
    const bool selects = std::string_view(word) == "select";
    for (int64_t i = 0; i < entries; ++i) {
        const int64_t name = tal_sym_at(keys, i);
        tal_t* value = tal_items(values)[i];
        const std::string_view text = tal_sym_text(name);
        // The first of repeated clauses wins. `take`, `nearest`, `asc` and `desc` are clauses of a
        // select alone; for other words they fall through and become outputs of that name.
        if (text == "from") from = from ? from : value;
        else if (text == "where") where = where ? where : value;
        else if (text == "by") by = by ? by : value;
        else if (selects && text == "take") take = take ? take : value;
        else if (selects && text == "nearest") nearest = nearest ? nearest : value;
        else if (selects && (text == "asc" || text == "desc")) sorts.push_back({name, value});
        else outputs.push_back({name, value});
    }
    if (!from) return tal_error("domain", "%s: missing `from:` clause", word);
    if (entries > most_keys) return tal_error("domain", "%s clause has too many keys", word);
    return {};
}

ref talric_query::source() const {
    ref known = is_name(from) ? tal_value_at(place, from) : ref();
    return known ? std::move(known) : eval(from); // which tells why there is none
}

// Finds the form by its address, not by its content; one that was never rewritten comes back as it
// is.
const tal_t* talric_query::as_written(const tal_t* form) const {
    for (const auto& [changed, read] : written_out) {
        if (changed.get() == form) return read;
    }
    return form;
}

void talric_query::restore() {
    const auto back = [this](tal_t*& form) { form = const_cast<tal_t*>(as_written(form)); };
    back(where);
    back(by);
    for (named_form& output : outputs) back(output.form);
    // Has to come last: `written_out` owns the rewritten forms, and until the lines above have run
    // the clauses may still point to them.
    written_out.clear();
}

failure query_target::open(const char* word, ref given) {
    if (given.failed()) return given;
    value = std::move(given);
    // A table given by value has no global to be written back to, so `name` is set only after this
    // line.
    if (value->type != -TAL_SYM) return replace(value, without_parts(value));
    name = value->i64;
    if (failure problem = replace(answer, tal_sym(name))) return problem; // once all is done nothing may fail
    tal_t* held = tal_env_get(name);
    if (!held) {
        const bool updates = std::string_view(word) == "update";
        return tal_error("domain", updates ? "%s: `from:` symbol is unbound" : "%s: target symbol is unbound", word);
    }
    value = without_parts(held);
    return value.failed() ? failure(value.share()) : failure();
}

// Empties the global for the time of the change, so that its reference doesn't keep the table
// shared. The global must not be read until the destructor has filled it again.
void query_target::take() {
    talric_global* place = name < 0 || tal_sym_is_reserved(name) ? nullptr : tal_env_global(name);
    // The addresses differ if without_parts made another table or the global was set anew; then
    // the global keeps its value and finish stores the result with tal_env_set.
    taken = place && place->value.get() == value.get() && !tal_is_side_by_side();
    if (taken) place->value = ref();
}

// Runs on success and failure alike: it puts back the changed table if finish stored one in
// `value`, else the one that was taken.
query_target::~query_target() {
    if (taken) tal_env_global(name)->value = std::move(value);
}

ref query_target::finish(ref changed) {
    // On failure `value` is left alone, so the destructor gives the global its old table. Without
    // a global the changed table itself is the answer; otherwise the answer is the symbol.
    if (changed.failed() || name < 0) return changed;
    if (tal_is_side_by_side()) return tal_error("access", "no changes of globals side by side");
    value = std::move(changed);
    // A taken global is filled by the destructor, so there is nothing to set here.
    if (!taken) {
        if (failure problem = tal_env_set(name, value)) return problem;
    }
    return std::move(answer);
}

// ---- phrases -----------------------------------------------------------------------------------------------

bool names_column(const tal_t* table, const tal_t* form) {
    return form->type == -TAL_SYM && tal_table_find_col(table, form->i64) >= 0;
}

namespace {

// Words that only queries know, by the engine's word that does it.
constexpr std::pair<std::string_view, const char*> query_words[] = {
    {"year", "yyyy"}, {"month", "mm"},      {"day", "dd"},        {"hour", "hh"},
    {"second", "ss"}, {"dayofweek", "dow"}, {"dayofyear", "doy"}, {"median", "med"}};

// A word of the user comes before the words of queries: whoever binds `year` gets their own. A
// head that is no symbol, such as a function value, stands for itself, and an unknown name gives
// null.
tal_t* bound_word(const tal_t* name) {
    if (name->type != -TAL_SYM) return const_cast<tal_t*>(name);
    if (tal_t* known = tal_env_get(name->i64)) return known;
    for (auto [called, word] : query_words) {
        if (tal_sym_text(name->i64) == called) return tal_lang_builtin(word);
    }
    return nullptr;
}

// The form as it is lowered: a quoted column is the column. Collects the columns that it names. Inside of a function
// words mean what they mean elsewhere.
struct column_names {
    const tal_t* table;
    bool numbers_rows;
    std::vector<int64_t>& found;

    // Keeps each name once, in the order of first mention. That order becomes the parameters of
    // the phrase's function, and values must be passed in the same order.
    void add(int64_t name) const {
        if (std::find(found.begin(), found.end(), name) == found.end()) found.push_back(name);
    }
    ref look(tal_t* x, bool in_function = false) const {
        if (x->type == -TAL_SYM) {
            const int64_t name = tal_env_root(x->i64);
            const bool dotted = name != x->i64;
            const bool column = tal_table_find_col(table, name) >= 0;
            if (!column && !(numbers_rows && is_name(x) && name == row_number())) return share(x);
            // A dotted name on a column of moments may stand for a call, which is then looked at
            // in its turn. An empty result means there is no such call, and the name stays dotted.
            if (column && dotted && is_name(x) && has_moments(type_of_items(tal_table_get_col(table, name)))) {
                if (const ref call = in_whole_units(x)) return call.failed() ? call.share() : look(call);
            }
            add(name);
            // A quoted column is turned into a plain name, so that it reads the parameter of the
            // function made around it.
            return is_name(x) ? share(x) : tal_sym(x->i64);
        }
        if (x->type != TAL_LIST || x->len == 0) return share(x);
        if (tal_stack_is_short()) return tal_error("limit", "eval depth exceeded");
        // What a rewrite returns is looked at again, since it can hold columns and further calls.
        // Forms inside of a function are not rewritten.
        if (const ref other = in_function ? ref() : in_engine_words(x))
            return other.failed() ? other.share() : look(other);
        if (const ref other = in_function ? ref() : total_of_rows(table, x))
            return other.failed() ? other.share() : look(other);
        tal_t* head = tal_items(x)[0];
        tal_t* word = bound_word(head);
        // Quoted content is left whole, and columns within it are not collected.
        if (word && is_function(word) && std::string_view(tal_fn_name(word)) == "quote") return share(x);
        // A head that names a function is no column, whatever the table has.
        ref made = tal_list_new(x->len);
        // The function value takes the place of its name, so a parameter can't hide it: in (sum
        // sum) on a table with a column `sum`, the head stays the function and the argument is the
        // column.
        ref called = word && is_function(word) ? share(word) : look(head, in_function);
        // Set after the head and before the arguments, so that it holds for the parameters and
        // body of the `fn` but not for its neighbours, as the flag is passed by value.
        in_function |= head->type == -TAL_SYM && word == tal_lang_builtin("fn"); // not one of in_engine_words
        if (called.failed()) return called;
        made = tal_list_push(std::move(made), std::move(called));
        for (int64_t i = 1; i < x->len && !made.failed(); ++i) {
            ref part = look(tal_items(x)[i], in_function);
            if (part.failed()) return part;
            made = tal_list_push(std::move(made), std::move(part));
        }
        return made;
    }
};

} // namespace

phrase::phrase(const talric_query& query, const tal_t* table, tal_t* form) : form(form) {
    // Any other form is a constant: with no function and no column, value() returns the form
    // itself.
    if (form->type != -TAL_SYM && form->type != TAL_LIST) return;
    // `i` numbers the rows only if nothing else has that name: no column, no global and no local
    // where the query stands.
    const bool numbers_rows = tal_table_find_col(table, row_number()) < 0 && !tal_env_get(row_number()) &&
                              !tal_is_bound_at(query.place, row_number());
    ref lowered = column_names{table, numbers_rows, columns}.look(form);
    if (lowered.failed()) {
        // A constructor can't return the error, so it is kept in place of the function and value()
        // hands it out.
        function = std::move(lowered);
        return;
    }
    // A bare `price` needs no function, since its column is the value. `time.hour` is different:
    // the symbol isn't the collected column `time`, so a function is made for it.
    plain_column = lowered->type == -TAL_SYM && columns.size() == 1 && lowered->i64 == columns[0];
    if (plain_column || (lowered->type == -TAL_SYM && !is_name(lowered))) return;
    // In effect (* price size) becomes (fn [price size] (* price size)), evaluated once here and
    // then called with the columns.
    ref names = symbol_vector(columns);
    const ref made = tal_list_of(share(tal_lang_builtin("fn")), std::move(names), std::move(lowered));
    function = made.failed() ? made.share() : query.eval(made);
}

bool phrase::is_row_number() const { return plain_column && columns[0] == row_number(); }

// `given` must hold a value for each entry of `columns`, in that order.
ref phrase::value(const phrase_rows& rows, const std::vector<tal_t*>& given) const {
    if (!function) return share(plain_column ? given[0] : form);
    if (function.failed()) return function.share();
    // Stays in force until the call returns, so the function runs with `rows` as its surroundings.
    const phrase_scope scope(rows);
    return call_fn(function, given.data(), int64_t(given.size()));
}

// Gives null unless the call has at least one argument and its head is a built-in of the types
// from unary to vary; callers may read item 1 without a further test.
const tal_t* word_of_call(const tal_t* form) {
    if (form->type != TAL_LIST || form->len < 2) return nullptr;
    const tal_t* word = bound_word(tal_items(form)[0]);
    return word && word->type >= TAL_UNARY && word->type <= TAL_VARY ? word : nullptr;
}

// ---- order -------------------------------------------------------------------------------------------------

failure query_order::open(const talric_query& query) {
    // Keys keep the order in which they are written: asc: [a b] desc: c sorts by a, then b, both
    // rising, then by c falling.
    for (const named_form& sort : query.sorts) {
        const bool descends = tal_sym_text(sort.name) == "desc";
        if (sort.form->type == -TAL_SYM) keys.emplace_back(sort.form->i64, descends);
        else if (sort.form->type == TAL_SYM) {
            for (int64_t i = 0; i < sort.form->len; ++i) keys.emplace_back(tal_sym_at(sort.form, i), descends);
        } else {
            return tal_error("domain", "select: asc/desc value must be a column name or symbol list, got %s",
                             tal_type_name(sort.form->type));
        }
    }
    if (int64_t(keys.size()) > query_columns_max)
        return tal_error("limit", "select: at most 16 sort columns, got %lld", (long long)keys.size());
    if (!query.take || query.nearest) return {}; // there it says how many are near
    const ref given = query.eval(query.take);
    if (given.failed()) return given.share();
    takes = true;
    // Two integers in a vector are a start and an amount; a single atom is an amount, which counts
    // from the end if negative.
    range = (given->type == TAL_I64 || given->type == TAL_I32) && given->len == 2;
    if (range) {
        const column_view view(given);
        start = view.integer(0), count = view.integer(1);
        if (count < 0)
            return tal_error("length", "take: range amount must be non-negative, got %lld", (long long)count);
    } else if (given->type == -TAL_I64 || given->type == -TAL_I32) {
        count = given->type == -TAL_I64 ? given->i64 : given->i32;
    } else {
        return tal_error("domain", "select: `take:` must be an integer atom or a 2-element integer range, got %s",
                         type_name(given));
    }
    return {};
}

int query_order::taken(plan& steps, int rows) const {
    // The lowest integer has no positive counterpart, so the largest one takes its place instead
    // of overflowing.
    const auto last = [&](int64_t n) { return steps.tail(rows, n == INT64_MIN ? INT64_MAX : -n); };
    // Of ten rows, [-5 2] takes the last five and then two of them, rows 5 and 6 counted from 0;
    // [3 2] skips three and gives rows 3 and 4. A plain -3 gives the last three rows.
    if (range) return start < 0 ? steps.head(last(start), count) : steps.head(rows, count, start);
    return !takes ? rows : count < 0 ? last(count) : steps.head(rows, count);
}

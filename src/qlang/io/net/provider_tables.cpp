// What q's verbs on tables ask of providers.
#include "qlang/io/net/providers.h"

#include <algorithm>

#include "qlang/run/debugger.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/items.h"
#include "vec/vec.h"

namespace {

// What find_table makes of a full name: the provider, kept alive as long as this is, and the name
// by which its hooks know the table.
struct far_table {
    q_provider_ref at;
    ref name; // over there
};

failure find_table(int64_t name, far_table* out) {
    const q_vl_spec spec = q_handles_vl(tal_sym_text(name));
    // The name has to lead to a table, not just to a provider. The two kinds named here are
    // refused even then.
    if (!spec.names_table() || spec.kind == Q_VL_QFORK || spec.kind == Q_VL_QSPAWN) return q_err(Q_ERR_DOMAIN);
    if (failure problem = q_provider_live(spec, &out->at)) return problem;
    out->name = tal_sym(tal_sym_intern(spec.table));
    // The symbol is handed back so that a failure to make it reaches the caller like any other
    // problem. A good one counts as no problem.
    return out->name.share();
}

// The name of the table that x stands for: x may be a carrier, the name of one, or that name itself.
int64_t table_named_by(tal_t* x) { // -1 for none
    if (q_provider_carrier_is(x)) return q_type_coord_sym(x);
    if (!x || x->type != -TAL_SYM) return -1;
    // A symbol that is itself a provider's name is taken as it stands, before any variable is
    // looked up.
    if (q_is_vl(x)) return x->i64;
    tal_t* value = q_env_handle_get(x->i64);
    return q_provider_carrier_is(value) ? q_type_coord_sym(value) : -1;
}

// Asks the provider for the column names. With `afresh` it is asked by "rebind" if it has that
// hook, otherwise by "bind". An answer other than a vector of symbols, even a single symbol, is a
// type error.
ref columns_of(const q_provider& p, int64_t table, bool afresh) {
    const ref name = tal_sym(table);
    const bool again = afresh && q_provider_hook(p, "rebind");
    ref names = q_provider_call(p, again ? "rebind" : "bind", {name});
    return names.failed() || (names && names->type == TAL_SYM) ? std::move(names) : q_err(Q_ERR_TYPE);
}

// ---- variables that hold carriers --------------------------------------------------------------

bool in_link = false; // a hook may assign such variables itself

// Calls a provider's hook about a variable. An unlink is told even when the provider has gone:
// `nobody` has just the kind, which is enough to look for the hook, and the token is null then. A
// link without a provider is dropped.
void tell(const char* hook, int64_t name, tal_t* carrier) {
    const int64_t table = q_type_coord_sym(carrier);
    const q_vl_spec spec = q_handles_vl(tal_sym_text(table));
    const q_provider_ref p = q_provider_find(spec.kind, spec.alias);
    // Compared as text, since equal literals need not have the same address.
    const bool is_new = hook == std::string_view("i.link");
    q_provider nobody;
    nobody.kind = spec.kind;
    if (!p && is_new) return;
    const std::optional<ref> f = q_provider_hook(p ? *p : nobody, hook);
    if (!f) return;
    const ref token = p && p->token ? p->token.share() : tal_null();
    const ref variable = tal_sym(q_env_fullname(name, nullptr)), far = tal_sym(tal_sym_intern(spec.table));
    tal_t* args[] = {token, variable, far};
    const q_dbg_trap no_report; // the variable is assigned all the same
    // "i.link" gets token, variable and far table, "i.unlink" just the first two. What the hook
    // returns is dropped.
    const ref ignored = q_apply(*f, args, is_new ? 3 : 2);
}

// Runs when a variable gets another value. If one carrier takes the place of another, the old one
// is unlinked first, so that the variable ends up linked when both stand for the same table.
void replaced(int64_t name, tal_t* value, tal_t* old) {
    const bool link = q_provider_carrier_is(value), unlink = q_provider_carrier_is(old);
    if ((!link && !unlink) || in_link || tal_eval_get_restricted()) return;
    in_link = true;
    // The hooks may assign this variable again, which could let go of either value while it is
    // still needed here.
    const ref held = share(value), before = share(old);
    if (unlink) tell("i.unlink", name, before);
    if (link) tell("i.link", name, held);
    in_link = false;
}

// ---- queries that run over there ---------------------------------------------------------------

// A query whose names are columns of that table, or unknown here too. Variables of ours, also those of the lambda that
// runs, become what they hold. Nothing where the answer over there could be another one than here.
class far_query {
public:
    // The column names are not held, just pointed to: the caller keeps them until the query is
    // made. `all` decides what becomes of a name that nothing here knows: true gives the query up,
    // false leaves the name in it.
    far_query(const tal_t* names, bool all) : columns(names), every_name_known(all) {}

    // The table, conditions, groups, columns, and what else `?` was given.
    std::optional<ref> of(tal_t* table, std::span<tal_t*> clauses) const {
        ref out = tal_list_of(share(table));
        for (size_t i = 0; i < clauses.size() && !out.failed(); ++i) {
            // The first clause is a list of conditions, each a tree of its own. The others are
            // trees themselves, or dictionaries of them.
            std::optional<ref> part = i == 0 ? phrases(clauses[i]) : tree(clauses[i]);
            if (!part || part->failed()) return part;
            out = tal_list_push(std::move(out), std::move(*part));
        }
        return out;
    }

private:
    std::optional<ref> phrases(tal_t* clause) const { // a vector of symbols names columns
        if (!clause || (clause->type != TAL_LIST && clause->type != TAL_SYM) || !clause->len) return share(clause);
        // A vector of symbols is taken apart into single ones, so that each goes through `named`
        // like a name in a general list.
        const ref list = clause->type == TAL_SYM ? q_list_uncollapse(clause) : share(clause);
        if (list.failed()) return list.share();
        ref out = tal_list_new(list->len);
        for (int64_t i = 0; i < list->len && !out.failed(); ++i) {
            std::optional<ref> item = tree(tal_items(list)[i]);
            if (!item || item->failed()) return item;
            out = tal_list_push(std::move(out), std::move(*item));
        }
        return out;
    }

    // There are three outcomes, which every caller has to tell apart: no value means that the
    // query can't run over there, a failed one is an error to report, and anything else is the
    // translated tree.
    std::optional<ref> tree(tal_t* x) const {
        if (!x) return ref();
        if (x->type == -TAL_SYM) return named(x->i64);
        if (x->type == TAL_DICT) {
            // The keys name the columns of the result and stay as they are. Just the values are
            // expressions.
            std::optional<ref> values = phrases(tal_dict_vals(x));
            if (!values || values->failed()) return values;
            return tal_dict_new(share(tal_dict_keys(x)), std::move(*values));
        }
        if (x->type == TAL_SYM && x->len > 1) return application(x); // a function and the names it is given
        if (!means_the_same(x)) return std::nullopt;
        // A vector, an atom or a list of one item stands for itself. A list of two or more is a
        // function with its arguments.
        const bool is_constant = x->type != TAL_LIST || x->len < 2;
        // `(?;x;y)` has three items and goes on as a plain call. From four on it may be a select
        // with a table of its own, so the query is given up, which also goes for `?` with three
        // arguments.
        if (!is_constant && x->len > 3 && tal_items(x)[0] == q_registry_lookup_name("?", 2))
            return std::nullopt; // the names in there are those of another table
        return is_constant ? share(x) : application(x);
    }

    // A variable that is applied may hold a list or dictionary, which stands there as a constant: it is indexed.
    std::optional<ref> application(tal_t* x) const {
        // Goes over the head and the arguments alike. What follows deals with a head that was a
        // name and has become a constant, which can't be called as it stands.
        std::optional<ref> out = phrases(x);
        const ref name = collection_elem(x, 0);
        if (!out || out->failed() || name->type != -TAL_SYM) return out;
        const tal_t* head = tal_items(*out)[0];
        // `named` puts lists, dictionaries and tables into a list of one item and turns a symbol
        // into a vector of one, so these two types mean that the variable held data and not a
        // function.
        if (head->type != TAL_LIST && head->type != TAL_SYM) return out;
        // Just one index can be written as `@`. With more of them, or with symbols at the head,
        // the query is given up.
        if ((*out)->len != 2 || head->type == TAL_SYM) return std::nullopt;
        // With a dictionary in `d` and a column `sym`, `(d;sym)` has become `(,d;sym)` by now, and
        // leaves as `(@;,d;sym)`.
        return tal_list_of(share(q_registry_lookup_name("@", 2)), share(tal_items(*out)[0]), share(tal_items(*out)[1]));
    }

    std::optional<ref> named(int64_t name) const {
        static const int64_t row_number = tal_sym_intern("i");
        // Columns come before variables of the same name, and so does `i`, the number of the row.
        if (name == row_number || is_column(name)) return tal_sym(name);
        std::optional<ref> value = every_name_known ? q_env_handle_resolve(name) : q_env_resolve(name);
        if (!value)
            value = q_env_resolve(tal_sym_intern(".q." + std::string(tal_sym_text(name)))); // a word written in q
        // A name that can't be resolved may still mean something to the provider, so it goes along
        // as it is, unless every name has to be known.
        if (!value || value->failed()) return every_name_known ? std::nullopt : std::optional(tal_sym(name));
        // A carrier stands for a table elsewhere, and a function that reads our variables would
        // find others there. Neither can be put into the query as a value.
        if (q_provider_carrier_is(*value) || !means_the_same(*value)) return std::nullopt;
        const int8_t type = (*value)->type;
        // A bare symbol in a tree is a name. A variable that holds `abc` therefore becomes a
        // vector of one, which is read as the constant.
        if (type == -TAL_SYM) return tal_vec_from_raw(TAL_SYM, &(*value)->i64, 1);
        if (type != TAL_SYM && type != TAL_LIST && type != TAL_TABLE && type != TAL_DICT) return value;
        // Without the list around it, a list or vector of symbols would be read as a call. Numbers
        // and the like need no such cover and are returned above.
        return tal_list_of(std::move(*value));
    }

    bool is_column(int64_t name) const { // or a part of one: date.month
        const std::string_view text = tal_sym_text(name);
        // The search starts at 1, so that a dot in front doesn't count as the end of a column
        // name. `date.month` is looked up whole first, then as `date`.
        const size_t dot = text.find('.', 1);
        return tal_keys_find(const_cast<tal_t*>(columns), name) >= 0 ||
               (dot != text.npos && is_column(tal_sym_intern(text.substr(0, dot))));
    }

    // A function that reads variables would read others over there.
    static bool means_the_same(tal_t* f) {
        if (!q_is_fn(f) || q_is_builtin(f)) return true;
        if (q_carrier(f) != Q_LAMBDA) {
            // Functions that are neither builtin nor lambda are made of parts, and one part that
            // reads our variables is enough to refuse the whole.
            const std::span parts(tal_data<tal_t*>(f), size_t(f->len));
            return std::all_of(parts.begin(), parts.end(), means_the_same);
        }
        std::vector<int64_t> names;
        std::vector<tal_t*> constants;
        q_lambda_scan scan;
        // Names that are read and names that are assigned go into one vector, as either kind ties
        // the lambda to variables here.
        scan.referenced = scan.assigned = &names;
        scan.constants = &constants;
        scan.walk(q_slot(f, Q_LAM_BODY));
        const tal_t* locals = q_slot(f, Q_LAM_LOCALS);
        // Names under `.q.` and `.Q.`, `.z.s` and the lambda's locals may stay. A lambda that
        // reads a global `a` fails here, and the query with it.
        const auto is_ours = [&](int64_t name) {
            const std::string_view text = tal_sym_text(name);
            return !text.starts_with(".q.") && !text.starts_with(".Q.") && text != ".z.s" &&
                   !(locals && tal_keys_find(const_cast<tal_t*>(locals), name) >= 0);
        };
        // Constants are looked at too: a lambda written inside this one may read our variables
        // although the outer one doesn't.
        return std::none_of(names.begin(), names.end(), is_ours) &&
               std::all_of(constants.begin(), constants.end(), means_the_same);
    }

    const tal_t* columns;
    bool every_name_known;
};

// The query is a list with the table first and its clauses behind. As all names have to be known
// here, one that is neither a column nor resolved ends in the error "unpush", just as anything
// else that can't be translated.
ref resolve_tree(tal_t* columns, tal_t* query) {
    if (!columns || columns->type != TAL_SYM || !query || query->type != TAL_LIST || !query->len)
        return q_err(Q_ERR_TYPE);
    const std::span items(tal_items(query), size_t(query->len));
    std::optional<ref> out = far_query(columns, true).of(items[0], items.subspan(1));
    return out ? std::move(*out) : q_err_from_text("unpush");
}

// ---- `\l` --------------------------------------------------------------------------------------

ref names_from(ref answer) {
    // Brings the answer of a hook into one shape: a single symbol becomes a vector of one and an
    // empty list an empty vector of symbols, so that callers can loop over it. Null and the rest
    // are type errors.
    if (answer.failed()) return answer;
    if (answer && answer->type == -TAL_SYM) return tal_vec_from_raw(TAL_SYM, &answer->i64, 1);
    if (answer && q_type_is_empty_list(answer)) return tal_vec_new(TAL_SYM, 0);
    return answer && answer->type == TAL_SYM ? std::move(answer) : q_err(Q_ERR_TYPE);
}

ref load_fn(tal_t** args, int64_t n) {
    if (n != 2) return q_err(Q_ERR_RANK);
    tal_t* x = args[0];
    // An integer is the handle of a provider, which is turned back into the name it was opened by.
    // From there on both ways are the same.
    if (q_type_is_int_atom(x)) {
        const q_provider_ref p = q_provider_find(q_type_as_i64(x));
        return p ? q_provider_load(tal_sym_text(p->spec), args[1]) : q_err(Q_ERR_TYPE);
    }
    return x && x->type == -TAL_SYM ? q_provider_load(tal_sym_text(x->i64), args[1]) : q_err(Q_ERR_TYPE);
}

ref info_fn(tal_t* x) {
    if (!q_is_vl(x)) return q_err(Q_ERR_TYPE);
    const q_vl_spec spec = q_handles_vl(tal_sym_text(x->i64));
    q_provider_ref p;
    if (failure problem = q_provider_live(spec, &p)) return problem;
    if (!q_provider_hook(*p, "info")) return q_err(Q_ERR_NYI);
    // Without a table in the name the hook gets a null, and so is asked about the provider as a
    // whole.
    const ref table = spec.names_table() ? tal_sym(tal_sym_intern(spec.table)) : tal_null();
    return q_provider_call(*p, "info", {table});
}

ref get_carrier(int64_t name) { return q_provider_carrier(name, true); }
ref find_carrier(int64_t name) {
    // A failure to bind is trapped here, whereas get_carrier lets it through. This one also does
    // without "rebind".
    q_dbg_trap quiet;
    return quiet.caught(q_provider_carrier(name, false));
}
ref set_table(int64_t name, tal_t* rows) { return q_provider_write(name, rows, false); }

ref remove_table(int64_t name) {
    far_table table;
    if (failure problem = find_table(name, &table)) return problem;
    if (!q_provider_hook(*table.at, "hdel")) return q_err(Q_ERR_NYI);
    const ref done = q_provider_call(*table.at, "hdel", {table.name});
    // On success the answer is the name that was given, whatever the hook returned.
    return done.failed() ? done.share() : tal_sym(name);
}

ref fetch_table(tal_t* carrier) {
    far_table table;
    if (failure problem = find_table(q_type_coord_sym(carrier), &table)) return problem;
    return q_provider_call(*table.at, "get", {table.name});
}

} // namespace

void q_provider_tables_start() {
    q_provided = {
        .fetch = fetch_table, .get = get_carrier, .find = find_carrier, .set = set_table, .remove = remove_table};
    q_env_on.replaced = replaced;
}

void q_provider_vl_register() {
    q_env_bind_native(".vl.i.load", tal_fn_vary("load", TAL_FN_RESTRICTED, load_fn), 2);
    q_env_bind_native(".vl.i.info", tal_fn_unary("info", TAL_FN_RESTRICTED, info_fn), 1);
    q_env_bind_native(".vl.i.resolveTree", tal_fn_binary("resolveTree", 0, resolve_tree), 2);
}

// `table` is the name over there, by which the columns are asked for, and `name` the full one,
// which the carrier keeps and by which its provider is found again.
ref q_provider_bind(const q_provider& p, int64_t table, int64_t name, bool afresh) {
    const ref columns = columns_of(p, table, afresh);
    return columns.failed() ? columns.share() : q_provider_flip(columns, name);
}

ref q_provider_carrier(int64_t name, bool afresh) {
    far_table table;
    if (failure problem = find_table(name, &table)) return problem;
    return q_provider_bind(*table.at, table.name->i64, name, afresh);
}

// Asked of the provider; where it cannot tell, of the table itself.
static ref ask(tal_t* carrier, const char* word) {
    far_table table;
    if (failure problem = find_table(q_type_coord_sym(carrier), &table)) return problem;
    if (q_provider_hook(*table.at, word)) return q_provider_call(*table.at, word, {table.name});
    // This brings the whole table here to answer, for instance, a count. A provider with many rows
    // does well to have the hook.
    const ref whole = q_provider_call(*table.at, "get", {table.name});
    tal_t* args[] = {whole};
    return whole.failed() ? whole.share() : q_apply_word(word, args, 1);
}
ref q_provider_carrier_count(tal_t* carrier) { return ask(carrier, "count"); }
ref q_provider_carrier_meta(tal_t* carrier) { return ask(carrier, "meta"); }
ref q_provider_carrier_keys(tal_t* carrier) { return ask(carrier, "keys"); }

// No value means that x stands for no provider's table. Once it does, each problem is returned as
// an error and not as "none".
std::optional<ref> q_provider_from_table(tal_t* x) {
    const int64_t name = table_named_by(x);
    if (name < 0) return std::nullopt;
    far_table table;
    if (failure problem = find_table(name, &table)) return problem;
    return q_provider_call(*table.at, "get", {table.name});
}

// DuckDB reads of such a file what the query needs.
static std::optional<ref> query_parquet(tal_t** args, int64_t n) {
    const ref schema = q_apply_name(tal_sym_intern(".parquet.i.described"), args, 1);
    if (schema.failed()) return schema.share();
    tal_t* columns = schema->type == TAL_TABLE ? tal_table_get_col(schema, tal_sym_intern("col")) : nullptr;
    if (!columns || columns->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    // Names that are unknown here are left in the query, as `false` says. If it can't be
    // translated there is no answer, which is not an error.
    const std::optional<ref> query = far_query(columns, false).of(args[0], {args + 1, size_t(n - 1)});
    if (!query) return std::nullopt;
    if (query->failed()) return query->share();
    tal_t* described[] = {schema, *query};
    ref answer = q_apply_name(tal_sym_intern(".parquet.i.qsql"), described, 2);
    // A null from the function means that it declines the query, and is passed on as no answer.
    if (!answer.failed() && tal_is_null(answer)) return std::nullopt;
    return answer;
}

// Tries to have a query answered where the data is. No value means that this wasn't possible, an
// error that it was tried and failed. Fewer than four arguments, the table and three clauses, are
// not looked at.
std::optional<ref> q_provider_qsql_push(tal_t** args, int64_t n) {
    // Under restricted evaluation a file is not read this way, and the name goes on to the check
    // for providers below.
    if (n > 3 && args[0]->type == -TAL_SYM && !tal_eval_get_restricted()) {
        const std::string_view file = tal_sym_text(args[0]->i64);
        if (file.starts_with(':') && file.ends_with(".parquet")) return query_parquet(args, n);
    }
    const int64_t name = n > 3 ? table_named_by(args[0]) : -1;
    if (name < 0) return std::nullopt;
    far_table table;
    if (failure problem = find_table(name, &table)) return problem;
    if (!q_provider_hook(*table.at, "qsql")) return std::nullopt;
    // Asked by "bind" for each query, as the translation has to know which names are columns
    // before it looks at variables.
    const ref columns = columns_of(*table.at, table.name->i64, false);
    if (columns.failed()) return columns.share();
    const std::optional<ref> query = far_query(columns, false).of(table.name, {args + 1, size_t(n - 1)});
    if (!query) return std::nullopt;
    if (query->failed()) return query->share();
    ref answer = q_provider_call(*table.at, "qsql", {columns, *query});
    if (!answer.failed() && tal_is_null(answer)) return std::nullopt;
    return answer;
}

ref q_provider_write(int64_t name, tal_t* rows, bool upsert) {
    far_table table;
    if (failure problem = find_table(name, &table)) return problem;
    return q_provider_call(*table.at, upsert ? "upsert" : "set", {table.name, rows});
}

// With a table in the name these are its columns. With just a provider they are the names of what
// it can load, which "i.load" gives when asked with a null.
ref q_provider_key(int64_t name) {
    const q_vl_spec spec = q_handles_vl(tal_sym_text(name));
    q_provider_ref p;
    if (failure problem = q_provider_live(spec, &p)) return problem;
    if (spec.names_table()) return columns_of(*p, tal_sym_intern(spec.table), false);
    if (!q_provider_hook(*p, "i.load")) return q_err(Q_ERR_NYI);
    const ref all = tal_null();
    return names_from(q_provider_call(*p, "i.load", {all}));
}

ref q_provider_load(std::string_view text, tal_t* names) {
    const q_vl_spec spec = q_handles_vl(text);
    // No names, a null and an empty list all mean the same: load everything.
    const bool some = names && !tal_is_null(names) && !q_type_is_empty_list(names);
    if (some && names->type != TAL_SYM && names->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    q_provider_ref p;
    if (failure problem = q_provider_live(spec, &p)) return problem;
    if (!q_provider_hook(*p, "i.load")) return q_err(Q_ERR_NYI);
    // A table in the provider's name wins over `names`, which are then checked for their type but
    // not used.
    const ref wanted = spec.names_table() ? tal_sym(tal_sym_intern(spec.table)) : some ? share(names) : tal_null();
    ref found = names_from(q_provider_call(*p, "i.load", {wanted}));
    // The variables are set one by one. If a later one fails, those before it stay assigned, and
    // the caller gets the error instead of the names.
    for (int64_t i = 0; !found.failed() && i < found->len; ++i) {
        const int64_t name = tal_sym_at(found, i);
        // The variable has the short name, but its carrier the full one, put together from kind,
        // alias and table, since find_table needs all of that to get back to the provider.
        const ref carrier =
            q_provider_bind(*p, name, tal_sym_intern(q_vl_text(p->kind, tal_sym_text(p->alias), tal_sym_text(name))));
        if (carrier.failed()) return carrier.share();
        const int64_t scope = q_env_scope(0);
        failure problem = q_env_set(name, carrier);
        // The scope is put back before the problem is looked at, as returning first would leave
        // the caller in scope 0.
        q_env_scope(scope);
        if (problem) return problem;
    }
    return found;
}

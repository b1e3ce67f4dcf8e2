/*
 * Turns values into an enumeration, which is a vector or atom of longs that point into a named
 * domain, either a list of symbols or the keys of a table. Each way in first gets its longs, by a
 * cast, a search of the domain or a search after growing it, and then hands them to the stamp that
 * ties them to the domain's name. The domain itself lives among the globals under that name, and
 * one function here writes it: it stores the grown list before it stamps. The last function serves
 * table columns and may change the column itself as well as the new values.
 */
#include "qlang/behaviour/enumerate.h"

#include "ops/index/find.h"
#include "ops/index/sets.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/search.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/show/value_text.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"

namespace {

// Positions of rows in the keys of a table with several key columns.
ref row_positions(tal_t* keys, tal_t* y) {
    q_probe probe(keys, y);
    if (probe.problem) return std::move(probe.problem);
    // Both vectors hold bare pointers to what the probe keeps, so the probe has to outlive the
    // search.
    const std::vector<tal_t*> have(probe.keys.begin(), probe.keys.end()),
        want(probe.columns.begin(), probe.columns.end());
    return probe.answer(q_find_rows(have, want, probe.rows));
}

// Positions of values in a domain, as a long or longs; 'cast for a value that it lacks.
ref positions_in(int64_t domain, tal_t* y) {
    // An empty list has no type to compare, so it passes before the domain is even looked up.
    if (q_type_is_empty_list(y)) return tal_vec_new(TAL_I64, 0);
    tal_t* values = nullptr;
    ref found;
    switch (q_enum_domain_kind(domain, &values)) {
    case Q_ENUM_SYMBOLS:
    case Q_ENUM_KEYED: {
        ref plain = q_enum_is(y) ? q_enum_decay(y) : q_list_collapse(share(y));
        if (plain.failed()) return plain;
        // Symbols and other values never match. The error depends on the domain: 'type where it is
        // a list of symbols, 'cast where it is the key of a table.
        if (q_is_symbols(values) != q_is_symbols(plain))
            return q_err(values->type == TAL_SYM ? Q_ERR_TYPE : Q_ERR_CAST);
        found = find_fn(values, plain);
        break;
    }
    case Q_ENUM_KEYED_WIDE: found = row_positions(tal_dict_keys(q_env_handle_get(domain)), y); break;
    default: return q_err_name(tal_sym_text(domain));
    }
    if (found.failed()) return found;
    // A miss is a negative long for an atom and a null within longs. A single miss refuses the
    // whole lot.
    bool missing = tal_is_atom(found) ? found->i64 < 0 : tal_may_have_nulls(found);
    return missing ? q_err(Q_ERR_CAST) : std::move(found);
}

} // namespace

ref q_enum_ref(int64_t domain, tal_t* x) {
    if (!q_type_is_int_atom(x) && !q_type_is_int_vec(x)) return q_err(Q_ERR_TYPE);
    return q_enum_stamp(q_dollar_cast(TAL_I64, x), domain);
}

ref q_enum_dollar(tal_t* domain, tal_t* y) {
    if (domain->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    return q_enum_stamp(positions_in(domain->i64, y), domain->i64);
}

std::optional<ref> q_enum_extend_try(tal_t* domain, tal_t* y) {
    // Nothing means that the call has another meaning, which the caller may try; an error comes
    // back as a value.
    if (domain->type != -TAL_SYM || !q_is_symbols(y)) return std::nullopt;
    if (tal_sym_text(domain->i64).starts_with(':')) return q_err(Q_ERR_NYI); // a file
    tal_t* bound = q_env_handle_get(domain->i64);
    if (bound && bound->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    ref held = bound ? share(bound) : tal_column_new(TAL_SYM, 0);
    if (held.failed()) return held;
    ref added = tal_is_atom(y) ? q_enlist(y) : share(y);
    // With `a`b held and `c`a`c given, the first step leaves `c`c and the second `c. The domain
    // becomes `a`b`c and the positions are 2 0 2.
    added = added.failed() ? std::move(added) : except_fn(added, held);
    added = added.failed() ? std::move(added) : distinct_rows(added);
    if (added.failed()) return added;
    // An unbound domain is stored even when there is nothing to add, so that its name exists
    // afterwards.
    if (!bound || added->len) {
        held = tal_vec_concat(held, added);
        if (held.failed()) return held;
        if (failure problem = q_env_handle_set(domain->i64, held)) return problem;
    }
    return q_enum_stamp(find_fn(held, y), domain->i64);
}

ref q_enum_coerce(tal_t* enumeration, tal_t* values) {
    int64_t domain = q_enum_domain(enumeration);
    if (q_enum_is(values) && q_enum_domain(values) == domain) return share(values);
    return q_enum_stamp(positions_in(domain, values), domain);
}

ref q_enum_from_indices(int64_t domain, const void* positions, int64_t n, int width) {
    ref longs = tal_vec_from_raw(width == 4 ? TAL_I32 : TAL_I64, positions, n);
    return longs.failed() ? std::move(longs) : q_enum_stamp(q_dollar_cast(TAL_I64, longs), domain);
}

ref q_enum_fit(ref& column, tal_t* values, int64_t column_name) {
    if (column->type == TAL_SYM) return q_enum_plain(values);
    if (column->type != TAL_ENUM) return share(values);
    if (is_collection(values) && values->len == 0) // of whatever type
        return q_enum_stamp(tal_vec_new(TAL_I64, 0), q_enum_domain(column));
    ref fitting = q_enum_coerce(column, values);
    // Only 'cast says that the domain lacks a value. Success and other errors are final.
    if (!q_err_is(fitting, Q_ERR_CAST)) return fitting;
    const int64_t domain = q_enum_domain(column);
    if (q_enum_domain_kind(domain) == Q_ENUM_SYMBOLS) {
        // The caller's own column is replaced here, so the caller has to keep the changed column
        // along with the returned values.
        if (failure problem = replace(column, q_enum_decay(column))) return problem;
        return q_enum_plain(values);
    }
    ref missing = share(values);
    // The whole was refused without saying which key was at fault, so the items are tried one by
    // one up to the first that fails. An atom skips the loop and is named itself.
    for (int64_t i = 0; q_iterates(values) && i < q_count(values); ++i) {
        missing = q_item(values, i);
        const ref key = missing.failed() ? ref() : q_enum_coerce(column, missing);
        if (!key || key.failed()) break;
    }
    const ref text = missing.failed() ? missing.share() : q_fmt_repr_charv(missing, text_look::screen);
    if (text.failed()) return text.share();
    return tal_error("cast", "%s: %s is no key of %s", std::string(tal_sym_text(column_name)).c_str(),
                     std::string(chars_of(text)).c_str(), std::string(tal_sym_text(domain)).c_str());
}

// What a table is made of: `meta`, `cols`, `fkeys`; and what values are found by: `key`, `keys`.
#include <vector>

#include "ops/rows/collect.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/io/net/providers.h"
#include "qlang/ops/meta.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/run/value_of.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "runtime/file.h"

namespace {

// A value, or what the variable of that name holds.
tal_t* named(tal_t* x) { return x->type == -TAL_SYM ? q_env_handle_read(x->i64) : x; }

// The carrier of a provider's table that x is, or names; absent for anything else.
ref far_table(tal_t* x) {
    // A failed carrier is not an empty ref, so callers have to ask far.failed() before they use
    // it.
    if (q_is_vl(x)) return q_provider_carrier(x->i64, false);
    ref value = share(named(x));
    return q_provider_carrier_is(value) ? std::move(value) : ref();
}

// f is the function that called this. It starts again with the value that the file symbol stands
// for, so that its other branches need not know of files.
ref of_file(tal_t* x, tal_unary_fn f) {
    const ref table = q_eval_value(x);
    return table.failed() ? table.share() : f(table);
}

// Callers may pass columns that failed: the first of them becomes the answer. So they can build
// several in a row and check nothing in between.
ref one_table(std::initializer_list<std::pair<const char*, const ref*>> columns) {
    ref out = tal_table_new(int64_t(columns.size()));
    for (auto& [name, column] : columns) {
        if (column->failed()) return column->share();
        if (!out.failed()) out = tal_table_add_col(std::move(out), tal_sym_intern(name), *column);
    }
    return out;
}

} // namespace

// Providers and file symbols are dealt with before q_table_open. The answer is a keyed table, with
// the column names under c and the letter, the domain and the attribute of each column beside
// them.
ref q_meta_fn(tal_t* x) {
    if (const ref far = far_table(x)) return far.failed() ? far.share() : q_provider_carrier_meta(far);
    if (q_io_is_fsym(x)) return of_file(x, q_meta_fn);
    ref flat = q_table_open(x);
    if (flat.failed()) return flat;
    std::vector<int64_t> names, domains, attributes;
    std::string types;
    for (int64_t i = 0; i < tal_table_ncols(flat); ++i) {
        tal_t* column = tal_table_get_col_idx(flat, i);
        int64_t domain = 0;
        char letter = q_enum_meta_f(column, &domain), attribute = q_attr_letter(column);
        names.push_back(tal_table_col_name(flat, i));
        // A letter of 0 means that the column is no enumeration, and its own type decides.
        types.push_back(letter ? letter : q_ty_char(column));
        domains.push_back(domain);
        // An attribute of 0 gives a text of length 0 and so the empty symbol; otherwise it is a
        // text of one character.
        attributes.push_back(tal_sym_intern(std::string_view(&attribute, attribute != 0)));
    }
    ref c = symbol_vector(names), t = tal_charv(types), f = symbol_vector(domains), a = symbol_vector(attributes);
    ref keys = one_table({{"c", &c}}), values = one_table({{"t", &t}, {"f", &f}, {"a", &a}});
    return tal_dict_new(std::move(keys), std::move(values));
}

ref q_cols_fn(tal_t* x) {
    if (q_is_vl(x)) {
        const ref carrier = q_provider_carrier(x->i64, false);
        return carrier.failed() ? carrier.share() : share(tal_dict_keys(carrier));
    }
    if (q_io_is_fsym(x)) return of_file(x, q_cols_fn);
    tal_t* value = named(x);
    if (!value) return q_err(Q_ERR_TYPE);
    // A plain dictionary answers with its keys, whatever they are. Other values are left to
    // table_colnames, which also decides about those that are no tables.
    return q_type_is_plain_dict(value) ? share(tal_dict_keys(value)) : table_colnames(value);
}

ref q_fkeys(tal_t* x) {
    ref flat = q_table_open(x);
    if (flat.failed()) return flat;
    std::vector<int64_t> names, tables;
    for (int64_t i = 0; i < tal_table_ncols(flat); ++i) {
        int64_t domain = 0;
        // An enumeration counts as a foreign key if its domain now holds a keyed table. One over a
        // mere list of symbols is passed over, so the answer can change with the variable.
        if (!q_enum_meta_f(tal_table_get_col_idx(flat, i), &domain) || !q_type_is_keyed(q_env_handle_get(domain)))
            continue;
        names.push_back(tal_table_col_name(flat, i));
        tables.push_back(domain);
    }
    return tal_dict_new(symbol_vector(names), symbol_vector(tables));
}

// ---- key ---------------------------------------------------------------------------------------

namespace {

// A namespace without the entry that marks it as one.
ref names_in(tal_t* ns, bool root) {
    // The first key is dropped just for the root, and just when it is the symbol with number 0.
    // Other dictionaries give their keys as they are, even with such an entry.
    tal_t* keys = tal_dict_keys(ns);
    return root && keys->type == TAL_SYM && keys->len && tal_sym_at(keys, 0) == 0
               ? tal_vec_slice(keys, 1, keys->len - 1)
               : share(keys);
}

// What a file symbol stands for: the names in a directory, the symbol itself when it is a file.
ref key_of_path(int64_t name) {
    // Access is checked before the path is touched, so a restricted evaluation does not learn
    // whether it exists.
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    // The first character of the symbol is the colon, which is not part of the path.
    std::string path(tal_sym_text(name).substr(1));
    if (path.size() >= 1024) return q_err(Q_ERR_DOMAIN);
    switch (tal_path_is(path.c_str())) {
    case TAL_PATH_FAULT: return q_io_error(path);
    case TAL_PATH_NONE: // or on its way there, when the one who wrote its table has died
        return q_is_stored(path) ? tal_sym(name) : tal_list_new(0);
    case TAL_PATH_FILE: return tal_sym(name);
    case TAL_PATH_DIR: break;
    }
    std::vector<std::string> names;
    if (q_list_stored(path, names)) return q_io_error(path);
    std::vector<int64_t> ids;
    for (const std::string& entry : names) ids.push_back(tal_sym_intern(entry));
    return symbol_vector(ids);
}

// The order matters: the empty name has no first character to look at, and ":vl:" begins with a
// colon too, so it has to be asked for before paths are.
ref key_of_name(int64_t name) {
    std::string_view text = tal_sym_text(name);
    if (text.empty()) {
        return q_env_ns_roster();
    }
    if (text.starts_with(":vl:")) return q_provider_key(name);
    if (text[0] == ':') return key_of_path(name);
    if (text == ".z") return tal_list_new(0);
    std::optional<ref> known = q_env_handle_resolve(name);
    // An unknown name gives an empty list and no error. Other failures of the lookup are passed
    // on.
    if (!known || q_err_is(*known, Q_ERR_NAME)) return tal_list_new(0);
    ref value = std::move(*known);
    if (value.failed()) return value;
    // A dictionary gives its keys; a name that holds something else answers with itself, which
    // tells that it is defined.
    return value->type == TAL_DICT ? names_in(value, text == ".") : tal_sym(name);
}

} // namespace

// Enumerations come first and give their domain, other typed vectors the name of their type. A
// whole number from 0 up counts as in `til`; a null or negative one passes the later tests too and
// ends in the type error.
ref q_key(tal_t* x) {
    if (q_enum_is(x)) return tal_sym(q_enum_domain(x));
    if (x->type > 0 && x->type < TAL_ENUM) return tal_sym(tal_sym_intern(q_type_qname(x->type)));
    if (q_type_is_int_atom(x) && !tal_atom_is_null(x) && q_type_as_i64(x) >= 0) return q_til(x);
    if (x->type == -TAL_SYM) return key_of_name(x->i64);
    return x->type == TAL_DICT ? share(tal_dict_keys(x)) : q_err(Q_ERR_TYPE);
}

ref q_keys(tal_t* x) {
    if (const ref far = far_table(x)) return far.failed() ? far.share() : q_provider_carrier_keys(far);
    if (q_io_is_fsym(x)) return of_file(x, q_keys);
    int64_t name = -1;
    tal_t* table = q_table_operand(x, &name);
    if (!table) return q_err(Q_ERR_TYPE);
    // A table without keys has an empty symbol vector and is no error, unlike a value that is no
    // table.
    return q_type_is_keyed(table) ? table_colnames(tal_dict_keys(table)) : q_type_empty(TAL_SYM);
}

// ---- types and counts ----

ref type_fn(tal_t* x) { return x ? tal_i16(int16_t(q_type_num(x))) : q_err(Q_ERR_TYPE); }

ref q_count_fn(tal_t* x) {
    if (q_provider_carrier_is(x)) return q_provider_carrier_count(x);
    int64_t n = q_count(x);
    return n < 0 ? q_err(Q_ERR_TYPE) : tal_i64(n);
}

// Lists are judged by their first item alone: a typed vector there gives its letter in upper case,
// and an atom, an enumeration or no item at all gives a blank. Elsewhere vectors have the letter
// as it is and atoms have it in upper case, save for the two cases of TAL_STR.
char q_ty_char(const tal_t* x) {
    if (!x || x->type >= TAL_SEL) return ' ';
    if (x->type == TAL_LIST) {
        const tal_t* first = x->len ? tal_items(x)[0] : nullptr;
        if (!first || first->type <= 0 || first->type >= TAL_ENUM) return ' ';
        return char(std::toupper(q_type_char(first->type)));
    }
    char letter = q_type_char(x->type);
    if (!letter) return ' ';
    if (x->type == TAL_STR) return x->len ? 'C' : ' ';
    return x->type > 0 ? letter : x->type == -TAL_STR ? 'c' : char(std::toupper(letter));
}

// ---- names that are fit to be columns ----

ref id_fn(tal_t* x) {
    if (q_provider_carrier_is(x)) {
        // The provider's table is fetched, and the function starts again with it.
        const ref table = q_provided_table(x);
        return table.failed() ? table.share() : id_fn(table);
    }
    if (x->type == -TAL_SYM) return tal_sym(q_registry_name_sanitize(x->i64));
    if (x->type == TAL_DICT && tal_dict_keys(x)->type == TAL_SYM) {
        std::vector<int64_t> names;
        tal_t* keys = tal_dict_keys(x);
        for (int64_t i = 0; i < keys->len; ++i) {
            // names holds exactly the i names made so far, and the new one is made to differ from
            // them. Its argument is computed before push_back may move the storage that data()
            // points to.
            names.push_back(q_name_dedup(q_registry_name_sanitize(tal_sym_at(keys, i)), names.data(), i, true));
        }
        ref made = symbol_vector(names);
        return made.failed() ? std::move(made) : tal_dict_new(std::move(made), share(tal_dict_vals(x)));
    }
    if (x->type != TAL_TABLE) return q_err(Q_ERR_TYPE);
    std::vector<int64_t> names;
    ref out = tal_table_new(tal_table_ncols(x));
    for (int64_t i = 0; i < tal_table_ncols(x) && !out.failed(); ++i) {
        // As above, the names are told apart from left to right, so an earlier column keeps its
        // name and a later one gives way.
        names.push_back(q_name_dedup(q_registry_name_sanitize(tal_table_col_name(x, i)), names.data(), i, true));
        out = tal_table_add_col(std::move(out), names.back(), tal_table_get_col_idx(x, i));
    }
    return out;
}

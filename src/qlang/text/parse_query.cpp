// Queries: `select ... by ... from ... where ...` becomes one application of `?` or `!`, whose
// arguments say which columns, groups and rows are meant. Inside its phrases names are columns.
#include <string>

#include "ops/rows/collect.h"
#include "qlang/text/parser.h"
#include "qlang/text/sql_text.h"
#include "qlang/values/globals.h"
#include "qlang/values/word_row.h"

namespace {

// Query text goes through two stages. q_parser::query first reads the column, group, table and
// where phrases in the order they are written and keeps them as plain trees. Once the statement
// has been accepted to its end, columns_part, by_part and where_part turn these trees into the
// arguments of a functional form, with convert marking columns and putting function values in
// place of names. Errors travel as values through the same returns, so a result is tested before
// anything looks inside it. text_capture stands apart: it builds the tree of an SQL text block
// from the parameters that the text names.
constexpr int64_t max_phrases = 256;

enum statement : uint8_t { SELECT, EXEC, UPDATE, DELETE };

// The type is tested before the mark, because the attribute byte means something else on other
// types. A symbol atom is either this or what q_is_name accepts, never both.
bool is_column(const tal_t* x) { return x && x->type == -TAL_SYM && (x->attrs & Q_SYM_LITERAL); }

// The function is lent, not given: a caller that stores it must take a reference of its own, as
// convert does with share.
tal_t* function_of(const tal_t* name) {
    tal_t* fn = q_is_name(name) ? q_registry_lookup(name->i64, 1) : nullptr;
    return q_is_fn(fn) ? fn : nullptr;
}

ref convert(ref tree);
// The slot is emptied before convert consumes the tree, so the slot and the callee never own it
// together. After a failure the slot stays null and the tree around it can still be released as
// usual. A null slot comes back filled with the null value.
failure convert_in_place(tal_t*& tree) {
    ref converted = convert(ref(std::exchange(tree, nullptr)));
    if (converted.failed()) return converted;
    tree = converted.detach();
    return {};
}

// The tree of a phrase, changed where it stands: nobody else holds a tree that is being parsed.
ref convert(ref tree) {
    if (!tree) return tal_null();
    // Functions are looked up before columns are marked, so a registered function keeps its
    // meaning inside a phrase: with `sum` registered, `sum price` becomes the function applied to
    // the column `price`.
    if (tal_t* fn = function_of(tree)) return share(fn);
    if (q_is_name(tree)) {
        tree->attrs |= Q_SYM_LITERAL;
        return tree;
    }
    // Constants, quoted symbols and function values stay as they are. So do symbols that are
    // already marked, hence a second conversion does them no harm.
    if (tree->type != TAL_LIST || !tree->len) return tree;
    tal_t** item = tal_items(tree);
    const bool list = item[0] == q_registry_list_value();
    // The list builder without arguments is the literal `()`, which is a constant and needs no
    // application.
    if (tree->len == 1 && list) return tal_list_new(0);
    if (tree->len == 1 && item[0] && item[0]->type == TAL_SYM) return tree; // a quoted list of symbols
    if (list) {
        // The list builder gives way to the function that the functional forms know.
        if (tal_t* enlist = q_registry_lookup(q_glyph_sym(','), 1)) {
            // The lookup only lends the function, so it is retained before the tree owns it; the
            // release then drops the reference that the tree held on the list builder. Without
            // such a function in the registry the builder stays.
            tal_retain(enlist);
            tal_release(std::exchange(item[0], enlist));
        }
    } else if (function_of(item[0]) || (item[0] && item[0]->type == TAL_LIST)) {
        // A head that names no registered function is left a plain name: in `f price`, with f
        // defined by the user, marking f would make a column of it. Nested applications in head
        // position are converted like arguments.
        if (failure error = convert_in_place(item[0])) return error;
    }
    for (int64_t i = 1; i < tree->len; ++i) {
        // An absent item stays absent here; convert would put the null value in its place.
        if (!item[i]) continue;
        if (failure error = convert_in_place(item[i])) return error;
    }
    return tree;
}

// Both parts run in parallel: names[i] is the output name of item i of values.
struct dictionary {
    std::vector<int64_t> names;
    ref values; // list of converted trees
};

// Output names and trees of column or group phrases.
failure named(ref phrases, dictionary* out) {
    for (tal_t*& phrase : items<tal_t*>(phrases)) {
        int64_t name;
        tal_t* value;
        // This looks at the tree before conversion, which would mark the name on the left and so
        // hide the assignment from binding_node.
        const bool given = binding_node(phrase, &name, &value);
        if (given) {
            // The value belongs to the phrase that is about to be released, so it needs its own
            // reference first.
            tal_retain(value);
            tal_release(std::exchange(phrase, value));
        }
        if (failure error = convert_in_place(phrase)) return error;
        if (!given) {
            // The alias is taken from the converted tree, where functions are values whose
            // registry row can be read. Only such derived names are made distinct from the ones
            // before them; a name that was written out is kept as given.
            name = qsql_derive_alias(phrase);
            if (name == Q_NO_ALIAS) name = tal_sym_intern("x");
            name = q_name_dedup(name, out->names.data(), int64_t(out->names.size()), false);
        }
        out->names.push_back(name);
    }
    out->values = std::move(phrases);
    return {};
}

ref build_dict(dictionary d) {
    std::vector<int64_t> columns;
    for (tal_t* value : items<tal_t*>(d.values)) {
        if (is_column(value)) columns.push_back(value->i64);
    }
    ref keys = symbol_vector(d.names);
    // When every value is a plain column the trees shrink to a symbol vector: `a, b:c` gives the
    // keys a, b and the values a, c. For `a, b:2*c` one column stands against two names, so the
    // list of trees is kept.
    const bool all_columns = columns.size() == d.names.size();
    return tal_dict_new(std::move(keys), all_columns ? symbol_vector(columns) : std::move(d.values));
}

// exec: one unnamed phrase gives its values alone, not under a name.
ref exec_single(ref phrase, bool group) {
    ref value = convert(std::move(phrase));
    if (value.failed()) return value;
    // A one-item symbol vector is a quoted symbol, so evaluating the form yields the column's name
    // instead of looking up a variable.
    if (is_column(value)) return tal_vec_from_raw(TAL_SYM, &value->i64, 1);
    if (group && value->type == -TAL_B8) return value;
    // The one-item list quotes the tree: evaluating the form hands the tree on to the query
    // function instead of running it at once.
    return tal_list_of(value);
}

// Used before take_only, which relies on there being a first item.
bool is_single_unnamed(const tal_t* phrases) {
    int64_t name;
    tal_t* value;
    return phrases->len == 1 && !binding_node(tal_items(phrases)[0], &name, &value);
}

// The slot is left null, so the list can be dropped without releasing the tree that now belongs to
// the caller.
ref take_only(const ref& phrases) { return ref(std::exchange(tal_items(phrases)[0], nullptr)); }

ref columns_part(ref phrases, statement kind) {
    if (kind == DELETE) {
        std::vector<int64_t> names;
        for (tal_t* phrase : items<tal_t*>(phrases)) {
            // Delete takes bare names and nothing computed: `delete a, b` gives the quoted vector
            // of a and b, while `delete a+b` is a parse error. Without names the vector is empty.
            if (!q_is_name(phrase)) return q_err(Q_ERR_PARSE);
            names.push_back(phrase->i64);
        }
        ref vec = symbol_vector(names);
        return tal_list_of(vec);
    }
    if (!phrases->len) return tal_list_new(0);
    // This must come before named, which would give the phrase a derived name and build a
    // dictionary.
    if (kind == EXEC && is_single_unnamed(phrases)) return exec_single(take_only(phrases), false);
    dictionary d;
    if (failure error = named(std::move(phrases), &d)) return error;
    return build_dict(std::move(d));
}

ref by_part(ref phrases, statement kind, bool distinct) {
    // Without groups exec keeps the empty list, and the others get a boolean that is true for
    // `select distinct`. The flag matters nowhere else, since query refuses `distinct` together
    // with `by`.
    if (!phrases->len) return kind == EXEC ? std::move(phrases) : tal_bool(distinct);
    if (kind == EXEC && is_single_unnamed(phrases)) {
        const tal_t* only = tal_items(phrases)[0];
        // Only a boolean constant or a name that is no function may stand as the group by itself.
        // Any other unnamed phrase falls through and is given a derived name in a dictionary.
        if (only->type == -TAL_B8 || (q_is_name(only) && !function_of(only)))
            return exec_single(take_only(phrases), true);
    }
    dictionary d;
    if (failure error = named(std::move(phrases), &d)) return error;
    return build_dict(std::move(d));
}

ref where_part(ref phrases) {
    // No conditions stay an empty list; otherwise the list of conditions is wrapped once more
    // below, so that it is quoted as a whole.
    if (!phrases->len) return phrases;
    for (tal_t*& phrase : items<tal_t*>(phrases)) {
        if (failure error = convert_in_place(phrase)) return error;
    }
    return tal_list_of(phrases);
}

// A select may not give a column and a group the same name.
failure check_names(const tal_t* columns, const tal_t* by) {
    // Names exist on both sides only when both are dictionaries; an empty column list or a boolean
    // group cannot clash.
    if (columns->type != TAL_DICT || by->type != TAL_DICT) return {};
    const tal_t* names = tal_dict_keys(columns);
    for (int64_t i = 0; i < names->len; ++i) {
        const int64_t name = tal_sym_at(names, i);
        if (tal_dict_find_sym(by, name) < 0) continue;
        std::string message = "dup names for cols/groups ";
        message += tal_sym_text(name);
        ref text = tal_charv(std::string_view(message).substr(0, 255));
        return q_err_signal(Q_ERR_DUP, text);
    }
    return {};
}

bool ends_statement(const q_token& t) {
    // A closing bracket ends the query too, since a query may stand inside parentheses, a lambda
    // or an argument list. The bracket is not consumed here but left to whoever opened it.
    return t.kind == Q_TOK_END || t.kind == Q_TOK_SEMI || t.kind == Q_TOK_RPAREN || t.kind == Q_TOK_RBRACE ||
           t.kind == Q_TOK_RBRACKET;
}

} // namespace

// The outputs are written only when the answer is true, and the value is lent by the tree.
bool binding_node(const tal_t* tree, int64_t* name, tal_t** value) {
    if (!tree || tree->type != TAL_LIST || tree->len != 3) return false;
    tal_t** item = tal_items(tree);
    if (!q_is_assign_head(item[0]) || !q_is_name(item[1])) return false;
    *name = item[1]->i64;
    *value = item[2];
    return true;
}

failure names_are_free(const tal_t* phrases) {
    for (int64_t i = 0; i < phrases->len; ++i) {
        const tal_t* phrase = tal_items(phrases)[i];
        int64_t name;
        tal_t* value;
        // Bare names and written names are checked. Other phrases are passed over, as their names
        // are derived later.
        if (q_is_name(phrase)) name = phrase->i64;
        else if (!binding_node(phrase, &name, &value)) continue;
        if (q_registry_is_reserved(name)) return q_name_refused(name);
    }
    return {};
}

// What a column without a name of its own is called: after the column that it is made of.
int64_t qsql_derive_alias(const tal_t* x) {
    // Each round goes one argument deeper, to the first or to the last, until something other than
    // an application is reached. `price*size` is named after `price`, its first argument;
    // `2#price` after `price`, its last, because `#` is among the glyphs whose left side is not
    // the data.
    while (x && x->type == TAL_LIST && x->len > 1) {
        tal_t** item = tal_items(x);
        bool first = item[0] == q_registry_list_value();
        if (const q_op_row* row = q_is_fn(item[0]) ? q_registry_operand_row(item[0]) : nullptr) {
            const std::string_view name = row->name;
            first |= row->cls == Q_OP_GLYPH && (name.size() > 1 || std::string_view("#_^$@.").find(name) == name.npos);
        }
        x = item[first ? 1 : x->len - 1];
    }
    // A quoted symbol is a vector and not an atom, so it gives no alias.
    if (!x || x->type != -TAL_SYM) return Q_NO_ALIAS;
    std::string_view name = tal_sym_text(x->i64);
    if (name == "i") return Q_NO_ALIAS;
    // Only the last segment counts: `trade.price` becomes `price`. A name that ends in a point is
    // kept whole.
    const size_t point = name.rfind('.');
    return point == name.npos || point + 1 == name.size() ? x->i64 : tal_sym_intern(name.substr(point + 1));
}

failure q_parser::phrases(q_place phrase, ref* out) {
    // The phrases are gathered on the parser's shared stack, and the collector takes them off
    // again on every way out, errors included.
    collector list(*this);
    do {
        // An iterator has nothing to work on at the start of a phrase.
        if (at->kind == Q_TOK_ITER && !(at->sym == Q_EACH && at[1].kind == Q_TOK_LBRACKET)) return q_err(Q_ERR_PARSE);
        deeper level(*this);
        if (level.too_deep()) return q_err(Q_ERR_LIMIT);
        q_expr e = expression(phrase);
        if (e.failed()) return std::move(e.tree);
        if (e.kind == q_expr::NONE) {
            // An empty phrase is fine only as the very first, as in `select from t`. After a comma
            // it is an error, as in `select a, from t`.
            if (list.size()) return q_err(Q_ERR_PARSE);
            break;
        }
        list.add(e.take());
    } while (is_verb(',') && ++at);
    if (list.size() > size_t(max_phrases)) return q_err(Q_ERR_LIMIT);
    *out = list.list();
    if (out->failed()) return std::move(*out);
    return {};
}

failure q_parser::sort_column(ref* sort) {
    // The glyph is read before the token is passed; when it turns out to be no sort verb, the
    // error returns before the value is used.
    const int64_t grade = at->sym;
    if (!is_verb('<') && !is_verb('>')) return q_err(Q_ERR_PARSE);
    if ((++at)->kind != Q_TOK_NAME) return q_err(Q_ERR_PARSE);
    // `<price` becomes the pair of the one-argument `<` and the name `price`. The list around the
    // pair quotes it, so that it is not applied while the form is evaluated.
    ref fn = q_embed(grade, 1), name = tal_sym(at++->sym), pair = tal_list_of(fn, name);
    *sort = tal_list_of(pair);
    if (sort->failed()) return std::move(*sort);
    return {};
}

// [limit], [<column] or [limit;<column]
failure q_parser::limit_and_sort(ref* limit, ref* sort) {
    // A sort without a limit gets an infinite limit, because the sort is the last argument of the
    // form and the limit before it cannot be left out.
    if (is_verb('<') || is_verb('>')) {
        *limit = tal_i64(type_row<TAL_I64>::infinity());
        if (failure error = sort_column(sort)) return error;
    } else {
        deeper level(*this);
        if (level.too_deep()) return q_err(Q_ERR_LIMIT);
        // The limit is an ordinary expression outside the columns, so it is parsed without a query
        // place and is never converted.
        q_expr e = expression();
        if (e.failed()) return std::move(e.tree);
        if (e.kind == q_expr::NONE) return q_err(Q_ERR_PARSE);
        *limit = e.take();
        if (take(Q_TOK_SEMI)) {
            if (failure error = sort_column(sort)) return error;
        }
    }
    if (!take(Q_TOK_RBRACKET)) return q_err(Q_ERR_PARSE);
    return {};
}

q_expr q_parser::query() {
    const std::string_view word = text.substr(at->start, at->len);
    // Whatever is not one of the first three words counts as delete, so the caller must have
    // recognised a query word at the current token.
    const statement kind = word == "select" ? SELECT : word == "exec" ? EXEC : word == "update" ? UPDATE : DELETE;
    ++at;
    // A null limit or sort means that none was written, and the choice of form at the end rests on
    // that.
    ref limit, sort, columns, by = tal_list_new(0), where = tal_list_new(0);
    if (by.failed() || where.failed()) return q_expr::error(Q_ERR_WSFULL);
    if (kind == SELECT && take(Q_TOK_LBRACKET)) {
        if (failure error = limit_and_sort(&limit, &sort)) return q_expr::noun(std::move(error));
    }
    const bool distinct =
        kind == SELECT && is_name("distinct") && !(at[1].kind == Q_TOK_VERB && at[1].sym == q_sym_colon);
    // With a single colon behind it `distinct` is not taken as the modifier but left to be read as
    // the name of a column. Looking one token ahead is possible because the last token is the end
    // mark.
    if (distinct) ++at;

    if (failure error = phrases(Q_COLUMNS, &columns)) return q_expr::noun(std::move(error));
    if (is_name("by")) {
        // Delete has no groups, and `distinct` uses the group argument for its own boolean.
        if (kind == DELETE || distinct) return q_expr::error(Q_ERR_PARSE);
        ++at;
        if (failure error = phrases(Q_BY, &by)) return q_expr::noun(std::move(error));
        if (!by->len) return q_expr::error(Q_ERR_PARSE);
    }
    if (!is_name("from")) {
        why = "from is missing";
        return q_expr::error(Q_ERR_PARSE);
    }
    if (kind == UPDATE && !columns->len) return q_expr::error(Q_ERR_PARSE); // its form would delete the rows
    ++at;
    q_expr table;
    {
        deeper level(*this);
        if (level.too_deep()) return q_expr::error(Q_ERR_LIMIT);
        table = expression(Q_FROM);
    }
    if (table.failed()) return table;
    if (table.kind == q_expr::NONE) return q_expr::error(Q_ERR_PARSE);
    // An expression that is a bare verb holds only a symbol so far; take turns it into a value
    // that can stand in the form.
    table.tree = table.take();
    if (is_name("where")) {
        ++at;
        if (failure error = phrases(Q_WHERE, &where)) return q_expr::noun(std::move(error));
        if (!where->len) return q_expr::error(Q_ERR_PARSE);
    }
    if (!ends_statement(*at)) return q_expr::error(Q_ERR_PARSE);
    // This has to precede the conversion: afterwards the names carry the column mark and q_is_name
    // no longer sees them.
    for (const ref* phrases : {&columns, &by})
        if (failure taken = names_are_free(*phrases)) return q_expr::noun(std::move(taken));

    ref what = columns_part(std::move(columns), kind);
    ref groups = by_part(std::move(by), kind, distinct);
    ref rows = where_part(std::move(where));
    // check_names reads the types of both values, so it is kept away from failed ones.
    if (kind == SELECT && !what.failed() && !groups.failed()) {
        if (failure error = check_names(what, groups)) return q_expr::noun(std::move(error));
    }
    ref head = q_embed(q_glyph_sym(kind == SELECT || kind == EXEC ? '?' : '!'), 2);
    // The length tells the forms apart: five items, six with a limit, seven with a sort. Rows come
    // before groups and columns, although they are written last.
    if (sort) return q_expr::noun(tal_list_of(head, table.tree, rows, groups, what, limit, sort));
    if (limit) return q_expr::noun(tal_list_of(head, table.tree, rows, groups, what, limit));
    return q_expr::noun(tal_list_of(head, table.tree, rows, groups, what));
}

// ---- text blocks in SQL --------------------------------------------------------------------------

ref text_capture(ref sql, uint8_t* implicit) {
    if (sql.failed()) return sql;
    std::vector<int64_t> names;
    // The spelling is kept, because q variables distinguish case while SQL parameters do not.
    const std::vector<std::string> spelled = sql_parameters(chars_of(sql), false);
    for (size_t i = 0; i < spelled.size(); ++i) {
        const std::string_view name = spelled[i];
        for (size_t j = 0; j < i; ++j) {
            if (sql_same_name(spelled[j], name)) return q_err(Q_ERR_PARSE); // one for SQL, two for q
        }
        // Parameters such as `$1` or `?` name no q variable and are left out of the dictionary.
        if (name[0] >= '0' && name[0] <= '9') continue; // by position
        if (!q_env_ident_ok(name)) return q_err(Q_ERR_PARSE);
        // A parameter named x, y or z counts as a use of the lambda's implicit argument. The bits
        // are 1, 2 and 4, so `$y` sets 1 << 1 = 2.
        if (implicit && name.size() == 1 && name[0] >= 'x' && name[0] <= 'z')
            *implicit |= uint8_t(1 << (name[0] - 'x'));
        names.push_back(tal_sym_intern(name));
    }
    if (names.empty()) return sql;
    ref keys = symbol_vector(names), values = tal_list_new(int64_t(names.size()));
    // These symbols are unmarked names, so evaluating the tree looks up the variables.
    for (int64_t name : names) values = tal_list_push(std::move(values), tal_sym(name));
    if (values.failed()) return values;
    ref list = share(q_registry_list_value());
    // One name needs `enlist` on both sides: a one-item symbol vector would be read as a quoted
    // symbol and yield an atom, not a list of keys. For `$id` the dictionary is (enlist
    // `id)!enlist id.
    if (names.size() == 1) {
        ref enlist = tal_sym(tal_sym_intern("enlist")), name = tal_sym(names[0]);
        values = tal_list_of(enlist, name);
        ref again = tal_sym(tal_sym_intern("enlist"));
        keys = tal_list_of(again, keys);
    } else {
        // Several keys are quoted as one vector, and their values become an application of the
        // list builder, evaluated when the block is.
        keys = tal_list_of(keys);
        values = q_node_of(list.share(), std::move(values), nullptr);
    }
    ref parameters = bang_tree(std::move(keys), std::move(values));
    return tal_list_of(list, sql, parameters);
}

// First everything that can fail is done for all columns: the values are converted, and there is room for them. Then
// they are stored, which cannot fail. So a table changes in all of its columns or in none.
#include "lang/query/columns.h"

#include "lang/values.h"
#include "ops/index/keyed_rows.h"
#include "ops/items/cast.h"
#include "ops/rows/collect.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "ops/rows/write.h"

namespace {

bool is_whole(int8_t type) { return type == TAL_U8 || type == TAL_I16 || type == TAL_I32 || type == TAL_I64; }
bool is_number(int8_t type) { return type == TAL_I32 || type == TAL_I64 || type == TAL_F64; }

// An update converts both ways among i32, i64 and f64, so an f64 can go into an i64 column. An
// insert takes only whole numbers as the source: i64 goes into u8 or f64, but f64 into i64 is
// refused.
bool converts(fit_rule rule, int8_t to, int8_t from) {
    if (rule == fit_rule::update) return is_number(to) && is_number(from);
    return is_whole(from) && (is_whole(to) || to == TAL_F64);
}

// What a column says when it is offered something else.
ref refusal(fit_rule rule, int8_t type, const tal_t* value) {
    const char* got = type_name(value);
    if (rule == fit_rule::update)
        return tal_error("type", "update: cannot assign %s %s to %s column", got,
                         tal_is_atom(value) ? "value" : "expression", tal_type_name(type));
    // An atom's type is the negated type of its vector, so this names one item rather than the
    // column.
    const char* name = tal_type_name(int8_t(-type));
    if (type == TAL_B8) return tal_error("type", "insert: value type does not match bool column, got %s", got);
    if (is_whole(type)) return tal_error("type", "insert: %s column requires an integer value, got %s", name, got);
    if (type == TAL_F64) return tal_error("type", "insert: f64 column requires a numeric value, got %s", got);
    const bool known = type == TAL_GUID || type == TAL_SYM || type == TAL_STR ||
                       (type >= TAL_TIMESTAMP && type <= TAL_TIME && type != TAL_DATETIME);
    if (!known) return tal_error("type", "insert: unsupported column type %s", tal_type_name(type));
    return tal_error("type", "insert: %s column requires a %s value, got %s", name, name, got);
}

// Fits a mixed list item by item and then packs the atoms into a vector of the column's type. The
// first item that does not fit ends it with that item's error. Nested collections are refused
// before fit_values is called, so the two functions do not recurse any deeper.
ref fit_list(fit_rule rule, int8_t type, const tal_t* list) {
    ref atoms = tal_list_new(list->len);
    for (int64_t i = 0; i < list->len && !atoms.failed(); ++i) {
        tal_t* item = tal_items(list)[i];
        if (!item) item = &__tal_null;
        if (!tal_is_atom(item) && !tal_is_null(item)) return refusal(rule, type, item);
        ref atom = fit_values(rule, type, item);
        if (atom.failed()) return atom;
        atoms = tal_list_push(std::move(atoms), std::move(atom));
    }
    return atoms.failed() ? std::move(atoms) : vector_of_atoms(type, tal_items(atoms), atoms->len);
}

} // namespace

ref fit_values(fit_rule rule, int8_t type, tal_t* value) {
    if (type == TAL_LIST) return share(value);
    // Symbol and text atoms are not tested for being null here; they go on to the type checks
    // below like other values.
    const bool null = tal_is_null(value) || (tal_is_atom(value) && value->type != -TAL_SYM && value->type != -TAL_STR &&
                                             tal_atom_is_null(value));
    // An insert turns a null of whatever type into the column's own null. An update does so only
    // between types that convert: a null i64 fits an f64 column, while a null of an unrelated type
    // goes on to be refused.
    if (null && (rule == fit_rule::insert || converts(rule, type, int8_t(-value->type)))) return tal_typed_null(-type);
    if (value->type == type || value->type == -type) return share(value);
    if (value->type == TAL_LIST) return fit_list(rule, type, value);
    const int8_t from = value->type < 0 ? int8_t(-value->type) : value->type;
    if (from > TAL_STR || value->type == TAL_ENUM) return refusal(rule, type, value);
    if (converts(rule, type, from)) return cast_items(type, value, cast_rule::cut);
    // The answer is a single null atom, whatever the length of the vector.
    if (rule == fit_rule::insert && tal_is_vector(value) && tal_vec_all_null(value)) return tal_typed_null(-type);
    if (!tal_is_vector(value) || rule == fit_rule::update) return refusal(rule, type, value);
    const ref first = collection_elem(value, 0); // messages name what one item is
    return refusal(rule, type, first);
}

// The column with items k of `values`, or an atom for all, in rows[k]; other holders keep the old one.
static ref put_items(tal_t* column, tal_t* values, const int64_t* rows, int64_t n) {
    // Room for 0 more rows is asked for, as items are only overwritten; store_items then has
    // nothing left that can fail.
    if (column->type != TAL_LIST && takes_items(column, values)) {
        ref out = with_room_for(share(column), 0, values);
        if (!out.failed()) store_items(out, rows, n, values);
        return out;
    }
    // Texts and lists: new items behind the old ones, and each row from where its item is.
    const bool each = is_collection(values) && values->len == n;
    // Values that are not a collection of exactly n items become one single new item, which all
    // the rows then share.
    ref more = each                       ? share(values)
               : column->type == TAL_LIST ? tal_list_append(tal_list_new(1), values)
                                          : tal_enlist_fn(&values, 1);
    if (column->type == TAL_LIST && more->type != TAL_LIST && !more.failed()) more = boxed_items(more);
    if (more.failed()) return more;
    const ref both = tal_vec_concat(column, more);
    ref from = first_numbers(column->len);
    if (both.failed()) return both.share();
    if (from.failed()) return from;
    // With column a b c, rows 0 2 and values x y, `both` is a b c x y and `from` becomes 3 1 4,
    // which gathers x b y. A single value x would give 3 1 3, so x b x.
    for (int64_t k = 0; k < n; ++k) tal_data<int64_t>(from)[rows[k]] = column->len + (each ? k : 0);
    return gather(both, tal_data<int64_t>(from), from->len);
}

static ref append_items(tal_t* column, tal_t* values) {
    if (column->type == TAL_LIST) {
        // In a column without a type, a list or vector adds one row for each of its items, and an
        // atom adds one row.
        const ref more = values->type == TAL_LIST ? share(values)
                         : tal_is_vector(values)  ? boxed_items(values)
                                                  : tal_list_append(tal_list_new(1), values);
        return more.failed() ? more.share() : tal_vec_concat(column, more);
    }
    if (!takes_items(column, values)) { // texts, and narrow symbols
        const ref more = tal_is_atom(values) ? tal_enlist_fn(&values, 1) : share(values);
        return more.failed() ? more.share() : tal_vec_concat(column, more);
    }
    ref out = with_room_for(share(column), tal_is_atom(values) ? 1 : values->len, values);
    if (!out.failed()) append_vector(out, values);
    return out;
}

// ---- rows --------------------------------------------------------------------------------------------------

namespace {

// What becomes of one column.
struct column_change {
    // Row numbers in the column: item k of `over` goes to places[k]. They are read only if `over`
    // is set, so they may be null otherwise. This and the next two pointers are borrowed and must
    // outlive finish.
    const tal_t* places;
    tal_t *over, *behind; // null for nothing
    ref made;             // where it cannot change as it lies: narrow symbols, columns without a type

    // All that can fail.
    failure prepare(ref& column) {
        if (!over && !behind) return {};
        const auto takes = [&](const tal_t* items) { return !items || takes_items(column, items); };
        // An empty list has no type yet, so it becomes whatever is put behind it instead of being
        // appended to.
        const bool typed = column->type != TAL_LIST || column->len;
        // Both kinds of values must fit as the column lies, since finish stores them without
        // checking. The room for both is made here, and the items themselves do not change yet.
        if (typed && takes(over) && takes(behind))
            return replace(column, with_room_for(std::move(column), behind ? behind->len : 0, behind, over));
        // Here the whole result is built in `made` and the column is left alone. Overwriting comes
        // first, and the new rows go behind that result, so `made` holds both changes.
        made = over ? put_items(column, over, tal_data<int64_t>(places), places->len) : column.share();
        if (behind && !made.failed()) made = typed ? append_items(made, behind) : share(behind);
        return made.failed() ? failure(made.share()) : failure();
    }
    // Must follow a successful prepare of the same column. A result in `made` already contains
    // both changes, hence the early return.
    void finish(ref& column) {
        if (made) return void(column = std::move(made));
        if (over) store_items(column, tal_data<int64_t>(places), places->len, over);
        if (behind) append_vector(column, behind);
    }
};

} // namespace

ref write_items(ref&& column, const tal_t* places, tal_t* over, tal_t* behind) {
    column_change change{places, over, behind};
    if (failure problem = change.prepare(column)) return problem;
    change.finish(column);
    return std::move(column);
}

ref write_rows(ref&& table, const written_rows& rows) {
    const bool over = rows.places && rows.places->len, behind = rows.more > 0;
    if (!over && !behind) return std::move(table);
    // The table is made our own before its list of columns is, because that list is reached
    // through the table. Other holders of either keep what they had.
    if (failure problem = replace(table, tal_cow(std::move(table)))) return problem;
    ref& columns = owner(tal_items(table)[1]);
    if (failure problem = replace(columns, tal_cow(std::move(columns)))) return problem;
    std::vector<column_change> changes;
    // No finish may run before this loop is through: a failure at a later column then returns
    // while the earlier ones still hold their old items.
    for (int64_t c = 0; c < columns->len; ++c) {
        changes.push_back({rows.places, over ? rows.changed[size_t(c)].get() : nullptr,
                           behind ? rows.added[size_t(c)].get() : nullptr});
        if (failure problem = changes.back().prepare(owner(tal_items(columns)[c]))) return problem;
    }
    // Looks the key columns up anew at each call, because finish may put another object in a
    // column's place.
    const auto keys = [&] {
        std::vector<tal_t*> all;
        for (const int64_t k : rows.keys) all.push_back(tal_items(columns)[k]);
        return all;
    };
    const int n = int(rows.keys.size());
    // The index of several key columns is taken while they still hold the old rows, and handed
    // back under the finished columns once the new rows are in.
    ref index = behind && n > 1 ? keyed_rows_take(keys().data(), n) : ref();
    for (int64_t c = 0; c < columns->len; ++c) changes[size_t(c)].finish(owner(tal_items(columns)[c]));
    if (index) keyed_rows_give(keys().data(), n, std::move(index));
    return std::move(table);
}

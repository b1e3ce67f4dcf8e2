// `t[i]:record` and `d[k]:record`, where d is a keyed table or has records under its keys: each field is written into its
// column, where that takes it as it is.
#include "qlang/run/register_items.h"

using namespace on_registers;

namespace {

constexpr int64_t most = 16;

// The fields of a record by the columns of the table that gets them. A list has them in the order of those, but for records
// under keys, where it is an entry of its own.
class fields {
public:
    const tal_t* names = nullptr; // a record's own
    q_out cells[most];
    int64_t count = 0;

    fields(const tal_t* table, bool lists, const q_out& y) {
        auto* given = reinterpret_cast<tal_t*>(y.word);
        if (y.word < val::boxed || is_row(y)) return;
        const bool record = q_keys_of(y) && tal_items(given)[0]->type == TAL_SYM;
        tal_t* const values = record ? tal_items(given)[1] : given;
        if (record) names = tal_items(given)[0];
        const int64_t wanted = record ? names->len : lists ? tal_table_ncols(table) : 0;
        if (wanted < 2 - record || !is_collection(values) || values->len != wanted || wanted > most) return;
        for (int64_t k = 0; k < wanted; ++k) cells[k] = other_item({values, k});
        count = wanted;
    }
    int64_t name(const tal_t* table, int64_t k) const {
        return names ? tal_sym_at(names, k) : tal_table_col_name(table, k);
    }
};

// A text in the place of a text.
bool takes_alike(const tal_t* column, int64_t i, const q_out& x) {
    const auto* y = reinterpret_cast<const tal_t*>(x.word);
    const auto is_text = [](const tal_t* v) { return v && v->type == TAL_CHARV; };
    return x.word >= val::boxed && held_alone(column, TAL_LIST) && is_text(y) && is_text(tal_items(column)[i]);
}

} // namespace

bool store_record(tal_t* x, const q_out& at, const q_out& y) {
    const bool has_keys = x->type == TAL_DICT;
    tal_t* const table = has_keys ? tal_items(x)[1] : x;
    if (table->type != TAL_TABLE || !is_one(at)) return false;
    const fields given(table, !has_keys || tal_items(x)[0]->type == TAL_TABLE, y);
    if (!given.count) return false;
    item_place places[most];
    q_out row = at;
    for (int64_t k = 0; k < given.count; ++k) {
        const item_place place = places[k] = own_place(k ? table : x, row, {val::sym, given.name(table, k)});
        if (!place.list) return false;
        if (place.at == -1 && has_keys) return q_add_keyed_row(x, at, given.names, given.cells);
        if (uint64_t(place.at) >= uint64_t(place.list->len)) return false;
        row = {val::i64, place.at};
        if (!takes_plain(place.list, given.cells[k]) && !takes_alike(place.list, place.at, given.cells[k]))
            return false;
        for (int64_t i = 0; i < k; ++i)
            if (places[i].list == place.list) return false; // the same name again
    }
    for (int64_t k = 0; k < given.count; ++k) {
        const q_out& cell = given.cells[k];
        if (cell.word < val::boxed) write_plain(places[k].list, places[k].at, cell);
        else owner(tal_items(places[k].list)[places[k].at]) = share(reinterpret_cast<tal_t*>(cell.word));
    }
    return true;
}

// `insert` and `upsert`. A named table is taken out of its variable meanwhile, so that its columns grow where
// they lie; it is put back also when something fails, and is then as it was.
#include <numeric>

#include "qlang/behaviour/append.h"
#include "qlang/io/files/growth.h"
#include "qlang/io/net/providers.h"
#include "qlang/ops/bang.h"
#include "qlang/ops/insert.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

namespace {

// The value of a variable while it changes. A table that new rows are looked up in stays there meanwhile.
class taken_value {
public:
    taken_value(int64_t n, tal_t* held)
        : value(share(held)), name(n), taken(!q_enum_leads_to(held, name) && q_env_handle_take(name, held, true)) {}

    // What the change answered becomes the variable's value.
    failure finish(ref changed) {
        if (changed.failed()) {
            if (taken) q_env_handle_bind(name, value);
            return changed;
        }
        failure problem = q_env_handle_set(name, changed);
        if (problem && taken) q_env_handle_bind(name, changed);
        return problem;
    }

    ref value;

private:
    int64_t name;
    bool taken;
};

// Room for the numbers of the rows that will be added: when there is none, none is to be added either.
ref room_for_numbers(tal_t* rows) {
    int64_t most = q_is_any_table(rows) ? q_count(rows) : 1;
    for (int64_t i = 0; rows->type == TAL_LIST && i < rows->len; ++i)
        if (tal_t* const column = tal_items(rows)[i]; is_collection(column)) most = std::max(most, column->len);
    return tal_vec_new(TAL_I64, most);
}
// The numbers of rows that were added behind `start`.
ref row_numbers(int64_t start, int64_t n, ref room = ref()) {
    ref rows = room ? tal_vec_reserve(std::move(room), n) : tal_vec_of_len(TAL_I64, n);
    if (rows.failed()) return rows;
    rows->len = n;
    std::iota(tal_data<int64_t>(rows), tal_data<int64_t>(rows) + n, start);
    return rows;
}

// A name that is not bound yet gets the rows as its table.
failure create(int64_t name, tal_t* rows) {
    if (!q_is_any_table(rows)) return q_err(Q_ERR_TYPE);
    return q_env_handle_set(name, rows);
}

ref insert_rows(ref& table, tal_t* y) {
    if (q_table_append_atoms(table, y)) return std::move(table);
    ref rows = q_table_rows_normalize(table, y, false);
    if (!rows.failed()) rows = q_table_rows_typed(table, rows);
    return rows.failed() ? std::move(rows) : q_table_append(std::move(table), rows);
}

ref insert_keyed(ref& keyed, tal_t* y) {
    if (std::optional<ref> done = q_table_put_atoms(keyed, y, true)) return std::move(*done);
    ref flat = q_table_flatten(keyed);
    ref rows = flat.failed() ? std::move(flat) : q_table_rows_normalize(flat, y, false);
    if (!rows.failed()) rows = q_key_by(tal_table_ncols(tal_dict_keys(keyed)), rows);
    flat = ref();
    return rows.failed() ? std::move(rows) : q_table_put(std::move(keyed), rows, true);
}

// Rows for a table that lies elsewhere.
ref insert_far(tal_t* carrier, tal_t* rows) {
    if (!q_type_is_table(rows)) return q_err(Q_ERR_TYPE);
    const ref before = q_provider_carrier_count(carrier);
    if (before.failed()) return before.share();
    if (!q_type_is_int_atom(before) || q_type_as_i64(before) < 0) return q_err(Q_ERR_TYPE);
    const ref done = q_provider_write(q_type_coord_sym(carrier), rows, true);
    return done.failed() ? done.share() : row_numbers(q_type_as_i64(before), q_count(rows));
}

} // namespace

ref q_insert(tal_t* x, tal_t* y) {
    if (x->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    if (q_is_vl(x)) {
        const ref carrier = q_provided.find(x->i64);
        if (!carrier.failed()) return insert_far(carrier, y);
        const ref made = q_provider_write(x->i64, y, true);
        return made.failed() ? made.share() : row_numbers(0, q_count(y));
    }
    if (tal_sym_text(x->i64).starts_with(':'))
        return q_err_why(Q_ERR_TYPE, "file names are for upsert; insert takes a variable");
    tal_t* held = q_env_handle_get(x->i64);
    if (!held) {
        ref numbers = room_for_numbers(y);
        if (numbers.failed()) return numbers;
        if (failure problem = create(x->i64, y)) return problem;
        return row_numbers(0, q_count(y), std::move(numbers));
    }
    if (q_provider_carrier_is(held)) {
        const ref carrier = share(held);
        return insert_far(carrier, y);
    }
    if (!q_is_any_table(held)) return q_err(Q_ERR_TYPE);
    if (q_type_is_mounted(held)) return q_err(Q_ERR_SPLAY);
    int64_t before = q_count(held);
    if (q_type_is_table(held) && q_add_row_at_hand(x->i64, held, y, true)) return row_numbers(before, 1);
    ref numbers = room_for_numbers(y);
    if (numbers.failed()) return numbers;
    taken_value table(x->i64, held);
    const bool keyed = q_type_is_keyed(held);
    ref changed = q_catch_full([&] { return keyed ? insert_keyed(table.value, y) : insert_rows(table.value, y); });
    int64_t after = q_count(changed);
    if (failure problem = table.finish(std::move(changed))) return problem;
    return row_numbers(before, after - before, std::move(numbers));
}

ref q_upsert(tal_t* x, tal_t* given) {
    const ref y = q_provided_table(given);
    if (y.failed()) return y.share();
    if (q_is_any_table(x)) {
        ref table = share(x);
        return q_table_upsert(std::move(table), y, true, false);
    }
    if (q_is_vl(x)) return q_provider_write(x->i64, y, true);
    tal_t* held = x->type == -TAL_SYM && !tal_sym_text(x->i64).starts_with(':') ? q_env_handle_get(x->i64) : x;
    if (q_provider_carrier_is(held)) {
        const ref done = q_provider_write(q_type_coord_sym(held), y, true);
        return done.failed() ? done.share() : share(x);
    }
    if (x->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    if (held == x) return q_wirefile_append(x, y);
    if (held && !q_is_any_table(held)) return q_err(Q_ERR_TYPE);
    if (held && q_type_is_mounted(held)) return q_err(Q_ERR_SPLAY);
    if (held && q_add_row_at_hand(x->i64, held, y, false)) return share(x);
    failure problem;
    if (!held) {
        problem = create(x->i64, y);
    } else {
        taken_value table(x->i64, held);
        problem = table.finish(q_catch_full([&] { return q_table_upsert(std::move(table.value), y, true, false); }));
    }
    if (problem) return problem;
    return share(x);
}

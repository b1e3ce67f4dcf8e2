/*
 * Writes the columns of a join's answer while the partners are still being found. add() notes a
 * source column, open() puts a fresh vector of n rows in its place, and take() fills stretches of
 * these vectors at places that the caller gives. column() and behind() come last: they mark nulls
 * by the flag that take() shares between threads, and move the vectors out.
 */
#include "ops/joins/taken_columns.h"

#include <algorithm>

#include "ops/expression/member_set.h"
#include "ops/index/find.h"
#include "vec/dict.h"

static bool is_plain(const tal_t* column) {
    return tal_is_vector(column) && column->type <= TAL_ENUM && tal_mmod(column) == TAL_MMOD_HEAP &&
           !tal_is_slice(column);
}

bool taken_columns::add(int64_t name, tal_t* column, bool of_right, missing otherwise, tal_t* own) {
    if (!is_plain(column)) return false;
    // take() lays items of `own` over the picked ones as plain words of one width, so both columns
    // must agree in type and width.
    if (own &&
        (!is_plain(own) || own->type != column->type || own->type == TAL_ENUM || tal_width(own) != tal_width(column)))
        return false;
    all.push_back({name, of_right, otherwise, item_source(column), share(column), share(own)});
    if (otherwise == missing::zero) all.back().from.give_zeros();
    return true;
}

failure taken_columns::open(int64_t n) {
    for (taken& t : all) {
        t.column = tal_vec_like(t.column, n);
        if (t.column.failed()) return t.column.share();
    }
    return {};
}

void taken_columns::take(int64_t place, std::span<const int64_t> left, std::span<const int64_t> right) {
    for (const taken& t : all) {
        const std::span rows = t.of_right ? right : left;
        // Counted in bytes: with items of 8 bytes, place 10 starts at byte 80.
        char* const to = tal_data<char>(t.column) + place * t.from.width();
        t.from.pick(rows.data(), int64_t(rows.size()), to);
        if (!t.own) continue;
        with_width(tal_width(t.own), [&]<class Item>(type_tag<Item>) {
            const Item* const mine = tal_data<Item>(t.own) + place;
            auto* const item = reinterpret_cast<Item*>(to);
            // `own` is read at the place in the answer and not at a row number, so the answer's
            // rows must be the left rows in their order.
            for (size_t i = 0; i < rows.size(); ++i) item[i] = rows[i] < 0 ? mine[i] : item[i];
        });
    }
    // Threads only raise this flag, so relaxed order is enough as long as finished() runs after
    // they are done.
    if (std::ranges::min(right) < 0) absent.store(true, std::memory_order_relaxed);
}

ref taken_columns::finished(taken& t) const {
    t.from.note_nulls(t.column, t.of_right && t.otherwise == missing::null && absent);
    if (t.own && tal_may_have_nulls(t.own) && t.own->type != TAL_SYM) tal_vec_mark_nulls(t.column);
    return std::move(t.column);
}
ref taken_columns::column(int64_t name) {
    const auto known = std::ranges::find(all, name, &taken::name);
    return known == all.end() ? ref() : finished(*known);
}
ref taken_columns::behind(ref table) {
    for (taken& t : all) {
        if (table.failed()) break;
        // column() has moved this one out already.
        if (!t.column) continue;
        const ref column = finished(t);
        table = tal_table_add_col(std::move(table), t.name, column);
    }
    return table;
}

ref values_beside(tal_t* keys, tal_t* values, tal_t* probes) {
    taken_columns beside;
    if (keys->type != probes->type || !member_set::admits(keys->type) || tal_has_index(keys) ||
        !taken_columns::suits(probes->len, keys->len) || values->type == TAL_ENUM || !beside.add(0, values, true))
        return ref();
    if (failure problem = beside.open(probes->len)) return problem;
    const tal_err_t status = each_partner(&keys, &probes, 1, probes->len,
                                          [&](int64_t at, std::span<const int64_t> key) { beside.take(at, {}, key); });
    if (status) return failure(status);
    return beside.column(0);
}

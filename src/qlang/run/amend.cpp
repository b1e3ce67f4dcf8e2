// Amending lists, and the way in to all kinds of values.
#include "qlang/run/amend.h"

#include <algorithm>

#include "ops/rows/buffer.h"
#include "ops/rows/depth.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/behaviour/sought_rows.h"
#include "qlang/run/caller.h"
#include "qlang/run/register_items.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/word_row.h"

namespace {

[[maybe_unused]] const bool installed = (q_amend_below = q_index_amend, true);

bool converts(const tal_t* to, const tal_t* v) { return q_cast_on_store(to->type, std::abs(v->type)); }

// ---- one item ----

// What is stored, as x takes it. An error and never an exception, at which the list on its way here would be gone.
ref as_item_of(tal_t* x, tal_t* v) {
    return q_catch_full([&] { return x->type == TAL_ENUM ? q_enum_coerce(x, v) : q_dollar_cast(x->type, v); });
}

// Puts v in place of item p of a list or vector.
ref store(ref&& x, int64_t p, ref v, bool assigns) {
    if (x->type == TAL_LIST) {
        ref out = tal_cow(std::move(x));
        if (out.failed()) return out;
        tal_vec_touch(out);
        owner(tal_items(out)[p]) = std::move(v);
        return out;
    }
    if (x->type == TAL_STR) {
        if (may_be_packed(v)) return tal_str_vec_set(std::move(x), p, chars_of(v));
        ref list = texts_as_list(x);
        if (list.failed()) return list;
        x = ref();
        return store(std::move(list), p, std::move(v), assigns);
    }
    if (x->type == TAL_ENUM ? v->type != -TAL_ENUM : assigns && v->type < 0 && converts(x, v)) {
        v = as_item_of(x, v);
        if (v.failed()) return v;
    }
    if (v->type < 0 && takes_items(x, v)) {
        ref out = with_room(std::move(x), 0);
        if (!out.failed()) store_items(out, &p, 1, v);
        return out;
    }
    bool null = v->type != -x->type && tal_atom_is_null(v);
    if (!null && v->type != -x->type) return q_err(Q_ERR_TYPE);
    ref out = tal_cow(std::move(x));
    if (out.failed()) return out;
    tal_vec_touch(out);
    if (null ? tal_vec_set_null(out, p) != TAL_OK : !store_typed_elem(out, p, v)) {
        // Types without a null of their own hold zero, a blank or the empty symbol.
        with_items(out, [&]<class T>(type_tag<T>) { tal_data<typename T::item>(out)[p] = T::null(); });
    }
    return out;
}

// Takes item p out, lets `f` amend it, and puts what it answers back.
template <class F>
ref within(ref&& list, int64_t p, F&& f) {
    ref out = tal_cow(std::move(list));
    if (out.failed()) return out;
    tal_vec_touch(out);
    ref& slot = owner(tal_items(out)[p]);
    ref item = std::move(slot);
    ref changed = f(std::move(item));
    if (changed.failed()) {
        slot = std::move(item);
        list = std::move(out);
        return changed;
    }
    slot = std::move(changed);
    return out;
}

// A list whose item p has changed becomes a vector where it can.
ref settled(ref list, int64_t p) {
    if (list.failed() || list->type != TAL_LIST) return list;
    const tal_t *first = tal_items(list)[0], *item = tal_items(list)[p];
    return first && item && first->type == item->type ? q_list_collapse(std::move(list)) : std::move(list);
}

ref amend_item(ref&& x, int64_t p, q_path rest, const q_change& c, tal_t* y) {
    if (p < 0 || p >= x->len) return q_err(Q_ERR_INDEX);
    if (!rest.empty()) {
        if (x->type == TAL_STR) {
            ref item = q_item(x, p);
            if (!item.failed()) item = q_amend(std::move(item), rest[0], rest.subspan(1), c, y);
            return item.failed() ? std::move(item) : store(std::move(x), p, std::move(item), c.assigns);
        }
        if (x->type != TAL_LIST) return q_err(Q_ERR_TYPE);
        return within(std::move(x), p,
                      [&](ref&& item) { return q_amend(std::move(item), rest[0], rest.subspan(1), c, y); });
    }
    if (c.appends && y && x->type == TAL_LIST) {
        return within(std::move(x), p,
                      [&](ref&& item) { return q_catch_full([&] { return c.append(std::move(item), y); }); });
    }
    if (!c.f) return store(std::move(x), p, share(y), c.assigns);
    ref old = q_item(x, p);
    if (old.failed()) return old;
    ref item = c.apply(old, y);
    if (item.failed()) return item;
    old = ref();
    return store(std::move(x), p, std::move(item), c.assigns);
}

// ---- many items ----

// Item k of what is stored or combined: y's own when it has items, else y whole.
struct operands {
    tal_t* y;
    bool each;
    ref at(int64_t k) const { return !y ? ref() : each ? q_item(y, k) : share(y); }
};

// All positions of a typed vector at once, where nothing can fail any more.
bool scatter(ref& x, const int64_t* rows, int64_t n, tal_t* y, bool each, ref& problem) {
    if (x->type == TAL_LIST || !takes_items(x, y) || each == tal_is_atom(y)) return false;
    ref out = with_room_for(std::move(x), 0, y);
    if (out.failed()) return problem = std::move(out), true;
    store_items(out, rows, n, y);
    x = std::move(out);
    return true;
}

// Combines plain numbers where they lie, repeated positions one after the other. Answers how far it
// came: what is no such pair is left to the verb.
int64_t count_numbers(tal_t* x, const int64_t* rows, int64_t n, const q_change& c, tal_t* y, bool each) {
    if (each && y->type != TAL_I64 && y->type != TAL_F64) return 0;
    tal_vec_touch(x);
    bool whole = x->type == TAL_I64;
    int64_t* to = tal_data<int64_t>(x);
    val right = each ? val() : val::from(y);
    for (int64_t k = 0; k < n; ++k) {
        if (each) right = q_item_val(y, k);
        int64_t& item = to[rows[k]];
        val next, old = whole ? val::of(item) : val::of(std::bit_cast<double>(item));
        if (!c.quick(old, right, next) || !next.is(whole ? val::i64 : val::f64)) return k;
        item = next.bits();
        if (whole ? item == type_row<TAL_I64>::null() : next.as_f64() != next.as_f64()) x->attrs |= TAL_ATTR_HAS_NULLS;
    }
    return n;
}

ref amend_rows(ref&& x, const int64_t* rows, int64_t n, q_path rest, const q_change& c, tal_t* y) {
    operands values{y, y && q_iterates(y)};
    if (values.each && q_count(y) != n) return q_err(Q_ERR_LENGTH);
    if (std::any_of(rows, rows + n, [&](int64_t p) { return p < 0 || p >= x->len; })) return q_err(Q_ERR_INDEX);
    if (n == 0) return std::move(x);
    if (rest.empty() && !c.f) {
        ref problem, converted;
        if (x->type == TAL_ENUM || (c.assigns && converts(x, y))) {
            converted = as_item_of(x, y);
            if (converted.failed()) return converted;
            y = converted;
        }
        if (scatter(x, rows, n, y, values.each, problem)) return problem ? std::move(problem) : std::move(x);
    }
    // Item by item; the old items stand by until all is well. Attributes would not come back with them: what
    // has one is copied, once, since the copy has none.
    ref whole = x->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX) ? x.share() : ref();
    ref before = whole ? ref() : gather(x, rows, n);
    if (!whole && before.failed()) return before;
    ref out = std::move(x);
    int64_t done = 0;
    if (rest.empty() && c.quick && y && (out->type == TAL_I64 || out->type == TAL_F64)) {
        ref own = tal_cow(std::move(out));
        if (own.failed()) {
            x = std::move(out);
            return own;
        }
        out = std::move(own);
        done = count_numbers(out, rows, n, c, y, values.each);
    }
    for (int64_t k = done; k < n; ++k) {
        ref item = values.at(k);
        ref next = item.failed() ? std::move(item) : amend_item(std::move(out), rows[k], rest, c, item);
        if (!next.failed()) {
            out = std::move(next);
            continue;
        }
        if (whole) {
            x = std::move(whole);
            return next;
        }
        for (int64_t j = k; j-- > 0;) {
            ref old = q_item(before, j);
            if (!old.failed() && out->type == TAL_LIST) owner(tal_items(out)[rows[j]]) = std::move(old);
            else if (!old.failed() && out->type == TAL_STR)
                (void)replace(out, store(std::move(out), rows[j], std::move(old), false));
            else if (!old.failed()) store_typed_elem(out, rows[j], old);
        }
        x = std::move(out);
        return next;
    }
    return settled(std::move(out), rows[0]);
}

// Positions as whole numbers; null when the index is a list of something else.
buffer<int64_t> rows_of(const tal_t* i, int64_t count) {
    int64_t n = i ? i->len : count;
    buffer<int64_t> rows(n);
    if (!rows) return rows;
    if (!i) {
        for (int64_t k = 0; k < n; ++k) rows[k] = k;
        return rows;
    }
    with_items(i, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls != type_class::guid) {
            for (int64_t k = 0; k < n; ++k) rows[k] = int64_t(tal_data<typename T::item>(i)[k]);
        }
    });
    return rows;
}

ref amend_list(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y) {
    if (q_index_elided(i) || (i->type > 0 && q_index_counts(i->type))) {
        tal_t* index = q_index_elided(i) ? nullptr : i;
        buffer<int64_t> rows = rows_of(index, x->len);
        if (!rows) return q_err(Q_ERR_WSFULL);
        return amend_rows(std::move(x), rows.get(), index ? index->len : x->len, rest, c, y);
    }
    if (i->type == TAL_LIST) return q_amend_each(std::move(x), i, rest, c, y);
    int64_t p = 0;
    if (i->type >= 0 || !q_type_count_i64(i, &p)) return q_err(Q_ERR_TYPE);
    return q_amend_item(std::move(x), p, rest, c, y);
}

} // namespace

ref q_change::append(ref&& item, tal_t* y) const {
    return extends && q_is_one_more(item, y) ? q_append(std::move(item), y) : q_join_grow(std::move(item), y);
}

ref q_change::apply(tal_t* item, tal_t* y) const {
    if (!f) return share(y);
    if (extends && item) return append(share(item), y);
    tal_t* args[] = {item, y};
    return q_apply_row(f, row, args, y ? 2 : 1);
}

ref q_amend_item(ref&& list, int64_t p, q_path rest, const q_change& c, tal_t* y) {
    return settled(amend_item(std::move(list), p, rest, c, y), p);
}

// The value is shared meanwhile, so that the caller's stays whole when one of them fails.
ref q_amend_each(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y, q_amend_fn amend) {
    operands values{y, y && q_iterates(y)};
    if (values.each && q_count(y) != i->len) return q_err(Q_ERR_LENGTH);
    if (i->len == 1) { // which changes wholly or not at all
        const ref index = q_item(i, 0), item = values.at(0);
        if (index.failed() || item.failed()) return index.failed() ? index.share() : item.share();
        return amend(std::move(x), index, rest, c, item);
    }
    ref out = x.share();
    for (int64_t k = 0; k < i->len; ++k) {
        const ref index = q_item(i, k), item = values.at(k);
        ref next = index.failed()  ? index.share()
                   : item.failed() ? item.share()
                                   : amend(std::move(out), index, rest, c, item);
        if (next.failed()) return next;
        out = std::move(next);
    }
    x = ref();
    return out;
}

ref q_amend(ref&& x, tal_t* i, q_path rest, const q_change& c, tal_t* y) {
    if (!x) return q_err(Q_ERR_TYPE);
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (!q_index_elided(i) && i->type == TAL_STR) {
        const ref keys = texts_as_list(i);
        return keys.failed() ? keys.share() : q_amend(std::move(x), keys, rest, c, y);
    }
    // Caught at each level, as those above still have to put back what they took out.
    return q_catch_full([&]() -> ref {
        if (x->type == TAL_TABLE) return q_amend_table(std::move(x), i, rest, c, y);
        if (x->type == TAL_DICT) return q_amend_dict(std::move(x), i, rest, c, y);
        if (is_collection(x)) return amend_list(std::move(x), i, rest, c, y);
        return q_err(Q_ERR_TYPE);
    });
}

// `@[text;0;upper]`: a word makes another item of the same type of the one at a plain position. Nothing for all others,
// and x is as it was.
static ref changed_by_word(ref& x, const tal_t* i, tal_t* f, const q_op_row* row) {
    const bool plain = x->type > 0 && x->type <= TAL_TIME && x->type != TAL_SYM && i->type == -TAL_I64 &&
                       uint64_t(i->i64) < uint64_t(x->len) && !(x->attrs & ~TAL_ATTR_HAS_NULLS);
    if (!plain || !row || f->type != TAL_UNARY || row->side_effect || !row->deterministic ||
        (f->attrs & (TAL_FN_SPECIAL | TAL_FN_RESTRICTED)))
        return {};
    const ref old = q_item(x, i->i64), item = old.failed() ? old.share() : tal_fn_body1(f)(old);
    if (!item || item->type != -x->type || tal_atom_is_null(item)) return {};
    ref out = tal_cow(std::move(x));
    if (out.failed()) return {};
    store_typed_elem(out, i->i64, item);
    return out;
}

static ref amend_at(ref&& x, tal_t* const* path, int64_t n, tal_t* f, tal_t* y, bool variable) {
    if (!x || x.failed()) return q_err(Q_ERR_TYPE);
    if (x->type == -TAL_SYM) return q_err(Q_ERR_DOMAIN);
    const q_op_row* row = q_is_builtin(f) ? q_registry_row_of(f, y ? 2 : 1) : nullptr;
    if (n == 1 && !y && path[0]) {
        if (ref changed = changed_by_word(x, path[0], f, row)) return changed;
    }
    bool stores = y && row && row->calls(q_index_assign);
    const q_quick_verb* quick = stores ? nullptr : q_quick(row);
    const bool appends = row && row->calls(q_join);
    const q_change c{stores ? nullptr : f,       row, appends, y && (!f || stores), appends && variable && y,
                     quick ? quick->fn : nullptr};
    if (n > 0 && (is_collection(x) || x->type == TAL_TABLE || x->type == TAL_DICT)) {
        return q_amend(std::move(x), path[0], {path + 1, size_t(n - 1)}, c, y);
    }
    ref out = c.apply(x, y);
    if (!out.failed()) x = ref();
    return out;
}

ref q_index_assign(tal_t*, tal_t* y) { return share(y); }

ref q_index_amend(ref&& x, tal_t* const* path, int64_t n, tal_t* f, tal_t* y) {
    return amend_at(std::move(x), path, n, f, y, false);
}
ref q_variable_amend(ref&& x, tal_t* const* path, int64_t n, tal_t* f, tal_t* y) {
    return amend_at(std::move(x), path, n, f, y, true);
}

ref q_amended(ref&& x, tal_t* i, tal_t* f, tal_t* y, bool deep) {
    constexpr int max_path = 2048;
    if (!deep) return q_index_amend(std::move(x), &i, 1, f, y);
    if (!is_collection(i)) return q_err(Q_ERR_TYPE);
    if (i->len > max_path) return q_err(Q_ERR_STACK);
    std::vector<ref> steps;
    std::vector<tal_t*> path;
    for (int64_t k = 0; k < i->len; ++k) {
        steps.push_back(q_item(i, k));
        if (steps.back().failed()) return std::move(steps.back());
        path.push_back(steps.back());
    }
    return q_index_amend(std::move(x), path.data(), int64_t(path.size()), f, y);
}

// `@[x;i;+;y]` and `.[x;path;+;y]` at the end of a lambda, which has no other use for its local x: the items change where
// they lie.
q_out run::amend_last(const q_node& self, tal_t** locals) {
    val given[4];
    for (int i = 3; i > 0; --i) {
        given[i] = q_run(*self.kids[i + 1], locals);
        if (given[i].failed()) return std::move(given[i]);
    }
    return amend_with(self, locals, given);
}

q_out run::amend_with(const q_node& self, tal_t** locals, val* given) {
    tal_t* args[4];
    ref& x = owner(locals[self.slot]);
    if (self.number) { // a verb that is quick with numbers
        const auto leaves = [](auto&&...) { return false; };
        const q_out i = look_at(given[1].look()), y = look_at(given[3].look());
        if (on_registers::amend_at(tal_op(self.number - 1), {uintptr_t(x.get()), 0}, i, y, leaves))
            return val(x.share());
    }
    q_box(given + 1, 3, args + 1);
    args[0] = x;
    q_works(self);
    const bool own = x->rc == 1 && (is_collection(x) || x->type == TAL_TABLE || x->type == TAL_DICT);
    // Other functions than words may ask for x by its name.
    if (!own || !q_is_builtin(args[2]) || q_type_coord_kind(x)) return val(q_apply_row(self.value, self.row, args, 4));
    ref taken = std::exchange(x, tal_list_new(0));
    ref changed = q_catch_full([&] {
        const q_for_now prompt(q_dbg_waits, true);
        const bool deep = self.value == q_registry_lookup(q_glyph_sym('.'), 2);
        return q_amended(std::move(taken), args[1], args[2], args[3], deep);
    });
    if (!changed.failed()) return val(std::move(changed));
    x = std::move(taken);
    return val(q_dbg_filter(std::move(changed), self.value, args, 4));
}

// Making and shifting lists, and filling their nulls: `enlist`, `til`, `where`, `xprev`, `fills`, `^`.
#include <algorithm>

#include "mem/copy.h"
#include "ops/rows/buffer.h"
#include "ops/rows/carry.h"
#include "ops/rows/collect.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/ops/til_and_fills.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "vec/dict.h"

namespace {

// Each position as often as its count says.
ref repeated_positions(tal_t* counts) {
    // Counts 2 0 3 give 0 0 2 2 2. The first pass checks and adds up the counts, so that the
    // second can write into a vector of the exact length without further checks.
    return with_type(counts->type, [&]<class T>(type_tag<T>) {
        if constexpr (T::cls != type_class::integer) return q_err(Q_ERR_TYPE);
        else {
            int64_t total = 0;
            for (auto n : items<typename T::item>(counts)) {
                if (n < 0) return q_err(Q_ERR_DOMAIN);
                if (__builtin_add_overflow(total, int64_t(n), &total)) return q_err(Q_ERR_LIMIT);
            }
            // Keeps the size in bytes, eight for each position, well within 64 bits.
            if (total > INT64_MAX / 16) return q_err(Q_ERR_WSFULL);
            ref out = tal_vec_of_len(TAL_I64, total);
            if (out.failed()) return out;
            int64_t *next = tal_data<int64_t>(out), i = 0;
            // fill_n returns the end of the run it wrote, where the next run starts. A count of
            // zero writes nothing but still moves i on.
            for (auto n : items<typename T::item>(counts)) next = std::fill_n(next, n, i++);
            return out;
        }
    });
}

// The last item that was no null, in place of each null behind it.
template <class Item, class IsNull>
ref fill_forward(const Item* x, ref out, Item null, IsNull is_null) {
    Item* const to = tal_data<Item>(out);
    // Searches backwards for what a range would hand on, so that this can be known without writing
    // the range. A range of nulls only, or an empty one, yields null, which merge then passes over
    // in favour of what came before.
    const auto last_in = [=](int64_t start, int64_t end) {
        while (end > start && is_null(x[end - 1])) --end;
        return end > start ? x[end - 1] : null;
    };
    const auto merge = [=](const Item& before, const Item& last) { return is_null(last) ? before : last; };
    const auto write = [=](int64_t start, int64_t end, Item& carried) {
        Item last = carried;
        // Nulls can remain only at the front of a range: once one item is known, everything behind
        // it is filled. The first merged item therefore answers for the whole range.
        const bool nulls = start < end && is_null(merge(last, x[start]));
        for (int64_t i = start; i < end; ++i) to[i] = last = merge(last, x[i]);
        carried = last;
        return nulls;
    };
    return fill_carrying(std::move(out), null, true, last_in, merge, write);
}

// The items by so many places further on, and nulls where they leave room.
ref shifted(tal_t* y, int64_t by) {
    constexpr int64_t nowhere = -1;
    // Row -1 lies outside y, so gathering it gives the null that suits y's type.
    const ref null = gather(y, &nowhere, 1);
    ref out = null.failed() ? null.share() : tal_vec_like(y, y->len);
    if (out.failed()) return out;
    const bool whole = with_width(tal_width(y), [&]<class Item>(type_tag<Item>) {
        // Relies on by lying within the length of y, which q_xprev ensures by clamping; otherwise
        // stay would be negative. For 1 2 3 and by 1, room is 1 and stay is 2, giving null 1 2; by
        // -1 gives 2 3 null.
        const int64_t room = std::abs(by), stay = y->len - room;
        Item* const to = tal_data<Item>(out);
        std::fill_n(by > 0 ? to : to + stay, room, *tal_data<Item>(null));
        return tal_copy_or_stop(by > 0 ? to + room : to, by > 0 ? tal_data<Item>(y) : tal_data<Item>(y) + room,
                                uint64_t(stay) * sizeof(Item));
    });
    if (!whole) return q_err(Q_ERR_STOP);
    // The flag may be set although the nulls of y were shifted out: it says that there may be
    // nulls, not that there are.
    if (tal_may_have_nulls(y) || (by && tal_may_have_nulls(null))) out->attrs |= TAL_ATTR_HAS_NULLS;
    return out;
}

bool is_symbol(const tal_t* x) { return x->type == TAL_SYM || x->type == -TAL_SYM; }

ref fill_symbols(tal_t* x, tal_t* y, int64_t n) {
    if (!is_symbol(x) || !is_symbol(y)) return q_err(Q_ERR_TYPE);
    // Id 0 is the null symbol, here and in the loop below.
    if (tal_is_atom(x) && tal_is_atom(y)) return share(y->i64 ? y : x);
    ref out = tal_column_new(TAL_SYM, n);
    if (out.failed()) return out;
    // An atom gives the same id for every position, so one loop serves atoms and vectors on either
    // side.
    auto id = [](tal_t* v, int64_t i) { return uint32_t(tal_is_atom(v) ? v->i64 : tal_sym_at(v, i)); };
    uint32_t* const to = tal_data<uint32_t>(out);
    return fill_items(std::move(out), [=](int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) {
            const uint32_t own = id(y, i);
            to[i] = own ? own : id(x, i);
        }
        return false;
    });
}

} // namespace

ref q_enlist_all(tal_t** args, int64_t n) {
    if (n == 0) return tal_vec_new(TAL_I64, 0);
    if (n == 1) return q_collect(args, 1); // a record becomes a table of one row
    bool numbers = true, real = false;
    ref list = tal_vec_of_len(TAL_LIST, n);
    if (list.failed()) return list;
    for (int64_t i = 0; i < n; ++i) {
        // detach gives up the new reference without releasing it, and the list owns it from then
        // on.
        tal_items(list)[i] = share(args[i]).detach();
        numbers &= args[i]->type == -TAL_I64 || args[i]->type == -TAL_F64;
        real |= args[i]->type == -TAL_F64;
    }
    // Reached only if every item is a long or float atom and at least one is a float: 1 and 2.5
    // become a float vector. Longs alone are left to the collapse below.
    if (numbers && real) return q_dollar_cast(TAL_F64, list); // longs beside floats
    // With a dictionary in front the items stay a general list.
    return q_type_is_dict(args[0]) ? std::move(list) : q_list_collapse(std::move(list));
}

ref q_til(tal_t* x) {
    switch (x->type) {
    case -TAL_B8:
    case -TAL_U8:
    case -TAL_I16:
    case -TAL_I32:
    case -TAL_I64: break;
    default: return tal_error("type", "til: argument must be an i64 atom, got %s", tal_type_name(x->type));
    }
    // Zero is allowed; a negative count has to stop here, before it is used as a length.
    if (x->i64 < 0) return tal_error("domain", "til: count must be non-negative, got %lld", (long long)(x->i64));
    return first_numbers(x->i64);
}

ref q_where(tal_t* x) {
    if (q_type_is_plain_dict(x)) {
        // The values are treated as counts or booleans of their own, and the positions found pick
        // the keys: a, b and c with values 2 0 1 give a a c.
        ref at = q_where(tal_dict_vals(x));
        if (at.failed()) return at;
        return q_index_at(tal_dict_keys(x), at);
    }
    // An empty general list has no item type to check, so it is answered before the tests by type.
    if (q_type_is_empty_list(x)) return q_type_empty(TAL_I64);
    if (x->type == TAL_B8) return true_positions(x);
    if (q_type_is_int_vec(x)) return repeated_positions(x);
    return tal_error("type", "where: argument must be a b8 vector, got %s", tal_type_name(x->type));
}

ref q_xprev(tal_t* n, tal_t* y) {
    int64_t by;
    // A null shift is refused as a type error, since it names no distance.
    if (!q_type_strict_i64(n, &by) || tal_atom_is_null(n)) return q_err(Q_ERR_TYPE);
    if (!q_type_is_general(y) && (!tal_is_vector(y) || y->type > TAL_TIME)) return q_err(Q_ERR_TYPE);
    // Must come before the code below, which reads the first item of a general list.
    if (y->len == 0) return share(y);
    by = std::clamp(by, -y->len, y->len);
    if (tal_is_vector(y) && y->type <= TAL_TIME) return shifted(y, by);
    ref filler;
    if (y->type == TAL_LIST) { // an empty vector of the first item's type
        // Atoms carry the negated type code of their vectors, so the sign is dropped to find the
        // vector type. A missing first item counts as type 0.
        tal_t* first = tal_items(y)[0];
        int8_t type = first ? int8_t(first->type < 0 ? -first->type : first->type) : int8_t{0};
        // An enumeration's empty column needs the domain of the item, which the type code alone
        // does not tell.
        filler = type == TAL_ENUM   ? q_enum_null_col(q_enum_domain(first), 0)
                 : type <= TAL_TIME ? q_type_empty(type)
                                    : tal_list_new(0);
        if (filler.failed()) return filler;
    }
    buffer<int64_t> rows(y->len);
    if (!rows) return q_err(Q_ERR_WSFULL);
    // Place i takes the item by places before it. For three items, by 1 gives rows -1 0 1 and by
    // -1 gives 1 2 3; rows -1 and 3 lie outside y, where the filler decides what is shown.
    for (int64_t i = 0; i < y->len; ++i) rows[i] = i - by;
    return gather(y, rows.get(), y->len, filler);
}

ref q_fills(tal_t* x) {
    if (tal_is_atom(x) || uint8_t(x->type) > TAL_DICT || q_type_is_empty_list(x)) return share(x);
    if (x->type == TAL_SYM) {
        ref out = tal_vec_like(x, x->len);
        if (out.failed()) return out;
        // Symbol ids come in several widths, and out was made like x, so reading and writing use
        // the same Id.
        return with_ids(x, [&]<class Id>(type_tag<Id>) {
            return fill_forward(tal_data<Id>(x), std::move(out), Id{0}, [](Id id) { return id == 0; });
        });
    }
    if (!tal_is_vector(x) || x->type > TAL_TIME) return q_err(Q_ERR_NYI);
    // Without possible nulls x is shared unchanged. Characters and guids are scanned in any case,
    // as the flag is not relied on for blanks and zero guids.
    if (!tal_may_have_nulls(x) && x->type != TAL_CHARV && x->type != TAL_GUID) return share(x);
    ref out = tal_vec_of_len(x->type, x->len);
    if (out.failed()) return out;
    return with_type(x->type, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        const auto is_null = [](const item& v) {
            if constexpr (T::cls == type_class::guid) return v == item{};
            else if constexpr (T::code == TAL_CHARV) return v == ' ';
            else return T::is_null(v);
        };
        // What stands before the first known item. Leading nulls keep it, so null 3 null 5 becomes
        // null 3 3 5.
        const item before = [] {
            if constexpr (T::code == TAL_CHARV) return item(' ');
            else if constexpr (T::cls == type_class::guid) return item{};
            else return item(T::null());
        }();
        return fill_forward(tal_data<item>(x), std::move(out), before, is_null);
    });
}

ref q_fill(tal_t* x, tal_t* y) {
    bool one_x = tal_is_atom(x), one_y = tal_is_atom(y);
    // An atom goes with any length; only two collections have to agree.
    if (!one_x && !one_y && is_collection(x) && is_collection(y) && x->len != y->len) return q_err(Q_ERR_LENGTH);
    int64_t n = !one_y ? y->len : one_x ? 1 : x->len;
    if (q_enum_is(x) || q_enum_is(y)) {
        ref a = q_enum_plain(x), b = q_enum_plain(y);
        if (a.failed()) return a;
        if (b.failed()) return b;
        // Symbols fill symbols only: fill_symbols gives a type error if just one side is a symbol.
        return is_symbol(a) || is_symbol(b) ? fill_symbols(a, b, n) : q_err(Q_ERR_TYPE);
    }
    if (is_symbol(x) || is_symbol(y)) return fill_symbols(x, y, n);
    int8_t a = q_type_elem_tag(x), b = q_type_elem_tag(y);
    // Equal item types are kept and different ones need a common type. A side without a single
    // item type leads to 0, which the next line refuses.
    int8_t type = a < 0 && b < 0 ? a == b ? int8_t(-a) : q_type_common(-a, -b) : int8_t{0};
    if (type <= 0 || type > TAL_TIME) return q_err(Q_ERR_TYPE);
    // Both sides are cast before any null is looked for, so the loop compares and copies items of
    // one type.
    ref filler = q_dollar_cast(type, x), value = q_dollar_cast(type, y);
    if (filler.failed()) return filler;
    if (value.failed()) return value;
    return with_type(type, [&]<class T>(type_tag<T>) {
        using item = typename T::item;
        // Characters are compared with their null directly; the other types use their own test.
        auto is_null = [](const item& v) { return T::cls == type_class::character ? v == T::null() : T::is_null(v); };
        if (one_x && one_y) return share(is_null(atom_item<T>(value)) ? filler : value);
        item other = one_x ? atom_item<T>(filler) : item{}, own = one_y ? atom_item<T>(value) : item{};
        // Atoms are read through the address of a local copy, always at index 0, and vectors at
        // index i. The copies have to live until make_items returns.
        const item* from_x = one_x ? &other : tal_data<item>(filler);
        const item* from_y = one_y ? &own : tal_data<item>(value);
        return make_items(type, n, [&](char* out, int64_t start, int64_t end) {
            bool nulls = false;
            for (int64_t i = start; i < end; ++i) {
                const item& mine = from_y[one_y ? 0 : i];
                const item& result = is_null(mine) ? from_x[one_x ? 0 : i] : mine;
                // Here out is the start of the whole result, not of this range, hence the index i.
                // With x 0 and y 1 null 3 the results are 1 0 3.
                reinterpret_cast<item*>(out)[i] = result;
                // Tests the result, not y's item: a null filler leaves the null in place.
                nulls |= T::is_null(result);
            }
            return nulls;
        });
    });
}

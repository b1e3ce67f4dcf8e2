// Making and growing the values of vorlen_k.h: its atoms, vectors, lists, dictionaries and tables.
#include <algorithm>
#include <cstring>

#include "ops/rows/write.h"
#include "qlang/io/native/k_call.h"
#include "runtime/calendar.h"
#include "vec/sym.h"

namespace {

K short_atom(int type, I x) {
    K y = k_shim(-type);
    if (y) y->i = x;
    return y;
}

// A list of the K, which it takes over.
K list_of(J n, auto&& next) {
    // `next` is called n times even when there is no list, so each K that the caller gave up is
    // released and none leaks.
    K list = k_shim_list(0, n);
    for (J i = 0; i < n; ++i) {
        K x = next();
        if (list) kK(list)[i] = x;
        else r0(x);
    }
    return list;
}

K drop(K x, const char* why) {
    r0(x);
    return k_fail(why);
}

bool is_shim(K x, int type) { return x && k_is_shim(x) && x->t == type; }

// What a table, as C has it, is made of.
bool is_table(K x) { return is_shim(x, XT); }
K names_of(K table) { return kK(table->k)[0]; }
K columns_of(K table) { return kK(table->k)[1]; }

// A table of columns from..to of the sources one after the other, which stay as they are.
K table_of(std::initializer_list<K> sources, J from, J to) {
    // `at` counts the columns across all sources. For a table of a, b and c, knt with n = 1 asks
    // for 0..1 and gets a, then for 1..3 and gets b and c at places 0 and 1. The columns are
    // shared, each by a new reference.
    K names = k_shim_list(KS, to - from), columns = k_shim_list(0, to - from);
    J at = 0;
    for (K source : sources) {
        for (J i = 0; names && columns && i < names_of(source)->n; ++i, ++at) {
            if (at < from || at >= to) continue;
            kS(names)[at - from] = kS(names_of(source))[i];
            kK(columns)[at - from] = r1(kK(columns_of(source))[i]);
        }
    }
    // If either list could not be made, the loop did nothing and xD releases the other.
    K made = xD(names, columns);
    return made ? xT(made) : nullptr;
}

// Lists whose shims have items of 8 bytes.
bool holds_pointers(int type) { return type == 0 || type == KS || type == TAL_ENUM; }

// The target with n more items; the target itself when there is no room.
K append_items(K x, const void* items, J n) {
    // The length tells the caller what happened: if it is unchanged there was no room, and jk then
    // releases its item.
    K longer = k_shim_resize(x, x->n + n);
    if (!longer) return x;
    std::memcpy(kK(longer) + longer->n, items, size_t(n) * 8);
    longer->n += n;
    return longer;
}

} // namespace

K ka(I t) {
    if (t >= 0 || !k_is_overlaid(t)) return k_shim(t);
    tal_t* v = tal_alloc(16);
    if (!v) return nullptr;
    v->type = int8_t(t);
    std::memset(v + 1, 0, 16);
    return k_overlay(ref(v));
}
K kb(I x) { return k_overlay(tal_bool(x != 0)); }
K kg(I x) { return k_overlay(tal_u8(uint8_t(x))); }
K kh(I x) { return k_overlay(tal_i16(int16_t(x))); }
K ki(I x) { return k_overlay(tal_i32(x)); }
K kj(J x) { return k_overlay(tal_i64(x)); }
K ke(F x) {
    K y = k_shim(-KE);
    if (y) y->e = E(x);
    return y;
}
K kf(F x) { return k_overlay(tal_f64(x)); }
K kc(I x) { return k_overlay(tal_char(char(x))); }
K ks(const C* x) {
    K y = k_shim(-KS);
    if (y) y->s = ss(x);
    return y;
}
K kd(I x) { return short_atom(KD, x); }
K kz(F x) { return k_overlay(tal_datetime(x)); }
K kt(I x) { return short_atom(KT, x); }
K ktj(I t, J x) {
    K y = ka(t);
    if (y) y->j = x;
    return y;
}
K ku(U x) { return k_overlay(tal_guid(&x)); }

K ktn(I t, J n) {
    if (holds_pointers(t)) return k_shim_list(t, n);
    // The bound on n keeps the product below from overflowing 64 bits, as long as an item has
    // fewer than 256 bytes.
    if (t < 0 || t > KT || t == 3 || n < 0 || n > J(1) << 56) return nullptr;
    void* items = tal_calloc_raw(uint64_t(n) * tal_type_sizes[t]);
    if (!items) return nullptr;
    tal_t* v = static_cast<tal_t*>(items) - 1; // raw memory is a vector's
    v->type = int8_t(t);
    v->len = n;
    return k_overlay(ref(v));
}
K kpn(const C* x, J n) { return n < 0 ? nullptr : k_overlay(tal_charv({x, x ? size_t(n) : 0})); }
K kp(const C* x) { return kpn(x, x ? J(std::strlen(x)) : 0); }

K knk(I n, ...) {
    va_list args;
    va_start(args, n);
    K list = list_of(n, [&] { return va_arg(args, K); });
    va_end(args);
    return list;
}
K vaknk(I n, K* x) {
    return list_of(n, [&] { return *x++; });
}

K xD(K keys, K values) {
    // Both parts are taken over in each case. If one is null or there is no room, what exists is
    // released and the answer is null, so the results of failed steps may be passed in.
    K y = keys && values ? k_shim_list(XD, 2) : nullptr;
    if (!y) {
        r0(keys), r0(values);
        return nullptr;
    }
    kK(y)[0] = keys;
    kK(y)[1] = values;
    return y;
}

K xT(K dictionary) {
    if (!is_shim(dictionary, XD)) return drop(dictionary, "type");
    K y = k_shim(XT);
    if (!y) r0(dictionary);
    else y->k = dictionary;
    return y;
}

K ktd(K x) {
    if (is_table(x)) return x;
    if (!is_shim(x, XD) || !is_table(kK(x)[0]) || !is_table(kK(x)[1])) return drop(x, "type");
    K keys = kK(x)[0], values = kK(x)[1];
    K y = table_of({keys, values}, 0, names_of(keys)->n + names_of(values)->n);
    // Released last, since table_of reads the columns of x and takes its own references to them.
    r0(x);
    return y;
}

K knt(J n, K x) {
    if (!is_table(x)) return k_fail("type");
    const J columns = names_of(x)->n;
    // At least one column must be left for the values. The table stays the caller's on each path
    // here, unlike in ktd, which takes its argument over.
    if (n < 0 || n >= columns) return k_fail("length");
    K keys = table_of({x}, 0, n);
    return xD(keys, table_of({x}, n, columns));
}

S sn(const C* x, I n) {
    if (!x || n < 0) return nullptr;
    const int64_t symbol = tal_sym_intern(x, size_t(n));
    return symbol < 0 ? nullptr : const_cast<S>(tal_sym_text(symbol).data());
}
S ss(const C* x) { return x ? sn(x, I(std::strlen(x))) : nullptr; }

// ---- growing -----------------------------------------------------------------------------------

K ja(K* x, V* item) {
    if (!x || !*x) return nullptr;
    const int type = (*x)->t;
    if (k_is_shim(*x)) {
        if (!holds_pointers(type)) return *x;
        return k_call::grow(x, [&](K target) { return append_items(target, item, 1); });
    }
    if (type < 1 || type > KT) return *x;
    return k_call::grow(x, [&](K target) {
        // `vector` takes over the target's reference. When appending fails, detach gives it back,
        // so the target that is answered is still alive.
        ref vector(k_engine_value(target));
        ref longer = tal_vec_append(std::move(vector), item);
        return longer.failed() ? (void)vector.detach(), target : k_overlay(std::move(longer));
    });
}

K js(K* x, S item) {
    if (!x || !*x || !is_shim(*x, KS)) return x ? *x : nullptr;
    return ja(x, &item);
}

K jk(K* x, K item) {
    // The item is taken over in any case, so it is released even when x is no general list.
    if (!x || !is_shim(*x, 0)) {
        r0(item);
        return x ? *x : nullptr;
    }
    const auto append = [&](K target) {
        const J n = target->n;
        K longer = append_items(target, &item, 1);
        if (longer->n == n) r0(item);
        return longer;
    };
    // If a list is appended to itself, one of its references belongs to the item. Lent at 1 and
    // raised to 2 for that, it still counts as lent, as 2 <= 1 + 1, so the caller's list is copied
    // and not changed.
    return k_call::grow(x, append, item == *x);
}

K jv(K* x, K more) {
    if (!x || !*x) return nullptr;
    K old = *x;
    if (!more || more->t != old->t || k_is_shim(more) != k_is_shim(old)) return old;
    if (k_is_shim(old)) {
        if (!holds_pointers(old->t)) return old;
        return k_call::grow(x, [&](K target) {
            const J before = target->n;
            // The extra reference keeps the items of `more` readable while the target, possibly
            // the same object, is being replaced.
            r1(more); // it may be the target
            K longer = append_items(target, kK(more), more->n);
            // Both lists now hold the new items of a general list, so each gets a reference;
            // symbols have none to count. If there was no room, the range is empty.
            if (!longer->t) std::for_each(kK(longer) + before, kK(longer) + longer->n, r1);
            r0(more);
            return longer;
        });
    }
    if (!takes_items(k_engine_value(old), k_engine_value(more))) return old;
    return k_call::grow(x, [&](K target) {
        // Asked before with_room consumes the target: if both are one object, its items must be
        // read from the longer vector, as the old one may be gone.
        const bool itself = target == more;
        ref vector(k_engine_value(target));
        ref longer = with_room(std::move(vector), more->n);
        if (longer.failed()) return (void)vector.detach(), target;
        append_vector(longer, itself ? longer.get() : k_engine_value(more));
        return k_overlay(std::move(longer));
    });
}

K vi(K x, J i) {
    if (!is_shim(x, 0)) return k_fail("type");
    if (i < 0 || i >= x->n) {
        K error = k_shim(k_error_type);
        if (error) error->s = ss("index");
        return error;
    }
    return r1(kK(x)[i]);
}

// ---- dates, and what needs nothing done --------------------------------------------------------

I ymd(I year, I month, I day) { return I(days_from_civil(year, month, day)); }
I dj(I days) {
    const civil_date date = civil_from_days(days);
    // 5 March 2024 becomes 20240305; a year below 1 or of more than four digits gives 0.
    return date.year > 0 && date.year < 10000 ? I(date.year * 10000 + date.month * 100 + date.day) : 0;
}
I setm(I) { return 0; }
I ver() { return 3; }
V m9() {}
I gc() { return 0; }

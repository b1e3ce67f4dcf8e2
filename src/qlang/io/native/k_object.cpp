#include "qlang/io/native/k_object.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "ops/index/attributes.h"
#include "ops/index/index.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/attribute.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

static_assert(offsetof(k0, a) == 1 && offsetof(k0, t) == 2 && offsetof(k0, u) == 3 && offsetof(k0, r) == 4 &&
              offsetof(k0, n) == 8 && offsetof(k0, G0) == sizeof(k0) - 8 && sizeof(k0) == 24);
static_assert(offsetof(tal_t, order) == 16 && sizeof(tal_t) == 32);

namespace {

struct {
    char text[256];
    bool is_set;
} last_error;

constexpr uint8_t function_mark = 2; // u of a function's shim, beside n = 1

// Atoms that the engine keeps in 8 bytes, and C in 4.
bool is_short_atom(int type) {
    return type == -TAL_MONTH || type == -TAL_DATE || (type <= -TAL_MINUTE && type >= -TAL_TIME);
}

size_t shim_bytes(J n) { return offsetof(k0, G0) + std::bit_ceil(std::max<size_t>(64, size_t(n) * 8)); }

S text_address(int64_t symbol) { return const_cast<S>(tal_sym_text(symbol).data()); }

K symbols(tal_t* x) {
    K y = k_shim_list(KS, x->len);
    if (!y) return nullptr;
    y->u = q_attr_byte(x);
    with_ids(x, [&]<class Id>(type_tag<Id>) {
        std::transform(tal_data<Id>(x), tal_data<Id>(x) + x->len, kS(y), text_address);
        return 0;
    });
    return y;
}

K list(tal_t* x) {
    const q_depth depth;
    if (depth.exceeded()) return k_fail("stack");
    K y = k_shim_list(0, x->len);
    for (J i = 0; y && i < x->len; ++i) {
        if ((kK(y)[i] = k_of_tal(tal_items(x)[i]))) continue;
        r0(y);
        return nullptr;
    }
    return y;
}

K strings(tal_t* x) { // which q has as a list, however they are kept
    K y = k_shim_list(0, x->len);
    for (J i = 0; y && i < x->len; ++i) {
        const std::string_view text = tal_str_view(x, i);
        kK(y)[i] = kpn(text.data(), J(text.size()));
    }
    return y;
}

K dictionary(tal_t* x) {
    const q_depth depth;
    if (depth.exceeded()) return k_fail("stack");
    K keys = k_of_tal(tal_dict_keys(x));
    return keys ? xD(keys, k_of_tal(tal_dict_vals(x))) : nullptr;
}

K table(tal_t* x) {
    const ref columns = tal_table_to_dict(x);
    K y = columns.failed() ? nullptr : dictionary(columns);
    return y ? xT(y) : nullptr;
}

K function(tal_t* x) {
    if (q_carrier(x) == Q_FOREIGN) return r1(reinterpret_cast<K>(q_slot(x, 0)->i64));
    if (!q_is_fn(x)) return k_fail("nyi");
    K y = k_shim_list(q_type_num(x), 1);
    if (!y) return nullptr;
    y->u = function_mark;
    kJ(y)[0] = J(share(x).detach());
    return y;
}
bool is_function(K x) { return x->n == 1 && x->u == function_mark; }

ref symbols_back(K x) {
    ref y = tal_column_new(TAL_SYM, x->n);
    if (y.failed()) return y;
    constexpr J at_once = 1024;
    std::string_view texts[at_once];
    int64_t ids[at_once];
    for (J i = 0; i < x->n; i += at_once) {
        const J n = std::min(at_once, x->n - i);
        for (J j = 0; j < n; ++j) texts[j] = kS(x)[i + j] ? std::string_view(kS(x)[i + j]) : std::string_view();
        if (!tal_sym_intern_many(texts, n, ids)) return q_err(Q_ERR_WSFULL);
        with_ids(y, [&]<class Id>(type_tag<Id>) {
            std::copy_n(ids, n, tal_data<Id>(y) + i);
            return 0;
        });
    }
    return x->u ? q_attr_stamp_byte(std::move(y), x->u) : std::move(y);
}

ref list_back(K x) {
    const q_depth depth;
    if (depth.exceeded()) return q_err(Q_ERR_STACK);
    ref y = tal_list_new(x->n);
    for (J i = 0; i < x->n && !y.failed(); ++i) {
        ref item = k_to_tal(kK(x)[i]);
        if (item.failed()) return item;
        y = tal_list_push(std::move(y), std::move(item));
    }
    return y;
}

ref dictionary_back(K x) {
    const q_depth depth;
    if (depth.exceeded()) return q_err(Q_ERR_STACK);
    ref keys = k_to_tal(kK(x)[0]);
    if (keys.failed()) return keys;
    ref values = k_to_tal(kK(x)[1]);
    if (values.failed()) return values;
    if (!q_iterates(keys) || !q_iterates(values)) return q_err(Q_ERR_TYPE);
    if (q_count(keys) != q_count(values)) return q_err(Q_ERR_LENGTH);
    return tal_dict_new(std::move(keys), std::move(values));
}

ref table_back(K x) {
    K columns = x->k;
    const bool named = columns && k_is_shim(columns) && columns->t == XD && k_is_shim(kK(columns)[0]) &&
                       kK(columns)[0]->t == KS && k_is_shim(kK(columns)[1]) && kK(columns)[1]->t == 0;
    if (!named) return q_err(Q_ERR_TYPE);
    const ref made = dictionary_back(columns);
    return made.failed() ? made.share() : q_table_from_dict(made);
}

ref foreign_back(K x) {
    if (x->n < 2) return q_err(Q_ERR_TYPE);
    ref y = q_foreign_new(r1(x));
    if (y.failed()) r0(x);
    return y;
}

ref shim_back(K x) {
    switch (x->t) {
    case 0: return list_back(x);
    case KS: return symbols_back(x);
    case XT: return table_back(x);
    case XD: return dictionary_back(x);
    case 112:
        if (!is_function(x)) return foreign_back(x);
        [[fallthrough]];
    case 100 ... 111:
        if (is_function(x)) return share(reinterpret_cast<tal_t*>(kJ(x)[0]));
        return x->t == 101 ? tal_null() : q_err(Q_ERR_TYPE);
    case k_error_type: return q_err_from_text(x->s ? x->s : "");
    case -KS: return tal_sym(x->s ? tal_sym_intern(x->s) : 0);
    case -KE: return tal_f32(x->e);
    }
    if (!is_short_atom(x->t)) return q_err(Q_ERR_TYPE);
    return with_type(x->t, [&]<class T>(type_tag<T>) {
        if constexpr (sizeof(typename T::item) == 4 && !T::is_float) return make_atom<T>(x->i);
        else return q_err(Q_ERR_TYPE);
    });
}

void expect_nulls(tal_t* x) {
    if (x->type > TAL_GUID && x->type != TAL_U8 && x->type != TAL_CHARV) x->attrs |= TAL_ATTR_HAS_NULLS;
}

// C writes as many bytes as the type has, and nulls where it likes; the engine reads the whole word, and a mark.
void tidy(tal_t* x) {
    switch (x->type) {
    case -TAL_B8: x->i64 = x->u8 != 0; break;
    case -TAL_U8:
    case -TAL_CHARV: x->i64 = x->u8; break;
    case -TAL_I16: x->i64 = x->i16; break;
    case -TAL_I32: x->i64 = x->i32; break;
    case -TAL_F64:
    case -TAL_DATETIME:
        if (x->f64 != x->f64) x->f64 = type_row<TAL_F64>::null();
        break;
    default: expect_nulls(x);
    }
}

ref overlay_back(ref x) {
    tidy(x);
    const uint8_t known = x->type > 0 ? q_attr_byte(x) : 0, said = x->spare;
    if (x->type <= 0 || said > 4 || said == known) return x;
    return q_attr_stamp_byte(known ? without_attributes(x) : std::move(x), said); // C changed the items
}

void shim_free(K x) {
    switch (x->t) {
    case 0: std::for_each_n(kK(x), x->n, r0); break;
    case XD: r0(kK(x)[0]), r0(kK(x)[1]); break;
    case XT: r0(x->k); break;
    case 100 ... 112:
        if (is_function(x)) tal_release(reinterpret_cast<tal_t*>(kJ(x)[0]));
        else if (x->t == 112 && x->n > 1 && kK(x)[0]) reinterpret_cast<K (*)(K)>(kK(x)[0])(x);
    }
    free(x);
}

void release_foreign(tal_t* x) {
    if (q_carrier(x) == Q_FOREIGN && q_slot(x, 0)) r0(reinterpret_cast<K>(q_slot(x, 0)->i64));
}

} // namespace

bool k_is_overlaid(int type) {
    if (type < 0) return type >= -TAL_ENUM && type != -TAL_F32 && type != -TAL_SYM && !is_short_atom(type);
    return type > 0 && type <= TAL_ENUM && type != TAL_SYM;
}

K k_overlay(ref x) {
    if (!x || x.failed()) return nullptr;
    x->spare = q_attr_byte(x);
    expect_nulls(x); // C may write to what q still has
    return reinterpret_cast<K>(&x.detach()->order);
}

K k_shim(int type) {
    K x = k_shim_list(type, 0);
    if (x) x->j = 0;
    return x;
}

K k_shim_list(int type, J n) {
    if (n < 0 || n >= J(1) << 59) return nullptr;
    K x = static_cast<K>(calloc(1, shim_bytes(n)));
    if (!x) return nullptr;
    x->m = k_shim_mark;
    x->t = static_cast<signed char>(type);
    x->n = n;
    return x;
}

K k_shim_resize(K x, J n) {
    if (n < 0 || n >= J(1) << 59) return nullptr;
    if (!x->r) return shim_bytes(n) == shim_bytes(x->n) ? x : static_cast<K>(realloc(x, shim_bytes(n)));
    K copy = static_cast<K>(malloc(shim_bytes(n)));
    if (!copy) return nullptr;
    std::memcpy(copy, x, offsetof(k0, G0) + size_t(x->n) * 8);
    copy->r = 0;
    if (!x->t) std::for_each_n(kK(x), x->n, r1);
    --x->r;
    return copy;
}

K k_of_tal(tal_t* x) {
    if (!x || x->type == TAL_NULL) return k_shim(101);
    if (k_is_overlaid(x->type)) {
        return k_overlay(tal_is_slice(x) ? ref(tal_alloc_copy(x)) : share(x)); // C knows only whole vectors
    }
    switch (x->type) {
    case -TAL_SYM: {
        K y = k_shim(-KS);
        if (y) y->s = text_address(x->i64);
        return y;
    }
    case -TAL_F32: return ke(x->f64);
    case TAL_LIST: return list(x);
    case TAL_SYM: return symbols(x);
    case TAL_STR: return strings(x);
    case TAL_TABLE: return table(x);
    case TAL_DICT: return dictionary(x);
    case TAL_LAMBDA ... TAL_VARY:
    case TAL_QFN: return function(x);
    case -TAL_STR: return kpn(tal_str_ptr(x), J(tal_str_len(x)));
    case TAL_ERROR: {
        K y = k_shim(k_error_type);
        const std::string_view text = q_err_text(x);
        if (y) y->s = text.empty() ? ss("error") : sn(text.data(), I(text.size()));
        return y;
    }
    }
    if (!is_short_atom(x->type)) return k_fail("nyi");
    K y = k_shim(x->type);
    if (y) y->i = x->i32;
    return y;
}

ref k_to_tal(K x) {
    if (!x) return q_err(Q_ERR_TYPE);
    return k_is_shim(x) ? shim_back(x) : overlay_back(share(k_engine_value(x)));
}

ref k_take(K x) {
    if (x && !k_is_shim(x)) return overlay_back(ref(k_engine_value(x)));
    ref value = k_to_tal(x);
    r0(x);
    return value;
}

K k_fail(const char* text) {
    snprintf(last_error.text, sizeof last_error.text, "%s", text ? text : "");
    last_error.is_set = true;
    return nullptr;
}
void k_error_clear() { last_error.is_set = false; }
ref k_error_take() { return std::exchange(last_error.is_set, false) ? q_err_from_text(last_error.text) : ref(); }

void k_object_init() { tal_free_set_qfn_fin_fn(release_foreign); }
void k_object_reset() {
    tal_free_set_qfn_fin_fn(nullptr);
    k_error_clear();
}

K r1(K x) {
    if (!x) return nullptr;
    if (k_is_shim(x)) ++x->r;
    else tal_retain(k_engine_value(x));
    return x;
}

V r0(K x) {
    if (!x) return;
    if (!k_is_shim(x)) {
        tal_t* value = k_engine_value(x);
        if (value->type > 0 && !value->spare) tal_vec_touch(value); // C may have written to it
        return tal_release(value);
    }
    if (x->r-- < 1) shim_free(x);
}

K krr(const C* text) { return k_fail(text); }

K orr(const C* text) {
    const std::string reason = std::string(text ? text : "") + ": " + strerror(errno);
    return k_fail(reason.c_str());
}

K ee(K x) {
    if (x) return x;
    x = k_shim(k_error_type);
    if (x && last_error.is_set) x->s = ss(last_error.text);
    k_error_clear();
    return x;
}

// Columns of any type with chosen items, for tests that compare an operation with a plain one.
#pragma once

#include <random>
#include <string>

#include "ops/rows/column.h"

inline constexpr int8_t column_types[] = {TAL_B8,        TAL_GUID,   TAL_U8,   TAL_I16,      TAL_I32,
                                          TAL_I64,       TAL_F32,    TAL_F64,  TAL_CHARV,    TAL_SYM,
                                          TAL_TIMESTAMP, TAL_MONTH,  TAL_DATE, TAL_DATETIME, TAL_TIMESPAN,
                                          TAL_MINUTE,    TAL_SECOND, TAL_TIME, TAL_STR,      TAL_LIST};

// n items of at most `distinct` values, spread over the whole type; some are nulls, some -0. A list
// holds strings; symbols have ids of 4 or 8 bytes.
inline ref random_column(int8_t type, int64_t n, uint64_t distinct, std::mt19937_64& random) {
    auto value = [&] { return (random() % distinct) * 0x9e3779b97f4a7c15; };
    auto text = [&] {
        uint64_t v = value();
        return std::string(v % 23, char('a' + v % 3)) + std::to_string(v % 97);
    };
    if (type == TAL_STR || type == TAL_LIST || type == TAL_SYM) {
        (void)tal_sym_init();
        ref out = type == TAL_LIST  ? tal_list_new(n)
                  : type == TAL_SYM ? tal_sym_vec_new(random() % 2 ? TAL_SYM_W32 : TAL_SYM_W64, n)
                                    : tal_vec_new(type, n);
        for (int64_t i = 0; i < n; ++i) {
            std::string s = text();
            if (type == TAL_STR) {
                out = tal_str_vec_append(std::move(out), s);
            } else if (type == TAL_LIST) {
                out = tal_list_push(std::move(out), tal_charv(s));
            } else {
                int64_t id = tal_sym_intern(s);
                out = tal_vec_append(std::move(out), &id);
            }
        }
        return out;
    }
    ref out = tal_vec_of_len(type, n);
    with_type(type, [&]<class T>(type_tag<T>) {
        for (auto& x : items<typename T::item>(out)) {
            uint64_t v = value();
            if constexpr (T::cls == type_class::guid) x = {{v % 3, v}};
            else if constexpr (T::is_float) x = v % 11 == 0 ? -0.0 : typename T::item(int64_t(v) >> (v % 60)) / 4;
            else x = typename T::item(T::cls == type_class::boolean ? v >> 63 : v >> 13);
            if (T::has_null && v % 7 == 0) x = T::null();
        }
    });
    tal_vec_mark_nulls(out);
    return out;
}

// The order of two items that are no nulls, and of nulls among themselves.
inline int plain_compare(const column_view& x, int64_t i, int64_t j) {
    if (x.type == TAL_STR || x.type == TAL_LIST || x.type == TAL_SYM) return x.text(i).compare(x.text(j));
    if (x.type == TAL_GUID)
        return memcmp(static_cast<const guid_t*>(x.data) + i, static_cast<const guid_t*>(x.data) + j, 16);
    if (x.type == TAL_F32 || x.type == TAL_F64 || x.type == TAL_DATETIME)
        return (x.real(i) > x.real(j)) - (x.real(i) < x.real(j));
    return (x.integer(i) > x.integer(j)) - (x.integer(i) < x.integer(j));
}

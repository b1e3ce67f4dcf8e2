// The one table of element types. Whatever depends on a type (its C type, null, infinities,
// names, letter, unit) is a column here, and every typed loop is reached through `with_type`.
#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <type_traits>

#include "mem/error.h"

struct guid_t {
    uint64_t half[2]; // the 16 bytes as they are written, read as two words
    bool operator==(const guid_t&) const = default;
};

// How the items of a type behave under arithmetic and comparison.
enum class type_class : uint8_t { boolean, guid, byte, integer, real, character, symbol, instant, duration };

inline constexpr int64_t ns_per_second = 1'000'000'000, ns_per_minute = 60 * ns_per_second,
                         ns_per_hour = 60 * ns_per_minute, ns_per_day = 24 * ns_per_hour;

// clang-format off
//   code           item     engine names             q letter, name   class           nanoseconds of one unit
#define TAL_TYPE_TABLE(row)                                                                                \
    row(TAL_B8, uint8_t, "B8", "b8", 'b', "boolean", boolean, 0)                                           \
    row(TAL_GUID, guid_t, "GUID", "guid", 'g', "guid", guid, 0)                                            \
    row(TAL_U8, uint8_t, "U8", "u8", 'x', "byte", byte, 0)                                                 \
    row(TAL_I16, int16_t, "I16", "i16", 'h', "short", integer, 0)                                          \
    row(TAL_I32, int32_t, "I32", "i32", 'i', "int", integer, 0)                                            \
    row(TAL_I64, int64_t, "I64", "i64", 'j', "long", integer, 0)                                           \
    row(TAL_F32, float, "F32", "f32", 'e', "real", real, 0)                                                \
    row(TAL_F64, double, "F64", "f64", 'f', "float", real, 0)                                              \
    row(TAL_CHARV, uint8_t, "CHARV", "char", 'c', "char", character, 0)                                    \
    row(TAL_SYM, int64_t, "SYM", "sym", 's', "symbol", symbol, 0)                                          \
    row(TAL_TIMESTAMP, int64_t, "TIMESTAMP", "timestamp", 'p', "timestamp", instant, 1)                    \
    row(TAL_MONTH, int32_t, "MONTH", "month", 'm', "month", instant, 0)                                    \
    row(TAL_DATE, int32_t, "DATE", "date", 'd', "date", instant, ns_per_day)                               \
    row(TAL_DATETIME, double, "DATETIME", "datetime", 'z', "datetime", instant, ns_per_day)                \
    row(TAL_TIMESPAN, int64_t, "TIMESPAN", "timespan", 'n', "timespan", duration, 1)                       \
    row(TAL_MINUTE, int32_t, "MINUTE", "minute", 'u', "minute", duration, ns_per_minute)                   \
    row(TAL_SECOND, int32_t, "SECOND", "second", 'v', "second", duration, ns_per_second)                   \
    row(TAL_TIME, int32_t, "TIME", "time", 't', "time", duration, 1'000'000)
// clang-format on

// What all types share. `item` is what a vector stores; an atom stores it in its header's payload.
template <int8_t Code, class Item, type_class Class>
struct type_basics {
    using item = Item;
    static constexpr int8_t code = Code;
    static constexpr type_class cls = Class;
    static constexpr bool is_float = std::is_floating_point_v<Item>;
    static constexpr bool is_temporal = Class == type_class::instant || Class == type_class::duration;
    static constexpr bool is_number = Class == type_class::integer || Class == type_class::real;
    // Booleans, bytes, chars and symbols have no null of their own among their items.
    static constexpr bool has_null = is_number || is_temporal || Class == type_class::guid;

    static constexpr Item null() {
        if constexpr (std::is_same_v<Item, double>) return std::bit_cast<double>(0xfff8000000000000u);
        else if constexpr (std::is_same_v<Item, float>) return std::bit_cast<float>(0xffc00000u);
        else if constexpr (Class == type_class::guid) return guid_t{};
        else if constexpr (Class == type_class::character) return ' ';
        else if constexpr (has_null) return std::numeric_limits<Item>::min();
        else return Item{};
    }
    static constexpr bool is_null(const Item& x) {
        if constexpr (!has_null) return false;
        else if constexpr (is_float) return x != x;
        else return x == null();
    }
    // q's 0W and -0W.
    static constexpr Item infinity() requires(is_number || is_temporal) {
        return is_float ? std::numeric_limits<Item>::infinity() : std::numeric_limits<Item>::max();
    }
};

template <int8_t Code>
struct type_row;
#define TAL_TYPE_ROW(code_, item_, upper_, lower_, letter_, name_, cls_, unit_)                                        \
    template <>                                                                                                        \
    struct type_row<code_> : type_basics<code_, item_, type_class::cls_> {                                             \
        static constexpr const char* engine_name = upper_;                                                             \
        static constexpr const char* engine_atom_name = lower_;                                                        \
        static constexpr char letter = letter_;                                                                        \
        static constexpr const char* name = name_;                                                                     \
        static constexpr int64_t unit_ns = unit_;                                                                      \
    };
TAL_TYPE_TABLE(TAL_TYPE_ROW)
#undef TAL_TYPE_ROW

// A symbol vector whose ids take fewer than 8 bytes.
template <class Id>
struct narrow_sym : type_row<TAL_SYM> {
    using item = Id;
    static constexpr Id null() { return 0; }
    static constexpr bool is_null(Id) { return false; }
};

template <class T>
struct type_tag {
    using type = T;
};

namespace types_detail {
template <class R>
R no_type(int8_t code) {
    if constexpr (std::is_same_v<R, ref>) return tal_error("type", "no operation for %s", tal_type_name(code));
    else if constexpr (!std::is_void_v<R>) return R{};
}
} // namespace types_detail

// Calls f(type_tag<T>{}) with the row of a vector's or atom's type code. A code outside the table
// answers a "type" error where f answers a ref, else an empty result.
template <class F>
auto with_type(int8_t code, F&& f) -> decltype(f(type_tag<type_row<TAL_I64>>{})) {
    using result = decltype(f(type_tag<type_row<TAL_I64>>{}));
    switch (code < 0 ? -code : code) {
#define TAL_TYPE_CASE(code_, ...)                                                                                      \
    case code_: return f(type_tag<type_row<code_>>{});
        TAL_TYPE_TABLE(TAL_TYPE_CASE)
#undef TAL_TYPE_CASE
    }
    return types_detail::no_type<result>(code);
}

// Calls f(type_tag<Id>{}) with the integer type that a symbol vector keeps its ids in.
template <class F>
auto with_ids(const tal_t* symbols, F&& f) -> decltype(f(type_tag<int64_t>{})) {
    switch (symbols->attrs & TAL_ATTR_SYM_WIDTH) {
    case TAL_SYM_W8: return f(type_tag<uint8_t>{});
    case TAL_SYM_W16: return f(type_tag<uint16_t>{});
    case TAL_SYM_W32: return f(type_tag<uint32_t>{});
    default: return f(type_tag<int64_t>{});
    }
}

// The same for the items that a vector really stores: a narrow symbol vector gives its own row.
template <class F>
auto with_items(const tal_t* v, F&& f) -> decltype(f(type_tag<type_row<TAL_I64>>{})) {
    if (v->type == TAL_SYM) {
        return with_ids(v, [&]<class Id>(type_tag<Id>) {
            if constexpr (sizeof(Id) == 8) return f(type_tag<type_row<TAL_SYM>>{});
            else return f(type_tag<narrow_sym<Id>>{});
        });
    }
    return with_type(v->type, std::forward<F>(f));
}

// For loops that only move items, whatever they mean: an unsigned integer as wide as an item,
// enumerations, strings and list slots included.
template <class F>
auto with_width(uint32_t bytes, F&& f) -> decltype(f(type_tag<uint64_t>{})) {
    switch (bytes) {
    case 1: return f(type_tag<uint8_t>{});
    case 2: return f(type_tag<uint16_t>{});
    case 4: return f(type_tag<uint32_t>{});
    case 16: return f(type_tag<guid_t>{});
    default: return f(type_tag<uint64_t>{});
    }
}

// The payload of an atom as its type's item, and back.
template <class T>
typename T::item atom_item(const tal_t* atom) {
    using item = typename T::item;
    if constexpr (T::cls == type_class::guid) return *tal_data<guid_t>(atom);
    else if constexpr (T::is_float) return item(atom->f64);
    else return item(atom->i64);
}

// For code that asks a type at run time: one row per code, empty for a code without a type.
struct type_info {
    const char* engine_name;
    const char* engine_atom_name;
    const char* name; // "long"
    char letter;      // 'j'
    type_class cls;
    uint8_t width;
    int64_t unit_ns;
};
inline constexpr std::array<type_info, 22> type_infos = [] {
    std::array<type_info, 22> infos{};
#define TAL_TYPE_INFO(code_, item_, upper_, lower_, letter_, name_, cls_, unit_)                                       \
    infos[code_] = {upper_, lower_, name_, letter_, type_class::cls_, sizeof(item_), unit_};
    TAL_TYPE_TABLE(TAL_TYPE_INFO)
#undef TAL_TYPE_INFO
    return infos;
}();

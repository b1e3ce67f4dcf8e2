// `string` writes any value; of a list, a text for each item.
#include <bit>
#include <charconv>
#include <cmath>

#include "ops/items/item_text.h"
#include "ops/rows/texts_of_items.h"
#include "qlang/show/value_text.h"
#include "qlang/values/function_value.h"
#include "qlang/values/items.h"
#include "runtime/numbers.h"
#include "vec/sym.h"

namespace {

// Null for what has a text of another kind: names, nulls and infinities.
template <class T>
char* write_item(char* to, typename T::item x) {
    // The kind of type is chosen when compiling, and the result is the end of what was written.
    // `to` needs room for `longest_item_text` bytes.
    constexpr type_class cls = T::cls;
    if constexpr (cls == type_class::boolean) return *to = x ? '1' : '0', to + 1;
    else if constexpr (cls == type_class::character) return *to = char(x), to + 1;
    else if constexpr (cls == type_class::byte) return write_hex(to, &x, 1);
    else if constexpr (T::code == TAL_F64)
        return std::isfinite(x) ? tal_write_f64(to, x, q_fmt_prec() ? q_fmt_prec() : 17) : nullptr;
    else if constexpr (T::is_temporal || cls == type_class::integer) {
        // Null and both infinities are refused here, and the callers give them their own text.
        if (T::is_null(x) || x == T::infinity() || x == -T::infinity()) return nullptr;
        if constexpr (T::is_temporal) return write_shown_temporal<T>(to, x);
        else return std::to_chars(to, to + longest_item_text, x).ptr;
    } else return nullptr;
}

// Names and strings have no bound on their length, so they leave before the buffer is used. What
// `write_item` refuses is a null, with an empty text, or is written by `q_fmt_atom`.
ref text_of_atom(tal_t* x) {
    if (x->type == -TAL_SYM) return tal_charv(tal_sym_text(x->i64));
    if (x->type == -TAL_STR) return tal_charv(string_of(x));
    char buffer[longest_item_text];
    const char* const end =
        with_type(x->type, [&]<class T>(type_tag<T>) { return write_item<T>(buffer, atom_item<T>(x)); });
    if (end) return tal_charv({buffer, size_t(end - buffer)});
    if (tal_atom_is_null(x)) return tal_charv("");
    text_out out;
    q_fmt_atom(out, x);
    return tal_charv(out.view());
}

// The same for the items of a typed vector.
void add_item_texts(text_builder& texts, const tal_t* v, const void* items, int64_t n) {
    with_items(v, [&]<class T>(type_tag<T>) {
        for (const auto& item : std::span(static_cast<const typename T::item*>(items), size_t(n))) {
            char buffer[longest_item_text];
            if (const char* const end = write_item<T>(buffer, item)) {
                texts.add({buffer, size_t(end - buffer)});
                continue;
            }
            // `q_fmt_item` takes a vector and a row, so the item is laid behind a head as a
            // vector's first item would be. The attribute says that nulls may occur, so that the
            // check below looks for one.
            struct { // a vector of this item alone
                tal_t head{};
                typename T::item item;
            } one{.item = item};
            one.head.type = v->type, one.head.attrs = TAL_ATTR_HAS_NULLS, one.head.len = 1;
            text_out out;
            // A null adds an empty text, as in `text_of_atom`, so long and short vectors agree.
            if (!tal_vec_is_null(&one.head, 0)) q_fmt_item(out, &one.head, 0);
            texts.add(out.view());
        }
    });
}

} // namespace

// Takes each item as 64 bits: a float is read back from its bits, whole numbers are narrowed to
// their type. Other types give null, as do the items that `write_item` refuses.
char* q_write_item(char* to, int8_t type, int64_t x) {
    if (type == TAL_I64) return write_item<type_row<TAL_I64>>(to, x); // most
    return with_type(type, [&]<class T>(type_tag<T>) -> char* {
        if constexpr (T::code == TAL_F64) return write_item<T>(to, std::bit_cast<double>(x));
        else if constexpr (std::is_integral_v<typename T::item>) return write_item<T>(to, typename T::item(x));
        else return nullptr;
    });
}

ref q_string_fn(tal_t* x) {
    if (!x) return q_err(Q_ERR_TYPE);
    // These come first, since the tests below would take them for ordinary values.
    if (tal_is_null(x) || q_is_hole(x)) return tal_charv("::");
    if (x->type < 0) return text_of_atom(x);
    // A lambda that has kept its source gives that text itself, not a new one.
    if (q_carrier(x) == Q_LAMBDA && q_slot(x, Q_LAM_SOURCE)) return share(q_slot(x, Q_LAM_SOURCE));
    if (!is_collection(x) || x->type == TAL_LIST) return q_fmt_repr_charv(x);
    if (x->type == TAL_STR) return share(x);
    // Long vectors are written straight from their items, without making an atom for each. Symbols
    // have a way of their own because their texts exist already.
    if (x->len >= long_texts && x->type == TAL_SYM) {
        const texts names(x);
        return make_texts(x->len, [&](int64_t i) { return names[i]; });
    }
    // Enumerations go item by item below, whatever their length.
    if (x->len >= long_texts && x->type != TAL_ENUM)
        return texts_of_items(
            x, [x](text_builder& texts, const void* items, int64_t n) { add_item_texts(texts, x, items, n); });
    q_results out(x->len);
    for (int64_t i = 0; i < x->len; ++i) {
        ref item = q_item(x, i);
        // An item that failed is handed on in place of its text, and the loop ends when `out`
        // takes no more.
        if (!out.add(item.failed() ? std::move(item) : text_of_atom(item))) break;
    }
    return out.done_as_list();
}

// `string` writes any value; of a list, a text for each item.
#include <charconv>

#include "ops/items/item_text.h"
#include "ops/rows/texts.h"
#include "qlang/show/value_text.h"
#include "qlang/values/function_value.h"
#include "qlang/values/items.h"
#include "vec/sym.h"

namespace {

// What text_of_atom answers, for an item of a typed vector.
void add_item_text(text_builder& texts, const tal_t* v, int64_t i) {
    char buffer[24];
    if (v->type == TAL_I64) {
        const int64_t x = tal_data<int64_t>(v)[i];
        if (x == type_row<TAL_I64>::null()) return texts.add("");
        if (std::abs(x) != type_row<TAL_I64>::infinity())
            return texts.add({buffer, size_t(std::to_chars(buffer, std::end(buffer), x).ptr - buffer)});
    }
    if (v->type == TAL_CHARV) return texts.add({tal_data<char>(v) + i, 1});
    if (v->type == TAL_U8) return texts.add({buffer, size_t(write_hex(buffer, tal_data<uint8_t>(v) + i, 1) - buffer)});
    if (v->type != TAL_B8 && tal_vec_is_null(v, i)) return texts.add("");
    text_out out;
    q_fmt_item(out, v, i);
    std::string_view text = out.view();
    if (v->type == TAL_MONTH && text.ends_with('m')) text.remove_suffix(1);
    texts.add(text);
}

ref text_of_atom(tal_t* x) {
    switch (x->type) {
    case -TAL_SYM: return tal_charv(tal_sym_text(x->i64));
    case -TAL_CHARV: return tal_charv({x->code, 1});
    case -TAL_STR: return tal_charv(string_of(x));
    case -TAL_B8: return tal_charv(x->u8 ? "1" : "0");
    case -TAL_U8: {
        char text[2];
        write_hex(text, &x->u8, 1);
        return tal_charv({text, 2});
    }
    }
    if (tal_atom_is_null(x)) return tal_charv("");
    text_out out;
    q_fmt_atom(out, x);
    std::string text = out.finish();
    if (x->type == -TAL_MONTH && !text.empty() && text.back() == 'm') text.pop_back();
    return tal_charv(text);
}

} // namespace

ref q_string_fn(tal_t* x) {
    if (!x) return q_err(Q_ERR_TYPE);
    if (tal_is_null(x) || q_is_hole(x)) return tal_charv("::");
    if (x->type < 0) return text_of_atom(x);
    if (q_carrier(x) == Q_LAMBDA && q_slot(x, Q_LAM_SOURCE)) return share(q_slot(x, Q_LAM_SOURCE));
    if (!is_collection(x) || x->type == TAL_LIST) return q_fmt_repr_charv(x);
    if (x->type == TAL_STR) return share(x);
    if (x->len >= long_texts && x->type == TAL_SYM) {
        const texts names(x);
        return make_texts(x->len, [&](int64_t i) { return names[i]; });
    }
    if (x->len >= long_texts && x->type != TAL_ENUM)
        return build_texts(x->len, [x](text_builder& texts, int64_t i) { add_item_text(texts, x, i); });
    q_results out(x->len);
    for (int64_t i = 0; i < x->len; ++i) {
        ref item = q_item(x, i);
        if (!out.add(item.failed() ? std::move(item) : text_of_atom(item))) break;
    }
    return out.done_as_list();
}

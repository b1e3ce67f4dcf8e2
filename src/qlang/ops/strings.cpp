// Words for texts: `string` writes any value, the others change letters or take blanks away.
#include "qlang/ops/strings.h"

#include <algorithm>

#include "ops/items/item_text.h"
#include "ops/items/text_words.h"
#include "ops/rows/depth.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/show/value_text.h"
#include "qlang/values/function_value.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "runtime/ascii.h"
#include "vec/sym.h"

// ---- string ----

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

// ---- upper and lower: letters of ASCII, all other bytes as they are ----

namespace {

char upper(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }
char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

ref with_case(tal_t* x, char (*map)(char)) {
    if (!x) return q_err(Q_ERR_TYPE);
    if (x->type == -TAL_CHARV) return tal_char(map(x->code[0]));
    if (x->type == TAL_CHARV) {
        ref out = tal_vec_of_len(TAL_CHARV, x->len);
        if (!out.failed()) std::transform(tal_data<char>(x), tal_data<char>(x) + x->len, tal_data<char>(out), map);
        return out;
    }
    if (x->type == -TAL_SYM || x->type == TAL_SYM || x->type == TAL_STR)
        return map == upper ? upper_fn(x) : lower_fn(x);
    if (x->type == -TAL_STR) {
        ref text = q_str_charv_out(share(x));
        if (text.failed()) return text;
        return with_case(text, map);
    }
    return q_err(Q_ERR_TYPE);
}

} // namespace

ref q_upper_fn(tal_t* x) { return with_case(x, upper); }
ref q_lower_fn(tal_t* x) { return with_case(x, lower); }

// ---- trim: blanks of a text, nulls of a vector ----

namespace {

ref stripped(tal_t* x, bool front, bool back) {
    if (!x) return q_err(Q_ERR_TYPE);
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (x->type == -TAL_CHARV) return x->u8 == ' ' ? tal_charv("") : share(x);
    if (x->type == -TAL_STR) {
        ref text = q_str_charv_out(share(x));
        return text.failed() ? std::move(text) : stripped(text, front, back);
    }
    // A column keeps its length: it is its texts that are stripped.
    auto each_text = [&](tal_t* v) {
        return tal_is_vector(v) && v->type != TAL_STR ? share(v) : stripped(v, front, back);
    };
    if (x->type == TAL_DICT) {
        ref values = each_text(tal_dict_vals(x));
        return values.failed() ? std::move(values) : tal_dict_new(share(tal_dict_keys(x)), std::move(values));
    }
    if (x->type == TAL_TABLE) return q_table_map_cols(x, each_text);
    if (x->type == TAL_STR) {
        const texts from(x);
        return make_texts(x->len, [&](int64_t i) {
            std::string_view text = from[i];
            if (front) text = trim_start(text, " ");
            if (back) text = trim_end(text, " ");
            return text;
        });
    }
    if (x->type == TAL_LIST) {
        q_results out(x->len);
        for (int64_t i = 0; i < x->len; ++i) {
            ref item = q_item(x, i);
            if (!out.add(item.failed() ? std::move(item) : stripped(item, front, back))) break;
        }
        return out.done_as_list();
    }
    if (!is_collection(x)) return share(x);
    int64_t from = 0, to = x->len;
    while (front && from < to && q_type_vec_is_null(x, from)) ++from;
    while (back && from < to && q_type_vec_is_null(x, to - 1)) --to;
    if (from == 0 && to == x->len) return share(x);
    ref slice = tal_vec_slice(x, from, to - from);
    tal_t* one = slice;
    return slice.failed() ? std::move(slice) : tal_vec_join({&one, 1});
}

} // namespace

ref q_trim_fn(tal_t* x) { return stripped(x, true, true); }
ref q_ltrim_fn(tal_t* x) { return stripped(x, true, false); }
ref q_rtrim_fn(tal_t* x) { return stripped(x, false, true); }

// Words for texts that change letters or take blanks away.
#include "qlang/ops/strings.h"

#include <algorithm>

#include "ops/items/text_words.h"
#include "ops/rows/depth.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "runtime/ascii.h"
#include "runtime/interrupt.h"
#include "vec/sym.h"

// ---- upper and lower: letters of ASCII, all other bytes as they are ----

namespace {

// The letter function is a template argument, so the loop over characters calls it directly, and
// comparing it with in_upper_case tells which symbol routine to use.
template <char (*map)(char)>
ref with_case(tal_t* x) {
    if (!x) return q_err(Q_ERR_TYPE);
    if (x->type == -TAL_CHARV) return tal_char(map(x->code[0]));
    if (x->type == TAL_CHARV) {
        const char* from = tal_data<char>(x);
        // Each call fills only the places from start to end, counted from the beginning of the
        // whole text.
        return make_items(TAL_CHARV, x->len, [from](char* to, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) to[i] = map(from[i]);
            return false;
        });
    }
    if (x->type == -TAL_SYM || x->type == TAL_SYM || x->type == TAL_STR)
        return map == in_upper_case ? upper_fn(x) : lower_fn(x);
    if (x->type == -TAL_STR) {
        // A text atom is turned into characters and goes through the branches above.
        ref text = q_str_charv_out(share(x));
        if (text.failed()) return text;
        return with_case<map>(text);
    }
    // The few texts, or none, that a condition left of a long column.
    if (x->type == TAL_LIST) return q_each_item(x, with_case<map>);
    return q_err(Q_ERR_TYPE);
}

} // namespace

ref q_upper_fn(tal_t* x) { return with_case<in_upper_case>(x); }
ref q_lower_fn(tal_t* x) { return with_case<in_lower_case>(x); }

// ---- trim: blanks of a text, nulls of a vector ----

namespace {

ref stripped(tal_t* x, bool front, bool back) {
    if (!x) return q_err(Q_ERR_TYPE);
    // Lists, dictionaries and tables lead back here for their parts, so the depth is counted
    // before anything else.
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    // One blank is stripped to the empty text, whichever side was asked for.
    if (x->type == -TAL_CHARV) return x->u8 == ' ' ? tal_charv("") : share(x);
    if (x->type == -TAL_STR) {
        ref text = q_str_charv_out(share(x));
        return text.failed() ? std::move(text) : stripped(text, front, back);
    }
    // A column keeps its length: it is its texts that are stripped.
    auto each_text = [&](tal_t* v) {
        // Number columns stay whole here, though the same vector on its own would lose its nulls
        // at the ends.
        return tal_is_vector(v) && v->type != TAL_STR ? share(v) : stripped(v, front, back);
    };
    if (x->type == TAL_DICT) {
        ref values = each_text(tal_dict_vals(x));
        return values.failed() ? std::move(values) : tal_dict_new(share(tal_dict_keys(x)), std::move(values));
    }
    if (x->type == TAL_TABLE) return q_table_map_cols(x, each_text);
    if (x->type == TAL_STR) {
        const texts from(x);
        // Works on views of the stored texts, so nothing is copied until make_texts writes. The
        // back is cut from what the front left, so a text of blanks ends up empty.
        const auto text_at = [&](int64_t i) {
            std::string_view text = from[i];
            if (front) text = trim_start(text, " ");
            if (back) text = trim_end(text, " ");
            return text;
        };
        return make_texts(x->len, text_at, 0);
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
    // What stays is from ... to - 1. Of null null 3 null 5 null that is places 2 to 4; the null
    // between 3 and 5 remains.
    int64_t from = 0, to = x->len;
    // Asks for an interrupt only at multiples of 1048576, since asking at each item would slow the
    // loops.
    const auto goes_on = [](int64_t at) { return at % (1 << 20) || !tal_interrupted(); };
    while (front && from < to && q_type_vec_is_null(x, from) && goes_on(from)) ++from;
    while (back && from < to && q_type_vec_is_null(x, to - 1) && goes_on(to)) --to;
    // An interrupt also ends the loops above, with ends that are not yet right, so it must be
    // asked about before they are used.
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    if (from == 0 && to == x->len) return share(x);
    ref slice = tal_vec_slice(x, from, to - from);
    tal_t* one = slice;
    return slice.failed() ? std::move(slice) : tal_vec_join({&one, 1});
}

} // namespace

ref q_trim_fn(tal_t* x) { return stripped(x, true, true); }
ref q_ltrim_fn(tal_t* x) { return stripped(x, true, false); }
ref q_rtrim_fn(tal_t* x) { return stripped(x, false, true); }

/*
 * Moves text between two forms, character vectors (TAL_CHARV) and engine texts (TAL_STR), and
 * offers helpers to view, split and map over it. q_str_in goes to engine texts and q_str_charv_out
 * comes back; both walk nested lists and return a value as it is where they see nothing to
 * convert. q_str_subject_map applies a function to each text while it keeps the shape of lists and
 * dictionaries.
 */
#include "qlang/values/q_text.h"

#include "ops/rows/depth.h"
#include "qlang/values/q_fn.h"
#include "qlang/values/q_list.h"
#include "qlang/values/q_table.h"
#include "vec/str.h"
#include "vec/sym.h"

// The view points into x and is good only as long as x is. When the answer is false, the caller
// must not rely on `out`.
bool q_str_view(const tal_t* x, std::string_view* out, uint8_t also) {
    if (!x) return false;
    if (q_text_of(x, out, also & Q_TEXT_SYMBOLS)) return true;
    if ((also & Q_TEXT_BYTE_VECTORS) && x->type == TAL_U8) return *out = {tal_data<char>(x), size_t(x->len)}, true;
    // Here `also` must equal Q_TEXT_BYTES as a whole, whereas the tests above look at single bits.
    if (also == Q_TEXT_BYTES && x->type == -TAL_U8) return *out = {x->code, 1}, true;
    return false;
}

ref q_str_in(tal_t* x) {
    if (!x) return {};
    std::string_view text;
    if (x->type == TAL_CHARV || x->type == -TAL_CHARV) {
        q_text_of(x, &text);
        return tal_str(text.data(), text.size());
    }
    if (x->type != TAL_LIST) return share(x);
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    // Looks one level down: an inner list counts as text that may be there, and the recursion
    // finds out.
    bool holds_text = std::any_of(tal_items(x), tal_items(x) + x->len, [](const tal_t* i) {
        return i && (i->type == TAL_CHARV || i->type == -TAL_CHARV || i->type == TAL_LIST);
    });
    if (!holds_text) return share(x);
    q_results out(x->len);
    for (int64_t i = 0; i < x->len; ++i) {
        if (!out.add(q_str_in(tal_items(x)[i]))) break;
    }
    return out.done_as_list();
}

namespace {

bool holds_engine_text(const tal_t* x) {
    if (!x) return false;
    if (x->type == TAL_STR || x->type == -TAL_STR) return true;
    // Keys are not looked at, and a dictionary whose values are a table, as in a keyed table, is
    // left whole.
    if (x->type == TAL_DICT) return tal_dict_vals(x)->type != TAL_TABLE && holds_engine_text(tal_dict_vals(x));
    nesting level;
    return x->type == TAL_LIST && !level.too_deep() &&
           std::any_of(tal_items(x), tal_items(x) + x->len, holds_engine_text);
}

} // namespace

ref q_str_charv_out(ref x) {
    if (!x || x.failed() || !holds_engine_text(x)) return x;
    if (x->type == -TAL_STR) return tal_charv({tal_str_ptr(x), tal_str_len(x)});
    if (x->type == TAL_DICT) {
        ref values = q_str_charv_out(share(tal_dict_vals(x)));
        return values.failed() ? std::move(values) : tal_dict_new(share(tal_dict_keys(x)), std::move(values));
    }
    q_results out(x->len);
    for (int64_t i = 0; i < x->len; ++i) {
        if (!out.add(x->type == TAL_STR ? tal_charv(tal_str_view(x, i)) : q_str_charv_out(share(tal_items(x)[i]))))
            break;
    }
    return out.done_as_list();
}

ref q_str_split_lines(std::string_view text) {
    ref lines = tal_list_new(4);
    // A newline ends a line and does not begin another: "a\r\nb\n" gives "a" and "b". An empty
    // line in the middle is kept, and an empty text gives an empty list.
    while (!text.empty() && !lines.failed()) {
        size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
        lines = tal_list_push(std::move(lines), tal_charv(line));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

static ref each_text(tal_t* x, int8_t empty_type, const std::function<ref(tal_t*)>& f) {
    // Without items there are no results to take a type from, so the caller names it; 0 asks for a
    // general list.
    if (x->len == 0) return empty_type ? q_type_empty(empty_type) : tal_list_new(0);
    q_results out(x->len);
    for (int64_t i = 0; i < x->len; ++i) {
        ref item = q_item(x, i);
        if (!out.add(item.failed() ? std::move(item) : f(item))) break;
    }
    return out.done();
}

ref q_str_subject_map(tal_t* x, int8_t empty_type, const std::function<ref(tal_t*)>& f) {
    if (!x) return q_err(Q_ERR_TYPE);
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (x->type == TAL_DICT) {
        tal_t* held = tal_dict_vals(x);
        const bool letters = held->type == TAL_CHARV || held->type == TAL_U8; // one for each key, not one text
        ref values = letters ? each_text(held, empty_type, f) : q_str_subject_map(held, empty_type, f);
        return values.failed() ? std::move(values) : tal_dict_new(share(tal_dict_keys(x)), std::move(values));
    }
    // A character vector goes to f whole, as one text; lists, symbol vectors and text vectors go
    // item by item.
    if (x->type != TAL_LIST && x->type != TAL_SYM && x->type != TAL_STR) return f(x);
    return each_text(x, empty_type, f);
}

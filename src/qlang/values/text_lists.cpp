// Functions of one text run on all threads, each over a few thousand texts. As long as all answers are texts too, they
// are packed at once, and no value is made for any of them.
#include "qlang/values/text_lists.h"

#include "ops/items/few_bytes.h"
#include "ops/items/glob.h"
#include "ops/rows/depth.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "runtime/interrupt.h"
#include "vec/str.h"

namespace {

// Stops at the first engine string it meets. Of a dictionary only the values are searched, and
// neither a table nor a keyed table is entered. A list nested too deep counts as having none, so
// the caller leaves it as it is.
bool holds_engine_text(const tal_t* x) {
    if (!x) return false;
    if (x->type == TAL_STR || x->type == -TAL_STR) return true;
    if (x->type == TAL_DICT) return tal_dict_vals(x)->type != TAL_TABLE && holds_engine_text(tal_dict_vals(x));
    nesting level;
    return x->type == TAL_LIST && !level.too_deep() &&
           std::any_of(tal_items(x), tal_items(x) + x->len, holds_engine_text);
}

} // namespace

// A value without engine strings comes back as the same reference, which keeps the common case
// free of copies. A dictionary keeps its keys and has only its values converted. What remains for
// the loop is a string vector or a general list, and list items go through this function again.
ref q_str_charv_out(ref x) {
    if (!x || x.failed() || !holds_engine_text(x)) return x;
    if (x->type == -TAL_STR) return tal_charv(string_of(x));
    if (x->type == TAL_DICT) return tal_dict_new(share(tal_dict_keys(x)), q_str_charv_out(share(tal_dict_vals(x))));
    q_results out(x->len);
    for (int64_t i = 0; i < x->len; ++i) {
        if (!out.add(x->type == TAL_STR ? tal_charv(tal_str_view(x, i)) : q_str_charv_out(share(tal_items(x)[i]))))
            break;
    }
    return out.done_as_list();
}

namespace {

// The value itself, shared, where q_texts_as_lists has nothing to change, so that parts of a
// dictionary or table can be passed on without asking first.
ref as_lists(tal_t* x) {
    std::optional<ref> plain = q_texts_as_lists(x);
    return plain ? std::move(*plain) : share(x);
}

// A rebuilt table or dictionary is a new value, so the sorted attribute and the mark of where it
// is stored are carried over from x. A kind of zero means that x has no such mark.
ref with_marks_of(const tal_t* x, ref changed) {
    if (changed.failed()) return changed;
    changed->attrs |= x->attrs & TAL_ATTR_SORTED;
    if (const uint8_t stored = q_type_coord_kind(x)) q_type_coord_mark(changed, stored, q_type_coord_sym(x));
    return changed;
}

} // namespace

bool q_holds_string_vector(const tal_t* x) {
    if (!x) return false;
    switch (x->type) {
    case TAL_STR: return true;
    case TAL_DICT: return q_holds_string_vector(tal_dict_keys(x)) || q_holds_string_vector(tal_dict_vals(x));
    case TAL_TABLE:
        for (int64_t i = 0, n = tal_table_ncols(x); i < n; ++i) {
            if (q_holds_string_vector(tal_table_get_col_idx(x, i))) return true;
        }
        return false;
    case TAL_LIST:
        for (const tal_t* item : std::span(tal_items(x), size_t(x->len))) {
            // Atoms and vectors with codes below TAL_STR cannot contain a string vector. Skipping
            // them here saves the depth count and the call for each.
            if (!item || item->type < 0 || (item->type > 0 && item->type < TAL_STR)) continue;
            nesting level;
            if (!level.too_deep() && q_holds_string_vector(item)) return true;
        }
        return false;
    default: return false;
    }
}

std::optional<ref> q_texts_as_lists(tal_t* x) {
    if (!q_holds_string_vector(x)) return std::nullopt;
    switch (x->type) {
    case TAL_STR: return texts_as_list(x);
    case TAL_DICT: return with_marks_of(x, tal_dict_new(as_lists(tal_dict_keys(x)), as_lists(tal_dict_vals(x))));
    case TAL_TABLE: return with_marks_of(x, q_table_map_cols(x, as_lists));
    }
    // Only a general list gets this far, since q_holds_string_vector is true for four types and
    // the switch has answered for the other three. Null items are passed over, and items without
    // string vectors are shared rather than copied.
    ref out = tal_vec_of_len(TAL_LIST, x->len);
    for (int64_t i = 0; i < x->len && !out.failed(); ++i) {
        if (!tal_items(x)[i]) continue;
        ref item = as_lists(tal_items(x)[i]);
        if (item.failed()) return item;
        tal_items(out)[i] = item.detach();
    }
    return out;
}

ref q_texts_packed(ref x) {
    if (!x || x.failed()) return x;
    // A cheap test that looks at the length and the first item only. Whether the other items can
    // be packed as well is left to texts_packed.
    const auto is_long = [](const tal_t* part) {
        return part && part->type == TAL_LIST && part->len >= long_texts && may_be_packed(tal_items(part)[0]);
    };
    if (is_long(x)) return texts_packed(std::move(x));
    if (x->type == TAL_TABLE) {
        bool any = false;
        for (int64_t i = 0; i < tal_table_ncols(x); ++i) any |= is_long(tal_table_get_col_idx(x, i));
        // With no long column the table is returned as it came, without being rebuilt. Otherwise
        // every column goes through texts_packed, the short ones too.
        if (!any) return x;
        return with_marks_of(x, q_table_map_cols(x, [](tal_t* column) { return texts_packed(share(column)); }));
    }
    // A keyed table is always taken apart, because its long columns lie inside the two tables and
    // is_long does not see them there. Another dictionary is rebuilt only if its keys or values
    // are themselves a long list.
    if (x->type == TAL_DICT && (q_type_is_keyed(x) || is_long(tal_dict_vals(x)) || is_long(tal_dict_keys(x)))) {
        ref keys = q_texts_packed(share(tal_dict_keys(x))), values = q_texts_packed(share(tal_dict_vals(x)));
        return with_marks_of(x, tal_dict_new(std::move(keys), std::move(values)));
    }
    return x;
}

// A line end at the very end opens no further line: "a\n" gives one line, "a\n\n" gives "a" and an
// empty one, and an empty text gives no lines.
ref q_str_split_lines(std::string_view text) {
    ref lines = tal_list_new(4);
    while (!text.empty() && !lines.failed()) {
        // Without another line end find answers npos, which the minimum turns into the rest of the
        // text. The minimum at the end of the loop likewise keeps remove_prefix within the text
        // when the last line has no line end.
        size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
        lines = tal_list_push(std::move(lines), tal_charv(line));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

// The number of bytes is passed as the number of items, so a type other than TAL_CHARV must have
// items of one byte.
static ref piece(int8_t type, std::string_view bytes) {
    return type == TAL_CHARV ? tal_charv(bytes) : tal_vec_from_raw(type, bytes.data(), int64_t(bytes.size()));
}

// There is one piece more than separators used, so an empty text gives one empty piece, and an
// empty separator gives the whole text as one piece. Three ways lead there: a builder for long
// char texts, a bit mask for very short ones, and counting before filling for the rest.
ref q_str_split(int8_t type, std::string_view text, std::string_view separator) {
    if (constexpr size_t many = 16'384; type == TAL_CHARV && text.size() > many && !separator.empty()) {
        text_builder pieces;
        for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + separator.size())) {
            pieces.add(text.substr(0, end));
            // Asked once in 65,536 pieces, so that a long split can be stopped at little cost.
            if (pieces.size() % (1 << 16) == 0 && tal_interrupted()) return q_err(Q_ERR_STOP);
        }
        pieces.add(text);
        return pieces.column();
    }
    if (!separator.empty() && text.size() <= few_bytes::most) {
        // Each set bit is a place where a separator begins, so the count of bits plus one is room
        // enough for all pieces. Overlapping matches make it too large: "aaa" split by "aa" has
        // bits 0 and 1, but after the first match `at` is 2, bit 1 is cleared, and only an empty
        // piece and "a" are made.
        uint64_t ends = places_in_few(text, separator);
        ref pieces = tal_list_new(std::popcount(ends) + 1);
        for (size_t at = 0; !pieces.failed(); ends = ends >> at << at) { // separators may overlap
            const size_t end = ends ? size_t(std::countr_zero(ends)) : text.size();
            ref one = piece(type, text.substr(at, end - at));
            if (one.failed()) return one;
            tal_items(pieces)[pieces->len++] = one.detach();
            if (!ends) break;
            at = end + separator.size();
        }
        return pieces;
    }
    // The first pass only counts, so that the list is made at its final length. The second must
    // step over separators in the same way, or the pieces would not fit the count: "a,b,c" has two
    // separators, hence three pieces, the last being what is left.
    int64_t count = 1;
    size_t end;
    for (size_t at = 0; !separator.empty() && (end = find_bytes(text, at, separator)) != text.npos; ++count)
        at = end + separator.size();
    ref pieces = tal_vec_of_len(TAL_LIST, count);
    if (pieces.failed()) return pieces;
    for (int64_t i = 0; i < count; ++i) {
        end = i < count - 1 ? find_bytes(text, 0, separator) : text.size();
        ref one = piece(type, text.substr(0, end));
        if (one.failed()) return one;
        tal_items(pieces)[i] = one.detach();
        if (i < count - 1) text.remove_prefix(end + separator.size());
    }
    return pieces;
}

// Only a string vector is spread over threads. Items of other lists are handled here in order,
// ending at the first failure. An empty_type of zero asks for an empty general list.
static ref each_text(tal_t* x, int8_t empty_type, const std::function<ref(tal_t*)>& f) {
    if (x->len == 0) return empty_type ? q_type_empty(empty_type) : tal_list_new(0);
    if (x->type == TAL_STR) return q_str_map(x, f);
    q_results out(x->len);
    for (int64_t i = 0; i < x->len; ++i) {
        ref item = q_item(x, i);
        if (!out.add(item.failed() ? std::move(item) : f(item))) break;
    }
    return out.done();
}

// f is called from several threads at once and must bear that. It receives a char vector made for
// this one call.
ref q_str_map(tal_t* strings, const std::function<ref(tal_t*)>& f) {
    return q_map_numbers(strings->len, [&f, from = texts(strings)](int64_t i) {
        ref text = tal_charv(from[i]);
        return text.failed() ? std::move(text) : f(text);
    });
}

ref q_str_characters(const tal_t* strings, int64_t at) {
    return make_items(TAL_CHARV, strings->len, [at, all = texts(strings)](char* out, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) {
            const std::string_view text = all[i];
            // A negative place that reaches before the start becomes a huge unsigned number, so
            // one comparison covers both ends. For -1, "abc" gives place 2 and "c"; for -3, "ab"
            // gives -1 and so a blank.
            const auto place = size_t(at < 0 ? at + int64_t(text.size()) : at);
            out[i] = place < text.size() ? text[place] : ' ';
        }
        return false;
    });
}

ref q_map_numbers(int64_t n, const std::function<ref(int64_t)>& f) {
    struct part {
        text_builder texts;
        std::vector<ref> values; // once there is something else
        ref problem;

        bool add(ref value) {
            if (value.failed()) return problem = std::move(value), false;
            if (values.empty() && may_be_packed(value)) {
                texts.add(chars_of(value));
                return true;
            }
            // The first answer that is no packable text ends packing for this part. Texts gathered
            // so far are unpacked in front of it, which keeps the answers in order.
            if (values.empty() && texts.size()) {
                const ref column = texts.column();
                for (int64_t i = 0; i < q_count(column); ++i) values.push_back(q_item(column, i));
            }
            values.push_back(std::move(value));
            return true;
        }
    };
    // For 1,000 numbers a part has 15 and there are 67 parts; below 128 each number is a part of
    // its own; from 262,144 on a part has 4,096. Each part is written by the one call that works
    // on it, so no lock is needed.
    const int64_t per_part = std::clamp<int64_t>(n / 64, 1, 4096); // few may be long work
    std::vector<part> parts(size_t((n + per_part - 1) / per_part));
    const bool done = parallel_each(int64_t(parts.size()), [&](uint32_t, int64_t p) {
        part& mine = parts[size_t(p)];
        for (int64_t i = p * per_part; i < std::min(n, (p + 1) * per_part); ++i) {
            if (!mine.add(f(i))) return;
        }
    });
    if (!done) return q_err(Q_ERR_STOP);
    // A failure ends its own part only, and parts are looked through in order. The error reported
    // is therefore that of the lowest failing number, whichever thread came first.
    for (part& p : parts) {
        if (p.problem) return std::move(p.problem);
    }
    if (std::ranges::all_of(parts, [](const part& p) { return p.values.empty(); })) {
        std::vector<text_builder> all;
        for (part& p : parts) all.push_back(std::move(p.texts));
        return text_builder::join(all);
    }
    q_results out(n);
    for (part& p : parts) {
        const ref texts = p.texts.column();
        for (int64_t i = 0; i < q_count(texts) && out.add(q_item(texts, i)); ++i) {
        }
        for (ref& value : p.values) {
            if (!out.add(std::move(value))) break;
        }
    }
    return out.done();
}

ref q_str_subject_map(tal_t* x, int8_t empty_type, const std::function<ref(tal_t*)>& f) {
    if (!x) return q_err(Q_ERR_TYPE);
    nesting level;
    if (level.too_deep()) return q_err(Q_ERR_STACK);
    if (x->type == TAL_DICT) {
        tal_t* held = tal_dict_vals(x);
        // For two keys with the values "xy", f is asked about "x" and about "y". Recursion would
        // take "xy" for one text and give a single answer for both keys.
        const bool letters = held->type == TAL_CHARV || held->type == TAL_U8; // one for each key, not one text
        ref values = letters ? each_text(held, empty_type, f) : q_str_subject_map(held, empty_type, f);
        return tal_dict_new(share(tal_dict_keys(x)), std::move(values));
    }
    if (q_enum_is(x)) { // symbol columns on a disk are enumerations
        const ref symbols = q_enum_decay(x);
        return symbols.failed() ? symbols.share() : q_str_subject_map(symbols, empty_type, f);
    }
    // An atom or a char vector is one subject and goes to f whole. Items of a list are given to f
    // as they are, so f has to deal with lists nested further down.
    if (x->type != TAL_LIST && x->type != TAL_SYM && x->type != TAL_STR) return f(x);
    return each_text(x, empty_type, f);
}

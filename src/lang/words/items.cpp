// Words that pick items out of a value, or make vectors of them.
#include <algorithm>
#include <cstring>
#include <vector>

#include "lang/evaluate.h"
#include "lang/values.h"
#include "ops/index/sets.h"
#include "ops/items/kernels.h"
#include "ops/rows/column.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "ops/rows/parts.h"
#include "ops/totals/totals.h"
#include "runtime/random.h"
#include "vec/dict.h"

namespace {

constexpr int64_t longest_pick = 8192; // characters of a text

// Only these are positions.
bool position_of(const tal_t* i, int64_t* out) {
    if (i->type > -TAL_U8 || i->type < -TAL_I64) return false;
    *out = whole_number(i);
    return true;
}

ref no_position(const tal_t* i) { return tal_error("type", "at: index must be an integer, got %s", type_name(i)); }
ref no_row(int64_t row, int64_t rows) {
    return tal_error("domain", "at: row index %lld out of range for table of %lld rows", (long long)row,
                     (long long)rows);
}

bool is_index_vector(const tal_t* i) { return i->type == TAL_LIST || (tal_is_vector(i) && i->type != TAL_ENUM); }

ref each_of(tal_t* x, tal_t* index) {
    ref out = tal_list_new(index->len);
    for (int64_t k = 0; k < index->len && !out.failed(); ++k) {
        const ref i = collection_elem(index, k);
        ref item = tal_at_fn(x, i);
        if (item.failed()) return item;
        out = tal_list_push(std::move(out), std::move(item));
    }
    return out;
}

ref table_at(tal_t* table, tal_t* i) {
    const int64_t rows = tal_table_nrows(table), columns = tal_table_ncols(table);
    int64_t row;
    if (i->type == -TAL_SYM) {
        tal_t* column = tal_table_get_col(table, i->i64);
        return column ? without_parts(table, column) : tal_error("domain", "at: unknown table column");
    }
    if (has_parts(table)) {
        const ref whole = without_parts(table);
        return whole.failed() ? whole.share() : table_at(whole, i);
    }
    if (i->type == TAL_I64) {
        for (const int64_t wanted : items<int64_t>(i)) {
            if (wanted < 0 || wanted >= rows) return no_row(wanted, rows);
        }
        return gather(table, tal_data<int64_t>(i), i->len);
    }
    if (position_of(i, &row)) {
        if (row < 0 || row >= rows) return no_row(row, rows);
        ref values = tal_list_new(columns);
        for (int64_t c = 0; c < columns && !values.failed(); ++c)
            values = tal_list_push(std::move(values), collection_elem(tal_table_get_col_idx(table, c), row));
        return tal_dict_new(tal_table_names(table), std::move(values));
    }
    return is_index_vector(i) ? each_of(table, i) : no_position(i);
}

ref text_at(tal_t* str, tal_t* index) {
    const std::string_view text = string_of(str);
    const bool many = is_index_vector(index);
    if (many && index->len > longest_pick) return tal_error("limit", nullptr);
    std::string picked;
    for (int64_t k = 0; k < (many ? index->len : 1); ++k) {
        const ref i = many ? collection_elem(index, k) : share(index);
        const int64_t at = tal_is_atom(i) ? whole_number(i) : INT64_MIN;
        if (at < 0 || at >= int64_t(text.size()))
            return tal_error("domain", "at: string index %lld out of range for length %lld", (long long)at,
                             (long long)text.size());
        picked += text[size_t(at)];
    }
    return tal_str(picked);
}

} // namespace

// Positions that a vector or list does not have, and keys that a dictionary does not have, are null.
ref tal_at_fn(tal_t* x, tal_t* i) {
    if (x->type == TAL_TABLE) return table_at(x, i);
    if (x->type == TAL_DICT) {
        std::optional<ref> value = tal_dict_get(x, i);
        return value ? std::move(*value) : tal_typed_null(-TAL_I64);
    }
    if (x->type == -TAL_STR) return text_at(x, i);
    if (is_index_vector(i)) return each_of(x, i);
    int64_t at;
    if (!position_of(i, &at)) return no_position(i);
    if (x->type == TAL_LIST || (tal_is_vector(x) && x->type != TAL_ENUM)) {
        if (at >= 0 && at < x->len) return collection_elem(x, at);
        return tal_typed_null(x->type == TAL_LIST ? int8_t(-TAL_I64) : int8_t(-x->type));
    }
    return tal_error("type", "at: cannot index %s", type_name(x));
}

// The first and the last character of a text, row of a table, or item.
static ref end_of(tal_t* x, bool last) {
    const char* word = last ? "last" : "first";
    if (x->type == -TAL_STR) {
        const std::string_view text = string_of(x);
        if (text.empty()) return tal_error("domain", "%s: empty string has no %s char", word, word);
        return tal_str(text.substr(last ? text.size() - 1 : 0, 1));
    }
    if (x->type == TAL_TABLE) {
        const int64_t rows = tal_table_nrows(x);
        if (rows == 0) return tal_error("domain", "%s: empty table has no %s row", word, word);
        const ref row = tal_i64(last ? rows - 1 : 0);
        return row.failed() ? row.share() : tal_at_fn(x, row);
    }
    return last ? last_fn(x) : first_fn(x);
}
ref talric_first(tal_t* x) { return end_of(x, false); }
ref talric_last(tal_t* x) { return end_of(x, true); }
ref talric_min(tal_t* x) { return talric_total<min_fn>(x); }
ref talric_max(tal_t* x) { return talric_total<max_fn>(x); }

// ---- take --------------------------------------------------------------------------------------------------

namespace {

ref rows_of(tal_t* x, int64_t n, auto&& row) {
    ref rows = make_items(TAL_I64, n, [&](char* out, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) reinterpret_cast<int64_t*>(out)[i] = row(i);
        return false;
    });
    return rows.failed() ? std::move(rows) : gather(x, tal_data<int64_t>(rows), n);
}

// The first n items, or the last when n is negative; a collection that is too short begins again.
ref take_items(tal_t* x, int64_t n) {
    const int64_t len = x->len, size = n < 0 ? int64_t(-uint64_t(n)) : n;
    if (size < 0 || size > int64_t(1) << 40) return tal_error("range", nullptr);
    if (len == 0) {
        if (x->type == TAL_LIST) return tal_list_new(0);
        if (x->type == TAL_STR) {
            ref out = tal_vec_new(TAL_STR, size);
            for (int64_t i = 0; i < size && !out.failed(); ++i) out = tal_str_vec_append(std::move(out), "");
            return out;
        }
        ref out = tal_vec_of_len(x->type, size);
        if (!out.failed())
            std::memset(tal_raw_data(out), x->type == TAL_CHARV ? ' ' : 0, size_t(size) * tal_width(out));
        return out;
    }
    if (size <= len) return tal_vec_slice(x, n < 0 ? len - size : 0, size);
    const int64_t first = n < 0 ? (len - size % len) % len : 0;
    return rows_of(x, size, [=](int64_t i) { return (first + i) % len; });
}

ref take_text(tal_t* x, int64_t n) {
    const std::string_view text = string_of(x);
    const int64_t len = int64_t(text.size()), size = n < 0 ? int64_t(-uint64_t(n)) : n;
    if (size < 0 || size > longest_pick) return tal_error("limit", nullptr);
    std::string out;
    for (int64_t i = 0; len && i < size; ++i) {
        const int64_t first = n < 0 ? (len - size % len) % len : 0;
        out += text[size_t((first + i) % len)];
    }
    return tal_str(out);
}

// Both parts of a dictionary, or each column of a table.
ref take_parts(tal_t* x, tal_t* n) {
    if (x->type == TAL_DICT) {
        ref keys = tal_take_fn(tal_dict_keys(x), n), values = tal_take_fn(tal_dict_vals(x), n);
        if (keys.failed()) return keys;
        return values.failed() ? std::move(values) : tal_dict_new(std::move(keys), std::move(values));
    }
    return map_columns(x, [n](tal_t* column) { return tal_take_fn(column, n); });
}

ref take_range(tal_t* x, tal_t* range) {
    int64_t start = tal_data<int64_t>(range)[0];
    const int64_t amount = tal_data<int64_t>(range)[1];
    if (amount < 0) return tal_error("length", "take: range amount must be non-negative, got %lld", (long long)amount);
    if (x->type == TAL_TABLE || x->type == TAL_DICT) return take_parts(x, range);
    const bool text = x->type == -TAL_STR;
    if (!text && !is_collection(x)) return tal_error("type", "take: range take unsupported for %s", type_name(x));
    const int64_t len = text ? int64_t(tal_str_len(x)) : x->len;
    if (start < 0) start = std::max<int64_t>(start + len, 0);
    start = std::min(start, len);
    const int64_t n = std::min(amount, len - start);
    return text ? tal_str(string_of(x).substr(size_t(start), size_t(n))) : tal_vec_slice(x, start, n);
}

} // namespace

ref tal_take_fn(tal_t* x, tal_t* n) {
    if (n->type == -TAL_F64) return tal_error("type", "take: count must be an integer, got %s", type_name(n));
    if (n->type == TAL_I64 && n->len == 2) return take_range(x, n);
    const bool source = tal_is_atom(x) || is_collection(x) || x->type == TAL_TABLE || x->type == TAL_DICT;
    if (!is_numeric_atom(n) || !source) {
        return tal_error("type", "take: requires a list and a numeric count, got %s and %s",
                         tal_type_name(tal_is_vector(x) ? int8_t(TAL_LIST) : x->type), type_name(n));
    }
    const int64_t count = whole_number(n);
    if (n->type == -TAL_F32 && count == INT64_MIN) return tal_error("range", nullptr);
    if (x->type == TAL_TABLE || x->type == TAL_DICT) {
        const bool none = (x->type == TAL_DICT ? tal_dict_len(x) : tal_table_nrows(x)) == 0;
        return none ? share(x) : take_parts(x, n); // no rows come from no rows
    }
    if (x->type == -TAL_STR) return take_text(x, count);
    if (!tal_is_atom(x)) return take_items(x, count);
    const ref one = tal_enlist_fn(&x, 1);
    return one.failed() ? one.share() : take_items(one, count < 0 ? int64_t(-uint64_t(count)) : count);
}

// ---- numbers -----------------------------------------------------------------------------------------------

ref tal_til_fn(tal_t* n) {
    if (n->type != -TAL_I64) return tal_error("type", "til: argument must be an i64 atom, got %s", type_name(n));
    if (n->i64 < 0) return tal_error("domain", "til: count must be non-negative, got %lld", (long long)n->i64);
    return first_numbers(n->i64);
}

ref tal_rand_fn(tal_t* count, tal_t* max) {
    if (!tal_is_atom(count) || !tal_is_atom(max))
        return tal_error("type", "rand: count and max must be atoms, got %s and %s", type_name(count), type_name(max));
    for (const tal_t* x : {count, max}) {
        if (x->type != -TAL_I64 && x->type != -TAL_I32)
            return tal_error("type", "rand: %s must be an integer, got %s", x == count ? "count" : "max", type_name(x));
    }
    const int64_t n = whole_number(count), most = whole_number(max);
    if (n < 0) return tal_error("domain", "rand: count must be non-negative, got %lld", (long long)n);
    if (most <= 0) return tal_error("domain", "rand: max must be positive, got %lld", (long long)most);
    ref out = tal_vec_of_len(TAL_I64, n);
    if (out.failed()) return out;
    tal_rng& random = tal_rand();
    for (int64_t& x : items<int64_t>(out)) x = int64_t(random.below(uint64_t(most)));
    return out;
}

ref tal_guid_fn(tal_t* x) {
    if (!is_numeric_atom(x)) return tal_error("type", "guid expects a numeric count, got %s", type_name(x));
    const int64_t n = whole_number(x);
    if (n < 0) return tal_error("domain", "guid count must be non-negative, got %lld", (long long)n);
    ref out = tal_vec_of_len(TAL_GUID, n);
    if (out.failed()) return out;
    tal_rng& random = tal_rand_guids();
    for (guid_t& g : items<guid_t>(out)) {
        g = {random.next(), random.next()};
        auto* bytes = reinterpret_cast<uint8_t*>(&g);
        bytes[6] = uint8_t(0x40 | (bytes[6] & 0x0f));
        bytes[8] = uint8_t(0x80 | (bytes[8] & 0x3f));
    }
    return out;
}

// ---- sorted vectors ----------------------------------------------------------------------------------------

namespace {

// How many items of an ascending x stand before y: those below it, or with `equal` also those that are equal.
ref count_before(const char* word, tal_t* x, tal_t* y, bool equal, int64_t less) {
    if (!is_index_vector(x)) return tal_error("type", "%s: expected a sorted vector, got %s", word, type_name(x));
    if (is_index_vector(y)) {
        ref out = tal_vec_new(TAL_I64, y->len);
        for (int64_t i = 0; i < y->len && !out.failed(); ++i) {
            const ref item = collection_elem(y, i), at = count_before(word, x, item, equal, less);
            if (at.failed()) return at.share();
            out = tal_vec_push<int64_t>(std::move(out), at->i64);
        }
        return out;
    }
    int64_t low = 0, high = x->len;
    while (low < high) {
        const int64_t middle = low + (high - low) / 2;
        const ref item = collection_elem(x, middle), before = equal ? lte_fn(item, y) : lt_fn(item, y);
        if (before.failed()) return before.share();
        (before->u8 ? low : high) = before->u8 ? middle + 1 : middle;
    }
    return tal_i64(low - less);
}

} // namespace

ref tal_bin_fn(tal_t* x, tal_t* y) { return count_before("bin", x, y, true, 1); }    // the last place up to y, or -1
ref tal_binr_fn(tal_t* x, tal_t* y) { return count_before("binr", x, y, false, 0); } // the first place from y on

// ---- texts -------------------------------------------------------------------------------------------------

static ref texts(const std::vector<std::string_view>& all) {
    ref out = tal_vec_new(TAL_STR, int64_t(all.size()));
    for (const std::string_view text : all) out = tal_str_vec_append(std::move(out), text);
    return out;
}

// A symbol's text; of a vector, all of them.
ref tal_sym_name_fn(tal_t* x) {
    if (x->type == -TAL_SYM) return tal_str(tal_sym_text(x->i64));
    if (x->type != TAL_SYM) return tal_error("type", "sym-name: expected a symbol, got %s", type_name(x));
    std::vector<std::string_view> all;
    for (int64_t i = 0; i < x->len; ++i) all.push_back(tal_sym_text(tal_sym_at(x, i)));
    return texts(all);
}

// (split text separator): the parts between the separators, all characters for an empty one.
// (split x positions): a collection cut before each of these positions.
ref tal_split_fn(tal_t* x, tal_t* by) {
    if (x->type == -TAL_STR && by->type == -TAL_STR) {
        const std::string_view text = string_of(x), separator = string_of(by);
        std::vector<std::string_view> parts;
        size_t start = 0;
        for (size_t end; (end = separator.empty() ? start + 1 : text.find(separator, start)) < text.size();
             start = end + separator.size())
            parts.push_back(text.substr(start, end - start));
        if (!separator.empty() || start < text.size()) parts.push_back(text.substr(start));
        return texts(parts);
    }
    if (!is_collection(x) || by->type != TAL_I64)
        return tal_error("type", "split: expected a text and a separator, or a collection and positions, got %s and %s",
                         type_name(x), type_name(by));
    ref out = tal_list_new(by->len);
    for (int64_t i = 0; i < by->len && !out.failed(); ++i) {
        const int64_t from = tal_data<int64_t>(by)[i], to = i + 1 < by->len ? tal_data<int64_t>(by)[i + 1] : x->len;
        if (from < 0 || from > to || to > x->len) return tal_error("domain", "split: positions must ascend within it");
        out = tal_list_push(std::move(out), tal_vec_slice(x, from, to - from));
    }
    return out;
}

// ---- what a value is ---------------------------------------------------------------------------------------

ref tal_diverse_fn(tal_t* x) {
    if (!is_index_vector(x)) {
        const bool single = tal_is_atom(x) || x->type >= TAL_LAMBDA;
        return single ? tal_bool(true) : tal_error("type", "diverse expects a collection");
    }
    if (x->len < 2) return tal_bool(true);
    const ref distinct = distinct_fn(x);
    return distinct.failed() ? distinct.share() : tal_bool(distinct->len == x->len);
}

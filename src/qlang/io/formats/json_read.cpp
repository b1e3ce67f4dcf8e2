// JSON text as q values. What stands in an array is looked at as a whole, so that numbers become a vector and
// objects with the same keys the columns of a table, without a value for each.
#include <atomic>
#include <optional>
#include <span>
#include <vector>

#include "ops/rows/buffer.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/append.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/io/files/text_source.h"
#include "qlang/io/formats/json.h"
#include "qlang/io/formats/json_cut.h"
#include "qlang/io/formats/json_document.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/text_lists.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

using namespace yyjson;

namespace {

// One bit each, so that the kinds of many values can be joined with | into one number: nulls and
// reals together give 9.
enum kind : unsigned {
    null_kind = 1,
    boolean = 2,
    integer = 4,
    real = 8,
    string = 16,
    array = 32,
    object = 64,
    other = 128
};

kind kind_of(yyjson_val* x) {
    switch (unsafe_yyjson_get_type(x)) {
    case YYJSON_TYPE_NULL: return null_kind;
    case YYJSON_TYPE_BOOL: return boolean;
    // Integers above the largest long, such as 9223372036854775808, count as real and become
    // floats.
    case YYJSON_TYPE_NUM: return json_is_whole(x) ? integer : real;
    case YYJSON_TYPE_STR: return string;
    case YYJSON_TYPE_ARR: return array;
    case YYJSON_TYPE_OBJ: return object;
    default: return other;
    }
}

// How values are kept together.
enum class storage { booleans, longs, floats, texts, values };

// Chooses from the joined kinds. 1 beside null gives 5: floats when all numbers are floats, but
// single values when integers stay as written, since a vector of longs is made for integers alone.
// For the same reason 1 beside 2.5, which is 12, then stays a list. Booleans beside null are
// single values in both cases.
storage storage_of(unsigned kinds, json_numbers numbers) {
    const bool whole = numbers == json_numbers::as_written;
    if (kinds == boolean) return storage::booleans;
    if (whole && kinds == integer) return storage::longs;
    // Without any value kinds is 0, which has no bit outside the mask either; the first test sends
    // it on to become an empty list.
    if (kinds && !(kinds & ~(whole ? null_kind | real : null_kind | integer | real))) return storage::floats;
    return kinds == string ? storage::texts : storage::values;
}

ref column_for(storage kept, int64_t n) {
    ref out = tal_vec_of_len(kept == storage::booleans ? TAL_B8
                             : kept == storage::longs  ? TAL_I64
                             : kept == storage::floats ? TAL_F64
                                                       : TAL_LIST,
                             n);
    // The items are made one by one and the work may end between them, so the slots not yet
    // reached must hold null when the list is released.
    if (!out.failed() && out->type == TAL_LIST) std::fill_n(tal_items(out), n, nullptr);
    return out;
}

// The column must come from column_for with a storage that suits the value: the readers of yyjson
// used here don't check what they are given.
void store(tal_t* column, int64_t i, yyjson_val* x) {
    switch (column->type) {
    case TAL_B8: tal_data<uint8_t>(column)[i] = unsafe_yyjson_is_true(x); break;
    case TAL_I64: tal_data<int64_t>(column)[i] = x->uni.i64; break;
    case TAL_F64:
        tal_data<double>(column)[i] = unsafe_yyjson_is_null(x) ? type_row<TAL_F64>::null() : json_float(x);
        break;
    default: {
        // There is no result by which to report a failure, so it is thrown. Only json_values gets
        // here, as table_of stores nothing but booleans and numbers directly.
        ref text = tal_charv(json_text(x));
        if (text.failed()) throw std::bad_alloc();
        tal_items(column)[i] = text.detach();
    }
    }
}

// The kinds of value under each key; nothing when the objects have other keys than the first.
std::optional<std::vector<unsigned>> kinds_by_key(yyjson_val* const* objects, int64_t n) {
    // The caller has found objects and nothing else, so there is a first one. One without keys
    // gives no columns, and the objects then become a list.
    const size_t columns = unsafe_yyjson_get_len(objects[0]);
    if (!columns) return std::nullopt;
    std::vector<std::string_view> names;
    // yyjson keeps a value directly behind its key: key + 1 is the value, and what follows that,
    // with all it contains, is the next key.
    for (yyjson_val* key = unsafe_yyjson_get_first(objects[0]); names.size() < columns;
         key = unsafe_yyjson_get_next(key + 1))
        names.push_back(json_text(key));
    std::vector<std::atomic<unsigned>> all(columns);
    std::atomic<bool> alike = true;
    const bool whole = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        // Each range gathers its kinds on its own and joins them to the shared ones once at its
        // end, so that threads don't contend for every value.
        std::vector<unsigned> kinds(columns, 0);
        for (int64_t i = start; i < end; ++i) {
            yyjson_val* key = unsafe_yyjson_get_first(objects[i]);
            // The number of keys is compared first, so the walk below can't run past the end of a
            // shorter object. Keys are then compared by place: the same keys in another order are
            // not alike.
            bool same = unsafe_yyjson_get_len(objects[i]) == columns;
            for (size_t k = 0; k < columns && same; ++k) {
                same = json_text(key) == names[k];
                kinds[k] |= kind_of(key + 1);
                key = unsafe_yyjson_get_next(key + 1);
            }
            // One different object settles it for all; other ranges see the flag at their next
            // object and leave, too.
            if (!same || !alike.load(std::memory_order_relaxed)) return void(alike = false);
        }
        for (size_t k = 0; k < columns; ++k) all[k] |= kinds[k];
    });
    // Work that was broken off gives nothing as well. json_values then turns to its own loop,
    // which asks about an interrupt at its very first item.
    if (!whole || !alike) return std::nullopt;
    return std::vector<unsigned>(all.begin(), all.end());
}

// All columns are filled in one walk over the objects: what lies in memory as rows is touched once.
ref table_of(yyjson_val* const* objects, int64_t n, const std::vector<unsigned>& kinds, json_numbers numbers) {
    const size_t columns = kinds.size();
    std::vector<ref> made;
    std::vector<buffer<yyjson_val*>> cells(columns); // of columns that hold more than numbers
    for (size_t k = 0; k < columns; ++k) {
        const storage kept = storage_of(kinds[k], numbers);
        // Rests on the order of storage: booleans, longs and floats stand before texts.
        const bool typed = kept < storage::texts;
        // For the other columns this is an empty placeholder, which the result of json_values
        // replaces below.
        made.push_back(column_for(kept, typed ? n : 0));
        if (!typed) cells[k] = buffer<yyjson_val*>(n);
        if (made[k].failed() || (!typed && !cells[k])) return q_err(Q_ERR_WSFULL);
    }
    const bool whole = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) {
            yyjson_val* key = unsafe_yyjson_get_first(objects[i]);
            for (size_t k = 0; k < columns; ++k) {
                // With {"a":1,"b":"x"} and {"a":2,"b":"y"}, the numbers under a go straight into
                // their vector, while for b the pointers to the values are gathered. Each row has
                // its own slot, so threads don't meet.
                if (cells[k]) cells[k][i] = key + 1;
                else store(made[k], i, key + 1);
                key = unsafe_yyjson_get_next(key + 1);
            }
        }
    });
    if (!whole) return q_err(Q_ERR_STOP);
    ref table = tal_table_new(int64_t(columns));
    yyjson_val* key = unsafe_yyjson_get_first(objects[0]);
    for (size_t k = 0; k < columns && !table.failed(); ++k, key = unsafe_yyjson_get_next(key + 1)) {
        // Goes back to the general way for texts, lists and objects, so that objects with the same
        // keys within a column become a table in turn.
        if (cells[k]) made[k] = json_values(cells[k].get(), n, numbers);
        if (made[k].failed()) return std::move(made[k]);
        // json_values has done this for the columns it made; those filled by store come to it only
        // here.
        tal_vec_mark_nulls(made[k]);
        const int64_t name = tal_sym_intern(json_text(key));
        if (name < 0) return q_err(Q_ERR_WSFULL);
        table = tal_table_add_col(std::move(table), name, made[k]);
    }
    return table;
}

ref dict_of(yyjson_val* x, json_numbers numbers) {
    const int64_t n = int64_t(unsafe_yyjson_get_len(x));
    ref names = tal_vec_of_len(TAL_SYM, n);
    buffer<yyjson_val*> cells(n);
    if (names.failed()) return names;
    if (!cells) return q_err(Q_ERR_WSFULL);
    yyjson_val* key = unsafe_yyjson_get_first(x);
    for (int64_t i = 0; i < n; ++i) {
        // Asked at every 4096th key, so that small objects, of which there may be very many, don't
        // pay for it.
        if ((i & 4095) == 4095 && tal_interrupted()) return q_err(Q_ERR_STOP);
        const int64_t name = tal_sym_intern(json_text(key));
        if (name < 0) return q_err(Q_ERR_WSFULL);
        tal_data<int64_t>(names)[i] = name;
        cells[i] = key + 1;
        key = unsafe_yyjson_get_next(cells[i]);
    }
    // The values are looked at together: {"a":1,"b":2} gets a vector of numbers, not a list of
    // two.
    ref values = json_values(cells.get(), n, numbers);
    return values.failed() ? std::move(values) : tal_dict_new(std::move(names), std::move(values));
}

// Items of yyjson differ in length and are found one from the other. json_values walks over them
// more than once and by index, so their places are written down first.
ref array_of(yyjson_val* x, json_numbers numbers) {
    const int64_t n = int64_t(unsafe_yyjson_get_len(x));
    buffer<yyjson_val*> cells(n);
    if (!cells) return q_err(Q_ERR_WSFULL);
    yyjson_val* cell = unsafe_yyjson_get_first(x);
    for (int64_t i = 0; i < n; ++i, cell = unsafe_yyjson_get_next(cell)) cells[i] = cell;
    return json_values(cells.get(), n, numbers);
}

// The items of some parts of an array. Nothing where the text is broken.
std::optional<ref> read_parts(std::string_view text, std::span<const size_t> starts) {
    // The text is parsed in place and the strings of the document point into it, so both are kept
    // together until the values are made.
    struct own_text {
        std::string text;
        std::optional<json_document> items;
    };
    std::vector<own_text> parts(starts.size() - 1);
    std::atomic<bool> is_full = false;
    const bool whole = parallel_each(int64_t(parts.size()), [&](uint32_t, int64_t part) {
        // [10,20,30] cut at 1, 4 and 10 gives parts of 4 and 7 bytes: "[" and "10,", whose comma
        // becomes the bracket, then "[" and "20,30]", which brings the array's own bracket along.
        const size_t i = size_t(part), n = starts[i + 1] - starts[i] + 1;
        std::string& own = parts[i].text;
        own.reserve(n + YYJSON_PADDING_SIZE);
        own.append("[").append(text.substr(starts[i], n - 1));
        if (starts[i + 1] < text.size()) own.back() = ']'; // in place of the comma
        // Parsing in place needs these zero bytes behind the text; the length given to the parser
        // leaves them out.
        own.append(YYJSON_PADDING_SIZE, '\0');
        yyjson_read_err why = {};
        parts[i].items.emplace(std::string_view(own).substr(0, n), YYJSON_READ_INSITU, &json_memory, &why);
        // Kept apart from broken text: a lack of memory must not be reported as an error in the
        // JSON.
        if (why.code == YYJSON_READ_ERROR_MEMORY_ALLOCATION) is_full = true;
    });
    if (!whole) return q_err(Q_ERR_STOP);
    if (is_full) return q_err(Q_ERR_WSFULL);
    size_t n = 0;
    for (const own_text& part : parts) {
        const size_t more = *part.items ? unsafe_yyjson_get_len(part.items->root()) : 0;
        // A part without items counts as broken, too. That is no final verdict, as
        // q_json_deserialize then parses the whole text at once.
        if (!more) return std::nullopt;
        n += more;
    }
    buffer<yyjson_val*> cells{int64_t(n)};
    if (!cells) return q_err(Q_ERR_WSFULL);
    n = 0;
    for (const own_text& part : parts) {
        yyjson_val* cell = unsafe_yyjson_get_first(part.items->root());
        for (size_t left = unsafe_yyjson_get_len(part.items->root()); left-- > 0; cell = unsafe_yyjson_get_next(cell))
            cells[n++] = cell;
    }
    // Typed across all parts of the round, so the cuts within it don't show in the result.
    return json_values(cells.get(), int64_t(n), json_numbers::floats);
}

// Whether what comes of an array's parts, one behind the other, is what comes of all of it: objects with other keys are no
// rows of this table, and those within columns become a table only where all are alike.
bool are_parts_of_one(const tal_t* first, const tal_t* next) {
    // Two results that are both no tables may be joined; a table and something else may not.
    if (first->type != TAL_TABLE || next->type != TAL_TABLE) return first->type != TAL_TABLE && next->type != TAL_TABLE;
    const int64_t columns = tal_table_ncols(first);
    bool alike = tal_table_ncols(next) == columns;
    for (int64_t k = 0; k < columns && alike; ++k) {
        alike = tal_table_col_name(first, k) == tal_table_col_name(next, k) &&
                tal_table_get_col_idx(next, k)->type != TAL_TABLE;
    }
    return alike;
}

// A long array, on all threads. Its parts come in rounds, as parsed text takes several times the memory that the values
// will have. Nothing for other texts; 'parse where something is wrong, though not yet at which place.
std::optional<ref> read_long_array(tal_t* x, std::string_view text) {
    const size_t first = text.find_first_not_of(" \t\r\n");
    q_text_source source;
    std::vector<size_t> starts;
    // A text of fewer than four parts is left to the plain way.
    if (text.size() < 4 * source.part || first == text.npos || text[first] != '[') return std::nullopt;
    if (source.open(x) || source.size() != text.size()) return std::nullopt;
    if (json_cut_items(source, first + 1, &starts))
        return tal_interrupted() ? std::optional(q_err(Q_ERR_STOP)) : std::nullopt;
    const size_t parts = starts.size() - 1;
    size_t in_round = 2 * tal_pool_threads();
    ref all;
    for (size_t from = 0; from < parts;) {
        const size_t n = std::min(in_round, parts - from);
        std::optional<ref> some = read_parts(text, std::span(starts).subspan(from, n + 1));
        if (!some) return q_err(Q_ERR_PARSE);
        // When one round held all parts there is nothing to join, and its result is the answer.
        if (some->failed() || n == parts) return some;
        // The first round is compared with itself, which refuses it if one of its columns is a
        // table. After a refusal all starts again with every part in one round, which ends at the
        // return above, so this happens once at most.
        if (!are_parts_of_one(all ? all.get() : some->get(), *some)) {
            in_round = parts;
            from = 0;
            all = {};
            continue;
        }
        const bool is_table = (*some)->type == TAL_TABLE;
        if (!all) all = std::move(*some);
        else all = is_table ? q_table_append(std::move(all), *some) : q_join_grow(std::move(all), *some);
        if (all.failed()) return all;
        from += n;
    }
    return all;
}

} // namespace

ref json_value(yyjson_val* x, json_numbers numbers) {
    // Arrays and objects come back here for their items; the level stops deep nesting before the
    // stack runs out.
    const q_depth level;
    if (level.exceeded()) return q_err(Q_ERR_LIMIT);
    switch (kind_of(x)) {
    case null_kind: return tal_typed_null(-TAL_F64);
    case boolean: return tal_bool(unsafe_yyjson_is_true(x));
    case integer:
        if (numbers == json_numbers::as_written) return tal_i64(x->uni.i64);
        [[fallthrough]];
    case real: return tal_f64(json_float(x));
    case string: return tal_charv(json_text(x));
    case array: return array_of(x, numbers);
    case object: return dict_of(x, numbers);
    default: return q_err(Q_ERR_PARSE);
    }
}

ref json_values(yyjson_val* const* cells, int64_t n, json_numbers numbers) {
    unsigned kinds = 0;
    for (int64_t i = 0; i < n; ++i) kinds |= kind_of(cells[i]);
    // Equal, not merely containing: each value is an object and there is at least one.
    if (kinds == object) {
        // Tables within tables go from here to table_of and back without passing json_value, so
        // they need a level of their own.
        const q_depth level;
        if (level.exceeded()) return q_err(Q_ERR_LIMIT);
        if (const auto by_key = kinds_by_key(cells, n)) return table_of(cells, n, *by_key, numbers);
    }
    const storage kept = storage_of(kinds, numbers);
    // Long lists of texts are made as a whole by make_texts instead of text by text.
    if (kept == storage::texts && n >= long_texts) return make_texts(n, [&](int64_t i) { return json_text(cells[i]); });
    ref out = column_for(kept, n);
    for (int64_t i = 0; i < n && !out.failed(); ++i) {
        if ((i & 4095) == 0 && tal_interrupted()) return q_err(Q_ERR_STOP);
        if (kept != storage::values) {
            store(out, i, cells[i]);
            continue;
        }
        ref item = json_value(cells[i], numbers);
        if (item.failed()) return item;
        tal_items(out)[i] = item.detach();
    }
    if (!out.failed()) tal_vec_mark_nulls(out);
    return out;
}

ref q_json_deserialize(tal_t* x) {
    std::string_view text;
    if (!q_text_of(x, &text, Q_TEXT_BYTES)) return q_err(Q_ERR_TYPE);
    std::optional<ref> items = read_long_array(x, text);
    // 'parse from the long way is provisional: the text is parsed again below, which either
    // succeeds or finds the place for the message.
    const bool is_broken = items && q_err_is(*items, Q_ERR_PARSE);
    if (items && !is_broken) return std::move(*items);
    yyjson_read_err why;
    const json_document document(text, 0, &json_memory, &why);
    if (document) return json_value(document.root(), json_numbers::floats);
    ref refusal = why.code == YYJSON_READ_ERROR_MEMORY_ALLOCATION ? q_err(Q_ERR_WSFULL) : json_refusal(text, false);
    // To find the place takes more memory than to know that there is one.
    return is_broken && q_err_memory_ended(refusal) ? std::move(*items) : std::move(refusal);
}

ref json_refusal(std::string_view text, bool any_number) {
    constexpr size_t least = 1 << 10;
    yyjson_read_err why;
    size_t at = 0;
    // The parser copies all that it is given: of many values that is little more than the next one.
    for (size_t n = any_number ? least : text.size();;) {
        while (any_number && at < text.size() && uint8_t(text[at]) < '!') ++at;
        // Parsed from a window of n bytes, so why.pos counts from at, not from the start of the
        // text.
        const json_document value(text.substr(at, n), any_number ? YYJSON_READ_STOP_WHEN_DONE : 0, &json_memory, &why);
        if (!value && why.code == YYJSON_READ_ERROR_MEMORY_ALLOCATION) return q_err(Q_ERR_WSFULL);
        // The value may merely be cut off by the window: 12 at its very end could be the start of
        // 123. A value of 3000 bytes is tried with 1024, 2048 and then 4096 bytes. For a single
        // value the window is the whole text, and this isn't reached.
        if (n < text.size() - at && (!value || value.length() == n)) { // it may go on
            n *= 2;
            continue;
        }
        if (!value) break;
        at += value.length();
        n = least;
        // Values, but not as they should stand.
        if (text.find_first_not_of(" \t\r\n", at) == text.npos) return q_err(Q_ERR_PARSE);
    }
    const std::string_view before = text.substr(0, at + why.pos);
    return tal_error("parse", "line %lld, column %lld: %s", (long long)(q_count_char(before, '\n') + 1),
                     (long long)(before.size() - (before.rfind('\n') + 1) + 1), why.msg);
}

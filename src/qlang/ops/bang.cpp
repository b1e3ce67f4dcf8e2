// What `x!y` means, x says: a negative number is that of a function (`numbered`), another one the number of key
// columns, a symbol the domain of an enumeration. Anything else are the keys of a dictionary.
#include "qlang/ops/bang.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "ops/rows/texts_of_items.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/io/files/compressed.h"
#include "qlang/io/files/file_words.h"
#include "qlang/io/formats/json.h"
#include "qlang/io/net/handles.h"
#include "qlang/io/net/open_handles.h"
#include "qlang/io/net/replay.h"
#include "qlang/io/web/tls.h"
#include "qlang/io/wire/encodings.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/debugger.h"
#include "qlang/run/timing.h"
#include "qlang/show/console.h"
#include "qlang/show/value_text.h"
#include "qlang/text/parse.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "runtime/numbers.h"

namespace {

// q_bang tries the left operand in a fixed order: an int atom goes to q_bang_dispatch, a symbol
// atom to the enumeration, and whatever is left to q_dict_of. The dispatch sends counts from 0 up
// to q_bang_enkey, prints y for a null, and looks other negative numbers up in `numbered`. The
// functions found there take y alone, so those that need two arguments unpack them from a list of
// two.
constexpr int64_t null_i64 = type_row<TAL_I64>::null();

// Prints y and returns it, so it can stand in the middle of an expression. A null or a hole passes
// without output, and a failed write turns the result into an error.
ref show_and_pass(tal_t* y) {
    if (tal_is_null(y) || q_is_hole(y)) return share(y);
    ref text = q_fmt_repr_charv(y, q_fmt_look());
    if (text.failed()) return text;
    return q_console_write(chars_of(text), true) ? share(y) : q_err(Q_ERR_WSFULL);
}

// In `few` or, where that is not enough, in `many`.
std::string_view fixed_decimals(int64_t decimals, double x, std::span<char, 32> few, std::string& many) {
    if (std::isnan(x)) return "nan"; // without the sign that 0n has on this machine
    if (const std::string_view text = tal_few_decimals(decimals, x, few); !text.empty()) return text;
    // The first snprintf only measures. 3.14159 with 2 decimals needs 4 characters, so 5 bytes are
    // reserved for the closing zero, which the returned view leaves out. A negative error result
    // counts as length 0.
    many.resize(size_t(std::max(std::snprintf(nullptr, 0, "%.*f", int(decimals), x), 0)) + 1);
    std::snprintf(many.data(), many.size(), "%.*f", int(decimals), x);
    return std::string_view(many).substr(0, many.size() - 1);
}

// (decimals;floats) as text.
ref format_floats(tal_t* y) {
    if (y->type != TAL_LIST || y->len != 2) return q_err(Q_ERR_TYPE);
    tal_t *precision = tal_items(y)[0], *x = tal_items(y)[1];
    int64_t decimals = 0;
    if (precision->type == -TAL_B8) decimals = precision->u8;
    else if (precision->type >= 0 || !q_type_strict_i64(precision, &decimals)) return q_err(Q_ERR_TYPE);
    // Out-of-range requests are bent, not refused: -3 becomes 0 and 400 becomes 320. This also
    // bounds the text and keeps the later cast to int exact.
    decimals = std::clamp<int64_t>(decimals, 0, 320);
    // The text may lie in either local buffer, so `take` must use or copy it before it returns;
    // handing the view out would leave it dangling.
    const auto text_of = [decimals](double number, auto&& take) {
        char few[32];
        std::string many;
        return take(fixed_decimals(decimals, number, few, many));
    };
    if (x->type == -TAL_F64) return text_of(x->f64, [](std::string_view text) { return tal_charv(text); });
    if (x->type != TAL_F64) return q_err(Q_ERR_TYPE);
    return texts_of_items(x, [text_of](text_builder& to, const void* items, int64_t n) {
        for (const double number : std::span(static_cast<const double*>(items), size_t(n)))
            text_of(number, [&](std::string_view text) { to.add(text); });
    });
}

ref reference_count(tal_t* y) { return tal_i64(y->rc); }
ref evaluate(tal_t* y) {
    // This object lives until q_eval has returned, so what it sets up spans the whole evaluation;
    // an unnamed temporary would be gone before it began.
    const q_hidden_locals top_level;
    return q_eval(y);
}
ref time_and_space(tal_t* y) {
    if (y->type != TAL_LIST || y->len != 2) return q_err(Q_ERR_TYPE);
    return q_sys_ts_apply(tal_items(y)[0], tal_items(y)[1]);
}
ref deflate(tal_t* y) { return q_dotq_gz_fn(&y, 1); }

// The functions by number, from -1 down.
tal_unary_fn numbered(int64_t n) {
    // Numbers without a case, such as -10, give nullptr, which q_bang_dispatch reports as 'nyi.
    switch (n) {
    case -1: return q_hsym;
    case -2: return q_attr;
    // The lambda fits the one-argument signature; the function itself takes a second, optional
    // argument, as the call in show_and_pass shows.
    case -3: return [](tal_t* x) { return q_fmt_repr_charv(x); };
    case -4: return q_tokens_fn;
    case -5: return q_parse_builtin_fn;
    case -6: return evaluate;
    case -7: return q_io_file_size;
    case -8: return q_wire_serialize_fn;
    case -9: return q_wire_deserialize;
    case -11: return q_log_replay;
    case -12: return q_net_host;
    case -13: return q_net_addr;
    case -14: return q_io_filetext_csv_quote;
    case -15: return q_md5_fn;
    case -16: return reference_count;
    case -18: return q_wire_compress_fn;
    case -21: return q_io_zip_stats;
    case -22: return q_wire_serialize_len;
    case -25: return q_handles_broadcast_fn;
    case -26: return q_tls_info_fn;
    case -27: return format_floats;
    case -29: return q_json_deserialize;
    case -30: return q_handles_deferred;
    case -31: return q_json_serialize;
    case -32: return q_dotq_btoa_fn;
    case -33: return q_dotq_sha1_fn;
    case -34: return time_and_space;
    case -35: return deflate;
    case -38: return q_conn_bang38;
    case -105: return q_dbg_trp_dot;
    default: return nullptr;
    }
}

} // namespace

// 'length and 'type where they are no pair of lists.
static ref q_dict_of(tal_t* keys, tal_t* values) {
    // A symbol vector with a single symbol atom skips all the checks below, although its right
    // side is no list.
    bool pair = keys->type == TAL_SYM && values->type == -TAL_SYM;
    if (!pair) {
        // One carrier is enough to send both sides through q_provided_table; the checks then start
        // afresh on the results. If both fail, the error of the keys is the one returned.
        if (q_provider_carrier_is(keys) || q_provider_carrier_is(values)) {
            const ref k = q_provided_table(keys), v = q_provided_table(values);
            return k.failed() ? k.share() : v.failed() ? v.share() : q_dict_of(k, v);
        }
        if (keys->type == TAL_DICT || values->type == TAL_DICT) return q_err(Q_ERR_TYPE);
        // Counts are compared before the kind of operand, so unequal counts give 'length even
        // where an operand cannot be iterated.
        if (q_count(keys) != q_count(values)) return q_err(Q_ERR_LENGTH);
        if (!q_iterates(keys) || !q_iterates(values)) return q_err(Q_ERR_TYPE);
    }
    return tal_dict_new(share(keys), share(values));
}

// t may be a table or the name of one. `name` stays negative unless q_table_operand sets it; with
// a name, the new table is stored under it and the symbol is returned instead of the table.
ref q_bang_enkey(int64_t n, tal_t* t) {
    int64_t name = -1;
    tal_t* table = q_table_operand(t, &name);
    if (!table) return q_err(Q_ERR_TYPE);
    ref out;
    if (n <= 0) {
        out = q_table_flatten(table);
    } else {
        if (!q_type_is_table(table)) return q_err(Q_ERR_TYPE);
        // At least one column must remain as a value: a table of 3 columns takes 1 or 2 keys, and
        // 3 gives 'length.
        if (n >= tal_table_ncols(table)) return q_err(Q_ERR_LENGTH);
        out = q_key_by(n, table);
    }
    if (out.failed() || name < 0) return out;
    if (failure problem = q_env_handle_set(name, out)) return problem;
    return tal_sym(name);
}

static ref q_bang_dispatch(int64_t n, tal_t* y) {
    if (n >= 0) {
        const ref table = q_provided_table(y);
        return table.failed() ? table.share() : q_bang_enkey(n, table);
    }
    // The null has to be caught before the lookup, where it would end as 'nyi.
    if (n == null_i64) return show_and_pass(y);
    tal_unary_fn fn = numbered(n);
    return fn ? fn(y) : q_err(Q_ERR_NYI);
}

ref q_bang(tal_t* x, tal_t* y) {
    if (!x || !y) return q_err(Q_ERR_TYPE);
    // A null of any int width becomes the one null_i64, so the dispatch has a single value to
    // compare with.
    if (q_type_is_int_atom(x)) return q_bang_dispatch(tal_atom_is_null(x) ? null_i64 : q_type_as_i64(x), y);
    if (x->type == -TAL_SYM) {
        int type = std::abs(y->type);
        return type == TAL_I64 || type == TAL_I32 ? q_enum_ref(x->i64, y) : q_err(Q_ERR_TYPE);
    }
    // An empty list on the right of n keys stands for n empty lists: `a`b!() becomes `a`b!(();()).
    // Without this step the counts 2 and 0 would give 'length.
    if (is_collection(x) && x->len > 0 && q_type_is_empty_list(y)) {
        ref many = tal_vec_of_len(TAL_LIST, x->len);
        if (many.failed()) return many;
        // Each slot takes over a reference of its own to the same empty list.
        for (int64_t i = 0; i < x->len; ++i) tal_items(many)[i] = share(y).detach();
        return q_dict_of(x, many);
    }
    return q_dict_of(x, y);
}

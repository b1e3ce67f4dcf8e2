// The engine's own words for connections: `.ipc.open` and what goes with it. They use the same connections as q.
#include <algorithm>
#include <charconv>
#include <string>
#include <vector>

#include "qlang/io/net/connections.h"
#include "qlang/io/net/handles.h"
#include "qlang/values/error_kinds.h"
#include "vec/dict.h"
#include "vec/str.h"
#include "vec/sym.h"

namespace {

bool is_integer(const tal_t* x) { return x->type == -TAL_I64 || x->type == -TAL_I32; }
// Only for what `is_integer` accepts; any other type would be read as an i32.
int64_t integer(const tal_t* x) { return x->type == -TAL_I64 ? x->i64 : x->i32; }

// Null is allowed for, since the items of a list are passed in directly.
bool is_text(const tal_t* x) { return x && (x->type == TAL_CHARV || x->type == -TAL_CHARV); }

// Declared ahead because the two call each other: values contain columns and keys, and those
// contain values.
ref engines_items(ref x);

// q's texts are vectors of characters, the engine's are values of their own, and many of them a vector. A keyed table is
// a table.
ref engines_value(ref x) {
    if (x->type == TAL_CHARV) return tal_str(chars_of(x));
    if (x->type == -TAL_CHARV) return tal_str({x->code, 1});
    if (x->type == TAL_TABLE) {
        return map_columns(x, [](tal_t* column) { return engines_items(share(column)); });
    }
    // The columns of the key come first, then those of the values. An error in either half is
    // answered in place of the table.
    if (x->type == TAL_DICT && tal_dict_keys(x)->type == TAL_TABLE && tal_dict_vals(x)->type == TAL_TABLE) {
        ref table = engines_value(share(tal_dict_keys(x)));
        const ref others = engines_value(share(tal_dict_vals(x)));
        if (others.failed()) return others.share();
        for (int64_t c = 0; c < tal_table_ncols(others) && !table.failed(); ++c)
            table =
                tal_table_add_col(std::move(table), tal_table_col_name(others, c), tal_table_get_col_idx(others, c));
        return table;
    }
    // Keys and values go through `engines_items` to keep their number: "abc" as the keys of 1 2 3
    // has to become three texts, where `engines_value` would make it one.
    if (x->type == TAL_DICT)
        return tal_dict_new(engines_items(share(tal_dict_keys(x))), engines_items(share(tal_dict_vals(x))));
    if (x->type != TAL_LIST) return x;
    // The length is tested because `all_of` is true of no items, and an empty list should stay a
    // list.
    if (x->type == TAL_LIST && x->len && std::all_of(tal_items(x), tal_items(x) + x->len, is_text)) {
        ref all = tal_vec_new(TAL_STR, x->len);
        for (const tal_t* text : items<tal_t*>(x)) {
            if (all.failed()) break;
            all = tal_str_vec_append(std::move(all),
                                     text->type == TAL_CHARV ? chars_of(text) : std::string_view(text->code, 1));
        }
        return all;
    }
    const auto changes = [](const tal_t* item) {
        return is_text(item) || (item && (item->type == TAL_LIST || item->type == TAL_DICT || item->type == TAL_TABLE));
    };
    // A list in which nothing would change is handed back as it is, without a copy.
    if (std::none_of(tal_items(x), tal_items(x) + x->len, changes)) return x;
    // Others may hold this list, so the items are replaced in a copy unless it is held here alone.
    ref out = tal_cow(std::move(x));
    if (!out.failed()) tal_vec_touch(out);
    for (int64_t i = 0; !out.failed() && i < out->len; ++i) {
        ref& item = owner(tal_items(out)[i]);
        // The item is converted from a second reference, so that the list keeps the old one until
        // the new one is complete.
        if (failure problem = replace(item, engines_value(item.share()))) return problem;
    }
    return out;
}

// Those of a column or a dictionary, where each character is a text.
ref engines_items(ref x) {
    if (x->type != TAL_CHARV) return engines_value(std::move(x));
    // "abc" gives the three texts "a", "b" and "c".
    ref all = tal_vec_new(TAL_STR, x->len);
    for (int64_t i = 0; i < x->len && !all.failed(); ++i)
        all = tal_str_vec_append(std::move(all), chars_of(x).substr(size_t(i), 1));
    return all;
}

// What went wrong on the other side, in its own words.
ref engines_error(ref error) {
    if (!q_err_has_kind(error)) return error;
    // Copied into strings because `tal_error` needs them to end in a zero, which a view does not
    // promise.
    const std::string name(q_err_class(error)), text(q_err_text(error));
    // An error whose text is just its name gets no message, which would only repeat it.
    return name == text ? tal_error(name.c_str(), nullptr) : tal_error(name.c_str(), "%s", text.c_str());
}

ref no_handle(const char* word, const tal_t* x) {
    return tal_error("type", "%s expects an i64 or i32 handle, got %s", word, tal_type_name(x->type));
}
ref not_open(const tal_t* handle) {
    return tal_error("io", "no connection with handle %lld", (long long)integer(handle));
}

} // namespace

ref tal_hopen_fn(tal_t** args, int64_t n) {
    if (n < 1 || n > 2)
        return tal_error("rank", ".ipc.open expects 1 or 2 arguments: \"host:port[:user[:password]]\" [timeout-ms]");
    const tal_t* spec = args[0];
    if (spec->type != -TAL_STR)
        return tal_error("type", ".ipc.open expects a string \"host:port[:user[:password]]\", got %s",
                         tal_type_name(spec->type));
    int64_t timeout = 0;
    if (n == 2) {
        if (!is_integer(args[1]))
            return tal_error("type", ".ipc.open timeout must be an integer (milliseconds), got %s",
                             tal_type_name(args[1]->type));
        // Cut to the largest i32, because the timeout is passed on as one below.
        timeout = std::min<int64_t>(integer(args[1]), INT32_MAX);
        if (timeout < 0) return tal_error("domain", ".ipc.open timeout must be >= 0, got %lld", (long long)timeout);
    }
    // Host, port, user, password; what follows another colon is not meant.
    std::vector<std::string> fields(1);
    // There is one empty field from the start, and each colon opens another until the fourth ends
    // the loop: "h:5000:u:p:x" gives h, 5000, u and p.
    for (const char c : string_of(spec)) {
        if (c == '\0') return tal_error("domain", ".ipc.open: a zero byte in the text");
        if (c != ':') fields.back() += c;
        else if (fields.size() == 4) break;
        else fields.emplace_back();
    }
    if (fields.size() < 2)
        return tal_error("domain", ".ipc.open expects \"host:port[:user[:password]]\", missing port");
    const std::string &host = fields[0], &port_text = fields[1];
    if (host.size() > 255)
        return tal_error("domain", ".ipc.open host too long, got %lld bytes", (long long)host.size());
    // Seven characters at most also mean that the number fits an int.
    if (port_text.size() > 7)
        return tal_error("domain", ".ipc.open port field too long, got %lld bytes", (long long)port_text.size());
    // Stays 0 when the text does not begin with a number, and the range test then refuses it.
    int port = 0;
    std::from_chars(port_text.data(), port_text.data() + port_text.size(), port);
    if (port < 1 || port > 65535) return tal_error("domain", ".ipc.open port must be in 1..65535, got %d", port);

    // Put together again in the form that `q_hopen` takes, with a colon in front and the port as a
    // plain number: "h:0080" becomes ":h:80".
    std::string target = ":" + host + ":" + std::to_string(port);
    // Only user and password are left, at 2 and 3, and either may be absent.
    for (size_t i = 2; i < fields.size(); ++i) {
        if (fields[i].size() > 127)
            return tal_error("domain", ".ipc.open %s too long, got %lld bytes", i == 2 ? "user" : "password",
                             (long long)fields[i].size());
        target += ":" + fields[i];
    }
    ref where = tal_sym(tal_sym_intern(target));
    // A timeout of 0 is the same as none: `q_hopen` then gets the symbol alone instead of a pair.
    if (timeout) where = tal_list_of(std::move(where), tal_i32(int32_t(timeout)));
    const ref handle = where.failed() ? std::move(where) : q_hopen(where);
    // The engine's handles are longs, whichever integer type came back.
    return handle.failed() ? handle.share() : tal_i64(integer(handle));
}

ref tal_hclose_fn(tal_t* handle) {
    if (!is_integer(handle)) return no_handle(".ipc.close", handle);
    // A handle that is not open is no error, so closing twice does no harm.
    if (const q_connection_ref c = q_ipc_find(integer(handle))) q_ipc_close(*c);
    return tal_null();
}

ref tal_hsend_fn(tal_t* handle, tal_t* x) {
    if (!is_integer(handle)) return no_handle(".ipc.send", handle);
    const q_connection_ref c = q_ipc_find(integer(handle));
    if (!c) return not_open(handle);
    ref answer = q_ipc_request(*c, x);
    // Both ways lead out of q's forms: an error gets the engine's name and text, and any other
    // answer the engine's kinds of values.
    return answer.failed() ? engines_error(std::move(answer)) : engines_value(std::move(answer));
}

ref tal_hpost_fn(tal_t* handle, tal_t* x) {
    if (!is_integer(handle)) return no_handle(".ipc.post", handle);
    const q_connection_ref c = q_ipc_find(integer(handle));
    if (!c) return tal_error("io", "ipc async send failed");
    // Only a failure to post is reported; there is no answer to convert, so success is null.
    if (failure problem = q_ipc_post(*c, x)) return problem;
    return tal_null();
}

ref tal_ipc_handle_fn(tal_t**, int64_t) {
    // 0 when no connection is current.
    const q_connection* now = q_ipc_current();
    return tal_i64(now ? now->handle : 0);
}

// Words that write values, or make text of them. Everything goes to standard output at once.
#include <cstdio>

#include <fmt/format.h>

#include "interpreter/function.h"
#include "lang/evaluate.h"
#include "lang/format.h"
#include "lang/values.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

// Texts without quotes. A symbol has its apostrophe, but not where it fills a place in a format.
void put_plain(std::string& out, const tal_t* x, bool in_format) {
    if (!x || tal_is_error(x)) out += "error";
    else if (tal_is_null(x)) out += "null";
    else if (x->type == -TAL_STR) out += string_of(x);
    else if (x->type < 0 && x->type != -TAL_SYM && tal_atom_is_null(x))
        out += x->type == -TAL_GUID || x->type == -TAL_DATETIME ? "null" : format_value(x, fmt_mode::source);
    else if (x->type == -TAL_B8) out += x->u8 ? "true" : "false";
    else if (x->type == -TAL_I64) out += std::to_string(x->i64);
    else if (x->type == -TAL_F64) fmt::format_to(std::back_inserter(out), "{:g}", x->f64 + 0.0);
    else if (x->type == -TAL_SYM) {
        const std::string_view name = tal_sym_text(x->i64);
        if (!in_format || name.empty()) out += '\'';
        out += name;
    } else if (x->type == TAL_LIST && !in_format) {
        out += '[';
        for (int64_t i = 0; i < x->len; ++i) {
            if (i) out += ' ';
            put_plain(out, tal_items(x)[i], false);
        }
        out += ']';
    } else if (x->type == TAL_TABLE && !in_format) {
        fmt::format_to(std::back_inserter(out), "<table {}x{}>", tal_table_nrows(x), tal_table_ncols(x));
    } else if (x->type >= TAL_UNARY && x->type <= TAL_VARY && !in_format) {
        out += *tal_fn_name(x) ? tal_fn_name(x) : "builtin";
    } else out += format_value(x, fmt_mode::source);
}

bool is_format(const tal_t* x) { return x->type == -TAL_STR && string_of(x).find('%') != std::string_view::npos; }
// Each `%` gives way to the next argument, as long as there are any.
std::string filled_in(tal_t** args, int64_t n) {
    std::string out;
    int64_t next = 1;
    for (const char c : string_of(args[0])) {
        if (c == '%' && next < n) put_plain(out, args[next++], true);
        else out += c;
    }
    return out;
}

ref write_out(const std::string& text) {
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fflush(stdout);
    return tal_null();
}

std::string plain_line(tal_t** args, int64_t n) {
    if (n > 1 && is_format(args[0])) return filled_in(args, n);
    std::string out;
    for (int64_t i = 0; i < n; ++i) {
        if (i) out += ' ';
        put_plain(out, args[i], false);
    }
    return out;
}

} // namespace

ref tal_println_fn(tal_t** args, int64_t n) { return write_out(plain_line(args, n) + "\n"); }
ref tal_print_fn(tal_t** args, int64_t n) { return write_out(plain_line(args, n)); }

ref tal_show_fn(tal_t** args, int64_t n) {
    std::string out;
    for (int64_t i = 0; i < n; ++i) out += tal_is_error(args[i]) ? "error" : format_value(args[i], fmt_mode::display);
    return write_out(out + "\n");
}

ref tal_format_fn(tal_t** args, int64_t n) {
    if (n < 1) return tal_error("domain", "format: expects at least 1 argument, got %lld", (long long)n);
    if (args[0]->type != -TAL_STR)
        return tal_error("type", "format: format string must be str, got %s", type_name(args[0]));
    if (!is_format(args[0])) return share(args[0]);
    const std::string text = filled_in(args, n);
    return tal_str(text);
}

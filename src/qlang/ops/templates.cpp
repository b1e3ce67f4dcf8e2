// Text from templates: % conversions and {} fields, and the natives behind .str. A template is walked
// here and each conversion is rendered on its own, so a reference, width or precision may come from
// any argument, and nulls and infinities show as q writes them.
#include <cmath>
#include <fmt/args.h>
#include <fmt/format.h>
#include <fmt/printf.h>
#include <locale>
#include <string>

#include "qlang/ops/templates.h"
#include "qlang/show/value_text.h"
#include "qlang/values/globals.h"
#include "runtime/ascii.h"
#include "vec/vec.h"

namespace {

constexpr int64_t largest_number = 1'000'000; // of a width, a precision or an argument

// A number that is neither null nor infinite, or a boolean.
bool plain_number(const tal_t* x) {
    switch (x->type) {
    case -TAL_B8: return true;
    case -TAL_I16:
    case -TAL_I32:
    case -TAL_I64:
    case -TAL_F32:
    case -TAL_F64: return !tal_atom_is_null(x) && !q_type_is_inf(x);
    default: return false;
    }
}
// A null or an infinity: shown as q writes it, whatever the conversion.
bool is_odd_number(const tal_t* x) {
    return !plain_number(x) && q_type_is_num_tag(x->type) && x->type < 0 && x->type != -TAL_U8;
}
bool is_real(const tal_t* x) { return x->type == -TAL_F32 || x->type == -TAL_F64; }

double real_of(const tal_t* x) {
    return is_real(x) ? x->f64 : x->type == -TAL_B8 ? double(x->u8 != 0) : double(q_type_as_i64(x));
}

// The nearest integer, ties to even; the ends of the range for what lies beyond them.
int64_t integer_of(const tal_t* x) {
    if (!is_real(x)) return x->type == -TAL_B8 ? x->u8 != 0 : q_type_as_i64(x);
    const double whole = std::nearbyint(x->f64);
    return whole >= 0x1p63 ? INT64_MAX : whole <= -0x1p63 ? INT64_MIN : int64_t(whole);
}

// Text as it is, everything else as q writes it.
std::string text_of(tal_t* x) {
    std::string_view text;
    if (q_text_of(x, &text, Q_TEXT_SYMBOLS)) return std::string(text);
    ref shown = q_fmt_repr_charv(x);
    return shown.failed() ? std::string() : std::string(chars_of(shown));
}

// Hands f the argument in the form that the conversion letter asks for; 0 leaves it to the value.
template <class F>
void with_argument(tal_t* x, char letter, F f) {
    const bool wants_integer = letter && strchr("diuoxXbBcn", letter);
    const bool wants_real = letter && strchr("aAeEfFgG%", letter);
    const bool wants_text = letter == 's' || letter == 'r';
    if (wants_text || !plain_number(x)) f(text_of(x));
    else if (wants_integer) f(integer_of(x));
    else if (wants_real) f(real_of(x));
    else if (x->type == -TAL_B8) f(x->u8 != 0);
    else if (is_real(x)) f(x->f64);
    else f(integer_of(x));
}

// Digits in groups of three, for a separator that the template names.
struct thousands : std::numpunct<char> {
    char do_thousands_sep() const override { return separator; }
    std::string do_grouping() const override { return "\3"; }
    static inline thread_local char separator;
};
// Made once and early: the standard library frees twice where memory ends within this.
const std::locale in_thousands(std::locale::classic(), new thousands);

// The template, the arguments and how far each was read.
struct walk {
    std::string_view text;
    tal_t** args;
    int64_t count;
    size_t at = 0;
    int64_t next = 0; // argument; -1 once the template names them itself
    bool counts = false;
    std::string out;

    bool more() const { return at < text.size(); }
    char peek() const { return more() ? text[at] : 0; }
    bool take(char c) { return peek() == c && more() ? ++at, true : false; }
    std::string take_any(const char* of) {
        const size_t start = at;
        while (more() && text[at] && strchr(of, text[at])) ++at;
        return std::string(text.substr(start, at - start));
    }

    // -1 without digits, -2 for a number that is too large.
    int64_t number() {
        if (peek() < '0' || peek() > '9') return -1;
        int64_t n = 0;
        for (; peek() >= '0' && peek() <= '9'; ++at) n = std::min(n * 10 + (text[at] - '0'), largest_number + 1);
        return n > largest_number ? -2 : n;
    }

    // The argument named by `index`, or the next one for -1. Null when there is none, or when a template
    // mixes both ways.
    tal_t* argument(int64_t index) {
        if (index < 0 ? next < 0 : counts) return nullptr;
        if (index < 0) counts = true, index = next++;
        else next = -1;
        return index < count ? args[index] : nullptr;
    }
};

// A {} field on its own, with a separator between thousands unless that is 0.
void put_field(walk& w, const std::string& spec, char separator, tal_t* x, char letter) {
    thousands::separator = separator;
    const std::locale& grouping = separator ? in_thousands : std::locale::classic();
    with_argument(x, letter,
                  [&](const auto& value) { w.out += fmt::vformat(grouping, spec, fmt::make_format_args(value)); });
}

// ---- % conversions ----

// `*` or `*2$`: the number that an argument gives.
bool printf_argument_number(walk& w, int64_t* n) {
    const int64_t index = w.number();
    if (index == 0 || index == -2 || (index > 0 && !w.take('$'))) return false;
    const tal_t* x = w.argument(index > 0 ? index - 1 : -1);
    if (!x || !plain_number(x)) return false;
    *n = integer_of(x);
    return std::abs(*n) <= largest_number;
}

bool printf_conversion(walk& w) {
    int64_t index = -1;
    const size_t start = w.at;
    const int64_t position = w.number();
    if (position != -1 && w.take('$')) {
        if (position < 1) return false;
        index = position - 1;
    } else {
        w.at = start;
    }
    std::string spec;
    char separator = 0;
    for (char flag; w.more() && strchr("-+ 0#,'_", flag = w.peek()); ++w.at) {
        if (!flag) return false;
        if (strchr(",'_", flag)) separator = flag == '\'' ? ',' : flag;
        else if (spec.find(flag) == spec.npos) spec += flag;
    }
    bool left = spec.find('-') != std::string::npos;

    std::string width;
    int64_t n = w.number();
    if (n == -2) return false;
    if (w.take('*')) {
        if (!printf_argument_number(w, &n)) return false;
        if (n < 0) left = true, spec += '-', n = -n;
    }
    if (n >= 0) width = std::to_string(n);

    std::string precision;
    if (w.take('.')) {
        if (!w.more()) return false;
        precision = ".";
        int64_t digits = w.number();
        if (digits == -2) return false;
        if (w.take('*')) {
            if (!printf_argument_number(w, &digits)) return false;
            if (digits < 0) precision.clear();
        }
        if (digits >= 0) precision += std::to_string(digits);
    }
    w.take_any("hljztL"); // sizes of C's types, which say nothing here
    if (!w.more()) return false;
    const char letter = w.text[w.at++];
    tal_t* x = w.argument(index);
    if (!x) return false;

    const bool odd_number = is_odd_number(x);
    if (separator && !odd_number) { // the library groups digits in fields only
        const auto flag = [&](char c) { return spec.find(c) == spec.npos ? "" : std::string(1, c); };
        const std::string sign = flag('+').empty() ? flag(' ') : "+", zeros = left ? "" : flag('0');
        const char kind = strchr("iu", letter) ? 'd' : letter;
        put_field(w,
                  "{:" +
                      std::string(left            ? "<"
                                  : zeros.empty() ? ">"
                                                  : "") +
                      sign + flag('#') + zeros + width + precision + 'L' + kind + '}',
                  separator, x, letter);
        return true;
    }
    if (odd_number) spec = (left ? "%-" : "%") + width + "s";
    else spec = "%" + spec + width + precision + (letter == 'r' ? 's' : letter);
    with_argument(x, odd_number ? 's' : letter,
                  [&](const auto& value) { w.out += fmt::sprintf(fmt::string_view(spec), value); });
    return true;
}

bool printf_all(walk& w) {
    while (w.more()) {
        const size_t plain = std::min(w.text.find('%', w.at), w.text.size());
        w.out += w.text.substr(w.at, plain - w.at);
        w.at = plain;
        if (!w.take('%')) continue;
        if (w.take('%')) w.out += '%';
        else if (!printf_conversion(w)) return false;
    }
    return true;
}

// ---- {} fields ----

// Digits, or `{}` and `{1}` within the field for a number that an argument gives. Empty without either.
bool format_number(walk& w, std::string* out) {
    int64_t n = w.number();
    if (w.take('{')) {
        const int64_t index = w.number();
        if (index == -2 || !w.take('}')) return false;
        const tal_t* x = w.argument(index);
        if (!x || !plain_number(x)) return false;
        n = integer_of(x);
        if (n < 0) return false;
    }
    if (n == -2 || n > largest_number) return false;
    if (n >= 0) *out = std::to_string(n);
    return true;
}

bool format_field(walk& w) {
    const int64_t index = w.number();
    if (index == -2) return false;
    tal_t* x = w.argument(index);
    if (!x) return false;
    std::string align, sign, form, width, precision;
    char letter = 0, separator = 0;
    if (w.take(':')) {
        auto aligns = [&](size_t at) { return at < w.text.size() && w.text[at] && strchr("<>^=", w.text[at]); };
        const size_t bytes = aligns(w.at + 1) ? 2 : aligns(w.at) ? 1 : 0;
        align = w.text.substr(w.at, bytes);
        w.at += bytes;
        if (w.more() && strchr("+- ", w.peek())) sign = w.text[w.at++];
        else if (w.more() && strchr(",_'", w.peek())) separator = w.text[w.at++];
        else if (w.peek() == 't' && w.at + 1 < w.text.size() && w.text[w.at + 1] != '}')
            separator = w.text[w.at + 1], w.at += 2;
        if (w.take('#')) form += '#';
        if (w.take('0')) form += '0';
        if (!format_number(w, &width)) return false;
        if (!separator && w.more() && strchr(",_", w.peek())) separator = w.text[w.at++]; // also behind the width
        if (w.take('.')) {
            if (!format_number(w, &precision) || precision.empty()) return false;
            precision.insert(0, 1, '.');
        }
        if (w.peek() != '}' && w.more()) letter = w.text[w.at++];
    }
    if (!w.take('}')) return false;

    const bool odd_number = is_odd_number(x);
    std::string spec = "{:" + align;
    if (odd_number) spec += width;
    else {
        spec += sign + form + width + precision;
        if (separator) spec += 'L';
        if (letter && letter != 'r') spec += letter;
    }
    spec += '}';
    put_field(w, spec, separator, x, odd_number ? 's' : letter);
    return true;
}

bool format_all(walk& w) {
    while (w.more()) {
        const size_t plain = std::min(w.text.find_first_of("{}", w.at), w.text.size());
        w.out += w.text.substr(w.at, plain - w.at);
        w.at = plain;
        if (!w.more()) break;
        const char brace = w.text[w.at++];
        if (w.take(brace)) w.out += brace;
        else if (brace == '}' || !format_field(w)) return false;
    }
    return true;
}

// (template; arguments...) as text. The library throws for a conversion that does not fit its argument.
template <bool (*All)(walk&), q_err_kind Kind>
ref render(tal_t* x) {
    std::string_view text;
    if (x->type != TAL_LIST || x->len == 0 || !q_text_of(tal_items(x)[0], &text)) return q_err(Q_ERR_TYPE);
    walk w{text, tal_items(x) + 1, x->len - 1};
    try {
        return All(w) ? tal_charv(w.out) : q_err(Kind);
    } catch (const std::bad_alloc&) {
        return q_err(Q_ERR_WSFULL);
    } catch (const std::exception&) {
        return q_err(Kind);
    }
}

// ---- blanks at the ends ----

template <bool Start, bool End>
ref strip(tal_t* x) {
    std::string_view text;
    if (!q_text_of(x, &text)) return q_err(Q_ERR_TYPE);
    constexpr std::string_view blanks = "\t\n\r ";
    if constexpr (Start) text = trim_start(text, blanks);
    if constexpr (End) text = trim_end(text, blanks);
    return tal_charv(text);
}

void bind(const char* name, tal_unary_fn fn) { q_env_bind_native(name, tal_fn_unary(name + 7, 0, fn), 1); }

} // namespace

void q_strfmt_register() {
    bind(".str.i.printf", render<printf_all, Q_ERR_PRINTF>);
    bind(".str.i.format", render<format_all, Q_ERR_FORMAT>);
}

void q_strns_register() {
    bind(".str.i.strip", strip<true, true>);
    bind(".str.i.lstrip", strip<true, false>);
    bind(".str.i.rstrip", strip<false, true>);
}

// Errors: making one, and reading its code and text.
#include "mem/error.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "vec/vec.h"

namespace {

// Indexed by tal_err_t, so the order must match the enum.
constexpr const char* codes[] = {"ok",     "oom",     "type",   "range", "length", "rank",  "domain",  "nyi",    "io",
                                 "schema", "corrupt", "cancel", "parse", "name",   "limit", "reserve", "version"};
constexpr int code_max = 8;

ref text_of(const char* fmt, va_list args) {
    // Measuring uses up a va_list, so it runs on a copy and args stays fresh for the second pass.
    va_list again;
    va_copy(again, args);
    int n = std::vsnprintf(nullptr, 0, fmt, again);
    va_end(again);
    ref text = tal_vec_new(TAL_CHARV, std::max(n, 0) + 1);
    if (text.failed() || n < 0) return text;
    std::vsnprintf(tal_data<char>(text), n + 1, fmt, args);
    // The block has room for n + 1 bytes, but the closing zero is not counted in the length.
    text->len = n;
    return text;
}

} // namespace

ref tal_verror(const char* code, const char* fmt, va_list args) {
    ref text;
    if (fmt) text = text_of(fmt, args);
    if (text.failed()) return tal_oom();
    // The code's last character and the zero behind it lie in the data.
    tal_t* error = tal_alloc(2);
    if (!error) return tal_oom();
    error->type = TAL_ERROR;
    size_t n = code ? std::min<size_t>(std::strlen(code), code_max) : 0;
    error->code[0] = char(n);
    // Characters start 7 bytes before the data: of an 8-character code, 7 fill the header's end,
    // the eighth is data byte 0 and the zero byte 1.
    char* const to = tal_data<char>(error) + 1 - code_max;
    if (n) std::memcpy(to, code, n);
    to[n] = 0;
    // The error takes over the text's reference and releases it when it dies.
    error->payload = text.detach();
    return ref(error);
}

ref tal_error(const char* code, const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    ref error = tal_verror(code, fmt, args);
    va_end(args);
    return error;
}

// Hands out a static object, so reporting exhausted memory needs no allocation.
ref tal_oom() { return ref(&__tal_oom); }

failure::failure(tal_err_t status) {
    if (status) error = status == TAL_ERR_OOM ? tal_oom() : tal_error(tal_err_code_str(status), nullptr);
}

// As unsigned, a negative status becomes huge and fails the same bound check.
const char* tal_err_code_str(tal_err_t status) { return uint32_t(status) < std::size(codes) ? codes[status] : "error"; }

tal_err_t tal_err_from_obj(const tal_t* error) {
    if (tal_is_error(error)) {
        // Starts past "ok"; a code that is not in the table ends as TAL_ERR_DOMAIN, like a value
        // that is no error.
        for (size_t status = TAL_ERR_OOM; status < std::size(codes); ++status) {
            if (!std::strcmp(codes[status], tal_err_code(error))) return tal_err_t(status);
        }
    }
    return TAL_ERR_DOMAIN;
}

const char* tal_err_code(const tal_t* error) { return tal_is_error(error) ? error->code + 1 : ""; }

const char* tal_error_msg(const tal_t* error) {
    const tal_t* text = tal_is_error(error) && !(error->kind & 255) ? error->payload : nullptr;
    return text && text->type == TAL_CHARV ? tal_data<char>(text) : "";
}

// q's errors on top of the engine's: which kind they are, what they say, what they carry.
#include "qlang/values/error_kinds.h"

#include "vec/vec.h"

// Makes errors that carry one of q's kinds and reads them back. `q_err` fetches an engine error by
// name and writes the kind into its `kind` word; the readers decode that word and fall back on the
// engine's own code where it holds no kind. The shared `__tal_oom` is left unwritten. A kind is
// the index into these names, so their order has to be that of `q_err_kind`.
const char* const q_err_names[q_err_kinds] = {
    "type",    "length",  "rank",    "domain",   "parse",   "limit",      "nyi",    "assign", "cast",    "value",
    "from",    "cond",    "match",   "mismatch", "insert",  "loop",       "stack",  "stop",   "stype",   "noamend",
    "splay",   "par",     "part",    "step",     "dup",     "restricted", "access", "os",     "conn",    "wsfull",
    "badtail", "s-fail",  "u-fail",  "params",   "oom",     "io",         "name",   "index",  "reserve", "init",
    "range",   "schema",  "corrupt", "cancel",   "version", "duckdb",     "regex",  "option", "csv",     "printf",
    "format",  "badfunc", "threads", "nofork",   "fork",    "proc",       "signal", "return",
};

namespace {

// The error's `kind` word: q's kind + 1 in the low byte, above it the serial number once one was asked for.
constexpr int serial_shift = 8;

// Answers -1 for a low byte of 0, an error without a kind. A word of 257 is 'type (1) with serial
// number 1 above it.
int kind_of(const tal_t* error) { return int(error->kind & 255) - 1; }

bool is_text(const tal_t* v) { return v && v->type == TAL_CHARV; }

} // namespace

ref q_err(q_err_kind kind) {
    ref error = tal_error(q_err_names[kind], nullptr);
    if (error != &__tal_oom) error->kind = kind + 1;
    return error;
}

ref q_err_signal(q_err_kind kind, tal_t* payload) {
    ref error = q_err(kind);
    if (error == &__tal_oom || !payload || tal_is_error(payload)) return error;
    // The caller keeps its reference; the error takes one of its own before the old payload goes.
    tal_retain(payload);
    tal_release(error->payload);
    error->payload = payload;
    return error;
}

ref q_err_name(std::string_view text) {
    ref payload = tal_charv(text);
    return q_err_signal(Q_ERR_NAME, payload);
}

ref q_err_why(q_err_kind kind, std::string_view why) {
    // The precision bounds the print, as a view need not end in a zero byte.
    return tal_error(q_err_names[kind], "%.*s", int(why.size()), why.data());
}

ref q_err_from_text(std::string_view text) {
    // Stops before "signal" and "return": as texts these become 'name, like an unknown one.
    for (int i = 0; i < Q_ERR_SIGNAL; ++i) {
        if (text == q_err_names[i]) return q_err(q_err_kind(i));
    }
    return q_err_name(text);
}

bool q_err_is(const tal_t* value, q_err_kind kind) { return tal_is_error(value) && kind_of(value) == kind; }

bool q_err_has_kind(const tal_t* error) { return tal_is_error(error) && kind_of(error) >= 0; }

std::string_view q_err_text(const tal_t* error) {
    if (q_err_has_kind(error) && is_text(error->payload)) return chars_of(error->payload);
    return q_err_class(error);
}

std::string_view q_err_class(const tal_t* error) {
    if (!tal_is_error(error)) return {};
    return q_err_has_kind(error) ? q_err_names[kind_of(error)] : tal_err_code(error);
}

bool q_err_memory_ended(const tal_t* error) {
    // Compared by name, since an error without a kind has only its code.
    const std::string_view text = q_err_class(error);
    return text == "oom" || text == "wsfull";
}

tal_t* q_err_payload(const tal_t* error) { return q_err_has_kind(error) ? error->payload : nullptr; }

uint64_t q_err_serial(const tal_t* error) {
    if (!tal_is_error(error) || (error->attrs & TAL_ATTR_NOREF)) return 0;
    static thread_local int64_t last = 0;
    // Numbered on first request, from a counter per thread; the low byte with the kind stays as it
    // was.
    if (!(error->kind >> serial_shift)) const_cast<tal_t*>(error)->kind |= ++last << serial_shift;
    return uint64_t(error->kind >> serial_shift);
}

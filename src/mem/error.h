// Failure as a value: an error carries a short code and its own text, so that no later error
// can change what an earlier one says.
#pragma once

#include <cstdarg>

#include "mem/ref.h"

enum tal_err_t : int32_t {
    TAL_OK = 0,
    TAL_ERR_OOM,
    TAL_ERR_TYPE,
    TAL_ERR_RANGE,
    TAL_ERR_LENGTH,
    TAL_ERR_RANK,
    TAL_ERR_DOMAIN,
    TAL_ERR_NYI,
    TAL_ERR_IO,
    TAL_ERR_SCHEMA,
    TAL_ERR_CORRUPT,
    TAL_ERR_CANCEL,
    TAL_ERR_PARSE,
    TAL_ERR_NAME,
    TAL_ERR_LIMIT,
    TAL_ERR_RESERVE,
    TAL_ERR_VERSION,
};

// `code` is at most 8 characters; `fmt` may be null. Answers `__tal_oom` when there is no memory for it.
ref tal_error(const char* code, const char* fmt, ...) __attribute__((format(printf, 2, 3)));
ref tal_verror(const char* code, const char* fmt, va_list args);
ref tal_oom(); // "oom" without a text

// Why something was not done; false when it was done. What a step answers that makes no value:
//   if (failure problem = file.write(bytes)) return problem;
// It is passed on as it is, also by a function that answers a ref.
class [[nodiscard]] failure {
public:
    failure() = default;
    failure(ref result) { // of a step whose value nobody needs
        if (result.failed()) error = std::move(result);
    }
    failure(tal_err_t status);

    explicit operator bool() const { return bool(error); }
    operator ref() && { return std::move(error); }
    const tal_t* get() const { return error; } // borrowed; null when all went well

private:
    ref error;
};

// Puts a result into the slot it was made from. When it is an error the slot stays as it is.
inline failure replace(ref& slot, ref result) {
    if (result.failed()) return result;
    slot = std::move(result);
    return {};
}

const char* tal_err_code_str(tal_err_t status); // "ok", "oom", ... and "error" for an unknown number
tal_err_t tal_err_from_obj(const tal_t* error);
const char* tal_err_code(const tal_t* error);  // the code's characters, alive while the error is
const char* tal_error_msg(const tal_t* error); // the text, "" without one, alive while the error is

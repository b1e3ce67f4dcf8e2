// What q answers to a text, in one line; an error with its quote.
#pragma once

#include <string>

#include "qlang/run/evaluation.h"
#include "qlang/show/value_text.h"

inline std::string answer(const std::string& text) {
    const ref value = q_eval_text(text);
    if (value.failed()) return "'" + std::string(q_err_text(value));
    const ref shown = q_fmt_repr_charv(value);
    return std::string(chars_of(shown));
}

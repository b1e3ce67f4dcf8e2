// What talric answers to a text. An error ends the benchmark.
#pragma once

#include <cstdio>
#include <cstdlib>

#include "lang/evaluate.h"

inline ref eval(const char* text) {
    ref answer = tal_eval_str(text);
    if (answer.failed()) std::printf("%s: %s %s\n", text, tal_err_code(answer), tal_error_msg(answer)), exit(1);
    return answer;
}

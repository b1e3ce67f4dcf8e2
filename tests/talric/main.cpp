// Evaluates talric from standard input, form by form, and prints what is not null. The first error ends it with
// status 1, and says which places led to it. Timers that were set to fire some times still do.
//
// With --lines every line is a text of its own, and an error ends only that: for transcripts.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iostream>
#include <iterator>
#include <string>
#include <thread>

#include "interpreter/engine.h"
#include "lang/evaluate.h"
#include "lang/format.h"
#include "lang/reader.h"
#include "runtime/loop.h"
#include "runtime/os.h"
#include "runtime/pool.h"
#include "vec/vec.h"

namespace {

void show(const std::string& text) {
    std::fwrite(text.data(), 1, text.size(), stdout);
    std::fputc('\n', stdout);
    std::fflush(stdout);
}

void complain(const tal_t* error) {
    std::string text = std::string("error: ") + tal_err_code(error), why = tal_error_msg(error);
    if (tal_is_raised(error)) {
        const ref raised = tal_caught_value(error);
        why = raised->type == -TAL_STR ? std::string(string_of(raised)) : format_value(raised, fmt_mode::display);
    }
    if (!why.empty()) text += ": " + why;
    std::fprintf(stderr, "%s\n", text.c_str());
    const ref trace = tal_get_error_trace();
    for (int64_t i = 0; i < trace->len; ++i) {
        tal_t** frame = tal_items(tal_items(trace)[i]);
        const uint64_t span = uint64_t(frame[0]->i64);
        std::fprintf(stderr, "  [%d]  %.*s:%d:%d\n", int(i), int(tal_str_len(frame[1])), tal_str_ptr(frame[1]),
                     int(uint16_t(span)) + 1, int(uint16_t(span >> 32)) + 1);
    }
}

void call_timer(int64_t, tal_t* function, tal_t* now) {
    const ref answer = call_fn1(function, now);
    if (answer.failed()) complain(answer);
}

void finish(tal_timers_t& timers) {
    while (timers.any_will_end()) {
        const int64_t wait = timers.next_deadline_ms() - tal_time_now_ms();
        if (wait > 0) std::this_thread::sleep_for(std::chrono::milliseconds(wait));
        timers.fire_expired();
    }
}

int evaluate(const std::string& text) {
    talric_reader reader(text, "repl");
    while (!reader.at_end()) {
        tal_clear_error_trace();
        const ref answer = tal_eval_next(reader);
        if (answer.failed()) return complain(answer), 1;
        if (answer && !tal_is_null(answer)) show(format_value(answer, fmt_mode::display));
    }
    return 0;
}

} // namespace

int main(int count, char** arguments) {
    if (tal_runtime_create() != TAL_OK) return 1;
    tal_pool_init(std::max(1u, tal_cpu_count()) - 1);
    tal_runtime_set_poll(tal_poll_t::create());
    tal_timers_set_call(call_timer);
    int status = 0;
    if (count > 1 && !strcmp(arguments[1], "--lines")) {
        for (std::string line; std::getline(std::cin, line);) evaluate(line);
    } else {
        status = evaluate(std::string(std::istreambuf_iterator<char>(std::cin), {}));
    }
    if (!status) finish(tal_runtime_get_poll()->timers);
    tal_runtime_set_poll(nullptr);
    tal_runtime_destroy();
    return status ? status : tal_heap_check();
}

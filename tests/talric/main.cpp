// Evaluates talric from standard input, form by form, and prints what is not null. The first error ends it with
// status 1. Timers that were set to fire some times still do.
//
// With --lines every line is a text of its own, an error ends only that, and the places that led to it follow: for
// transcripts.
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

void complain(const tal_t* error, bool with_trace) {
    std::string text = std::string("error: ") + tal_err_code(error);
    if (*tal_error_msg(error)) text += std::string(": ") + tal_error_msg(error);
    std::fprintf(stderr, "%s\n", text.c_str());
    const ref trace = tal_get_error_trace();
    for (int64_t i = 0; with_trace && i < trace->len; ++i) {
        tal_t** frame = tal_items(tal_items(trace)[i]);
        const uint64_t span = uint64_t(frame[0]->i64);
        std::fprintf(stderr, "  [%d]  %.*s:%d:%d\n", int(i), int(tal_str_len(frame[1])), tal_str_ptr(frame[1]),
                     int(uint16_t(span)) + 1, int(uint16_t(span >> 32)) + 1);
    }
}

void call_timer(int64_t, tal_t* function, tal_t* now) {
    const ref answer = call_fn1(function, now);
    if (answer.failed()) complain(answer, false);
}

void finish(tal_timers_t& timers) {
    while (timers.any_will_end()) {
        const int64_t wait = timers.next_deadline_ms() - tal_time_now_ms();
        if (wait > 0) std::this_thread::sleep_for(std::chrono::milliseconds(wait));
        timers.fire_expired();
    }
}

int evaluate(const std::string& text, bool with_trace) {
    talric_reader reader(text, "repl");
    while (!reader.at_end()) {
        tal_clear_error_trace();
        const ref answer = tal_eval_next(reader);
        if (answer.failed()) return complain(answer, with_trace), 1;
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
        for (std::string line; std::getline(std::cin, line);) evaluate(line, true);
    } else {
        status = evaluate(std::string(std::istreambuf_iterator<char>(std::cin), {}), false);
    }
    if (!status) finish(tal_runtime_get_poll()->timers);
    tal_runtime_set_poll(nullptr);
    tal_runtime_destroy();
    return status ? status : tal_heap_check();
}

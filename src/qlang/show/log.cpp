/*
 * Tells the first message of each kind at once and counts later ones in `recent`, which all
 * functions here share. Each new message first tells the counts that are due, then looks for its
 * kind, and a timer tells them when no message follows.
 */
#include "qlang/show/log.h"

#include <algorithm>
#include <string>
#include <vector>

#include "interpreter/function.h"
#include "qlang/show/console.h"
#include "runtime/loop.h"

namespace {

constexpr int64_t once_in_ms = 60'000;
constexpr ptrdiff_t most_kinds = 100, most_asked = 20;

struct told_message {
    // No two entries share a kind, so one search finds the counter.
    std::string kind; // each run of digits is one '0'; empty for all that are too many
    std::string last;
    int64_t when, since = 0; // told at, and how many came since
    bool asked = false;
};
std::vector<told_message> recent;

std::string kind_of(std::string_view message) {
    std::string kind;
    for (const char c : message) {
        const bool digit = c >= '0' && c <= '9';
        // "took 120 ms" and "took 7 ms" both become "took 0 ms".
        if (!digit || kind.empty() || kind.back() != '0') kind += digit ? '0' : c;
    }
    return kind;
}

void tell(const std::string& text) { q_console_report(text); }

// Who counts must tell in time, though nothing more may happen.
void tell_later() {
    static int64_t next = 0;
    const int64_t now = tal_time_now_ms();
    tal_poll_t* loop = tal_runtime_get_poll();
    // `next` keeps repeated messages from adding a timer each. Without a loop, counts wait for the
    // next message or the end.
    if (!loop || now < next) return;
    next = now + once_in_ms;
    loop->timers.add(once_in_ms, 1, tal_fn_unary("log", 0, [](tal_t*) {
                         q_log_tell_counted(false);
                         if (!recent.empty()) tell_later();
                         return tal_null();
                     }));
}

void log(std::string_view message, bool asked) {
    q_log_tell_counted(false);
    std::string kind = kind_of(message);
    const auto known_kind = [&] { return std::ranges::find(recent, kind, &told_message::kind); };
    const auto others = std::ranges::count(recent, true, &told_message::asked);
    // The two limits are counted apart, so asked messages cannot use up the places of the others.
    // A kind already known is still counted by itself.
    if (known_kind() == recent.end() && (asked ? others >= most_asked : std::ssize(recent) - others >= most_kinds))
        kind = "";
    if (const auto known = known_kind(); known != recent.end()) {
        ++known->since;
        known->last = message;
        return tell_later();
    }
    const bool counted = kind.empty(); // the first that is too many
    // The shared entry starts with a count of 1, as its first message is not told.
    recent.push_back({std::move(kind), std::string(message), tal_time_now_ms(), counted, asked && !counted});
    if (!counted) tell(std::string(message));
}

} // namespace

void q_log_tell_counted(bool all) {
    if (recent.empty()) return;
    const int64_t now = tal_time_now_ms();
    std::erase_if(recent, [&](told_message& m) {
        const bool due = now - m.when >= once_in_ms;
        if (!due && !all) return false;
        // A quiet minute drops the entry, so the same message is later told at once. After repeats
        // it stays for another minute, unless all are told.
        if (m.since == 0) return true;
        const std::string times = std::to_string(m.since) + (m.since == 1 ? " time" : " times");
        if (m.kind.empty()) tell("other messages: " + times);
        else tell(m.last + " (again, " + times + ")");
        m.since = 0;
        m.when = now;
        return all;
    });
}

void q_log(std::string_view message) { log(message, false); }
void q_log_asked(std::string_view message) { log(message, true); }

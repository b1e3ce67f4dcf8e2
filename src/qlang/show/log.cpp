#include "qlang/show/log.h"

#include <algorithm>
#include <string>
#include <vector>

#include "qlang/show/console.h"
#include "runtime/timer.h"

namespace {

constexpr int64_t once_in_ms = 60'000;
constexpr size_t most_kinds = 100;

struct told_message {
    std::string kind; // each run of digits is one '0'; empty for all that are too many
    std::string last;
    int64_t when, since = 0; // told at, and how many came since
};
std::vector<told_message> recent;

std::string kind_of(std::string_view message) {
    std::string kind;
    for (const char c : message) {
        const bool digit = c >= '0' && c <= '9';
        if (!digit || kind.empty() || kind.back() != '0') kind += digit ? '0' : c;
    }
    return kind;
}

void tell(const std::string& text) { q_console_report(text); }

} // namespace

void q_log_tell_counted(bool all) {
    if (recent.empty()) return;
    const int64_t now = tal_time_now_ms();
    std::erase_if(recent, [&](told_message& m) {
        const bool due = now - m.when >= once_in_ms;
        if (!due && !all) return false;
        if (m.since == 0) return true;
        const std::string times = std::to_string(m.since) + (m.since == 1 ? " time" : " times");
        if (m.kind.empty()) tell("other messages: " + times);
        else tell(m.last + " (again, " + times + ")");
        m.since = 0;
        m.when = now;
        return all;
    });
}

void q_log(std::string_view message) {
    q_log_tell_counted(false);
    std::string kind = kind_of(message);
    if (recent.size() >= most_kinds && std::ranges::find(recent, kind, &told_message::kind) == recent.end()) kind = "";
    const auto known = std::ranges::find(recent, kind, &told_message::kind);
    if (known != recent.end()) {
        ++known->since;
        known->last = message;
        return;
    }
    const bool counted = kind.empty(); // the first that is too many
    recent.push_back({std::move(kind), std::string(message), tal_time_now_ms(), counted});
    if (!counted) tell(std::string(message));
}

/*
 * Holds the settings, and works out from them the local time and the prompt.
 */
#include "qlang/values/settings.h"

#include <ctime>

#include "qlang/values/globals.h"
#include "runtime/calendar.h"
#include "runtime/os.h"
#include "vec/sym.h"

constinit q_settings q_setting = {};

int64_t q_utc_offset_at(int64_t seconds) {
    const int64_t offset = q_setting.utc_offset;
    // From -23 to 23 the offset is in hours, so 2 gives 7200 seconds; 90 is in minutes and gives
    // 5400.
    if (offset != q_system_offset) return offset * (offset >= -23 && offset <= 23 ? 3600 : 60);
    const time_t moment = seconds + epoch_2000;
    // The system is asked about this very moment, so summer time counts.
    tm local;
    return localtime_r(&moment, &local) ? local.tm_gmtoff : 0;
}

int64_t q_now_ns(bool local) {
    const int64_t now = tal_now_ns() - epoch_2000 * ns_per_second;
    return local ? now + q_utc_offset_at(now / ns_per_second) * ns_per_second : now;
}

std::string q_prompt() {
    if (q_setting.quiet) return "";
    return "q" + std::string(tal_sym_text(q_env_ctx())) + ")";
}

// What a process tells while it serves: about its clients, handlers and timers, on standard error. The same message
// again, numbers apart, is counted, and told once a minute with how often it came. So nobody can fill the log by doing
// one thing again and again, nor by doing many: beyond so many kinds in a minute the rest are counted together. Messages
// with words that others choose have fewer kinds, so that the process's own are told whatever others do.
#pragma once

#include <string_view>

void q_log(std::string_view message);       // one line or several, without the last line end
void q_log_asked(std::string_view message); // about what others asked for, with words of theirs
void q_log_tell_counted(bool all);          // what was counted and is due, or all that was counted: at the end

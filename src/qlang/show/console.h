// Everything that q writes for people to read: results, texts written to -1 and -2, errors. Each
// write is whole and in order, whatever thread it comes from. Also the size that displays are
// clipped to, and their style.
#pragma once

#include <string>
#include <string_view>

#include "mem/error.h"

bool q_console_write(std::string_view text, bool newline);     // false when the system refused it
bool q_console_write_err(std::string_view text, bool newline); // to standard error
void q_console_report(
    std::string text);        // an error, or where it arose: what data put into it does not reach the terminal
bool q_console_lost_output(); // standard output has refused something, as a full disk does
// Told of all that is about to be written: an edited line makes room for it.
extern void (*q_console_on_write)(std::string_view text, bool newline);
// Whoever draws on the whole screen gives it back: an error is about to be shown, or the process ends.
extern void (*q_console_on_restore)();
failure q_console_show(tal_t* value); // a result, with its line feed; nothing of one whose file is damaged

// Tables in the grid with bars (the modern style), or in the classic one.
void q_console_pipe_enable();
void q_console_pipe_disable();
bool q_console_pipe_on();

// The console's size; the long null for a dimension that follows the window.
void q_console_clip_set(int64_t lines, int64_t columns);
void q_console_clip_setting(int64_t* lines, int64_t* columns);
void q_console_clip(int* lines, int* columns); // the size in force

bool q_console_color(bool terminal);
void q_console_vl_register();
void q_console_help_register();

// Whether others can connect to us, so that we live on when nobody reads our output; installed by those who listen.
inline bool (*q_console_serves)() = nullptr;

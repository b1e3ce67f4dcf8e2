// The terminal's modes. While a line is edited every key comes to us at once; while it runs, the terminal
// is as we found it, so that Ctrl-C interrupts and other programs can use it. However the process ends,
// the terminal is left as it was.
#pragma once

#include <string_view>

bool tal_term_open(); // false when standard input or output is no terminal
void tal_term_close();

void tal_term_edit_begin();
void tal_term_edit_end();
void tal_term_edit_aside(bool on); // Ctrl-C interrupts what runs meanwhile; the other keys wait for the line

// For a program that draws on the whole screen and reads keys: Ctrl-C still interrupts.
inline constexpr std::string_view tal_term_draw_on = "\033[?1049h\033[2J\033[?25l";
inline constexpr std::string_view tal_term_draw_off = "\033[0m\033[?25h\033[?1049l";
void tal_term_draw_begin();
void tal_term_draw_end();

void tal_term_suspend();                      // Ctrl-Z while editing: back when the shell continues us
bool tal_term_in_background();                // the shell reads the keys, and who else does is stopped
bool tal_term_was_changed();                  // resized, or continued after a stop, since the last call
bool tal_term_has_input(int ms = 0);          // a read would not wait longer
void tal_term_size(int* lines, int* columns); // 24 by 80 when it is unknown

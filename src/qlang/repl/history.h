// The log of console lines, ~/.qhist: the text of each with its time, status and duration. Sessions share it.
#pragma once

#include "runtime/terminal_history.h"

void q_history_open(tal_hist_t* history); // fills in the newest lines, and logs every line from now on

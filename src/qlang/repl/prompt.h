// The prompt: reads lines from standard input within the event loop and runs them.
#pragma once

#include <string>
#include <vector>

// Serves the console, connections and timers until standard input ends, or for as long as a port is
// open. `first` are run as the first lines. False when the console cannot be served.
bool q_repl_run(bool terminal, std::vector<std::string> first);

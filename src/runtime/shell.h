// Commands of the system's shell.
#pragma once

#include <string>

// Runs one and waits for it. What it writes is added to `output`, where there is one, else goes where ours does. The
// status is that of `waitpid`; -1 with errno when there is none, such as when our process is asked to end, and with it
// the command.
int tal_shell(const std::string& command, std::string* output = nullptr);

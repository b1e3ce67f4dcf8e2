// The program as a client (`-conn`): sends texts to another process, shows or saves what it answers, and ends.
#pragma once

#include <string>
#include <vector>

struct q_client_task {
    std::string target, save;
    std::string script; // its text; each of its statements is sent on its own
    bool has_script = false, list = false;
    std::vector<std::string> texts;
};
// What is wrong with the command line; empty for nothing. Reads the script, or standard input when no text is given.
std::string q_client_read(int argc, char** argv, q_client_task* out);
int q_client_run(const q_client_task& task); // the exit status

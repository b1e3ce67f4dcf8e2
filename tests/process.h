// Runs a program as a user's shell would: input through a pipe, standard output and standard error together
// in the order they were written. Used by the transcript runner and by tests of whole processes.
//
// `./test quick` leaves out all tests of a file that includes this one, so tests that start no program are better
// off in a file without it. A test that starts one without this header fails.
#pragma once

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <poll.h>
#include <set>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "build_paths.h"

inline std::set<std::string>& files_that_start_programs() {
    static std::set<std::string> files;
    return files;
}
[[maybe_unused]] static const bool this_file_does = files_that_start_programs().insert(__BASE_FILE__).second;

struct process_options {
    std::string directory;                // where it starts; empty: here
    std::vector<std::string> environment; // "NAME=value", added to ours; "NAME" alone removes
    int seconds = 50;                     // then it and all that it started are killed
};

struct process_outcome {
    std::string output;
    int status = 0; // the exit status, or 128 + the signal that ended it
    bool timed_out = false;
};

inline process_outcome run_process(const std::vector<std::string>& command, const std::string& input = {},
                                   const process_options& options = {}) {
    // Everything that allocates comes before the fork: another thread may hold the allocator's lock.
    std::vector<char*> arguments;
    for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);

    std::vector<char*> environment;
    auto same_name = [](const std::string& a, const char* b) {
        size_t length = a.find('=') == std::string::npos ? a.size() : a.find('=');
        return a.compare(0, length, b, 0, length) == 0 && b[length] == '=';
    };
    for (char** entry = environ; *entry; ++entry) {
        bool replaced = false;
        for (const std::string& own : options.environment) replaced |= same_name(own, *entry);
        if (!replaced) environment.push_back(*entry);
    }
    for (const std::string& own : options.environment)
        if (own.find('=') != std::string::npos) environment.push_back(const_cast<char*>(own.c_str()));
    environment.push_back(nullptr);

    int to_child[2], from_child[2];
    if (pipe2(to_child, O_CLOEXEC) != 0 || pipe2(from_child, O_CLOEXEC) != 0) return {"no pipe", 127, false};
    static const bool quiet_pipes = std::signal(SIGPIPE, SIG_IGN) != SIG_ERR; // a child may stop reading
    (void)quiet_pipes;

    const pid_t child = fork();
    if (child < 0) return {"cannot start a process", 127, false};
    if (child == 0) {
        setpgid(0, 0);
        std::signal(SIGPIPE, SIG_DFL);
        if (!options.directory.empty() && chdir(options.directory.c_str()) != 0) _exit(127);
        dup2(to_child[0], 0);
        dup2(from_child[1], 1);
        dup2(from_child[1], 2);
        execvpe(arguments[0], arguments.data(), environment.data());
        _exit(127);
    }
    setpgid(child, child);
    close(to_child[0]);
    close(from_child[1]);
    fcntl(to_child[1], F_SETFL, O_NONBLOCK);

    process_outcome outcome;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(options.seconds);
    size_t sent = 0;
    int writing = to_child[1];
    for (;;) {
        if (writing >= 0 && sent == input.size()) {
            close(writing);
            writing = -1;
        }
        pollfd ready[2] = {{from_child[0], POLLIN, 0}, {writing, POLLOUT, 0}};
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (left.count() <= 0) {
            outcome.timed_out = true;
            break;
        }
        if (poll(ready, 2, int(left.count())) < 0 && errno != EINTR) break;
        if (ready[1].revents) {
            const ssize_t n = write(writing, input.data() + sent, input.size() - sent);
            if (n > 0) sent += size_t(n);
            else if (errno != EAGAIN && errno != EINTR) sent = input.size();
        }
        if (ready[0].revents) {
            char buffer[1 << 16];
            const ssize_t n = read(from_child[0], buffer, sizeof buffer);
            if (n > 0) outcome.output.append(buffer, size_t(n));
            else if (n == 0 || errno != EINTR) break;
        }
    }
    if (writing >= 0) close(writing);
    close(from_child[0]);
    if (outcome.timed_out) kill(-child, SIGKILL);
    int status = 0;
    while (waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    outcome.status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    return outcome;
}

// What the program prints that runs this code.
inline std::string run_code(const std::string& code, const process_options& options = {}) {
    return run_process({VORLEN_PROGRAM, "-q"}, code + "\n", options).output;
}

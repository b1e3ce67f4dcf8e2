// Runs a program as a user's shell would: standard output and standard error together in the order they were written.
// Used by the transcript runner and by tests of whole processes. Commands are lists of arguments, so nothing in a path
// can change their meaning.
//
// `./test quick` leaves out all tests of a file that includes this one, so tests that start no program are better
// off in a file without it. A test that starts one without this header fails.
#pragma once

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <poll.h>
#include <set>
#include <string>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>

#include "build_paths.h"
#include "patience.h"

inline std::set<std::string>& files_that_start_programs() {
    static std::set<std::string> files;
    return files;
}
[[maybe_unused]] static const bool this_file_does = files_that_start_programs().insert(__BASE_FILE__).second;

struct process_options {
    std::string directory;                // where it starts; empty: here
    std::vector<std::string> environment; // "NAME=value", added to ours; "NAME" alone removes
    int seconds = int(patience.count());  // then it and all that it started are killed
    bool takes_input = false;             // through a pipe; else it finds nothing to read
};

// One that works beside us, and ends with us.
struct running_process {
    pid_t id = -1;
    int input = -1, output = -1;
    std::string text; // what it wrote and nobody has taken

    explicit running_process(const std::vector<std::string>& command, const process_options& options = {});
    running_process(const running_process&) = delete;
    ~running_process() {
        if (id > 0) kill_all(), wait(std::chrono::steady_clock::now());
        end_input();
        if (output >= 0) close(output);
    }

    void end_input() {
        if (input >= 0) close(std::exchange(input, -1));
    }
    // False when there is no more, or nothing comes while a test may wait.
    bool read_some() {
        pollfd ready{output, POLLIN, 0};
        if (poll(&ready, 1, int(std::chrono::milliseconds(patience).count())) < 1) return false;
        char buffer[1 << 16];
        const ssize_t n = read(output, buffer, sizeof buffer);
        if (n > 0) text.append(buffer, size_t(n));
        return n > 0;
    }
    // The next one, without its end; empty when none comes.
    std::string line() {
        size_t end;
        while ((end = text.find('\n')) == text.npos && read_some()) {
        }
        const std::string first = text.substr(0, end);
        text.erase(0, end == text.npos ? end : end + 1);
        return first;
    }
    void kill_all() const { kill(-id, SIGKILL); } // with what it started
    // Its exit status, or 128 + the signal that ended it. Who does not end by then is killed.
    int wait(std::chrono::steady_clock::time_point until = std::chrono::steady_clock::now() + patience) {
        int status = 0;
        for (pid_t ended; (ended = waitpid(id, &status, WNOHANG)) != id; usleep(100)) {
            if (ended < 0 && errno != EINTR) break;
            if (std::chrono::steady_clock::now() >= until) kill_all();
        }
        id = -1;
        return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }
};

inline running_process::running_process(const std::vector<std::string>& command, const process_options& options) {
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

    int to_child[2] = {-1, -1}, from_child[2];
    if (!options.takes_input) to_child[0] = open("/dev/null", O_RDONLY | O_CLOEXEC);
    else if (pipe2(to_child, O_CLOEXEC) != 0) return;
    if (pipe2(from_child, O_CLOEXEC) != 0) return;
    static const bool quiet_pipes = std::signal(SIGPIPE, SIG_IGN) != SIG_ERR; // a child may stop reading
    (void)quiet_pipes;

    id = fork();
    if (id == 0) {
        setpgid(0, 0);
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        // Who runs the tests in the background, or with nohup, has some of these ignored, and a child would keep that.
        for (const int signal : {SIGPIPE, SIGHUP, SIGINT, SIGQUIT}) std::signal(signal, SIG_DFL);
        if (!options.directory.empty() && chdir(options.directory.c_str()) != 0) _exit(127);
        dup2(to_child[0], 0);
        dup2(from_child[1], 1);
        dup2(from_child[1], 2);
        execvpe(arguments[0], arguments.data(), environment.data());
        _exit(127);
    }
    if (id > 0) setpgid(id, id);
    close(to_child[0]);
    close(from_child[1]);
    input = to_child[1];
    output = from_child[0];
}

struct process_outcome {
    std::string output;
    int status = 0; // the exit status, or 128 + the signal that ended it
    bool timed_out = false;
};

inline process_outcome run_process(const std::vector<std::string>& command, const std::string& input = {},
                                   process_options options = {}) {
    options.takes_input = true;
    running_process child(command, options);
    if (child.id < 0) return {"cannot start a process", 127, false};
    fcntl(child.input, F_SETFL, O_NONBLOCK);

    process_outcome outcome;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(options.seconds);
    for (size_t sent = 0;;) {
        if (sent == input.size()) child.end_input();
        pollfd ready[2] = {{child.output, POLLIN, 0}, {child.input, POLLOUT, 0}};
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        if (left.count() <= 0) break;
        if (poll(ready, 2, int(left.count())) < 0 && errno != EINTR) break;
        if (ready[1].revents) {
            const ssize_t n = write(child.input, input.data() + sent, input.size() - sent);
            if (n > 0) sent += size_t(n);
            else if (errno != EAGAIN && errno != EINTR) sent = input.size();
        }
        if (ready[0].revents && !child.read_some()) break;
    }
    child.end_input();
    outcome.status = child.wait(end);
    outcome.timed_out = std::chrono::steady_clock::now() >= end;
    outcome.output = std::move(child.text);
    return outcome;
}

// What the program prints that runs this code.
inline std::string run_code(const std::string& code, const process_options& options = {}) {
    return run_process({VORLEN_PROGRAM, "-q"}, code + "\n", options).output;
}

// Runs a shell's text, in which `vorlen` is the program, wherever that lies.
inline process_outcome run_shell(const std::string& text, const std::string& input = {},
                                 const process_options& options = {}) {
    return run_process({"/bin/sh", "-c", "vorlen() { \"$0\" \"$@\"; }\n" + text, VORLEN_PROGRAM}, input, options);
}

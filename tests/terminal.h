// A program at a terminal of its own, for tests that type and look.
#pragma once

#include <csignal>
#include <poll.h>
#include <pty.h>
#include <string>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>
#include <vector>

#include "patience.h"

class terminal_session {
public:
    explicit terminal_session(const std::vector<std::string>& command, int lines = 25, int columns = 80) {
        std::vector<char*> arguments;
        for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
        arguments.push_back(nullptr);
        const winsize size{uint16_t(lines), uint16_t(columns), 0, 0};
        child = forkpty(&screen, nullptr, nullptr, &size);
        if (child == 0) {
            std::signal(SIGHUP, SIG_DFL); // whoever started the tests may ignore it
            execv(arguments[0], arguments.data());
            _exit(127);
        }
    }
    ~terminal_session() {
        if (child > 0) kill(child, SIGKILL), waitpid(child, nullptr, 0);
        close(screen);
    }
    terminal_session(const terminal_session&) = delete;

    void type(const std::string& text) { (void)!write(screen, text.data(), text.size()); }

    // All that appears up to and including `text`; what came so far when it does not appear in time.
    std::string until(const std::string& text, std::chrono::seconds limit = patience) {
        const auto end = std::chrono::steady_clock::now() + limit;
        while (std::chrono::steady_clock::now() < end) {
            if (const size_t at = seen.find(text); at != std::string::npos) return take(at + text.size());
            if (!read_some()) break;
        }
        return take(seen.size());
    }
    // What came since the last call; waits a moment when that is nothing.
    std::string news() {
        if (seen.empty()) read_some();
        return take(seen.size());
    }
    bool edits() const { // keys reach the program at once, and are not shown by the terminal
        termios mode;
        return tcgetattr(screen, &mode) == 0 && !(mode.c_lflag & (ICANON | ECHO));
    }
    void resize(int lines, int columns) {
        const winsize size{uint16_t(lines), uint16_t(columns), 0, 0};
        ioctl(screen, TIOCSWINSZ, &size);
    }
    void send(int signal) { kill(child, signal); }

    // The exit status, or -1 when it does not end in time.
    int status() {
        const auto end = std::chrono::steady_clock::now() + patience;
        for (int result; std::chrono::steady_clock::now() < end;) {
            if (waitpid(child, &result, WNOHANG) == child) {
                child = 0;
                return WIFEXITED(result) ? WEXITSTATUS(result) : 128 + WTERMSIG(result);
            }
            read_some();
        }
        return -1;
    }

private:
    int screen = -1;
    pid_t child = 0;
    std::string seen;

    std::string take(size_t n) {
        std::string text = seen.substr(0, n);
        seen.erase(0, n);
        return text;
    }
    bool read_some() {
        pollfd ready{screen, POLLIN, 0};
        char buffer[4096];
        if (poll(&ready, 1, 100) < 1) return true;
        const ssize_t n = read(screen, buffer, sizeof buffer);
        if (n > 0) seen.append(buffer, size_t(n));
        return n > 0;
    }
};

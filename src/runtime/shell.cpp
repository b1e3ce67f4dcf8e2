#include "runtime/shell.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "runtime/file.h"
#include "runtime/held_back.h"
#include "runtime/interrupt.h"

namespace {

// 0 when it cannot be started, with errno.
pid_t start(const std::string& command, int output) {
    tal_let_go();
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
    posix_spawn_file_actions_init(&files);
    posix_spawnattr_init(&attributes);
    sigset_t none; // our own threads hear no signals, but a command of theirs does
    sigemptyset(&none);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK);
    if (output >= 0) posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    char shell[] = "sh", option[] = "-c";
    char* const arguments[] = {shell, option, const_cast<char*>(command.c_str()), nullptr};
    pid_t child = 0;
    const int problem = posix_spawn(&child, "/bin/sh", &files, &attributes, arguments, environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    if (problem) errno = problem;
    return problem ? 0 : child;
}

// Whether there is something to read, or an end. False when we may not wait any longer: the signal may come just before
// the system would wait, so this looks again now and then.
bool comes(const tal_file& file) {
    constexpr int patience_ms = 100;
    pollfd wanted{file.get(), POLLIN, 0};
    do {
        if (tal_interrupted_for_good()) return false;
    } while (poll(&wanted, 1, patience_ms) <= 0 && file);
    return true;
}

bool read_all(const tal_file& from, std::string& output) {
    char bytes[1 << 16];
    for (;;) {
        if (!comes(from)) return false;
        const ssize_t n = read(from.get(), bytes, sizeof bytes);
        if (n > 0) output.append(bytes, size_t(n));
        else if (n == 0 || errno != EINTR) return true;
    }
}

} // namespace

int tal_shell(const std::string& command, std::string* output) {
    int ends[2] = {-1, -1};
    if (output && pipe2(ends, O_CLOEXEC) != 0) return -1;
    const tal_file from(ends[0]);
    tal_file to(ends[1]);
    const pid_t child = start(command, to.get());
    if (!child) return -1;
    to = {};
    const tal_file its_end(
        int(syscall(SYS_pidfd_open, child, 0))); // old systems have none: then we look again and again
    bool waits = !output || read_all(from, *output);
    int status = -1;
    while (waits && waitpid(child, &status, WNOHANG) == 0) waits = comes(its_end);
    if (waits) return status;
    kill(child, SIGTERM);
    errno = EINTR;
    return -1;
}

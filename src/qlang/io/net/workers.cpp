// A worker runs this program again. It is given one end of a pair of sockets, whose number stands in its environment,
// and serves nobody but the other end. It has a process group of its own, so that it is ended with all that it started,
// and it dies when its parent does.
#include "qlang/io/net/workers.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "qlang/io/files/named_files.h"
#include "qlang/io/net/handles.h"
#include "runtime/file.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

// The `=` is part of it, so that an entry is matched by its whole name and not by a longer one
// that begins alike. q_worker_link cuts it off for getenv.
constexpr std::string_view link_variable = "VORLEN_WORKER_FD=";
constexpr int usual_patience_ms = 10'000;

failure read_arguments(tal_t* x, std::vector<std::string>* out) {
    // An empty vector of whatever type means no arguments, not only an empty list.
    if (!x || tal_is_null(x) || (x->type >= 0 && x->len == 0)) return {};
    if (x->type != TAL_LIST) return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < x->len; ++i) {
        std::string_view text;
        if (!q_text_of(tal_items(x)[i], &text)) return q_err(Q_ERR_TYPE);
        // Arguments are handed over as C strings, so a zero inside would silently cut one short.
        if (text.find('\0') != text.npos) return q_err(Q_ERR_DOMAIN);
        out->emplace_back(text);
    }
    return {};
}

failure read_timeout(tal_t* x, int* ms) {
    *ms = usual_patience_ms;
    if (!x || tal_is_null(x)) return {};
    if (!q_type_is_int_atom(x)) return q_err(Q_ERR_TYPE);
    const int64_t given = q_type_as_i64(x);
    // A null, 0, a negative number or one from INT_MAX up is no error and leaves 10000; 2500 gives
    // 2500.
    if (!tal_atom_is_null(x) && given > 0 && given < INT_MAX) *ms = int(given);
    return {};
}

// What a new process has of ours: nothing but these.
class inheritance {
public:
    inheritance() {
        posix_spawn_file_actions_init(&files);
        posix_spawnattr_init(&attributes);
        sigset_t none, ours;
        sigemptyset(&none);
        sigemptyset(&ours);
        // A signal that we ignore would stay ignored in the new program, so these are put back to
        // their default by name. Handlers need no such care, they do not survive the start of a
        // program.
        for (int signal : {SIGPIPE, SIGXFSZ, SIGINT, SIGTERM}) sigaddset(&ours, signal);
        posix_spawnattr_setsigmask(&attributes, &none);
        posix_spawnattr_setsigdefault(&attributes, &ours);
        // Group 0 means a new group with the worker's own id. q_worker_end kills by that number,
        // and q_worker_link refuses to be a worker without it.
        posix_spawnattr_setpgroup(&attributes, 0); // Ctrl-C is for who sits at our terminal, not for a worker
        // What was set above has no effect without its flag here.
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETPGROUP);
    }
    ~inheritance() {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&attributes);
    }
    inheritance(const inheritance&) = delete;

    // The copy stays open in the new program, though ours closes on exec. That also holds when
    // both numbers are the same, as for the link.
    void give(int ours, int theirs) { posix_spawn_file_actions_adddup2(&files, ours, theirs); }

    void begin_in(const std::string& directory) { posix_spawn_file_actions_addchdir_np(&files, directory.c_str()); }

    int start(const std::string& program, std::vector<std::string>& arguments, int link) { // its id, or -1
        std::string linked = std::string(link_variable) + std::to_string(link);
        // These hold bare pointers into `linked`, `arguments` and our environment, all of which
        // must stay unchanged until posix_spawn returns. A link entry that we have ourselves is
        // left out below, so that the worker finds just one.
        std::vector<char*> argv, environment{linked.data()};
        for (std::string& argument : arguments) argv.push_back(argument.data());
        for (char** entry = environ; *entry; ++entry)
            if (!std::string_view(*entry).starts_with(link_variable)) environment.push_back(*entry);
        argv.push_back(nullptr);
        environment.push_back(nullptr);
        pid_t id;
        // posix_spawn returns the error instead of setting errno, so anything but 0 becomes -1.
        return posix_spawn(&id, program.c_str(), &files, &attributes, argv.data(), environment.data()) == 0 ? id : -1;
    }

private:
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;
};

tal_file open_output(const std::string& path, int ours) {
    if (!path.empty() && !q_io_mkdir_parents(path)) return {};
    // A path is appended to, never emptied. Without one the worker gets a copy of our own output,
    // or /dev/null when ours is closed. The copy is numbered from 3 up, off the standard numbers
    // that are replaced in the worker.
    const int opened = !path.empty()              ? open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666)
                       : fcntl(ours, F_GETFD) < 0 ? open("/dev/null", O_WRONLY | O_CLOEXEC)
                                                  : fcntl(ours, F_DUPFD_CLOEXEC, 3);
    return tal_file(tal_sock_renumber(opened));
}

int start(std::vector<std::string> arguments, const q_worker_place& place, int link) {
    constexpr const char* ourselves = "/proc/self/exe"; // also when the file was replaced since
    char path[PATH_MAX];
    // readlink puts no zero at the end, so the length counts. The path only serves as the first
    // argument; what is started is the link itself.
    const ssize_t length = readlink(ourselves, path, sizeof path);
    if (length <= 0) return -1;
    arguments.insert(arguments.begin(), std::string(path, size_t(length)));
    const tal_file input(tal_sock_renumber(open("/dev/null", O_RDONLY | O_CLOEXEC)));
    const tal_file output = open_output(place.output, STDOUT_FILENO), errors = open_output(place.errors, STDERR_FILENO);
    if (!input || !output || !errors) return -1;
    inheritance files;
    files.give(input.get(), STDIN_FILENO);
    files.give(output.get(), STDOUT_FILENO);
    files.give(errors.get(), STDERR_FILENO);
    files.give(link, link);
    // The outputs were opened before this, so a relative path of theirs is taken from our
    // directory, not from the worker's.
    files.begin_in(place.directory);
    return files.start(ourselves, arguments, link);
}

} // namespace

ref q_worker_spawn(tal_t* arguments, tal_t* timeout, const q_worker_place& place) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::vector<std::string> texts;
    int patience, ends[2];
    // Both arguments are read before anything is opened or started, so their errors leave nothing
    // to undo.
    if (failure problem = read_timeout(timeout, &patience)) return problem;
    if (failure problem = read_arguments(arguments, &texts)) return problem;
    if (tal_sock_pair(ends) != 0) return q_err(Q_ERR_PROC);
    tal_file link(tal_sock_renumber(ends[1]));
    const int worker = link ? start(std::move(texts), place, link.get()) : -1;
    link = {}; // only the worker has it: when it dies we see that
    if (worker < 0) {
        tal_sock_close(ends[0]);
        return q_err(Q_ERR_PROC);
    }
    q_connection_ref c;
    failure problem = q_hopen_log_in(ends[0], {.kind = q_target::connection, .host = "worker"}, patience, &c);
    if (problem) {
        // It runs but did not log in: with no patience it is killed at once, unless it has already
        // ended, and then collected.
        q_worker_end({&worker, 1}, 0);
        return q_err(tal_interrupted() ? Q_ERR_STOP : Q_ERR_PROC);
    }
    c->worker = worker;
    return tal_i32(c->handle);
}

int q_worker_link() {
    const std::string name(link_variable.substr(0, link_variable.size() - 1));
    const char* value = getenv(name.c_str());
    if (!value) return -1;
    const std::string_view text = value;
    int link = -1, type;
    // The whole text must be a number, so `7x` is refused. It is read before unsetenv, as `text`
    // points into the environment.
    const auto [end, status] = std::from_chars(text.data(), text.data() + text.size(), link);
    const bool is_number = status == std::errc() && end == text.data() + text.size();
    // Taken away also when it is no good, so that programs started from here do not see it.
    unsetenv(name.c_str());
    socklen_t size = sizeof type;
    // The number is used only if it was one. A variable left over in some other process is refused
    // by the other two tests: a worker leads its own group, and the number must be that of a
    // socket.
    if (!is_number || getpgrp() != getpid() || getsockopt(link, SOL_SOCKET, SO_TYPE, &type, &size) != 0) return -1;
    // Programs that the worker starts must not hold the link, or the other end would not see the
    // worker's death while they live.
    fcntl(link, F_SETFD, FD_CLOEXEC);
    // Should our parent die while we work, so do we, with what we have started; unless it died before we could say so.
    struct sigaction action {};
    // Group 0 is our own group, so this ends us as well.
    action.sa_handler = [](int) { kill(0, SIGKILL); };
    sigaction(SIGHUP, &action, nullptr);
    // The order matters: the handler stands before the signal can come, and the parent is compared
    // only after it was asked for. A parent that died earlier sends nothing, but then getppid
    // gives another id.
    prctl(PR_SET_PDEATHSIG, SIGHUP);
    ucred parent{};
    size = sizeof parent;
    getsockopt(link, SOL_SOCKET, SO_PEERCRED, &parent, &size);
    if (parent.pid != getppid()) _exit(1);
    return link;
}

void q_worker_end(std::span<const int> workers, int patience_ms) {
    // One moment for all: three workers with 1000 ms take about 1000 together, not 3000. Those
    // looked at after it are polled with 0, so one that has ended is still noticed.
    const int64_t end = tal_time_now_ms() + patience_ms;
    for (const int worker : workers) {
        // Such a descriptor becomes readable when the process ends. If there is none, poll passes
        // over the -1 and waits its time, and the worker is killed.
        const tal_file process(int(syscall(SYS_pidfd_open, worker, 0)));
        pollfd left{process.get(), POLLIN, 0};
        if (poll(&left, 1, int(std::max<int64_t>(0, end - tal_time_now_ms()))) < 1)
            kill(-worker, SIGKILL); // with what it had started
    }
    // Collected only now: until waitpid an ended worker keeps its id, so the kill above cannot hit
    // a stranger.
    for (const int worker : workers)
        while (waitpid(worker, nullptr, 0) < 0 && errno == EINTR) {
        }
}

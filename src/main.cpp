// The program's entry: reads the command line, starts the system, runs what was asked for, and
// leaves the rest to the prompt. Exit status 2 says that the command line was wrong.
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <malloc.h>
#include <mutex>
#include <new>
#include <sys/resource.h>
#include <unistd.h>
#include <utility>

#include "mem/limits.h"
#include "mem/pages.h"
#include "qlang/io/duckdb/databases.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/net/connections.h"
#include "qlang/io/net/listen.h"
#include "qlang/io/net/workers.h"
#include "qlang/io/web/tls.h"
#include "qlang/repl/conn_client.h"
#include "qlang/repl/prompt.h"
#include "qlang/run/run_text.h"
#include "qlang/session/commands.h"
#include "qlang/session/dot_z.h"
#include "qlang/session/load.h"
#include "qlang/session/startup.h"
#include "qlang/show/console.h"
#include "qlang/values/settings.h"
#include "runtime/file.h"
#include "runtime/loop.h"
#include "runtime/pool.h"

#ifndef TAL_BLOCKS_FROM_MALLOC // else the sanitizer has its own
// For texts and tables outside of the heap: what there is no memory for fails, and ends no process.
constexpr size_t worth_telling = 1 << 20;
static int64_t size_worth_telling(void* p) {
    const size_t size = malloc_usable_size(p);
    return size < worth_telling ? 0 : int64_t(size);
}
static bool may_be_worth_telling(size_t asked) { return asked > worth_telling - 8192; }

void* operator new(size_t bytes) {
    constexpr size_t worth_asking = 32 << 20;
    static thread_local size_t not_told = 0;
    static std::atomic<size_t> not_asked = 0; // by all threads
    not_told += bytes;
    const bool tells = may_be_worth_telling(bytes);
    static std::mutex one_by_one; // else two who ask for much at the same time would be given the same pages
    std::unique_lock turn(one_by_one, std::defer_lock);
    if (tells) turn.lock();
    bool has_room = true;
    if (not_told >= worth_telling && (not_asked += std::exchange(not_told, 0)) >= worth_asking)
        has_room = tal_vm_has_room(not_asked.exchange(0));
    void* p = has_room ? std::malloc(bytes ? bytes : 1) : nullptr;
    if (!p) throw std::bad_alloc();
    if (tells) tal_library_memory += size_worth_telling(p);
    return p;
}
void operator delete(void* p) noexcept { operator delete(p, worth_telling); }
void operator delete(void* p, size_t bytes) noexcept {
    if (may_be_worth_telling(bytes)) tal_library_memory -= size_worth_telling(p);
    std::free(p);
}
#endif

namespace {

constexpr const char* web_address = "https://vorlen.org";

int complain(const std::string& text) {
    q_console_write_err("q: " + text, true);
    return 2;
}

// Whoever starts a server may have closed its input and output: the next files to be opened would be taken for them.
void open_standard_streams() {
    int stream;
    do stream = open("/dev/null", O_RDWR);
    while (stream >= 0 && stream <= STDERR_FILENO);
    if (stream >= 0) close(stream);
}

// Deep recursion in q is recursion of ours. The kernel leaves this much room below the main thread's
// stack whatever the limit was at the start.
void make_room_for_recursion() {
    constexpr rlim_t wanted = 120 << 20;
    rlimit stack;
    if (getrlimit(RLIMIT_STACK, &stack) != 0 || stack.rlim_cur == RLIM_INFINITY || stack.rlim_cur >= wanted) return;
    stack.rlim_cur = std::min(wanted, stack.rlim_max);
    setrlimit(RLIMIT_STACK, &stack);
}

// The C library reserves 64 MB of addresses for each thread that asks it for memory.
void spare_addresses() {
    if (tal_address_limit() != UINT64_MAX) mallopt(M_ARENA_MAX, 1);
}

// Where the start would run out of addresses halfway, it is not begun.
bool can_start() {
    constexpr size_t taken = 48 << 20;
    void* const room = tal_vm_alloc(taken);
    tal_vm_free(room, taken);
    return room;
}

// A connection takes a descriptor, and a row that is added to a stored table one for each column; the usual limit is
// meant for programs that have few.
void allow_many_files() {
    rlimit files;
    if (getrlimit(RLIMIT_NOFILE, &files) != 0) return;
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
}

void handle_signals(bool terminal) {
    struct sigaction action {};
    // A write that cannot be done is an error, not our end. A handler and not SIG_IGN, which our child processes would
    // inherit.
    action.sa_handler = [](int) {};
    sigaction(SIGPIPE, &action, nullptr);
    sigaction(SIGXFSZ, &action, nullptr);
    signal(SIGCHLD, SIG_DFL); // whoever started us may ignore it, and then no command could be waited for
    if (!terminal) return;    // there Ctrl-C ends what runs
    action.sa_handler = [](int) { tal_interrupt(), tal_cancel(); };
    sigaction(SIGINT, &action, nullptr);
}

struct arguments {
    const char* script = nullptr;
    const char* listen = nullptr;
    const char* password_file = nullptr;
    bool classic = false, restricted = false, help = false, version = false;
    std::vector<std::string> before, after;
    std::vector<std::pair<const char*, std::string>> replay; // an option, and its value as a command
};

// 0, or the exit status of a command line that is wrong.
int read_arguments(int argc, char** argv, arguments* out) {
    out->script = q_dotz_file_arg(argc, argv);
    for (int i = out->script ? 2 : 1; i < argc; ++i) {
        const std::string_view name = argv[i];
        const q_option* option = q_dotz_opt(name);
        if (!option) {
            out->help |= name == "-h" || name == "--help";
            if (!out->script && name.ends_with(".q") && access(argv[i], F_OK) == 0) {
                complain(std::string(name) + " is not run: a script stands first");
                return 1;
            }
            continue;
        }
        const int n = option->parameters;
        if (i + n >= argc)
            return complain(argv[i] + (" needs " + std::to_string(n)) + " parameter" + (n == 1 ? "" : "s"));
        if (option->idle) q_console_write_err("q: " + std::string(name) + " has no effect", true);
        char** value = argv + i + 1;
        if (option->allowed && (strlen(*value) != 1 || !strchr(option->allowed, **value))) {
            std::string expected;
            for (const char* c = option->allowed; *c; ++c)
                expected += (expected.empty() ? "" : "|") + std::string(1, *c);
            return complain("invalid " + std::string(name) + " value '" + *value + "' (expected " + expected + ")");
        }
        if (name == "-p" || name == "--port") out->listen = *value;
        else if (name == "-duckdb") q_duckdb_main_path_set(*value);
        else if (name == "-classic") out->classic = true;
        else if (name == "-u") out->restricted = true;
        else if (name == "--version") out->version = true;
        else if (name == "-E") q_tls_server_mode_set(**value - '0');
        else if (name == "-eval") out->after.push_back(*value);
        else if (name == "-eval-before") out->before.push_back(*value);
        if (name == "-U" || (name == "-u" && strcmp(*value, "1") != 0)) out->password_file = *value;
        if (option->replay) {
            std::string command = {'\\', option->replay};
            for (int k = 0; k < n; ++k) command += " " + std::string(value[k]);
            out->replay.emplace_back(argv[i], std::move(command));
        }
        i += n;
    }
    return 0;
}

bool environment_number(const char* name, int64_t* out) {
    const char* text = getenv(name);
    if (!text || !*text) return false;
    char* end;
    errno = 0;
    *out = strtoll(text, &end, 10);
    return !*end && !errno;
}

void set_up_console(bool classic) {
    constexpr int64_t follow_window = INT64_MIN;
    int64_t lines, columns;
    if (!classic) {
        q_console_pipe_enable();
        q_console_clip_set(25, follow_window);
    }
    if (environment_number("LINES", &lines) && environment_number("COLUMNS", &columns))
        q_console_clip_set(lines, columns);
}

int replay_options(const arguments& given) {
    q_sys_launching(true);
    for (const auto& [option, command] : given.replay) {
        const std::optional<ref> answer = q_sys_run(command);
        if (answer && answer->failed())
            return complain("invalid " + std::string(option) + " value '" + command.substr(3) + "'");
    }
    q_sys_launching(false);
    return 0;
}

int start_listening(const char* where) {
    q_listen_spec spec;
    q_err_kind error;
    if (!q_sys_listen_spec_parse(where, &spec, &error) || (spec.lowest == 0 && !spec.any_port))
        return complain("invalid port '" + std::string(where) +
                        "' (expected [rp,][host:](port|0W|lo/hi|servicename), port 1..65535)");
    if (q_sys_listen(spec)) return 0;
    const bool newer = spec.host.find(':') != spec.host.npos;
    return complain("failed to listen on '" + std::string(where) + "': " + (newer ? "IPv4 only" : strerror(errno)));
}

// Who asked for nothing but encrypted connections gets no others.
int prepare_encryption() {
    const std::string problem = q_tls_server_mode() ? q_tls_server_problem() : "";
    if (problem.empty()) return 0;
    const int status = complain("no encrypted connections: " + problem);
    return q_tls_server_mode() == 2 ? status : 0;
}

// A server's log begins with who writes it.
void introduce_server() {
    q_console_write_err("vorlen " + q_dotz_release() + ": port " + std::to_string(q_sys_listen_port()) + ", process " +
                            std::to_string(getpid()),
                        true);
}

void show_banner(bool classic) {
    std::string text = "vorlen " + q_dotz_release() + " " + web_address + "\n";
    if (!classic) {
        const bool color = q_console_color(isatty(STDOUT_FILENO));
        const std::string grey = color ? "\033[90m" : "", orange = color ? "\033[38;5;215m" : "",
                          plain = color ? "\033[0m" : "";
        text += grey + "type " + plain + orange + "\\?" + plain + grey + " for help, " + plain + orange + "\\l vl" +
                plain + grey + " loads the standard library" + plain + "\n";
    }
    q_console_write(text, false);
}

// Everything that runs before the prompt when nobody sits at a terminal. The first failure ends it.
int run_scripts(const arguments& given, const char* init) {
    int status = 0;
    if (init && access(init, R_OK) != 0) {
        q_console_write_err("q: cannot open script '" + std::string(init) + "'", true);
        return 1;
    }
    if (init) status = q_ctx_status(q_ctx_run_file(init));
    for (const std::string& text : given.before)
        if (!status) status = q_ctx_status(q_ctx_run_src(text));
    if (!status && given.script) status = q_load_status(given.script);
    for (const std::string& text : given.after)
        if (!status) status = q_ctx_status(q_ctx_run_src(text));
    return status;
}

} // namespace

int main(int argc, char** argv) {
    open_standard_streams();
    const int link = q_worker_link();
    make_room_for_recursion();
    spare_addresses();
    allow_many_files();
    const bool is_client = q_dotz_has_flag(argc, argv, "-conn");
    q_client_task task;
    if (const std::string wrong = is_client ? q_client_read(argc, argv, &task) : ""; !wrong.empty())
        return complain(wrong);
    arguments given;
    if (const int status = read_arguments(argc, argv, &given)) return status;
    if (given.version) return q_console_write("vorlen " + q_dotz_release(), true) ? 0 : 1;
    if (given.password_file && !q_ipc_passwords_load(given.password_file))
        return complain("cannot read password file '" + std::string(given.password_file) + "': " + strerror(errno));

    const bool terminal = isatty(STDIN_FILENO);
    handle_signals(terminal);
    q_sys_end_on(SIGTERM);
    if (!terminal) q_sys_end_on(SIGINT);
    if (!terminal && link < 0) q_sys_end_on(SIGHUP); // a worker learns by it that its parent is gone
    if (!can_start() || !q_runtime_create(argc, argv)) {
        q_console_write_err("runtime init failed", true);
        return 1;
    }
    q_sys_own_process(true);
    tal_runtime_set_poll(tal_poll_t::create());
    if (tal_poll_t* loop = tal_runtime_get_poll()) loop->restricted = given.restricted;
    if (is_client) q_sys_exit(q_client_run(task), true);

    set_up_console(given.classic);
    int status = replay_options(given);
    if (!status) status = prepare_encryption();
    if (!status && given.listen) status = start_listening(given.listen);
    if (status) {
        tal_runtime_set_poll(nullptr);
        q_runtime_destroy();
        return status;
    }
    if (given.help && !given.script) {
        q_console_clip_set(2000, 2000);
        q_sys_exit(q_ctx_status(q_ctx_run_src(".help.usage[]")), true);
    }
    if (!q_setting.quiet) {
        if (terminal) show_banner(given.classic);
        else if (q_sys_listen_port()) introduce_server();
    }

    if (!status && q_duckdb_has_main_path())
        status = q_ctx_status(q_ctx_run_src("\\l vl\n.duckdb.load[.duckdb.main[];::];"));
    const char* init = getenv("QINIT");
    if (init && !*init) init = nullptr;
    std::vector<std::string> first_lines;
    if (terminal) {
        for (const std::string& text : given.before)
            if (!status) status = q_ctx_status(q_ctx_run_src(text));
        if (init) first_lines.push_back("\\l " + tal_path_absolute(init));
        if (given.script) first_lines.push_back("\\l " + std::string(given.script));
        first_lines.insert(first_lines.end(), given.after.begin(), given.after.end());
    } else {
        status = run_scripts(given, init);
    }
    if (!status && link >= 0) {
        if (q_ipc_serve_link(*tal_runtime_get_poll(), link)) tal_runtime_get_poll()->run();
    } else if (!status && !q_repl_run(terminal, std::move(first_lines))) {
        q_console_write_err("no terminal - running in server-only mode", true);
        if (q_sys_listen_port()) tal_runtime_get_poll()->run();
    }
    q_sys_exit(status, true);
}

// A fact has no variable: where a name in `.z` is not bound, `q_dotz_resolve` answers for its letter. Among the clocks
// a capital letter is the local time of the small one.
#include "qlang/session/dot_z.h"

#include <algorithm>
#include <arpa/inet.h>
#include <ctime>
#include <iterator>
#include <netdb.h>
#include <string>
#include <unistd.h>

#include "qlang/io/net/connections.h"
#include "qlang/io/net/open_handles.h"
#include "qlang/io/web/tls.h"
#include "qlang/run/debugger.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/views.h"
#include "qlang/session/commands.h"
#include "qlang/show/console.h"
#include "qlang/values/settings.h"
#include "runtime/calendar.h"
#include "runtime/os.h"
#include "runtime/socket.h"
#include "vec/sym.h"

namespace {

// name, parameters, the command it stands for, what the parameter may be
constexpr q_option options[] = {
    {"-b", 0, 0, nullptr, true}, {"-c", 2, 'c', nullptr},      {"-C", 2, 'C', nullptr},
    {"-e", 1, 'e', "012"},       {"-E", 1, 0, "012"},          {"-g", 1, 'g', "01"},
    {"-l", 0, 0, nullptr, true}, {"-L", 0, 0, nullptr, true},  {"-m", 1, 0, nullptr, true},
    {"-o", 1, 'o', nullptr},     {"-p", 1, 0, nullptr},        {"-P", 1, 'P', nullptr},
    {"-q", 0, 0, nullptr},       {"-r", 1, 0, nullptr, true},  {"-s", 1, 's', nullptr},
    {"-S", 1, 'S', nullptr},     {"-t", 1, 't', nullptr},      {"-T", 1, 'T', nullptr},
    {"-u", 1, 0, nullptr},       {"-U", 1, 0, nullptr},        {"-w", 1, 0, nullptr, true},
    {"-W", 1, 'W', nullptr},     {"-z", 1, 'z', "01"},         {"--port", 1, 0, nullptr},
    {"-classic", 0, 0, nullptr}, {"-eval", 1, 0, nullptr},     {"-eval-before", 1, 0, nullptr},
    {"-duckdb", 1, 0, nullptr},  {"-conn", 1, 0, nullptr},     {"-save", 1, 0, nullptr},
    {"-ls", 0, 0, nullptr},      {"--version", 0, 0, nullptr},
};

// `\x` unbinds only the names in this list, through `q_dotz_callbacks`.
constexpr std::string_view callbacks[] = {".z.pg", ".z.ps", ".z.po", ".z.pc",   ".z.pw", ".z.bm", ".z.pq",
                                          ".z.ph", ".z.pp", ".z.pm", ".z.ac",   ".z.wo", ".z.wc", ".z.ws",
                                          ".z.pi", ".z.pd", ".z.ts", ".z.exit", ".z.vs", ".z.zd"};

// The version and the release day stand only here; `.z.k`, `.z.v` and `q_dotz_release` are all
// made from them.
constexpr const char* version = "0.89";
constexpr civil_date release{2026, 10, 26};

// Set by `q_dotz_init`. It holds the caller's pointer and no copy, so argv must stay alive and
// unchanged for as long as `.z.f`, `.z.x` and `.z.X` can be asked for.
struct {
    int argc = 0;
    char** argv = nullptr;
} command_line;

// Never null, so callers may look at the first character to see whether there is a value.
const char* environment(const char* name) {
    const char* value = getenv(name);
    return value ? value : "";
}

// Gives the arguments from `first` on as a list of texts. With `without_options`, known options
// are left out together with their parameters.
ref arguments_from(int first, bool without_options) {
    ref list = tal_list_new(0);
    for (int i = first; i < command_line.argc && !list.failed(); ++i) {
        const q_option* option = without_options ? q_dotz_opt(command_line.argv[i]) : nullptr;
        // Skips the parameters only; the loop itself steps over the option. For `q a.q -p 5000 x`
        // and `first` 2, `i` goes from 2 to 3 and then to 4, which leaves "x". An option at the
        // end that lacks its parameter just ends the loop.
        if (option) i += option->parameters;
        else list = tal_list_push(std::move(list), tal_charv(command_line.argv[i]));
    }
    return list;
}

ref versions() {
    char date[16];
    // Eight digits and the closing zero fit in the 16 bytes.
    snprintf(date, sizeof date, "%04d%02d%02d", int(release.year), release.month, release.day);
    ref names = tal_vec_new(TAL_SYM, 5), texts = tal_list_new(5);
    auto add = [&](const char* name, std::string_view text) {
        const int64_t id = tal_sym_intern(name);
        if (!names.failed()) names = tal_vec_append(std::move(names), &id);
        if (!texts.failed()) texts = tal_list_push(std::move(texts), tal_charv(text));
    };
    add("version", std::string(version) + "." + date);
    // A variable that is not set is entered with an empty text, so the keys are the same on every
    // machine.
    for (const char* name : {"QCFG", "QHOME", "QINIT", "QPATH"}) add(name, environment(name));
    return tal_dict_new(std::move(names), std::move(texts));
}

// Answers 0 when the host has no name or the name can't be resolved. The address arrives in
// network order; after `ntohl` its first byte is the highest, so an address that begins with 128
// or more gives a negative number.
ref host_address() {
    const std::string name = tal_host_name();
    uint32_t address;
    if (name.empty() || tal_sock_resolve4(name.c_str(), &address) != 0) return tal_i32(0);
    return tal_i32(int32_t(ntohl(address)));
}

ref tick(tal_t*) {
    static const int64_t name = tal_sym_intern(".z.ts");
    // The timer is checked first, so a tick that still arrives after `\t 0` does nothing.
    tal_t* bound = q_sys_timer_ms() ? q_env_peek(name) : nullptr;
    if (!bound) return tal_null();
    // Holds a share of the function during the call, because the function may bind `.z.ts` anew
    // and so release the old one. It is given the local time.
    const ref function = share(bound), now = tal_timestamp(q_now_ns(true));
    return q_apply1(function, now);
}

} // namespace

// Names must match exactly, capitals included: `-c` and `-C` are two options. Null means that the
// text is no known option.
const q_option* q_dotz_opt(std::string_view name) {
    const q_option* found =
        std::find_if(std::begin(options), std::end(options), [&](const q_option& o) { return name == o.name; });
    return found == std::end(options) ? nullptr : found;
}

// Only the first argument can be the file, and only if it does not begin with a dash: `q -p 5000
// a.q` has none.
const char* q_dotz_file_arg(int argc, char** argv) { return argc > 1 && argv[1][0] != '-' ? argv[1] : nullptr; }

// Steps over the parameters of known options, so that a parameter is not taken for a flag: in
// `-eval -q` the second word belongs to `-eval`. The file, if there is one, is stepped over as
// well.
bool q_dotz_has_flag(int argc, char** argv, std::string_view flag) {
    for (int i = q_dotz_file_arg(argc, argv) ? 2 : 1; i < argc; ++i) {
        if (flag == argv[i]) return true;
        if (const q_option* option = q_dotz_opt(argv[i])) i += option->parameters;
    }
    return false;
}

// Nothing when `.z` has no such fact.
static std::optional<ref> q_dotz_resolve(int64_t symbol) {
    const std::string_view name = tal_sym_text(symbol);
    if (!name.starts_with(".z.")) return std::nullopt;
    // The two longer names must be tested before the next check, which lets through only names
    // with a single character behind `.z.`.
    if (name == ".z.ex") return q_dbg_zex();
    if (name == ".z.ey") return q_dbg_zey();
    if (name.size() != 4) return std::nullopt;

    const char letter = name[3];
    // Matters only to the cases that read the clock. Other capitals, such as H, K, W and X, are
    // facts of their own and not local forms of the small letters.
    const bool local = letter >= 'A' && letter <= 'Z';
    // A lambda, so the clock is read only by the cases that need it.
    auto now = [&] { return q_now_ns(local); };
    auto time_of_day = [&] { return now() % ns_per_day; };
    switch (letter) {
    // While a message from a connection is being handled, this is the address of the other side;
    // otherwise it is that of this host.
    case 'a': return q_ipc_current() ? tal_i32(int32_t(q_ipc_current()->peer)) : host_address();
    case 'b': return q_view_dependencies();
    case 'c': return tal_i32(int32_t(tal_cpu_count()));
    case 'd':
    case 'D': return tal_date(now() / ns_per_day);
    case 'e': return q_tls_conn_info(q_ipc_current() ? q_ipc_current()->handle : -1);
    case 'f': {
        const char* file = q_dotz_file_arg(command_line.argc, command_line.argv);
        return tal_sym(tal_sym_intern(file ? file : ""));
    }
    case 'h': return tal_sym(tal_sym_intern(tal_host_name()));
    case 'H': return q_conn_handles();
    case 'i': return tal_i32(getpid());
    case 'k': return tal_date(days_from_civil(release.year, release.month, release.day));
    case 'K': return tal_f64(5.0);
    case 'n':
    case 'N': return tal_timespan(time_of_day());
    case 'o': return tal_sym(tal_sym_intern("l64"));
    case 'p':
    case 'P': return tal_timestamp(now());
    case 'q': return tal_bool(q_setting.quiet);
    case 's': return q_dbg_self();
    case 't':
    // From nanoseconds to milliseconds: one second after midnight is 1000.
    case 'T': return tal_time(time_of_day() / 1'000'000);
    case 'u':
        // A connection that this process opened itself has no user to name and gives the empty
        // symbol. Without a connection, USER is taken, and LOGNAME if USER is empty or not set.
        if (const q_connection* c = q_ipc_current()) return tal_sym(tal_sym_intern(c->outbound ? "" : c->user));
        return tal_sym(tal_sym_intern(*environment("USER") ? environment("USER") : environment("LOGNAME")));
    case 'v': return versions();
    case 'w': return tal_i32(q_ipc_current() ? q_ipc_current()->handle : 0);
    case 'W': return q_conn_queued();
    // Starts behind the program's name, and behind the file when there is one; `.z.X` below gives
    // every argument from the program's name on.
    case 'x': return arguments_from(q_dotz_file_arg(command_line.argc, command_line.argv) ? 2 : 1, true);
    case 'X': return arguments_from(0, false);
    case 'z':
    // Counted in days with a fraction, so noon ends in .5.
    case 'Z': return tal_datetime(double(now()) / double(ns_per_day));
    }
    return std::nullopt;
}

// Has to run before a fact in `.z` is asked for, since the hook that answers is set here. `quiet`
// outlasts `q_sys_cfg_init`, which carries it over.
void q_dotz_init(int argc, char** argv) {
    command_line = {argc, argv};
    q_setting.quiet = q_dotz_has_flag(argc, argv, "-q");
    q_env_on.fact = q_dotz_resolve;
}

std::string q_dotz_release() {
    char date[16];
    snprintf(date, sizeof date, " %04d-%02d-%02d", int(release.year), release.month, release.day);
    return std::string(version) + date;
}

// The thunk holds no handler: `tick` looks up `.z.ts` each time, so a new binding counts from the
// next tick on.
ref q_dotz_timer_thunk() { return tal_fn_unary(".z.ts", 0, tick); }

// True when no handler is bound or the handler succeeded. A failed one is reported on the console
// with its trace and gives false; what follows from that is up to the caller.
bool q_dotz_exit_fire(int status) {
    static const int64_t name = tal_sym_intern(".z.exit");
    tal_t* bound = q_env_peek(name);
    if (!bound) return true;
    // The share keeps the handler alive even if it unbinds `.z.exit` while it runs.
    const ref function = share(bound), argument = tal_i64(status);
    const q_for_now told(q_dbg_untold, false); // a trapped function may have called `exit`
    const ref answer = q_apply1(function, argument);
    if (!answer.failed()) return true;
    q_console_report(".z.exit: " + q_dbg_trace(answer));
    return false;
}

std::span<const std::string_view> q_dotz_callbacks() { return callbacks; }

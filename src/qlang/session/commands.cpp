// Commands of one letter stand in two tables: settings that are one number, and functions. Longer words are tested one
// by one, and what is left goes to the shell.
#include "qlang/session/commands.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <unistd.h>

#include "qlang/io/net/listen.h"
#include "qlang/io/web/tls.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/timing.h"
#include "qlang/run/views.h"
#include "qlang/session/dot_z.h"
#include "qlang/session/load.h"
#include "qlang/session/standard_library.h"
#include "qlang/session/startup.h"
#include "qlang/show/console.h"
#include "qlang/show/value_text.h"
#include "qlang/values/from_text.h"
#include "qlang/values/settings.h"
#include "qlang/values/text_lists.h"
#include "runtime/ascii.h"
#include "runtime/file.h"
#include "runtime/os.h"
#include "runtime/pool.h"
#include "runtime/random.h"
#include "runtime/shell.h"
#include "vec/sym.h"

namespace {

// `threads` alone reads this. While it is true, `\s n` tears the pool down and builds a new one;
// otherwise `\s n` only chooses how many of the threads already made are used.
bool launching = false;

// Keeps the seed as well as using it, because `\S` without an argument answers from
// `q_setting.seed`. A negative seed wraps around in the cast: -1 becomes the greatest uint64_t.
void seed_generator(int64_t seed) {
    q_setting.seed = seed;
    tal_rand_seed(uint64_t(seed));
}

// True only when the whole text is one decimal number. `from_chars` stops at the first character
// that does not fit, so for "12x" the end test fails, yet `*out` already holds 12: callers must
// not use it after false. Empty text, a leading blank, a plus sign and a number beyond 64 bits
// fail too.
bool integer(std::string_view text, int64_t* out) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *out);
    return error == std::errc() && end == text.data() + text.size();
}

// Text that starts with a blank gives an empty word, so callers trim the front first. Without a
// blank, `find_first_of` gives npos and the whole text is the word.
std::string_view first_word(std::string_view text) { return text.substr(0, text.find_first_of(" \t")); }

ref int_atom(int64_t x) { return tal_i32(int32_t(x)); }

// INT64_MIN stands for null here and must be mapped by hand: its low 32 bits are all zero, so a
// plain cast would turn null into 0.
ref int_pair(int64_t a, int64_t b) {
    const int32_t pair[] = {a == INT64_MIN ? INT32_MIN : int32_t(a), b == INT64_MIN ? INT32_MIN : int32_t(b)};
    return tal_vec_from_raw(TAL_I32, pair, 2);
}

// ---- settings that are one number ------------------------------------------------------------------------

enum class outside { ignored, domain, parse };
// `get` answers the command without an argument. `set` is handed only numbers from `least` to
// `greatest`, both included, so it need not check them; `otherwise` says whether a number beyond
// them is passed over in silence or is an error.
struct number_setting {
    char letter;
    int64_t (*get)();
    void (*set)(int64_t);
    int64_t least, greatest;
    outside otherwise = outside::ignored;
};

// Searched before `letter_commands`, so a letter must not stand in both. By these rows `\e 3`
// changes nothing and reports nothing, while `\T -1` is a domain error. `\P 40` is within its
// range, but its setter cuts it to 17. A least value of -INT32_MAX keeps out INT32_MIN, which is
// the null of a 32-bit integer.
constexpr number_setting number_settings[] = {
    {'e', [] { return q_setting.error_trap; }, [](int64_t x) { q_setting.error_trap = x; }, 0, 2},
    {'g', [] { return q_setting.collect; }, [](int64_t x) { q_setting.collect = x; }, 0, 1},
    {'o', [] { return q_setting.utc_offset; }, [](int64_t x) { q_setting.utc_offset = x; }, -INT32_MAX, INT32_MAX,
     outside::parse},
    {'P', [] { return int64_t(q_fmt_prec()); }, [](int64_t x) { q_fmt_set_prec(int(std::min<int64_t>(x, 17))); }, 0,
     INT64_MAX},
    {'S', [] { return q_setting.seed; }, seed_generator, -INT32_MAX, INT32_MAX, outside::parse},
    {'T', [] { return q_setting.timeout; }, [](int64_t x) { q_setting.timeout = x; }, 0, INT32_MAX, outside::domain},
    {'W', [] { return q_setting.week_offset; }, [](int64_t x) { q_setting.week_offset = x; }, INT32_MIN, INT32_MAX},
    {'z', [] { return int64_t(q_tok_date_order()); }, [](int64_t x) { q_tok_date_order_set(int(x)); }, 0, 1},
};

std::optional<ref> run_number_setting(const number_setting& setting, std::string_view argument) {
    if (argument.empty()) return int_atom(setting.get());
    int64_t x;
    // Has to come before `integer`, which would stop at the N and refuse it. Only `\o` has a
    // meaning for null: back to the offset of the system.
    if (argument == "0N") {
        if (setting.letter == 'S') return q_err(Q_ERR_NYI);
        if (setting.letter != 'o') return q_err(Q_ERR_PARSE);
        q_setting.utc_offset = q_system_offset;
        return std::nullopt;
    }
    if (!integer(argument, &x)) return q_err(Q_ERR_PARSE);
    // A number out of range with `outside::ignored` falls through both branches and ends like a
    // success, with the old value kept.
    if (x >= setting.least && x <= setting.greatest) setting.set(x);
    else if (setting.otherwise != outside::ignored)
        return q_err(setting.otherwise == outside::domain ? Q_ERR_DOMAIN : Q_ERR_PARSE);
    return std::nullopt;
}

// ---- the other commands of one letter --------------------------------------------------------------------

struct command {
    // Both views point into the text given to `q_sys_run`, so a command must not be kept beyond
    // that call. `argument` is the start of `line`, which is why `line.substr(argument.size())`
    // gives what follows it.
    std::string_view argument; // the first word behind the command
    std::string_view line;     // all that stands there
    int64_t repeats;           // of `\t:n`, -1 without
};

// A path may hold blanks; a comment behind it does not belong to it. ~ is the home folder, as in a shell: `\cd ~` would
// make a folder of that name.
std::string path_of(const command& c) {
    // Only a slash with a blank before it, and a blank or the end behind it, opens a comment. In
    // "my dir /tmp / note" the slash at 7 is followed by a t and stays in the path; the blank at
    // 11 begins the comment, which leaves "my dir /tmp". `min` keeps the first such place while
    // the loop runs on.
    size_t end = c.line.size();
    for (size_t at = 0; (at = c.line.find(" /", at)) != c.line.npos; ++at)
        if (at + 2 == c.line.size() || c.line[at + 2] == ' ') end = std::min(end, at);
    std::string path(trim(c.line.substr(0, end)));
    const char* home = getenv("HOME");
    // Just the one character is replaced: with HOME as /home/u, "~/a" becomes "/home/u/a". A form
    // such as "~name/a" is left as it stands, and so is ~ when HOME is not set.
    if (home && (path == "~" || path.starts_with("~/"))) path.replace(0, 1, home);
    return path;
}

// Names of a namespace by kind; views are in a list of their own.
std::optional<ref> names(std::string_view argument, std::optional<ref> (*find)(int64_t ns)) {
    // Namespace 0 is the root, which is written "."; without an argument the current namespace is
    // taken.
    const int64_t ns = argument.empty() ? q_env_ctx() : argument == "." ? 0 : tal_sym_intern(argument);
    if (std::optional<ref> found = find(ns)) return found;
    // An empty current namespace is no mistake and gives an empty symbol list, but a namespace
    // that was asked for by name and not found is an error.
    return argument.empty() ? tal_vec_new(TAL_SYM, 0) : q_err_name(argument);
}

// Reads up to two numbers and acts on how many it got. `\c 40 100` sets both, `\c 40` changes
// nothing and answers nothing, and `\c` answers the present pair, as does `\c x`, whose first word
// is no number.
std::optional<ref> console_size(const command& c) {
    int64_t size[2], lines, columns;
    std::string_view rest = c.line;
    int given = 0;
    for (; given < 2; ++given) {
        const std::string_view word = first_word(rest);
        // Null counts as a given number and is passed on to the console as INT64_MIN; `int_pair`
        // turns that value back into a 32-bit null when the setting is read.
        if (word == "0N") size[given] = INT64_MIN;
        else if (!integer(word, &size[given])) break;
        rest = trim_start(rest.substr(word.size()));
    }
    if (given == 2) {
        q_console_clip_set(size[0], size[1]);
        return std::nullopt;
    }
    if (given == 1) return std::nullopt;
    q_console_clip_setting(&lines, &columns);
    return int_pair(lines, columns);
}

// The first word decides between reading and setting: when it is no number, the present pair is
// the answer. Without a second number nothing changes. Both are brought into 10 to 2000, so `\C 5
// 9000` stores 10 and 2000.
std::optional<ref> http_size(const command& c) {
    int64_t lines, columns;
    const std::string_view rest = trim_start(c.line.substr(c.argument.size()));
    if (!integer(c.argument, &lines)) return int_pair(q_setting.http_lines, q_setting.http_columns);
    if (integer(first_word(rest), &columns)) {
        q_setting.http_lines = std::clamp<int64_t>(lines, 10, 2000);
        q_setting.http_columns = std::clamp<int64_t>(columns, 10, 2000);
    }
    return std::nullopt;
}

// The root is kept as 0 and has no symbol of its own, so "." is put in for it when answering and
// turned back into 0 when setting.
std::optional<ref> change_namespace(const command& c) {
    if (c.argument.empty()) {
        const int64_t now = q_env_ctx();
        ref name = tal_sym(now ? now : tal_sym_intern("."));
        if (!name.failed()) name->attrs |= Q_SYM_LITERAL;
        return name;
    }
    if (c.argument == ".") q_env_ctx_set(0);
    else if (c.argument.size() >= 2 && c.argument.size() <= 63 && c.argument[0] == '.' &&
             q_env_ctx_ok(c.argument.substr(1)))
        q_env_ctx_set(tal_sym_intern(c.argument));
    else return q_err_name(c.argument);
    q_env_get(q_env_ctx()); // a library's names can be used without its namespace from here on
    return std::nullopt;
}

// Counts here leave out one thread: `\s` answers the pool's threads less one, and `0W` asks for
// one less than the number of processors. `0N` does not set anything but answers how many were
// made.
std::optional<ref> threads(const command& c) {
    const int64_t made = tal_pool_made();
    if (c.argument.empty()) return int_atom(tal_pool_threads() - 1);
    if (c.argument == "0N") return int_atom(made);
    int64_t n;
    if (c.argument == "0W") n = tal_cpu_count() - 1;
    else if (!integer(c.argument, &n)) return q_err(Q_ERR_PARSE);
    if (n < 0) return q_err(Q_ERR_NYI);
    // The pool can only be rebuilt at launch. The limit is tested before the cast, since
    // 4294967297 would otherwise become 1.
    if (launching) {
        tal_pool_destroy();
        if (n > UINT32_MAX || tal_pool_init(uint32_t(n)) != TAL_OK) return q_err(Q_ERR_THREADS);
        return std::nullopt;
    }
    // After launch the made threads are the ceiling, and 0 is refused once there are any. With 4
    // made, `\s 2` is accepted, while `\s 5` and `\s 0` are errors.
    if (n > made || (n == 0 && made)) return q_err(Q_ERR_THREADS);
    tal_pool_use(uint32_t(n));
    return std::nullopt;
}

// Callers tell the six figures apart by position only, so their order must stay and the two zeros
// must keep their places.
std::optional<ref> memory(const command& c) {
    if (!c.argument.empty()) return q_err(Q_ERR_NYI);
    tal_mem_stats_t stats;
    tal_mem_stats(&stats);
    const int64_t figures[] = {stats.bytes_in_use, stats.sys_bytes, stats.peak_bytes, 0, stats.direct_bytes, 0};
    return tal_vec_from_raw(TAL_I64, figures, 6);
}

// Only names in `q_dotz_callbacks` may be unbound this way, which keeps `\x` from removing an
// ordinary global. A callback missing from that list can't be restored.
std::optional<ref> restore_callback(const command& c) {
    if (c.argument.empty()) return q_err(Q_ERR_NYI);
    const std::span callbacks = q_dotz_callbacks();
    if (std::ranges::find(callbacks, c.argument) == callbacks.end()) return q_err_name(c.argument);
    if (failure problem = q_env_unbind(tal_sym_intern(c.argument))) return problem;
    return std::nullopt;
}

// Serves `\t` and `\ts`: either sets the timer or runs the text and measures it. `with_bytes`
// makes the answer a pair of milliseconds and bytes instead of milliseconds alone.
std::optional<ref> time_or_timer(const command& c, bool with_bytes) {
    int64_t ms;
    const std::string_view rest = trim_start(c.line.substr(c.argument.size()));
    // A lone number sets the timer, also with a comment behind it. `\t 500+1` is timed because its
    // first word is no number, `\t 500 + 1` because something other than a slash follows. `\t:1
    // 500` and `\ts 500` time the expression 500, as a repeat count or `with_bytes` rules the
    // timer out.
    if (!with_bytes && c.repeats < 0 && integer(c.argument, &ms) && (rest.empty() || rest[0] == '/')) {
        if (failure problem = q_sys_set_timer(ms)) return problem;
        return std::nullopt;
    }
    q_timing timing;
    // -1 means that no count was written and becomes one run; a written 0 is passed on as 0.
    if (failure problem = q_sys_time_expr(c.line, c.repeats < 0 ? 1 : c.repeats, &timing)) return problem;
    const int64_t both[] = {timing.ms, timing.bytes};
    return with_bytes ? tal_vec_from_raw(TAL_I64, both, 2) : tal_i64(timing.ms);
}

std::optional<ref> timer(const command& c) {
    if (!c.argument.empty()) return time_or_timer(c, false);
    return int_atom(q_sys_timer_ms());
}

std::optional<ref> listen(const command& c) {
    if (c.argument.empty()) return int_atom(q_sys_listen_port());
    q_listen_spec spec;
    q_err_kind error;
    if (!q_sys_listen_spec_parse(c.argument, &spec, &error)) return q_err(error);
    // Port 0 means stop listening. `any_port` is tested first, so that a request for any free port
    // is not taken for a stop.
    if (!spec.any_port && spec.lowest == 0) {
        q_sys_listen_stop();
        return std::nullopt;
    }
    // Asking again for the port that is already open is a success with nothing done. This holds
    // only for a single port without a host; every other request goes on to `q_sys_listen`.
    if (spec.host.empty() && !spec.any_port && spec.lowest == spec.highest && spec.lowest == q_sys_listen_port())
        return std::nullopt;
    if (!q_sys_listen(spec))
        return tal_error("io", "%s: %s", tal_os_reason(errno).c_str(), std::string(c.argument).c_str());
    return std::nullopt;
}

// Makes the folders above the file, then appends to it. `dup2` puts the file in the place of the
// descriptor, and the copy does not inherit O_CLOEXEC, so programs started later write there too.
// If the file can't be opened, the descriptor keeps its old target.
int q_sys_redirect(int descriptor, const std::string& path) {
    if (const auto folder = std::filesystem::path(path).parent_path(); !folder.empty()) tal_mkdir_p(folder.c_str());
    const tal_file file(open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0666));
    return file && dup2(file.get(), descriptor) >= 0 ? 0 : -1;
}

std::optional<ref> redirect(const command& c, int descriptor) {
    if (c.argument.empty()) return q_err(Q_ERR_NYI);
    if (q_sys_redirect(descriptor, path_of(c))) return q_err(Q_ERR_OS);
    return std::nullopt;
}

std::optional<ref> needs_argument(const command& c) { // and does nothing with it
    if (c.argument.empty()) return q_err(Q_ERR_NYI);
    return std::nullopt;
}

std::optional<ref> encryption(const command& c) {
    if (c.argument.empty()) return int_atom(q_tls_server_mode());
    return std::nullopt;
}

std::optional<ref> load(const command& c) {
    if (c.argument.empty()) return q_err(Q_ERR_NYI);
    // Takes `path_of` and not `argument`, which ends at the first blank and would cut a path that
    // holds one.
    return q_sys_load(path_of(c));
}

// Lambdas without captures turn into plain function pointers, which lets the table be constexpr.
// An empty optional from `run` means that there is nothing to answer; errors come back as a ref.
struct letter_command {
    char letter;
    std::optional<ref> (*run)(const command& c);
};

// `\v`, `\f` and `\a` share one lookup and differ in the kind they hand to `q_env_ns_names`: 0, 1
// and 2. The row with the backslash is reached by typing two of them, since `q_sys_run` takes only
// the first away.
constexpr letter_command letter_commands[] = {
    {'a', [](const command& c) { return names(c.argument, [](int64_t ns) { return q_env_ns_names(ns, 2); }); }},
    {'b', [](const command& c) { return names(c.argument, [](int64_t ns) { return q_view_names(ns, false); }); }},
    {'B', [](const command& c) { return names(c.argument, [](int64_t ns) { return q_view_names(ns, true); }); }},
    {'c', console_size},
    {'C', http_size},
    {'d', change_namespace},
    {'E', encryption},
    {'f', [](const command& c) { return names(c.argument, [](int64_t ns) { return q_env_ns_names(ns, 1); }); }},
    {'l', load},
    {'p', listen},
    {'s', threads},
    {'t', timer},
    {'v', [](const command& c) { return names(c.argument, [](int64_t ns) { return q_env_ns_names(ns, 0); }); }},
    {'w', memory},
    {'x', restore_callback},
    {'1', [](const command& c) { return redirect(c, 1); }},
    {'2', [](const command& c) { return redirect(c, 2); }},
    {'_', needs_argument},
    {'r', needs_argument},
    {'u', needs_argument},
    {'\\', [](const command&) { return q_sys_exit(0), std::optional<ref>(); }},
};

// ---- longer words ----------------------------------------------------------------------------------------

std::optional<ref> change_directory(const std::string& path) {
    std::error_code error;
    if (path.empty()) {
        // With an error code given, `current_path` does not throw, so the code has to be looked at
        // before `now` is used.
        const std::string now = std::filesystem::current_path(error);
        return error ? q_err(Q_ERR_OS) : tal_charv(now);
    }
    tal_mkdir_p(path.c_str()); // when it cannot be made, the next call says so
    std::filesystem::current_path(path, error);
    // Called before the error is looked at, so it runs after a failed change too.
    q_vl_path_changed();
    if (error) return q_err(Q_ERR_OS);
    return std::nullopt;
}

// The style is the opposite of the console pipe: 1 switches the pipe off, 0 switches it on, and
// the answer is negated to match.
std::optional<ref> display_style(std::string_view argument) {
    if (argument.empty()) return tal_bool(!q_console_pipe_on());
    if (argument == "1" || argument == "1b") q_console_pipe_disable();
    else if (argument == "0" || argument == "0b") q_console_pipe_enable();
    else return q_err(Q_ERR_TYPE);
    return std::nullopt;
}

std::optional<ref> help(std::string_view topic) {
    const bool full = topic.starts_with('?');
    topic = trim(topic.substr(full), " \t\r\n");
    const ref text = tal_charv(topic);
    static const int64_t show = tal_sym_intern(".help.show"), show_full = tal_sym_intern(".help.full");
    // Looked up at each call, so a new definition of the function takes effect at once; only the
    // symbols are kept.
    const std::optional<ref> function = q_env_resolve(full ? show_full : show);
    if (!function) return q_err_name(full ? ".help.full" : ".help.show");
    // The answer of the function is dropped and only a failure is passed on, so showing the text
    // is left to the function.
    if (failure problem = q_apply1(*function, text)) return problem;
    return std::nullopt;
}

// An exit status other than 0 is an error, and whatever the program wrote to `output` is then lost
// to the caller.
std::optional<ref> shell(std::string_view text) {
    std::string output;
    if (tal_shell(std::string(text), &output) != 0) return q_err(Q_ERR_OS);
    return q_str_split_lines(output);
}

} // namespace

void q_sys_cfg_init() {
    // The whole struct is replaced, so a member not named here falls back to its initial value.
    // `quiet` is carried over because it comes from the command line through `q_dotz_init`, not
    // from a default.
    q_setting = {.http_lines = 36,
                 .http_columns = 2000,
                 .error_trap = 0,
                 .collect = 0,
                 .utc_offset = q_system_offset,
                 .seed = -314159,
                 .timeout = 0,
                 .week_offset = 2,
                 .quiet = q_setting.quiet};
    tal_rand_seed(uint64_t(q_setting.seed), false);
    q_console_clip_set(25, 80);
    q_fmt_set_prec(7);
    q_tok_date_order_set(0);
}

void q_sys_launching(bool now) { launching = now; }

// Splits the text into word, repeat count and rest, then tries help, the longer words, the number
// settings, the letter commands and last the shell. For `\t:10 f x` the word is "t", `repeats` 10,
// `line` "f x" and `argument` "f".
std::optional<ref> q_sys_run(std::string_view text) {
    text = trim_start(text);
    if (text.empty() || text[0] != '\\') return q_err(Q_ERR_TYPE);
    text.remove_prefix(1);
    if (text.starts_with('?')) return help(text.substr(1));

    const size_t end = std::min(text.find_first_of(" \t:"), text.size());
    const std::string_view word = text.substr(0, end);
    std::string_view rest = text.substr(end);
    command c{{}, {}, -1};
    if (rest.starts_with(':')) {
        const std::string_view count = first_word(rest.substr(1));
        // Only a count of 0 or more is taken off. Otherwise the colon stays in `line`, and
        // `repeats` has to be put back to -1 because `integer` may have written to it.
        if (integer(count, &c.repeats) && c.repeats >= 0) rest.remove_prefix(1 + count.size());
        else c.repeats = -1;
    }
    c.line = trim_start(rest);
    c.argument = first_word(c.line);
    // A slash standing alone opens a comment, except in `\cd /`, which goes to the root folder.
    // `\cd / note` has more behind the slash, so it counts as `\cd` without an argument and
    // answers the current folder.
    const bool to_root = word == "cd" && trim(c.line) == "/";
    if (c.argument == "/" && !to_root) c.argument = c.line = {}; // a comment

    // A backslash alone, or with a blank behind it, does nothing; without this line the text would
    // go to the shell.
    if (word.empty()) return std::nullopt;
    if (word == "ts" && c.argument.empty()) return q_err(Q_ERR_NYI);
    if (word == "ts") return time_or_timer(c, true);
    if (word == "cd") return change_directory(path_of(c));
    if (word == "classic") return display_style(c.argument);
    if (word.size() == 1) {
        for (const number_setting& setting : number_settings)
            if (setting.letter == word[0]) return run_number_setting(setting, c.argument);
        for (const letter_command& known : letter_commands)
            if (known.letter == word[0]) return known.run(c);
    }
    // The shell gets all the text behind the backslash, with its colons and slashes, not the parts
    // split off above. A single letter that is in neither table ends here too.
    return shell(text);
}

ref q_system_fn(tal_t* x) {
    // Tested before anything else, since a command can reach the shell and the files.
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::string_view text;
    if (!q_text_of(x, &text)) return q_err(Q_ERR_TYPE);
    // The backslash is put in front, so `system "t 500"` does the same as `\t 500`. A command
    // without an answer gives null.
    std::optional<ref> answer = q_sys_run("\\" + std::string(text));
    return answer ? std::move(*answer) : tal_null();
}

ref q_getenv(tal_t* name) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (!name || name->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    // The symbol's text is used as a C string. A variable that is not set and one that is set to
    // nothing both answer "".
    const char* value = getenv(tal_sym_text(name->i64).data());
    return tal_charv(value ? value : "");
}

ref q_setenv(tal_t* name, tal_t* value) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::string_view text;
    if (!name || name->type != -TAL_SYM || !q_text_of(value, &text)) return q_err(Q_ERR_TYPE);
    // The text is copied because a string_view need not end in a zero byte, which `setenv` relies
    // on. The 1 lets it replace a value that is already there.
    if (setenv(tal_sym_text(name->i64).data(), std::string(text).c_str(), 1) != 0) return q_err(Q_ERR_OS);
    q_vl_path_changed(); // QHOME may be what was set
    return tal_null();
}

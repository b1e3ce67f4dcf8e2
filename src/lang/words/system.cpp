// Words for files, the process, the clock and the evaluator itself.
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "lang/environment.h"
#include "lang/evaluate.h"
#include "lang/reader.h"
#include "lang/run_state.h"
#include "lang/values.h"
#include "ops/items/kernels.h"
#include "ops/rows/collect.h"
#include "runtime/file.h"
#include "runtime/loop.h"
#include "runtime/shell.h"
#include "vec/named_values.h"
#include "vec/sym.h"

namespace {

constexpr size_t longest_path = 1024, longest_name = 256, longest_value = 4096;

// The system would read up to a zero byte and open something else.
bool has_zero(std::string_view text) { return text.find('\0') != std::string_view::npos; }
ref zero_inside(const char* word) { return tal_error("domain", "%s: a zero byte in the text", word); }

ref system_error(const std::string& path) { return tal_error("io", "%s: %s", path.c_str(), strerror(errno)); }

// The one argument of read, write and load.
ref check_path(const char* word, const tal_t* path) {
    if (path->type != -TAL_STR) return tal_error("type", "%s: path must be str, got %s", word, type_name(path));
    return has_zero(string_of(path)) ? zero_inside(word) : ref();
}

} // namespace

// ---- files -------------------------------------------------------------------------------------------------

ref tal_read_file_fn(tal_t* path) {
    if (ref refused = check_path("read", path)) return refused;
    const std::string name(string_of(path));
    std::string content;
    if (tal_file_read(name.c_str(), content)) return system_error(name);
    return tal_str(content);
}

ref tal_write_file_fn(tal_t* path, tal_t* content) {
    if (ref refused = check_path("write", path)) return refused;
    if (content->type != -TAL_STR) return tal_error("type", "write: content must be str, got %s", type_name(content));
    const std::string name(string_of(path));
    if (tal_file_replace(name.c_str(), string_of(content))) return system_error(name);
    return tal_i64(0);
}

ref tal_load_file_fn(tal_t* path) {
    if (ref refused = check_path("load", path)) return refused;
    const std::string name(string_of(path));
    std::string text;
    if (tal_file_read(name.c_str(), text)) return system_error(name);
    size_t kept = 0; // lines may end with a carriage return too
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\r' || i + 1 == text.size() || text[i + 1] != '\n') text[kept++] = text[i];
    }
    text.resize(kept);
    return text.empty() ? tal_i64(0) : tal_eval_text(tal_text_after_mark(text), name);
}

static ref check_fs_path(const char* word, const tal_t* path) {
    if (path->type != -TAL_STR) return tal_error("type", "%s expects a string path", word);
    const std::string_view text = string_of(path);
    if (text.empty() || text.size() >= longest_path)
        return tal_error("domain", "%s path is empty or too long, got %lld bytes", word, (long long)text.size());
    return has_zero(text) ? zero_inside(word) : ref();
}

ref tal_fs_size_fn(tal_t* path) {
    if (ref refused = check_fs_path(".fs.size", path)) return refused;
    const std::string name(string_of(path));
    struct stat found;
    if (stat(name.c_str(), &found)) return system_error(name);
    if (S_ISDIR(found.st_mode)) return tal_error("io", "%s: is a directory", name.c_str());
    return tal_i64(found.st_size);
}

ref tal_fs_list_fn(tal_t* path) {
    if (ref refused = check_fs_path(".fs.list", path)) return refused;
    const std::string name(string_of(path));
    std::vector<std::string> names;
    if (tal_dir_list(name.c_str(), names)) return system_error(name);
    return symbol_vector(names);
}

// ---- the process -------------------------------------------------------------------------------------------

static ref check_variable(const char* word, const tal_t* name) {
    const std::string_view text = string_of(name);
    if (text.empty() || text.size() >= longest_name)
        return tal_error("domain", "%s name is empty or too long, got %lld bytes", word, (long long)text.size());
    return has_zero(text) ? zero_inside(word) : ref();
}

ref tal_getenv_fn(tal_t* name) {
    if (name->type != -TAL_STR) return tal_error("type", "getenv expects a string");
    if (ref refused = check_variable(".os.getenv", name)) return refused;
    const char* value = getenv(std::string(string_of(name)).c_str());
    return tal_str(value ? value : "");
}

ref tal_setenv_fn(tal_t* name, tal_t* value) {
    if (name->type != -TAL_STR || value->type != -TAL_STR) return tal_error("type", "setenv expects two strings");
    if (ref refused = check_variable(".os.setenv", name)) return refused;
    const std::string text(string_of(value));
    if (text.size() >= longest_value)
        return tal_error("range", ".os.setenv value too long, got %lld bytes", (long long)text.size());
    if (has_zero(text)) return zero_inside(".os.setenv");
    if (setenv(std::string(string_of(name)).c_str(), text.c_str(), 1))
        return tal_error("domain", "%s", strerror(errno));
    return share(value);
}

// The exit status; of a command that a signal ended, that signal below zero.
ref tal_system_fn(tal_t* command) {
    if (command->type != -TAL_STR) return tal_error("type", "system expects a string");
    const std::string text(string_of(command));
    if (text.empty()) return tal_error("domain", ".sys.exec: empty or invalid command string");
    if (has_zero(text)) return zero_inside(".sys.exec");
    const int status = tal_shell(text);
    if (status == -1) return tal_error("io", "%s", strerror(errno));
    return tal_i64(WIFSIGNALED(status) ? -WTERMSIG(status) : WEXITSTATUS(status));
}

ref tal_exit_fn(tal_t* x) {
    std::fflush(nullptr);
    _exit(is_numeric_atom(x) ? int(whole_number(x)) : 0);
}

ref tal_gc_fn(tal_t**, int64_t) { return tal_i64(0); }
ref tal_sys_args_fn(tal_t**, int64_t n) {
    if (n) return tal_error("domain", ".sys.args takes no arguments");
    return named_values(std::span<named_value>());
}
ref tal_internals_fn(tal_t**, int64_t) {
    return named_values({{"version", tal_str("0.89")}, {"build-date", tal_str("2026-10-26")}});
}
ref tal_sysinfo_fn(tal_t**, int64_t) { return named_values({{"cores", tal_i64(1)}}); }
ref tal_memstat_fn(tal_t**, int64_t) {
    tal_mem_stats_t now;
    tal_mem_stats(&now);
    return named_values({{"alloc-count", tal_i64(now.allocs)},
                         {"bytes-allocated", tal_i64(now.bytes_in_use)},
                         {"peak-bytes", tal_i64(now.peak_bytes)},
                         {"slab-hits", tal_i64(now.slab_hits)},
                         {"sys-current", tal_i64(now.sys_bytes)}});
}

// ---- time --------------------------------------------------------------------------------------------------

ref tal_time_now_fn(tal_t**, int64_t n) {
    return n ? tal_error("domain", ".time.now takes no arguments") : tal_i64(tal_time_now_ms());
}

ref tal_time_timer_set_fn(tal_t** args, int64_t n) {
    if (n != 3) return tal_error("domain", ".time.timer.set expects 3 arguments");
    tal_t *ms = args[0], *repeats = args[1], *f = args[2];
    if (ms->type != -TAL_I64) return tal_error("type", "ms must be i64");
    if (repeats->type != -TAL_I64) return tal_error("type", "num must be i64");
    if (f->type != TAL_LAMBDA) return tal_error("type", "fn must be a lambda");
    if (ms->i64 < 0) return tal_error("domain", "ms must be non-negative");
    if (repeats->i64 < 0) return tal_error("domain", "num must be non-negative");
    if (lambda_of(f).code->params != 1) return tal_error("domain", "fn must accept exactly 1 argument");
    tal_poll_t* loop = tal_runtime_get_poll();
    if (!loop) return tal_error("domain", "no poll loop active");
    return tal_i64(loop->timers.add(ms->i64, repeats->i64, share(f)));
}

ref tal_time_timer_del_fn(tal_t* id) {
    if (id->type != -TAL_I64) return tal_error("type", "id must be i64");
    if (tal_poll_t* loop = tal_runtime_get_poll()) loop->timers.remove(id->i64);
    return tal_null();
}

// ---- the evaluator and its values --------------------------------------------------------------------------

ref tal_eval_builtin_fn(tal_t* form) { return tal_eval(form); }
ref tal_parse_builtin_fn(tal_t* text) {
    return text->type == -TAL_STR ? tal_parse(string_of(text)) : tal_error("type", "parse expects a string");
}
ref tal_return_fn(tal_t** args, int64_t n) { // outside of a function; within one it leaves it
    if (n > 1) return tal_error("domain", "return expects 0 or 1 argument");
    return n ? share(args[0]) : tal_null();
}
ref tal_env_fn(tal_t*) { return tal_env_list(1024); }
ref tal_rc_fn(tal_t* x) { return tal_i64(tal_is_error(x) ? 0 : x->rc); }

ref tal_meta_fn(tal_t* x) {
    ref type = tal_sym(tal_sym_intern(type_name(x)));
    if (uint8_t(x->type) >= TAL_LAMBDA) return named_values({{"type", std::move(type)}});
    const int64_t len = x->type == TAL_DICT ? tal_dict_len(x) : x->type == TAL_TABLE ? tal_table_ncols(x) : x->len;
    return named_values({{"type", std::move(type)}, {"len", tal_i64(len)}});
}

// The start goes from the ground up: the engine, variables, the words of the table, and then what is written in q on top
// of them. The end takes all that down the other way round. Whoever wants the process to end calls `q_sys_exit`, also in
// the middle of an evaluation: `.z.exit` runs once, connections send what was promised, and only when nothing is being
// evaluated are all values freed and counted.
#include "qlang/session/startup.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <unistd.h>

#include "interpreter/engine.h"
#include "qlang/io/duckdb/databases.h"
#include "qlang/io/files/data_file_write.h"
#include "qlang/io/files/growth.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/native/plugins.h"
#include "qlang/io/net/connections.h"
#include "qlang/io/net/providers.h"
#include "qlang/run/comments.h"
#include "qlang/run/debugger.h"
#include "qlang/run/function_values.h"
#include "qlang/run/run_text.h"
#include "qlang/run/views.h"
#include "qlang/session/builtins.h"
#include "qlang/session/commands.h"
#include "qlang/session/dot_z.h"
#include "qlang/session/standard_library.h"
#include "qlang/show/console.h"
#include "qlang/show/log.h"
#include "qlang/values/damage.h"
#include "runtime/embedded.h"
#include "runtime/loop.h"
#include "runtime/pool.h"

extern "C" [[gnu::weak]] void __asan_init(); // there in a sanitizer build

namespace {

bool own_process = false, exiting = false;
int first_status = 0;
volatile sig_atomic_t ending_signal = 0;

// q's own vocabulary, as far as it is written in q. The words come first: the rest may use them.
constexpr const char* bootstrap_scripts[] = {"src/qlang/boot/q.q", "src/qlang/boot/dotq.q",
                                             "src/qlang/boot/h.q", "src/qlang/boot/formats.q",
                                             "src/qlang/boot/j.q", "src/qlang/boot/help.q"};

bool bootstrap_run(const char* path) {
    const std::string_view text = q_stored_script(path);
    if (text.empty() || q_ctx_status(q_ctx_run_src(text)) == 0) return true;
    q_console_write_err("q bootstrap: " + std::string(path) + " ABORTED at an erroring statement - no runtime", true);
    return false;
}

void call_timer(int64_t id, tal_t* function, tal_t* now) {
    tal_interrupt_clear();                     // Ctrl-C was meant for what ran before
    const q_for_now told(q_dbg_untold, false); // it may be due while a trapped call waits for an answer
    const ref answer = q_apply1(function, now);
    if (answer.failed()) q_log("timer " + std::to_string(id) + ": " + q_dbg_trace(answer));
}

} // namespace

std::string_view q_stored_script(std::string_view path) {
    for (size_t i = 0; i < embedded_file_count; ++i)
        if (path == embedded_files[i].name) return {embedded_files[i].text, embedded_files[i].size};
    return {};
}

bool q_runtime_create(int argc, char** argv) {
    if (tal_runtime_create() != TAL_OK) return false;
    if (!q_env_init()) {
        tal_runtime_destroy();
        return false;
    }
    q_dl_start();
    q_sys_cfg_init();
    q_builtins_register();
    q_dotz_init(argc, argv);
    q_console_help_register();
    q_vl_help_register();
    tal_timers_set_call(call_timer);
    for (const char* script : bootstrap_scripts)
        if (!bootstrap_run(script)) {
            q_runtime_destroy();
            return false;
        }
    if (q_registry_bind_qsrc() != TAL_OK) q_console_write_err("q bootstrap: qsrc registry bind failed", true);
    q_registry_seal();
    q_learn_words();
    q_view_start();
    q_wirefile_start();
    q_vl_start();
    q_provider_start();
    q_comment_collect(true);
    return true;
}

void q_runtime_destroy() {
    q_comment_reset();
    q_vl_reset();
    q_provider_end();
    q_view_reset();
    q_dbg_reset();
    q_registry_destroy();
    q_duckdb_reset();
    q_growth_finish();
    q_symbols_forget();
    q_env_destroy();
    q_dl_reset();
    q_console_pipe_disable();
    const failure unheard = q_damage(); // else it would end the next one's start
    tal_runtime_destroy();
}

void q_sys_own_process(bool own) { own_process = own; }

// What runs stops, and main() goes on to its end. Asked twice, the system does it.
void q_sys_end_on(int signal) {
    struct sigaction before {
    }, action{};
    sigaction(signal, nullptr, &before);
    if (before.sa_handler == SIG_IGN) return;
    action.sa_flags = SA_RESETHAND;
    action.sa_handler = [](int which) {
        ending_signal = which;
        tal_interrupt(TAL_INTERRUPT_END);
        tal_cancel();
        if (tal_poll_t* loop = tal_runtime_get_poll()) loop->end();
    };
    sigaction(signal, &action, nullptr);
}
bool q_sys_ends() { return ending_signal != 0; }

void q_sys_exit(int status, bool idle) {
    if (!own_process) return;
    if (ending_signal) {
        status = 128 + ending_signal;
        tal_interrupt_flag = 0; // what it stopped has stopped, and `.z.exit` may run
    }
    if (!exiting) {
        exiting = true;
        first_status = status;
        q_ctx_console_close();
        if (!q_dotz_exit_fire(status) && !first_status) first_status = 1;
        q_ipc_end(ending_signal != 0);
        q_log_tell_counted(true);
    }
    if (!first_status && q_console_lost_output()) first_status = 1;
    if (idle) {
        tal_runtime_set_poll(nullptr);
        q_runtime_destroy();
        if (const int leaked = tal_heap_check()) exit(leaked);
    } else {
        q_duckdb_reset(); // it needs what it takes apart itself while the process exits
        q_growth_finish();
    }
    if (ending_signal) { // whoever waits for us is told what we ended by
        fflush(nullptr);
        signal(ending_signal, SIG_DFL);
        raise(ending_signal);
        _exit(first_status); // the first process of a machine or container survives that
    }
    if (!idle && __asan_init) _exit(first_status); // what the evaluation that we are in still holds is no leak
    exit(first_status);
}

ref q_exit(tal_t* x) {
    int64_t status;
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (!x || !q_type_is_int_atom(x) || tal_atom_is_null(x) || !q_type_strict_i64(x, &status)) return q_err(Q_ERR_TYPE);
    q_sys_exit(int(status));
    return tal_null();
}

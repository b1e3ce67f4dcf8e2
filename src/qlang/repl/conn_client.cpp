/*
 * Carries out the `-conn` mode in two steps: q_client_read turns the arguments into a task or an
 * error text, and q_client_run performs the task. The exchange with the other process is done by q
 * functions under `.vl.i`; the code here binds texts to variables there and runs short expressions
 * over them. So `vl` has to be loaded first, then the handle opened into `.vl.i.conn_h`, which
 * each later step uses.
 */
#include "qlang/repl/conn_client.h"

#include <cstdlib>
#include <iostream>
#include <unistd.h>

#include "qlang/run/run_text.h"
#include "qlang/show/console.h"
#include "runtime/file.h"
#include "vec/vec.h"

namespace {

// The text gets to q as the value of a variable, so its quotes and backslashes need no escaping,
// as they would inside the source that run is given.
bool give(const char* name, std::string_view text) {
    const ref value = tal_charv(text);
    return !value.failed() && q_env_bind(tal_sym_intern(name), value);
}

bool run(std::string_view text) { return q_ctx_status(q_ctx_run_src(text)) == 0; }

struct sender {
    const std::string& save;

    // `last`: its answer is the one to save. `quiet`: it is not shown.
    bool operator()(std::string_view text, bool last, bool quiet) const {
        const std::string flags = std::string(last ? "1b" : "0b") + ";" + (quiet ? "1b" : "0b");
        // Text and file must be bound before the call reads them. The answer is kept in
        // `.vl.i.conn_p` for the second statement, which hands it to conn_notice.
        return give(".vl.i.conn_src", text) && give(".vl.i.conn_file", save) &&
               run(".vl.i.conn_p:.vl.i.conn_call[.vl.i.conn_h;.vl.i.conn_src;.vl.i.conn_file;" + flags +
                   "]\n.vl.i.conn_notice .vl.i.conn_p");
    }
};

// A statement is sent when the next one is known: only the very last may be the one to save.
bool send_script(const sender& send, const std::string& script, bool is_all) {
    // Sending lags one statement behind: of a, b and c, a goes out when b is seen, b when c is
    // seen, and c after the loop, where is_all decides whether its answer is saved. A failed send
    // returns false from the callback.
    std::string held;
    bool any = false;
    const bool sent = q_ctx_file_statements(script, [&](std::string_view statement) {
        if (any && !send(held, false, true)) return false;
        held = statement;
        return any = true;
    });
    return sent && (any || is_all ? send(held, is_all, true) : true);
}

void read_lines(std::vector<std::string>* texts) {
    for (std::string line; std::getline(std::cin, line);) {
        // Lines piped with `\r\n` endings lose the `\r`. If nothing else is there, npos + 1 wraps
        // to 0 and the line becomes empty, to be skipped below.
        line.resize(line.find_last_not_of('\r') + 1);
        if (line.find_first_not_of(" \t") != line.npos) texts->push_back(line);
    }
}

} // namespace

std::string q_client_read(int argc, char** argv, q_client_task* out) {
    std::string script;
    for (int i = 1; i < argc; ++i) {
        const std::string argument = argv[i];
        if (argument == "-ls") {
            out->list = true;
        } else if (argument == "-conn" || argument == "-eval" || argument == "-save") {
            // The next argument is taken as it is, even if it begins with a minus.
            if (++i == argc) return argument + " requires an argument";
            if (argument == "-eval") out->texts.push_back(argv[i]);
            else (argument == "-conn" ? out->target : out->save) = argv[i];
        } else if (argument.starts_with('-')) {
            return argument + " is not valid with -conn";
        } else if (!script.empty() || argument.size() < 3 || !argument.ends_with(".q")) {
            return "unexpected argument '" + argument + "' with -conn";
        } else {
            script = argument;
        }
    }
    if (out->target.starts_with('`')) out->target.erase(0, 1);
    out->has_script = !script.empty();
    if (out->has_script && tal_file_read(script.c_str(), out->script) != TAL_OK)
        return "cannot open script '" + script + "'";
    // Standard input is read only when there is neither script nor `-eval`, and never from a
    // terminal, where it would wait for typing.
    if (!out->has_script && out->texts.empty()) {
        if (!isatty(STDIN_FILENO)) read_lines(&out->texts);
        else if (!out->list) return "-conn needs a file, -eval, -ls or piped stdin";
    }
    return !out->save.empty() && !out->has_script && out->texts.empty() ? "-save needs a query to save" : "";
}

int q_client_run(const q_client_task& task) {
    constexpr int64_t follow_window = INT64_MIN;
    q_console_pipe_enable();
    q_console_clip_set(25, isatty(STDOUT_FILENO) ? follow_window : 2000);
    const char* history = getenv("VORLEN_QHIST");
    if (!run("\\l vl")) return 1;
    // Only a variable that is set but empty clears QHIST; an unset one leaves what `vl` made of
    // it. It has to follow the load.
    if (history && !*history && !run(".vl.i.QHIST:\"\"")) return 1;
    // Status 2 is kept for a connection that could not be opened; other failures give 1.
    if (!give(".vl.i.conn_target", task.target) || !run(".vl.i.conn_h:.vl.i.conn_open .vl.i.conn_target")) return 2;

    const sender send{task.save};
    // The script's last answer is the one to save only if no texts follow; otherwise that is the
    // answer to the last text.
    bool good = !task.has_script || send_script(send, task.script, task.texts.empty());
    for (size_t i = 0; good && i < task.texts.size(); ++i)
        good = send(task.texts[i], i + 1 == task.texts.size(), false);
    if (good && task.list) good = run(".vl.i.conn_ls .vl.i.conn_h");
    // The handle is closed after a failed step too, and how that goes does not change the exit
    // status.
    run("hclose .vl.i.conn_h");
    return good ? 0 : 1;
}

// `ctx_walk_script` cuts a script into statements. Each is evaluated by `q_eval_statement`; its answer is shown, its
// error reported with the calls that led to it. Lines typed at the prompt and requests of connections end here too.
#include "qlang/run/run_text.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "qlang/run/comments.h"
#include "qlang/run/debugger.h"
#include "qlang/run/value_of.h"
#include "qlang/show/console.h"
#include "qlang/show/log.h"
#include "qlang/text/tokens.h"
#include "qlang/values/damage.h"
#include "qlang/values/settings.h"
#include "qlang/values/text_lists.h"
#include "runtime/ascii.h"
#include "runtime/file.h"
#include "runtime/timer.h"
#include "vec/str.h"
#include "vec/sym.h"

namespace {

void (*line_done)(std::string_view, std::string_view, int64_t) = nullptr;
void (*console_close)() = nullptr;

struct console_line {
    std::string text;
    int64_t started = 0;
} pending_line;

void record_line(std::string_view status) {
    if (pending_line.text.empty()) return;
    const console_line line = std::exchange(pending_line, {});
    if (line_done) line_done(line.text, status.substr(0, 127), tal_time_now_ms() - line.started);
}

void record_error(const tal_t* error) { record_line("'" + std::string(q_err_text(error))); }

// ---- from lines to statements ----------------------------------------------------------------------------

// Calls run(statement) for each statement, until one answers false. A statement is a line that begins at its first column
// and the indented lines after it, or one that closes a bracket; blank lines and comments between them do not end it. With
// `joined` all lines are one statement, and a string or text block that spans lines keeps them as they are.
template <class Run>
bool ctx_walk_script(std::string_view text, int64_t file, bool joined, Run&& run) {
    text = tal_text_after_mark(text);
    const q_for_now here(q_parse_origin, {file, 0});
    q_comments comments(joined ? 0 : file);
    std::string statement;
    q_open_state construct;
    bool in_comment = false;
    bool good = true;
    int64_t number = 0, started = 0, comment_began = 0, rows = 0;
    std::vector<int64_t> gaps;
    auto finish = [&] {
        if (statement.empty()) return;
        q_parse_origin.line = started;
        q_parse_origin.gaps = gaps;
        good = run(std::string_view(statement));
        statement.clear();
        gaps.clear();
    };
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find('\n', at), text.size());
        const std::string_view whole = text.substr(at, end - at);
        const std::string_view line = trim_end(trim_end(whole, "\r"));
        const std::string_view content = trim_start(line);
        at = end + 1;
        ++number;
        if (number == 1 && whole.starts_with("#!")) continue; // names the program that runs the script
        const auto left_out = [&] {
            if (!statement.empty()) gaps.push_back(rows + 1);
        };
        if (in_comment) {
            in_comment = content != "\\";
            left_out();
            continue;
        }
        const bool inside = construct.is_open();
        if (!inside) {
            if (content == "\\") break;
            if (content.size() > 1 && content[0] == '/') {
                comments.line(content);
                left_out();
                continue;
            }
            if (content.empty() || content == "/") {
                comments.gap();
                in_comment = !content.empty();
                comment_began = number;
                left_out();
                continue;
            }
        }
        const bool closes = !joined && q_begins_with_closing(line) && q_bracket_is_open(statement);
        if (!joined && !closes && line.size() == content.size()) finish();
        if (!good) break;
        if (statement.empty()) {
            started = number;
            rows = 0;
            comments.statement(number);
        } else {
            statement += '\n';
            ++rows;
            comments.gap();
        }
        statement += line;
        if (joined && at < text.size()) q_parse_open_feed(&construct, line);
        if (construct.is_open()) statement += whole.substr(line.size());
    }
    if (good) finish();
    if (in_comment && file > 0) {
        const std::string place = std::string(tal_sym_text(file)) + ":" + std::to_string(comment_began);
        q_console_write_err(place + ": the comment that begins here never ends", true);
    }
    return good;
}

// ---- running one statement -------------------------------------------------------------------------------

ref evaluate(std::string_view text, bool through_pi, bool* parsed, bool* answered_by_pi) {
    static const int64_t pi_name = tal_sym_intern(".z.pi");
    if (through_pi && text[0] != '\\')
        if (tal_t* pi = q_env_peek(pi_name); pi && q_is_fn(pi)) {
            *answered_by_pi = true;
            const ref function = share(pi), line = tal_charv(text);
            return q_apply1(function, line);
        }
    return q_eval_statement(text, parsed);
}

// `last`: no other statement of the same entry follows.
bool run_console_line(std::string_view text, bool debugging, bool last = true, q_dbg_mode mode = Q_DBG_CALLS) {
    text = tal_text_after_mark(text); // of a script that is piped in
    if (text.empty()) return true;
    const q_dbg_statement in_debugger(text, mode);
    bool parsed = true, answered_by_pi = false;
    ref answer = q_ctx_whole(evaluate(text, !debugging, &parsed, &answered_by_pi));
    std::string_view shown;
    if (!answer.failed() && answered_by_pi && q_text_of(answer, &shown)) {
        if (!shown.empty()) q_console_write(shown, false);
    } else if (!answer.failed()) {
        if (failure damage = q_console_show(answer)) answer = std::move(damage);
    }
    const bool failed = answer.failed();
    if (failed) {
        record_error(answer);
        q_ctx_show_err(answer);
    }
    if (last) record_line("ok");
    answer = {};
    q_collect_when_asked();
    return !failed;
}

// An entry of several rows runs as a script does: statement by statement, up to the first that fails.
void run_typed_line(std::string_view text, bool debugging) {
    console_line outer = std::exchange(pending_line, {});
    const ref problem = q_catch_full([&] {
        pending_line = {std::string(text), tal_time_now_ms()};
        if (text.find('\n') == text.npos) {
            run_console_line(text, debugging);
        } else {
            const auto run = [&](std::string_view statement) { return run_console_line(statement, debugging, false); };
            if (ctx_walk_script(text, 0, false, run)) record_line("ok");
        }
        return ref();
    });
    if (problem.failed()) q_ctx_show_err(problem);
    pending_line = std::move(outer);
}

failure run_script_statement(std::string_view text, bool show) {
    const q_dbg_statement in_debugger(text, Q_DBG_INHERIT, q_parse_origin);
    bool parsed = true;
    ref answer = q_eval_statement(text, &parsed);
    if (tal_interrupted()) answer = q_ctx_whole(std::move(answer));
    else if (answer.failed() && parsed)
        if (std::optional<ref> instead = q_dbg_load_filter(answer)) answer = std::move(*instead);
    if (show && !answer.failed()) {
        if (failure damage = q_console_show(answer)) answer = std::move(damage);
    }
    if (answer.failed()) q_dbg_locate(answer);
    failure problem = std::move(answer);
    q_comment_deliver();
    q_collect_when_asked();
    return problem;
}

failure ctx_run_script(std::string_view text, int64_t file, bool show, std::string_view language) {
    const int64_t context = q_env_ctx();
    const q_hidden_locals top_level;
    failure problem;
    (void)ctx_walk_script(text, file, false, [&](std::string_view statement) {
        const std::string marked = language.empty() ? "" : std::string(language) + ")" + std::string(statement);
        problem = run_script_statement(language.empty() ? statement : marked, show);
        return !problem;
    });
    q_env_ctx_set(context);
    return problem;
}

// `x.csv` may be run by a function of its own, `.csv.e`, which is given the file's lines.
tal_t* evaluator_of(std::string_view ending) {
    if (ending.empty() || ending.size() > 60) return nullptr;
    for (char c : ending)
        if (!std::isalnum(uint8_t(c))) return nullptr;
    const std::string name = ending == "qcmd" ? ".vl.i.qcmd" : "." + std::string(ending) + ".e";
    tal_t* function = q_env_get(tal_sym_intern(name));
    return function && q_is_fn(function) ? function : nullptr;
}

failure run_with_evaluator(tal_t* function, std::string_view text) {
    const int64_t context = q_env_ctx();
    const q_hidden_locals top_level;
    const ref held = share(function), lines = q_str_split_lines(tal_text_after_mark(text));
    failure problem = lines.failed() ? lines.share() : q_apply1(held, lines);
    q_env_ctx_set(context);
    return problem;
}

} // namespace

ref q_ctx_whole(ref answer) {
    if (!tal_interrupted()) return answer;
    failure damage = q_damage();
    tal_interrupt_clear();
    if (damage) return damage;
    return q_err(Q_ERR_STOP);
}

void q_collect_when_asked() {
    if (!q_setting.collect) return;
    tal_heap_gc();
    if (q_collect_pages) q_collect_pages();
}

void q_ctx_set_line_done(void (*done)(std::string_view, std::string_view, int64_t)) { line_done = done; }
void q_ctx_set_console_close(void (*close)()) { console_close = close; }

void q_ctx_console_close() {
    record_line("exit");
    if (q_console_on_restore) q_console_on_restore();
    if (console_close) console_close();
}

void q_ctx_show_err(const tal_t* error) {
    if (q_console_on_restore) q_console_on_restore();
    if (q_dbg_reported(error)) return;
    try {
        q_console_report(q_dbg_trace(error));
    } catch (const std::bad_alloc&) {
        q_console_report("'wsfull");
    }
}

bool q_ctx_file_statements(std::string_view text, const q_statement_fn& run) {
    return ctx_walk_script(text, 0, false, run);
}

ref q_ctx_eval_src(std::string_view text) {
    const q_hidden_locals top_level;
    const int64_t first = std::max<int64_t>(1, q_parse_origin.line); // of a script, where its statement has this text
    // Most requests are one line that says one thing.
    if (!text.empty() && (std::isalnum(uint8_t(text[0])) || text[0] == '(') && text.find('\n') == text.npos) {
        const q_for_now here(q_parse_origin, {q_parse_origin.file, first});
        return q_eval_text(trim_end(text, " \t\r"));
    }
    ref answer = tal_null();
    ctx_walk_script(text, q_parse_origin.file, true, [&](std::string_view statement) {
        q_parse_origin.line += first - 1;
        answer = q_eval_text(statement);
        return true;
    });
    return answer;
}

failure q_ctx_run_src(std::string_view text) { return ctx_run_script(text, 0, false, {}); }

failure q_ctx_run_named_src(std::string_view name, std::string_view text) {
    return ctx_run_script(text, tal_sym_intern(name), true, {});
}

namespace {

// A script that is being run. It may load itself, or another one that loads it, as long as one of them knows when to end.
class running_file {
public:
    explicit running_file(int64_t file) {
        if (std::ranges::count(files, file) == most) {
            const std::string name = name_of(file), loader = name_of(files.back());
            problem = file == files.back()
                          ? tal_error("loop", "%s loads itself", name.c_str())
                          : tal_error("loop", "%s and %s load each other", loader.c_str(), name.c_str());
        }
        files.push_back(file);
    }
    ~running_file() { files.pop_back(); }
    running_file(const running_file&) = delete;
    failure problem;

private:
    static std::string name_of(int64_t file) { // where it lies is in the lines below the error
        const std::string_view path = tal_sym_text(file);
        return std::string(path.substr(path.rfind('/') + 1));
    }

    static constexpr int64_t most = 20;
    static inline std::vector<int64_t> files;
};

} // namespace

failure q_ctx_run_file(const std::string& path) {
    const int64_t file = tal_sym_intern(tal_path_absolute(path));
    running_file now(file);
    if (now.problem) return std::move(now.problem);
    std::string text;
    if (tal_file_read(path.c_str(), text) != TAL_OK) return tal_error("os", "cannot open script '%s'", path.c_str());
    const size_t dot = path.find_last_of("./");
    const std::string_view ending = dot != path.npos && path[dot] == '.' ? std::string_view(path).substr(dot + 1) : "";
    std::string_view language;
    if (ending != "k" && ending != "q")
        if (tal_t* function = evaluator_of(ending)) {
            if (ending.size() > 1) return run_with_evaluator(function, text);
            language = ending;
        }
    return ctx_run_script(text, file, true, language);
}

void q_ctx_trace(const ref& answer) {
    if (answer.failed() && q_setting.error_trap == 2) q_ctx_show_err(answer);
}

void q_ctx_log_failure(const std::string& what, const ref& answer, bool asked) {
    if (!answer.failed()) return;
    const bool traced = q_setting.error_trap == 2 || q_dbg_reported(answer);
    (asked ? q_log_asked : q_log)(traced ? what : what + ": " + q_dbg_brief(answer));
}

int q_ctx_status(const failure& run) {
    if (!run) return 0;
    q_ctx_show_err(run.get());
    // The engine's own errors have the kind that they are called after.
    const auto* name = std::find(std::begin(q_err_names), std::end(q_err_names), q_err_class(run.get()));
    return 2 + (name == std::end(q_err_names) ? int(Q_ERR_VALUE) : int(name - q_err_names));
}

void q_ctx_run_line(std::string_view text) { run_typed_line(text, false); }
void q_ctx_run_debug_line(std::string_view text) { run_typed_line(text, true); }

q_dbg_statement q_ctx_request(const tal_t* request) {
    std::string_view text;
    const bool suspends = q_setting.error_trap == 1 && !tal_eval_get_restricted();
    return {q_text_of(request, &text) ? text : "", suspends ? Q_DBG_CALLS : Q_DBG_OFF};
}

ref q_ctx_remote_value(tal_t* request) {
    const int64_t context = q_env_ctx();
    const q_hidden_locals top_level;
    std::string_view text;
    // A list is a function and its arguments, which are taken as they are.
    const bool call = request->type == TAL_LIST || request->type == TAL_SYM;
    ref answer = q_ctx_whole(q_text_of(request, &text) ? q_ctx_eval_src(text)
                             : call                    ? q_eval_value(request)
                                                       : q_eval(request));
    q_collect_when_asked();
    q_ctx_trace(answer);
    if (!answer.failed()) q_env_ctx_set(context);
    return answer;
}

namespace {
// Runs text as if it had been typed, prompt included. Nobody waits for the debugger's questions.
ref console_fn(tal_t* x) {
    std::string_view text;
    if (!q_text_of(x, &text)) return q_err(Q_ERR_TYPE);
    if (const std::string prompt = q_prompt(); !prompt.empty()) q_console_write(prompt + std::string(text), true);
    const console_line outer = std::exchange(pending_line, {});
    const q_hidden_locals top_level;
    const q_dbg_outside as_typed;
    run_console_line(std::string(text), false, true, Q_DBG_OFF);
    pending_line = outer;
    return tal_null();
}
} // namespace

void q_ctx_vl_register() { q_env_bind_native(".vl.i.console", tal_fn_unary("console", 0, console_fn), 1); }

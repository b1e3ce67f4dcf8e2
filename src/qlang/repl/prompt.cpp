// The event loop tells when there is something to read, and a line runs within that call. Two readers share the rest:
// plain lines, and a line editor. While the editor's line is on the screen, whatever else is written has to make room
// first and show the line again.
#include "qlang/repl/prompt.h"
#include "qlang/io/net/listen.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <memory>
#include <optional>
#include <sys/stat.h>
#include <sys/timerfd.h>
#include <unistd.h>

#include "qlang/repl/completion.h"
#include "qlang/repl/highlight.h"
#include "qlang/repl/history.h"
#include "qlang/run/debugger.h"
#include "qlang/run/run_text.h"
#include "qlang/session/commands.h"
#include "qlang/session/startup.h"
#include "qlang/show/console.h"
#include "qlang/text/tokens.h"
#include "qlang/values/globals.h"
#include "qlang/values/settings.h"
#include "runtime/ascii.h"
#include "runtime/loop.h"
#include "runtime/terminal.h"
#include "runtime/terminal_mode.h"

namespace {

// ---- plain lines: from a pipe or file, and from terminals that cannot be edited on ---------------------------

struct {
    std::string unread;  // bytes after the last line that was taken
    size_t taken = 0;    // of them
    size_t searched = 0; // no line ends before here
    bool ended = false;
    bool echo = false; // what is not typed is shown behind the prompt, as if it had been
    bool none = false; // /dev/null, as services have it: their output is a log
} input;

// The next line without its end; lines may be as long as they like. False when none is complete.
bool take_line(std::string* line) {
    size_t end = input.unread.find('\n', std::max(input.taken, input.searched));
    const bool last = end == std::string::npos;
    if (last && (!input.ended || input.taken == input.unread.size())) {
        input.unread.erase(0, input.taken);
        input.taken = 0;
        input.searched = input.unread.size();
        return false;
    }
    if (last) end = input.unread.size();
    *line = input.unread.substr(input.taken, end - input.taken);
    input.taken = std::min(end + 1, input.unread.size());
    input.searched = 0;
    line->resize(line->find_last_not_of('\r') + 1);
    return true;
}

void read_more() {
    char buffer[1 << 16];
    const ssize_t n = read(STDIN_FILENO, buffer, sizeof buffer);
    if (n > 0) input.unread.append(buffer, size_t(n));
    else if (n == 0 || (errno != EINTR && errno != EAGAIN)) input.ended = true;
}

void show_prompt() {
    if (const std::string prompt = q_prompt(); !prompt.empty()) q_console_write(prompt, false);
}

// The debugger reads where the console does.
bool read_debug_line(const std::string& prompt, std::string* line) {
    if (!prompt.empty()) q_console_write(prompt, false);
    while (!take_line(line)) {
        if (input.ended) return false;
        read_more();
    }
    tal_interrupt_clear(); // Ctrl-C before the line was there
    if (input.echo) q_console_write(*line, true);
    return true;
}

bool is_away(tal_poll_t& loop, tal_selector_t& console);

// The next statement: a line, and those that an open bracket goes on with, as in a script. False when it may not be whole.
bool take_statement(std::string* statement) {
    const size_t begin = input.taken;
    if (!take_line(statement)) return false;
    while (q_bracket_is_open(*statement)) {
        const std::string_view next = std::string_view(input.unread).substr(input.taken);
        if (!input.ended && next.find('\n') == next.npos) { // it is read again when more has come
            input.taken = begin;
            return false;
        }
        if (next.empty() || !(next[0] == ' ' || next[0] == '\t' || q_begins_with_closing(next))) break;
        std::string line;
        take_line(&line);
        *statement += '\n' + line;
    }
    return true;
}

void run_lines() {
    for (std::string line; !q_sys_ends() && take_statement(&line);) {
        if (input.echo) q_console_write(line, true);
        tal_interrupt_clear();
        q_ctx_run_line(line);
        show_prompt();
    }
}

// The process goes on serving while it has a port. Then Ctrl-C ends it, as nobody else could.
void end_input(tal_poll_t& loop, int console) {
    q_sys_end_on(SIGINT);
    loop.on_wait = nullptr;
    if (q_sys_listen_port()) loop.remove(console);
    else loop.exit(0);
}

void on_input(tal_poll_t& loop, tal_selector_t& self) {
    if (is_away(loop, self)) return;
    read_more();
    run_lines();
    if (!input.ended) return;
    if (!q_setting.quiet && !input.none) q_console_write("", true);
    if (q_sys_timer_ms() && !q_sys_listen_port())
        q_console_write_err("q: the timer ends with the script, as there is no port (-p 0W takes a free one)", true);
    end_input(loop, self.id);
}

// Ctrl-C while nothing runs: what was typed so far is gone.
void on_interrupt() {
    if (!tal_interrupted() || q_sys_ends()) return;
    tal_interrupt_clear();
    q_console_write("", true);
    show_prompt();
}

// ---- edited lines ------------------------------------------------------------------------------------------

std::unique_ptr<tal_term_t> editor;
bool line_shown = false;
bool row_open = false;    // the last output has no line feed at its end
bool typed_ahead = false; // what comes was typed while a line ran: there the terminal read Ctrl-D, and left a zero
bool at_prompt = false;   // nothing runs but what connections ask for
std::optional<std::string> set_aside; // what was typed there, while the debugger looks at such a request

void make_room(std::string_view text, bool newline) {
    if (std::exchange(line_shown, false)) editor->hide();
    if (newline || !text.empty()) row_open = !newline && text.back() != '\n';
}

void show_line() {
    if (!line_shown && row_open) q_console_write("", true);
    tal_term_was_changed() ? editor->redraw() : editor->draw();
    line_shown = true;
}

void begin_edit(const std::string& prompt, std::string typed = "") {
    tal_interrupt_clear();
    tal_term_edit_begin();
    typed_ahead = tal_term_has_input();
    editor->begin(prompt, std::move(typed));
}

void begin_line(std::string typed = "") {
    begin_edit(q_prompt(), std::move(typed));
    at_prompt = true;
}

// Ctrl-C stops a request or a timer that runs while a line is edited.
void before_work(const tal_selector_t* whose) {
    if (!whose || whose->descriptor != STDIN_FILENO) tal_term_edit_aside(true);
}

void before_wait() {
    tal_term_edit_aside(false);
    tal_interrupt_clear();
    if (const std::optional<std::string> typed = std::exchange(set_aside, std::nullopt)) begin_line(*typed);
    show_line();
}

// Reads keys for as long as they come without waiting: what they make is shown once. Nothing when the terminal is gone.
std::optional<tal_term_t::event> read_keys() {
    constexpr uint8_t ctrl_d = 4;
    constexpr int rest_of_key_ms = 50;
    tal_term_t::event event = tal_term_t::MORE;
    do {
        uint8_t key;
        const ssize_t n = read(STDIN_FILENO, &key, 1);
        if (n < 0 && (errno == EINTR || errno == EAGAIN)) break;
        if (n != 1) return std::nullopt;
        event = editor->feed(key || !typed_ahead ? key : ctrl_d);
        if (event != tal_term_t::MORE) break;
        typed_ahead = tal_term_has_input();
        if (!typed_ahead && editor->within_key()) {
            if (tal_term_has_input(rest_of_key_ms)) continue;
            editor->key_ended();
        }
    } while (typed_ahead || editor->within_key());
    if (event != tal_term_t::MORE) line_shown = false; // it stays on the screen, and is no longer ours
    return event;
}

bool read_edited_debug_line(const std::string& prompt, std::string* line) {
    if (std::exchange(at_prompt, false)) set_aside = editor->take();
    begin_edit(prompt);
    std::optional<tal_term_t::event> event;
    do {
        show_line();
        event = read_keys();
    } while (event == tal_term_t::MORE);
    *line = editor->take();
    tal_interrupt_clear();
    tal_term_edit_end();
    return event == tal_term_t::LINE;
}

void run_edited(const std::string& line) {
    editor->set_hint("", 0);
    if (line.empty()) return;
    tal_interrupt_clear();
    tal_term_edit_end();
    at_prompt = false;
    q_ctx_run_line(line);
    const std::string hint = q_complete_hint(line);
    editor->set_hint(hint, hint.find(" / "));
}

// Words of other places, unless somebody has given them a value here.
bool asks_for_help(std::string_view entry) {
    return entry == "help()" || entry == "?" || (entry == "help" && !q_env_peek(tal_sym_intern(entry)));
}

void on_keys(tal_poll_t& loop, tal_selector_t& self) {
    if (is_away(loop, self)) return;
    const std::optional<tal_term_t::event> event = read_keys();
    if (event == tal_term_t::MORE) return;
    if (!event || (event == tal_term_t::END && !q_sys_listen_port())) {
        tal_term_close();
        return end_input(loop, self.id);
    }
    std::string entry = event == tal_term_t::LINE ? editor->take() : "";
    constexpr std::string_view ways_out[] = {"exit", "quit", "exit()", "\\help"};
    const bool wants_out = std::ranges::find(ways_out, trim(entry)) != std::end(ways_out);
    if (event == tal_term_t::INTERRUPT || wants_out) q_console_write_err("to leave, type \\\\", true);
    else if (asks_for_help(trim(entry))) q_console_write_err("for help, type \\?", true);
    else run_edited(entry);
    begin_line();
}

// Sent by another process: Ctrl-C is a key here.
void on_interrupt_while_editing() {
    if (!tal_interrupted() || q_sys_ends()) return;
    make_room("", false);
    begin_line();
}

// ---- in the background ---------------------------------------------------------------------------------------

tal_selector_t left_console;

void come_back(tal_poll_t& loop, tal_selector_t& clock) {
    uint64_t ticks;
    (void)!read(clock.descriptor, &ticks, sizeof ticks);
    if (tal_term_in_background()) return;
    loop.remove(clock.id);
    loop.add(left_console);
    if (!editor || !tal_term_open()) return;
    loop.on_wait = before_wait;
    begin_line();
}

// Keys that the shell is to read would wake us again and again, so the console is left alone until we are in front.
// Nobody tells us when that is: we look.
bool is_away(tal_poll_t& loop, tal_selector_t& console) {
    if (!tal_term_in_background()) return false;
    constexpr itimerspec often{{0, 200'000'000}, {0, 200'000'000}};
    tal_selector_t clock;
    clock.descriptor = timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC | TFD_NONBLOCK);
    clock.on_read = come_back;
    clock.on_close = [](tal_poll_t&, tal_selector_t& self) { close(self.descriptor); };
    if (timerfd_settime(clock.descriptor, 0, &often, nullptr) != 0 || loop.add(clock) < 0) return false;
    left_console = console;
    loop.remove(console.id);
    if (editor) {
        tal_term_close();
        loop.on_wait = nullptr;
        line_shown = false;
    }
    return true;
}

// An empty row ends an entry all the same.
bool is_unfinished(std::string_view entry) {
    const size_t row = entry.rfind('\n') + 1;
    return !trim(entry.substr(row)).empty() && q_bracket_is_open(entry);
}

// Terminals that say so understand no more than lines.
bool can_edit() {
    const char* kind = getenv("TERM");
    return !(kind && std::string_view(kind) == "dumb") && tal_term_open();
}

// A line of the command line, with the debug prompt where it fails.
bool run_first(std::string_view text) {
    const q_dbg_statement in_debugger(text, Q_DBG_CALLS);
    return q_ctx_status(q_ctx_run_src(text)) == 0;
}

} // namespace

bool q_repl_run(bool terminal, std::vector<std::string> first) {
    tal_poll_t* loop = tal_runtime_get_poll();
    if (!loop) return false;
    const bool edited = terminal && can_edit();
    input.echo = !terminal && !q_setting.quiet;
    struct stat about;
    input.none = !terminal && fstat(STDIN_FILENO, &about) == 0 && S_ISCHR(about.st_mode);
    if (edited) {
        editor = std::make_unique<tal_term_t>(tal_term_language{q_highlight, q_complete, is_unfinished});
        q_history_open(&editor->history);
        q_ctx_set_console_close(tal_term_close);
        q_console_on_write = make_room;
    }
    q_dbg_set_reader(edited ? read_edited_debug_line : read_debug_line, terminal);
    for (const std::string& text : first)
        if (!run_first(text)) break;
    tal_selector_t console;
    console.descriptor = STDIN_FILENO;
    console.on_read = edited ? on_keys : on_input;
    if (loop->add(std::move(console)) < 0) return false;
    loop->on_interrupt = edited ? on_interrupt_while_editing : on_interrupt;
    if (edited) {
        if (editor->history.entries.empty() && q_console_pipe_on() && !q_setting.quiet)
            editor->set_hint("\\? / help", 2);
        loop->on_wait = before_wait;
        loop->on_work = before_work;
        begin_line();
    } else if (!input.none) {
        show_prompt();
    }
    loop->run();
    q_dbg_set_reader(nullptr);
    q_console_on_write = nullptr;
    editor.reset();
    return true;
}

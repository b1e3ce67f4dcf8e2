#include "qlang/repl/q_repl.h"

#include <cerrno>
#include <unistd.h>

#include "qlang/q_console.h"
#include "qlang/q_ctx.h"
#include "qlang/q_debug.h"
#include "qlang/q_dotz.h"
#include "qlang/q_sys.h"
#include "runtime/loop.h"

namespace {

struct {
    std::string unread;  // bytes after the last line that was taken
    size_t taken = 0;    // of them
    size_t searched = 0; // no line ends before here
    bool ended = false;
    bool echo = false; // what is not typed is shown behind the prompt, as if it had been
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
    if (const std::string prompt = q_sys_prompt(); !prompt.empty()) q_console_write(prompt, false);
}

// The debugger reads where the console does.
bool read_debug_line(const std::string& prompt, std::string* line) {
    if (!prompt.empty()) q_console_write(prompt, false);
    while (!take_line(line)) {
        if (input.ended) return false;
        read_more();
    }
    if (input.echo) q_console_write(*line, true);
    return true;
}

void run_lines() {
    for (std::string line; take_line(&line);) {
        if (input.echo) q_console_write(line, true);
        tal_interrupt_clear();
        q_ctx_run_line(line);
        show_prompt();
    }
}

void on_input(tal_poll_t& loop, tal_selector_t& self) {
    read_more();
    run_lines();
    if (!input.ended) return;
    if (!q_dotz_quiet()) q_console_write("", true);
    if (q_sys_listen_port()) loop.remove(self.id); // the process goes on serving
    else loop.exit(0);
}

// Ctrl-C while nothing runs: what was typed so far is gone.
void on_interrupt() {
    if (!tal_interrupted()) return;
    tal_interrupt_clear();
    q_console_write("", true);
    show_prompt();
}

} // namespace

bool q_repl_run(bool terminal, std::vector<std::string> first) {
    tal_poll_t* loop = tal_runtime_get_poll();
    if (!loop) return false;
    input.echo = !terminal && !q_dotz_quiet();
    for (const std::string& text : first)
        if (q_ctx_run_console_src(text) != 0) break;
    tal_selector_t console;
    console.descriptor = STDIN_FILENO;
    console.on_read = on_input;
    if (loop->add(std::move(console)) < 0) return false;
    q_dbg_set_reader(read_debug_line);
    loop->on_interrupt = on_interrupt;
    show_prompt();
    loop->run();
    q_dbg_set_reader(nullptr);
    return true;
}

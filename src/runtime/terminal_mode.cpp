/*
 * Switches the terminal between three settings: as found, for editing a line, and for drawing on
 * the whole screen. The flags `editing` and `drawing` say what is wanted; `take_terminal` applies
 * it, and `give_back` undoes it without clearing them, so that a stop can hand the terminal over
 * and a continue take it again. Signal handlers read the same flags, so their order around these
 * calls matters. Neither mode begins before `tal_term_open` has succeeded.
 */
#include "runtime/terminal_mode.h"

#include <csignal>
#include <cstdlib>
#include <poll.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

#include "runtime/loop.h"

namespace {

termios found, editing_mode, drawing_mode;
volatile sig_atomic_t is_open = 0, editing = 0, drawing = 0, changed = 0, aside = 0;

constexpr std::string_view paste_marks_on = "\033[?2004h", paste_marks_off = "\033[?2004l",
                           mouse_off = "\033[?1006l\033[?1003l\033[?1002l\033[?1000l";

constexpr int deadly[] = {SIGTERM, SIGHUP, SIGQUIT, SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL};
struct sigaction before[NSIG];

void say(std::string_view text) { (void)!write(STDOUT_FILENO, text.data(), text.size()); }

// A process in the background would be stopped for changing the terminal.
bool in_foreground() { return tcgetpgrp(STDIN_FILENO) == getpgrp(); }

void set_keys(const termios& mode) {
    // Each full change of mode ends the aside state; were it kept, the next
    // `tal_term_edit_aside(true)` would return early.
    aside = 0;
    tcsetattr(STDIN_FILENO, TCSADRAIN, &mode);
}

void take_terminal() {
    if ((!editing && !drawing) || !in_foreground()) return;
    if (drawing) say(tal_term_draw_on);
    if (editing) say(paste_marks_on);
    set_keys(editing ? editing_mode : drawing_mode);
}

void give_back() {
    if ((!editing && !drawing) || !in_foreground()) return;
    if (editing) say(paste_marks_off);
    if (drawing) say(mouse_off), say(tal_term_draw_off);
    set_keys(found);
}

void on_death(int number, siginfo_t* about, void*) {
    give_back();
    editing = 0;
    drawing = 0;
    sigaction(number, &before[number], nullptr);
    // A fault comes again by itself as soon as we return, with all that is known about it.
    const bool fault = number == SIGSEGV || number == SIGBUS || number == SIGFPE || number == SIGILL;
    // On Linux a fault sent by kill or raise has a code of 0 or less and would not come again by
    // itself, so it is raised here like the other signals.
    if (!fault || about->si_code <= 0) raise(number);
}

// The loop may be just about to wait, with the line drawn for the terminal as it was.
void on_change(int) {
    changed = 1;
    if (const tal_poll_t* loop = tal_runtime_get_poll()) loop->wake();
}

void on_stop(int);
void on_continue(int number) {
    take_terminal();
    on_change(number);
}

void handle(int number, void (*handler)(int)) {
    struct sigaction action {};
    action.sa_handler = handler;
    // SA_NODEFER lets the raise in `on_stop` act at once; with SIGTSTP blocked it would wait until
    // the handler had put itself back.
    action.sa_flags = SA_RESTART | SA_NODEFER;
    sigaction(number, &action, nullptr);
}

void on_stop(int) {
    // Taking the terminal again is left to `on_continue`, which also runs after a SIGSTOP that
    // never came through here.
    give_back();
    signal(SIGTSTP, SIG_DFL);
    raise(SIGTSTP); // returns when somebody continues us
    handle(SIGTSTP, on_stop);
}

void handle_signals() {
    static char room[1 << 16]; // for a fault on a full stack
    stack_t stack{};
    // An alternate stack that is already set up is kept.
    if (sigaltstack(nullptr, &stack) == 0 && (stack.ss_flags & SS_DISABLE)) {
        stack = {.ss_sp = room, .ss_flags = 0, .ss_size = sizeof room};
        sigaltstack(&stack, nullptr);
    }
    for (int number : deadly) {
        struct sigaction action {};
        action.sa_sigaction = on_death;
        action.sa_flags = SA_SIGINFO | SA_ONSTACK;
        sigaction(number, &action, &before[number]);
    }
    handle(SIGTSTP, on_stop);
    handle(SIGCONT, on_continue);
    handle(SIGWINCH, on_change);
}

} // namespace

bool tal_term_open() {
    if (is_open) return true;
    if (!isatty(STDOUT_FILENO) || tcgetattr(STDIN_FILENO, &found) != 0) return false;
    editing_mode = found;
    // Without ISIG, Ctrl-C and Ctrl-Z arrive as bytes; without ICRNL, below, Enter arrives as \r
    // and differs from \n.
    editing_mode.c_lflag &= ~tcflag_t(ICANON | ECHO | ISIG | IEXTEN);
    editing_mode.c_iflag &= ~tcflag_t(ICRNL | IXON);
    editing_mode.c_cc[VMIN] = 1;
    editing_mode.c_cc[VTIME] = 0;
    drawing_mode = editing_mode;
    drawing_mode.c_lflag |= ISIG;
    // Must not run again on a reopen: `before` would then hold `on_death` itself, and a deadly
    // signal would end up there again.
    static const bool once = [] {
        handle_signals();
        atexit(tal_term_close);
        return true;
    }();
    is_open = once;
    return true;
}

void tal_term_close() {
    // Comes before the flags are cleared, since with both at 0 it does nothing.
    give_back();
    is_open = 0;
    editing = 0;
    drawing = 0;
}

void tal_term_edit_begin() {
    if (!is_open) return;
    editing = 1; // first: a signal in between must know
    if (!in_foreground()) return;
    say(paste_marks_on);
    set_keys(editing_mode);
}

void tal_term_edit_aside(bool on) {
    if (!editing || on == bool(aside) || !in_foreground()) return;
    termios mode = editing_mode;
    // NOFLSH keeps the keys typed ahead when Ctrl-C interrupts.
    if (on) mode.c_lflag |= ISIG | NOFLSH;
    aside = on;
    tcsetattr(STDIN_FILENO, TCSANOW, &mode);
}

void tal_term_edit_end() {
    if (editing && in_foreground()) {
        say(paste_marks_off);
        set_keys(drawing ? drawing_mode : found);
    }
    editing = 0;
}

void tal_term_draw_begin() {
    if (!is_open) return;
    drawing = 1;
    take_terminal();
}

void tal_term_draw_end() {
    // Needs `drawing` still set to leave the drawing screen; it also drops the editing mode, which
    // is therefore taken again below.
    give_back();
    drawing = 0;
    if (editing) take_terminal();
}

bool tal_term_in_background() {
    const pid_t reader = tcgetpgrp(STDIN_FILENO);
    // Without a terminal tcgetpgrp gives -1, which does not count as background.
    return reader > 0 && reader != getpgrp();
}

void tal_term_suspend() { raise(SIGTSTP); }

bool tal_term_was_changed() {
    const bool answer = changed;
    changed = 0;
    return answer;
}

bool tal_term_has_input(int ms) {
    pollfd input{STDIN_FILENO, POLLIN, 0};
    // Also true at the end of input; a signal during the wait gives false.
    return poll(&input, 1, ms) > 0;
}

void tal_term_size(int* lines, int* columns) {
    winsize size{};
    // A size of 0 counts as unknown too.
    const bool known = ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_row && size.ws_col;
    *lines = known ? size.ws_row : 24;
    *columns = known ? size.ws_col : 80;
}

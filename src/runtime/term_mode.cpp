/*
 * Switches the terminal between the mode it was found in and one for editing a line, where keys
 * arrive singly and without echo. Opening stores both modes and installs the signal handlers once;
 * after that, editing begins and ends around each line. Handlers and normal code share the flags:
 * while `editing` is set, a deadly signal or a stop first puts the found mode back, and continuing
 * returns to editing.
 */
#include "runtime/term_mode.h"

#include <csignal>
#include <cstdlib>
#include <poll.h>
#include <sys/ioctl.h>
#include <termios.h>
#include <unistd.h>

namespace {

termios found, editing_mode;
volatile sig_atomic_t is_open = 0, editing = 0, changed = 0;

constexpr int deadly[] = {SIGTERM, SIGHUP, SIGQUIT, SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL};
struct sigaction before[NSIG];

// Also asks the terminal to mark what is pasted. A process in the background would be stopped for it.
void set_mode(bool edited) {
    if (tcgetpgrp(STDIN_FILENO) != getpgrp()) return;
    (void)!write(STDOUT_FILENO, edited ? "\033[?2004h" : "\033[?2004l", 8);
    tcsetattr(STDIN_FILENO, TCSADRAIN, edited ? &editing_mode : &found);
}

void on_death(int number, siginfo_t* about, void*) {
    if (editing) set_mode(false);
    editing = 0;
    // The former action is back before the signal comes again, so the process ends as it would
    // have without us. A raised signal stays blocked until this handler returns.
    sigaction(number, &before[number], nullptr);
    // A fault comes again by itself as soon as we return, with all that is known about it.
    const bool fault = number == SIGSEGV || number == SIGBUS || number == SIGFPE || number == SIGILL;
    // A code of 0 or below means that a process sent the signal, so returning would not repeat it.
    if (!fault || about->si_code <= 0) raise(number);
}

void on_stop(int);
void on_continue(int) {
    if (editing) set_mode(true);
    changed = 1;
}

void handle(int number, void (*handler)(int)) {
    struct sigaction action {};
    action.sa_handler = handler;
    // SA_NODEFER lets the SIGTSTP that `on_stop` raises act inside the handler; blocked, it would
    // stop us only after the handler was installed again.
    action.sa_flags = SA_RESTART | SA_NODEFER;
    sigaction(number, &action, nullptr);
}

void on_stop(int) {
    if (editing) set_mode(false);
    signal(SIGTSTP, SIG_DFL);
    raise(SIGTSTP); // returns when somebody continues us
    handle(SIGTSTP, on_stop);
}

void handle_signals() {
    static char room[1 << 16]; // for a fault on a full stack
    stack_t stack{};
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
    handle(SIGWINCH, [](int) { changed = 1; });
}

} // namespace

bool tal_term_open() {
    if (!isatty(STDOUT_FILENO) || tcgetattr(STDIN_FILENO, &found) != 0) return false;
    editing_mode = found;
    // Without ISIG, Ctrl-C and Ctrl-Z arrive as bytes and not as signals.
    editing_mode.c_lflag &= ~tcflag_t(ICANON | ECHO | ISIG | IEXTEN);
    editing_mode.c_iflag &= ~tcflag_t(ICRNL | IXON);
    editing_mode.c_cc[VMIN] = 1;
    editing_mode.c_cc[VTIME] = 0;
    // A second installation would save `on_death` itself in `before`, and a deadly signal would
    // then lead back to it.
    static const bool once = [] {
        handle_signals();
        atexit(tal_term_close);
        return true;
    }();
    is_open = once;
    return true;
}

void tal_term_close() {
    tal_term_edit_end();
    is_open = 0;
}

void tal_term_edit_begin() {
    if (!is_open) return;
    editing = 1; // first: a signal in between must know
    set_mode(true);
}

void tal_term_edit_end() {
    if (!editing) return;
    set_mode(false);
    editing = 0;
}

void tal_term_suspend() { raise(SIGTSTP); }

bool tal_term_was_changed() {
    const bool answer = changed;
    changed = 0;
    return answer;
}

bool tal_term_has_input() {
    pollfd input{STDIN_FILENO, POLLIN, 0};
    return poll(&input, 1, 0) > 0;
}

void tal_term_size(int* lines, int* columns) {
    winsize size{};
    // Some terminals answer with 0 rows or columns, which counts as unknown.
    const bool known = ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_row && size.ws_col;
    *lines = known ? size.ws_row : 24;
    *columns = known ? size.ws_col : 80;
}

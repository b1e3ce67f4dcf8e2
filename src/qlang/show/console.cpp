/*
 * Sends finished texts to standard output and standard error, and keeps the settings for the size
 * and style of displays. Both write functions end in write_all, where one mutex is held until a
 * text and its line feed are out. A result is formatted first, then checked for damage, and only
 * then written. A stored size counts before that of the window, which is asked only for a
 * dimension set to follow it. The register functions bind natives under names that q code can
 * call.
 */
#include "qlang/show/console.h"
#include "qlang/values/damage.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <mutex>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/uio.h>
#include <unistd.h>
#include <vector>

#include "qlang/show/value_text.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "runtime/held_back.h"
#include "vec/vec.h"

namespace {

std::mutex writing;
std::atomic<bool> lost_output = false;
bool pipe_style = false;
// The long null. It has to be compared before any clamping, which would turn it into 10.
constexpr int64_t follow = INT64_MIN;
int64_t set_lines = 25, set_columns = 80;

// Nobody reads our output any more, as behind `| head`: then there is nothing left to do, unless we serve others.
void reader_left() {
    // When others are served, this returns and the write merely counts as lost. Otherwise the
    // default action of SIGPIPE is restored first, so that raising it ends the process.
    if (q_console_serves && q_console_serves()) return;
    signal(SIGPIPE, SIG_DFL);
    raise(SIGPIPE);
}

// One system call for a text and its line feed, unless the reader is slow.
bool write_all(int descriptor, std::string_view text, bool newline) {
    tal_let_go();
    // Called before the lock is taken: a hook that itself writes through here would otherwise wait
    // for its own thread.
    if (q_console_on_write) q_console_on_write(text, newline);
    char end = '\n';
    iovec parts[] = {{const_cast<char*>(text.data()), text.size()}, {&end, size_t(newline)}};
    // Held across partial writes and waiting too, or another thread's text could land in the
    // middle of this one.
    const std::lock_guard lock(writing);
    while (parts[0].iov_len + parts[1].iov_len) {
        const ssize_t n = writev(descriptor, parts, 2);
        if (n < 0 && errno == EINTR) continue;
        if (n < 0 && errno == EAGAIN) { // somebody else made the terminal or pipe non-blocking
            pollfd ready{descriptor, POLLOUT, 0};
            poll(&ready, 1, -1);
            continue;
        }
        if (n < 0) {
            if (errno == EPIPE && descriptor == STDOUT_FILENO) reader_left();
            lost_output = lost_output || descriptor == STDOUT_FILENO;
            return false;
        }
        // With 5 bytes and a line feed, a first write of 3 leaves 2 and 1; a second of 3 takes
        // both, and the loop ends.
        const size_t first = std::min(size_t(n), parts[0].iov_len);
        parts[0].iov_base = static_cast<char*>(parts[0].iov_base) + first;
        parts[0].iov_len -= first;
        parts[1].iov_len -= size_t(n) - first;
    }
    return true;
}

// The size of the window.
void clip_term_size(int* lines, int* columns) {
    // A terminal may answer with zero rows or columns; then both defaults apply, not just one.
    winsize size{};
    const bool known = ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_row && size.ws_col;
    *lines = known ? std::clamp<int>(size.ws_row, 10, 2000) : 25;
    *columns = known ? std::clamp<int>(size.ws_col, 10, 2000) : 80;
}

ref term_size(tal_t**, int64_t) {
    int lines, columns;
    clip_term_size(&lines, &columns);
    const int64_t size[] = {lines, columns};
    return tal_vec_from_raw(TAL_I64, size, 2);
}

// Texts as a column of the screen: nothing in them commands it, and blanks behind them make all as wide as the widest.
ref screen_column(tal_t* texts) {
    std::vector<std::string> cells;
    int64_t width = 0;
    for (int64_t i = 0; i < texts->len; ++i) {
        const ref item = q_item(texts, i);
        std::string_view text;
        if (item.failed() || !q_text_of(item, &text)) return item.failed() ? item.share() : q_err(Q_ERR_TYPE);
        // Measured in its printable form, which may be wider than the raw text. The copy also
        // outlives the item that the view points into.
        cells.push_back(q_fmt_printable(std::string(text)));
        width = std::max(width, tal_text_width(cells.back()));
    }
    ref column = tal_list_new(texts->len);
    for (const std::string& cell : cells) {
        text_out out(q_fmt_look());
        out.put_padded(cell, width);
        if (column.failed()) break;
        column = tal_list_push(std::move(column), tal_charv(out.finish()));
    }
    return column;
}

// Of each byte of a text: how many columns are taken where its letter ends.
ref columns_taken(tal_t* x) {
    std::string_view text;
    if (!q_text_of(x, &text)) return q_err(Q_ERR_TYPE);
    std::vector<int64_t> taken;
    // The size of the result is also the position in the text. A letter of one byte and one
    // column, then one of three bytes and two columns, give 1 3 3 3.
    for (int64_t columns = 0; taken.size() < text.size();) {
        const tal_letter letter = tal_first_letter(text.substr(taken.size()));
        taken.insert(taken.end(), letter.bytes, columns += letter.columns);
    }
    return tal_vec_from_raw(TAL_I64, taken.data(), int64_t(taken.size()));
}

ref can_color(tal_t**, int64_t) { return tal_bool(q_console_color(isatty(1))); }

} // namespace

void (*q_console_on_write)(std::string_view, bool) = nullptr;
void (*q_console_on_restore)() = nullptr;

bool q_console_write(std::string_view text, bool newline) { return write_all(1, text, newline); }
bool q_console_write_err(std::string_view text, bool newline) { return write_all(2, text, newline); }

void q_console_report(std::string text) { q_console_write_err(q_fmt_printable(std::move(text), true), true); }

bool q_console_lost_output() { return lost_output; }

failure q_console_show(tal_t* value) {
    if (q_fmt_shows_nothing(value)) return {};
    const std::string text = q_fmt_console(value);
    // Asked after formatting, which reads the value, and before writing, so that no part of a
    // damaged one appears.
    if (failure damage = q_damage()) return damage;
    q_console_write(text, true);
    return {};
}

void q_console_pipe_enable() { pipe_style = true; }
void q_console_pipe_disable() { pipe_style = false; }
bool q_console_pipe_on() { return pipe_style; }

void q_console_clip_set(int64_t lines, int64_t columns) {
    set_lines = lines == follow ? follow : std::clamp<int64_t>(lines, 10, 2000);
    set_columns = columns == follow ? follow : std::clamp<int64_t>(columns, 10, 2000);
}

void q_console_clip_setting(int64_t* lines, int64_t* columns) {
    *lines = set_lines;
    *columns = set_columns;
}

void q_console_clip(int* lines, int* columns) {
    // Fills in both dimensions; a fixed one then replaces its own. Null lines and 120 columns in a
    // window of 50 by 200 give 50 and 120.
    if (set_lines == follow || set_columns == follow) clip_term_size(lines, columns);
    if (set_lines != follow) *lines = int(set_lines);
    if (set_columns != follow) *columns = int(set_columns);
}

bool q_console_color(bool terminal) {
    const auto value = [](const char* name) {
        const char* text = std::getenv(name);
        return std::string_view(text ? text : "");
    };
    // The first rule that matches decides, so NO_COLOR wins over FORCE_COLOR. Unset and empty
    // variables count alike, and other values of this one fall through to the rest.
    if (value("VORLEN_COLORS") == "1") return true;
    if (value("VORLEN_COLORS") == "0") return false;
    if (!value("NO_COLOR").empty()) return false;
    if (!value("FORCE_COLOR").empty()) return true;
    return terminal && value("TERM") != "dumb";
}

void q_console_vl_register() {
    q_env_bind_native(".vl.i.termsize", tal_fn_vary("termsize", 0, term_size), 1);
    q_env_bind_native(".vl.i.cancolor", tal_fn_vary("cancolor", 0, can_color), 1);
}

void q_console_help_register() {
    q_env_bind_native(".help.i.termsize", tal_fn_vary("termsize", 0, term_size), 1);
    q_env_bind_native(".help.i.column", tal_fn_unary("column", 0, screen_column), 1);
    q_env_bind_native(".help.i.taken", tal_fn_unary("taken", 0, columns_taken), 1);
}

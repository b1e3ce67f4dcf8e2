// Keys and mouse, from the bytes that a terminal sends for them. A lone Esc looks like the beginning of a longer
// sequence: only after a moment without more is it the key.
#include <algorithm>
#include <cerrno>
#include <poll.h>
#include <unistd.h>

#include "qlang/screen/cell_grid.h"
#include "runtime/characters.h"
#include "runtime/interrupt.h"
#include "runtime/os.h"
#include "runtime/terminal_keys.h"
#include "runtime/terminal_mode.h"
#include "runtime/utf8.h"

namespace {

constexpr int more_within_ms = 50;
// Also the size of the buffer in `fill`. Once so many bytes are unread there is no room to read
// more, and `next_event` settles for what it has.
constexpr size_t most_unread = 256;

// What the bytes at the front stand for. `used` is 0 where more bytes may tell; `instead` is what they are when none
// come.
struct decoded {
    screen_event event;
    size_t used = 0, instead = 1;
};

screen_event named(std::string name, int mod = 0, uint32_t code = 0) {
    screen_event e;
    e.kind = screen_event::key;
    e.name = std::move(name);
    e.mod = mod;
    e.code = code;
    return e;
}

std::string control_name(uint8_t byte) {
    switch (byte) {
    case 0: return "ctrl_space";
    case '\t': return "tab";
    case '\n':
    case '\r': return "enter";
    case 27: return "esc";
    case 28: return "ctrl_backslash";
    case 29: return "ctrl_bracket";
    case 30: return "ctrl_caret";
    case 31: return "ctrl_underscore";
    // Byte 1 is ctrl_a and byte 3 is ctrl_c. Tab, line feed and carriage return are the same bytes
    // as ctrl with i, j and m, so they are caught above.
    default: return std::string("ctrl_") + char('a' + byte - 1);
    }
}

decoded plain_key(std::string_view text) {
    const uint8_t byte = uint8_t(text[0]);
    if (byte < 32) return {named(control_name(byte)), 1};
    if (byte == 127) return {named("backspace"), 1};
    if (byte == ' ') return {named("space", 0, ' '), 1};
    const tal_utf8_char c = tal_utf8_first(text);
    // A character whose bytes have not all arrived: `used` stays 0 and `next_event` reads on. If
    // nothing follows, one byte is dropped as "unknown".
    if (c.cut) return {named("unknown")};
    return {named("", 0, c.code), c.bytes};
}

screen_event mouse_report(const int* numbers, char end) {
    constexpr const char* buttons[] = {"left", "middle", "right", "none"};
    // The low two bits are the button, the next three the modifiers, then 32 for movement and 64
    // for the wheel. With 20, the button is 20 % 4 = 0, left, and the modifiers 20 / 4 % 8 = 5,
    // shift and ctrl. Positions arrive counted from 1.
    const int bits = numbers[0];
    screen_event e;
    e.kind = screen_event::mouse;
    e.name = bits & 32 ? "move" : "";
    e.mod = bits / 4 % 8;
    e.x = numbers[1] - 1, e.y = numbers[2] - 1;
    e.button = end == 'm' ? "release" : bits & 64 ? (bits % 4 ? "wheel_down" : "wheel_up") : buttons[bits % 4];
    return e;
}

decoded first_key(std::string_view text) {
    if (text[0] != '\033') return plain_key(text);
    if (text.size() == 1) return {named("esc")};
    if (text[1] == '[' || text[1] == 'O') {
        const tal_term_sequence sent = tal_term_read_sequence(text);
        // If the sequence stays unfinished, only the Esc is taken, and the bytes after it are read
        // as keys of their own.
        if (!sent.bytes) return {named("esc")};
        return {sent.key == "mouse" ? mouse_report(sent.numbers, sent.end) : named(std::string(sent.key), sent.mod),
                sent.bytes};
    }
    // Esc before another key means alt. The key is decoded without the Esc, so `used` must grow by
    // one to cover it.
    decoded key = plain_key(text.substr(1));
    key.event.mod |= tal_term_sequence::alt;
    if (key.used) ++key.used;
    else key.event = named("esc");
    return key;
}

} // namespace

bool q_screen::wait(int64_t ms) {
    if (!terminal) return true;
    // A fixed end, so that a wait broken off by a signal goes on for the time that remains, not
    // from the start.
    const int64_t until = tal_monotonic_ns() / 1'000'000 + ms;
    for (;;) {
        const int64_t left = until - tal_monotonic_ns() / 1'000'000;
        pollfd input{STDIN_FILENO, POLLIN, 0};
        const int ready = poll(&input, 1, ms < 0 ? -1 : int(std::clamp<int64_t>(left, 0, INT32_MAX)));
        if (ready >= 0) return ready > 0;
        if (errno != EINTR || tal_interrupted()) return false;
        // False makes `next_event` look at `resized` once more before it gives up.
        if (follow_terminal()) return false;
    }
}

bool q_screen::fill() {
    char bytes[most_unread];
    const size_t room = most_unread - unread.size();
    const ssize_t n = read(terminal ? STDIN_FILENO : in.get(), bytes, room);
    if (n > 0) unread.append(bytes, size_t(n));
    return n > 0;
}

std::optional<screen_event> q_screen::next_event(int64_t ms) {
    const auto after_resize = [&] {
        resized = false;
        screen_event e;
        e.kind = screen_event::resize;
        e.width = width, e.height = height;
        return e;
    };
    if (resized) return after_resize();
    // Bytes already read are served before any waiting, so keys that arrived together come out one
    // per call.
    if (unread.empty() && !(wait(ms) && fill())) {
        if (resized) return after_resize();
        return std::nullopt;
    }
    decoded key = first_key(unread);
    while (!key.used && unread.size() < most_unread && wait(more_within_ms) && fill()) key = first_key(unread);
    // For a lone Esc `used` is still 0 after the 50 ms, and `instead` removes its one byte.
    // Something is always removed, so the same bytes can't come back for ever.
    unread.erase(0, key.used ? key.used : key.instead);
    return std::move(key.event);
}

std::vector<std::string> q_screen_wrap(std::string_view text, int64_t width) {
    std::vector<std::string> lines;
    std::string line, word;
    int64_t line_width = 0, word_width = 0;
    const auto end_line = [&] {
        lines.push_back(std::move(line));
        // A moved-from string has no guaranteed content, so it is cleared before it is used again.
        line.clear();
        line_width = 0;
    };
    const auto place_word = [&] {
        if (word.empty()) return;
        // The 1 is for the blank between words: at width 10, "hello" and "world" need 5 + 1 + 5 =
        // 11 and are parted. Runs of blanks shrink to one, as an empty word places nothing.
        if (!line.empty() && line_width + 1 + word_width > width) end_line();
        if (!line.empty()) line += ' ', ++line_width;
        line += word;
        line_width += word_width;
        word.clear();
        word_width = 0;
    };
    while (!text.empty()) {
        const tal_term_char c = tal_term_first(text);
        const std::string_view bytes = text.substr(0, c.bytes);
        text.remove_prefix(c.bytes);
        if (bytes == " " || bytes == "\n") {
            place_word();
            if (bytes == "\n") end_line();
            continue;
        }
        // Breaks a word that is wider than a line: at width 4, "abcdefghij" becomes "abcd", "efgh"
        // and "ij".
        if (word_width + c.columns > width) place_word();
        word += bytes;
        word_width += c.columns;
    }
    place_word();
    // An empty text still gives one empty line, while a newline at the very end adds none.
    if (!line.empty() || lines.empty()) end_line();
    return lines;
}

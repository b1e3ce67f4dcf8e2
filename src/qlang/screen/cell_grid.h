// A terminal, or two files in its place, as a grid of character cells: q writes cells into a grid at the back, and
// `present` sends those that differ from what the terminal shows. Keys and mouse come as events. There is one session
// at a time; it gives the terminal back when it ends, however that is.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/file.h"

// A style is a sum: 0 for the terminal's own colour or 1 + a number of the palette, or a colour of 24 bits, and marks.
enum : uint64_t {
    SCREEN_PALETTE = 0x1ff,
    SCREEN_RGB = 1 << 9,
    SCREEN_BOLD = uint64_t(1) << 40,
    SCREEN_UNDERLINE = uint64_t(1) << 41,
    SCREEN_REVERSE = uint64_t(1) << 42,
    SCREEN_ITALIC = uint64_t(1) << 43,
    SCREEN_BLINK = uint64_t(1) << 44,
    SCREEN_DIM = uint64_t(1) << 45,
};
enum : int { SCREEN_INPUT_ESC = 1, SCREEN_INPUT_ALT = 2, SCREEN_INPUT_MOUSE = 4 };
enum : int { SCREEN_MONO, SCREEN_16_COLORS, SCREEN_256_COLORS, SCREEN_TRUECOLOR };

struct screen_cell {
    uint32_t code = ' ';
    uint64_t front = 0, back = 0;    // styles
    std::array<uint32_t, 3> marks{}; // on top of the character
    bool operator==(const screen_cell&) const = default;
};

struct screen_event {
    enum kind_of : uint8_t { none, key, mouse, resize } kind = none;
    std::string name;                     // of a key without a character, or of what the mouse did
    uint32_t code = 0;                    // the character
    int mod = 0;                          // shift 1, alt 2, ctrl 4
    std::optional<int64_t> x, y;          // of the mouse
    std::optional<int64_t> width, height; // after a resize
    const char* button = "";
};

class q_screen {
public:
    static std::unique_ptr<q_screen> on_terminal(); // null where standard input or output is none
    static std::unique_ptr<q_screen> on_files(const std::string& in, const std::string& out, int width, int height);
    ~q_screen();

    int width = 0, height = 0;
    int64_t cursor_x = -1, cursor_y = -1; // outside the grid it is hidden
    int output_mode = SCREEN_16_COLORS;
    int detected_mode = SCREEN_16_COLORS;
    bool repaint = true; // the next `present` sends every cell

    const std::vector<screen_cell>& cells() const { return back; }
    void set(int64_t x, int64_t y, const screen_cell& cell); // nothing outside the grid
    void clear();
    void present();
    void send(std::string_view bytes); // at once
    int set_input_mode(int mode);      // answers the one before
    int64_t milliseconds() const;      // since it was opened

    // Waits so long for an event, without an end when negative. Nothing when none came, or after an interrupt.
    std::optional<screen_event> next_event(int64_t ms);

private:
    q_screen() = default;
    void open(int width, int height);
    void resize(int width, int height);
    bool follow_terminal(); // takes its size when that has changed
    void send_styles(uint64_t front, uint64_t back);
    void send_color(uint64_t style, bool background);
    void flush();

    bool wait(int64_t ms);
    bool fill();

    bool terminal = false;
    tal_file in, out; // for files
    int input_mode = 0;
    bool resized = false;
    int64_t started = 0;
    std::vector<screen_cell> back, shown; // what was written, what the terminal shows
    std::string unsent;
    std::string unread; // bytes of keys that have not been asked for
};

// Lines of at most so many columns, parted at blanks where that can be.
std::vector<std::string> q_screen_wrap(std::string_view text, int64_t width);

void q_termbox_register();

// The grid of cells and what is sent of it. The cursor is moved only to where it is not, and a style is sent only when
// it changes; all of one `present` leaves in one write.
#include "qlang/screen/cell_grid.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <unistd.h>

#include "qlang/show/console.h"
#include "qlang/values/type_letters.h"
#include "runtime/characters.h"
#include "runtime/os.h"
#include "runtime/terminal_mode.h"
#include "runtime/utf8.h"

namespace {

constexpr std::string_view mouse_on = "\033[?1000h\033[?1002h\033[?1003h\033[?1006h";
// The four modes of `mouse_on`, switched off in the reverse order.
constexpr std::string_view mouse_off = "\033[?1006l\033[?1003l\033[?1002l\033[?1000l";

// Put into `shown` for the column that a wide character covers. No drawable cell has this code, so
// once the wide character goes, that column differs and is drawn again.
constexpr uint32_t right_half = UINT32_MAX; // of a wide character, on the terminal

struct rgb {
    int red, green, blue;
};

// The 16 named colours, then a cube of 6 by 6 by 6, then greys.
constexpr rgb palette(int i) {
    // The rule for bits below would make 7 a dark grey and 8 black, so these two are given by
    // hand.
    if (i == 7) return {192, 192, 192};
    if (i == 8) return {128, 128, 128};
    if (i < 16) {
        const int level = i < 8 ? 128 : 255;
        return {i & 1 ? level : 0, i & 2 ? level : 0, i & 4 ? level : 0};
    }
    constexpr int cube[] = {0, 95, 135, 175, 215, 255};
    // 208 is 192 into the cube: 192 / 36 = 5, 192 / 6 % 6 = 2 and 192 % 6 = 0, which gives 255,
    // 135, 0.
    if (i < 232) return {cube[(i - 16) / 36], cube[(i - 16) / 6 % 6], cube[(i - 16) % 6]};
    const int grey = 8 + 10 * (i - 232);
    return {grey, grey, grey};
}

// Looks through the first `colors` entries for the least squared distance. Of equally near ones
// the lowest index wins, so black becomes 0 and not 16.
int nearest(const rgb& color, int colors) {
    int best = 0, least = INT32_MAX;
    for (int i = 0; i < colors; ++i) {
        const rgb p = palette(i);
        const int red = p.red - color.red, green = p.green - color.green, blue = p.blue - color.blue;
        const int distance = red * red + green * green + blue * blue;
        if (distance < least) best = i, least = distance;
    }
    return best;
}

// 0 for what has no cell of its own: what commands the terminal, and what goes on top of the character before it.
int columns_of(uint32_t code) {
    // ASCII needs no lookup: one column if printable, none for controls and DEL.
    if (code < 0x80) return code >= ' ' && code < 0x7f;
    const tal_char_info known = tal_char_of(code);
    return known.kind == tal_char_kind::control ? 0 : known.columns;
}

// A variable that is not set counts as one without the part.
bool has(const char* name, std::string_view part) {
    const char* value = getenv(name);
    return value && std::string_view(value).find(part) != std::string_view::npos;
}

int colors_of_terminal() {
    if (!q_console_color(true)) return SCREEN_MONO;
    const std::string_view depth = getenv("COLORTERM") ? getenv("COLORTERM") : "";
    if (depth == "truecolor" || depth == "24bit") return SCREEN_TRUECOLOR;
    return has("TERM", "256color") ? SCREEN_256_COLORS : SCREEN_16_COLORS;
}

} // namespace

// Null if the terminal cannot be opened. `terminal` has to be set before `open`, which chooses by
// it how drawing begins.
std::unique_ptr<q_screen> q_screen::on_terminal() {
    if (!tal_term_open()) return nullptr;
    std::unique_ptr<q_screen> screen(new q_screen);
    int lines, columns;
    tal_term_size(&lines, &columns);
    screen->terminal = true;
    screen->open(columns, lines);
    return screen;
}

std::unique_ptr<q_screen> q_screen::on_files(const std::string& in, const std::string& out, int width, int height) {
    std::unique_ptr<q_screen> screen(new q_screen);
    screen->in = tal_file_open(in.c_str(), TAL_FILE_READ);
    if (screen->in) screen->out = tal_file_open(out.c_str(), TAL_FILE_WRITE | TAL_FILE_CREATE);
    // `out` is also empty when `in` could not be opened, so one test covers both files. What an
    // earlier run left in the output is cut off here.
    if (!screen->out || ftruncate(screen->out.get(), 0) != 0) return nullptr;
    screen->open(width, height);
    return screen;
}

void q_screen::open(int columns, int lines) {
    started = tal_monotonic_ns();
    output_mode = detected_mode = colors_of_terminal();
    resize(columns, lines);
    if (terminal) tal_term_draw_begin();
    else send(tal_term_draw_on);
}

// What was gathered but not yet flushed is dropped, so that only the sequences that restore the
// terminal still go out.
q_screen::~q_screen() {
    if (!terminal && !out) return; // it was never open
    unsent.clear();
    if (input_mode & SCREEN_INPUT_MOUSE) send(mouse_off);
    if (terminal) tal_term_draw_end();
    else send(tal_term_draw_off);
}

// Keeps the top left part that both sizes share. `width` and `height` must hold the old size until
// the copy is done, as they give the old rows' places.
void q_screen::resize(int columns, int lines) {
    std::vector<screen_cell> grid(size_t(columns) * lines);
    for (int y = 0; y < std::min(lines, height); ++y)
        std::copy_n(back.begin() + y * width, std::min(columns, width), grid.begin() + y * columns);
    // Blank cells here do not say what the terminal shows, hence `repaint`: without it, blank
    // cells of the grid would be skipped and old text would stay.
    shown.assign(grid.size(), {});
    back = std::move(grid);
    width = columns;
    height = lines;
    repaint = true;
}

// Cells outside the grid are dropped silently, so callers may draw over the edge.
void q_screen::set(int64_t x, int64_t y, const screen_cell& cell) {
    if (x >= 0 && x < width && y >= 0 && y < height) back[size_t(y * width + x)] = cell;
}

void q_screen::clear() { std::fill(back.begin(), back.end(), screen_cell{}); }

int64_t q_screen::milliseconds() const { return (tal_monotonic_ns() - started) / 1'000'000; }

void q_screen::flush() {
    const std::string_view text = unsent;
    const int to = terminal ? STDOUT_FILENO : out.get();
    // One write may take just a part, so it goes on from there, and again after a signal. On
    // another error the rest is given up, and `unsent` is emptied all the same.
    for (size_t done = 0; done < text.size();) {
        const ssize_t n = write(to, text.data() + done, text.size() - done);
        if (n < 0 && errno != EINTR) break;
        done += n > 0 ? size_t(n) : 0;
    }
    unsent.clear();
}

void q_screen::send(std::string_view bytes) {
    unsent += bytes;
    flush();
}

// Returns the mode before. The terminal hears of it only if the mouse bit changed.
int q_screen::set_input_mode(int mode) {
    const int before = std::exchange(input_mode, mode);
    if ((before ^ mode) & SCREEN_INPUT_MOUSE) send(mode & SCREEN_INPUT_MOUSE ? mouse_on : mouse_off);
    return before;
}

void q_screen::send_color(uint64_t style, bool background) {
    // Palette colours are stored one higher, so 0 means none: it becomes -1, adds nothing below,
    // and the reset in `send_styles` leaves the terminal's own colour.
    int index = int(style & SCREEN_PALETTE) - 1;
    const std::string extended = background ? ";48;" : ";38;";
    if (style & SCREEN_RGB) {
        const rgb color{int(style >> 26 & 255), int(style >> 18 & 255), int(style >> 10 & 255)};
        if (output_mode == SCREEN_TRUECOLOR) {
            unsent += extended + "2;" + std::to_string(color.red) + ";" + std::to_string(color.green) + ";" +
                      std::to_string(color.blue);
            return;
        }
        index = nearest(color, output_mode == SCREEN_16_COLORS ? 16 : 256);
    } else if (index < 0 || index > 255) {
        return;
    } else if (output_mode == SCREEN_16_COLORS && index >= 16) {
        // 208, which is 255, 135, 0, is nearest to 11, which is 255, 255, 0.
        index = nearest(palette(index), 16);
    }
    // The first 16 have short codes: 0 to 7 give 30 to 37, 8 to 15 give 90 to 97, and a background
    // is 10 more. So 11 is sent as 93, or 103 behind the text.
    if (index >= 16) unsent += extended + "5;" + std::to_string(index);
    else unsent += ";" + std::to_string((index < 8 ? 30 + index : 82 + index) + (background ? 10 : 0));
}

void q_screen::send_styles(uint64_t front, uint64_t background) {
    // Starts with a reset, as marks of the style before would otherwise stay on. Each part then
    // brings its own semicolon: bold with palette colour 1 gives `0;1;31`.
    unsent += "\033[0";
    constexpr struct {
        uint64_t mark;
        const char* code;
    } marks[] = {{SCREEN_BOLD, ";1"},   {SCREEN_UNDERLINE, ";4"}, {SCREEN_REVERSE, ";7"},
                 {SCREEN_ITALIC, ";3"}, {SCREEN_BLINK, ";5"},     {SCREEN_DIM, ";2"}};
    for (const auto& [mark, code] : marks)
        if ((front | background) & mark) unsent += code;
    if (output_mode != SCREEN_MONO) {
        send_color(front, false);
        send_color(background, true);
    }
    unsent += 'm';
}

// True if the size had changed. `resized` stays set for others to see.
bool q_screen::follow_terminal() {
    int lines, columns;
    tal_term_size(&lines, &columns);
    if (lines == height && columns == width) return false;
    resize(columns, lines);
    return resized = true;
}

void q_screen::present() {
    if (terminal) {
        // Comes first, as the loops below run over the new size.
        follow_terminal();
        // Somebody else may have drawn while we were stopped.
        if (tal_term_was_changed()) {
            repaint = true;
            if (input_mode & SCREEN_INPUT_MOUSE) unsent += mouse_on;
        }
    }
    const auto move = [&](int64_t x, int64_t y) {
        unsent += "\033[" + std::to_string(y + 1) + ";" + std::to_string(x + 1) + "H";
    };
    // Zero fits the terminal at the start, because each `present` ends with a reset.
    uint64_t front = 0, background = 0; // the styles in force
    for (int y = 0; y < height; ++y) {
        // Unknown at the start of each row, so the first cell drawn there is preceded by a move.
        int at = -1; // the cursor's column, where it is known
        for (int x = 0; x < width; ++x) {
            screen_cell *from = &back[size_t(y) * width + x], *to = &shown[size_t(y) * width + x];
            // A wide character in the last column has no room for its right half, so it gets one
            // cell, as does a code without columns. In both cases `columns` differs from `cells`
            // and a space is sent instead.
            const int columns = columns_of(from->code), cells = columns == 2 && x + 1 < width ? 2 : 1;
            const int next = x + cells;
            // Skipping leaves `at` behind, so the next cell that is drawn sees a difference and
            // moves the cursor. The cell under a wide character's right half is passed over too.
            if (!repaint && *from == *to) {
                x = next - 1;
                continue;
            }
            if (at != x) move(x, y);
            if (from->front != front || from->back != background) {
                front = from->front, background = from->back;
                send_styles(front, background);
            }
            unsent += columns == cells ? tal_utf8_text(from->code) : " ";
            for (const uint32_t mark : from->marks)
                if (mark && columns == cells) unsent += tal_utf8_text(mark);
            *to = *from;
            if (cells == 2) to[1].code = right_half;
            x = next - 1;
            at = next < width ? next : -1;
        }
    }
    repaint = false;
    unsent += "\033[0m";
    // A cursor placed outside the grid is hidden.
    const bool visible = cursor_x >= 0 && cursor_x < width && cursor_y >= 0 && cursor_y < height;
    if (visible) move(cursor_x, cursor_y);
    unsent += visible ? "\033[?25h" : "\033[?25l";
    flush();
}

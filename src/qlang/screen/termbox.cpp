// The natives behind `.termbox`: one session at a time, drawn on and asked for events from q. An error that nobody
// traps ends it before it is shown.
#include <algorithm>

#include "interpreter/function.h"
#include "qlang/io/files/named_files.h"
#include "qlang/screen/cell_grid.h"
#include "qlang/show/console.h"
#include "qlang/values/globals.h"
#include "qlang/values/tables.h"
#include "runtime/characters.h"
#include "runtime/interrupt.h"
#include "runtime/os.h"
#include "runtime/utf8.h"
#include "vec/dict.h"
#include "vec/named_values.h"

namespace {

// The one session of the process; null means none is open. `checked` refuses the natives marked
// `needs_session` while this is null, so their bodies use it without a test. `clock` and `beep`
// run without a session and have to test it themselves.
std::unique_ptr<q_screen> screen;

// Resetting a null pointer does nothing, so `shutdown` and the console's hook may both call this,
// in either order and more than once.
void close_session() { screen.reset(); }

bool read_int(const tal_t* x, int64_t* out) { return q_type_is_int_atom(x) && q_type_strict_i64(x, out); }

// The surrogates d800 to dfff are no characters of their own and have no UTF-8 form. Code 0 passes
// here; `set_cells` turns it away itself.
bool is_character(int64_t code) { return code >= 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff); }

// A char or a code point.
bool read_character(const tal_t* x, int64_t* out) {
    // A char is one byte, and from 0x80 on it would be just a piece of a UTF-8 sequence. `out` is
    // written even then, so it counts only after true.
    if (x->type == -TAL_CHARV) return *out = x->u8, *out < 0x80;
    return read_int(x, out) && is_character(*out);
}

// ---- the session ----

ref init(tal_t** args, int64_t n) {
    // A session must be shut down before the next can open; otherwise the new one would replace it
    // while it still holds the terminal.
    if (screen) return q_err(Q_ERR_DOMAIN);
    if (n == 0 || (n == 1 && tal_is_null(args[0]))) {
        screen = q_screen::on_terminal();
    } else if (n == 4) {
        // Sizes are compared as 64 bits before they are narrowed to int. The limit keeps a grid to
        // 4096 * 4096 = 16,777,216 cells.
        const std::string in = q_io_path_operand(args[0]), out = q_io_path_operand(args[1]);
        int64_t width, height;
        if (in.empty() || out.empty() || !read_int(args[2], &width) || !read_int(args[3], &height) || width < 1 ||
            height < 1 || width > 4096 || height > 4096)
            return q_err(Q_ERR_TYPE);
        screen = q_screen::on_files(in, out, int(width), int(height));
    } else {
        return q_err(Q_ERR_RANK);
    }
    return screen ? tal_null() : q_err(Q_ERR_OS);
}

ref shutdown(tal_t**, int64_t) {
    close_session();
    return tal_null();
}

ref size_of(tal_t**, int64_t) {
    const int64_t size[] = {screen->width, screen->height};
    return tal_vec_from_raw(TAL_I64, size, 2);
}

ref clear(tal_t**, int64_t) {
    screen->clear();
    return tal_null();
}

ref present(tal_t**, int64_t) {
    screen->present();
    return tal_null();
}

ref invalidate(tal_t**, int64_t) {
    screen->repaint = true;
    return tal_null();
}

// The position isn't held against the grid, since one outside it is the way to hide the cursor.
ref set_cursor(tal_t** args, int64_t) {
    int64_t x, y;
    if (!read_int(args[0], &x) || !read_int(args[1], &y)) return q_err(Q_ERR_TYPE);
    screen->cursor_x = x, screen->cursor_y = y;
    return tal_null();
}

ref set_input_mode(tal_t** args, int64_t) {
    int64_t mode;
    if (!read_int(args[0], &mode)) return q_err(Q_ERR_TYPE);
    return tal_i64(screen->set_input_mode(int(mode)));
}

ref set_output_mode(tal_t** args, int64_t) {
    int64_t mode;
    if (!read_int(args[0], &mode) || mode < SCREEN_MONO || mode > SCREEN_TRUECOLOR) return q_err(Q_ERR_TYPE);
    // Cells hold styles, not the bytes sent for them, so a new mode changes none of them. Without
    // a full repaint `present` would find no difference and leave the old colours standing.
    screen->repaint = true;
    return tal_i64(std::exchange(screen->output_mode, int(mode)));
}

// Answers what was detected, so a mode chosen with `set_output_mode` makes no difference here.
ref has_truecolor(tal_t**, int64_t) { return tal_bool(screen->detected_mode == SCREEN_TRUECOLOR); }
ref clock(tal_t**, int64_t) { return tal_i64(screen ? screen->milliseconds() : 0); }

// ---- drawing ----

ref set_cell(tal_t** args, int64_t) {
    // All five arguments are read before the grid is touched, so a wrong type changes nothing.
    int64_t x, y, code, front, back;
    if (!read_int(args[0], &x) || !read_int(args[1], &y) || !read_character(args[2], &code) ||
        !read_int(args[3], &front) || !read_int(args[4], &back))
        return q_err(Q_ERR_TYPE);
    screen->set(x, y, {uint32_t(code), uint64_t(front), uint64_t(back)});
    return tal_null();
}

// A number for each of many cells: an atom stands for all.
struct lane {
    // Borrowed from the arguments of the native, which outlive the call; a lane must not be kept
    // beyond it.
    const tal_t* from = nullptr;
    bool open(const tal_t* x) { return from = x, q_type_is_int_atom(x) || q_type_is_int_vec(x); }
    bool is_vector() const { return from->type >= 0; }
    int64_t at(int64_t i) const { return is_vector() ? q_type_ivec_get(from, i) : q_type_as_i64(from); }
};

// The character of cell i; -1 for what is none.
int64_t character_at(tal_t* x, int64_t i) {
    // `set_cells` has already refused bytes from 0x80 on, so a byte is its own code point.
    // Integers come back as they are, and the caller judges them. An item of a list must be a text
    // of exactly one code point: "é" in two bytes gives 0xe9, "ab" gives -1.
    if (x->type == TAL_CHARV) return tal_data<uint8_t>(x)[i];
    if (x->type != TAL_LIST) return x->type < 0 ? q_type_as_i64(x) : q_type_ivec_get(x, i);
    std::string_view text;
    if (!q_text_of(tal_items(x)[i], &text) || text.empty()) return -1;
    const tal_utf8_char c = tal_utf8_first(text);
    return c.valid && c.bytes == text.size() ? c.code : -1;
}

ref set_cells(tal_t** args, int64_t) {
    lane x, y, front, back;
    tal_t* const characters = args[2];
    int64_t one;
    const bool is_one = characters->type < 0;
    if (!x.open(args[0]) || !y.open(args[1]) || !front.open(args[3]) || !back.open(args[4])) return q_err(Q_ERR_TYPE);
    if (is_one ? !read_character(characters, &one)
               : characters->type != TAL_CHARV && characters->type != TAL_LIST && !q_type_is_int_vec(characters))
        return q_err(Q_ERR_TYPE);
    // The count comes from x if that is a vector, else from y, else from the characters. With x 0
    // 1 2, y 5 and one "-", n is 3 and the cells (0,5), (1,5) and (2,5) are written. Styles never
    // set the count: a vector of them must have n items.
    const int64_t n = x.is_vector() ? x.from->len : y.is_vector() ? y.from->len : is_one ? 1 : characters->len;
    for (const lane& l : {x, y, front, back})
        if (l.is_vector() && l.from->len != n) return q_err(Q_ERR_LENGTH);
    if (!is_one && characters->len != n) return q_err(Q_ERR_LENGTH);
    if (characters->type == TAL_CHARV &&
        std::ranges::any_of(items<uint8_t>(characters), [](uint8_t byte) { return byte >= 0x80; }))
        return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < n; ++i) {
        const int64_t code = is_one ? one : character_at(characters, i);
        // Lists and integer vectors are judged cell by cell while drawing, so after an error the
        // cells before the bad one stay written in the grid.
        if (!is_character(code) || code == 0) return q_err(Q_ERR_TYPE);
        screen->set(x.at(i), y.at(i), {uint32_t(code), uint64_t(front.at(i)), uint64_t(back.at(i))});
    }
    return tal_null();
}

// The style of the i-th character of a text.
uint64_t style_at(const tal_t* style, int64_t i) {
    // An atom styles the whole text. Characters beyond the end of a vector get 0, the terminal's
    // own colour.
    if (q_type_is_int_atom(style)) return uint64_t(q_type_as_i64(style));
    return q_type_is_int_vec(style) && i < style->len ? uint64_t(q_type_ivec_get(style, i)) : 0;
}

void put_text(int64_t x, int64_t y, std::string_view text, const tal_t* front, const tal_t* back, int64_t limit) {
    // `i` counts code points, marks included, so a vector of styles has to have an item for each
    // mark too. A text that starts left of the grid is clipped: at x -2, "hello" shows "llo" from
    // column 0, because `set` drops the first two.
    int64_t i = 0;
    const auto next = [&] {
        const tal_utf8_char c = tal_utf8_first(text);
        text.remove_prefix(c.bytes);
        ++i;
        return c;
    };
    while (!text.empty() && x < limit) {
        // Measured before `next` cuts the character off the text; afterwards this would be the
        // width of its successor.
        const int columns = tal_term_first(text).columns;
        screen_cell cell{.front = style_at(front, i), .back = style_at(back, i)};
        cell.code = next().code;
        // Characters without a width of their own go on top of this cell. Those beyond the third
        // are still taken off the text, though not kept, or they would start a cell of their own.
        for (size_t marks = 0; tal_shown_first(text) && !tal_term_first(text).columns;) {
            const uint32_t mark = next().code;
            if (marks < cell.marks.size()) cell.marks[marks++] = mark;
        }
        screen->set(x, y, cell);
        x += columns;
    }
}

ref print(tal_t** args, int64_t n) {
    if (n != 5 && n != 7) return q_err(Q_ERR_RANK);
    int64_t x, y, width = 0;
    std::string_view text;
    const auto is_style = [](const tal_t* s) { return q_type_is_int_atom(s) || q_type_is_int_vec(s); };
    if (!read_int(args[0], &x) || !read_int(args[1], &y) || !is_style(args[2]) || !is_style(args[3]) ||
        !q_text_of(args[4], &text))
        return q_err(Q_ERR_TYPE);
    int64_t limit = INT64_MAX;
    if (n == 7) {
        if (!read_int(args[5], &width) || width < 0 || args[6]->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
        const std::string_view align = tal_sym_text(args[6]->i64);
        // With width 10 and a text of 4 columns, 6 are left over: "right" moves x by 6, "centre"
        // by 3. A text wider than the field leaves 0, starts at x and is cut at `limit`.
        const int64_t left_over = std::max<int64_t>(0, width - tal_term_visual_width(text));
        limit = x + width;
        if (align == "right") x += left_over;
        else if (align == "centre" || align == "center") x += left_over / 2;
        else if (align != "left") return q_err(Q_ERR_TYPE);
    }
    put_text(x, y, text, args[2], args[3], limit);
    return tal_null();
}

ref show(tal_t** args, int64_t n) {
    if (n != 1 && n != 3) return q_err(Q_ERR_RANK);
    // `front` and `back` only borrow from it, so it has to live until the function returns.
    const ref plain = tal_i64(0);
    tal_t *front = n == 3 ? args[1] : plain.get(), *back = n == 3 ? args[2] : plain.get();
    for (const tal_t* style : {front, back})
        if (!q_type_is_int_atom(style) && !q_type_is_int_vec(style) && style->type != TAL_LIST)
            return q_err(Q_ERR_TYPE);
    std::string_view text;
    if (q_text_of(args[0], &text)) {
        put_text(0, 0, text, front, back, INT64_MAX);
        return tal_null();
    }
    if (args[0]->type != TAL_LIST) return q_err(Q_ERR_TYPE);
    // For rows, a vector of integers holds one style per row, unlike in `print`, where it holds
    // one per character. A list can hold a vector for each row, which `put_text` then applies
    // character by character.
    const auto style_of_row = [](tal_t* style, int64_t i) {
        return tal_is_atom(style) || i >= style->len ? share(style) : collection_elem(style, i);
    };
    // Rows below the grid are not looked at, not even for their type.
    for (int64_t i = 0; i < std::min<int64_t>(args[0]->len, screen->height); ++i) {
        if (!q_text_of(tal_items(args[0])[i], &text)) return q_err(Q_ERR_TYPE);
        const ref row_front = style_of_row(front, i), row_back = style_of_row(back, i);
        put_text(0, i, text, row_front, row_back, INT64_MAX);
    }
    return tal_null();
}

// ---- tables and dictionaries ----

ref cells(tal_t**, int64_t) {
    const std::vector<screen_cell>& grid = screen->cells();
    ref columns[5];
    for (ref& column : columns) {
        column = tal_vec_of_len(TAL_I64, int64_t(grid.size()));
        if (column.failed()) return std::move(column);
    }
    for (size_t i = 0; i < grid.size(); ++i) {
        // The grid is stored row by row: at width 80, cell 165 is x 5, y 2. The marks on top of a
        // character are left out.
        const int64_t row[] = {int64_t(i) % screen->width, int64_t(i) / screen->width, grid[i].code,
                               int64_t(grid[i].front), int64_t(grid[i].back)};
        for (int k = 0; k < 5; ++k) tal_data<int64_t>(columns[k])[i] = row[k];
    }
    return q_table_of({"x", "y", "ch", "fg", "bg"}, columns);
}

// This order is also that of `out` in `event_values` and of the column types in `events`; a new
// field has to go into all three at the same place.
constexpr auto event_fields = {"kind", "name", "ch", "mod", "x", "y", "button", "w", "h"};

// An event as q sees it, field by field.
void event_values(const std::optional<screen_event>& event, ref* out) {
    // Indexed by `kind_of`, so it must keep the order of that enum.
    static constexpr const char* kinds[] = {"none", "key", "mouse", "resize"};
    const screen_event e = event.value_or(screen_event{});
    const auto symbol = [](std::string_view text) { return tal_sym(tal_sym_intern(text)); };
    const auto number = [](const std::optional<int64_t>& x) { return x ? tal_i64(*x) : tal_typed_null(-TAL_I64); };
    std::string name = e.name;
    // A key without a name is called by its character. Other events fall back on their kind, so a
    // press of a mouse button is named "mouse" and a movement keeps "move".
    if (name.empty() && e.kind != screen_event::key) name = kinds[e.kind];
    if (name.empty()) name = tal_utf8_text(e.code);
    out[0] = symbol(kinds[e.kind]);
    out[1] = symbol(name);
    // A char below 128 and an integer above, with a blank for no character at all. Because of this
    // mix the column in `events` is a list rather than a vector.
    out[2] = e.code < 128 ? tal_char(e.code ? char(e.code) : ' ') : tal_i64(e.code);
    // With no event this is null, which sets it apart from a key pressed without modifiers, where
    // it is 0.
    out[3] = event ? tal_i64(e.mod) : tal_typed_null(-TAL_I64);
    out[4] = number(e.x);
    out[5] = number(e.y);
    out[6] = symbol(e.button);
    out[7] = number(e.width);
    out[8] = number(e.height);
}

ref peek_event(tal_t** args, int64_t) {
    int64_t ms;
    if (!read_int(args[0], &ms)) return q_err(Q_ERR_TYPE);
    const std::optional<screen_event> event = screen->next_event(ms);
    // `next_event` returns nothing both for a timeout and for an interrupt. Only this test tells
    // them apart; a timeout goes on to give a dictionary of kind "none".
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    ref fields[9];
    event_values(event, fields);
    named_value named[9];
    for (int k = 0; k < 9; ++k) named[k] = {event_fields.begin()[k], std::move(fields[k])};
    return named_values(named);
}

ref events(tal_t** args, int64_t) {
    // A limit per call, so that input which never pauses cannot keep q in the loop. What is left
    // waits for the next call.
    constexpr int most = 256;
    int64_t ms;
    if (!read_int(args[0], &ms)) return q_err(Q_ERR_TYPE);
    ref columns[9];
    int k = 0;
    // Typed from the start, so that a call without events still gives a table with the right
    // columns.
    for (int8_t type : {TAL_SYM, TAL_SYM, TAL_LIST, TAL_I64, TAL_I64, TAL_I64, TAL_SYM, TAL_I64, TAL_I64})
        columns[k++] = type == TAL_LIST ? tal_list_new(0) : tal_vec_new(type, 0);
    for (int n = 0; n < most; ++n) {
        // Only the first event is waited for. The rest are taken with a wait of 0, as far as they
        // are there already.
        const std::optional<screen_event> event = screen->next_event(n ? 0 : ms);
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
        if (!event) break;
        ref fields[9];
        event_values(event, fields);
        for (k = 0; k < 9; ++k) {
            columns[k] = columns[k]->type == TAL_LIST ? tal_list_push(std::move(columns[k]), std::move(fields[k]))
                                                      : tal_vec_append(std::move(columns[k]), &fields[k]->i64);
            if (columns[k].failed()) return std::move(columns[k]);
        }
    }
    return q_table_of(event_fields, columns);
}

ref wrap(tal_t** args, int64_t) {
    int64_t width;
    std::string_view text;
    if (!read_int(args[0], &width) || width < 1 || !q_text_of(args[1], &text)) return q_err(Q_ERR_TYPE);
    ref lines = tal_list_new(0);
    for (const std::string& line : q_screen_wrap(text, width)) lines = tal_list_push(std::move(lines), tal_charv(line));
    return lines;
}

// Sounds the terminal's bell; the tone and its length are the terminal's. False while a tone is due to last.
ref beep(tal_t** args, int64_t) {
    int64_t frequency, duration;
    if (!read_int(args[0], &frequency) || !read_int(args[1], &duration)) return q_err(Q_ERR_TYPE);
    if (frequency < 0 || frequency > 32767 || duration < 0 || duration > 60'000) return q_err(Q_ERR_DOMAIN);
    // Kept across sessions. A beep of 200 ms at time 1000 makes calls before 1200 answer false,
    // and these neither sound nor prolong it.
    static int64_t sounding_until = 0;
    const int64_t now = tal_monotonic_ns() / 1'000'000;
    if (now < sounding_until) return tal_bool(false);
    sounding_until = now + duration;
    // Up to 36 nothing is sent, but the duration still counts, so such a call acts as a rest.
    if (frequency > 36) {
        if (screen) screen->send("\a");
        else q_console_write("\a", false);
    }
    return tal_bool(true);
}

// ---- the table of natives ----

constexpr int any = -1;
// The index of a row is the template argument of `checked`, which is why the table is constexpr.
// The functions marked `any` either ignore their arguments or test `n` on their own.
constexpr struct native {
    const char* name;
    int arguments; // `any`: the function counts them
    bool needs_session;
    tal_vary_fn run;
} natives[] = {
    {"init", any, false, init},
    {"shutdown", any, false, shutdown},
    {"size", any, true, size_of},
    {"clear", any, true, clear},
    {"present", any, true, present},
    {"invalidate", any, true, invalidate},
    {"set_cursor", 2, true, set_cursor},
    {"set_cell", 5, true, set_cell},
    {"set_cells", 5, true, set_cells},
    {"print", any, true, print},
    {"show", any, true, show},
    {"set_input_mode", 1, true, set_input_mode},
    {"set_output_mode", 1, true, set_output_mode},
    {"has_truecolor", any, true, has_truecolor},
    {"cells", any, true, cells},
    {"clock", any, false, clock},
    {"peek_event", 1, true, peek_event},
    {"events", 1, true, events},
    {"wrap", 2, false, wrap},
    {"beep", 2, false, beep},
};

// A native is a bare function pointer and can't carry its row, so each row gets an instance of its
// own. The count is checked before `run`, which lets functions with a fixed number index `args`
// freely.
template <int I>
ref checked(tal_t** args, int64_t n) {
    constexpr const native& self = natives[I];
    if (self.arguments != any && n != self.arguments) return q_err(Q_ERR_RANK);
    if (self.needs_session && !screen) return q_err(Q_ERR_DOMAIN);
    return self.run(args, n);
}

// `wrap` alone is bound without the restricted flag: it only computes lines and touches no
// terminal. `any` is -1, so the rank is raised to at least 1.
template <int... I>
void bind_all(std::integer_sequence<int, I...>) {
    (q_env_bind_native((std::string(".termbox.i.") + natives[I].name).c_str(),
                       tal_fn_vary(natives[I].name, natives[I].run == wrap ? 0 : TAL_FN_RESTRICTED, checked<I>),
                       std::max(natives[I].arguments, 1)),
     ...);
}

} // namespace

// The sequence is as long as the table, so a new row is bound without a change here. The hook lets
// the console end a session without going through `shutdown`.
void q_termbox_register() {
    bind_all(std::make_integer_sequence<int, int(std::size(natives))>());
    q_console_on_restore = close_session;
}

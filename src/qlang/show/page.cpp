// The display on a web page. A browser takes letters that its fixed font lacks from others, where they are as wide as
// they like, so they are told apart, with the columns that they have to fill.
#include "qlang/show/console.h"
#include "qlang/show/value_text.h"
#include "vec/vec.h"

namespace {

// Every fixed font has Latin, Greek and Cyrillic letters: those before U+0580.
bool in_fixed_font(char byte) { return uint8_t(byte) < 0xd6; }

// The end of the letters of other fonts that stand here. Words from right to left stay together, whatever stands between
// them, as far as their cell goes.
size_t end_of_run(std::string_view line, size_t at) {
    size_t end = at;
    for (bool right_to_left = false, between = false; at < line.size();) {
        const std::string_view letter = line.substr(at, tal_first_letter(line.substr(at)).bytes);
        if (letter == text_out::left_to_right || letter == "|" || letter == "\"") break;
        if (in_fixed_font(letter[0]) && !right_to_left) break;
        const bool turns = tal_has_right_to_left(letter);
        if (between && !turns && !in_fixed_font(letter[0])) break;
        between = in_fixed_font(letter[0]);
        right_to_left |= turns;
        at += letter.size();
        if (!between) end = at;
    }
    return end;
}

// Pieces of a line, each with its columns; 0 where the browser's own font will do.
ref in_pieces(std::string_view line) {
    ref pieces = tal_list_new(1);
    const auto add = [&](std::string_view text, int64_t columns) {
        if (text.empty() || pieces.failed()) return;
        ref width = tal_i64(columns), piece = tal_charv(text);
        pieces = tal_list_push(std::move(pieces), tal_list_of(width, piece));
    };
    while (!line.empty()) {
        size_t at = 0;
        while (at < line.size() && (in_fixed_font(line[at]) || line.substr(at).starts_with(text_out::left_to_right)))
            at += in_fixed_font(line[at]) ? 1 : text_out::left_to_right.size();
        add(line.substr(0, at), 0);
        line.remove_prefix(at);
        const std::string_view run = line.substr(0, end_of_run(line, 0));
        add(run, tal_text_width(run));
        line.remove_prefix(run.size());
    }
    return pieces;
}

} // namespace

ref q_fmt_page(tal_t* value) {
    ref lines = tal_list_new(0);
    if (q_fmt_shows_nothing(value)) return lines;
    const ref text = q_fmt_display_charv(value, q_console_pipe_on() ? text_look::terminal : text_look::classic);
    if (text.failed()) return text.share();
    for (std::string_view rest = chars_of(text); !rest.empty() && !lines.failed();) {
        const size_t end = rest.find('\n');
        lines = tal_list_push(std::move(lines), in_pieces(rest.substr(0, end)));
        rest.remove_prefix(end + 1);
    }
    return lines;
}

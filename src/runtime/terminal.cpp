// Bytes become keys, also those that a terminal sends in several; a key changes the line, the history's place or the
// suggestions. Then the line is drawn anew, in colours, with the cursor where it belongs.
#include "runtime/terminal.h"

#include <algorithm>
#include <cstdlib>
#include <set>
#include <unistd.h>
#include <utility>

#include "runtime/ascii.h"
#include "runtime/characters.h"
#include "runtime/terminal_keys.h"
#include "runtime/terminal_mode.h"

namespace {

enum : int { LEFT = 256, RIGHT, UP, DOWN, HOME, END_KEY, DELETE, WORD_LEFT, WORD_RIGHT, PASTE, PASTE_END };
constexpr int ctrl(char letter) { return letter & 31; }
constexpr int ESCAPE = 27, BACKSPACE = 127;

// Keys that a terminal sends in several bytes, and what they do while Alt or Ctrl is held.
constexpr struct {
    std::string_view name;
    int key, with_others;
} special_keys[] = {
    {"up", UP, UP},
    {"down", DOWN, DOWN},
    {"left", LEFT, WORD_LEFT},
    {"right", RIGHT, WORD_RIGHT},
    {"home", HOME, HOME},
    {"end", END_KEY, END_KEY},
    {"delete", DELETE, DELETE},
    {"paste", PASTE, PASTE},
    {"paste_end", PASTE_END, PASTE_END},
};

bool is_word(std::string_view letter) { return tal_name_end(letter, 0, true) == letter.size(); }

// Words with points between them, as names are.
size_t name_begin(std::string_view text, size_t end) {
    for (size_t at = end; at > 0; end = at) {
        at = tal_letter_before(text, at);
        if (text[at] != '.' && !is_word(text.substr(at, end - at))) break;
    }
    return end;
}

// What was pasted may hold characters that would command the terminal. They take no room and are not sent, and a byte
// that belongs to no character is one that looks so. A tab is as wide as any other character.
std::string drawable(std::string_view text) {
    std::string out;
    for (size_t bytes; !text.empty(); text.remove_prefix(bytes)) {
        bytes = is_ascii(text[0]) ? 1 : tal_utf8_first(text).bytes;
        if (is_ascii(text[0])) out += text[0] == '\t' ? ' ' : text[0];
        else if (tal_shown_first(text)) out += text.substr(0, bytes);
        else if (!tal_utf8_first(text).valid) out += tal_utf8_text(0xfffd);
    }
    return out;
}

// When writing fails there is nobody to tell.
void write_out(std::string_view drawn) {
    const std::string sent = drawable(drawn);
    std::string_view text = sent;
    while (!text.empty()) {
        const ssize_t n = write(STDOUT_FILENO, text.data(), text.size());
        if (n <= 0) return;
        text.remove_prefix(size_t(n));
    }
}

// Behind the first row of an entry that is not whole.
constexpr std::string_view continued = "… ", continued_coloured = "\033[90m…\033[0m ";

std::string moved(int n, char direction) { return n > 0 ? "\033[" + std::to_string(n) + direction : std::string(); }

} // namespace

// ---- keys ------------------------------------------------------------------------------------------------

void tal_term_t::begin(std::string_view text, std::string typed) {
    prompt = text;
    line = std::move(typed);
    sequence.clear();
    cursor = line.size();
    cursor_row = 0;
    shown.clear();
    searching = false;
    cycling = -1;
    suggested = false;
    stale = true;
}

tal_term_t::event tal_term_t::feed(uint8_t byte) {
    if (!sequence.empty()) {
        sequence += char(byte);
        int key = 0;
        if (sequence[1] == '[' || sequence[1] == 'O') {
            const tal_term_sequence sent = tal_term_read_sequence(sequence);
            if (!sent.bytes) return MORE;
            if (sent.end == 'R' && sent.count > 1) place_after_resize(sent.numbers[1]); // an answer, no key
            else
                for (const auto& known : special_keys)
                    if (known.name == sent.key) key = sent.mod > sent.shift ? known.with_others : known.key;
        } else if (byte == 'b' || byte == 'f') {
            key = byte == 'b' ? WORD_LEFT : WORD_RIGHT;
        }
        sequence.clear();
        return pasting && key != PASTE_END ? MORE : press(key); // copied keys are none
    }
    if (byte == ESCAPE) {
        if (searching) accept_match();
        sequence += char(byte);
        return MORE;
    }
    if (!pasting) return searching ? search_key(byte) : press(byte);
    // A line end is LF, CR or both.
    if (byte == '\n' && after_return) return after_return = false, MORE;
    after_return = byte == '\r';
    if (byte >= 32 || byte == '\n' || byte == '\t' || after_return) pasted += after_return ? '\n' : char(byte);
    return MORE;
}

void tal_term_t::insert_pasted() { edit(cursor, cursor, std::exchange(pasted, {})); }

tal_term_t::event tal_term_t::press(int key) {
    if (key != ctrl('I')) cycling = -1;
    switch (key) {
    case ctrl('A'):
    case HOME: move(row_begin(cursor)); break;
    case ctrl('E'):
    case END_KEY: move(row_end(cursor)); break;
    case LEFT: move(char_before(cursor)); break;
    case RIGHT:
        if (cursor < line.size()) move(char_after(cursor));
        else accept_ghost();
        break;
    case WORD_LEFT: move(word_before(cursor)); break;
    case WORD_RIGHT: move(word_after(cursor)); break;
    case ctrl('P'):
    case UP:
        if (!move_by_row(false)) show_entry(history.prev(&line));
        break;
    case ctrl('N'):
    case DOWN:
        if (!move_by_row(true)) show_entry(history.next(&line));
        break;

    case ctrl('D'):
        if (line.empty()) {
            leave_line("");
            return END;
        }
        [[fallthrough]];
    case DELETE: edit(cursor, char_after(cursor), ""); break;
    case ctrl('H'):
    case BACKSPACE: edit(char_before(cursor), cursor, ""); break;
    case ctrl('K'): edit(cursor, row_end(cursor), ""); break;
    case ctrl('U'): // of several rows all: those that nobody looks at must not run
        edit(0, line.find('\n') == line.npos ? cursor : line.size(), "");
        break;
    case ctrl('W'): edit(word_before(cursor), cursor, ""); break;

    case ctrl('I'): tab(); break;
    case ctrl('R'):
        searching = true;
        query.clear();
        match = -1;
        stale = true;
        break;
    case ctrl('L'):
        write_out("\033[H\033[2J");
        cursor_row = 0;
        stale = true;
        break;
    case ctrl('Z'):
        leave_line("");
        tal_term_suspend();
        stale = true;
        break;
    case PASTE: pasting = true; break;
    case PASTE_END: // text that was copied with the end of its last line waits in that line
        pasting = after_return = false;
        insert_pasted();
        if (cursor == line.size()) edit(line.find_last_not_of('\n') + 1, cursor, "");
        break;
    case ctrl('C'): return cancel();
    case ctrl('J'): // keys that came while something ran
    case ctrl('M'): return submit();
    default:
        if (key >= 32 && key < 256) {
            const char byte = char(key);
            edit(cursor, cursor, {&byte, 1});
        }
    }
    return MORE;
}

tal_term_t::event tal_term_t::submit() {
    if (language.unfinished && language.unfinished(line)) {
        edit(line.size(), line.size(), "\n  ");
        return MORE;
    }
    leave_line("");
    history.add(line);
    return LINE;
}

tal_term_t::event tal_term_t::cancel() {
    const bool was_empty = line.empty() && !searching;
    searching = false;
    leave_line(was_empty ? "" : "^C");
    if (was_empty) return INTERRUPT;
    begin(std::string(prompt));
    return MORE;
}

void tal_term_t::edit(size_t from, size_t to, std::string_view text) {
    if (from == to && text.empty()) return;
    line.replace(from, to - from, text);
    cursor = from + text.size();
    stale = true;
    suggested = false;
}

void tal_term_t::move(size_t to) {
    if (to == cursor) return;
    cursor = to;
    stale = true;
    suggested = false;
}

void tal_term_t::show_entry(bool found) {
    if (!found) return;
    cursor = line.size();
    stale = true;
    suggested = false;
}

size_t tal_term_t::row_begin(size_t at) const { return at ? line.rfind('\n', at - 1) + 1 : 0; }
size_t tal_term_t::row_end(size_t at) const { return std::min(line.find('\n', at), line.size()); }

bool tal_term_t::move_by_row(bool down) {
    const size_t begin = row_begin(cursor);
    if (down ? row_end(cursor) == line.size() : begin == 0) return false;
    const size_t to = down ? row_end(cursor) + 1 : row_begin(begin - 1);
    size_t at = to;
    for (size_t i = begin; i < cursor && at < row_end(to); i = char_after(i)) at = char_after(at);
    move(at);
    return true;
}

size_t tal_term_t::char_before(size_t at) const { return tal_letter_before(line, at); }
size_t tal_term_t::char_after(size_t at) const {
    return at + (at < line.size() ? tal_first_letter(std::string_view(line).substr(at)).bytes : 0);
}
size_t tal_term_t::word_before(size_t at) const {
    for (const bool within : {false, true}) {
        for (size_t next; at > 0; at = next) {
            next = char_before(at);
            if (is_word(std::string_view(line).substr(next, at - next)) != within) break;
        }
    }
    return at;
}
size_t tal_term_t::word_after(size_t at) const {
    for (const bool within : {false, true}) {
        for (size_t next; at < line.size(); at = next) {
            next = char_after(at);
            if (is_word(std::string_view(line).substr(at, next - at)) != within) break;
        }
    }
    return at;
}

// ---- searching back ---------------------------------------------------------------------------------------

tal_term_t::event tal_term_t::search_key(uint8_t key) {
    const int64_t newest = int64_t(history.entries.size()) - 1;
    stale = true;
    if (key == ctrl('R')) {
        if (const int64_t older = match > 0 ? history.search(query, match - 1) : -1; older >= 0) match = older;
    } else if (key == ctrl('H') || key == BACKSPACE) {
        query.resize(tal_letter_before(query, query.size()));
        match = history.search(query, newest);
    } else if (key == ctrl('C')) {
        return cancel();
    } else if (key == ctrl('M') || key == ctrl('J')) {
        accept_match();
        return submit();
    } else if (key == ctrl('G')) { // as if nobody had searched
        searching = false;
    } else if (key < 32) {
        accept_match();
        return key == ctrl('I') ? MORE : press(key);
    } else {
        query += char(key);
        match = history.search(query, match < 0 ? newest : match);
    }
    return MORE;
}

void tal_term_t::accept_match() {
    searching = false;
    if (match >= 0) line = history.entries[size_t(match)];
    show_entry(true);
}

// ---- suggestions ------------------------------------------------------------------------------------------

void tal_term_t::set_hint(std::string_view text, size_t accepted) {
    hint = text;
    hint_accepted = std::min(accepted, text.size());
    suggested = false;
    stale = true;
}

// Shows behind the cursor the rest of the first name that the word at the line's end could become.
void tal_term_t::suggest() {
    if (suggested || cycling >= 0) return;
    suggested = true;
    ghost.clear();
    if (cursor < line.size()) return;
    if (line.empty()) {
        ghost = tal_first_columns(hint, std::max<int64_t>(0, columns - tal_term_visual_width(prompt) - 1));
        return;
    }
    word_start = name_begin(line, cursor);
    const std::string word = line.substr(word_start);
    if (word.empty() || (word[0] >= '0' && word[0] <= '9')) return;
    std::string first;
    each_name(word, [&](std::string_view name) {
        if (first.empty() || name < first) first = name;
    });
    if (!first.empty()) ghost = first.substr(word.size());
}

// Names that the program knows, and while these are few, those typed before.
void tal_term_t::each_name(std::string_view word, const tal_take_name& take) const {
    constexpr size_t limit = 256;
    size_t count = 0;
    const auto longer = [&](std::string_view name) {
        if (name.size() <= word.size() || !name.starts_with(word)) return;
        ++count;
        take(name);
    };
    if (language.complete) language.complete(line, word, longer);
    for (size_t i = history.entries.size(); i-- > 0 && count < limit;) {
        const std::string_view entry = history.entries[i];
        for (size_t at = 0, end; (at = entry.find(word, at)) != entry.npos; at = end) {
            end = at + word.size();
            if (name_begin(entry, at) < at) continue;
            end = tal_dotted_end(entry, end);
            longer(entry.substr(at, end - at));
        }
    }
}

bool tal_term_t::accept_ghost() {
    suggest();
    if (ghost.empty()) return false;
    if (line.empty()) {
        const std::string begins = hint.substr(0, hint_accepted);
        set_hint("", 0);
        edit(0, 0, begins);
        return true;
    }
    edit(cursor, cursor, std::string(ghost));
    return true;
}

void tal_term_t::tab() {
    if (cycling >= 0) return cycle(size_t(cycling + 1) % names.size());
    suggest();
    if (line.empty() || ghost.empty()) {
        accept_ghost();
        return;
    }
    std::set<std::string> sorted;
    each_name(std::string_view(line).substr(word_start), [&](std::string_view name) { sorted.emplace(name); });
    names.assign(sorted.begin(), sorted.end());
    if (names.size() > 1) cycle(0);
    else accept_ghost();
}

// The names are kept while Tab goes through them.
void tal_term_t::cycle(size_t to) {
    edit(word_start, cursor, names[to]);
    cycling = int64_t(to);
    ghost.clear();
}

// ---- drawing ----------------------------------------------------------------------------------------------

// Where text ends that begins at a place. A full row leaves the column behind its last one.
tal_term_t::place tal_term_t::walk(place at, std::string_view text, int width) const {
    while (!text.empty()) {
        const tal_term_char c = tal_term_first(text);
        if (c.code == '\n') {
            at = {at.row + 1, 0};
        } else {
            if (at.column + c.columns > width) at = {at.row + 1, 0};
            at.column += c.columns;
        }
        text.remove_prefix(c.bytes);
    }
    return at;
}

// The byte that a row begins with.
size_t tal_term_t::row_start(std::string_view text, int row) const {
    place at;
    size_t i = 0;
    while (i < text.size()) {
        const size_t bytes = tal_term_first(text.substr(i)).bytes;
        at = walk(at, text.substr(i, bytes));
        if (at.row >= row) return text[i] == '\n' ? i + 1 : i;
        i += bytes;
    }
    return i;
}

void tal_term_t::paint(std::string_view plain, std::string_view coloured, size_t cursor_at) {
    std::string out = "\033[?25l\r" + moved(cursor_row, 'A') + "\033[J";
    place at = walk({}, plain.substr(0, cursor_at)), end = walk({}, plain);
    // It stands on the character behind it, which begins the next row where it has no room in this one.
    const int under_cursor = cursor_at < plain.size() ? tal_term_first(plain.substr(cursor_at)).columns : 1;
    if (at.column + std::max(under_cursor, 1) > columns) at = {at.row + 1, 0};
    int top = 0;
    if (std::max(at.row, end.row) < rows) {
        out += coloured;
    } else { // longer than the screen: the rows that end with the cursor's, without colours
        top = std::max(0, at.row - rows + 1);
        const size_t from = top ? row_start(plain, top) : 0;
        const size_t to = end.row < top + rows ? plain.size() : row_start(plain, top + rows);
        out += plain.substr(from, to - from);
        end.row = std::min(end.row, top + rows - 1);
        if (to < plain.size()) end.column = 0;
    }
    // Behind a full row the terminal waits with the next one until something stands there.
    if (end.column >= columns) {
        out += " \r";
        end = {end.row + 1, 0};
    }
    out += moved(end.row - at.row, 'A') + "\r" + moved(at.column, 'C') + "\033[?25h";
    cursor_row = at.row - top;
    shown = plain.substr(0, cursor_at);
    write_out(out);
}

void tal_term_t::hide() {
    write_out("\r" + moved(cursor_row, 'A') + "\033[J");
    cursor_row = 0;
    shown.clear();
    stale = true;
}

// Some terminals lay the text out anew when they get another width, others leave it. Where the cursor is tells.
void tal_term_t::place_after_resize(int column) {
    const place anew = walk({}, shown), as_before = walk({}, shown, columns_before);
    const bool left = column == as_before.column + 1 && column != anew.column + 1;
    cursor_row = left ? as_before.row : anew.row;
    columns_before = 0;
    stale = true;
}

// The rows behind the first begin with a marker where Enter makes them.
std::string tal_term_t::in_rows(std::string_view text, std::string_view marker) const {
    std::string out(text);
    if (!language.unfinished) return out;
    for (size_t at = 0; (at = out.find('\n', at)) != out.npos; at += 1 + marker.size()) out.insert(at + 1, marker);
    return out;
}

void tal_term_t::draw() {
    insert_pasted();
    if (!stale) return;
    const int before = columns;
    tal_term_size(&rows, &columns);
    if (columns != before && !shown.empty() && !columns_before) {
        columns_before = before;
        write_out("\033[6n"); // the answer comes as a key
        stale = false;        // until then
        return;
    }
    if (columns_before) place_after_resize(0); // a key came first, so there will be no answer
    stale = false;
    if (searching) return draw_search();
    suggest();
    tal_term_pair pair = tal_term_match_pair(line, cursor);
    for (int64_t* mark : {&pair.first, &pair.second})
        if (*mark == int64_t(cursor)) *mark = -1; // the cursor marks it
    std::string coloured =
        prompt +
        in_rows(language.highlight ? language.highlight(line, pair.first, pair.second) : line, continued_coloured);
    if (!ghost.empty()) coloured += "\033[1;38;5;8m" + ghost + "\033[0m";
    const size_t cursor_at = prompt.size() + in_rows(std::string_view(line).substr(0, cursor), continued).size();
    paint(prompt + in_rows(line, continued) + ghost, coloured, cursor_at);
}

void tal_term_t::draw_search() {
    const std::string asked = "(search) `" + query + "': ";
    std::string entry = match >= 0 ? history.entries[size_t(match)] : "";
    const std::string plain = asked + entry;
    if (const size_t at = entry.find(query); !query.empty() && at != entry.npos) {
        entry.insert(at + query.size(), "\033[0m");
        entry.insert(at, "\033[7m");
    }
    paint(plain, asked + entry, asked.size() - 3);
}

void tal_term_t::leave_line(std::string_view behind) {
    const std::string coloured = language.highlight ? language.highlight(line, -1, -1) : line;
    std::string out = "\r" + moved(cursor_row, 'A') + "\033[J" + prompt + in_rows(coloured, continued_coloured);
    write_out(out.append(behind) + "\n");
    cursor_row = 0;
}

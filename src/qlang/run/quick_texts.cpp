// Words on short texts, and on lists of a few of them.
#include <algorithm>

#include "mem/copy.h"
#include "ops/items/glob.h"
#include "ops/items/item_text.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/entry.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/short_lists.h"
#include "qlang/run/whole_numbers.h"
#include "qlang/show/value_text.h"
#include "qlang/values/text_lists.h"
#include "runtime/ascii.h"

namespace {

const tal_t* text(const q_out& x) { // null for any other value
    const auto* v = reinterpret_cast<const tal_t*>(x.word);
    return x.word >= val::boxed && v->type == TAL_CHARV ? v : nullptr;
}
// A text, or a letter as one; empty for all else.
std::string_view text_of(const q_out& x, const char& letter) {
    // The view points at the caller's variable, which must outlive it. Callers fill that from the
    // payload whatever x is; for other kinds it is not read.
    if (x.word == val::c8) return std::string_view(&letter, 1);
    return text(x) ? chars_of(text(x)) : std::string_view();
}

// A short text letter by letter.
template <char (*Letter)(char)>
bool of_letters(const q_out& x, const q_out&, ref& room) {
    constexpr int64_t most = 256;
    // Null, a different kind or more than 256 letters is refused before the room is touched.
    if (!text(x) || text(x)->len > most) return false;
    const std::string_view from = chars_of(text(x));
    q_items_over made(room, TAL_CHARV, int64_t(from.size())); // it may be x
    // Each letter is read before its own place is written, which is what lets source and result be
    // the same memory.
    return !made.failed() && (std::ranges::transform(from, made.items<char>(), Letter), made.done());
}
template <char (*Letter)(char)>
bool of_text(const q_out& x, val& out) {
    // By way of an unsigned byte, so that a letter above 127 does not become a negative payload.
    if (x.word == val::c8) return out = val(q_out{val::c8, uint8_t(Letter(char(x.payload)))}), true;
    return q_make_short(of_letters<Letter>, x, x, out);
}

} // namespace

bool run::put_text(std::string_view text, ref& room) {
    q_items_over made(room, TAL_CHARV, int64_t(text.size()));
    if (made.failed()) return false;
    if (text.size() <= 16) copy_few(made.items<char>(), text.data(), text.size());
    else std::memmove(made.items<char>(), text.data(), text.size());
    return made.done();
}

bool run::quick_upper(q_out x, val& out) { return of_text<in_upper_case>(x, out); }
bool run::quick_lower(q_out x, val& out) { return of_text<in_lower_case>(x, out); }
bool run::short_upper(const q_out& x, const q_out& y, ref& room) { return of_letters<in_upper_case>(x, y, room); }
bool run::short_lower(const q_out& x, const q_out& y, ref& room) { return of_letters<in_lower_case>(x, y, room); }

// The part must lie in x, and x must be a text, which the callers test first. Equal lengths mean
// that nothing was cut off, and then x itself is the answer and no copy is made.
static bool keep_part(const q_out& x, std::string_view part, val& out) {
    if (part.size() > size_t(most_bytes)) return false;
    out = int64_t(part.size()) == text(x)->len ? val::from(reinterpret_cast<tal_t*>(x.word)) : val(tal_charv(part));
    return !out.failed();
}
bool run::quick_trim(q_out x, val& out) { return text(x) && keep_part(x, trim(chars_of(text(x)), " "), out); }
bool run::quick_ltrim(q_out x, val& out) { return text(x) && keep_part(x, trim_start(chars_of(text(x)), " "), out); }
bool run::quick_rtrim(q_out x, val& out) { return text(x) && keep_part(x, trim_end(chars_of(text(x)), " "), out); }

// An atom as text, which may lie in the room for that; null where it takes more.
static std::string_view written(const q_out& x, char* room) {
    if (x.word == val::sym) return tal_sym_text(x.payload);
    if (x.word >= val::boxed || !x.word) return {};
    const char* const end = q_write_item(room, int8_t(-val::type_of(x.word)), x.payload);
    return end ? std::string_view(room, size_t(end - room)) : std::string_view();
}
bool run::short_string(const q_out& x, const q_out&, ref& room) {
    char letters[longest_item_text];
    const std::string_view made = written(x, letters);
    // No data means that `written` had no answer. The length would not tell, since a text may be
    // empty.
    return made.data() && put_text(made, room);
}
// A letter or text with an atom written behind it: "n" and 12 give "n12". An empty answer says
// that one of the two has no text here, or that both together are too long.
q_out run::text_behind(q_out x, q_out y) {
    char letters[longest_item_text];
    const char first = char(x.payload);
    const std::string_view before = text_of(x, first), last = written(y, letters);
    const size_t size = before.size() + last.size();
    ref both =
        before.data() && last.data() && size <= size_t(most_bytes) ? tal_vec_of_len(TAL_CHARV, int64_t(size)) : ref();
    if (!both || both.failed()) return {};
    // The inner copy gives the place where it ended, and the second text goes there.
    copy_text(copy_text(tal_data<char>(both), before), last);
    return val(std::move(both));
}
bool run::quick_string(q_out x, val& out) {
    x = look_at(x);
    // Atoms are written directly; for a list this same function is applied to the items.
    return x.word < val::boxed ? q_make_short(short_string, x, x, out)
                               : q_short_each(outside_lists<quick_string>, x, out);
}

bool run::quick_split(q_out x, q_out y, val& out) {
    const char letter = char(x.payload);
    const std::string_view separator = text_of(x, letter);
    // An empty separator also stands for an x that is neither letter nor text.
    if (separator.empty() || !text(y)) return false;
    ref pieces = q_catch_full([&] { return q_str_split(TAL_CHARV, chars_of(text(y)), separator); });
    return !pieces.failed() && (out = val(std::move(pieces)), true);
}

bool run::quick_put_together(q_out x, q_out y, val& out) {
    const char letter = char(x.payload);
    const std::string_view separator = text_of(x, letter);
    const auto* const list = reinterpret_cast<const tal_t*>(y.word);
    // Here an empty separator is allowed, so the kind of x is tested and not the length of the
    // view.
    if ((x.word != val::c8 && !text(x)) || y.word < val::boxed || list->type != TAL_LIST) return false;
    if (!list->len || list->len > few_items) return false;
    const std::span parts(tal_items(list), size_t(list->len));
    // The list has at least one item by now, else the subtraction would wrap. Three texts of 2
    // letters with ", " between them need 2 * 2 + 6 = 10.
    size_t size = separator.size() * (parts.size() - 1);
    for (const tal_t* part : parts) {
        // All parts are tested while their lengths are added up, so nothing is allocated for a
        // list with other items.
        if (!part || part->type != TAL_CHARV) return false;
        size += size_t(part->len);
    }
    ref joined = size <= size_t(most_bytes) ? tal_vec_of_len(TAL_CHARV, int64_t(size)) : ref();
    if (!joined || joined.failed()) return false;
    copy_texts(tal_data<char>(joined), 0, std::ssize(parts), separator,
               [&](char* to, int64_t i) { return copy_text(to, chars_of(parts[size_t(i)])); });
    return out = val(std::move(joined)), true;
}

val run::like(std::string_view text, std::string_view pattern) {
    val yes = q_catch_full([&] {
        const glob& known = recent_glob(pattern);
        return known.is_like() ? val::of(known.matches(text)) : val();
    });
    // Anything but a boolean, be it a failure or a pattern that is not for `like`, becomes the
    // empty value, by which quick_like sees that there is no answer.
    return yes.is(val::b8) ? std::move(yes) : val();
}
bool run::quick_like(q_out x, q_out y, val& out) {
    // Negative where x is no symbol; then it has to be a text.
    const int64_t name = q_name_of(x);
    if (!text(y) || (name < 0 && !text(x))) return false;
    out = like(name < 0 ? chars_of(text(x)) : tal_sym_text(name), chars_of(text(y)));
    return out.is(val::b8);
}

bool run::quick_search(q_out x, q_out y, val& out) {
    const char letter = char(y.payload);
    const std::string_view part = text_of(y, letter);
    if (!text(x) || part.empty() || !is_plain_pattern(part)) return false;
    int64_t starts[few_items];
    int64_t n = 0;
    // The search goes on behind each match, so matches do not overlap: "aa" is found in "aaaa" at
    // 0 and 2. One match more than `starts` can hold gives up; none at all gives an empty list of
    // longs.
    for (size_t at = 0; (at = find_bytes(chars_of(text(x)), at, part)) != std::string_view::npos; at += part.size()) {
        if (n == few_items) return false;
        starts[n++] = int64_t(at);
    }
    ref all = tal_vec_of_len(TAL_I64, n);
    if (all.failed()) return false;
    std::copy_n(starts, n, tal_data<int64_t>(all));
    return out = val(std::move(all)), true;
}

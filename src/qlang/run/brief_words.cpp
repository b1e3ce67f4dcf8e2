// Words on brief texts. Each answers what the word itself does, or gives up. Those on vectors stand in brief_vectors.cpp.
#include "ops/items/few_bytes.h"
#include "ops/items/glob.h"
#include "ops/items/item_text.h"
#include "qlang/run/brief_parts.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/short_vectors.h"
#include "qlang/show/value_text.h"
#include "runtime/ascii.h"

using namespace brief;

namespace {

// ---- words of one argument ----

template <char (*Letter)(char)>
part changed(const part& x, brief_room& room) {
    if (x.kind == val::c8) return of_letter(Letter(char(x.payload)));
    if (x.kind == part::list) return each_item(x, room, [&](const part& one) { return changed<Letter>(one, room); });
    if (x.kind != part::text) return {};
    return written(x.size, room, [&](char* to) { return std::ranges::transform(x.view(), to, Letter).out; });
}

// The answer is a view of letters that are already there, so nothing is written to the room. The
// parameter stands only because word_of keeps its words under one function type.
template <std::string_view (*Trim)(std::string_view, std::string_view)>
part trimmed(const part& x, brief_room&) {
    return x.kind == part::text ? part::of(Trim(x.view(), " ")) : part();
}

// A symbol answers its text, another atom is written into the room, and a list is done item by
// item. Only atoms among the items are answered; a vector or list inside gets an empty part.
part string(const part& x, brief_room& room) {
    if (x.kind == val::sym) return part::of(tal_sym_text(x.payload));
    if (x.is_atom()) {
        char* const to = room.take<char>(longest_item_text);
        // The unsigned comparison also refuses numbers below zero and the null, which become huge.
        // So 7 is written here as one letter, while -7 and 10 go to q_write_item.
        const bool digit = uint64_t(x.payload) < 10 && x.kind == val::i64;
        if (to && digit) return *to = char('0' + x.payload), part::of({to, 1});
        const char* const end = to ? q_write_item(to, int8_t(-val::type_of(x.kind)), x.payload) : nullptr;
        return end ? part::of({to, size_t(end - to)}) : part();
    }
    if (x.kind == part::text) return {};
    return each_item(x, room, [&](const part& one) { return one.is_atom() ? string(one, room) : part(); });
}

// Parts with a separator between them.
part joined(const part& list, std::string_view separator, bool letters, brief_room& room) {
    const int64_t n = count_of(list);
    // An empty list gives up here, before n - 1 is used below, and the upper bound on n keeps the
    // size of the separators small.
    if (n < 1 || n > most_bytes || (list.kind != part::list && list.kind != part::value)) return {};
    // The size is summed before anything is written. Three texts of 2, 3 and 1 letters with a
    // separator of 2 need 2 * 2 + 6 = 10 bytes.
    size_t size = separator.size() * size_t(n - 1);
    for (int64_t i = 0; i < n; ++i) {
        const part x = item(list, i);
        if (x.kind != part::text && (!letters || x.kind != val::c8)) return {};
        size += letters_of(x).size();
    }
    return written(size, room, [&](char* to) {
        return copy_texts(to, 0, n, separator, [&list](char* to, int64_t i) {
            const part x = item(list, i);
            return copy_text(to, letters_of(x));
        });
    });
}

// Names and vectors of them.
part razed_names(const part& x, brief_room& room) {
    uint32_t* const all = room.take<uint32_t>(few_items);
    uint32_t n = 0;
    for (int64_t i = 0; all && i < count_of(x); ++i) {
        const part one = item(x, i);
        // For a part that is neither a name nor names this size means nothing, but the next line
        // gives up before it is used. As n never exceeds few_items, the subtraction there can't go
        // below zero.
        const uint32_t more = one.kind == val::sym ? 1 : one.size;
        if ((one.kind != val::sym && one.kind != part::names) || more > few_items - n) return {};
        if (one.kind == val::sym) all[n] = uint32_t(one.payload);
        else std::copy_n(one.ids, more, all + n);
        n += more;
    }
    return all ? of_names(all, n) : part();
}

part razed(const part& x, brief_room& room) {
    if (x.kind == part::text || x.kind == part::names) return x;
    if (x.is_atom()) return enlisted(x, room);
    // The first item decides which way is tried, and that way gives up at an item that doesn't fit
    // it. An empty list has no first item, goes to joined and gives up there.
    const part first = is_list(x) && count_of(x) ? item(x, 0) : part();
    return first.kind == val::sym || first.kind == part::names ? razed_names(x, room) : joined(x, {}, true, room);
}

// ---- words of two ----

part apart(const part& x, const part& y, brief_room& room) {
    if (x.kind == val::i64 && y.kind == val::i64) {
        // The base must be at least 2 and the number not negative. Such a number has at most 63
        // digits in base 2, so 64 places are enough.
        int64_t* const digits = x.payload < 2 || y.payload < 0 ? nullptr : room.take<int64_t>(64);
        if (!digits) return {};
        // Digits are written from the back, the lowest first. With base 2, 5 leaves 1, then 0,
        // then 1, which reads 1 0 1; 0 still gets its one digit, as the loop tests at its end.
        int64_t* first = digits + 64;
        uint64_t left = uint64_t(y.payload);
        do *--first = int64_t(left % uint64_t(x.payload));
        while (left /= uint64_t(x.payload));
        return of_numbers(first, size_t(digits + 64 - first));
    }
    const std::string_view separator = has_letters(x) ? letters_of(x) : std::string_view();
    // With an empty separator the loop below would not move on from a match.
    if (separator.empty() || y.kind != part::text) return {};
    part* const pieces = room.take<part>(few_items);
    size_t n = 0, from = 0, end = 0;
    if (!pieces) return {};
    // The last piece is the one for which no separator is found: its end is npos, and substr then
    // takes all that is left. "a,b" at "," gives "a" from 0 to 1 and "b" from 2 on; "a," ends with
    // an empty piece.
    for (; end != std::string_view::npos; from = end + separator.size()) {
        if (n == few_items) return {};
        end = find_bytes(y.view(), from, separator);
        pieces[n++] = part::of(y.view().substr(from, end - from));
    }
    return collected(pieces, n, room);
}

part together(const part& x, const part& y, brief_room& room) {
    if (has_letters(x)) return joined(y, letters_of(x), false, room);
    if (x.kind != val::i64 || x.payload == INT64_MIN || y.kind != part::longs) return {};
    // Each step multiplies by the base and adds a digit: 10 with 1 2 3 gives 1, 12, 123. The sum
    // is unsigned so that a result too large wraps round instead of being undefined.
    uint64_t sum = 0;
    for (uint32_t i = 0; i < y.size; ++i) sum = sum * uint64_t(x.payload) + uint64_t(y.numbers[i]);
    return of_long(int64_t(sum));
}

part except(const part& x, const part& y, brief_room& room) {
    if (x.kind != part::text || !has_letters(y)) return {};
    // The size of x is only an upper bound here; the end that copy_if returns tells how much was
    // kept.
    return written(x.size, room, [&](char* to) {
        const std::string_view gone = letters_of(y);
        return std::ranges::copy_if(x.view(), to, [gone](char c) { return find_byte(gone, c) == gone.npos; }).out;
    });
}

part like(const part& x, const part& y, brief_room& room) {
    if (x.kind == part::list) return each_item(x, room, [&](const part& one) { return like(one, y, room); });
    if (y.kind != part::text || (x.kind != part::text && x.kind != val::sym)) return {};
    // The qualified name is needed, as plain like would be the function that stands here.
    const val yes = run::like(x.kind == val::sym ? tal_sym_text(x.payload) : x.view(), y.view());
    return yes.is(val::none) ? part() : of_truth(yes.bits());
}

// `-6$text` and `"J"$text`
part cast(const part& x, const part& y, brief_room& room) {
    constexpr int64_t most = 256;
    if (y.kind != part::text) return {};
    if (x.kind == val::c8 && x.payload == 'J') {
        int64_t number = 0;
        // Eighteen digits make at most 999999999999999999, which fits in 64 bits, so the loop
        // below can't overflow. A sign, a blank or an empty text gives up.
        if (!y.size || y.size > 18 || !std::ranges::all_of(y.view(), is_digit)) return {};
        for (const char digit : y.view()) number = number * 10 + (digit - '0');
        return of_long(number);
    }
    // The bound also keeps the null, INT64_MIN, away from std::abs, which can't negate it.
    if (x.kind != val::i64 || x.payload > most || x.payload < -most) return {};
    // A negative width puts the text to the right and cuts from its start: -6 with "abc" gives
    // three blanks and "abc", and -2 gives "bc". A positive width does the opposite, so 2 gives
    // "ab".
    const size_t width = size_t(std::abs(x.payload)), kept = std::min<size_t>(width, y.size);
    return written(width, room, [&](char* to) {
        const bool right = x.payload < 0;
        if (right) to = std::fill_n(to, width - kept, ' ');
        to = copy_text(to, y.view().substr(right ? y.size - kept : 0, kept));
        return right ? to : std::fill_n(to, width - kept, ' ');
    });
}

} // namespace

namespace brief {

// As far as the pattern is a plain text.
part replaced(const part& x, const part& of, const part& by, brief_room& room) {
    if (x.kind != part::text || !has_letters(of) || !has_letters(by)) return {};
    const std::string_view text = x.view(), old = letters_of(of), made = letters_of(by);
    // An empty pattern would keep the loops below at one place for good.
    if (old.empty() || !is_plain_pattern(old)) return {};
    size_t found = 0;
    // Matches don't overlap, as the search goes on behind each one: "aa" is found once in "aaa".
    // The copying loop steps the same way, so the count and the written size agree.
    for (size_t at = 0; (at = find_bytes(text, at, old)) != text.npos; at += old.size()) ++found;
    if (!found) return x;
    // Adding comes before subtracting, so the unsigned size never drops below zero on the way.
    // Each "-" of "a-b-c" replaced by "--" gives 5 + 4 - 2 = 7.
    return written(text.size() + found * made.size() - found * old.size(), room, [&](char* to) {
        size_t copied = 0;
        for (size_t at = 0; (at = find_bytes(text, at, old)) != text.npos; at = copied) {
            to = copy_text(copy_text(to, text.substr(copied, at - copied)), made);
            copied = at + old.size();
        }
        return copy_text(to, text.substr(copied));
    });
}

brief_word word_of(std::string_view name) {
    static constexpr std::pair<std::string_view, brief_word> all[] = {{"upper", changed<in_upper_case>},
                                                                      {"lower", changed<in_lower_case>},
                                                                      {"string", string},
                                                                      {"trim", trimmed<trim>},
                                                                      {"ltrim", trimmed<trim_start>},
                                                                      {"rtrim", trimmed<trim_end>},
                                                                      {"raze", razed}};
    // A name that is not in this table is passed on to the words on vectors, whose answer is then
    // the answer here.
    const auto* const known = std::ranges::find(all, name, &std::pair<std::string_view, brief_word>::first);
    return known == std::end(all) ? vector_word_of(name) : known->second;
}
brief_pair pair_of(std::string_view name) {
    static constexpr std::pair<std::string_view, brief_pair> all[] = {
        {"vs", apart}, {"sv", together}, {"except", except}, {"like", like}, {"$", cast}};
    const auto* const known = std::ranges::find(all, name, &std::pair<std::string_view, brief_pair>::first);
    return known == std::end(all) ? vector_pair_of(name) : known->second;
}

} // namespace brief

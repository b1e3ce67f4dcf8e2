/*
 * Makes new columns from the rows of a string vector without a value for each text. Work goes one
 * of three ways: texts with other letters are gathered in a buffer and handed to a text_builder;
 * pieces become elements that point into letters already there, and share their pool if a long one
 * needs it; numbers and flags are written straight into a new vector. An empty optional says that
 * the input does not fit, and is given before the texts of `spent` are written over. Functions
 * that start tasks themselves answer the error "cancel" where these are cut short.
 */
#include "qlang/run/text_parts.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <vector>

#include "ops/items/few_bytes.h"
#include "ops/items/glob.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/values/type_letters.h"

namespace {

// The bound itself is excluded, as are_below compares with less than: 255 is taken and 256 is not.
constexpr uint64_t most_repeated = 256; // characters of what a text is repeated to

// Adds what write(room), which answers the end, puts there: so many characters at most.
template <class F>
void add_written(text_builder& to, size_t most, F&& write) {
    // `write` gets no bound to check, so the caller has to count the longest outcome beforehand.
    // Up to 256 letters stay on the stack, more go to the heap. Letters are gathered here before
    // they are added, since the text being read may lie in the vector that is written over.
    char few[256];
    std::vector<char> many(most > sizeof few ? most : 0);
    char* const room = many.empty() ? few : many.data();
    to.add({room, size_t(write(room) - room)});
}

template <class F>
ref texts_of(int64_t n, tal_t* spent, F&& add) {
    return build_texts(n, add, long_texts, spent);
}

// cut(text, i) is a part of text i. Long ones stay where the texts are.
template <class F>
ref parts_of_each(const tal_t* strings, F&& cut) {
    ref out = tal_vec_of_len(TAL_STR, strings->len);
    if (out.failed()) return out;
    tal_t* const pool = tal_str_pool(strings);
    std::atomic<bool> has_long = false;
    const bool done = parallel_range(strings->len, [&, cut, all = texts(strings)](uint32_t, int64_t i, int64_t end) {
        const char* const base = pool ? tal_data<char>(pool) : nullptr;
        tal_str_t* const to = tal_data<tal_str_t>(out);
        bool any_long = false;
        for (; i < end; ++i) {
            const std::string_view part = cut(all[i], i);
            // `cut` has to answer a view into the text itself or an empty one, not letters of its
            // own. The offset matters for long parts alone, and these lie in the pool because a
            // part is no longer than its text.
            to[i] = tal_str_element(part, uint64_t(part.data() - base));
            any_long |= tal_str_is_long(to[i]);
        }
        // Each task collects its own flag and stores it once, so that tasks do not contend for it
        // on every row. Relaxed order is enough, as it is read after the tasks have ended.
        if (any_long) has_long.store(true, std::memory_order_relaxed);
    });
    if (!done) return tal_error("cancel", nullptr);
    // Without a long part the result holds its letters itself, and sharing the pool would only
    // keep that memory in use.
    if (has_long) out->pool = share(pool).detach();
    return texts_apart(std::move(out));
}

template <class Item, class F>
ref ask_each(int8_t type, const tal_t* strings, F&& f) {
    // The false that is answered says that no nulls were written; matches_asked answers true there
    // when it wrote one.
    return make_items(type, strings->len, [f, all = texts(strings)](char* out, int64_t i, int64_t end) {
        for (; i < end; ++i) reinterpret_cast<Item*>(out)[i] = Item(f(all[i]));
        return false;
    });
}

// One number for all texts, or one for each.
class row_numbers {
public:
    explicit row_numbers(const tal_t* x)
        : one(x->type < 0 ? x->i64 : 0), each(x->type < 0 ? nullptr : tal_data<int64_t>(x)) {}
    int64_t operator[](int64_t i) const { return each ? each[i] : one; }
    static bool are_below(uint64_t most, const tal_t* x) {
        // The size is taken in unsigned arithmetic, because the smallest int64 has no positive
        // counterpart. Its size comes out as 2 to the power of 63, which is above both bounds in
        // use, so it is refused like other large numbers.
        const auto is_small = [=](int64_t n) { return uint64_t(n < 0 ? -uint64_t(n) : uint64_t(n)) < most; };
        if (x->type == -TAL_I64) return is_small(x->i64);
        return x->type == TAL_I64 && std::all_of(tal_data<int64_t>(x), tal_data<int64_t>(x) + x->len, is_small);
    }

private:
    int64_t one;
    const int64_t* each;
};

// A string vector has a text for each row, and any other text stands in all of them.
auto by_row(const tal_t* v) {
    // The single text is looked up once here and not for each row. The function that is returned
    // holds views into v, so v has to outlive it.
    std::string_view same;
    q_text_of(v, &same);
    return [v, same, all = texts(v)](int64_t i) { return v->type == TAL_STR ? all[i] : same; };
}

} // namespace

ref lengths_of(const tal_t* strings) {
    return make_items(TAL_I64, strings->len, [from = tal_data<tal_str_t>(strings)](char* out, int64_t i, int64_t end) {
        // The length stands in the element, so the letters of long texts are not read.
        for (; i < end; ++i) reinterpret_cast<int64_t*>(out)[i] = from[i].len;
        return false;
    });
}

ref letters_kept(const tal_t* strings, const letter_marks& kept, tal_t* spent) {
    return texts_of(strings->len, spent, [&kept, all = texts(strings)](text_builder& to, int64_t i) {
        const std::string_view text = all[i];
        add_written(to, text.size(), [&](char* end) {
            // Each letter is written, but the end moves on only by its mark, so the next letter
            // overwrites one that is not kept. With b unmarked, "abc" puts a at 0, b at 1, then c
            // at 1 again, which gives "ac". Marks have to be 0 or 1, or the end would run past the
            // room.
            for (const char c : text) *end = c, end += kept[uint8_t(c)];
            return end;
        });
    });
}

ref letters_added_up(const tal_t* strings, const int64_t* value) {
    return ask_each<int64_t>(TAL_I64, strings, [value](std::string_view text) {
        // The sum is unsigned so that an overflow wraps around, which is undefined for signed
        // numbers.
        uint64_t sum = 0;
        for (const char c : text)
            sum += value[uint8_t(c)] == type_row<TAL_I64>::null() ? 0 : uint64_t(value[uint8_t(c)]);
        return int64_t(sum);
    });
}

ref letters_asked(letters_ask what, const tal_t* strings, const letter_marks& marks) {
    // The marks are added up, not just counted, so they have to be 0 or 1 for `number` and `all`;
    // `sum` may give letters larger weights. An empty text adds up to 0, which makes `any` false
    // and `all` true.
    const auto number = [&marks](std::string_view text) {
        int64_t sum = 0;
        for (const char c : text) sum += marks[uint8_t(c)];
        return sum;
    };
    if (what == letters_ask::number) return ask_each<int64_t>(TAL_I64, strings, number);
    if (what == letters_ask::sum) return ask_each<int32_t>(TAL_I32, strings, number);
    if (what == letters_ask::any)
        return ask_each<uint8_t>(TAL_B8, strings, [=](auto text) { return number(text) > 0; });
    return ask_each<uint8_t>(TAL_B8, strings, [=](auto text) { return number(text) == int64_t(text.size()); });
}

std::string_view last_piece(std::string_view text, std::string_view separator) {
    if (separator.size() == 1) return text.substr(find_last_byte(text, separator[0]) + 1);
    // A longer separator cannot be searched from the end, since overlapping places would be chosen
    // differently: in "aaa" the last "aa" stands at 1 and would leave an empty piece.
    size_t start = 0;
    for (size_t next; (next = find_bytes(text, start, separator)) != text.npos;) start = next + separator.size();
    return text.substr(start);
}

int64_t count_pieces(std::string_view text, std::string_view separator) {
    if (separator.size() == 1) return 1 + int64_t(std::ranges::count(text, separator[0]));
    // There is one piece more than there are separators, so an empty text has one piece. The
    // separator must not be empty, because the search moves on by its length.
    int64_t n = 1;
    for (size_t at = 0; (at = find_bytes(text, at, separator)) != text.npos; at += separator.size()) ++n;
    return n;
}

ref piece_of_each(const tal_t* strings, std::string_view separator, int64_t at) {
    if (at < 0)
        return parts_of_each(strings, [=](std::string_view text, int64_t) { return last_piece(text, separator); });
    return parts_of_each(strings, [=](std::string_view text, int64_t) {
        // After `at` separators have been passed, `start` is where the piece begins. For "a,b,c"
        // and 1 the first comma is found at 1, start becomes 2, the next comma is at 3, and
        // substr(2, 1) is "b".
        size_t start = 0, next = 0;
        for (int64_t left = at; left; --left) {
            next = find_bytes(text, start, separator);
            if (next == text.npos) return std::string_view();
            start = next + separator.size();
        }
        // With no further separator the count is npos less start, far more than is left, and
        // substr stops at the end of the text.
        return text.substr(start, find_bytes(text, start, separator) - start);
    });
}

std::optional<ref> pieces_by_place(const tal_t* strings, std::string_view separator, tal_t* spent) {
    // No more than 64 columns, because has_long keeps one bit of a uint64_t for each.
    constexpr size_t most = 64;
    const texts all(strings);
    // The first text decides how many columns there are, so the vector must have a row. With
    // `spent` one column fewer is made, as the last pieces go into that vector.
    const int64_t columns = count_pieces(all[0], separator), made = columns - (spent != nullptr);
    if (columns > int64_t(most)) return std::nullopt;
    tal_str_t* to[most];
    ref out = tal_list_new(columns);
    for (int64_t k = 0; k < made && !out.failed(); ++k) {
        ref column = tal_vec_of_len(TAL_STR, strings->len);
        if (column.failed()) return column;
        to[k] = tal_data<tal_str_t>(column);
        out = tal_list_push(std::move(out), std::move(column));
    }
    if (out.failed()) return out;
    tal_t* const pool = tal_str_pool(strings);
    const char* const base = pool ? tal_data<char>(pool) : nullptr;
    const auto put = [base](std::string_view part, tal_str_t* element) {
        *element = tal_str_element(part, uint64_t(part.data() - base));
        return uint64_t{tal_str_is_long(*element)};
    };
    std::atomic<bool> differ = false;
    std::atomic<uint64_t> has_long = 0; // a bit for each column
    bool done = parallel_range(strings->len, [&](uint32_t, int64_t i, int64_t end) {
        uint64_t any_long = 0;
        for (; i < end && !differ.load(std::memory_order_relaxed); ++i) {
            const std::string_view text = all[i];
            size_t start = 0;
            for (int64_t k = 0; k < columns; ++k) {
                const size_t stop = find_bytes(text, start, separator);
                // A separator has to follow each piece but the last. With three columns, "a,b"
                // fails at k = 1, where none is found, and "a,b,c,d" fails at k = 2, where one
                // still is.
                if ((stop == text.npos) != (k + 1 == columns)) {
                    differ = true;
                    break;
                }
                // Pieces for the place of `spent` are only checked here and not written: a later
                // row may still differ, and then the caller needs the texts as they were.
                if (k < made) any_long |= put(text.substr(start, stop - start), to[k] + i) << k;
                start = stop + separator.size();
            }
        }
        has_long |= any_long;
    });
    if (done && differ) return std::nullopt;
    if (done && spent) { // nobody asks for the texts again
        done = parallel_range(strings->len, [&, last = tal_data<tal_str_t>(spent)](uint32_t, int64_t i, int64_t end) {
            uint64_t any_long = 0;
            // The piece is found and its element built before the row is stored, so the vector may
            // be written while it is being read.
            for (; i < end; ++i) any_long |= put(last_piece(all[i], separator), last + i);
            has_long |= any_long << made;
        });
        if (!done) spent->len = 0; // some are texts, others are pieces
        else out = tal_list_append(std::move(out), spent);
    }
    if (!done) return tal_error("cancel", nullptr);
    // This share keeps the letters alive through the loop, where the pool of a `spent` column is
    // replaced and may have been the last other owner.
    const ref letters = pool ? share(pool) : ref();
    for (int64_t k = 0; k < out->len && !out.failed(); ++k) {
        ref& column = owner(tal_items(out)[k]);
        // A column holds the pool only if its bit says that it has a long piece. Bit `made` stands
        // for the last column where that came from `spent`.
        owner(column->pool) = has_long >> k & 1 ? letters.share() : ref();
        column = texts_apart(std::move(column));
        if (column.failed()) return column.share();
    }
    return out;
}

ref pieces_of_all(const tal_t* strings, std::string_view separator) {
    constexpr int64_t per_task = 1 << 12;
    const texts all(strings);
    // One entry more than there are tasks: 5000 texts make 2 tasks and 3 entries. If the tasks
    // count 7 and 3 pieces, the entries are 0, 7, 3 and after the partial sum 0, 7, 10. Task 1
    // then writes from 7 on, and 10 is the length of the result.
    std::vector<int64_t> start(size_t((all.size() + per_task - 1) / per_task) + 1); // of each task's pieces
    // Counting and writing have to divide the texts alike, or a task would write outside the range
    // that was counted for it.
    const auto each_task = [&](auto&& f) {
        return parallel_each(int64_t(start.size()) - 1, [&](uint32_t, int64_t task) {
            f(size_t(task), task * per_task, std::min(all.size(), (task + 1) * per_task));
        });
    };
    bool done = each_task([&](size_t task, int64_t i, int64_t end) {
        int64_t number = 0;
        for (; i < end; ++i) number += count_pieces(all[i], separator);
        start[task + 1] = number;
    });
    if (!done) return tal_error("cancel", nullptr);
    std::partial_sum(start.begin(), start.end(), start.begin());
    ref out = tal_vec_of_len(TAL_STR, start.back());
    if (out.failed()) return out;
    tal_t* const pool = tal_str_pool(strings);
    std::atomic<bool> has_long = false;
    done = each_task([&](size_t task, int64_t i, int64_t end) {
        const char* const base = pool ? tal_data<char>(pool) : nullptr;
        tal_str_t* to = tal_data<tal_str_t>(out) + start[task];
        bool any_long = false;
        for (; i < end; ++i) {
            const std::string_view text = all[i];
            // The piece is written before the loop looks at `stop`, so a text without separators
            // gives itself and an empty one gives an empty piece. That agrees with count_pieces,
            // on which the room for each task depends.
            for (size_t from = 0, stop = 0; stop != text.npos; from = stop + separator.size()) {
                stop = find_bytes(text, from, separator);
                const std::string_view piece = text.substr(from, stop - from);
                *to = tal_str_element(piece, uint64_t(piece.data() - base));
                any_long |= tal_str_is_long(*to++);
            }
        }
        if (any_long) has_long.store(true, std::memory_order_relaxed);
    });
    if (!done) return tal_error("cancel", nullptr);
    if (has_long) out->pool = share(pool).detach();
    return texts_apart(std::move(out));
}

ref pieces_counted(const tal_t* strings, std::string_view separator) {
    return ask_each<int64_t>(TAL_I64, strings, [=](auto text) { return count_pieces(text, separator); });
}

ref matches_asked(matches_ask what, const tal_t* strings, std::string_view wanted) {
    return make_items(TAL_I64, strings->len, [=, all = texts(strings)](char* out, int64_t i, int64_t end) {
        bool nulls = false;
        for (; i < end; ++i) {
            const std::string_view text = all[i];
            // For "abab" and "ab" the first is 0, the last 2 and the number 2. Where nothing is
            // found the places are null, but the number is 0, as it replaces the null below.
            size_t found = find_bytes(text, 0, wanted);
            int64_t answer = found == text.npos ? type_row<TAL_I64>::null() : int64_t(found), number = 0;
            for (; what != matches_ask::first && found != text.npos; ++number) { // they do not overlap
                answer = int64_t(found);
                found = find_bytes(text, found + wanted.size(), wanted);
            }
            if (what == matches_ask::number) answer = number;
            nulls |= answer == type_row<TAL_I64>::null();
            reinterpret_cast<int64_t*>(out)[i] = answer;
        }
        return nulls;
    });
}

// A text that is too short begins again.
std::optional<ref> taken_of_each(const tal_t* strings, const tal_t* numbers, tal_t* spent) {
    // The bound keeps each size under 256, so that it fits into `taken` below.
    if (!row_numbers::are_below(most_repeated, numbers)) return std::nullopt;
    const auto take = [all = texts(strings), count = row_numbers(numbers)](text_builder& to, int64_t i) {
        const std::string_view text = all[i];
        const int64_t n = count[i];
        const size_t size = size_t(n < 0 ? -n : n), length = text.size();
        if (length >= size) return to.add(text.substr(n < 0 ? length - size : 0, size));
        char taken[most_repeated];
        // A negative number has to end with the text's last letter, so the start is moved: for -5
        // and "abc" it is 3 - 5 % 3 = 1, which gives "bcabc", while 5 gives "abcab". Where the
        // size is a multiple of the length, the start equals the length and the remainder makes it
        // 0. An empty text gives blanks.
        const size_t first = n < 0 && length ? length - size % length : 0;
        for (size_t k = 0; k < size; ++k) taken[k] = length ? text[(first + k) % length] : ' ';
        to.add({taken, size});
    };
    return texts_of(strings->len, spent, take);
}

std::optional<ref> dropped_of_each(const tal_t* strings, const tal_t* numbers) {
    if (!row_numbers::are_below(UINT32_MAX, numbers)) return std::nullopt;
    return parts_of_each(strings, [count = row_numbers(numbers)](std::string_view text, int64_t i) {
        const int64_t n = count[i];
        // More letters than there are cut the text down to nothing: -5 on "abc" cuts 3.
        const size_t cut = std::min(size_t(n < 0 ? -n : n), text.size());
        return n < 0 ? text.substr(0, text.size() - cut) : text.substr(cut);
    });
}

std::optional<ref> letter_changed_of_each(const tal_t* strings, int64_t at, const char* to, tal_t* spent) {
    // All lengths are checked before a letter is written, because the texts may themselves be
    // `spent` and must be whole if nothing is answered. `at` must not be negative, which this test
    // would let through.
    std::atomic<bool> fit = true;
    const bool done = parallel_range(strings->len, [&](uint32_t, int64_t i, int64_t end) {
        const tal_str_t* const from = tal_data<tal_str_t>(strings);
        if (!std::all_of(from + i, from + end, [at](const tal_str_t& s) { return int64_t(s.len) > at; })) fit = false;
    });
    if (!done) return tal_error("cancel", nullptr);
    if (!fit) return std::nullopt;
    return texts_of(strings->len, spent, [=, all = texts(strings)](text_builder& builder, int64_t i) {
        const std::string_view text = all[i];
        add_written(builder, text.size(), [&](char* room) {
            char* const end = copy_text(room, text);
            // The letter is looked up as an unsigned byte, so `to` needs an entry for each of the
            // 256.
            room[at] = to[uint8_t(text[size_t(at)])];
            return end;
        });
    });
}

ref reversed_texts(const tal_t* strings, tal_t* spent) {
    return texts_of(strings->len, spent, [all = texts(strings)](text_builder& to, int64_t i) {
        const std::string_view text = all[i];
        add_written(to, text.size(), [&](char* room) { return std::reverse_copy(text.begin(), text.end(), room); });
    });
}

ref joined_by_row(std::span<const tal_t* const> columns, std::string_view separator, tal_t* spent) {
    std::vector<decltype(by_row(nullptr))> all;
    int64_t n = 0;
    for (const tal_t* x : columns) {
        all.push_back(by_row(x));
        // The number of rows comes from the string vectors, which must agree in length; with none
        // of them there are no rows.
        if (x->type == TAL_STR) n = x->len;
    }
    return texts_of(n, spent, [&, separator](text_builder& to, int64_t i) {
        // Between k columns stand k - 1 separators, so there must be at least one column. For "a"
        // and "bc" with "-" the size is 1 + 1 + 2 = 4.
        size_t size = separator.size() * (all.size() - 1);
        for (const auto& text_at : all) size += text_at(i).size();
        add_written(to, size, [&](char* end) {
            for (size_t k = 0; k < all.size(); ++k) {
                const std::string_view text = all[k](i);
                if (k) end = std::copy(separator.begin(), separator.end(), end);
                end = std::copy(text.begin(), text.end(), end);
            }
            return end;
        });
    });
}

ref chosen_by_row(const tal_t* flags, const tal_t* x, const tal_t* y, tal_t* spent) {
    const uint8_t* flag = tal_data<uint8_t>(flags);
    // The flags set the number of rows, so a string vector on either side needs at least as many.
    return texts_of(flags->len, spent, [flag, yes = by_row(x), no = by_row(y)](text_builder& to, int64_t i) {
        to.add(flag[i] ? yes(i) : no(i));
    });
}

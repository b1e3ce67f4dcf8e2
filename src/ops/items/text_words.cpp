// A word is a function of one text; three ways lead it through a column. `change_texts` makes new texts, on all
// threads. `change_symbols` changes each symbol that occurs once, and then looks the new ids up by the old ones.
// `ask_texts` stores what the function answers.
#include "ops/items/text_words.h"

#include <array>
#include <cstddef>
#include <cstring>
#include <optional>
#include <string>

#include "ops/items/glob.h"
#include "ops/items/lanes.h"
#include "ops/rows/buffer.h"
#include "ops/rows/column.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "runtime/ascii.h"
#include "vec/atom.h"
#include "vec/sym_audit.h"

namespace {

// An atom carries the negative of its column's type, so this holds for one single text and not for
// a column of them.
bool is_text(const tal_t* x) { return x->type == -TAL_STR || x->type == -TAL_SYM; }
// Only for what `is_text` accepts: whatever is no symbol is read as a string. The view points into
// memory held elsewhere, so x has to outlive it.
std::string_view text_of(const tal_t* x) { return x->type == -TAL_SYM ? tal_sym_text(x->i64) : string_of(x); }
ref no_text(const char* word, const tal_t* x) {
    return tal_error("type", "%s: expected text, got %s", word, tal_type_name(x->type));
}

// A column of texts or symbols; a list of single ones becomes such a column.
ref text_column(const char* word, tal_t* x) {
    // A column that is of text already goes through with one more holder and no copying.
    if (x->type == TAL_STR || x->type == TAL_SYM) return share(x);
    if (x->type != TAL_LIST) return no_text(word, x);
    // The new column is of strings even where the list holds symbols, so what a word makes of such
    // a list are strings too.
    ref out = tal_vec_new(TAL_STR, x->len);
    for (int64_t i = 0; i < x->len && !out.failed(); ++i) {
        // An item may be a null pointer; the null object takes its place, so that the check and
        // the error message have a type to read.
        const tal_t* item = tal_items(x)[i] ? tal_items(x)[i] : &__tal_null;
        if (!is_text(item)) return no_text(word, item);
        out = tal_str_vec_append(std::move(out), text_of(item));
    }
    return out;
}

// `type` is that of the atom asked about, so a symbol gives a symbol. A negative id means that the
// new text could not be interned.
ref atom_of(int8_t type, std::string_view text) {
    if (type != -TAL_SYM) return tal_str(text);
    const int64_t id = tal_sym_intern(text);
    return id < 0 ? tal_oom() : tal_sym(id);
}

// An error in place of the strings is handed on, so callers can pass the outcome of `build_texts`
// unchecked. The views lie in `strings`, which must stay until the interning is over. The ids are
// written 64 bits wide here, and 32 in `change_symbols`.
ref symbols_of(const ref& strings) {
    if (strings.failed()) return strings.share();
    const texts from(strings);
    std::vector<std::string_view> all(size_t(from.size()));
    for (size_t i = 0; i < all.size(); ++i) all[i] = from[int64_t(i)];
    ref out = tal_vec_of_len(TAL_SYM, from.size());
    if (out.failed()) return out;
    return tal_sym_intern_many(all.data(), from.size(), tal_data<int64_t>(out)) ? std::move(out) : tal_oom();
}

// ---- the same change to every text -------------------------------------------------------------------------

// change(text, room) answers the new text, which may lie in the old one, or in `room`.
template <class F>
ref change_symbols(const tal_t* x, F&& change) {
    audit_symbols(x);
    ref out = tal_column_new(TAL_SYM, x->len);
    if (out.failed()) return out;
    uint32_t* to = tal_data<uint32_t>(out);
    std::string room;
    // Counted before anything is interned: the ids in x lie below it, while the changed texts may
    // get ids beyond it, which the loops over the table need not visit.
    const int64_t symbols = tal_sym_count();
    // With 16,000 symbols a column of up to 1,000 rows is changed row by row, and one of 1,001
    // goes through the table.
    if (x->len <= symbols / 16) { // not worth a table of all symbols
        for (int64_t i = 0; i < x->len; ++i) {
            // The text may lie in `room`, so it has to be interned before the next call fills the
            // room again.
            const int64_t id = tal_sym_intern(change(tal_sym_text(tal_sym_at(x, i)), room));
            if (id < 0) return tal_oom();
            to[i] = uint32_t(id);
        }
        return out;
    }
    auto changed = buffer<uint32_t>::zeroed(symbols); // by id; first it marks those that occur
    if (!changed) return tal_oom();
    return with_ids(x, [&]<class Id>(type_tag<Id>) -> ref {
        const Id* ids = tal_data<Id>(x);
        const bool marked = parallel_range(x->len, [&](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) {
                uint32_t* mark = &changed[int64_t(ids[i])];
                // Threads may meet at the same symbol, but they all store the same 1, so relaxed
                // order is enough. Loading first spares a write, and the traffic between
                // processors, for symbols that are marked already.
                if (!__atomic_load_n(mark, __ATOMIC_RELAXED)) __atomic_store_n(mark, 1, __ATOMIC_RELAXED);
            }
        });
        // Runs in the calling thread alone, between the two parallel passes, so one `room` serves
        // for all. A cancelled first pass skips it.
        for (int64_t id = 0; marked && id < symbols; ++id) {
            if (!changed[id]) continue;
            const int64_t now = tal_sym_intern(change(tal_sym_text(id), room));
            if (now < 0) return tal_oom();
            // Here the slot turns from a mark into the new id. Each slot is visited once and its
            // mark read before, so a new id of 0 can't be taken for a symbol that does not occur.
            changed[id] = uint32_t(now);
        }
        const bool done = marked && parallel_range(x->len, [&](uint32_t, int64_t start, int64_t end) {
                              for (int64_t i = start; i < end; ++i) to[i] = changed[int64_t(ids[i])];
                          });
        return done ? std::move(out) : tal_error("cancel", nullptr);
    });
}

// Chooses the way by the form of x: a single text is changed at once and keeps its type, a symbol
// column is changed by distinct symbols, and strings are built row by row.
template <class F>
ref change_texts(const char* word, tal_t* x, F&& change) {
    if (is_text(x)) {
        std::string room;
        // The answer may lie in `room`, which therefore has to live until the atom is made.
        return atom_of(x->type, change(text_of(x), room));
    }
    const ref column = text_column(word, x);
    if (column.failed()) return column.share();
    if (column->type == TAL_SYM) return change_symbols(column, change);
    const texts from(column);
    return build_texts(
        from.size(),
        [&](text_builder& to, int64_t i) {
            // Rows are built on several threads, so each has its own room, which keeps its
            // capacity from row to row. It is filled anew for the next row, so `add` must be done
            // with the bytes when it returns.
            thread_local std::string room;
            to.add(change(from[i], room));
        },
        0);
}

// ---- upper and lower ---------------------------------------------------------------------------------------

using letters = std::array<char, 256>;

// Counts in an int, so that 256 can end the loop and bytes from 128 on are not taken for negative
// ones. With ('a', -32) the entry at 97 becomes 65, and the one at 123 stays 123.
constexpr letters letters_from(char first, int step) {
    letters to{};
    for (int c = 0; c < 256; ++c) to[size_t(c)] = char(c >= first && c < first + 26 ? c + step : c);
    return to;
}
constexpr letters to_upper = letters_from('a', -32), to_lower = letters_from('A', 32);

// The index is made unsigned because a char may be signed: byte 200 would otherwise ask for entry
// -56. Each byte is read before it is written, so `to` may be `from`.
void map_letters(const letters& map, const char* from, int64_t n, char* to) {
    for (int64_t i = 0; i < n; ++i) to[i] = map[uint8_t(from[i])];
}

// Letters beside each other that all move by one step, as in `upper`: many are changed at once.
struct letter_run {
    // A count of 0 means that the table is no single run; callers then have to go through the
    // table letter by letter.
    uint8_t first = 0, count = 0, step = 0;

    // Looks for the first byte that moves, counts its neighbours that move as far, and then makes
    // sure that no other byte moves. For `to_upper` this gives first 97, count 26 and step 224,
    // which is -32 modulo 256.
    explicit letter_run(const letters& map) {
        const auto moves = [&](int c) { return uint8_t(uint8_t(map[size_t(c)]) - c); };
        int c = 0;
        while (c < 255 && !moves(c)) ++c;
        // The search stopped at 255 at the latest, so c fits into a byte. If nothing moves, step
        // is 0 and the next loop must not count.
        first = uint8_t(c), step = moves(c);
        for (; c < 256 && moves(c) == step && step; ++c) ++count;
        while (c < 256 && !moves(c)) ++c;
        if (c < 256) count = 0; // others change as well
    }
    explicit operator bool() const { return count; }

    // One unsigned comparison checks both ends of the run. For upper case 'c' gives 99 - 97 = 2,
    // below 26, and becomes 99 + 224 = 67 modulo 256, which is 'C'. 'A' gives 65 - 97 = 224 modulo
    // 256 and stays.
    FOR_EACH_PROCESSOR static void change(letter_run run, const uint8_t* from, int64_t n, uint8_t* to) {
        INDEPENDENT_ITEMS
        for (int64_t i = 0; i < n; ++i)
            to[i] = uint8_t(from[i] + (uint8_t(from[i] - run.first) < run.count ? run.step : 0));
    }
    // Of texts as they lie in a string vector: all letters of short ones, and the first four of others.
    void change(const tal_str_t* from, int64_t n, tal_str_t* to) const {
        using bytes [[gnu::vector_size(16)]] = uint8_t;
        // Masks over a whole element, with ones just where its first n letters lie. They keep the
        // length, and the place in the pool, from being changed as if they were letters.
        static constexpr auto letters_of = [] { // by how many there are
            std::array<std::array<uint8_t, 16>, tal_str_inline_max + 1> all{};
            for (size_t n = 0; n < all.size(); ++n)
                for (size_t i = 0; i < n; ++i) all[n][offsetof(tal_str_t, inlined) + i] = 0xff;
            return all;
        }();
        for (int64_t i = 0; i < n; ++i) {
            bytes text, letters;
            std::memcpy(&text, from + i, sizeof text);
            // A long text keeps its first four bytes in the element as well as in the pool, so
            // both copies have to change alike.
            std::memcpy(&letters, &letters_of[tal_str_is_long(from[i]) ? 4 : from[i].len], sizeof letters);
            // The comparison gives 0xff for bytes within the run and 0 for others; with the mask
            // and the step this leaves the step for letters to change and 0 for the rest.
            text += bytes(bytes(text - first) < count) & letters & step;
            std::memcpy(to + i, &text, sizeof text);
        }
    }
};

// The texts keep their lengths, so the elements keep their places, and the pool changes as a whole.
ref with_letters(const letters& map, const ref& x, bool here) {
    if (x.failed()) return x.share();
    const tal_t* pool = tal_str_pool(x);
    // The pool may have other holders even if the vector has none, and they would see their texts
    // change. Then a new vector is made.
    here = here && !(pool && tal_is_shared(pool));
    // With `here` the source and the target are the same memory, which works because each element
    // and byte is read before it is written.
    ref out = here ? x.share() : tal_str_vec_new(x->len, pool ? pool->len : 0);
    if (out.failed()) return out;
    const tal_str_t* from = tal_data<tal_str_t>(x);
    tal_str_t* to = tal_data<tal_str_t>(out);
    const letter_run run(map);
    bool done = parallel_range(x->len, [&](uint32_t, int64_t start, int64_t end) {
        if (run) return run.change(from + start, end - start, to + start);
        for (int64_t i = start; i < end; ++i) {
            // The whole element comes first, to carry over its length and its place in the pool;
            // then its letters are written over.
            to[i] = from[i];
            map_letters(map, from[i].inlined, tal_str_is_long(from[i]) ? 4 : from[i].len, to[i].inlined);
        }
    });
    if (pool) {
        const char* bytes = tal_data<char>(pool);
        char* into = tal_data<char>(out->pool);
        // The pool is cut by bytes, without regard to where texts begin, since each byte changes
        // by itself.
        done = done && parallel_range(pool->len, [&](uint32_t, int64_t start, int64_t end) {
                   if (!run) return map_letters(map, bytes + start, end - start, into + start);
                   letter_run::change(run, reinterpret_cast<const uint8_t*>(bytes) + start, end - start,
                                      reinterpret_cast<uint8_t*>(into) + start);
               });
    }
    return done ? std::move(out) : tal_error("cancel", nullptr);
}

// A string vector goes the short way, elements and pool as a whole. Single texts, symbols and
// lists are changed text by text, in a room of the same length.
ref in_case(const char* word, const letters& map, tal_t* x) {
    if (x->type == TAL_STR) return letters_changed(x, map.data());
    return change_texts(word, x, [&](std::string_view text, std::string& room) -> std::string_view {
        room.resize(text.size());
        map_letters(map, text.data(), int64_t(text.size()), room.data());
        return room;
    });
}

// ---- an answer for every text ------------------------------------------------------------------------------

template <class T, class F>
ref ask_texts(const char* word, tal_t* x, F&& ask) {
    if (is_text(x)) return make_atom<T>(typename T::item(ask(text_of(x))));
    const ref column = text_column(word, x);
    if (column.failed()) return column.share();
    const texts from(column);
    return make_items(T::code, from.size(), [&](char* out, int64_t start, int64_t end) {
        auto* to = reinterpret_cast<typename T::item*>(out);
        for (int64_t i = start; i < end; ++i) to[i] = typename T::item(ask(from[i]));
        // No answer is null, so the vector is made without nulls.
        return false;
    });
}

// The pattern is prepared once, and the one matcher then answers for all rows, on whichever thread
// they run.
ref matches(const char* word, tal_t* x, const tal_t* pattern, glob_dialect dialect) {
    if (!is_text(pattern)) return tal_error("type", "%s: pattern must be a string", word);
    const glob matcher(text_of(pattern), dialect);
    return ask_texts<type_row<TAL_B8>>(word, x, [&](std::string_view text) { return matcher.matches(text); });
}

// ---- parts of texts ----------------------------------------------------------------------------------------

// A whole number for all rows, or one for each.
class row_numbers {
public:
    // An atom is put into a vector of one item, so that the same view reads both forms. An empty
    // `failure` means success, and only then may the other methods be called.
    failure open(const char* word, const tal_t* x) {
        const bool atom = tal_is_atom(x);
        const int8_t type = atom ? int8_t(-x->type) : x->type;
        const bool number = (type >= TAL_U8 && type <= TAL_F64) && (atom || tal_is_vector(x));
        if (!number) return tal_error("type", "%s: expected a number, got %s", word, tal_type_name(x->type));
        held = atom ? tal_vec_of_len(type, 1) : share(const_cast<tal_t*>(x));
        if (held.failed()) return held.share();
        if (atom) store_typed_elem(held, 0, x);
        // The view reads the memory of `held`, which therefore has to be a member and be set
        // first.
        items.emplace(held);
        if (items->len == 1) single = items->integer(0);
        return {};
    }
    // A column of one item counts as single too, and so serves any number of rows.
    bool is_single() const { return items->len == 1; }
    int64_t size() const { return items->len; }
    int64_t operator[](int64_t i) const { return is_single() ? single : items->integer(i); }

private:
    ref held;
    std::optional<column_view> items;
    int64_t single = 0;
};

// A null, as the cuts below recognize it. Being negative, it also works as a length that takes all
// that follows.
constexpr int64_t no_number = INT64_MIN;

// From "hello", start 2 and length 3 take "ell". A start below 1 is taken as 1, without shortening
// the length. A length past the end stops at the end.
std::string_view part_of(std::string_view text, int64_t start, int64_t length) {
    // Subtracts only from a start above 1, so the smallest number can't overflow. A place behind
    // the text must be caught before `substr`, which would throw.
    const uint64_t from = start > 1 ? uint64_t(start - 1) : 0;
    if (start == no_number || from >= text.size()) return {};
    return text.substr(from, length < 0 ? text.npos : size_t(length));
}

} // namespace

ref upper_fn(tal_t* x) { return in_case("upper", to_upper, x); }
ref lower_fn(tal_t* x) { return in_case("lower", to_lower, x); }
// `to` has 256 entries. If `texts_apart` answers another vector than the one given, that one is
// new and can be written over; else it takes the caller's word through `spent`.
ref letters_changed(tal_t* strings, const char* to, const tal_t* spent) {
    letters map;
    std::copy_n(to, map.size(), map.begin());
    const ref own = texts_apart(share(strings));
    return with_letters(map, own, own.get() != strings || strings == spent);
}

ref trim_fn(tal_t* x) {
    return change_texts("trim", x, [](std::string_view text, std::string&) { return trim(text, " "); });
}

ref strlen_fn(tal_t* x) {
    return ask_texts<type_row<TAL_I64>>("strlen", x, [](std::string_view text) { return text.size(); });
}

ref like_fn(tal_t* x, tal_t* pattern) { return matches("like", x, pattern, glob_dialect::engine); }
ref ilike_fn(tal_t* x, tal_t* pattern) { return matches("ilike", x, pattern, glob_dialect::engine_nocase); }

ref substr_fn(tal_t** args, int64_t) {
    row_numbers start, length;
    if (failure problem = start.open("substr", args[1])) return problem;
    if (failure problem = length.open("substr", args[2])) return problem;
    // A null stands for the rest of each text, but as an item of a column it makes its row null.
    const auto cut = [&, by_row = tal_is_vector(args[2])](std::string_view text, int64_t i) {
        return by_row && length[i] == no_number ? std::string_view() : part_of(text, start[i], length[i]);
    };
    // The same cut for every row depends on the text alone, so distinct symbols need to be cut
    // just once. Any row number would do; 0 is passed.
    if (start.is_single() && length.is_single())
        return change_texts("substr", args[0], [&](std::string_view text, std::string&) { return cut(text, 0); });
    const bool one = is_text(args[0]); // cut in many ways
    const ref column = one ? share(args[0]) : text_column("substr", args[0]);
    if (column.failed()) return column.share();
    const texts from(column);
    // One text with three starts gives three rows. With a single start the lengths count the rows,
    // and a column of texts sets its own number.
    const int64_t n = !one ? from.size() : start.is_single() ? length.size() : start.size();
    for (const row_numbers* numbers : {&start, &length}) {
        if (!numbers->is_single() && numbers->size() != n)
            return tal_error("length", "substr: %lld numbers for %lld texts", (long long)numbers->size(), (long long)n);
    }
    ref out = build_texts(
        n, [&](text_builder& to, int64_t i) { to.add(cut(one ? text_of(column) : from[i], i)); }, 0);
    // Symbols could not go through `change_symbols` here, as the same one may be cut differently
    // in each row. They are built as strings and interned at the end.
    return std::abs(column->type) == TAL_SYM ? symbols_of(out) : std::move(out);
}

ref replace_text_fn(tal_t** args, int64_t) {
    for (const tal_t* x : {args[1], args[2]}) {
        if (!is_text(x)) return no_text("replace", x);
    }
    const std::string_view pattern = text_of(args[1]), by = text_of(args[2]);
    return change_texts("replace", args[0], [&](std::string_view text, std::string& room) -> std::string_view {
        // An empty pattern is found at every place without moving on, so it replaces nothing.
        size_t at = pattern.empty() ? text.npos : text.find(pattern);
        if (at == text.npos) return text;
        room.clear();
        size_t from = 0;
        // The search goes on in the old text behind the last find, so what was put in is not
        // searched again: "aaa" with "aa" replaced by "b" becomes "ba".
        for (; at != text.npos; at = text.find(pattern, from)) {
            room.append(text, from, at - from).append(by);
            from = at + pattern.size();
        }
        return room.append(text, from);
    });
}

ref join_texts_fn(tal_t** args, int64_t n) {
    if (n < 2 || n > 255) return tal_error("arity", "concat: expected 2 to 255 arguments, got %lld", (long long)n);
    int64_t rows = 1;
    int columns = 0; // of text
    bool any_vector = false, strings = false, null = false;
    for (const tal_t* x : std::span(args, size_t(n))) {
        const bool vector = tal_is_vector(x);
        if (!vector && !tal_is_atom(x) && !tal_is_null(x)) return no_text("concat", x);
        any_vector |= vector;
        columns += x->type == TAL_STR || x->type == TAL_SYM;
        strings |= x->type == TAL_STR;
        // Only a single value that is no text can empty the rows; the items of columns are not
        // looked at for this.
        null |= !vector && !is_text(x) && tal_atom_is_null(x);
        // A column of one item is repeated in each row and has no say in their number. Columns of
        // 3, 1 and 3 give 3 rows; 3 and 4 are an error.
        if (!vector || x->len == 1) continue;
        if (rows != 1 && x->len != rows)
            return tal_error("length", "concat: %lld texts beside %lld", (long long)x->len, (long long)rows);
        rows = x->len;
    }
    struct piece {
        std::optional<texts> column;
        std::string_view text; // the same in each row
    };
    std::vector<piece> pieces;
    const tal_t* last = nullptr;
    // With a null among the arguments no pieces are gathered, and so each row comes out empty.
    for (const tal_t* x : std::span(args, null ? 0 : size_t(n))) {
        const bool column = x->type == TAL_STR || x->type == TAL_SYM;
        if (column && x->len != 1) pieces.push_back({texts(last = x), {}});
        else if (column) pieces.push_back({{}, texts(x)[0]});
        else if (is_text(x)) pieces.push_back({{}, text_of(x)});
    }
    if (!any_vector) {
        std::string joined;
        for (const piece& p : pieces) joined += p.text;
        return tal_str(joined);
    }
    // All other pieces are the same in each row, so the result depends on the symbol alone and is
    // joined once for each distinct one.
    if (columns == 1 && last && last->type == TAL_SYM) {
        return change_symbols(last, [&](std::string_view text, std::string& room) -> std::string_view {
            room.clear();
            for (const piece& p : pieces) room += p.column ? text : p.text;
            return room;
        });
    }
    ref out = build_texts(
        rows,
        [&](text_builder& to, int64_t i) {
            thread_local std::string room;
            room.clear();
            for (const piece& p : pieces) room += p.column ? (*p.column)[i] : p.text;
            to.add(room);
        },
        0);
    // A string column among the arguments makes the answer strings. Without one it is symbols,
    // even if the single texts are strings.
    return strings ? std::move(out) : symbols_of(out);
}

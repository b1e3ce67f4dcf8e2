// Columns of text: read whichever way a value keeps them, and made by many threads at once.
//
// To q a list of strings is a general list of char vectors, and a short one is. A long one is kept as one string vector
// (vec/str.h): no block for each text, nothing to count. Nobody need know which: `texts` reads both, `text_builder` and
// `make_texts` make the one that fits the length, and a verb of q that says in its row that it takes `texts` is given
// string vectors; all others get the list.
#pragma once

#include <algorithm>
#include <atomic>
#include <functional>
#include <numeric>
#include <optional>
#include <span>
#include <vector>

#include "mem/copy.h"
#include "mem/pages.h"
#include "runtime/pool.h"
#include "vec/str.h"
#include "vec/sym.h"

// The texts of a string vector, a list of char vectors or a symbol vector, slices of them included. On any thread, for as
// long as the value lives and stays as it is.
//
//   const texts urls(column);
//   if (!urls) return ...;           // something else
//   for (int64_t i = 0; i < urls.size(); ++i) total += urls[i].size();
class texts {
public:
    explicit texts(const tal_t* value);
    explicit operator bool() const { return count >= 0; }
    int64_t size() const { return count; }

    std::string_view operator[](int64_t i) const {
        if (strings) return tal_str_text(strings[i], pool);
        if (lists) return {tal_data<char>(lists[i]), size_t(lists[i]->len)};
        return tal_sym_text(tal_sym_at(symbols, i));
    }

private:
    const tal_str_t* strings = nullptr;
    const char* pool = nullptr;
    tal_t* const* lists = nullptr;
    const tal_t* symbols = nullptr;
    int64_t count = -1;
};

// What is asked of each text of a string vector, on any thread: a column of answers.
using text_question = std::function<ref(tal_t* strings)>;

extern const int64_t long_texts; // items from which on a list of strings is kept as a string vector

// Texts one behind another, for as long as it takes. A task on the pool fills one of its own, and the column is made of
// all of them in their order.
//
//   std::vector<text_builder> parts(tasks);
//   parallel_each(tasks, [&](uint32_t, int64_t t) { while (...) parts[t].add(cell); });
//   ref column = text_builder::join(parts);
class text_builder {
public:
    text_builder() = default;
    // Writes n texts right to their place in a column. Long ones stay in the pool that `close` answers, null where there are
    // none, until `add_pools` brings them there.
    text_builder(tal_str_t* place, int64_t n) : items(place), room(n) {}
    ref close();
    // The same for long ones that go right to the column's pool, from byte `start` up to `end`; false in the end where they
    // found no room.
    text_builder(tal_str_t* place, int64_t n, char* pool, int64_t start, int64_t end)
        : items(place), room(n), letters(pool), next(start), stop(end) {}
    bool fits();

    // Without memory it stops taking texts, and the column is an error.
    void add(std::string_view text) {
        if (count == room && !grow()) return;
        if (text.size() <= tal_str_inline_max) items[count] = tal_str_element(text, 0);
        else if (!add_long(text)) return;
        ++count;
    }
    int64_t size() const { return count; }
    int64_t long_bytes() const { return pool ? pool->len : 0; }

    ref column(); // of this one; it is empty then
    // Of all, which are empty then. With fewer texts than `vector_from` it is a list.
    static ref join(std::span<text_builder> parts, int64_t vector_from = long_texts);
    // The same behind the texts of a string vector, or of none yet, which will have as many as `expected` in the end.
    static ref add_to(ref strings, std::span<text_builder> parts, int64_t expected = 0);

private:
    bool grow();
    bool add_long(std::string_view text);
    ref taken(); // its texts as a vector; it is empty then

    tal_str_t* items = nullptr;
    int64_t count = 0, room = 0;
    ref strings, pool;       // where `items` are its own, these; and the long texts
    char* letters = nullptr; // null, or where those go
    int64_t next = 0, stop = 0;
    failure problem;
};

// A column of n texts that can be asked for by their number, from any thread and twice: text_at(i). From 0 on it is always a
// string vector.
template <class F>
ref make_texts(int64_t n, F&& text_at, int64_t vector_from = long_texts);

// A column of n texts that are made one by one: add(builder, i) adds text i, on any thread; in a long column some are made
// twice. It may take the place of a `spent` one.
template <class F>
ref build_texts(int64_t n, F&& add, int64_t vector_from = long_texts, tal_t* spent = nullptr);
// The same where a task has something in common: add(builder, start, end).
template <class F>
ref build_texts_in_parts(int64_t n, int64_t per_task, F&& add, int64_t vector_from = long_texts,
                         tal_t* spent = nullptr);

// A long string vector among the arguments of a call that only the call holds. What makes a text for each of its texts, and
// then looks at none of them again, may write over it: texts of texts need no second column.
inline tal_t* spent_texts(std::span<tal_t* const> args) {
    for (tal_t* x : args) {
        const bool texts = x && x->type == TAL_STR && x->len >= long_texts;
        if (texts && !(x->attrs & ~TAL_ATTR_HAS_NULLS) && !tal_is_shared(x)) return x;
    }
    return nullptr;
}

// The two ways to keep a list of strings.
ref texts_as_list(tal_t* strings);     // the char vectors of a string vector; other values as they are
bool may_be_packed(const tal_t* item); // a char vector without marks of its own
ref pack_texts(ref list);              // a list of strings as a string vector; other lists as they are
inline ref texts_packed(ref list) {    // the same where the list is as long as that
    return list && list->type == TAL_LIST && list->len >= long_texts ? pack_texts(std::move(list)) : std::move(list);
}
// The same for a list that grew by so many items: it is looked at each time that its length has doubled.
ref texts_packed_in_growth(ref list, int64_t added);

// A string vector that uses little of a large pool gets one of its own, so that the rest can go.
ref texts_apart(ref strings);

// One text of them all, with a separator between them.
ref joined_texts(const tal_t* strings, std::string_view separator);

// Letters at a place that has room for them: where they end.
inline char* copy_text(char* to, std::string_view text) {
    return tal_copy(to, text.data(), text.size()), to + text.size();
}
// The same for the texts from one number up to another, which write(to, i) puts there, with a separator before each but the
// first of all.
template <class F>
char* copy_texts(char* to, int64_t first, int64_t end, std::string_view separator, F&& write) {
    for (int64_t i = first; i < end; ++i) to = write(i ? copy_text(to, separator) : to, i);
    return to;
}

// ---- writing many texts ------------------------------------------------------------------------

// Texts for a string vector, which tasks on the pool write at once: each says first how many bytes it has, so that all
// know their place.
class text_places {
public:
    explicit text_places(int64_t n) : n(n), start(size_t((n + per_task - 1) / per_task) + 1) {}

    template <class F>
    bool measure(F&& text_at) { // false when it was interrupted
        const bool done = each_task([&](int64_t task, int64_t from, int64_t to) {
            int64_t bytes = 0;
            for (int64_t i = from; i < to; ++i) {
                const size_t size = std::string_view(text_at(i)).size();
                bytes += size > tal_str_inline_max ? int64_t(size) : 0;
            }
            start[size_t(task) + 1] = bytes;
        });
        for (size_t t = 1; t < start.size(); ++t) start[t] += start[t - 1];
        return done;
    }
    int64_t bytes() const { return start.back(); } // of the long ones

    // The long ones go to the pool, from byte `base` on.
    template <class F>
    bool write(F&& text_at, tal_str_t* elements, char* pool, int64_t base) {
        return each_task([&](int64_t task, int64_t from, int64_t to) {
            uint64_t at = uint64_t(base + start[size_t(task)]);
            for (int64_t i = from; i < to; ++i) {
                const std::string_view text = text_at(i);
                elements[i] = tal_str_element(text, at);
                if (!tal_str_is_long(elements[i])) continue;
                std::memcpy(pool + at, text.data(), text.size());
                at += text.size();
            }
        });
    }

private:
    static constexpr int64_t per_task = 1 << 14;
    template <class F>
    bool each_task(F&& f) {
        return parallel_each(int64_t(start.size()) - 1, [&](uint32_t, int64_t task) {
            f(task, task * per_task, std::min(n, (task + 1) * per_task));
        });
    }
    int64_t n;
    std::vector<int64_t> start; // by task, in bytes
};

inline bool has_room_for_texts(int64_t n, int64_t long_bytes = 0) {
    return tal_vm_has_room_for(n * int64_t(sizeof(tal_str_t)) + long_bytes);
}

// How many bytes the long ones of n texts take at least, told by some from all over the column. In one region they may be
// much longer than elsewhere. `size` is how long each is, if it seems to be the same for all.
template <class F>
int64_t least_long_bytes(int64_t n, F&& add, int64_t* size) {
    constexpr int64_t worth_it = 1 << 21, looks = 16, counted = 12, texts_each = 64;
    if (n < worth_it) return 0;
    int64_t bytes[looks];
    for (int64_t k = 0; k < looks; ++k) {
        text_builder some;
        add(some, n / looks * k, n / looks * k + texts_each);
        bytes[k] = some.long_bytes();
    }
    std::ranges::sort(bytes);
    if (bytes[0] == bytes[looks - 1] && bytes[0] % texts_each == 0) *size = bytes[0] / texts_each;
    return int64_t(double(std::accumulate(bytes, bytes + counted, int64_t{0})) / (looks * texts_each) * double(n));
}

// The long texts of a column's items from `begin` on, so many of which have left theirs in each of these pools. There will be
// as many items in the end as the column has.
failure add_pools(tal_t* column, int64_t begin, int64_t per_pool, std::span<ref> pools);

// A long column of texts that all seem to be so long, as those of times are: each knows its place. Nothing where some are
// longer.
template <class F>
std::optional<ref> build_texts_of_size(int64_t n, int64_t size, int64_t per_task, F&& add) {
    ref out = tal_str_vec_new(n, n * size);
    if (out.failed()) return out;
    std::atomic<bool> fit = true;
    const bool done = parallel_each((n + per_task - 1) / per_task, [&](uint32_t, int64_t task) {
        const int64_t start = task * per_task, end = std::min(n, start + per_task);
        text_builder part(tal_data<tal_str_t>(out) + start, end - start, tal_data<char>(out->pool), start * size,
                          end * size);
        if (fit.load(std::memory_order_relaxed)) add(part, start, end);
        if (!part.fits()) fit = false;
    });
    if (!done) return tal_error("cancel", nullptr);
    return fit ? std::optional(std::move(out)) : std::nullopt;
}

// Texts are written right to their place. Long ones get there in rounds, so that beside the column there is never
// more than one of those.
template <class F>
ref build_texts_in_parts(int64_t n, int64_t per_task, F&& add, int64_t vector_from, tal_t* spent) {
    if (spent && (spent->len != n || n <= per_task)) spent = nullptr;
    int64_t size = 0;
    if (!has_room_for_texts(spent ? 0 : n) || !has_room_for_texts(spent ? 0 : n, least_long_bytes(n, add, &size)))
        return tal_oom();
    if (size > tal_str_inline_max && !spent) {
        if (std::optional<ref> out = build_texts_of_size(n, size, per_task, add)) return std::move(*out);
    }
    if (n <= per_task) {
        text_builder all;
        const bool done = parallel_each(n > 0, [&](uint32_t, int64_t) { add(all, 0, n); });
        return done ? text_builder::join({&all, 1}, vector_from) : tal_error("cancel", nullptr);
    }
    ref out = spent ? share(spent) : tal_str_vec_new(n, 0);
    if (out.failed()) return out;
    const ref read = std::move(owner(out->pool)); // the long texts of a spent one, which are still looked at
    out->attrs = 0;
    const int64_t in_round = std::max<int64_t>(1, (1 << 18) / per_task) * per_task;
    for (int64_t begin = 0; begin < n; begin += in_round) {
        const int64_t stop = std::min(n, begin + in_round);
        std::vector<ref> pools(size_t((stop - begin + per_task - 1) / per_task));
        const bool done = parallel_each(int64_t(pools.size()), [&](uint32_t, int64_t task) {
            const int64_t start = begin + task * per_task, end = std::min(stop, start + per_task);
            text_builder part(tal_data<tal_str_t>(out) + start, end - start);
            add(part, start, end);
            pools[size_t(task)] = part.close();
        });
        failure problem = done ? add_pools(out, begin, per_task, pools) : failure(tal_error("cancel", nullptr));
        if (problem) return out->len = 0, std::move(problem); // a spent one is half made, and may be shown
    }
    return n < vector_from ? texts_as_list(out) : std::move(out);
}

template <class F>
ref build_texts(int64_t n, F&& add, int64_t vector_from, tal_t* spent) {
    const auto add_some = [&](text_builder& to, int64_t i, int64_t end) {
        for (; i < end; ++i) add(to, i);
    };
    return build_texts_in_parts(n, 1 << 12, add_some, vector_from, spent);
}

template <class F>
ref make_texts(int64_t n, F&& text_at, int64_t vector_from) {
    if (!has_room_for_texts(n)) return tal_oom();
    text_places places(n);
    if (!places.measure(text_at)) return tal_error("cancel", nullptr);
    ref out = tal_str_vec_new(n, places.bytes());
    if (out.failed()) return out;
    char* pool = out->pool ? tal_data<char>(out->pool) : nullptr;
    if (!places.write(text_at, tal_data<tal_str_t>(out), pool, 0)) return tal_error("cancel", nullptr);
    return n < vector_from ? texts_as_list(out) : std::move(out);
}

// `x?y`: a domain extended by its new symbols, a search, or chance: `n?y` draws n times, `-n?y` n
// different ones, `0N?y` gives all in random order.
#include <algorithm>
#include <atomic>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "mem/extremes.h"
#include "mem/limits.h"
#include "mem/pages.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/enumerate.h"
#include "qlang/behaviour/search.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "runtime/ascii.h"
#include "runtime/each_step.h"
#include "runtime/pool.h"
#include "runtime/random.h"
#include "vec/sym.h"

namespace {

// A vector of n items that draw() answers one by one.
template <class T, class F>
ref draw_items(int64_t n, F&& draw) {
    ref out = tal_column_new(T::code, n);
    if (out.failed()) return out;
    auto* item = tal_data<typename T::item>(out);
    // Runs on the calling thread in order, so `draw` may keep state from item to item, as the
    // shuffles below do.
    const bool done = each_step(n, [&](int64_t i) { item[i] = typename T::item(draw()); });
    return done ? std::move(out) : q_err(Q_ERR_STOP);
}
using longs = type_row<TAL_I64>;

// The same on all threads, where an item takes one number as a rule: draw(random). A task begins where the stream will be
// by then. When one took more, those behind it are drawn again from there.
template <class T, class F>
ref draw_by_number(int64_t n, F&& draw) {
    ref out = tal_column_new(T::code, n);
    if (out.failed()) return out;
    auto* item = tal_data<typename T::item>(out);
    const auto fill = [&](tal_rng& random, int64_t start, int64_t end) {
        // The copy must be written back after the loop: the caller compares its state or goes on
        // drawing from it.
        tal_rng mine = random; // in registers
        for (int64_t i = start; i < end; ++i) item[i] = typename T::item(draw(mine));
        random = mine;
    };
    constexpr int64_t per_task = 1 << 14;
    tal_rng& stream = tal_rand();
    const tal_rng begin = stream;
    const int64_t tasks = (n + per_task - 1) / per_task;
    const bool alone = tasks < 2 || tal_pool_threads() == 1;
    // The first task that took more numbers than it has items. `tasks` means none so far; 0 means
    // that nothing runs in parallel and the last loop draws everything.
    std::atomic<int64_t> strayed = alone ? 0 : tasks;
    const bool done = parallel_each(strayed, [&](uint32_t, int64_t task) {
        // Whatever lies behind a strayed task is drawn again anyway.
        if (task > strayed) return;
        tal_rng random = begin, after = begin;
        const int64_t end = std::min(n, (task + 1) * per_task);
        // Places `random` where the task begins and `after` where it ends if each item takes one
        // number. Different states after the fill show that some item took more.
        random.skip(uint64_t(task * per_task));
        after.skip(uint64_t(end));
        fill(random, task * per_task, end);
        if (random.state != after.state) keep_least(strayed, task);
    });
    if (!done) return q_err(Q_ERR_STOP);
    // Moves the shared stream over what is kept. With n = 40000 there are three tasks; if task 1
    // strayed, the stream skips 16384 numbers and tasks 1 and 2 are drawn again in order. The
    // result is the same as with one thread.
    if (strayed) stream.skip(uint64_t(std::min(n, strayed * per_task)));
    for (int64_t task = strayed; task < tasks; ++task) {
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
        fill(stream, task * per_task, std::min(n, (task + 1) * per_task));
    }
    return out;
}

// `count` different numbers below `range`: a shuffle that stops after so many, and that writes down
// only what it moved where the range is much longer.
ref deal_indices(int64_t count, int64_t range) {
    // More different numbers than there are cannot be had; past this check `range - i` stays above
    // 0 in both shuffles.
    if (count > range) return q_err(Q_ERR_LENGTH);
    tal_rng& random = tal_rand();
    // For a small part of a long range, a map of the moved places costs less than writing out the
    // whole range.
    if (count < range / 16) {
        std::unordered_map<int64_t, int64_t> moved;
        auto at = [&](int64_t i) {
            auto found = moved.find(i);
            return found == moved.end() ? i : found->second;
        };
        int64_t i = 0;
        return draw_items<longs>(count, [&] {
            // Swaps place i with a later one, j, but notes only what j now holds, as place i is
            // not read again. With range 100, drawing j = 7 gives 7 and notes 0 there; if 7 comes
            // up next, it gives 0.
            int64_t j = i + int64_t(random.below(uint64_t(range - i))), drawn = at(j);
            moved[j] = at(i++);
            return drawn;
        });
    }
    int64_t i = 0;
    // Writes out 0, 1, 2 and so on, then shuffles only the first `count` places.
    ref out = draw_items<longs>(range, [&] { return i++; });
    if (out.failed()) return out;
    int64_t* x = tal_data<int64_t>(out);
    if (!each_step(count, [&](int64_t b) { std::swap(x[b], x[b + int64_t(random.below(uint64_t(range - b)))]); }))
        return q_err(Q_ERR_STOP);
    // The vector was made for the whole range; what lies behind the shuffled part is cut off.
    out->len = count;
    return out;
}

// Items of a list: drawn again and again, or each at most once.
ref pick(tal_t* list, int64_t n, bool deal) {
    const uint64_t len = uint64_t(list->len);
    // Rows are chosen first and the items fetched together afterwards. An empty list has no row to
    // draw, so each row is -1 and the generator is not asked for a number below 0.
    ref rows = deal  ? deal_indices(n, list->len)
               : len ? draw_by_number<longs>(n, [len](tal_rng& random) { return int64_t(random.below(len)); })
                     : draw_items<longs>(n, [] { return -1; });
    if (rows.failed()) return rows;
    ref items = gather(list, tal_data<int64_t>(rows), n);
    return items.failed() ? std::move(items) : q_list_collapse(std::move(items));
}

// Uniform in [0, limit).
template <class T>
ref draw_reals(int64_t n, double limit) {
    using item = typename T::item;
    // Written this way round so that a NaN is refused as well.
    if (!(limit >= 0)) return q_err(Q_ERR_DOMAIN);
    // The greatest value below the limit. Narrowing a double to a 32-bit real can round it up to
    // the limit itself, and the minimum brings it back. With limit 0 every item is 0.
    const item most = std::nextafter(item(limit), item(0));
    return draw_by_number<T>(n, [=](tal_rng& random) { return std::min(item(random.part_of(limit)), most); });
}

// Whole numbers below `limit`; where that is 0, the whole type without its null and infinities.
template <class T>
ref draw_whole(int64_t n, int64_t limit, bool deal) {
    if (deal && limit == 0) return q_err(Q_ERR_NYI);
    if (limit < 0) return q_err(Q_ERR_DOMAIN);
    if (deal) {
        // Dealt as longs and then cast to the type asked for.
        ref drawn = deal_indices(n, limit);
        return drawn.failed() ? std::move(drawn) : q_dollar_cast(T::code, drawn);
    }
    if (limit) return draw_by_number<T>(n, [=](tal_rng& random) { return random.below(uint64_t(limit)); });
    return draw_by_number<T>(n, [](tal_rng& random) {
        using item = typename T::item;
        item x = item(random.next());
        if constexpr (T::is_number) {
            while (T::is_null(x) || x == T::infinity() || x == item(-T::infinity())) x = item(random.next());
        }
        return x;
    });
}

// Symbols stay for ever, so their room is asked for before the first is made: an entry for each, and its part of the tables
// that find them, which are at most half full. Smaller tables keep their addresses.
bool has_room_for_symbols(int64_t n, int64_t names) {
    const int64_t places = tal_address_limit() == UINT64_MAX ? 4 : 8,
                  bytes = int64_t(sizeof(tal_sym_entry_t)) + places * int64_t(sizeof(uint64_t));
    // An estimate: at most min(n, names) different names can come up, less the share that the
    // symbols already there would make up. With 1000 draws from 256 names and 64 symbols that is
    // 256 * 0.75 = 192.
    const int64_t fresh = int64_t(double(std::min(n, names)) * (1 - double(tal_sym_count()) / double(names)));
    return tal_vm_has_room_for(fresh * bytes);
}

// Names of so many letters.
struct name {
    // Without a closing zero, so the count has to be kept apart; text() gives a view into this
    // array that holds as long as the name does.
    char letters[8];
    std::string_view text(int count) const { return {letters, size_t(count)}; }
};
name draw_name(int letters) {
    tal_rng& random = tal_rand();
    name drawn;
    // Four random bits choose one of the 16 letters from a to p, so n letters make 16 to the power
    // of n names.
    for (int i = 0; i < letters; ++i) drawn.letters[i] = char('a' + (random.next() & 15));
    return drawn;
}

// Each is looked up once.
ref draw_from_few_names(int64_t n, int letters) {
    // One place for each possible name, -1 while it has no symbol. Its caller allows at most 4
    // letters, so there are at most 65536 places.
    std::vector<int64_t> known(size_t{1} << (4 * letters), -1);
    bool full = false;
    ref out = draw_items<narrow_sym<uint32_t>>(n, [&] {
        const name drawn = draw_name(letters);
        size_t number = 0;
        // Reads the letters as digits in base 16: "ba" is 1 * 16 + 0 = 16.
        for (char letter : drawn.text(letters)) number = number << 4 | size_t(letter - 'a');
        int64_t& id = known[number];
        if (id < 0) id = tal_sym_intern(drawn.text(letters));
        // A negative id means that the symbol could not be made. The loop runs on, but the column
        // is then given up.
        full |= id < 0;
        return id;
    });
    return full ? tal_oom() : std::move(out);
}

// New symbols of so many letters.
ref draw_symbols(int64_t n, tal_t* y, bool deal) {
    std::string_view digits = tal_sym_text(y->i64);
    if (digits.empty() || digits.size() > 2 || !std::all_of(digits.begin(), digits.end(), is_digit))
        return q_err(Q_ERR_TYPE);
    int letters = digits.size() == 1 ? digits[0] - '0' : (digits[0] - '0') * 10 + digits[1] - '0';
    if (letters < 1 || letters > 8) return q_err(Q_ERR_LENGTH);
    const int64_t names = int64_t{1} << (4 * letters);
    // Otherwise the loop that looks for new names could not reach n.
    if (deal && n > names) return q_err(Q_ERR_LENGTH);
    if (!has_room_for_symbols(n, names)) return tal_oom();
    // Dealing does not get here, since it has at most as many draws as names.
    if (letters <= 4 && n > names) return draw_from_few_names(n, letters);
    ref out = tal_column_new(TAL_SYM, n);
    if (out.failed()) return out;
    auto* item = tal_data<uint32_t>(out);
    constexpr int64_t in_block = 1 << 16, in_task = 1 << 11;
    std::vector<name> block(size_t(std::min(n, in_block)));
    std::unordered_set<int64_t> drawn;
    for (int64_t done = 0; done < n;) {
        const int64_t count = std::min(n - done, in_block);
        // The letters are drawn in order on this thread, so the names do not depend on how the
        // tasks below are shared out.
        for (name& each : std::span(block).first(size_t(count))) each = draw_name(letters);
        std::atomic<bool> full = false;
        const bool whole = parallel_each((count + in_task - 1) / in_task, [&](uint32_t, int64_t task) {
            std::string_view texts[in_task];
            int64_t ids[in_task];
            const int64_t start = task * in_task, end = std::min(count, start + in_task);
            for (int64_t i = start; i < end; ++i) texts[i - start] = block[size_t(i)].text(letters);
            // `done` stays as it is while the tasks run, and each task writes to a range of its
            // own.
            if (!tal_sym_intern_many(texts, end - start, ids)) full = true;
            else std::copy_n(ids, end - start, item + done + start);
        });
        if (full) return tal_oom();
        if (!whole || tal_interrupted()) return q_err(Q_ERR_STOP);
        if (!deal) done += count;
        else { // what came before is drawn once more, behind the others
            // Keeps the first of each symbol and moves it forward: 5 7 5 leaves 5 7, and the next
            // block begins behind them. `done` does not pass `i`, so nothing is overwritten before
            // it is read.
            for (int64_t i = done, end = done + count; i < end; ++i)
                if (drawn.insert(item[i]).second) item[done++] = item[i];
        }
    }
    return out;
}

ref draw_guids(int64_t n) {
    // Guids have a generator of their own, so drawing them does not move the stream of the other
    // draws.
    tal_rng& random = tal_rand_guids();
    ref out = tal_vec_of_len(TAL_GUID, n);
    if (out.failed()) return out;
    for (guid_t& id : items<guid_t>(out)) {
        id = {{random.next(), random.next()}};
        auto* byte = reinterpret_cast<uint8_t*>(&id);
        byte[6] = uint8_t((byte[6] & 0x0f) | 0x40); // version 4: random
        // The two highest bits are set to 10, which marks the usual UUID variant.
        byte[8] = uint8_t((byte[8] & 0x3f) | 0x80);
    }
    return out;
}

ref draw_from_atom(int64_t n, tal_t* y, bool deal) {
    int8_t type = int8_t(-y->type);
    if (type == TAL_SYM) return draw_symbols(n, y, deal);
    // A guid has no limit to draw below, so the null guid is the one that asks for new ones.
    if (type == TAL_GUID) return tal_atom_is_null(y) ? draw_guids(n) : q_err(Q_ERR_TYPE);
    bool can_deal = type == TAL_U8 || (type >= TAL_I16 && type <= TAL_I64);
    if (deal && !can_deal) return q_err(Q_ERR_TYPE);
    if (type == TAL_CHARV && y->u8 != ' ') return q_err(Q_ERR_NYI);
    return with_type(type, [&]<class T>(type_tag<T>) -> ref {
        // Both were answered above; the branch is there because this is compiled for every type.
        if constexpr (T::cls == type_class::guid || T::cls == type_class::symbol) return q_err(Q_ERR_NYI);
        else if constexpr (T::cls == type_class::character)
            return draw_by_number<T>(n, [](tal_rng& random) { return 'a' + random.below(26); });
        else if constexpr (T::cls == type_class::boolean)
            return draw_by_number<T>(
                n, [one = y->i64 != 0](tal_rng& random) { return one ? random.below(1) : random.next() & 1; });
        else if constexpr (T::is_float) return draw_reals<T>(n, atom_item<T>(y));
        else if constexpr (T::is_temporal) {
            if (y->i64 < 0) return q_err(Q_ERR_DOMAIN);
            return draw_by_number<T>(n, [limit = uint64_t(y->i64)](tal_rng& random) { return random.below(limit); });
        } else return draw_whole<T>(n, y->i64, deal);
    });
}

} // namespace

ref q_roll(tal_t* x, tal_t* y) {
    // The order of the tests decides what `?` means: extending a domain comes first, then a search
    // when the left side is a collection, a dictionary or a table, and chance last.
    if (std::optional<ref> extended = q_enum_extend_try(x, y)) return std::move(*extended);
    if (is_collection(x) || q_type_is_dict(x) || q_type_is_table(x)) return q_search_find(x, y);
    int64_t n;
    if (!q_type_strict_i64(x, &n)) return q_err(Q_ERR_TYPE);
    bool from_list = y->type == TAL_LIST || (tal_is_vector(y) && y->type != TAL_ENUM);
    // Tested before the sign, since a null long is the least number: it would pass for negative
    // and cannot be negated.
    if (tal_atom_is_null(x)) {
        if (from_list) return pick(y, y->len, true);
        if (y->type != -TAL_I32 && y->type != -TAL_I64) return q_err(Q_ERR_NYI);
        // Deals as many as there are, which gives 0 to y - 1 in random order. A null on the right
        // is negative and is refused.
        return y->i64 < 0 ? q_err(Q_ERR_TYPE) : deal_indices(y->i64, y->i64);
    }
    // The sign says how to draw: -3 asks for three different items, 3 for three that may repeat.
    bool deal = n < 0;
    if (deal) n = -n;
    if (from_list) return pick(y, n, deal);
    return tal_is_atom(y) && y->type > -TAL_ENUM ? draw_from_atom(n, y, deal) : q_err(Q_ERR_NYI);
}

// `f each` over a long list of strings. Words that look at nothing but their arguments are called by all threads, and
// texts that they answer become a string vector again.
#include "ops/groups/aggregate.h"
#include "ops/rows/fill.h"
#include "ops/rows/reverse.h"
#include "ops/rows/texts.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/run/call.h"
#include "qlang/run/iterators.h"
#include "qlang/run/text_parts.h"
#include "qlang/values/items.h"
#include "qlang/values/match.h"
#include "qlang/values/text_lists.h"
#include "qlang/values/word_row.h"

namespace {

// Size of the argument arrays below. `open` turns away calls with more, so that the copies never
// run past their end.
constexpr int most_args = 4;

// A built-in word with a text in one place and the rest of its arguments.
struct text_call {
    // After `open` this is the built-in itself, even where a projection was given.
    tal_t* f = nullptr;
    tal_t* args[most_args];
    // `place` is the index of the text in `args`: -1 until it is found, and `open` fails if it
    // stays so.
    int64_t n = 0, place = -1;
    // Set where the word takes the whole string vector in one call, by `of_all`, and not one text
    // after another.
    bool at_once = false;

    // False when it is none, or one that may not run on any thread.
    bool open(tal_t* given, const q_op_row* row, tal_t* const* with, int64_t count, int64_t text_at) {
        f = given;
        if (q_carrier(f) == Q_PROJECTION) { // ssr[;"a";"b"]
            // A projection gets one argument, which has to fill its one hole; so its own slots are
            // held against most_args here, and not `count`.
            if (count != 1 || f->len - Q_PROJ_ARGS > most_args) return false;
            for (int64_t i = Q_PROJ_ARGS; i < f->len; ++i, ++n) {
                args[n] = q_slot(f, int(i));
                if (args[n] && !q_is_hole(args[n])) continue;
                // With a second hole, as in ssr[;;"b"], one text would not complete the call.
                if (place >= 0) return false;
                place = n;
            }
            // The row is read while f is still the projection; the next line puts the function
            // underneath in its place.
            row = q_fn_row(f);
            f = q_slot(f, Q_PROJ_FN);
            if (q_is_builtin(f) && !row) row = n == 1 ? q_registry_row_of(f, 1) : q_registry_operand_row(f);
        } else {
            if (count > most_args) return false;
            std::copy_n(with, count, args);
            n = count;
            place = text_at;
        }
        // A projection without a hole still has `place` at -1 and ends here.
        if (!q_is_builtin(f) || !row || place < 0) return false;
        const q_op_spec& form =
            row->dyadic.kind == Q_FORM_NONE ? row->monadic : row->form(n); // `ssr` has one for three
        if (!form.any_thread) return false;
        at_once = form.each_text;
        // Those that take a function as well would run it on any thread.
        return std::all_of(args, args + n, [&](tal_t* x) { return x == args[place] || (x && !q_is_fn(x)); });
    }
    // Each call fills an array of its own, so that one `text_call` stays unchanged while several
    // threads use it.
    ref operator()(tal_t* text) const {
        tal_t* now[most_args];
        std::copy_n(args, n, now);
        now[place] = text;
        return q_call_native(f, now, n);
    }
    // Calls the body directly, with the whole vector where a text would stand. The type of f tells
    // how the body takes its arguments: one, two, or an array with its length.
    ref of_all(tal_t* strings) const {
        tal_t* now[most_args];
        std::copy_n(args, n, now);
        now[place] = strings;
        switch (f->type) {
        case TAL_UNARY: return tal_fn_body1(f)(now[0]);
        case TAL_BINARY: return tal_fn_body2(f)(now[0], now[1]);
        default: return tal_fn_body_n(f)(now, n);
        }
    }
};

// `2#'texts` and `-1_'texts`.
std::optional<ref> parts(const q_op_row* word, const tal_t* count, const tal_t* strings, tal_t* spent) {
    const std::string_view name = word ? word->name : "";
    if (count->type != -TAL_I64) return std::nullopt;
    return name == "#"   ? taken_of_each(strings, count, spent)
           : name == "_" ? dropped_of_each(strings, count)
                         : std::nullopt;
}

// `texts except\:" "` and `texts inter\:"0123456789"`; `texts?\:"@"` and `"@"in/:texts`.
std::optional<ref> by_letters(const q_op_row* word, const tal_t* given, tal_t* strings, bool texts_first,
                              tal_t* spent) {
    const std::string_view name = word->name;
    std::string_view letters;
    if (!given || std::abs(given->type) != TAL_CHARV || !q_text_of(given, &letters)) return std::nullopt;
    if (texts_first && (name == "except" || name == "inter")) {
        // Marks are indexed by byte, through uint8_t because a plain char may be negative. For
        // `except` they begin as true and the given letters are cleared; for `inter` it is the
        // other way round. With "0a", `inter` keeps the '0' and 'a' of each text, and `except`
        // keeps the rest.
        letter_marks stays;
        stays.fill(name == "except");
        for (const char c : letters) stays[uint8_t(c)] = name == "inter";
        return letters_kept(strings, stays, spent);
    }
    const bool place = texts_first && name == "?", found = !texts_first && name == "in";
    // The search below is for one letter, so a vector of letters (a positive type) is turned away,
    // as are other words.
    if (given->type > 0 || (!place && !found)) return std::nullopt;
    return make_items(place ? TAL_I64 : TAL_B8, strings->len,
                      [=, from = texts(strings), c = letters[0]](char* to, int64_t i, int64_t end) {
                          for (; i < end; ++i) {
                              const std::string_view text = from[i];
                              // A missing letter gives npos, which becomes the length: '@' is at 1
                              // in "a@b" and at 3 in "abc". For `?` that is the answer as it
                              // stands; for `in` a place below the length means true.
                              const size_t at = std::min(text.find(c), text.size());
                              if (place) reinterpret_cast<int64_t*>(to)[i] = int64_t(at);
                              else to[i] = at < text.size();
                          }
                          return false;
                      });
}

// `"J"$'texts` is `"J"$texts`, and so it is for a width and for symbols.
bool casts_all(const q_op_row* word, const tal_t* to) {
    if (!word || word->name != std::string_view("$")) return false;
    return to->type == -TAL_CHARV || to->type == -TAL_I64 || (to->type == -TAL_SYM && to->i64 == 0);
}

std::optional<ref> counts(const tal_t* lists) {
    const std::span all(tal_items(lists), size_t(lists->len));
    // Set from any part of the work and read once make_items has returned; it orders no other
    // data, so relaxed stores are enough.
    std::atomic<bool> unknown = false;
    ref out = make_items(TAL_I64, lists->len, [&, all](char* to, int64_t start, int64_t end) {
        constexpr int64_t ahead = 16; // the items lie all over the memory
        for (int64_t i = start; i < end; ++i) {
            // Held within this run of items: near its end the last one is asked for again, and
            // nothing beyond it.
            __builtin_prefetch(all[size_t(std::min(i + ahead, end - 1))]);
            const int64_t n = q_count(all[size_t(i)]);
            if (n < 0) unknown.store(true, std::memory_order_relaxed);
            reinterpret_cast<int64_t*>(to)[i] = n;
        }
        return false;
    });
    // One item without a count makes the whole answer nothing, whatever was counted for the
    // others.
    return unknown ? std::nullopt : std::optional(std::move(out));
}

} // namespace

std::optional<ref> q_total_of_each(const tal_t* f, const tal_t* lists) {
    if (lists->type != TAL_LIST || lists->len < long_texts) return std::nullopt;
    const q_op_row* word = q_registry_row_of(f, 1);
    const q_group_rule end = word ? word->monadic.by_group : q_group_rule();
    // Counting comes first because it needs none of the checks on items that the totals below
    // make.
    if (end.count && end.ops[0] == agg::count) return counts(lists);
    if (!end.count) return std::nullopt;
    const std::span all(tal_items(lists), size_t(lists->len));
    const bool first = end.ops[0] == agg::first;
    if (!first && end.ops[0] != agg::last) { // a total of a vector, such as `sum each` and `any each`
        const tal_unary_fn total = word->monadic.f1 ? word->monadic.f1 : word->monadic.plain1;
        // One null, atom, empty or nested item turns the whole list away, since `total` is called
        // directly on each item.
        const auto is_plain = [](const tal_t* x) { return x && x->type > 0 && x->type <= TAL_TIME && x->len; };
        if (!total || !std::ranges::all_of(all, is_plain)) return std::nullopt;
        ref totals = q_map_numbers(lists->len, [=](int64_t i) {
            ref one = total(all[size_t(i)]);
            // An empty ref becomes an error, so that the check below sees a failure.
            return one ? std::move(one) : q_err(Q_ERR_TYPE);
        });
        // A stop is passed on; after other errors the answer is nothing, as for a list that cannot
        // be taken here.
        return totals.failed() && !q_err_is(totals, Q_ERR_STOP) ? std::nullopt : std::optional(std::move(totals));
    }
    const auto lacks_text = [](const tal_t* x) { return x && x->type == TAL_STR && !x->len; };
    return std::ranges::any_of(all, lacks_text) ? std::nullopt : q_item_of_each(lists, first ? 0 : -1);
}

// x has to be a string vector. If y is one too, texts are compared pairwise and y must be as long
// as x; otherwise y is one value that each text is compared with.
ref q_match_texts(const tal_t* x, const tal_t* y) {
    const tal_str_t *a = tal_data<tal_str_t>(x), *b = y->type == TAL_STR ? tal_data<tal_str_t>(y) : nullptr;
    const char *a_pool = tal_str_pool_bytes(x), *b_pool = b ? tal_str_pool_bytes(y) : nullptr;
    const bool text = y->type == TAL_CHARV && y->len <= UINT32_MAX; // nothing else is like a text
    // `one` describes y as an element at offset 0, so b_pool has to point at y's own letters for
    // the comparison to find them.
    const tal_str_t one = text ? tal_str_element(chars_of(y), 0) : tal_str_t{};
    if (text) b_pool = tal_data<char>(y);
    return make_items(TAL_B8, x->len, [=](char* same, int64_t start, int64_t end) {
        if (!b && !text) return std::fill(same + start, same + end, 0), false;
        for (int64_t i = start; i < end; ++i) same[i] = tal_str_same(a[i], a_pool, b ? b[i] : one, b_pool);
        return false;
    });
}

// Tries the ways made for particular words first and the general `text_call` last. Nothing means
// that no way here fits or that the general one failed.
std::optional<ref> q_each_text(tal_t* f, const q_op_row* row, tal_t* const* args, int64_t n, int64_t text_at,
                               tal_t* spent) {
    tal_t* strings = args[text_at];
    const q_op_row* word = n == 1 ? q_registry_row_of(f, 1) : nullptr;
    // Lengths are taken for short vectors too. Of the ways below, only matching does the same; the
    // others ask for long_texts.
    if (word && word->monadic.by_group.count && word->monadic.by_group.ops[0] == agg::count) return lengths_of(strings);
    if (word && word->monadic.by_group.count && strings->len >= long_texts) {
        const agg end = word->monadic.by_group.ops[0];
        if (end == agg::first || end == agg::last) return q_str_characters(strings, end == agg::first ? 0 : -1);
    }
    if (word && word->calls(reverse_fn) && strings->len >= long_texts) return reversed_texts(strings, spent);
    if (n == 2 && text_at == 1 && strings->len >= long_texts) {
        if (std::optional<ref> out = parts(row, args[0], strings, spent)) return std::move(*out);
        // A cast that fails is dropped, and the ways below are tried instead of answering with its
        // error.
        ref cast = casts_all(row, args[0]) ? row->dyadic.f2(args[0], strings) : ref();
        if (cast && !cast.failed()) return cast;
    }
    if (n == 2 && row && strings->len >= long_texts) {
        if (std::optional<ref> out = by_letters(row, args[1 - text_at], strings, text_at == 0, spent)) return out;
    }
    if (n == 2 && row && row->calls(q_match)) {
        const tal_t* other = args[1 - text_at];
        const ref nothing = tal_null();
        // A string vector has to be hidden here: q_match_texts would compare it pairwise, while
        // the call asks whether each text matches the whole of it.
        return q_match_texts(strings, other && other->type != TAL_STR ? other : nothing.get()); // no text is a list
    }
    if (n == 2 && row && row->calls(q_join) && strings->len >= long_texts) {
        const tal_t* other = args[1 - text_at];
        // `text_at` also gives the order: at 1 the other letters go in front of each text, at 0
        // behind it.
        if (other && std::abs(other->type) == TAL_CHARV && !(other->attrs & ~TAL_ATTR_NOREF))
            return text_at ? joined_by_row({other, strings}, spent) : joined_by_row({strings, other}, spent);
    }
    text_call call;
    if (strings->len < long_texts || !call.open(f, row, args, n, text_at)) return std::nullopt;
    ref out = call.at_once ? call.of_all(strings) : q_str_map(strings, call);
    if (out.failed() && !q_err_is(out, Q_ERR_STOP)) return std::nullopt; // to fail where it can be told
    return out;
}

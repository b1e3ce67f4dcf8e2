// What an iterator does between the calls of its function: which arguments come next, and what becomes of the answers.
// Steps make the calls without leaving their loop (iterated.cpp).
#pragma once

#include <memory>
#include <optional>

#include "qlang/behaviour/number_items.h"
#include "qlang/run/lambda.h"
#include "qlang/run/own_rows.h"
#include "qlang/run/register_items.h"
#include "qlang/values/bare_arguments.h"
#include "qlang/values/items.h"

// All of it for a lambda that has steps, called from outside of any. Those that `f[;y]` holds come first among the arguments;
// a bit for each says which they are. False, and the arguments are there still, where those can't run. The second one is for
// verbs, where memory that ends below is an error.
bool q_run_rounds(q_iter_id iter, tal_t* lambda, std::span<q_out> given, unsigned held, q_out* answer);
bool q_run_rounds_safely(q_iter_id iter, tal_t* lambda, std::span<q_out> given, unsigned held, q_out* answer);

class q_rounds {
public:
    // Takes the arguments of `f/`, `f'` ... for a lambda of this code. False, and they are all there still, where they are
    // more than atoms, vectors, lists and dictionaries.
    // Those that `f[;y]` holds come first; a bit for each says which they are.
    bool begin(q_iter_id iter, tal_t* f, const q_code& code, q_out* given, int n, unsigned holds = 0);

    // The same for any function of one argument under `/` and `\`, and whatever it is given.
    bool begin_one(tal_t* f, bool scan, q_out* given, int n);
    // `f ./:x` and `f .'x`, where each item of x has the arguments of a call. False, and x is there still, where one has more
    // or fewer, or a hole.
    bool begin_lists(tal_t* f, const q_code& code, ref& x);
    // `f each x`, or `f[..]'[x;y]`, of a function with steps: `add` gives what stands whole and, at the places that have a bit
    // in `lists`, the vectors, lists and tables whose items are taken.
    template <class F>
    void begin_each(tal_t* function, const q_code& lambda, unsigned lists, int64_t items, bool keeps, F&& add) {
        code = &lambda;
        count = uint8_t(lambda.params);
        f = share(function);
        for (int k = 0; k < count; ++k) from.add(add(k));
        taken = uint8_t(lists);
        n = items;
        if (lambda.on_registers->changes_rows & lists) change_rows();
        if (keeps || changes_rows) answers.emplace(n);
        else collects_rows = false;
        find_items();
    }
    // `functions@\:x`
    void begin_functions(ref functions, q_out x);
    static bool lists_functions(const q_out& x);
    static const q_code of_any_function; // with one argument: it has to be called in whatever way it can be

    // The code to call with `to`, which belongs to function(); null at the end. Arguments with a bit in `lent` stay here,
    // and are there until the round is over.
    const q_code* next(q_out* to, unsigned lent = 0);
    unsigned lends() const; // to steps that leave them as they are
    // After a number, the next item for steps whose registers serve again, where nothing else changes there. False for all
    // that takes more.
    bool next_item(const q_out& answer, q_out* to);
    // The same after a value that the function is given next: its place, where the register shall own it, or -1.
    int next_after_value(const q_out& answer, q_out* to);

    tal_t* function() const { return asks ? condition.get() : f.get(); }
    tal_t* asked() const { return kind == lasts ? condition.get() : nullptr; } // the condition
    bool is_asking() const { return asks; }
    void take(q_out answer);
    // A row of the table that was taken apart, and is what the function answers for it: it stays there.
    bool keeps_row(const q_out& answer) {
        const bool next = changes_rows && kept == i - 1 && answer.payload == kept;
        return next && on_registers::table_of(answer) == rows && on_registers::has_all_fields(answer) &&
               (kept = i, true);
    }
    // The same for a record that need not be made, as all answers have the same names.
    bool adds_row(const tal_t* names, std::span<const q_out> cells);
    bool next_plain(q_out* to); // the next items, where their registers serve again
    // One answer of many. Errors have to be told of first.
    bool collects(const q_out& answer) {
        if (kind != maps || changes_rows || kept) return false;
        if (joins_lists && joins(answer)) return true;
        val one(answer);
        return ended = ended || (answers && !answers->add(std::move(one))), true;
    }
    void raze() { // that is what becomes of the answers
        changes_rows = false, collects_rows = false;
        if (answers && !keys) answers->join(), joins_lists = true;
    }
    // What `raze` makes of the answers, where that is there already.
    ref razed() { return ended ? ref() : std::move(whole); }
    void keep_none() { // of the answers of what maps, as nobody looks at them
        if (kind == maps && !changes_rows) answers.reset(), collects_rows = joins_lists = false;
    }
    bool keeps_none() const { return kind == maps && !answers && !changes_rows; }
    val result(); // or the error that ended it

private:
    static constexpr int most = q_bare_arguments::most;
    static constexpr int64_t no_end = INT64_MAX;

    enum : uint8_t { maps, converges, repeats, lasts, folds } kind = maps;
    bool scans = false, asks = false, ended = false;
    bool applies = false; // `functions@\:x`: each item is the function of its round
    bool unpacks = false; // with `applies`: each item has the arguments of its round
    bool plain = false;   // for next_item
    bool in_step = false; // for next_plain, where there are several lists
    bool changes_rows = false, collects_rows = true;
    bool joins_lists = false; // all answers so far were lists, and lie in `whole`
    uint8_t count = 1;        // arguments of a call
    uint8_t follows = most;   // the one that gets the last answer
    uint8_t taken = 0;        // a bit for each that is an item
    uint8_t only = 0;         // the one that is, where there are no others
    uint8_t lent = 0;         // what the function only looks at
    bool lent_to_condition = false;
    const q_code *code = nullptr, *condition_code = nullptr;
    int64_t i = 0, n = no_end;
    const int64_t* numbers = nullptr; // of a vector of longs or floats
    const uint8_t* bytes = nullptr;   // of booleans or letters
    uintptr_t number_kind = val::none;
    tal_t* rows = nullptr; // a table whose rows stay there while the function runs
    int64_t kept = 0;      // answers that are rows of that or the next one: all so far, or none
    ref made_rows;
    ref f, condition;
    val now, first; // the last answer; the first value of what converges
    struct places { // only as many are there as the function has parameters
        union {
            val all[most];
        };
        int count = 0;

        places() {}
        ~places() { std::destroy_n(all, count); }
        places(const places&) = delete;
        void begin(int n) { std::uninitialized_value_construct_n(all, count = n); }
        void add(q_out x) { new (&all[count++]) val(x); }
        val& operator[](int place) { return all[place]; }
        const val& operator[](int place) const { return all[place]; }
    } from;                           // lists, and what stands whole beside their items
    val made;                         // an item that had to be
    std::optional<q_results> answers; // of what maps or scans
    ref keys;                         // of a dictionary that is taken apart
    ref whole;

    const q_code* stop();
    const q_code* next_function(q_out* to);
    q_out item(int place, unsigned lent);
    q_out next_there(const q_out& answer) const;
    q_out other_item(int place, unsigned lent);
    void take_other(q_out answer);
    bool joins(const q_out& answer);
    void stand_apart();
    bool begin_few(tal_t* f, q_out* given, unsigned mask, unsigned holds);
    void begin_maps(tal_t* f);
    void change_rows(); // of the one table whose fields the function changes
    void make_records();
    bool measure(const q_out* given, int n, const uint8_t* places, unsigned mask);
    void begin_one(q_out* given, int n);
    void find_items();
    void keep();
    unsigned stays() const { // what is still here while the function runs
        const unsigned all_places = (1u << count) - 1;
        return kind == converges ? all_places : all_places & ~(1u << follows);
    }
};

inline unsigned q_rounds::lends() const { return asks ? lent_to_condition : lent; }

[[gnu::always_inline]] inline q_out q_rounds::item(int place, unsigned lent) {
    const tal_t* v = from[place].get();
    if (v->type == TAL_I64) return {val::i64, tal_data<int64_t>(v)[i]};
    if (v->type == TAL_F64) return {val::f64, tal_data<int64_t>(v)[i]};
    return other_item(place, lent);
}

[[gnu::always_inline]] inline const q_code* q_rounds::next(q_out* to, unsigned lent) {
    const auto given = [lent](const val& x, int place) { return lent >> place & 1 ? x.look() : q_out(x.copy()); };
    if (__builtin_expect(ended || tal_interrupted(), 0)) return stop();
    if (asks) return to[0] = given(now, 0), condition_code;
    if (i == n) return nullptr;
    if (__builtin_expect(applies, 0)) return next_function(to);
    for (int place = 0; place < count; ++place) {
        if (taken >> place & 1) to[place] = item(place, lent);
        else if (place != follows) to[place] = given(from[place], place);
        else to[place] = kind == converges ? given(now, place) : q_out(std::move(now));
    }
    ++i;
    return code;
}

// In the one place that changes: the answer itself, where nothing is taken apart.
[[gnu::always_inline]] inline q_out q_rounds::next_there(const q_out& answer) const {
    return bytes     ? q_out{number_kind, bytes[i]}
           : numbers ? q_out{number_kind, numbers[i]}
           : rows    ? q_out{uintptr_t(rows) | on_registers::row_mark, i}
           : taken   ? on_registers::other_item({from[only].get(), i})
                     : answer;
}

[[gnu::always_inline]] inline bool q_rounds::next_item(const q_out& answer, q_out* to) {
    if (!plain || i == n || tal_interrupted()) return false;
    const q_out item = next_there(answer);
    if (!item.word) return false;
    if (!answers) {
        // nobody looks at them
    } else if (tal_t* const so_far = answers->open(); so_far && takes_behind(so_far, answer)) {
        write_behind(so_far, answer);
    } else if (kind != maps || i != 1 || !answers->add(val(answer))) { // the first one says what they are
        return false;
    }
    if (kind != maps) to[follows] = answer;
    to[only] = item;
    return ++i, true;
}

inline bool q_rounds::next_plain(q_out* to) {
    if ((!plain && !in_step) || kind != maps || i == n || ended || tal_interrupted()) return false;
    for (unsigned left = in_step ? taken : 1u << only; left; left &= left - 1) {
        const int place = std::countr_zero(left);
        const q_out item = in_step ? on_registers::other_item({from[place].get(), i}) : next_there({});
        if (!item.word) return false;
        to[place] = item;
    }
    return ++i, true;
}

[[gnu::always_inline]] inline int q_rounds::next_after_value(const q_out& answer, q_out* to) {
    if (!plain || kind == maps || scans || i == n || tal_interrupted() || q_is_error(answer)) return -1;
    if (taken) {
        const q_out item = next_there(answer);
        if (!item.word) return -1;
        to[only] = item;
    }
    return ++i, follows;
}

[[gnu::always_inline]] inline void q_rounds::take(q_out answer) {
    if (asks && answer.word == val::b8) {
        asks = false;
        ended = !answer.payload;
    } else if (kind >= repeats && !scans && !asks && !q_is_error(answer)) {
        now = answer;
        asks = kind == lasts;
    } else {
        take_other(answer);
    }
}

// What an iterator does between the calls of its function: which arguments come next, and what becomes of the answers.
// Steps make the calls without leaving their loop (iterated.cpp).
#pragma once

#include "qlang/run/lambda.h"
#include "qlang/values/bare_arguments.h"
#include "qlang/values/items.h"

class q_rounds {
public:
    // Takes the arguments of `f/`, `f'` ... for a lambda of this code. False, and they are all there still, where they are
    // more than atoms, vectors and lists.
    // Those that `f[;y]` holds come first; a bit for each says which they are.
    bool begin(q_iter_id iter, tal_t* f, const q_code& code, q_out* given, int n, unsigned holds = 0);

    // The same for any function of one argument under `/` and `\`, and whatever it is given.
    bool begin_one(tal_t* f, bool scan, q_out* given, int n);
    static const q_code of_any_function; // with one argument: it has to be called in whatever way it can be

    // The code to call with `to`, which belongs to function(); null at the end.
    const q_code* next(q_out* to);
    tal_t* function() const { return asks ? condition.get() : f.get(); }
    tal_t* asked() const { return kind == lasts ? condition.get() : nullptr; } // the condition
    bool is_asking() const { return asks; }
    void take(q_out answer);
    val result(); // or the error that ended it

private:
    enum : uint8_t { maps, converges, repeats, lasts, folds } kind = maps;
    bool scans = false, asks = false, ended = false;
    uint8_t count = 1, taken = 0; // arguments of a call, and which of them are items
    uint8_t holds = 0;
    const q_code *code = nullptr, *condition_code = nullptr;
    int64_t i = 0, n = 0;
    ref f, condition;
    val now, first; // the last answer; the first value of what converges
    val from[2];    // lists, and what stands whole beside their items
    val held[2];
    q_results all{0};

    const q_code* stop();
    q_out item(const val& list, int64_t place) const;
    q_out other_item(int64_t place, const val& list) const;
    void take_other(q_out answer);
    void add_held(q_out* to) const;
    bool begin_over(q_iter_id iter, int rank, q_out* given, int n);
    bool begin_each(q_out* given, int n, unsigned mask);
    void hand_over(val& to, q_out& given) { to = std::exchange(given, q_out{}); }
    void keep();
};

[[gnu::always_inline]] inline q_out q_rounds::item(const val& list, int64_t place) const {
    const tal_t* v = list.get();
    if (v->type == TAL_I64) return {val::i64, tal_data<int64_t>(v)[place]};
    if (v->type == TAL_F64) return {val::f64, tal_data<int64_t>(v)[place]};
    return other_item(place, list);
}

[[gnu::always_inline]] inline const q_code* q_rounds::next(q_out* to) {
    if (__builtin_expect(ended || tal_interrupted(), 0)) return stop();
    if (kind == folds) {
        if (i == n) return nullptr;
        to[0] = std::move(now);
        to[1] = item(from[0], i++);
    } else if (kind == maps) {
        if (i == n) return nullptr;
        to[0] = taken & 1 ? item(from[0], i) : q_out(from[0].copy());
        if (count > 1) to[1] = taken & 2 ? item(from[1], i) : q_out(from[1].copy());
        ++i;
    } else if (asks) {
        return to[0] = now.copy(), condition_code;
    } else if (kind == converges) {
        to[0] = now.copy();
    } else {
        if (kind == repeats && i++ == n) return nullptr;
        to[0] = std::move(now);
    }
    if (holds) add_held(to);
    return code;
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

#include "qlang/run/rounds.h"

#include <bit>

#include "ops/items/compare.h"
#include "qlang/run/register_items.h"
#include "qlang/values/match.h"

namespace {

const tal_t* list_of(const q_out& x) {
    const auto* v = reinterpret_cast<const tal_t*>(x.word);
    const bool items = x.word >= val::boxed && (v->type == TAL_LIST || (v->type > 0 && val::kind_of(-v->type)));
    return items ? v : nullptr;
}
bool is_whole(const q_out& x) {
    return x.word && (x.word < val::boxed || reinterpret_cast<const tal_t*>(x.word)->type < 0);
}

// Whether the function asks for nothing but fields of a table's rows, so that no records are made.
bool takes_rows(const q_code& code, const q_out& table) {
    return code.on_registers && code.on_registers->takes_rows & 1 && table.word >= val::boxed &&
           reinterpret_cast<tal_t*>(table.word)->type == TAL_TABLE && on_registers::row_of(table, {val::i64, 0}).word;
}

} // namespace

// Whether a converging function has arrived.
static bool agree(const val& x, const val& y) {
    if (x.is(val::f64) && y.is(val::f64)) {
        const double a = x.as_f64(), b = y.as_f64();
        return a == b || (!far_apart(a, b) && ((a != a && b != b) || tolerant_equal(a, b)));
    }
    if (!x.is_boxed() && !y.is_boxed()) return x.type() == y.type() && x.bits() == y.bits();
    const ref left = x.copy().box(), right = y.copy().box();
    return q_match_rec(left, right);
}

const q_code q_rounds::of_any_function{.params = 1};

bool q_rounds::begin(q_iter_id iter, tal_t* function, const q_code& lambda, q_out* given, int all_given,
                     unsigned held_ones) {
    code = &lambda;
    const int holding = std::popcount(held_ones), n = all_given - holding, rank = lambda.params - holding;
    if (holding > int(std::size(held)) || (held_ones >> lambda.params)) return false;
    for (int i = 0; i < holding; ++i) hand_over(held[i], given[i]); // first, as memory may end below
    q_out* const open = given + holding;
    bool done = false;
    switch (iter) {
    case Q_OVER:
    case Q_SCAN: done = begin_over(iter, rank, open, n); break;
    case Q_EACH: done = rank == n && begin_each(open, n, 3); break;
    case Q_EACH_RIGHT: done = rank == 2 && n == 2 && begin_each(open, 2, 2); break;
    case Q_EACH_LEFT: done = rank == 2 && n == 2 && begin_each(open, 2, 1); break;
    default: break;
    }
    if (!done) {
        for (int i = 0; i < holding; ++i) given[i] = std::move(held[i]);
        return false;
    }
    f = share(function);
    holds = uint8_t(held_ones);
    return true;
}

bool q_rounds::begin_over(q_iter_id iter, int rank, q_out* given, int count_given) {
    scans = iter == Q_SCAN;
    if (count_given > 2 || !given[0].word) return false;
    if (rank == 2) {
        q_out& list = given[count_given - 1];
        const tal_t* v = list_of(list);
        if (!v || !v->len) return false;
        kind = folds;
        n = v->len;
        count = 2;
        if (scans) all = q_results(n);
        hand_over(from[0], list);
        if (count_given == 2) return hand_over(now, given[0]), true;
        now = item(from[0], i++);
        return keep(), true;
    }
    if (rank != 1) return false;
    if (count_given == 1) {
        kind = converges;
        hand_over(now, given[0]);
        first = now.copy();
        return keep(), true;
    }
    condition = val(std::exchange(given[0], q_out{})).box();
    hand_over(now, given[1]);
    if (q_type_is_int_atom(condition)) {
        kind = repeats;
        n = q_type_as_i64(condition);
        if (n < 0) now = val(q_err(Q_ERR_DOMAIN)), ended = true;
    } else {
        kind = lasts;
        asks = true;
        condition_code = &of_any_function;
        failure problem;
        const q_code* known = q_carrier(condition) == Q_LAMBDA ? q_lambda_code(condition, &problem) : nullptr;
        if (known && known->params == 1) condition_code = known;
    }
    return keep(), true;
}

bool q_rounds::begin_each(q_out* given, int count_given, unsigned mask) {
    if (count_given > 2) return false;
    for (int j = 0; j < count_given; ++j) {
        const tal_t* v = mask >> j & 1 ? list_of(given[j]) : nullptr;
        if (count_given == 1 && takes_rows(*code, given[0])) v = reinterpret_cast<tal_t*>(given[0].word);
        if (!v && (mask >> j & 1 ? !is_whole(given[j]) : !given[j].word)) return false;
        if (!v) continue;
        const int64_t items = v->type == TAL_TABLE ? tal_table_nrows(v) : v->len;
        if (taken && n != items) return false;
        n = items;
        taken |= uint8_t(1 << j);
    }
    if (!taken) return false;
    count = uint8_t(count_given);
    for (int j = 0; j < count_given; ++j) hand_over(from[j], given[j]);
    all = q_results(n);
    return true;
}

bool q_rounds::begin_one(tal_t* function, bool scan, q_out* given, int count_given) {
    code = &of_any_function;
    f = share(function);
    return begin_over(scan ? Q_SCAN : Q_OVER, 1, given, count_given);
}

const q_code* q_rounds::stop() {
    if (!ended) now = val(q_err(Q_ERR_STOP));
    return ended = true, nullptr;
}

q_out q_rounds::other_item(int64_t place, const val& list) const {
    tal_t* v = list.get();
    if (v->type == TAL_TABLE) return {uintptr_t(v) | on_registers::row_mark, place};
    const q_out x = on_registers::other_item({v, place});
    if (__builtin_expect(!x.word, 0)) return val(q_item(v, place));
    if (x.word >= val::boxed) tal_retain(reinterpret_cast<tal_t*>(x.word));
    return x;
}

// What is held goes between the others.
void q_rounds::add_held(q_out* to) const {
    for (int place = code->params - 1, open = count - 1, own = std::popcount(holds) - 1; own >= 0; --place)
        to[place] = holds >> place & 1 ? q_out(held[own--].copy()) : to[open--];
}

void q_rounds::keep() {
    if (scans && !ended && !all.add(now.copy())) ended = true;
}

void q_rounds::take_other(q_out given) {
    val answer(given);
    if (answer.failed()) {
        now = std::move(answer);
        ended = true;
    } else if (kind == maps) {
        ended = !all.add(std::move(answer));
    } else if (kind == converges) {
        ended = agree(answer, now) || agree(answer, first);
        if (!ended) now = std::move(answer), keep();
    } else if (asks) {
        bool more = answer.bits() != 0;
        if (!answer.is(val::b8) && !answer.is(val::i64)) {
            const ref truth = std::move(answer).box();
            if (failure why = q_truth_err(truth, &more)) now = val(ref(std::move(why)));
        }
        asks = false;
        ended = !more || now.failed();
    } else {
        now = std::move(answer);
        asks = kind == lasts;
        keep();
    }
}

val q_rounds::result() {
    if (now.failed()) return std::move(now);
    return kind == maps || scans ? q_unboxed(all.done()) : std::move(now);
}

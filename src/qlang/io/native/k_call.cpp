/*
 * Calls a C function with one to eight K made from q values, and turns its answer, or the error it
 * left, into a q value. `run` lends the K out and notes their reference counts, by which `find`
 * later tells a lent object from one the function owns. Calls nest: `running` is the innermost,
 * and the destructor puts the outer one back and releases what was lent or grown.
 */
#include "qlang/io/native/k_call.h"

#include <exception>
#include <utility>

#include "qlang/values/error_kinds.h"

namespace {

template <size_t>
using argument = K;

template <size_t... I>
K call_with(k_call::function f, K* x, std::index_sequence<I...>) {
    return reinterpret_cast<K (*)(argument<I>...)>(f)(x[I]...);
}

template <size_t... N>
K call(k_call::function f, K* x, int64_t n, std::index_sequence<N...>) {
    // The fold tries the counts 1 to 8 and stops at the one equal to n; for any other n nothing is
    // called and y stays null.
    K y = nullptr;
    (void)((int64_t(N + 1) == n && (y = call_with(f, x, std::make_index_sequence<N + 1>()), true)) || ...);
    return y;
}

} // namespace

k_call::borrowed* k_call::find(borrowed* first, size_t n, K x, I own) {
    for (borrowed* b = first; b != first + n; ++b) {
        // A count above the one noted, apart from `own`, means that the function took a reference
        // itself, so the object no longer passes for a lent one.
        if (b->object == x && x->r <= b->references + own) return b;
    }
    return nullptr;
}

k_call::~k_call() {
    running = outer;
    for (int64_t i = 0; i < n; ++i) r0(args[i].object);
    for (const borrowed& b : grown) r0(b.object);
}

ref k_call::run(function f, tal_t** given, int64_t n) {
    k_error_clear();
    K answer = nullptr;
    {
        k_call self;
        K x[8];
        for (; self.n < n; ++self.n) {
            if ((x[self.n] = k_of_tal(given[self.n]))) {
                self.args[self.n].object = x[self.n];
                continue;
            }
            ref why = k_error_take();
            return why ? std::move(why) : q_err(Q_ERR_TYPE);
        }
        for (borrowed* b = self.args; b != self.args + n; ++b) b->references = b->object->r;
        running = &self;
        try {
            answer = call(f, x, n, std::make_index_sequence<8>());
        } catch (const std::exception& thrown) { // of a function in C++
            k_fail(thrown.what());
        }
    }
    if (answer) {
        ref value = k_take(answer);
        k_error_clear();
        return value;
    }
    ref why = k_error_take();
    return why ? std::move(why) : tal_null();
}

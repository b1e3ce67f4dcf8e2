// A C function that q called, while it runs. It borrows its arguments, but may append to them: then it gets a
// copy, which it borrows as well, so that the caller's variable stays as it is.
#pragma once

#include <vector>

#include "qlang/io/native/k_object.h"

class k_call {
public:
    using function = void*; // takes 1 to 8 K and answers one

    // The function's answer as q has it. The arguments are borrowed.
    static ref run(function f, tal_t** args, int64_t n);

    // Appends to *x: `append` consumes the K it is given and answers the longer one, or that K when it fails.
    // `own` references to *x are the function's, and have to do with something else.
    template <class F>
    static K grow(K* x, F&& append, I own = 0);

private:
    struct borrowed {
        K object;
        I references; // when it was lent; the function's own come on top
    };
    k_call() = default;
    ~k_call();
    static borrowed* find(borrowed* first, size_t n, K x, I own);

    borrowed args[8];
    int64_t n = 0;
    std::vector<borrowed> grown; // what took the place of arguments
    k_call* outer = running;
    static inline k_call* running = nullptr;
};

template <class F>
K k_call::grow(K* x, F&& append, I own) {
    borrowed* argument = running ? find(running->args, size_t(running->n), *x, own) : nullptr;
    borrowed* copy = running && !argument ? find(running->grown.data(), running->grown.size(), *x, own) : nullptr;
    if (argument) {
        try {
            running->grown.reserve(running->grown.size() + 1);
        } catch (const std::bad_alloc&) {
            return *x;
        }
        r1(*x);
    }
    K longer = append(*x);
    if (argument && longer == *x) r0(longer);
    else if (argument) running->grown.push_back({longer, longer->r});
    else if (copy) *copy = {longer, longer->r};
    return *x = longer;
}

// The arguments of a call that need no atoms (run/bare_calls.cpp). They lie on the machine's stack, and its frame says
// so by a negative count: `values` points here then. Whoever asks for one by name, as the debugger does, makes atoms of
// all, which the call looks at from then on.
#pragma once

#include "interpreter/machine.h"

struct q_bare_arguments {
    static constexpr int most = 8;

    val_out all[most];
    tal_t* named[most]; // once `asked`
    bool asked;

    // In two halves, as it was written: a load of both at once would have to wait for both stores.
    [[gnu::always_inline]] void set(int i, val_out x) {
        asm("" : "+r"(x.word), "+r"(x.payload));
        all[i].word = x.word;
        all[i].payload = x.payload;
    }
    tal_t** by_name(int n) {
        for (int i = 0; i < n && !asked; ++i) named[i] = share_of(all[i]).detach();
        asked = true;
        return named;
    }
    void look_again(int n) { // somebody may have assigned them
        for (int i = 0; i < n; ++i) {
            val before(all[i]);
            all[i] = val::from(named[i]);
        }
    }
    [[gnu::always_inline]] void release(int n) {
        for (int i = 0; i < n; ++i) val unused(all[i]);
        for (int i = 0; __builtin_expect(asked, 0) && i < n; ++i) tal_release(named[i]);
    }

private:
    static ref share_of(val_out x) {
        if (x.word >= val::boxed) return share(reinterpret_cast<tal_t*>(x.word));
        return val(x).box();
    }
};

// Those that were made before one failed, or before memory ended: they come from the last to the first.
template <int N>
struct arguments_so_far {
    val_out* given;
    int first = N;
    ~arguments_so_far() {
        for (int i = first; i < N; ++i) val unused(given[i]);
    }
};

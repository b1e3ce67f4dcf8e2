// The arguments of a function on their way into its frame or registers: numbers need no atoms.
#pragma once

#include "interpreter/machine.h"

// They lie on the machine's stack.
struct q_bare_arguments {
    static constexpr int most = 8;

    val_out all[most];

    // In two halves, as it was written: a load of both at once would have to wait for both stores.
    [[gnu::always_inline]] void set(int i, val_out x) {
        asm("" : "+r"(x.word), "+r"(x.payload));
        all[i].word = x.word;
        all[i].payload = x.payload;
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

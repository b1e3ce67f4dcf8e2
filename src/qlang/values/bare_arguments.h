// Values of a call that need no atoms: its frame says so by a negative count, and `values` points here then. Who reads one by
// its name, as queries do, gets it alone. Whoever may assign it, as the debugger does, makes atoms of all, which the call
// looks at from then on.
#pragma once

#include "interpreter/machine.h"

struct q_unnamed_values;
struct q_names_for_values {
    ref (*read)(q_unnamed_values& self, int slot);
    tal_t** (*all)(q_unnamed_values& self, int n); // by slot; those that can't be made are absent
};
struct q_unnamed_values {
    const q_names_for_values* names;
    bool asked; // for all
};

// The arguments of a function that does nothing but to look at them (run/bare_calls.cpp). They lie on the machine's stack.
struct q_bare_arguments : q_unnamed_values {
    static constexpr int most = 8;

    val_out all[most];
    tal_t* named[most]; // once `asked`

    // In two halves, as it was written: a load of both at once would have to wait for both stores.
    [[gnu::always_inline]] void set(int i, val_out x) {
        asm("" : "+r"(x.word), "+r"(x.payload));
        all[i].word = x.word;
        all[i].payload = x.payload;
    }
    void begin() {
        static constexpr q_names_for_values by_slot{read, name_all};
        names = &by_slot;
        asked = false;
    }
    static ref read(q_unnamed_values& values, int slot) {
        auto& self = static_cast<q_bare_arguments&>(values);
        return self.asked ? share(self.named[slot]) : share_of(self.all[slot]);
    }
    static tal_t** name_all(q_unnamed_values& values, int n) {
        auto& self = static_cast<q_bare_arguments&>(values);
        for (int i = 0; i < n && !self.asked; ++i) self.named[i] = share_of(self.all[i]).detach();
        self.asked = true;
        return self.named;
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

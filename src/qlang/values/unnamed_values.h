// Values of a call that need no atoms: its frame says so by a negative count, and `values` points here then. Who reads one by
// its name, as queries do, gets it alone. Whoever may assign it, as the debugger does, makes atoms of all, which the call
// looks at from then on.
#pragma once

#include "interpreter/machine.h"

struct q_unnamed_values;
struct q_names_for_values {
    ref (*read)(q_unnamed_values& self, int slot);
    tal_t** (*all)(q_unnamed_values& self); // by slot; those that can't be made are absent
};
struct q_unnamed_values {
    const q_names_for_values* names;
    bool asked; // for all
};

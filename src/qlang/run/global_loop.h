// Loops that stand in no function, as somebody types them, or a script has them: all their variables are globals.
//
//   i:0;while[i<n;s+:f i;note i;i+:1]
//
// What nobody else can look into or change becomes steps that have the globals in registers, like locals. So does a call of
// a function that does nothing but compute, as f may be. All else runs as its nodes, as `note i`: before that the globals get
// what the registers have, and they are looked at again behind it. So views, functions and handlers find what they would
// find without steps.
#pragma once

#include "qlang/run/steps.h"
#include "qlang/values/globals.h"

namespace on_registers {

// Where the globals of a loop lie while it runs.
class loop_globals {
public:
    loop_globals(const global_loop& loop, int64_t turns_left);

    // Again after others were at work; false where steps can't have one of them, or somebody wants to hear of each change.
    bool find(const step_code& code);
    bool find_places(); // the same for the globals alone: a function that has lost its steps meanwhile does what it did
    // Whether one can have such a value without anybody's being told.
    static bool takes(const tal_t* x);
    void read(const step_code& code, q_out* to) const {
        for (int slot : code.used) to[slot] = look_at(*places[slot]);
    }

    tal_t** places[most_locals]; // by slot

private:
    std::span<const int64_t> names;
    const ref turns; // that are left of `do`
    tal_t* left;     // the same as a local, behind the globals
    uint64_t epoch = 0;
};

} // namespace on_registers

namespace run {
// Nothing where there is no room for registers.
std::optional<q_out> run_on_globals(const on_registers::step_code& code, on_registers::loop_globals& globals);
} // namespace run

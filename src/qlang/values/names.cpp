/*
 * Puts names together and finds the variables they stand for, with the latest results kept for
 * each thread in tables of 64 places. A kept result counts while its epoch equals q_env_epoch;
 * after that it is worked out again. Names that fall on the same place push each other out, which
 * costs time but changes no answer.
 */
#include "qlang/values/names.h"

#include <string>

#include "qlang/values/globals.h"
#include "qlang/values/provided_names.h"
#include "vec/sym.h"

template <class Name>
static int64_t joined(int64_t count, Name&& name) {
    std::string out;
    // The first name decides: `a`b becomes a.b, but `:a`b becomes :a/b. With no names at all,
    // name(0) is not asked for.
    const char between = count && tal_sym_text(name(0)).starts_with(':') ? '/' : '.';
    for (int64_t i = 0; i < count; ++i) {
        if (i) out += between;
        out += tal_sym_text(name(i));
    }
    return tal_sym_intern(out);
}

int64_t q_join_names(const tal_t* names) {
    if (names->len == 2) return q_join_names(tal_sym_at(names, 0), tal_sym_at(names, 1));
    return joined(names->len, [names](int64_t i) { return tal_sym_at(names, i); });
}

int64_t q_join_names(int64_t first, int64_t second) {
    struct known_pair {
        int64_t first = 0, second = 0, whole = 0;
        uint64_t epoch = 0; // symbols stand for others when the variables begin anew
    };
    static thread_local constinit known_pair known[64];
    // The cast to unsigned keeps the place within 0 to 63: 5 and 2 give 67, which is place 3.
    known_pair& last = known[uint64_t(first + 31 * second) % std::size(known)];
    if (last.epoch == q_env_epoch && last.first == first && last.second == second) return last.whole;
    const int64_t whole = joined(2, [=](int64_t i) { return i ? second : first; });
    if (whole >= 0) last = {first, second, whole, q_env_epoch};
    return whole;
}

tal_t* q_value_of_name(int64_t name) {
    struct known_name {
        int64_t name = -1;
        q_env_cell cell;
    };
    static thread_local constinit known_name known[64];
    if (name < 0) return nullptr;
    known_name& last = known[uint64_t(name) % std::size(known)];
    if (last.name != name || last.cell.epoch != q_env_epoch) {
        if (q_registry_lookup(name, 1) || q_registry_lookup(name, 2)) return nullptr;
        // The old cell is cleared before it is filled, so a fill that fails cannot leave another
        // name's slot under this name.
        last = {name, {}};
        const int64_t scope = q_env_scope(-1);
        q_env_cell_fill(&last.cell, name);
        q_env_scope(scope);
        if (last.cell.epoch != q_env_epoch) return nullptr;
    }
    tal_t* const value = *last.cell.slot;
    return value && q_carrier(value) != Q_VIEW && !q_provider_carrier_is(value) ? value : nullptr;
}

/*
 * Does the first turns of a loop over globals as plain nodes, and hands the rest to steps that
 * have those globals in registers. locals_to_be picks the names that can have a slot, and the
 * steps are made from them once and kept with the loop. loop_globals then finds where the values
 * lie and checks them before run_on_globals goes on. Where there are no steps, or they can't
 * begin, the nodes do the turns that are left.
 */
#include "qlang/run/global_loop.h"

#include <algorithm>
#include <vector>

#include "qlang/run/registers.h"
#include "qlang/values/type_letters.h"
#include "vec/sym.h"

namespace on_registers {

// The name of the turns that are left, which no variable can have.
static int64_t turns_left() {
    static const int64_t name = tal_sym_intern("turns left");
    return name;
}

bool loop_globals::takes(const tal_t* x) {
    if (!x || x->type <= -TAL_ENUM) return false;
    if (x->type < TAL_ENUM || x->type == TAL_STR) return true;
    if (x->type == TAL_TABLE) return !q_type_is_mounted(x);
    if (x->type != TAL_DICT || !is_plain_dict(const_cast<tal_t*>(x))) return false;
    return tal_items(const_cast<tal_t*>(x))[1]->type != TAL_LIST || !q_env_leads_into(x);
}

static tal_t** place_of(int64_t name) {
    q_env_cell cell;
    return q_env_cell_find(&cell, name);
}

loop_globals::loop_globals(const global_loop& loop, int64_t turns_left)
    : names(loop.names), turns(tal_i64(turns_left)), left(turns) {
    // The turns take the slot behind the last global, just where locals_to_be puts their name, so
    // steps reach them like a local.
    places[names.size()] = &left;
}

bool loop_globals::find_places() {
    if (q_env_watched || q_env_awaits_definition() || tal_eval_get_restricted() || turns.failed()) return false;
    // Places are looked for again only when the epoch has moved. The values are checked at every
    // call, since one may get another type where it lies.
    if (epoch != q_env_epoch) {
        for (size_t i = 0; i < names.size(); ++i)
            if (!(places[i] = place_of(names[i]))) return false;
        epoch = q_env_epoch;
    }
    return std::all_of(places, places + names.size(), [](tal_t** x) { return takes(*x); });
}
bool loop_globals::find(const step_code& code) {
    return find_places() && (!code.may_call || computing_functions{{places, names.size()}}.take_all(code));
}

// The globals that a loop may have as locals, and the turns that are left.
struct locals_to_be {
    std::vector<int64_t> names;
    std::vector<tal_t**> places;

    explicit locals_to_be(const global_loop& loop) {
        for (const lowered_part& part : loop.parts) {
            const q_node& n = *part.node;
            // The + 1 keeps one slot free for the turns, which are added last.
            const bool variable = n.name && n.slot < 0 && n.kind == Q_RUN_OTHER && names.size() + 1 < most_locals;
            if (!variable || std::ranges::find(names, n.name) != names.end()) continue;
            if (tal_sym_text(n.name).find('.') != std::string_view::npos || q_registry_is_reserved(n.name)) continue;
            tal_t** const place = place_of(n.name);
            if (place && loop_globals::takes(*place)) names.push_back(n.name), places.push_back(place);
        }
        static tal_t* some = &q_empty_list;
        names.push_back(turns_left()), places.push_back(&some);
    }
};

} // namespace on_registers

namespace run {

// Most loops that somebody types end soon. Steps are for those that go on.
q_out global_loop(const q_node& self, tal_t**) {
    constexpr int64_t few = 64;
    const auto& loop = static_cast<const on_registers::global_loop&>(self);
    const bool counts = loop.plain == do_;
    val why;
    int64_t left = counts ? turns_of(loop, nullptr, why) : 0;
    // The count stays with the loop from one run to the next. With `do[100;..]` on a fresh loop 64
    // turns run here and left is 36; a loop of 7 turns gets to its steps in the tenth run, with 6
    // left.
    for (; !why.failed() && loop.turns < few; ++loop.turns, --left) {
        if (counts ? left == 0 : !condition(*loop.kids[0], nullptr, why)) break;
        why = do_times(loop, nullptr, 1);
    }
    if (why.failed() || loop.turns < few) return why.failed() ? std::move(why) : val(tal_null());

    if (!loop.looked_at && !tal_parallel_flag) {
        // Set before the steps are made, so that a loop that gets none is not looked at again.
        loop.looked_at = true;
        const on_registers::locals_to_be all(loop);
        loop.code = loop.steps(all.names, all.places);
    }
    if (loop.code && !loop.code->given_up) {
        on_registers::loop_globals globals(loop, left);
        if (std::optional<q_out> answer = globals.find(*loop.code) ? run_on_globals(*loop.code, globals) : std::nullopt)
            return *answer;
    }
    return counts ? do_times(loop, nullptr, left) : while_(loop, nullptr);
}

} // namespace run

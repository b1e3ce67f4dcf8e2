#include "qlang/values/frame.h"

#include <algorithm>

#include "qlang/values/error_kinds.h"
#include "qlang/values/unnamed_values.h"

thread_local constinit q_frame_stack q_frames;
thread_local constinit q_frame q_frame_slots[q_frame_limit] = {};
thread_local constinit const q_node* q_working[q_frame_limit + 1] = {};
int64_t q_env_scope_now = -1;

namespace {

// The frames that a name is searched in: from the view down to the call that it stands in.
template <class Visit>
auto visible_frames(Visit&& visit) -> decltype(visit(q_frame_slots[0])) {
    const q_frame_stack& s = q_frames;
    if (s.view == -2) return {};
    for (int i = s.view >= 0 && s.view < s.depth - 1 ? s.view : s.depth - 1; i >= s.floor; --i) {
        const q_frame& f = q_frame_slots[i];
        if (auto found = visit(f)) return found;
        if (f.opaque()) break;
    }
    return {};
}

int slot_of(const q_frame& f, int64_t name) { // -1 where it has none of that name
    const int count = std::abs(f.count);
    const int64_t* at = std::find(f.names, f.names + count, name);
    return at == f.names + count ? -1 : int(at - f.names);
}
q_unnamed_values& unnamed(const q_frame& f) { return *reinterpret_cast<q_unnamed_values*>(f.values); }

} // namespace

std::optional<ref> q_env_local_find(int64_t name, bool dotted) {
    return visible_frames([&](const q_frame& f) -> std::optional<ref> {
        // Behind a dot only the columns of a phrase are meant, never a lambda's locals.
        if (dotted && f.opaque()) return std::nullopt;
        const int slot = slot_of(f, name);
        if (slot >= 0 && f.count < 0) return unnamed(f).names->read(unnamed(f), slot);
        if (slot >= 0 && f.values[slot]) return share(f.values[slot]);
        if (f.table) return f.table->column(f.table, name);
        return std::nullopt;
    });
}

tal_t** q_env_local_slot(int64_t name) {
    return visible_frames([&](const q_frame& f) -> tal_t** {
        const int slot = slot_of(f, name);
        if (slot < 0) return nullptr;
        return (f.count < 0 ? unnamed(f).names->all(unnamed(f)) : f.values) + slot;
    });
}

q_hidden_locals::q_hidden_locals() : floor(q_frame_floor(-1)) {}
q_hidden_locals::~q_hidden_locals() { q_frame_floor(floor); }

ref q_out_of_memory(int frames, int64_t scope) {
    while (q_frame_depth() > frames) {
        q_frame& top = *q_frame_top();
        top.count = std::max(top.count, 0); // values without names went with the call
        q_frame_pop();
    }
    q_env_scope(scope);
    return q_err(Q_ERR_WSFULL);
}

#include "ops/plan/lazy.h"

namespace {

struct lazy_state {
    lazy_steps of;
    ref value; // once it was asked for
};
lazy_state* state_of(const tal_t* lazy) { return reinterpret_cast<lazy_state*>(lazy->word[0]); }

} // namespace

ref make_lazy(std::shared_ptr<plan> steps, int root) {
    [[maybe_unused]] static const bool known =
        (tal_free_set_graph_fn([](tal_t* lazy) { delete state_of(lazy); }), true);
    auto state = std::make_unique<lazy_state>(lazy_state{{std::move(steps), root}, {}});
    tal_t* lazy = tal_alloc(0);
    if (!lazy) return tal_oom();
    lazy->type = TAL_LAZY;
    lazy->word[0] = reinterpret_cast<uint64_t>(state.release());
    return ref(lazy);
}

ref force_lazy(tal_t* x) {
    if (x->type != TAL_LAZY) return share(x);
    lazy_state& state = *state_of(x);
    if (!state.value) {
        plan& steps = *state.of.steps;
        ref made = steps.run(steps.improve(state.of.root));
        if (made.failed()) return made; // it may have been interrupted, and is worked out when it is asked for again
        state.value = std::move(made);
        if (state.value->type == TAL_TABLE) { // what is added from now on begins here
            state.of.steps = std::make_shared<plan>();
            state.of.root = state.of.steps->table(state.value);
        }
    }
    return state.value.share();
}

lazy_steps steps_of_lazy(const tal_t* lazy) { return state_of(lazy)->of; }

// Arithmetic and comparisons on plain numbers, computed where they stand.
#include "lang/code.h"
#include "ops/items/kernels.h"

namespace {

// In `(+ 1 (* 2 x))` the sum is written over the product, which nobody else has.
[[gnu::noinline]] val_out properly(const talric_node& self, tal_t** locals, tal_op op, val_out x, val_out y) {
    // Boxed so that a vector operand can be handed on by reference and its memory reused for the
    // answer.
    ref left = val(x).box(), right = val(y).box();
    if (tal_is_vector(left) || tal_is_vector(right)) {
        // An empty optional means nothing was done in place. Both operands must then still be
        // whole, as they go on to apply_binary below.
        if (std::optional<ref> answer = apply_binary_in_place(op, left, right)) {
            if (answer->failed()) note_failure(self, locals);
            return val(std::move(*answer));
        }
    }
    val answer = apply_binary(self.value, val(std::move(left)), val(std::move(right)));
    if (answer.failed()) note_failure(self, locals);
    return answer;
}

template <tal_op Op>
val_out compute(const talric_node& self, tal_t** locals) {
    // The right side runs first. If it fails, its error comes back and the left side never runs.
    val y = run(*self.kids[1], locals);
    if (y.failed()) return y;
    val x = run(*self.kids[0], locals);
    if (x.failed()) return x;
    val out;
    if (on_numbers<Op>(x, y, out)) return out;
    return properly(self, locals, Op, std::move(x), std::move(y));
}

template <tal_op Op, bool Constant>
val_out compute_local(const talric_node& self, tal_t** locals) {
    val out;
    // When this says no, neither kid has been run yet, so compute can start from the beginning
    // without running anything twice.
    if (on_local<Op, Constant>(locals, self.slot, self.number, out)) return out;
    return compute<Op>(self, locals);
}

// `(if (< x 2) a b)`. The usual case leaves nothing to clean up, so that the branch takes over the frame.
template <tal_op Op, bool Constant>
val_out choose_local(const talric_node& self, tal_t** locals) {
    // -1 means the comparison could not be settled here, and the general choose takes the whole
    // node; a settled one gives 0 or 1. The value out ends with the if, before the branch runs.
    int yes = -1;
    if (val out; on_local<Op, Constant>(locals, self.slot, self.number, out)) yes = int(out.as_i64());
    if (__builtin_expect(yes < 0, 0)) return talric_run::choose(self, locals);
    const talric_node& branch = *self.kids[yes ? 1 : 2];
    if (branch.kind == talric_node::other) return branch.run(branch, locals);
    return run(branch, locals);
}

template <tal_op Op>
constexpr talric_quick quick() {
    talric_quick made{word_of(Op), compute<Op>, {compute_local<Op, true>}, {compute_local<Op, false>}};
    // Only comparisons get a choose, since choose_local reads the result as 0 or 1.
    if constexpr (is_compare(Op)) {
        made.with_constant.choose = choose_local<Op, true>;
        made.with_local.choose = choose_local<Op, false>;
    }
    return made;
}
const talric_quick words[] = {
    quick<tal_op::add>(), quick<tal_op::sub>(),  quick<tal_op::mul>(), quick<tal_op::div>(),
    quick<tal_op::mod>(), quick<tal_op::idiv>(), quick<tal_op::lt>(),  quick<tal_op::gt>(),
    quick<tal_op::le>(),  quick<tal_op::ge>(),   quick<tal_op::eq>(),  quick<tal_op::ne>(),
};

} // namespace

const talric_quick* quick_word(tal_binary_fn word) {
    for (const talric_quick& quick : words) {
        if (quick.word == word) return &quick;
    }
    return nullptr;
}

talric_run_fn quick_choice(talric_run_fn condition) {
    // A condition is known by the address of its compute_local instance. One that runs plain
    // compute is not found and gives nullptr.
    for (const talric_quick& quick : words) {
        for (const talric_quick::on_local& with : {quick.with_constant, quick.with_local}) {
            if (with.run == condition) return with.choose;
        }
    }
    return nullptr;
}

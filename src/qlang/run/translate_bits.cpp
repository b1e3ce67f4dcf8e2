// The steps of `0b sv(0b vs x)<>0b vs y` and `0b sv(<>/)0b vs'(x;y;z)`: the numbers are combined as they are, and no vector
// of bits is made. What is no whole number goes aside.
#include "qlang/run/call.h"
#include "qlang/run/registers.h"
#include "qlang/run/short_bits.h"
#include "qlang/run/translation.h"

namespace on_registers {

// q_on_bits answers without a word when it can't take the two values. The step then reports false,
// and its target register stays as it was.
template <tal_op Op>
bool registers_of::combines_bits(registers_of& all, const step& s) {
    const q_out x = q_on_bits<Op>(all.at(s.a), all.at(s.b));
    return x.word && (set(all.at(s.to), x.word, x.payload), true);
}
bool registers_of::inverts_bits(registers_of& all, const step& s) {
    // A bit equals 0 just when it is 0, so `eq` against zero flips the bits: 1010 becomes 0101.
    // The zero carries x's own word, so both sides have the same type.
    const q_out x = all.at(s.a), inverted = q_on_bits<tal_op::eq>(x, {x.word, 0});
    return inverted.word && (set(all.at(s.to), inverted.word, inverted.payload), true);
}

namespace {

using combine = bool (*)(registers_of&, const step&);
// Serves as a question and as a choice: on null, has_bits and folded_bits refuse the expression.
combine on_bits(const q_op_row* verb) {
    using enum tal_op;
    if (!verb || !q_quick(verb) || !verb->dyadic.op) return nullptr;
    switch (*verb->dyadic.op) {
    case eq: return registers_of::combines_bits<eq>;
    case ne: return registers_of::combines_bits<ne>;
    case lt: return registers_of::combines_bits<lt>;
    case le: return registers_of::combines_bits<le>;
    case gt: return registers_of::combines_bits<gt>;
    case ge: return registers_of::combines_bits<ge>;
    case min2: return registers_of::combines_bits<min2>;
    case max2: return registers_of::combines_bits<max2>;
    default: return nullptr;
    }
}
bool is_bit(const q_node& n) { return n.kind == Q_RUN_CONST && n.value->type == -TAL_B8; }

} // namespace

// `(<>/)0b vs'(x;y)`: the list, or null.
const q_node* translation::folded_bits(const q_node& n) const {
    const iteration folds = iteration_of(n);
    if (!folds.whole || folds.iter != Q_OVER || folds.count != 1 || !on_bits(q_fn_row(folds.whole))) return nullptr;
    const iteration splits = iteration_of(*folds.args[0]);
    const q_op_row* word = splits.whole && splits.count == 2 ? q_fn_row(splits.whole) : nullptr;
    const bool each = splits.iter == Q_EACH || splits.iter == Q_EACH_RIGHT;
    if (!word || !each || !word->is("vs") || !is_bit(*splits.args[0])) return nullptr;
    const q_node& list = *splits.args[1];
    // A list of one item would leave number_of_bits with nothing to combine, and so without a step
    // that could refuse what is no whole number.
    return list.run == run::list && list.count > 1 ? &list : nullptr;
}

// Walks down to the `0b vs x` parts and gathers their numbers. Before a false answer some may have
// been added already, so `numbers` means something only when the answer is true.
bool translation::has_bits(const q_node& n, std::vector<const q_node*>& numbers) const {
    if (n.kind != Q_RUN_OTHER || !n.kids) return false;
    if (n.count == 3 && is_word(n, "vs") && is_bit(*n.kids[1])) return numbers.push_back(n.kids[2]), true;
    if (inner_name(n) == "not") return has_bits(*n.kids[1], numbers);
    if (q_quick_of(n)) return on_bits(n.row) && has_bits(*n.kids[1], numbers) && has_bits(*n.kids[2], numbers);
    const q_node* const list = folded_bits(n);
    if (list) numbers.insert(numbers.end(), list->kids, list->kids + list->count);
    return list;
}

bool translation::joins_bits(const q_node& n, std::vector<const q_node*>& numbers) const {
    return n.count == 3 && is_word(n, "sv") && is_bit(*n.kids[1]) && has_bits(*n.kids[2], numbers);
}

// Follows the same shapes as has_bits, which must have said yes before, since on_bits and
// folded_bits are not checked again here. Answers a register, or -1.
int translation::number_of_bits(const q_node& n, int want, std::vector<int>* failing) {
    const auto combined = [&](int want, int a, int b, combine how) {
        const called what{.node = &n, .fused = how};
        const int to = want < 0 ? new_register() : want;
        if (!failing) {
            emit(fused, to, a, b);
            emit(aside, 0, 0, call_number(what));
            return to;
        }
        // A pair that can be combined goes on behind the jump, and one that can't runs into it.
        // Where the jump leads is filled in by tries_bits, which finds its place in `failing`.
        const int on = tries_pair(to, a, b, what, attempt);
        failing->push_back(emit(jump));
        steps[size_t(on)].b = here();
        return to;
    };
    if (inner_name(n) == "not") {
        const int x = number_of_bits(*n.kids[1], -1, failing);
        return x < 0 ? x : combined(want, x, x, registers_of::inverts_bits);
    }
    if (q_quick_of(n)) {
        const int b = number_of_bits(*n.kids[2], -1, failing), a = b < 0 ? b : number_of_bits(*n.kids[1], -1, failing);
        return a < 0 ? a : combined(want, a, b, on_bits(n.row));
    }
    const q_node* const list = folded_bits(n);
    if (!list) return expression(*n.kids[2]);
    std::vector<int> from(size_t(list->count));
    for (size_t i = from.size(); i-- > 0;)
        if ((from[i] = expression(*list->kids[i])) < 0) return -1;
    int x = from[0];
    // Only the last combination goes to `want`: with x, y and z, the first two are combined in a
    // new register, since `want` may be the register of an item that is still to be read.
    for (size_t i = 1; i < from.size(); ++i)
        x = combined(i + 1 < from.size() ? -1 : want, x, from[i], on_bits(q_fn_row(iteration_of(n).whole)));
    return x;
}

// A statement that calls functions can't begin anew: there, the steps for vectors of bits stand behind those for numbers.
int translation::tries_bits(const q_node& n, int want) {
    const int before = temporary, to = want < 0 ? new_register() : want;
    std::vector<int> failing;
    if (number_of_bits(*n.kids[2], to, &failing) < 0) return -1;
    const int on = emit(jump);
    // Each failed pair lands here, on the first step for vectors.
    for (int jump : failing) steps[size_t(jump)].to = here();
    // Without this flag value_of would find the same join of bits again and come back here without
    // end.
    in_vectors = true;
    const int made = expression(n, to);
    in_vectors = false;
    if (made >= 0 && made != to) emit(move, to, made);
    steps[size_t(on)].to = here();
    temporary = want < 0 ? to + 1 : before;
    return made < 0 ? made : to;
}

} // namespace on_registers

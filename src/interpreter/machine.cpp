/*
 * Backs evaluation with a value stack for each thread, ready atoms for the 256 byte values and
 * float comparisons that know tolerance and nulls. The stack is reserved on first demand and given
 * back when the thread ends. node_store hands out raw room from blocks that one list keeps alive;
 * after its first problem it gives no more room, and finish answers either that problem or the
 * list.
 */
#include "interpreter/machine.h"

#include <algorithm>

#include "mem/pages.h"
#include "ops/items/compare.h"
#include "runtime/os.h"

constinit thread_local value_stack call_values;

alignas(32) constinit std::array<tal_t, 256> letter_atoms = [] {
    std::array<tal_t, 256> all{};
    for (size_t i = 0; i < all.size(); ++i)
        all[i] = {.order = 5, .attrs = TAL_ATTR_NOREF, .type = -TAL_CHARV, .rc = 1, .i64 = int64_t(i)};
    return all;
}();

namespace {

constexpr int64_t value_slots = 1 << 20;
constexpr size_t stack_bytes = (value_slots + call_reserve) * sizeof(tal_t*);

// Runs at the thread's end, and clears call_values too, so that no pointer into the freed pages
// stays behind.
struct owned_stack {
    tal_t** base = nullptr;
    ~owned_stack() {
        if (base) tal_vm_free(base, stack_bytes);
        call_values = {};
    }
};

} // namespace

// NaN counts as a null: equal to itself and below every number, so NaN < 1 and NaN = NaN both
// hold. The other orders are derived from these two tests; the default is >=.
bool compare_near(tal_op op, double a, double b) {
    const auto less = [](double x, double y) { return tolerant_less(x, y) || (x != x && y == y); };
    const auto equal = [](double x, double y) { return tolerant_equal(x, y) || (x != x && y != y); };
    switch (op) {
    case tal_op::eq: return equal(a, b);
    case tal_op::ne: return !equal(a, b);
    case tal_op::lt: return less(a, b);
    case tal_op::le: return !less(b, a);
    case tal_op::gt: return less(b, a);
    default: return !less(a, b);
    }
}

// Succeeds at most once per thread, because the stack never moves or grows: a later call, or a
// demand above 1,048,576 slots, answers false. The limit is set call_reserve slots before the real
// end.
bool call_values_grow(int64_t slots) {
    static thread_local owned_stack stack;
    if (stack.base || slots > value_slots) return false;
    tal_stack_measure();
    stack.base = static_cast<tal_t**>(tal_vm_alloc(stack_bytes));
    if (!stack.base) return false;
    call_values = {stack.base, stack.base + value_slots, stack.base};
    return true;
}

void spare_atoms::free() {
    while (count) tal_release(atoms[--count]);
}

bool node_store::more_room(int64_t bytes) {
    if (problem) return false;
    // The first block has at least 992 bytes and later ones at least 2048; a larger request gets
    // its own size. What was left of the previous block is given up.
    int64_t size = std::max<int64_t>(bytes, kept->len ? 2048 : 992);
    ref block = tal_vec_of_len(TAL_U8, size);
    tal_t* room = keep(std::move(block));
    if (!room) return false;
    free = tal_data<uint8_t>(room);
    end = free + size;
    return true;
}

tal_t* node_store::keep_any(ref v) {
    // The pointer is taken before the move. It stays good as long as the list, which now owns the
    // value.
    tal_t* borrowed = v.get();
    // What was made so far stays where it is: whoever called may still write to it.
    if (failure why = replace(kept, tal_list_push(std::move(kept), std::move(v)))) return fail(std::move(why)), nullptr;
    return borrowed;
}

tal_t* node_store::keep(ref v) {
    if (v.failed()) return fail(std::move(v)), nullptr;
    return keep_any(std::move(v));
}

void node_store::fail(ref error) {
    // The first error is the one reported; later ones are dropped. Clearing both pointers leaves
    // no room, so the next request has to go through more_room, which refuses.
    if (!problem) problem = std::move(error);
    free = end = nullptr;
}

ref node_store::finish() { return problem ? std::move(problem) : std::move(kept); }

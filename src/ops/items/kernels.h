// Element-wise operations on two operands, each a typed vector or an atom. Lists, dictionaries and
// tables are taken apart by the caller.
#pragma once

#include <optional>

#include "ops/items/lanes.h"
#include "vec/vec.h"

// One side: the type of its items, and for an atom the item.
struct operand {
    int8_t type;                 // a vector's code
    int8_t lane = lane_of(type); // how the items lie in memory
    const void* atom = nullptr;
    bool nulls = false; // there may be some

    static operand of(const tal_t* v);
};

// An operation chosen once for a pair of types, to be run over any stretch of items.
class binary_kernel {
public:
    binary_kernel(tal_op op, operand a, operand b);

    tal_type_t type() const { return result; } // of the result; below 1 when the pair is refused
    // Computes n items and answers whether a null is among them. What is an atom is not read again.
    // `out` may be one of the operands.
    bool run(void* out, const void* a, const void* b, int64_t n) const;

    // Where that is a single loop over items as they lie: it, and what it takes. A side is an atom's item, or else the
    // operand of that number.
    struct bare_loop {
        span_fn run = nullptr; // none for others
        struct {
            int operand = -1;
            uint64_t atom = 0;
        } sides[2];
    };
    bare_loop bare() const;

private:
    struct side {
        int8_t width = 0; // bytes of an item in memory
        bool atom = false;
        convert_fn convert = nullptr;   // into the lane
        span_fn scale = nullptr;        // then into the unit
        convert_fn correct = nullptr;   // then infinite again what was
        uint64_t factor = 0, value = 0; // items of the lane
    };
    side prepare(const operand& from, int64_t unit, bool orders, bool clock) const;
    const void* load(const side& s, const void* items, void* block, int64_t n) const;
    sides beside_longs(sides s);

    tal_type_t result;
    int8_t lane = TAL_I64;
    side left, right;
    span_fn loop = nullptr;
    convert_fn finish = nullptr; // out of the lane
    int8_t out_width = 0, out_lane = TAL_I64;
    bool swapped = false; // the loop takes the right operand first
};

ref apply_binary(tal_op op, tal_t* x, tal_t* y);
// The same, written over an operand that nobody else holds. Nothing, with x and y as they were, where none
// has the type of the result or the pair takes a longer way.
std::optional<ref> apply_binary_in_place(tal_op op, ref& x, ref& y);

// Null itself or the null of a type; no collection is one.
inline bool is_null_value(const tal_t* x) { return tal_is_null(x) || (tal_is_atom(x) && tal_atom_is_null(x)); }
// For messages: the type of an atom, and of a vector that of its items.
const char* item_type_name(const tal_t* x);
// As plans and messages call an operation; null for those without such a name.
constexpr const char* name_of(tal_op op) {
    switch (op) {
    case tal_op::add: return "ADD";
    case tal_op::sub: return "SUB";
    case tal_op::mul: return "MUL";
    case tal_op::div: return "DIV";
    case tal_op::mod: return "MOD";
    case tal_op::eq: return "EQ";
    case tal_op::ne: return "NE";
    case tal_op::lt: return "LT";
    case tal_op::le: return "LE";
    case tal_op::gt: return "GT";
    case tal_op::ge: return "GE";
    default: return nullptr;
    }
}
// The error for two collections of different lengths, which names the operation where there is one.
ref unequal_lengths(std::optional<tal_op> op, const tal_t* x, const tal_t* y);

// The bodies of the words; `fill` gives x where y is null.
ref add_fn(tal_t* x, tal_t* y);
ref sub_fn(tal_t* x, tal_t* y);
ref mul_fn(tal_t* x, tal_t* y);
ref div_fn(tal_t* x, tal_t* y);  // always floats
ref idiv_fn(tal_t* x, tal_t* y); // rounded toward minus infinity
ref mod_fn(tal_t* x, tal_t* y);  // with the sign of y
ref xbar_fn(tal_t* x, tal_t* y); // values, then the bucket
ref pow_fn(tal_t* x, tal_t* y);
ref xlog_fn(tal_t* base, tal_t* y);
ref eq_fn(tal_t* x, tal_t* y);
ref neq_fn(tal_t* x, tal_t* y);
ref lt_fn(tal_t* x, tal_t* y);
ref lte_fn(tal_t* x, tal_t* y);
ref gt_fn(tal_t* x, tal_t* y);
ref gte_fn(tal_t* x, tal_t* y);
ref min2_fn(tal_t* x, tal_t* y);
ref max2_fn(tal_t* x, tal_t* y);
ref fill_fn(tal_t* x, tal_t* y);

// The word that does an operation.
constexpr auto word_of(tal_op op) {
    constexpr ref (*words[])(tal_t * x, tal_t * y) = {add_fn,  sub_fn, mul_fn,  div_fn,  idiv_fn, mod_fn,
                                                      xbar_fn, pow_fn, xlog_fn, eq_fn,   neq_fn,  lt_fn,
                                                      lte_fn,  gt_fn,  gte_fn,  min2_fn, max2_fn, fill_fn};
    static_assert(std::size(words) == size_t(tal_op::fill) + 1);
    return words[size_t(op)];
}
constexpr std::optional<tal_op> operation_of(ref (*word)(tal_t* x, tal_t* y)) {
    for (int op = 0; op <= int(tal_op::fill); ++op) {
        if (word_of(tal_op(op)) == word) return tal_op(op);
    }
    return std::nullopt;
}

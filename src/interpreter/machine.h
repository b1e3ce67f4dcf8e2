// What runs the code of a language that lowers its trees to nodes: values that are not boxed, the stack of the calls'
// values, the memory of the nodes, and arithmetic on two plain numbers.
//
// A node answers a `val`: a value, or a number, moment, letter or symbol that has not been boxed into an atom yet, so that
// `i<n` and `x+1` in a loop allocate nothing.
#pragma once

#include <algorithm>

#include "ops/items/result_type.h"
#include "vec/vec.h"

// Long atoms that calls have left behind: most calls need one for their argument. The end of a
// statement frees them.
struct spare_atoms {
    int count = 0;
    tal_t* atoms[2048] = {}; // recursion that goes deep returns many at once

    static bool serves(const tal_t* v) { return v->type == -TAL_I64 && v->rc == 1 && !v->attrs; }

    tal_t* take(int64_t value) {
        tal_t* atom = atoms[--count];
        atom->i64 = value;
        return atom;
    }
    [[gnu::always_inline]] void give_back(tal_t* v) { // releases any value
        if (__builtin_expect(serves(v) && count < int(std::size(atoms)), 1)) atoms[count++] = v;
        else tal_release(v);
    }
    template <int N>
    [[gnu::always_inline]] void give_back_all(tal_t** values) { // counted once
        int now = count;
        for (int i = 0; i < N; ++i) {
            if (__builtin_expect(serves(values[i]) && now < int(std::size(atoms)), 1)) {
                atoms[now++] = values[i];
            } else {
                count = now;
                tal_release(values[i]);
                now = count;
            }
        }
        count = now;
    }
    void free();
};
inline constinit thread_local spare_atoms spares;

// How a node hands its answer over: two registers. Only `val` looks inside.
struct val_out {
    uintptr_t word;
    int64_t payload;
};

// A letter among others: a blank is null, and below them all.
struct ordered_letter {
    uint8_t code;

    constexpr int place() const { return code == ' ' ? -1 : code; }
    constexpr bool operator==(const ordered_letter&) const = default;
    constexpr auto operator<=>(ordered_letter other) const { return place() <=> other.place(); }
};
// Each letter as an atom: none is made for one that goes into a list.
extern std::array<tal_t, 256> letter_atoms;

class [[nodiscard]] val {
public:
    // clang-format off
    enum kind : uintptr_t {
        none, i64, f64, b8, sym, c8, date, i32, i16, u8, month, minute, second, time, timespan, timestamp,
        boxed // all from here on are pointers
    };
    // clang-format on

    val() = default;
    val(val_out given) : word(given.word), payload(given.payload) {}
    operator val_out() && { return {std::exchange(word, 0), payload}; }
    explicit val(ref v) : word(reinterpret_cast<uintptr_t>(v.detach())) {}
    static val of(int64_t x) { return {i64, x}; }
    static val of(double x) { return {f64, std::bit_cast<int64_t>(x)}; }
    static val of(bool x) { return {b8, x}; }
    static val of_sym(int64_t id) { return {sym, id}; }
    static val of_char(char x) { return {c8, uint8_t(x)}; }
    // What an atom is without its box; none for a real, a guid or a datetime.
    static constexpr kind kind_of(int type) { return type < 0 && type >= -TAL_TIME ? kinds[-type] : none; }
    static constexpr int8_t type_of(uintptr_t kind) { return types[kind]; }
    // A borrowed value: plain number atoms are copied out, anything else is shared.
    [[gnu::always_inline]] static val from(tal_t* v) {
        if (v->type < 0 && !(v->attrs & ~TAL_ATTR_NOREF)) {
            if (v->type == -TAL_I64) return {i64, v->i64};
            if (v->type == -TAL_F64) return {f64, v->i64};
            if (v->type == -TAL_B8) return {b8, v->u8};
        }
        tal_retain(v);
        return {reinterpret_cast<uintptr_t>(v), 0};
    }

    val(val&& other) noexcept : word(std::exchange(other.word, 0)), payload(other.payload) {}
    val& operator=(val&& other) noexcept {
        uintptr_t old = std::exchange(word, std::exchange(other.word, 0));
        payload = other.payload;
        if (old >= boxed) tal_release(reinterpret_cast<tal_t*>(old));
        return *this;
    }
    val(const val&) = delete;
    val& operator=(const val&) = delete;
    ~val() {
        if (word >= boxed) tal_release(reinterpret_cast<tal_t*>(word));
    }

    val copy() const {
        if (word >= boxed) tal_retain(get());
        return {word, payload};
    }

    val_out look() const { return {word, payload}; } // still owned here

    bool is(kind k) const { return word == k; }
    bool is_number() const { return word == i64 || word == f64; }
    bool is_boxed() const { return word >= boxed; }
    int64_t as_i64() const { return payload; }
    double as_f64() const { return std::bit_cast<double>(payload); }
    int64_t bits() const { return payload; }
    int type() const { // of the atom or other value that it is
        return word >= boxed ? get()->type : types[word];
    }
    tal_t* get() const { return reinterpret_cast<tal_t*>(word); } // of a boxed one
    bool failed() const { return word >= boxed && get()->type == TAL_ERROR; }

    ref box() && { return ref(std::move(*this).detach()); }
    [[gnu::always_inline]] tal_t* detach() && { // the same, owned by the caller
        if (__builtin_expect(word == i64 && spares.count, 1)) return spares.take(payload);
        if (word >= boxed || !word) return reinterpret_cast<tal_t*>(std::exchange(word, 0));
        return boxed_number(word, payload);
    }
    template <int N>
    [[gnu::always_inline]] static void detach_all(const val_out* given, tal_t** to) { // the spares counted once
        int left = spares.count;
        for (int i = 0; i < N; ++i) {
            if (__builtin_expect(given[i].word == i64 && left, 1)) {
                to[i] = spares.atoms[--left];
                to[i]->i64 = given[i].payload;
            } else if (given[i].word >= boxed || !given[i].word) {
                to[i] = reinterpret_cast<tal_t*>(given[i].word);
            } else {
                to[i] = boxed_number(given[i].word, given[i].payload);
            }
        }
        spares.count = left;
    }

private:
    static constexpr int8_t types[boxed] = {
        0,        -TAL_I64, -TAL_F64,   -TAL_B8,     -TAL_SYM,    -TAL_CHARV, -TAL_DATE,     -TAL_I32,
        -TAL_I16, -TAL_U8,  -TAL_MONTH, -TAL_MINUTE, -TAL_SECOND, -TAL_TIME,  -TAL_TIMESPAN, -TAL_TIMESTAMP};
    static constexpr std::array<kind, TAL_TIME + 1> kinds = [] {
        std::array<kind, TAL_TIME + 1> all{};
        for (int k = i64; k < int(boxed); ++k) all[size_t(-types[k])] = kind(k);
        return all;
    }();

    [[gnu::noinline]] static tal_t* boxed_number(uintptr_t word, int64_t payload) {
        if (word == f64) return tal_f64(std::bit_cast<double>(payload)).detach();
        if (word == c8) return &letter_atoms[uint8_t(payload)];
        ref atom = tal_i64(payload); // where the items of all others lie
        if (!atom.failed()) atom->type = types[word];
        return atom.detach();
    }

    val(uintptr_t w, int64_t p) : word(w), payload(p) {}
    uintptr_t word = none;
    int64_t payload = 0;
};

// One look at the header's middle: a value of this type on the heap, held once, without a mark but that of nulls.
inline bool held_alone(const tal_t* v, uint8_t type) {
    constexpr uint64_t looked_at = tal_middle_type | tal_middle_without(~TAL_ATTR_HAS_NULLS);
    return (tal_middle(v) & looked_at) == (tal_held_once | uint64_t(type) << 16);
}

// The values of a call, on one preallocated stack: a lambda finds its arguments where it wants its
// locals. What is still there is released at the end.
inline constexpr int64_t call_reserve = 1 << 14;
struct value_stack {
    tal_t** top = nullptr;
    tal_t** end = nullptr; // behind it there is still room for call_reserve parameters
    tal_t** base = nullptr;
};
extern constinit thread_local value_stack call_values;
bool call_values_grow(int64_t slots); // false when there is no room

class call_args {
public:
    explicit call_args(int64_t n) {
        if (__builtin_expect(call_values.end - call_values.top < n, 0) && !call_values_grow(n)) return;
        base = call_values.top;
        end = filled = base + n;
        call_values.top = end;
    }
    ~call_args() {
        for (tal_t** slot = filled; slot != end; ++slot) tal_release(*slot);
        if (base) call_values.top = base;
    }
    call_args(const call_args&) = delete;
    call_args& operator=(const call_args&) = delete;

    explicit operator bool() const { return base != nullptr; }
    tal_t** data() const { return base; }
    void push(ref v) { *--filled = v.detach(); } // from the last to the first
    void taken() { filled = end; }               // somebody else has released them

private:
    tal_t **base = nullptr, **filled = nullptr, **end = nullptr;
};

// Memory for nodes, in blocks that one list owns beside the values that the nodes refer to. After a failure nothing
// more is made.
class node_store {
public:
    template <class T>
    T* make(int64_t n = 1) { // null after a failure
        int64_t bytes = (sizeof(T) * n + 15) & ~15;
        if (bytes > end - free && !more_room(bytes)) return nullptr;
        T* made = new (free) T[n]{};
        free += bytes;
        return made;
    }
    tal_t* keep(ref v);     // borrowed; null when it is an error, which then is the failure
    tal_t* keep_any(ref v); // errors too, which a node may answer
    void fail(ref error);   // the first one counts
    bool failed() const { return bool(problem); }
    ref finish(); // the list, or what went wrong

private:
    ref kept = tal_list_new(4), problem;
    uint8_t *free = nullptr, *end = nullptr;
    bool more_room(int64_t bytes);
};

// ---- arithmetic on two plain numbers ----
//
// Answers false when the operation has to be called properly: for divisions that are none and floats without a value, unless
// they are compared. Always inline: when g++ chose to call them, float loops took 1.5 times as long.

inline bool is_plain_long(const tal_t* x) { return x->type == -TAL_I64 && !(x->attrs & ~TAL_ATTR_NOREF); }

// The floats are further apart than any tolerance, so that comparing them needs none. Bits of neighbours are neighbours;
// 0 and -0 are far apart, though equal.
[[gnu::always_inline]] inline bool far_apart(double a, double b) {
    constexpr uint64_t near = uint64_t(1) << 34;
    return std::bit_cast<uint64_t>(a) - std::bit_cast<uint64_t>(b) + near > 2 * near && !__builtin_isunordered(a, b);
}
bool compare_near(tal_op op, double a, double b); // any others, nulls too, by the rules for the items of columns

template <tal_op Op>
[[gnu::always_inline]] inline bool on_longs(int64_t a, int64_t b, val& out) {
    if constexpr (Op == tal_op::lt) return out = val::of(a < b), true;
    if constexpr (Op == tal_op::gt) return out = val::of(a > b), true;
    if constexpr (Op == tal_op::le) return out = val::of(a <= b), true;
    if constexpr (Op == tal_op::ge) return out = val::of(a >= b), true;
    if constexpr (Op == tal_op::eq) return out = val::of(a == b), true;
    if constexpr (Op == tal_op::ne) return out = val::of(a != b), true;
    if constexpr (Op == tal_op::min2) return out = val::of(std::min(a, b)), true;
    if constexpr (Op == tal_op::max2) return out = val::of(std::max(a, b)), true;
    if (a == type_row<TAL_I64>::null() || b == type_row<TAL_I64>::null()) {
        if constexpr (Op == tal_op::div) return false;
        return out = val::of(type_row<TAL_I64>::null()), true;
    }
    if constexpr (Op == tal_op::add) return out = val::of(int64_t(uint64_t(a) + uint64_t(b))), true;
    if constexpr (Op == tal_op::sub) return out = val::of(int64_t(uint64_t(a) - uint64_t(b))), true;
    if constexpr (Op == tal_op::mul) return out = val::of(int64_t(uint64_t(a) * uint64_t(b))), true;
    if (b == 0 || b == -1) return false;
    if constexpr (Op == tal_op::div) return out = val::of(double(a) / double(b)), true;
    if (b > 0 && (b & (b - 1)) == 0) // a power of two needs no division, which takes longer than all the rest
        return out = val::of(Op == tal_op::mod ? a & (b - 1) : a >> std::countr_zero(uint64_t(b))), true;
    int64_t quotient = a / b, rest = a % b;
    bool down = rest != 0 && (rest < 0) != (b < 0);
    if constexpr (Op == tal_op::idiv) return out = val::of(quotient - down), true;
    if constexpr (Op == tal_op::mod) return out = val::of(down ? rest + b : rest), true;
    return false;
}

// The same for a local beside a constant long, or beside another local: `right` is the number, or its slot.
template <tal_op Op, bool Constant>
[[gnu::always_inline]] inline bool on_local(tal_t** locals, int32_t slot, int64_t right, val& out) {
    const tal_t* x = locals[slot];
    if (!is_plain_long(x)) return false;
    if constexpr (Constant) return on_longs<Op>(x->i64, right, out);
    const tal_t* y = locals[right];
    return is_plain_long(y) && on_longs<Op>(x->i64, y->i64, out);
}

template <tal_op Op>
[[gnu::always_inline]] inline bool on_floats(double a, double b, val& out) {
    if constexpr (is_compare(Op)) {
        if (a == b) return out = val::of(Op == tal_op::eq || Op == tal_op::le || Op == tal_op::ge), true;
        if (!far_apart(a, b)) return out = val::of(compare_near(Op, a, b)), true;
        return out = val::of(Op == tal_op::lt || Op == tal_op::le   ? a < b
                             : Op == tal_op::gt || Op == tal_op::ge ? a > b
                                                                    : Op == tal_op::ne),
               true;
    }
    if (a != a || b != b) return false;
    if constexpr (Op == tal_op::add || Op == tal_op::sub || Op == tal_op::mul || Op == tal_op::div) {
        double r = Op == tal_op::add ? a + b : Op == tal_op::sub ? a - b : Op == tal_op::mul ? a * b : a / b;
        if (r != r) return false;
        return out = val::of(r), true;
    }
    if constexpr (Op == tal_op::min2) return out = val::of(a < b ? a : b), true; // of two equal ones the right one
    if constexpr (Op == tal_op::max2) return out = val::of(a > b ? a : b), true;
    return false;
}

template <tal_op Op>
bool on_numbers(const val& x, const val& y, val& out) {
    if constexpr (is_compare(Op) || Op == tal_op::min2 || Op == tal_op::max2) {
        if (x.is(val::b8) && y.is(val::b8)) { // `(i<9)&j=2`
            val order;
            return on_longs<Op>(x.as_i64(), y.as_i64(), order) && (out = val::of(order.bits() != 0), true);
        }
    }
    if (x.is(val::i64)) {
        if (y.is(val::i64)) return on_longs<Op>(x.as_i64(), y.as_i64(), out);
        return y.is(val::f64) && x.as_i64() != type_row<TAL_I64>::null() &&
               on_floats<Op>(double(x.as_i64()), y.as_f64(), out);
    }
    if (!x.is(val::f64)) return false;
    if (y.is(val::f64)) return on_floats<Op>(x.as_f64(), y.as_f64(), out);
    return y.is(val::i64) && y.as_i64() != type_row<TAL_I64>::null() &&
           on_floats<Op>(x.as_f64(), double(y.as_i64()), out);
}

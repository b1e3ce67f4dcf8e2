// As kernels.cpp does it for two operands: items come into the lane that the function works in and leave it as the type
// of the result, a thousand at a time.
#include "ops/items/unary.h"

#include <cmath>
#include <cstring>

#include "ops/items/kernels.h"
#include "ops/rows/fill.h"

namespace {

// At eight bytes an item, the block in `map_items` takes 8 KB of the stack.
constexpr int64_t block_items = 1024;

} // namespace

// Up to three steps for each block: into the lane, through `map`, and on to the type of the
// result. Where `lane_convert` gives no function the step is left out, and `map` reads the source
// or writes the target directly.
ref map_items(const tal_t* x, int8_t lane, map_fn map, int8_t type) {
    operand from = operand::of(x);
    int8_t out = lane_of(type);
    convert_fn convert = lane_convert(lane, from.lane), finish = lane_convert(out, lane);
    uint32_t in_width = tal_type_sizes[from.lane], out_width = tal_type_sizes[out];
    auto stretch = [&](void* r, const void* items, int64_t n) {
        alignas(64) uint64_t block[block_items];
        bool nulls = false;
        for (int64_t i = 0; i < n; i += block_items) {
            int64_t count = n - i < block_items ? n - i : block_items;
            const void* source = static_cast<const char*>(items) + i * in_width;
            void* target = static_cast<char*>(r) + i * out_width;
            if (convert) convert(block, source, count);
            // If both conversions are needed, `map` reads and writes the same block, which is why
            // a `map_fn` must allow out to be in.
            map(finish ? block : target, convert ? block : source, count);
            if (finish) finish(target, block, count);
            // Once a null is found, the later blocks of the stretch are not searched.
            nulls = nulls || lane_has_null(out, target, count);
        }
        return nulls;
    };
    if (from.atom) {
        // Eight bytes hold an item of any lane; a narrower result fills just the first of them.
        uint64_t item = 0;
        stretch(&item, from.atom, 1);
        return atom_of_item(type, &item);
    }
    const char* items = tal_data<char>(x);
    return make_items(type, x->len, [&](char* r, int64_t start, int64_t end) {
        return stretch(r + start * out_width, items + start * in_width, end - start);
    });
}

ref map_real(const tal_t* x, const char* word, map_fn map) {
    bool atom = tal_is_atom(x);
    // Asked before the type, so that a null gives the float null and not a type error.
    if (is_null_value(x)) return tal_typed_null(-TAL_F64);
    if ((atom || tal_is_vector(x)) && is_number_or_char(atom ? -x->type : x->type))
        return map_items(x, TAL_F64, map, TAL_F64);
    return tal_error("type", "%s: expects a numeric argument, got %s", word, item_type_name(x));
}

namespace {

struct negated {
    template <class T>
    static typename T::item of(typename T::item x) {
        if constexpr (T::is_float) return -x;
        else return typename T::item(-std::make_unsigned_t<typename T::item>(x));
    }
};
struct magnitude {
    template <class T>
    static typename T::item of(typename T::item x) {
        if constexpr (T::is_float) return std::fabs(x);
        else return x < 0 ? negated::of<T>(x) : x;
    }
};

// A null goes past F unchanged, so neither its sign nor its value is worked on as if it were a
// number.
template <class F, class T>
typename T::item unless_null(typename T::item x) {
    return T::is_null(x) ? x : F::template of<T>(x);
}

// Keeps the type of signed numbers.
template <class F>
ref map_signed(tal_t* x, const char* word) {
    bool atom = tal_is_atom(x);
    if (is_null_value(x)) return share(x);
    int8_t type = atom ? -x->type : x->type;
    if (!(atom || tal_is_vector(x)) || type < TAL_I16 || type > TAL_F64) {
        return tal_error("type", "%s: expects a numeric argument, got %s", word, item_type_name(x));
    }
    return with_lane(lane_of(type), [&]<class T>(type_tag<T>) -> ref {
        // `with_lane` compiles this for lanes of one byte too; the branch keeps loops from being
        // made for them.
        if constexpr (sizeof(typename T::item) == 1) return tal_null();
        else return map_items(x, T::code, loop_of<unless_null<F, T>>, type);
    });
}

// Only floats have something to round; other numbers are their own answer.
ref map_whole(tal_t* x, const char* word, map_fn map) {
    bool atom = tal_is_atom(x);
    if (is_null_value(x)) return share(x);
    int8_t type = atom ? -x->type : x->type;
    if (!(atom || tal_is_vector(x)) || !is_number_or_char(type)) {
        return tal_error("type", "%s: expects a numeric argument, got %s", word, item_type_name(x));
    }
    // Here `floor` and `ceil` hand back other types as they are, whereas `round`, which goes
    // through `map_real`, makes floats of them.
    return type == TAL_F64 ? map_items(x, TAL_F64, map, TAL_F64) : share(x);
}

// The standard functions are overloaded; these give each a single address to pass as a template
// argument. `real_or_null` then turns NaN into null, so the root of -1 is null, while the
// logarithm of 0 stays minus infinity.
double square_root(double x) { return std::sqrt(x); }
double rounded_down(double x) { return std::floor(x); }
double rounded_up(double x) { return std::ceil(x); }
double rounded(double x) { return std::round(x); }
double exponential(double x) { return std::exp(x); }
double logarithm(double x) { return std::log(x); }

} // namespace

// Checks no type, unlike `neg_fn`: the caller has to see to it that x is of one with a sign.
ref negate_items(const tal_t* x) {
    int8_t type = int8_t(std::abs(x->type));
    return with_lane(lane_of(type), [&]<class T>(type_tag<T>) {
        return map_items(x, T::code, loop_of<unless_null<negated, T>>, type);
    });
}
ref neg_fn(tal_t* x) { return map_signed<negated>(x, "negate"); }
// Chars are below the types that `map_signed` takes, so they are widened first and answered as
// ints.
ref abs_fn(tal_t* x) {
    if (std::abs(x->type) == TAL_CHARV)
        return map_items(x, TAL_I32, loop_of<unless_null<magnitude, type_row<TAL_I32>>>, TAL_I32);
    return map_signed<magnitude>(x, "abs");
}
ref floor_fn(tal_t* x) { return map_whole(x, "floor", real_loop<rounded_down>); }
ref ceil_fn(tal_t* x) { return map_whole(x, "ceil", real_loop<rounded_up>); }
ref round_fn(tal_t* x) { return map_real(x, "round", real_loop<rounded>); }
ref sqrt_fn(tal_t* x) { return map_real(x, "sqrt", real_loop<square_root>); }
ref exp_fn(tal_t* x) { return map_real(x, "exp", real_loop<exponential>); }
ref log_fn(tal_t* x) { return map_real(x, "log", real_loop<logarithm>); }

// ---- nulls ------------------------------------------------------------------------------------------------

namespace {

// Characters are compared with the null value itself; other classes are asked through `is_null`.
template <class T>
FOR_EACH_PROCESSOR void null_loop(uint8_t* r, const typename T::item* x, int64_t n) {
    for (int64_t i = 0; i < n; ++i) r[i] = T::cls == type_class::character ? x[i] == T::null() : T::is_null(x[i]);
}

} // namespace

ref nil_fn(tal_t* x) {
    // Lists and whatever else is no vector of these types get one answer for the whole, not one
    // for each item.
    if (!tal_is_vector(x) || x->type > TAL_TIME) return tal_bool(is_null_value(x));
    return make_items(TAL_B8, x->len, [&](char* r, int64_t start, int64_t end) {
        // Without the mark for nulls the items need not be read. For chars the mark is not relied
        // on, and they are searched each time.
        if (x->type != TAL_CHARV && !tal_may_have_nulls(x)) {
            memset(r + start, 0, end - start);
        } else if (x->type == TAL_GUID) {
            // A guid is wider than the eight bytes of a lane, so it has its own loop.
            for (int64_t i = start; i < end; ++i) r[i] = type_row<TAL_GUID>::is_null(tal_data<guid_t>(x)[i]);
        } else {
            with_lane(lane_of(x->type), [&]<class T>(type_tag<T>) {
                null_loop<T>(reinterpret_cast<uint8_t*>(r) + start, tal_data<typename T::item>(x) + start, end - start);
            });
        }
        return false;
    });
}

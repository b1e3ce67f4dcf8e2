// How far a value reaches among bytes, found by stepping over its parts. What was added to a file last may have been
// cut off in the middle, which is told apart from bytes that no value has.
#include <cstring>

#include "qlang/io/wire/codes.h"
#include "qlang/io/wire/number_bytes.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/values/function_value.h"

namespace {

enum step : uint8_t { WHOLE, ENDS_EARLY, NO_VALUE };

// Reads a value by recursion and keeps nothing but the place reached. Each method moves `at` past
// what it has read, and any result other than `WHOLE` is handed up unchanged, which ends the walk.
struct walker {
    const uint8_t *at, *end;
    int depth = 0;

    step skip(size_t n) {
        // Compares what is left before moving, so `at` never passes `end`, however large the count
        // in the bytes is.
        if (size_t(end - at) < n) return ENDS_EARLY;
        at += n;
        return WHOLE;
    }
    step texts(int32_t n) {
        for (; n > 0; --n) {
            const void* zero = at < end ? std::memchr(at, 0, size_t(end - at)) : nullptr;
            if (!zero) return ENDS_EARLY;
            at = static_cast<const uint8_t*>(zero) + 1;
        }
        return WHOLE;
    }
    step count(int32_t* n) {
        if (end - at < 4) return ENDS_EARLY;
        *n = wire_load<int32_t>(at, false);
        at += 4;
        // Cut off and wrong are told apart here: fewer than four bytes could still become a count,
        // but a negative one stays wrong whatever follows.
        return *n < 0 ? NO_VALUE : WHOLE;
    }
    step values(int32_t n) {
        step s = WHOLE;
        for (; n > 0 && s == WHOLE; --n) s = value();
        return s;
    }

    step value() {
        // Values inside values are calls inside calls, so the depth that the bytes can ask for is
        // limited.
        if (depth >= wire_deepest) return NO_VALUE;
        ++depth;
        const step s = any();
        --depth;
        return s;
    }

    step any() {
        if (at == end) return ENDS_EARLY;
        const uint8_t code = *at++;
        if (code == uint8_t(-TAL_SYM) || code == W_ERROR) return texts(1);
        if (code >= uint8_t(-TAL_TIME)) {
            // The code is the negative of the type: 0xf9 is -7 with a sign and looks up entry 7. A
            // width of zero means that there is no such type.
            const uint32_t width = tal_type_sizes[-int8_t(code)];
            return width ? skip(width) : NO_VALUE;
        }
        if (code == TAL_DICT || code == W_SORTED_DICT) return values(2);
        if (code == W_LAMBDA) {
            const step context = texts(1);
            // The first text is followed by a whole value, the source.
            return context == WHOLE ? value() : context;
        }
        if (code == W_MONAD || code == W_DYAD || code == W_ITERATOR) return skip(1);
        int32_t n;
        if (code == W_PROJECTION || code == W_COMPOSITION) {
            const step s = count(&n);
            return s == WHOLE ? values(n) : s;
        }
        if (code >= W_DERIVED && code <= W_DERIVED + int(Q_EACH_LEFT)) return value();
        // Also keeps `code` within the table of sizes that is read below.
        if (code > TAL_TIME && code != TAL_TABLE) return NO_VALUE;

        step s = skip(1); // the attribute
        // A table has no count: after the attribute comes one value, the dictionary of its
        // columns.
        if (s == WHOLE && code == TAL_TABLE) return value();
        if (s == WHOLE) s = count(&n);
        if (s != WHOLE) return s;
        if (code == TAL_LIST) return values(n);
        if (code == TAL_SYM) return texts(n);
        const uint32_t width = tal_type_sizes[code];
        return width ? skip(size_t(n) * width) : NO_VALUE;
    }
};

} // namespace

int64_t q_wire_length(byte_span body) {
    walker w{body.data(), body.data() + body.size()};
    switch (w.value()) {
    case WHOLE: return w.at - body.data();
    // A whole value has at least its code, so a length of 0 can stand for one that was cut off.
    case ENDS_EARLY: return 0;
    default: return -1;
    }
}

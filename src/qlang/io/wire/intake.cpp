/*
 * Receives a long message piece by piece and puts its long vectors straight into their final
 * memory, so that they need not be copied later. The caller alternates `room`, which says where
 * the next bytes go, and `came`, which counts them and moves the search for the next vector
 * forward. Everything outside those vectors, their heads included, collects in `rest`. Each vector
 * remembers the place in `rest` where its items would have stood; `value` passes these places on
 * to the reader, and `payload` uses them to put the bytes together again.
 */
#include "qlang/io/wire/intake.h"

#include <algorithm>
#include <cstring>

#include "qlang/io/wire/codes.h"
#include "qlang/io/wire/number_bytes.h"
#include "qlang/values/function_value.h"
#include "vec/vec.h"

namespace {
constexpr size_t chunk = 64 << 10; // less than any vector that is received in its place
constexpr size_t most = 256 << 10; // at once: still in the cache when we look for nulls
} // namespace

std::span<uint8_t> q_wire_intake::room() {
    if (in_vector) {
        uint8_t* items = static_cast<uint8_t*>(tal_raw_data(vectors.back().vector));
        return {items + vector_filled(), std::min(to_come, most)};
    }
    const size_t n = std::min(missing, chunk);
    // Grows at least twofold, so that many small pieces do not copy `rest` each time. This may
    // move the bytes, so a span from an earlier call no longer holds.
    if (rest.size() < filled + n) rest.resize(std::max(filled + n, rest.size() * 2));
    return {rest.data() + filled, n};
}

void q_wire_intake::came(size_t n) {
    missing -= n;
    if (in_vector) return vector_came(n);
    filled += n;
    // Once a value is `unknown`, the search is over for this message, and all further bytes go to
    // `rest` for the reader to judge.
    if (!unknown) walk();
}

size_t q_wire_intake::vector_filled() const {
    const ref& last = vectors.back().vector;
    return size_t(last->len * tal_width(last)) - to_come;
}

void q_wire_intake::vector_came(size_t n) {
    const ref& last = vectors.back().vector;
    // Pieces may end in the middle of an item. With items of 8 bytes, 20 bytes here and 20 more to
    // come, `before` is 2 and 5 are whole afterwards, so items 2 to 4 are looked at, the one that
    // was cut included. `before` must be taken before `to_come` changes.
    const int64_t width = tal_width(last), before = int64_t(vector_filled()) / width;
    to_come -= n;
    in_vector = to_come > 0;
    tal_vec_mark_new_nulls(last, before, int64_t(vector_filled()) / width - before);
}

// Passes over values as far as they are here, in search of a long vector.
void q_wire_intake::walk() {
    // All state lies in members, so the walk can stop at any byte and go on with the next piece.
    // What is pending from the last value, bytes to skip or texts to end, comes first, then levels
    // with no values left are dropped, then the next value is begun.
    while (!in_vector && !unknown) {
        const size_t now = std::min(skipped, filled - at);
        at += now;
        skipped -= now;
        for (; strings && at < filled; --strings) {
            const void* zero = std::memchr(rest.data() + at, 0, filled - at);
            at = zero ? size_t(static_cast<const uint8_t*>(zero) - rest.data()) + 1 : filled;
            if (!zero) return;
        }
        if (skipped || strings || at == filled) return;
        while (!values.empty() && !values.back()) values.pop_back();
        if (values.empty()) return;
        const size_t before = at;
        walk_value();
        // `walk_value` moves `at` only when a head is here completely, so standing still means
        // waiting for bytes.
        if (at == before && !in_vector) return; // more has to come
    }
}

void q_wire_intake::walk_value() {
    const uint8_t* item = rest.data() + at;
    const size_t here = filled - at;
    const uint8_t code = *item;
    // Counts one value of this level as begun, steps over its head and opens a level for the
    // `inner` values. The count goes down before the new level is added, which would otherwise be
    // the one counted.
    const auto passes = [&](size_t head, int64_t inner) {
        --values.back();
        at += head;
        if (inner) values.push_back(inner);
    };
    if (code == uint8_t(-TAL_SYM)) {
        strings = 1;
        return passes(1, 0);
    }
    // Atoms have the negative of their type as code: 0xf9 is 249 as a byte and -7 with a sign, so
    // entry 7 gives the width.
    if (code >= uint8_t(-TAL_TIME) && tal_type_sizes[-int8_t(code)]) {
        skipped = tal_type_sizes[-int8_t(code)];
        return passes(1, 0);
    }
    if (code == TAL_DICT || code == W_SORTED_DICT) return passes(1, 2);
    if (code == TAL_TABLE) { // an attribute, and the dictionary of its columns
        if (here >= 2) passes(2, 1);
        return;
    }
    if (code == W_LAMBDA || code == W_ERROR) { // a text, and behind the name of a lambda's namespace its source
        strings = 1;
        return passes(1, code == W_LAMBDA);
    }
    if (code == W_MONAD || code == W_DYAD || code == W_ITERATOR) {
        skipped = 1;
        return passes(1, 0);
    }
    if (code >= W_DERIVED && code <= W_DERIVED + int(Q_EACH_LEFT)) return passes(1, 1);
    if (code == W_PROJECTION || code == W_COMPOSITION) {
        if (here < 5) return;
        const int32_t parts = wire_load<int32_t>(item + 1, false);
        return parts < 0 ? void(unknown = true) : passes(5, parts);
    }
    if (code > TAL_TIME || (code && !tal_type_sizes[code])) return void(unknown = true);
    // The head of a vector or list: code, attribute and a count of four bytes.
    if (here < 6) return;
    const int32_t count = wire_load<int32_t>(item + 2, false);
    if (count < 0) return void(unknown = true); // whoever reads it will say so
    if (code == TAL_LIST) return passes(6, count);
    if (code == TAL_SYM) {
        strings = count;
        return passes(6, 0);
    }
    passes(6, 0);
    vector_begins(int8_t(code), count);
}

void q_wire_intake::vector_begins(int8_t type, int32_t count) {
    const size_t bytes = size_t(count) * tal_type_sizes[type], early = filled - at;
    skipped = bytes;
    // Short vectors stay in `rest`, and so does one that claims more bytes than the message still
    // has; no memory is taken on the word of such a count. `skipped` is already set for these
    // cases, and for a failed allocation too.
    if (bytes <= chunk || bytes > missing + early) return;
    ref vector = tal_vec_of_len(type, count);
    if (vector.failed()) return;
    skipped = 0;
    // What came along with the head is moved over and cut from `rest`. It cannot fill the vector:
    // at most 5 bytes of an unfinished head wait in `rest` and a piece has at most `chunk`, so
    // less than `chunk` is left behind the 6 bytes of the head.
    std::memcpy(tal_raw_data(vector), rest.data() + at, early);
    filled = at;
    to_come = bytes;
    vectors.push_back({at, std::move(vector)});
    vector_came(early);
}

q_wire_decoded q_wire_intake::value(bool for_payload) {
    std::vector<q_wire_lent> given;
    // Vectors are moved out unless the bytes are wanted later: `payload` reads the same vectors,
    // so it needs `for_payload` to have been true if `value` was called before it.
    for (q_wire_lent& v : vectors) given.push_back({v.at, for_payload ? v.vector.share() : std::move(v.vector)});
    return q_wire_read_message({rest.data(), filled}, std::move(given));
}

ref q_wire_intake::payload() const {
    // The length includes the header, which is not in `rest`, so there is more room than needed.
    ref all = tal_vec_new(TAL_U8, header.length);
    size_t done = 0;
    const auto add = [&](const void* from, size_t n) {
        if (all.failed()) return;
        std::memcpy(tal_data<uint8_t>(all) + all->len, from, n);
        all->len += int64_t(n);
    };
    // The places only grow from one vector to the next, so one pass puts the pieces back in the
    // order in which they came.
    for (const q_wire_lent& v : vectors) {
        add(rest.data() + done, v.at - done);
        add(tal_raw_data(v.vector), size_t(v.vector->len * tal_width(v.vector)));
        done = v.at;
    }
    add(rest.data() + done, filled - done);
    return all;
}

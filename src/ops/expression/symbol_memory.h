// What a word says of each symbol: asked when the symbol first occurs, and remembered.
#pragma once

#include "ops/rows/buffer.h"
#include "vec/sym.h"

class symbol_memory {
public:
    symbol_memory() : known(buffer<uint8_t>::zeroed(tal_sym_count())) {}
    explicit operator bool() const { return bool(known); } // false without memory

    // Flags for n ids. f(symbols) answers a boolean vector for symbols that were not met before. Threads that meet
    // the same ones at a time all ask, and write the same answer.
    template <class Id, class F>
    failure flags(const Id* ids, int64_t n, uint8_t* out, F&& f) const {
        int64_t missing = 0;
        for (int64_t i = 0; i < n; ++i) missing += load(ids[i]) == unknown;
        if (missing) {
            ref symbols = tal_vec_of_len(TAL_SYM, missing);
            if (symbols.failed()) return symbols;
            auto* to = tal_data<int64_t>(symbols);
            int64_t k = 0;
            for (int64_t i = 0; i < n && k < missing; ++i) {
                to[k] = int64_t(ids[i]);
                k += load(ids[i]) == unknown;
            }
            symbols->len = k;
            ref answers = f(symbols);
            if (answers.failed()) return answers;
            if (answers->type != TAL_B8 || answers->len != k) return TAL_ERR_TYPE;
            for (int64_t i = 0; i < k; ++i)
                __atomic_store_n(&known[to[i]], tal_data<uint8_t>(answers)[i] ? yes : no, __ATOMIC_RELAXED);
        }
        for (int64_t i = 0; i < n; ++i) out[i] = load(ids[i]) == yes;
        return {};
    }

private:
    static constexpr uint8_t unknown = 0, no = 1, yes = 2;
    uint8_t load(uint64_t id) const { return __atomic_load_n(&known[int64_t(id)], __ATOMIC_RELAXED); }
    buffer<uint8_t> known; // by id
};

/*
 * Runs one yes-or-no test over the texts of a value and collects the answers as booleans. An
 * enumeration is first turned into plain symbols; symbol vectors, string vectors and filled
 * general lists then take parallel paths of their own. A list holding an item that is no text,
 * like whatever else remains, goes through an item-by-item map, which can call the entry function
 * again for nested lists. A parallel run that is cut short gives the stop error, not its partly
 * written result.
 */
#include "qlang/ops/text_tests.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/text_lists.h"

#include <atomic>
#include <optional>
#include <vector>

#include "ops/rows/texts.h"
#include "runtime/pool.h"
#include "vec/sym.h"

namespace {

using text_test = std::function<bool(std::string_view)>;

// Each symbol that occurs is tested once, unless there are few items beside the symbols that exist.
ref test_symbols(tal_t* x, const text_test& test) {
    ref out = tal_vec_of_len(TAL_B8, x->len);
    if (out.failed()) return out;
    constexpr uint8_t untested = 0, no = 1, yes = 2;
    // With 1600 symbols in existence the table is made from 101 items on. Below that it stays
    // empty, and each item is tested directly.
    std::vector<std::atomic<uint8_t>> known(x->len > tal_sym_count() / 16 ? tal_sym_count() : 0);
    const bool whole = parallel_range(x->len, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t i = start; i < end; ++i) {
            const int64_t id = tal_sym_at(x, i);
            // Relaxed order is enough: two threads may test one symbol at the same time, but each
            // then stores its own complete answer, and no other data depends on it.
            uint8_t answer = size_t(id) < known.size() ? known[size_t(id)].load(std::memory_order_relaxed) : untested;
            if (answer == untested) {
                answer = test(tal_sym_text(id)) ? yes : no;
                if (size_t(id) < known.size()) known[size_t(id)].store(answer, std::memory_order_relaxed);
            }
            tal_data<uint8_t>(out)[i] = answer == yes;
        }
    });
    return whole ? std::move(out) : q_err(Q_ERR_STOP);
}

ref test_strings(tal_t* x, const text_test& test) {
    ref out = tal_vec_of_len(TAL_B8, x->len);
    if (out.failed()) return out;
    const texts all(x);
    const bool whole =
        parallel_range(x->len, [&, flags = tal_data<uint8_t>(out)](uint32_t, int64_t start, int64_t end) {
            for (int64_t i = start; i < end; ++i) flags[i] = test(all[i]);
        });
    return whole ? std::move(out) : q_err(Q_ERR_STOP);
}

// Nothing when an item is no text: then the list is taken item by item.
std::optional<ref> test_texts(tal_t* x, const text_test& test) {
    ref out = tal_vec_of_len(TAL_B8, x->len);
    if (out.failed()) return out;
    std::atomic<bool> only_texts = true;
    const bool whole = parallel_range(x->len, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t i = start; i < end && only_texts.load(std::memory_order_relaxed); ++i) {
            std::string_view text;
            if (q_text_of(tal_items(x)[i], &text, Q_TEXT_SYMBOLS)) tal_data<uint8_t>(out)[i] = test(text);
            else only_texts.store(false, std::memory_order_relaxed);
        }
    });
    if (!whole) return q_err(Q_ERR_STOP);
    if (!only_texts) return std::nullopt;
    return out;
}

} // namespace

ref q_str_test(tal_t* x, bool nested, const text_test& test) {
    if (q_enum_is(x)) {
        const ref symbols = q_enum_plain(x);
        if (symbols.failed()) return symbols.share();
        // One level is unwrapped at most, so this call cannot recurse through enumerations without
        // end.
        return q_enum_is(symbols) ? q_err(Q_ERR_TYPE) : q_str_test(symbols, nested, test);
    }
    if (x && x->type == TAL_SYM) return test_symbols(x, test);
    if (x && x->type == TAL_STR) return test_strings(x, test);
    if (x && x->type == TAL_LIST && x->len) {
        // An error counts as a result here and is returned; only nullopt goes on to the map below.
        if (std::optional<ref> out = test_texts(x, test)) return std::move(*out);
    }
    return q_str_subject_map(x, TAL_B8, [&](tal_t* item) {
        std::string_view text;
        if (q_text_of(item, &text, Q_TEXT_SYMBOLS)) return tal_bool(test(text));
        // When the item is x itself, another call would repeat this one forever, so it is a type
        // error even if nested.
        return nested && item != x ? q_str_test(item, nested, test) : q_err(Q_ERR_TYPE);
    });
}

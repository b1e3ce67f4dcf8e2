// A column as a sort key: for each row words whose plain order, as unsigned numbers, is the order
// that was asked for. Nulls stand at the end that was asked for, 0 and -0 are equal, symbols order
// by their texts.
//
// Most types need one word. GUIDs need two, and texts one for every seven bytes:
//   | 7 bytes, zero-filled | 0 ... 7: the text ends here after so many; 8: it goes on |
#pragma once

#include "ops/order/symbol_order.h"
#include "ops/rows/buffer.h"
#include "ops/rows/column.h"

class sort_key {
public:
    // TAL_ERR_OOM without memory. A list that is no list of strings leaves all rows equal.
    tal_err_t open(tal_t* column, bool descending, bool nulls_first);

    static sort_key of_texts(const ref& symbols); // where their ranks are not known

    // The keys of a sort. Without `descending` all ascend; without `nulls_first` nulls come first where a
    // key ascends and last where it descends.
    static tal_err_t open_all(sort_key* keys, tal_t* const* columns, const uint8_t* descending,
                              const uint8_t* nulls_first, int count);

    // Word number `depth` of rows start ... start + n - 1, or of these rows. Where `following` is given, a
    // key of text writes the next word there too: that costs little once the text is at hand.
    void words(int64_t start, int64_t n, int depth, uint64_t* out, uint64_t* following = nullptr) const;
    void words(const int64_t* rows, int64_t n, int depth, uint64_t* out, uint64_t* following = nullptr) const;

    // Whether rows that agree on this word may differ in the next one.
    bool goes_on(uint64_t word, int depth) const {
        if (how == kind::text) return uint8_t(descending ? ~word : word) == 8;
        return how == kind::guid && depth == 0;
    }
    bool one_word() const { return how == kind::number; }
    bool is_text() const { return how == kind::text; }
    uint64_t complement() const { return flip; } // all bits where the key descends

    // The items back from their words, into a column like this one from `start` on.
    bool can_decode() const { return how == kind::number && column->type != TAL_LIST; }
    void decode(const uint64_t* words, int64_t n, tal_t* out, int64_t start) const;
    const tal_t* items() const { return column; }
    int word_bits() const { return column->type == TAL_SYM ? 32 : std::bit_width(mask); }

private:
    enum class kind : uint8_t { number, guid, text };

    template <class Row>
    void encode(Row row, int64_t n, int depth, uint64_t* out, uint64_t* following) const;
    tal_err_t rank_symbols();

    ref column;
    kind how = kind::number;
    bool descending = false;
    // word = ((u ^ flip) + add) & mask, where u grows with the value and is 0 for the null
    uint64_t flip = 0, add = 0, mask = ~uint64_t{0};
    std::shared_ptr<const symbol_order> symbols;
};

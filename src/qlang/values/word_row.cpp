/*
 * Looks up the rows of the built-in words by name and follows the names that one row gives of
 * another. Lookups go through a hash index that is built at the first call and then kept, so the
 * table must be installed before that. Aliases and infix words are settled by the same lookup,
 * while the verb behind a nested fold is found by walking the rows.
 */
#include "qlang/values/word_row.h"

#include <array>

#include "vec/vec.h"

namespace {

// Open addressing over the names. Words are short, so their hash costs less than one miss in a map.
struct name_index {
    // A miss ends only at a free slot, so the rows must stay fewer than 512.
    static constexpr uint32_t mask = 511;
    std::array<int16_t, mask + 1> slots;

    static uint32_t hash(std::string_view s) {
        uint32_t h = 2166136261u;
        for (unsigned char c : s) h = (h ^ c) * 16777619u;
        return h;
    }
    name_index() {
        slots.fill(-1);
        for (size_t i = 0; i < q_word_rows.size(); ++i) {
            uint32_t h = hash(q_word_rows[i].name);
            while (slots[h & mask] >= 0) ++h;
            slots[h & mask] = int16_t(i);
        }
    }
    const q_op_row* find(std::string_view name) const {
        for (uint32_t h = hash(name); slots[h & mask] >= 0; ++h) {
            const q_op_row* row = &q_word_rows[slots[h & mask]];
            if (name == row->name) return row;
        }
        return nullptr;
    }
};

} // namespace

const q_op_row* q_ops_find(std::string_view name) {
    static const name_index index;
    return index.find(name);
}

const q_op_row* q_ops_alias_target(const q_op_row* row) {
    if (!row) return nullptr;
    if (row->monadic.kind == Q_FORM_ALIAS) return q_ops_find(row->monadic.name);
    if (row->dyadic.kind == Q_FORM_ALIAS) return q_ops_find(row->dyadic.name);
    return nullptr;
}

const q_op_row* q_ops_nested_dyad(const q_op_row* row) {
    if (!row || (row->nested_fold != 1 && row->nested_fold != 2)) return nullptr;
    // Rule 1 on `sum` seeks the verb whose over_name is `sum`, which is `+`; rule 2 seeks that
    // verb whatever the row.
    const std::string_view folded = row->nested_fold == 1 ? row->name : "sum";
    for (const q_op_row& r : q_word_rows) {
        if (r.over_name && folded == r.over_name) return &r;
    }
    return nullptr;
}

bool q_lex_is_kw_infix(std::string_view word) {
    const q_op_row* row = q_ops_find(word);
    return row && row->cls == Q_OP_KEYWORD && row->dyadic.kind != Q_FORM_NONE;
}

ref q_ops_identity(const q_op_row* row, q_identity_use use) {
    // No row counts as no identity, so the answer is null for each use.
    const q_identity identity = row ? row->identity : q_identity();
    if ((use == Q_IDENTITY_SEED && !identity.seeds) || (use == Q_IDENTITY_FILL && !identity.fills)) return ref();
    switch (identity.value) {
    case q_identity::zero: return tal_i64(0);
    case q_identity::one: return tal_i64(1);
    case q_identity::empty: return tal_list_new(0);
    case q_identity::none: break;
    }
    return ref();
}

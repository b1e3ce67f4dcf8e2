// Which kinds of items a list holds. It keeps the answer, and how many of its items that is about, in its header: what is
// appended later is all that is looked at then, and whoever changes items forgets it (tal_vec_touch).
//
//   63                   24 23 22 21              0
//   | items looked at      | a | o | types of lists |
#pragma once

#include "vec/vec.h"

class item_kinds {
public:
    [[gnu::always_inline]] explicit item_kinds(tal_t* list) {
        const bool knows_all = list->word[1] >> known_bits == uint64_t(list->len) && !tal_is_slice(list);
        if (knows_all && !tal_parallel_flag) bits = list->word[1] & ((1 << known_bits) - 1);
        else look(list);
    }

    bool atoms() const { return bits & atom; }  // functions are some
    bool lists() const { return bits & ~atom; } // tables and dictionaries are some
    bool mixed() const { return atoms() && lists(); }
    // Whether one of the items is of the type that a vector or list has; of which length does not matter.
    bool type_of(const tal_t* v) const { return bits & bit_of(v->type); }
    bool texts() const { return bits & 1 << TAL_CHARV; }
    bool only_type_of(const tal_t* v) const { return bits == bit_of(v->type); }
    bool only_texts() const { return bits == 1 << TAL_CHARV; }

private:
    static constexpr int known_bits = 24;
    static constexpr uint32_t atom = 1 << 23, other = 1 << 22;
    static constexpr uint32_t bit_of(int8_t type) {
        if (type < 0 || type > TAL_DICT) return atom;
        if (type == TAL_ENUM) return 1 << TAL_SYM; // equal to the symbols that they stand for
        if (type == TAL_STR) return 1 << TAL_LIST; // a list of texts
        return type > TAL_STR ? other : 1u << type;
    }
    static uint32_t look(tal_t* const* items, int64_t n);
    void look(tal_t* list);
    uint32_t bits = 0;
};

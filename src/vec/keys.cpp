// Searching, adding and removing keys of one word.
#include "vec/keys.h"

#include <algorithm>
#include <limits>

#include "mem/pages.h"

namespace {

// A hash table is a long vector with a power of two of slots, at most half of them taken. A slot is 0 while free, else the
// lower half of the key's word above its position, counted from 1 and from `base`, which grows as first keys leave. Of
// equal keys the first counts. The header says how many keys are entered, in word[1], and before it:
//
//   | whether some are equal | base |
struct key_table {
    uint64_t *slots, mask;
    uint64_t& head;
    int shift;

    explicit key_table(tal_t* table)
        : slots(tal_data<uint64_t>(table)), mask(uint64_t(table->len) - 1), head(table->word[0]),
          shift(64 - std::countr_zero(uint64_t(table->len))) {}

    static constexpr uint64_t equal_ones = uint64_t(1) << 32, last_base = UINT32_MAX / 2;
    uint64_t home(uint64_t word) const { return word * 0x9e3779b97f4a7c15 >> shift; }
    int64_t position(uint64_t slot) const { return slot ? int64_t(uint32_t(slot) - uint32_t(head)) - 1 : -1; }

    uint64_t slot_of(int64_t word, int64_t at) const {
        return uint64_t(word) << 32 | uint32_t(uint64_t(at) + 1 + head);
    }

    // The slot of the key, else the free one where it would be.
    template <class Word>
    uint64_t find(const Word* words, int64_t wanted) const {
        uint64_t i = home(uint64_t(wanted));
        for (; slots[i]; i = (i + 1) & mask) {
            if (slots[i] >> 32 != uint32_t(wanted)) continue;
            if (sizeof(Word) < 8 || int64_t(words[position(slots[i])]) == wanted) break;
        }
        return i;
    }
    template <class Word>
    void enter(const Word* words, int64_t at) const {
        uint64_t& slot = slots[find(words, int64_t(words[at]))];
        if (slot) head |= equal_ones;
        else slot = slot_of(int64_t(words[at]), at);
    }
    // Those behind a slot that becomes free move up, where they were kept from.
    template <class Word>
    void free(const Word* words, uint64_t i) const {
        for (uint64_t j = (i + 1) & mask; slots[j]; j = (j + 1) & mask) {
            const uint64_t at = home(uint64_t(int64_t(words[position(slots[j])])));
            if (((j - at) & mask) < ((j - i) & mask)) continue;
            slots[i] = slots[j];
            i = j;
        }
        slots[i] = 0;
    }
    // Whether a key can leave.
    bool lets_go() const { return !(head & equal_ones) && head < last_base; }
    // The one at this position has left: those behind it move up.
    void close(int64_t at, int64_t left) const {
        if (at == 0) ++head;
        if (at == 0 || at == left) return;
        const uint32_t gone = uint32_t(uint64_t(at) + 1 + head);
        for (uint64_t i = 0; i <= mask; ++i) slots[i] -= uint32_t(slots[i]) > gone;
    }
};

// Whether each key from `start` on is as much more than the first as it stands behind it.
bool counts_up(const tal_t* keys, int64_t start) {
    return with_key_words(keys, [&]<class Word>(type_tag<Word>) {
        const Word* words = tal_data<Word>(keys);
        int64_t i = start;
        while (i < keys->len && uint64_t(words[i]) - uint64_t(words[0]) == uint64_t(i)) ++i;
        return i == keys->len;
    });
}

void attach_table(tal_t* keys, ref table) {
    keys->index = table.detach();
    keys->attrs |= TAL_ATTR_INDEX;
}

// With the keys from `start` on.
ref with_keys(ref table, const tal_t* keys, int64_t start) {
    if (table.failed()) return table;
    if (table->len) {
        const key_table to(table);
        with_key_words(keys, [&]<class Word>(type_tag<Word>) {
            for (int64_t i = start; i < keys->len; ++i) to.enter(tal_data<Word>(keys), i);
        });
    }
    table->word[1] = uint64_t(keys->len);
    return table;
}
ref make_table(const tal_t* keys) {
    const int64_t slots = counts_up(keys, 0) ? 0 : int64_t(std::bit_ceil(uint64_t(keys->len) * 3));
    ref table = tal_vec_of_len(TAL_I64, slots);
    if (!table.failed()) table->word[0] = 0, std::ranges::fill(items<int64_t>(table), 0);
    return with_keys(std::move(table), keys, 0);
}

// The table of many keys. It is not made by the first search: a dictionary made for one is not worth it.
tal_t* table_for_search(tal_t* keys, int searches) {
    if (tal_t* table = tal_keys_table(keys)) return table;
    constexpr uint8_t fixed = TAL_ATTR_SLICE | TAL_ATTR_INDEX | TAL_ATTR_NOREF;
    if ((keys->attrs & fixed) || tal_mmod(keys) != TAL_MMOD_HEAP || tal_parallel_flag || keys->len >= UINT32_MAX / 2 ||
        ++keys->spare < searches)
        return nullptr;
    keys->spare = 0;
    if (!tal_vm_has_room_for_search(keys->len)) return nullptr;
    ref table = make_table(keys);
    if (table.failed()) return nullptr;
    attach_table(keys, std::move(table));
    return keys->index;
}

template <class Word>
[[gnu::always_inline]] inline int64_t find_in(tal_t* table, const tal_t* keys, int64_t word) {
    const Word* words = reinterpret_cast<const Word*>(keys + 1);
    if (table->len == 0) {
        const uint64_t at = uint64_t(word) - uint64_t(int64_t(words[0]));
        return at < uint64_t(keys->len) ? int64_t(at) : -1;
    }
    const key_table all(table);
    return all.position(all.slots[all.find(words, word)]);
}

[[gnu::noinline]] int64_t search_first(tal_t* keys, int64_t word, int searches) {
    if (keys->len > few_keys) {
        if (table_for_search(keys, searches)) return tal_keys_search(keys, word);
        if (tal_vec_index(keys) && index_finds_word) {
            if (const std::optional<int64_t> at = index_finds_word(keys, word)) return *at;
        }
    }
    return with_key_words(keys, [&]<class Word>(type_tag<Word>) -> int64_t {
        const int64_t at = first_match(tal_data<Word>(keys), keys->len, [word](Word x) { return int64_t(x) == word; });
        return at < keys->len ? at : -1;
    });
}

// Whether a word can be written behind the others, and nothing else has to be done for the vector or its table.
template <class Word>
bool takes_behind(const tal_t* keys, const tal_t* table, int64_t word) {
    constexpr uint8_t marks = uint8_t(~(TAL_ATTR_HAS_NULLS | TAL_ATTR_INDEX | TAL_ATTR_SYM_WIDTH));
    const int64_t n = keys->len;
    const bool null = std::is_signed_v<Word> && Word(word) == std::numeric_limits<Word>::min(); // which sets a mark
    if ((keys->attrs & marks) || tal_is_shared(keys) || null || uint64_t(n + 1) * sizeof(Word) > tal_block_bytes(keys))
        return false;
    return table->len == 0 ||
           (!tal_is_shared(table) && table->len >= 2 * (n + 1) && table->word[1] == uint64_t(n) && n < UINT32_MAX / 2);
}
template <class Word>
bool push(tal_t* keys, int64_t word) {
    const int64_t n = keys->len;
    tal_t* table = tal_keys_table(keys);
    Word* words = reinterpret_cast<Word*>(keys + 1);
    if (!table || !takes_behind<Word>(keys, table, word)) return false;
    if (table->len == 0) {
        if (n == 0 || uint64_t(word) - uint64_t(int64_t(words[0])) != uint64_t(n)) return false;
        words[n] = Word(word);
        return ++keys->len, true;
    }
    words[n] = Word(word);
    key_table(table).enter(words, n);
    return table->word[1] = uint64_t(++keys->len), true;
}
template <class Word>
int64_t find_or_push(tal_t* keys, int64_t word) {
    tal_t* table = tal_keys_table(keys);
    if (!table) return -1;
    Word* words = reinterpret_cast<Word*>(keys + 1);
    const int64_t n = keys->len;
    if (table->len == 0) {
        const int64_t at = find_in<Word>(table, keys, word);
        return at >= 0 ? at : push<Word>(keys, word) ? n : -1;
    }
    const key_table all(table);
    uint64_t& slot = all.slots[all.find(words, word)];
    if (slot) return all.position(slot);
    if (!takes_behind<Word>(keys, table, word)) return -1;
    words[n] = Word(word);
    slot = all.slot_of(word, n);
    return table->word[1] = uint64_t(++keys->len), n;
}

} // namespace

int64_t tal_keys_search(tal_t* keys, int64_t word, int searches) {
    tal_t* table = tal_keys_table(keys);
    if (!table) return search_first(keys, word, searches);
    if (keys->type == TAL_I64) return find_in<int64_t>(table, keys, word);
    return with_key_words(keys, [&]<class Word>(type_tag<Word>) { return find_in<Word>(table, keys, word); });
}

int64_t tal_keys_place(tal_t* keys, int64_t word) {
    return keys->type == TAL_I64 ? find_or_push<int64_t>(keys, word) : find_or_push<uint32_t>(keys, word);
}

bool tal_keys_extend(ref& table, const tal_t* keys) {
    const int64_t known = int64_t(table->word[1]);
    if (known > keys->len || keys->len >= UINT32_MAX / 2) return false;
    if (table->len == 0 && !counts_up(keys, known)) return false;
    const bool fits = table->len == 0 || table->len >= keys->len * 2;
    ref longer = fits ? with_keys(tal_cow(std::move(table)), keys, known) : make_table(keys);
    return !longer.failed() && (table = std::move(longer), true);
}

ref tal_keys_append(ref&& keys, int64_t word) {
    const bool fits = keys->type != TAL_SYM || tal_width(keys) == sizeof word || !(word >> 8 * tal_width(keys));
    if (fits && !(keys->attrs & TAL_ATTR_INDEX)) {
        ref out = with_key_words(
            keys, [&]<class Word>(type_tag<Word>) { return tal_vec_push<Word>(std::move(keys), Word(word)); });
        if (!out.failed() && out->len == counts_from && out->type != TAL_SYM && !tal_is_shared(out) &&
            counts_up(out, 0)) {
            if (ref table = make_table(out); !table.failed()) attach_table(out, std::move(table));
        }
        return out;
    }
    if (fits && with_key_words(keys, [&]<class Word>(type_tag<Word>) { return push<Word>(keys, word); }))
        return std::move(keys);
    ref table = share(tal_keys_table(keys)), wide;
    if (!fits) {
        wide = tal_sym_vec_new(TAL_SYM_W64, 0);
        if (!wide.failed()) wide = tal_vec_concat(wide, keys);
        if (wide.failed()) return wide;
    }
    if (table && !tal_is_shared(keys)) tal_vec_detach_index(keys); // so that both grow where they are
    ref out = with_key_words(wide ? wide : keys, [&]<class Word>(type_tag<Word>) {
        return tal_vec_push<Word>(std::move(wide ? wide : keys), Word(word));
    });
    if (table && !out.failed() && tal_keys_extend(table, out)) attach_table(out, std::move(table));
    return out;
}

void tal_keys_remove(tal_t*& keys, int64_t at) {
    const int64_t left = keys->len - 1;
    tal_t* table = tal_keys_table(keys);
    with_key_words(keys, [&]<class Word>(type_tag<Word>) {
        Word* words = tal_data<Word>(keys);
        if (table && table->len == 0 && (at == 0 || at == left)) {
            // It may know fewer than there are, also for others who share it, but never more.
            table->word[1] = std::min(table->word[1], uint64_t(left));
        } else if (table && table->len && !tal_is_shared(table) && key_table(table).lets_go()) {
            const key_table all(table);
            all.free(words, all.find(words, int64_t(words[at])));
            all.close(at, left);
            --table->word[1];
        } else if (tal_has_index(keys)) {
            tal_vec_detach_index(keys);
        }
        if (at && at < left) std::copy(words + at + 1, words + left + 1, words + at);
    });
    if (at == 0) tal_vec_cut_front(keys, 1);
    else keys->len = left;
}

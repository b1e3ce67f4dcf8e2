// Dictionaries: searching keys, and changing entries in place where nobody else holds them. Few keys are looked
// through one by one, many through a hash table that hangs on them.
#include "vec/dict.h"

#include <algorithm>

#include "mem/pages.h"
#include "vec/str.h"

// ---- the hash table of keys --------------------------------------------------------------------

namespace {

// A long vector with a power of two of slots, at most half of them taken. A slot is 0 while free, else the lower half
// of the key's word above its position, counted from 1 and from `base`, which grows as first keys leave. Of equal keys
// the first counts. The header says how many keys are entered, in word[1], and before it:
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
        else slot = uint64_t(words[at]) << 32 | uint32_t(uint64_t(at) + 1 + head);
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

void attach_table(tal_t* keys, ref table) {
    keys->index = table.detach();
    keys->attrs |= TAL_ATTR_INDEX;
}

// With the keys from `start` on.
ref with_keys(ref table, const tal_t* keys, int64_t start) {
    if (table.failed()) return table;
    const key_table to(table);
    with_key_words(keys, [&]<class Word>(type_tag<Word>) {
        for (int64_t i = start; i < keys->len; ++i) to.enter(tal_data<Word>(keys), i);
    });
    table->word[1] = uint64_t(keys->len);
    return table;
}
ref make_table(const tal_t* keys) {
    ref table = tal_vec_of_len(TAL_I64, int64_t(std::bit_ceil(uint64_t(keys->len) * 3)));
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

} // namespace

namespace {

template <class Word>
int64_t find_in(tal_t* table, const tal_t* keys, int64_t word) {
    const key_table all(table);
    return all.position(all.slots[all.find(reinterpret_cast<const Word*>(keys + 1), word)]);
}

[[gnu::noinline]] int64_t search_first(tal_t* keys, int64_t word, int searches) {
    if (keys->len > 32) {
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

} // namespace

int64_t tal_keys_search(tal_t* keys, int64_t word, int searches) {
    tal_t* table = tal_keys_table(keys);
    if (!table) return search_first(keys, word, searches);
    if (keys->type == TAL_I64) return find_in<int64_t>(table, keys, word);
    return with_key_words(keys, [&]<class Word>(type_tag<Word>) { return find_in<Word>(table, keys, word); });
}

bool tal_keys_extend(ref& table, const tal_t* keys) {
    const int64_t known = int64_t(table->word[1]);
    if (known > keys->len || keys->len >= UINT32_MAX / 2) return false;
    ref longer = table->len < keys->len * 2 ? make_table(keys) : with_keys(tal_cow(std::move(table)), keys, known);
    return !longer.failed() && (table = std::move(longer), true);
}

ref tal_keys_append(ref&& keys, int64_t word) {
    const bool fits = keys->type != TAL_SYM || tal_width(keys) == sizeof word || !(word >> 8 * tal_width(keys));
    if (fits && !(keys->attrs & TAL_ATTR_INDEX)) {
        return with_key_words(
            keys, [&]<class Word>(type_tag<Word>) { return tal_vec_push<Word>(std::move(keys), Word(word)); });
    }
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

void tal_keys_remove(tal_t* keys, int64_t at) {
    const int64_t left = keys->len - 1;
    with_key_words(keys, [&]<class Word>(type_tag<Word>) {
        Word* words = tal_data<Word>(keys);
        tal_t* table = tal_keys_table(keys);
        if (table && !tal_is_shared(table) && key_table(table).lets_go()) {
            const key_table all(table);
            all.free(words, all.find(words, int64_t(words[at])));
            all.close(at, left);
            --table->word[1];
        } else if (tal_has_index(keys)) {
            tal_vec_detach_index(keys);
        }
        if (at < left) std::copy(words + at + 1, words + left + 1, words + at);
    });
    keys->len = left;
}

// ---- reading -----------------------------------------------------------------------------------

ref tal_dict_new(ref keys, ref values) {
    if (!keys) return tal_error("type", "dict: keys vector is null");
    if (keys.failed()) return keys;
    if (!values) return tal_error("type", "dict: vals vector is null");
    if (values.failed()) return values;
    tal_t* dict = tal_alloc(2 * sizeof(tal_t*));
    if (!dict) return tal_oom();
    dict->type = TAL_DICT;
    dict->len = 2;
    tal_items(dict)[0] = keys.detach();
    tal_items(dict)[1] = values.detach();
    return ref(dict);
}

tal_t* tal_dict_keys(const tal_t* dict) { return dict && dict->type == TAL_DICT ? tal_items(dict)[0] : nullptr; }
tal_t* tal_dict_vals(const tal_t* dict) { return dict && dict->type == TAL_DICT ? tal_items(dict)[1] : nullptr; }

int64_t tal_dict_len(const tal_t* dict) {
    tal_t* keys = tal_dict_keys(dict);
    if (!keys) return 0;
    return keys->type == TAL_TABLE ? tal_table_nrows(keys) : keys->len;
}

int64_t tal_dict_find_sym(const tal_t* dict, int64_t sym) {
    tal_t* keys = tal_dict_keys(dict);
    return keys && keys->type == TAL_SYM ? tal_keys_find(keys, sym) : -1;
}

int64_t tal_dict_find_idx(const tal_t* dict, const tal_t* key) {
    tal_t* keys = tal_dict_keys(dict);
    if (!keys || !key || tal_is_error(key) || keys->type > TAL_STR) return -1;
    if (keys->type == TAL_LIST) {
        for (int64_t i = 0; i < keys->len; ++i) {
            if (tal_equal(tal_items(keys)[i], key)) return i;
        }
        return -1;
    }
    auto position = [&](auto first, auto matches) -> int64_t {
        int64_t at = first_match(first, keys->len, matches);
        return at < keys->len ? at : -1;
    };
    if (key->type != -keys->type) return -1;
    if (keys->type == TAL_SYM) return tal_dict_find_sym(dict, key->i64);
    if (keys->type == TAL_STR) {
        std::string_view text = string_of(key);
        for (int64_t i = 0; i < keys->len; ++i) {
            if (tal_str_view(keys, i) == text) return i;
        }
        return -1;
    }
    if (keys->type == TAL_ENUM) {
        if (tal_enum_domain(keys) != tal_enum_domain(key)) return -1;
        return position(tal_data<int64_t>(keys), [&](int64_t x) { return x == key->i64; });
    }
    return with_type(keys->type, [&]<class T>(type_tag<T>) {
        typename T::item wanted = atom_item<T>(key);
        if (T::is_null(wanted)) return position(tal_data<typename T::item>(keys), T::is_null);
        return position(tal_data<typename T::item>(keys), [&](const auto& x) { return x == wanted; });
    });
}

tal_t* tal_dict_probe_sym_borrowed(const tal_t* dict, int64_t sym) {
    tal_t* values = tal_dict_vals(dict);
    if (!values || values->type != TAL_LIST) return nullptr;
    return tal_list_get(values, tal_dict_find_sym(dict, sym));
}

tal_t* tal_container_probe_sym(const tal_t* v, int64_t sym) {
    return v && v->type == TAL_TABLE ? tal_table_get_col(v, sym) : tal_dict_probe_sym_borrowed(v, sym);
}

std::optional<ref> tal_dict_get(const tal_t* dict, const tal_t* key) {
    int64_t i = tal_dict_find_idx(dict, key);
    tal_t* values = tal_dict_vals(dict);
    if (i < 0 || values->type > TAL_STR || i >= values->len) return std::nullopt;
    return collection_elem(values, i);
}

// ---- changing ----------------------------------------------------------------------------------

namespace {

ref empty_keys(const tal_t* key) {
    if (!tal_is_atom(key)) {
        return tal_error("type", "dict upsert: key must be an atom, got %s",
                         tal_is_null(key) ? "null" : tal_type_name(key->type));
    }
    ref keys = tal_vec_new(-key->type, 1);
    if (key->type == -TAL_ENUM && !keys.failed()) keys->word[1] = uint64_t(tal_enum_domain(key));
    return keys;
}

ref append_key(ref&& keys, const tal_t* key) {
    if (keys->type == TAL_LIST) return tal_list_append(std::move(keys), const_cast<tal_t*>(key));
    if (keys->type > TAL_STR || key->type != -keys->type) {
        return tal_error("type", "dict upsert: key type does not match keys vector, got %s key for %s vector",
                         tal_type_name(key->type), tal_type_name(keys->type));
    }
    switch (keys->type) {
    case TAL_SYM: return tal_keys_append(std::move(keys), key->i64);
    case TAL_STR: return tal_str_vec_append(std::move(keys), string_of(key));
    case TAL_ENUM:
        if (tal_enum_domain(keys) != tal_enum_domain(key)) return tal_error("type", "dict upsert: another enumeration");
        return tal_vec_append(std::move(keys), &key->i64);
    }
    return with_type(keys->type, [&]<class T>(type_tag<T>) {
        typename T::item item = atom_item<T>(key);
        return tal_vec_append(std::move(keys), &item);
    });
}

// The values as a list, of atoms where they were typed.
ref as_list(ref&& values) {
    if (values->type == TAL_LIST) return std::move(values);
    if (!is_collection(values)) return tal_error("type", "dict: values of type %s", tal_type_name(values->type));
    ref list = tal_list_new(values->len + 1);
    for (int64_t i = 0; i < values->len && !list.failed(); ++i) {
        ref item = collection_elem(values, i);
        if (item.failed()) return item;
        tal_items(list)[list->len++] = item.detach();
    }
    if (!list.failed()) values = ref();
    return list;
}

// Changes a dictionary that nobody else holds, wholly or not at all.
failure put_entry(tal_t* dict, const tal_t* key, tal_t* value) {
    ref &keys = owner(tal_items(dict)[0]), &values = owner(tal_items(dict)[1]);
    int64_t at = tal_dict_find_idx(dict, key);
    if (failure problem = replace(values, as_list(std::move(values)))) return problem;
    if (at >= 0) return replace(values, tal_list_set(std::move(values), at, value));
    if (!keys->len && keys->type != -key->type) {
        if (failure problem = replace(keys, empty_keys(key))) return problem;
    }
    // Room first: once the key is in, nothing may fail.
    if (failure problem = replace(values, tal_vec_reserve(std::move(values), values->len + 1))) return problem;
    if (failure problem = replace(keys, append_key(std::move(keys), key))) return problem;
    return replace(values, tal_list_append(std::move(values), value));
}

} // namespace

ref tal_dict_upsert(ref&& dict, const tal_t* key, tal_t* value) {
    if (!dict) return tal_error("type", "dict upsert: target dict is null");
    if (dict.failed()) return std::move(dict);
    if (!value) return tal_error("type", "dict upsert: value is null");
    if (tal_is_error(value)) return share(value);
    if (!key || tal_is_error(key))
        return tal_error("type", "dict upsert: key must be an atom, got %s", key ? "?" : "null");
    if (dict->type != TAL_DICT) {
        ref fresh = tal_dict_new(empty_keys(key), tal_list_new(1));
        return fresh.failed() ? std::move(fresh) : tal_dict_upsert(std::move(fresh), key, value);
    }
    ref out = tal_cow(std::move(dict));
    if (out.failed()) return out;
    if (failure problem = put_entry(out, key, value)) {
        dict = std::move(out);
        return problem;
    }
    return out;
}

ref tal_dict_upsert_sym(ref&& dict, int64_t sym, tal_t* value) {
    // A variable that gets a new value: nothing moves.
    tal_t *keys = tal_dict_keys(dict), *values = tal_dict_vals(dict);
    if (value && !tal_is_error(value) && values && values->type == TAL_LIST && !tal_is_slice(values) &&
        !tal_is_shared(values) && !tal_is_shared(dict)) {
        int64_t at = tal_dict_find_sym(dict, sym);
        if (at >= 0) {
            tal_vec_touch(values);
            owner(tal_items(values)[at]) = share(value);
            return std::move(dict);
        }
    }
    if (keys && keys->type == TAL_LIST) { // which will hold the key itself
        ref key = tal_sym(sym);
        return key.failed() ? std::move(key) : tal_dict_upsert(std::move(dict), key, value);
    }
    tal_t key{};
    key.type = -TAL_SYM;
    key.attrs = TAL_ATTR_NOREF;
    key.i64 = sym;
    return tal_dict_upsert(std::move(dict), &key, value);
}

ref tal_dict_remove(ref&& dict, const tal_t* key) {
    if (!dict) return tal_error("type", "dict remove: target dict is null");
    if (dict.failed()) return std::move(dict);
    if (dict->type != TAL_DICT) {
        return tal_error("type", "dict remove: target must be a dict, got %s", tal_type_name(dict->type));
    }
    int64_t at = tal_dict_find_idx(dict, key);
    if (at < 0) return std::move(dict);
    auto without = [at](tal_t* v) {
        ref head = tal_vec_slice(v, 0, at), tail = tal_vec_slice(v, at + 1, v->len - at - 1);
        return tal_vec_concat(head, tail);
    };
    ref values = as_list(share(tal_dict_vals(dict)));
    if (values.failed()) return values;
    ref out = tal_dict_new(without(tal_dict_keys(dict)), without(values));
    if (!out.failed()) dict = ref();
    return out;
}

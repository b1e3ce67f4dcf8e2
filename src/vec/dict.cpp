// Dictionaries: searching keys, and changing entries in place where nobody else holds them. Few keys are looked
// through one by one, many symbols through a hash table that hangs on them.
#include "vec/dict.h"

#include <algorithm>

#include "vec/str.h"

// ---- the hash table of symbol keys -------------------------------------------------------------

namespace {

// A long vector with a power of two of slots, at most half of them taken. A slot is 0 while free,
// else the symbol's id above its position plus 1. Of equal keys the first counts.
uint64_t home(const tal_t* table, uint64_t sym) {
    return sym * 0x9e3779b97f4a7c15 >> (64 - std::countr_zero(uint64_t(table->len)));
}

int64_t lookup(const tal_t* table, uint64_t sym) {
    const uint64_t *slots = tal_data<uint64_t>(table), mask = table->len - 1;
    for (uint64_t i = home(table, sym); slots[i]; i = (i + 1) & mask) {
        if (slots[i] >> 32 == sym) return uint32_t(slots[i]) - 1;
    }
    return -1;
}

void enter(tal_t* table, uint64_t sym, int64_t position) {
    uint64_t *slots = tal_data<uint64_t>(table), mask = table->len - 1, i = home(table, sym);
    for (; slots[i]; i = (i + 1) & mask) {
        if (slots[i] >> 32 == sym) return;
    }
    slots[i] = sym << 32 | uint64_t(position + 1);
}

tal_t* attached_table(const tal_t* keys) {
    return tal_has_index(keys) && keys->index->type == TAL_I64 ? keys->index : nullptr;
}

void attach_table(tal_t* keys, ref table) {
    keys->index = table.detach();
    keys->attrs |= TAL_ATTR_INDEX;
}

ref make_table(const tal_t* keys) {
    ref table = tal_vec_of_len(TAL_I64, int64_t(std::bit_ceil(uint64_t(keys->len) * 3)));
    if (table.failed()) return table;
    std::ranges::fill(items<int64_t>(table), 0);
    bool sound = with_key_ids(keys, [&]<class Id>(type_tag<Id>) {
        for (int64_t i = 0; i < keys->len; ++i) {
            int64_t sym = int64_t(tal_data<Id>(keys)[i]);
            if (sym < 0 || sym > UINT32_MAX) return false;
            enter(table, uint64_t(sym), i);
        }
        return true;
    });
    return sound ? std::move(table) : ref(); // ids of damaged data are searched one by one
}

// The table of many keys. It is made by the second search: a dictionary made for one is not worth it.
tal_t* table_for_search(tal_t* keys) {
    if (tal_t* table = attached_table(keys)) return table;
    constexpr uint8_t fixed = TAL_ATTR_SLICE | TAL_ATTR_INDEX | TAL_ATTR_NOREF;
    if ((keys->attrs & fixed) || tal_mmod(keys) != TAL_MMOD_HEAP || tal_parallel_flag) return nullptr;
    if (!keys->spare) {
        keys->spare = 1;
        return nullptr;
    }
    ref table = make_table(keys);
    if (!table || table.failed()) return nullptr;
    attach_table(keys, std::move(table));
    return keys->index;
}

} // namespace

ref tal_keys_append(ref&& keys, int64_t sym) {
    ref table = share(attached_table(keys)), wide;
    if (tal_width(keys) < sizeof sym && sym >> 8 * tal_width(keys)) {
        wide = tal_sym_vec_new(TAL_SYM_W64, 0);
        if (!wide.failed()) wide = tal_vec_concat(wide, keys);
        if (wide.failed()) return wide;
    }
    ref out = tal_vec_append(std::move(wide ? wide : keys), &sym);
    if (out.failed() || !table) return out;
    if (table->len < out->len * 2) {
        table = make_table(out);
    } else {
        table = tal_cow(std::move(table));
        if (!table.failed()) enter(table, uint64_t(sym), out->len - 1);
    }
    if (table && !table.failed()) attach_table(out, std::move(table));
    return out;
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

int64_t tal_keys_search(tal_t* keys, int64_t sym) {
    if (keys->len > 32 && uint64_t(sym) <= UINT32_MAX) {
        if (tal_t* table = table_for_search(keys)) return lookup(table, uint64_t(sym));
    }
    int64_t at = with_key_ids(keys, [&]<class Id>(type_tag<Id>) {
        return first_match(tal_data<Id>(keys), keys->len, [sym](Id id) { return int64_t(id) == sym; });
    });
    return at < keys->len ? at : -1;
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

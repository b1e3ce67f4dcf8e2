// Dictionaries: reading them, and changing entries in place where nobody else holds them.
#include "vec/dict.h"

#include <algorithm>

#include "vec/str.h"

// ---- reading -----------------------------------------------------------------------------------

ref tal_dict_new(ref keys, ref values) {
    // Errors in the arguments are handed on, so calls that make keys and values can be nested
    // directly in this one. Both arguments are owned here and are released when it fails.
    if (!keys) return tal_error("type", "dict: keys vector is null");
    if (keys.failed()) return keys;
    if (!values) return tal_error("type", "dict: vals vector is null");
    if (values.failed()) return values;
    tal_t* dict = tal_alloc(2 * sizeof(tal_t*));
    if (!dict) return tal_oom();
    dict->type = TAL_DICT;
    // Counts the two parts, keys and values, not the entries; tal_dict_len tells those.
    dict->len = 2;
    tal_items(dict)[0] = keys.detach();
    tal_items(dict)[1] = values.detach();
    return ref(dict);
}

// Both parts are borrowed: they stay owned by the dictionary and must not be released by the
// caller.
tal_t* tal_dict_keys(const tal_t* dict) { return dict && dict->type == TAL_DICT ? tal_items(dict)[0] : nullptr; }
tal_t* tal_dict_vals(const tal_t* dict) { return dict && dict->type == TAL_DICT ? tal_items(dict)[1] : nullptr; }

int64_t tal_dict_len(const tal_t* dict) {
    tal_t* keys = tal_dict_keys(dict);
    if (!keys) return 0;
    // When the keys are a table, each row is one key, and the table's own length would not tell
    // how many there are.
    return keys->type == TAL_TABLE ? tal_table_nrows(keys) : keys->len;
}

int64_t tal_dict_find_sym(const tal_t* dict, int64_t sym) {
    tal_t* keys = tal_dict_keys(dict);
    return keys && keys->type == TAL_SYM ? tal_keys_find(keys, sym) : -1;
}

int64_t tal_dict_find_idx(const tal_t* dict, const tal_t* key) {
    tal_t* keys = tal_dict_keys(dict);
    // Keys that are a table are not searched. Of equal keys the first position is the answer, in
    // each of the ways below.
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
        // The same number stands for different values in different enumerations, so it is compared
        // only within one.
        if (tal_enum_domain(keys) != tal_enum_domain(key)) return -1;
        return position(tal_data<int64_t>(keys), [&](int64_t x) { return x == key->i64; });
    }
    return with_type(keys->type, [&]<class T>(type_tag<T>) {
        typename T::item wanted = atom_item<T>(key);
        // A null needs its own test, since a NaN does not equal even itself and would never be
        // found by ==.
        if (T::is_null(wanted)) return position(tal_data<typename T::item>(keys), T::is_null);
        return position(tal_data<typename T::item>(keys), [&](const auto& x) { return x == wanted; });
    });
}

tal_t* tal_dict_probe_sym_borrowed(const tal_t* dict, int64_t sym) {
    tal_t* values = tal_dict_vals(dict);
    // Only a list has items that can be lent out; an item of a typed vector would first have to be
    // boxed, and then somebody would have to own it.
    if (!values || values->type != TAL_LIST) return nullptr;
    return tal_list_get(values, tal_dict_find_sym(dict, sym));
}

tal_t* tal_container_probe_sym(const tal_t* v, int64_t sym) {
    return v && v->type == TAL_TABLE ? tal_table_get_col(v, sym) : tal_dict_probe_sym_borrowed(v, sym);
}

std::optional<ref> tal_dict_get(const tal_t* dict, const tal_t* key) {
    int64_t i = tal_dict_find_idx(dict, key);
    tal_t* values = tal_dict_vals(dict);
    // The index is tested first: it is -1 for whatever is no dictionary, and then `values` may be
    // null.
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
    // Without the domain of its first key, append_key would refuse that very key.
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
    // Goes through the key functions, which keep the search table up to date and widen the symbols
    // when the new one does not fit.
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
    // Room for one more, as an upsert often adds an entry right after.
    ref list = tal_list_new(values->len + 1);
    for (int64_t i = 0; i < values->len && !list.failed(); ++i) {
        ref item = collection_elem(values, i);
        if (item.failed()) return item;
        // The length grows with each stored item, so a list given up halfway counts only items
        // that it really holds.
        tal_items(list)[list->len++] = item.detach();
    }
    // Given up only on success; after a failure the caller still has the old values.
    if (!list.failed()) values = ref();
    return list;
}

// Changes a dictionary that nobody else holds, wholly or not at all.
failure put_entry(tal_t* dict, const tal_t* key, tal_t* value) {
    ref &keys = owner(tal_items(dict)[0]), &values = owner(tal_items(dict)[1]);
    // Found before the values are converted; the position stays right because that changes neither
    // the keys nor the order.
    int64_t at = tal_dict_find_idx(dict, key);
    if (failure problem = replace(values, as_list(std::move(values)))) return problem;
    if (at >= 0) return replace(values, tal_list_set(std::move(values), at, value));
    // An empty dictionary takes the type of its first key: with no entries and integer keys, a
    // symbol key turns them into symbol keys. Once there are entries, another type is an error,
    // unless the keys are a list.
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
    // An error is not stored but becomes the answer, and the caller keeps the dictionary.
    if (tal_is_error(value)) return share(value);
    if (!key || tal_is_error(key))
        return tal_error("type", "dict upsert: key must be an atom, got %s", key ? "?" : "null");
    // Whatever is no dictionary is left with the caller, and the answer is a new one with this
    // single entry. The call repeats just once, since `fresh` is a dictionary.
    if (dict->type != TAL_DICT) {
        ref fresh = tal_dict_new(empty_keys(key), tal_list_new(1));
        return fresh.failed() ? std::move(fresh) : tal_dict_upsert(std::move(fresh), key, value);
    }
    // Copied first if it is shared, because put_entry writes in place. After a failure it goes
    // back to the caller's reference, which would otherwise be left empty along with the error.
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
    // Writing in place is allowed only if nobody else can see it, so neither the dictionary nor
    // its values may be shared. The keys may be, as they are only read.
    if (value && !tal_is_error(value) && values && values->type == TAL_LIST && !tal_is_slice(values) &&
        !tal_is_shared(values) && !tal_is_shared(dict)) {
        int64_t at = tal_dict_find_sym(dict, sym);
        if (at >= 0) {
            tal_vec_touch(values);
            owner(tal_items(values)[at]) = share(value);
            return std::move(dict);
        }
    }
    // A list keeps a reference to the key, so the key needs a block that outlives this call.
    if (keys && keys->type == TAL_LIST) { // which will hold the key itself
        ref key = tal_sym(sym);
        return key.failed() ? std::move(key) : tal_dict_upsert(std::move(dict), key, value);
    }
    // For other keys a header on the stack saves an allocation: only its payload is copied into
    // the keys. The mark keeps reference counting away from it.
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
    // A missing key is no error: the same dictionary comes back.
    if (at < 0) return std::move(dict);
    auto without = [at](tal_t* v) {
        // With three entries and `at` 1, the head is item 0 and the tail is item 2. At either end
        // one of the slices is empty.
        ref head = tal_vec_slice(v, 0, at), tail = tal_vec_slice(v, at + 1, v->len - at - 1);
        return tal_vec_concat(head, tail);
    };
    // Works on a reference of its own, so typed values in the old dictionary stay as they are; in
    // the answer they are a list.
    ref values = as_list(share(tal_dict_vals(dict)));
    if (values.failed()) return values;
    ref out = tal_dict_new(without(tal_dict_keys(dict)), without(values));
    // The old dictionary is released only now, so after a failure the caller still has it.
    if (!out.failed()) dict = ref();
    return out;
}

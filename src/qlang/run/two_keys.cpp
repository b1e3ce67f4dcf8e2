// Keys of two parts that are only looked for.
#include "qlang/run/register_items.h"

namespace on_registers {

namespace {

// A vector of two that nobody keeps.
class pair_of_items {
public:
    pair_of_items(const q_out& a, const q_out& b) {
        if (a.word != b.word || a.word >= val::boxed || !middle_for_items[a.word]) return;
        v.head.type = int8_t(-val::type_of(a.word));
        v.head.attrs = TAL_ATTR_NOREF | (a.word == val::sym ? uint8_t(TAL_SYM_W32) : 0);
        v.head.rc = 1;
        v.head.len = 2;
        write_plain(&v.head, 0, a), write_plain(&v.head, 1, b);
    }
    q_out look() { return {uintptr_t(&v.head), 0}; }

    // The keys of a dictionary that has such vectors alone.
    tal_t* keys_like(const q_out& x) const {
        const auto* dict = reinterpret_cast<const tal_t*>(x.word);
        tal_t* const keys = v.head.len && x.word >= val::boxed && !is_row(x) && dict->type == TAL_DICT && !dict->attrs
                                ? tal_items(const_cast<tal_t*>(dict))[0]
                                : nullptr;
        return keys && q_holds_only_like(keys, &v.head) ? keys : nullptr;
    }

private:
    struct {
        tal_t head;
        int64_t items[2];
    } v{};
};

} // namespace

q_out item_under_two(const q_out& dict, const q_out& a, const q_out& b) {
    pair_of_items key(a, b);
    tal_t* const keys = key.keys_like(dict);
    const int64_t at = keys ? q_far_entry_of(keys, key.look()) : -2;
    return at < -1 ? q_out{} : other_entry(reinterpret_cast<const tal_t*>(dict.word), at, key.look());
}

int has_key_of_two(const q_out& dict, const q_out& a, const q_out& b) {
    pair_of_items key(a, b);
    tal_t* const keys = key.keys_like(dict);
    const int64_t at = keys ? q_far_entry_of(keys, key.look()) : -2;
    return at < -1 ? -1 : at >= 0;
}

} // namespace on_registers

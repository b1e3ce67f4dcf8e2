/*
 * Takes apart and builds the texts that name providers and their tables, makes carriers for such
 * tables, and replaces carriers by the tables themselves before a value is sent away. Fetching
 * goes through the function pointers in q_provided, which must have been set before a carrier is
 * sent.
 */
#include "qlang/values/provided_names.h"

#include <algorithm>
#include <cctype>
#include <vector>

#include "runtime/characters.h"
#include "runtime/interrupt.h"

q_provided_access q_provided = {};

namespace {

constexpr std::string_view prefix = ":vl:";

} // namespace

// Each list uses up one level and a dictionary none, so with 3 levels a carrier is found inside up
// to three nested lists.
static bool holds_carrier(const tal_t* x, int levels) {
    if (q_provider_carrier_is(x)) return true;
    if (x && x->type == TAL_DICT) return holds_carrier(tal_dict_vals(x), levels);
    if (!x || x->type != TAL_LIST || !levels || tal_interrupted()) return false;
    return std::any_of(tal_items(x), tal_items(x) + x->len,
                       [&](const tal_t* item) { return holds_carrier(item, levels - 1); });
}
ref q_provided_to_send(tal_t* x) {
    constexpr int levels = 3; // messages; their arguments; lists of those
    if (!holds_carrier(x, levels)) return share(x);
    if (q_provider_carrier_is(x)) return q_provided.fetch(x);
    if (x->type == TAL_DICT) return tal_dict_new(share(tal_dict_keys(x)), q_provided_to_send(tal_dict_vals(x)));
    ref list = tal_list_new(x->len);
    for (int64_t i = 0; i < x->len && !list.failed(); ++i) {
        ref item = q_provided_to_send(tal_items(x)[i]);
        // A failed item takes the place of the list, which ends the loop and becomes the answer.
        list = item.failed() ? std::move(item) : tal_list_push(std::move(list), std::move(item));
    }
    return list;
}

// The alias and table of the answer are views into `text`, which must outlive them.
q_vl_spec q_handles_vl(std::string_view text) {
    if (!text.starts_with(prefix)) return {};
    text.remove_prefix(prefix.size());
    const bool is_table = text.ends_with('/');
    text.remove_suffix(is_table);
    std::vector<std::string_view> fields;
    // The bound includes the end of the text, so there is at least one field, and fields[0] exists
    // even for an empty rest. "q:a:t" gives three fields, "q:" gives "q" and an empty one.
    for (size_t at = 0; at <= text.size();) {
        const size_t end = std::min(text.find(':', at), text.size());
        fields.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    // The search skips the empty name at 0, so a missing kind counts as unknown, not as Q_VL_NONE.
    const auto* known = std::find(std::begin(q_vl_kinds) + 1, std::end(q_vl_kinds), fields[0]);
    q_vl_spec spec{.kind = q_vl_kind(known - q_vl_kinds)}; // the number behind the last is that of an unknown one
    if (fields.size() > 1) spec.alias = fields[1];
    if (fields.size() > 2) spec.table = fields[2];
    if (!is_table && spec.alias.starts_with('-')) {
        spec.async = true;
        spec.alias.remove_prefix(1);
    }
    spec.valid = spec.kind != Q_VL_UNKNOWN && tal_is_name(spec.alias) && fields.size() == (is_table ? 3 : 2) &&
                 is_table == !spec.table.empty();
    return spec;
}

std::string q_vl_text(q_vl_kind kind, std::string_view alias, std::string_view table) {
    std::string text(prefix);
    text.append(q_vl_kinds[kind]).append(":").append(alias);
    if (!table.empty()) text.append(":").append(table).append("/");
    return text;
}

int64_t q_handles_vl_neg(int64_t name) {
    const q_vl_spec spec = q_handles_vl(tal_sym_text(name));
    if (!spec.names_provider()) return -1;
    // The mark is toggled: :vl:q:a becomes :vl:q:-a, and that becomes :vl:q:a again.
    return tal_sym_intern(q_vl_text(spec.kind, (spec.async ? "" : "-") + std::string(spec.alias)));
}

ref q_provider_flip(tal_t* names, int64_t table) {
    if (names->type != TAL_SYM || !q_handles_vl(tal_sym_text(table)).names_table()) return q_err(Q_ERR_TYPE);
    ref carrier = tal_dict_new(share(names), tal_sym(table));
    // The mark tells a carrier from any other dictionary with a symbol as its value;
    // q_provider_carrier_is goes by it.
    if (!carrier.failed()) q_type_coord_mark(carrier, Q_STORED_PROVIDER, table);
    return carrier;
}

ref q_provider_unflip(tal_t* carrier) {
    return tal_dict_new(share(tal_dict_keys(carrier)), share(tal_dict_vals(carrier)));
}

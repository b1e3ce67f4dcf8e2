// Positions are looked up in the domain, and read back, for whole vectors at once. The engine knows nothing of q's
// variables: it asks through the functions installed here what an enumeration stands for.
#include "qlang/values/enumeration.h"

#include <algorithm>

#include "ops/index/find.h"
#include "ops/index/index.h"
#include "ops/joins/link.h"
#include "ops/rows/fill.h"
#include "ops/rows/gather.h"
#include "qlang/values/function_value.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

namespace {

// Where rows without a value point: if the domain holds symbol 0 at position 2, that is 2. A
// domain without it, one that is no symbol list, or a search that fails gives INT64_MIN, the null
// among longs.
int64_t place_of_nothing(int64_t domain) {
    tal_t* values = nullptr;
    if (q_enum_domain_kind(domain, &values) != Q_ENUM_SYMBOLS) return INT64_MIN;
    index_on_search(values, 1);
    const ref nothing = tal_sym(0), place = nothing.failed() ? nothing.share() : find_fn(values, nothing);
    return place.failed() || place->i64 < 0 ? INT64_MIN : place->i64;
}

// The engine compares and sorts enumerations by what they stand for, and finds the tables that links lead to.
[[maybe_unused]] const bool installed = [] {
    // Initialising this constant runs the assignments while the program starts, so no one has to
    // call an installer.
    tal_enum_image = q_enum_val_image;
    tal_enum_missing = [](const tal_t* x) { return place_of_nothing(q_enum_domain(x)); };
    tal_link_lookup = q_env_handle_get;
    return true;
}();

} // namespace

// The top byte of word[1] is the letter and the bits below are the domain. A slice answers 0,
// whatever its parent has.
char q_enum_attr(const tal_t* x) { return x && x->type == TAL_ENUM && !tal_is_slice(x) ? char(x->word[1] >> 56) : 0; }

bool q_enum_attr_set(tal_t* x, char letter) {
    if (!x || x->type != TAL_ENUM || tal_is_slice(x)) return false;
    // The old letter is masked out first, or its bits would mix with the new one's. The domain
    // below stays.
    x->word[1] = (x->word[1] & ~tal_enum_attr_mask) | uint64_t(uint8_t(letter)) << 56;
    return true;
}

q_enum_kind q_enum_domain_kind(int64_t domain, tal_t** values) {
    // The variable is looked up at each call, so the answer changes when it is assigned anew. The
    // list handed out is borrowed from the variable, and is null for kinds other than symbols and
    // a single plain key column.
    tal_t *held = q_env_handle_get(domain), *list = nullptr;
    q_enum_kind kind = Q_ENUM_OTHER;
    if (!held || tal_is_error(held)) {
        kind = Q_ENUM_UNBOUND;
    } else if (held->type == TAL_SYM) {
        kind = Q_ENUM_SYMBOLS;
        list = held;
    } else if (q_type_is_keyed(held)) {
        tal_t* keys = tal_dict_keys(held);
        tal_t* column = tal_table_ncols(keys) == 1 ? tal_table_get_col_idx(keys, 0) : nullptr;
        kind = column && tal_is_vector(column) && column->type != TAL_ENUM ? Q_ENUM_KEYED : Q_ENUM_KEYED_WIDE;
        if (kind == Q_ENUM_KEYED) list = column;
    } else if (q_type_is_table(held)) {
        kind = Q_ENUM_TABLE;
    }
    if (values) *values = list;
    return kind;
}

bool q_enum_leads_to(const tal_t* table, int64_t name) {
    if (q_type_is_keyed(table))
        return q_enum_leads_to(tal_dict_keys(table), name) || q_enum_leads_to(tal_dict_vals(table), name);
    if (table->type != TAL_TABLE) return false;
    for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
        const tal_t* column = tal_table_get_col_idx(table, k);
        if (q_enum_is(column) && q_enum_domain(column) == name) return true;
    }
    return false;
}

// Turns longs into positions of the domain, at any depth of lists, tables and the values of
// dictionaries. Items of other types come back unchanged, and so does a failed value.
ref q_enum_stamp(ref x, int64_t domain) {
    if (!x || x.failed()) return x;
    auto stamp_slots = [&](int64_t n) -> ref {
        ref own = tal_cow(std::move(x));
        if (!own.failed()) tal_vec_touch(own);
        for (int64_t i = 0; i < n && !own.failed(); ++i) {
            ref& slot = owner(tal_items(own)[i]);
            if (failure problem = replace(slot, q_enum_stamp(std::move(slot), domain))) return problem;
        }
        return own;
    };
    switch (x->type) {
    case TAL_LIST: return stamp_slots(x->len);
    case TAL_DICT: return tal_dict_new(share(tal_dict_keys(x)), q_enum_stamp(share(tal_dict_vals(x)), domain));
    case TAL_TABLE: return q_table_map_cols(x, [&](tal_t* column) { return q_enum_stamp(share(column), domain); });
    case -TAL_I64:
    case -TAL_ENUM: {
        // A new atom is made, since x may have other holders.
        ref atom = tal_i64(x->i64);
        if (atom.failed()) return atom;
        atom->type = -TAL_ENUM;
        atom->word[1] = uint64_t(domain);
        return atom;
    }
    case TAL_I64:
    case TAL_ENUM: {
        ref own = tal_cow(std::move(x));
        if (own.failed()) return own;
        if (own->type == TAL_I64) tal_vec_touch(own);
        own->type = TAL_ENUM;
        // Only the knowledge of nulls survives. Ascending positions need not stand for ascending
        // values, so the sorted bit would be wrong here; writing the whole of word[1] removes an
        // old letter as well.
        own->attrs &= TAL_ATTR_HAS_NULLS;
        own->word[0] = 0;
        own->word[1] = uint64_t(domain);
        return own;
    }
    }
    return x;
}

ref q_enum_positions(const tal_t* x) {
    constexpr int64_t long_column = 1 << 16;
    if (tal_is_atom(x)) return tal_i64(x->i64);
    // A slice has its own flags, so whether there are nulls is asked of its parent.
    const uint8_t nulls = (tal_is_slice(x) ? x->parent : x)->attrs & TAL_ATTR_HAS_NULLS;
    if (x->len >= long_column) { // a window that shows all items, which are longs, in place of a copy
        // The type is written below, which must not happen to x itself. The slice is asked for one
        // item less, and its length is then set to that of x. From 65536 items on this saves the
        // copy; 65535 are still copied.
        ref window = tal_vec_slice(const_cast<tal_t*>(x), 0, x->len - 1);
        if (window.failed()) return window;
        window->type = TAL_I64;
        window->attrs = TAL_ATTR_SLICE | nulls;
        window->len = x->len;
        return window;
    }
    ref longs = tal_vec_from_raw(TAL_I64, tal_raw_data(x), x->len);
    if (!longs.failed()) longs->attrs |= nulls;
    return longs;
}

// Domains that may have lost names since they were stored. Only their enumerations pay for the
// pass over all positions in q_enum_val_image, and nothing here takes a domain off the list.
static std::vector<int64_t> doubted;

void q_enum_doubt(int64_t domain) {
    if (std::ranges::find(doubted, domain) == doubted.end()) doubted.push_back(domain);
}

// Whether all have a place in the domain, or are null.
static bool have_places(const tal_t* x, int64_t places) {
    if (tal_is_atom(x)) return x->i64 < places;
    const int64_t* at = tal_data<int64_t>(x);
    // Starting from -1 lets an empty vector, or one of nulls alone, pass even when the domain is
    // empty. With four names the position 3 passes and 4 does not.
    int64_t last = -1;
    for (int64_t i = 0; i < x->len; ++i) last = std::max(last, at[i]);
    return last < places;
}

ref q_enum_val_image(tal_t* x) {
    tal_t* values = nullptr;
    const int64_t domain = q_enum_domain(x);
    q_enum_domain_kind(domain, &values);
    // Without a list of values, as for a link to a plain table or a name that is unbound, the
    // positions themselves are the image.
    if (!values) return q_enum_positions(x);
    if (!doubted.empty() && std::ranges::find(doubted, domain) != doubted.end() && !have_places(x, values->len))
        return tal_error("corrupt", "%s has fewer names than were stored", std::string(tal_sym_text(domain)).c_str());
    if (!tal_is_atom(x)) return gather(values, tal_data<int64_t>(x), x->len);
    // An atom is gathered as a vector of one, whose item is then taken out.
    ref one = gather(values, &x->i64, 1);
    return one.failed() ? std::move(one) : collection_elem(one, 0);
}

ref q_enum_decay(tal_t* x) {
    int64_t domain = q_enum_domain(x);
    // Here an unbound domain is an error with its name, where q_enum_val_image would answer with
    // longs.
    return q_enum_domain_kind(domain) == Q_ENUM_UNBOUND ? q_err_name(tal_sym_text(domain)) : q_enum_val_image(x);
}

std::optional<ref> q_enum_sought(const tal_t* enumeration, tal_t* symbols) {
    tal_t* values = nullptr;
    if (symbols->type != TAL_SYM || q_enum_domain_kind(q_enum_domain(enumeration), &values) != Q_ENUM_SYMBOLS)
        return std::nullopt;
    // A null among the symbols leaves the work to the caller, since null rows may hold a place in
    // the domain or INT64_MIN.
    for (int64_t i = 0; i < symbols->len; ++i) {
        if (tal_sym_at(symbols, i) == 0) return std::nullopt;
    }
    ref places = find_fn(values, symbols);
    if (places.failed()) return places;
    places = tal_cow(std::move(places));
    if (places.failed()) return places;
    // A symbol that the domain lacks must not look like a null row, so its negative place becomes
    // INT64_MAX: in a domain of a, b the symbols b, z give 1 and INT64_MAX.
    for (int64_t& place : items<int64_t>(places)) place = place < 0 ? INT64_MAX : place;
    return q_enum_stamp(std::move(places), q_enum_domain(enumeration));
}

std::optional<ref> q_enum_deref(tal_t* x, int64_t name) {
    tal_t* held = q_enum_is(x) ? q_env_handle_get(q_enum_domain(x)) : nullptr;
    tal_t* column = nullptr;
    if (held && q_type_is_table(held)) {
        column = tal_table_get_col(held, name);
    } else if (held && q_type_is_keyed(held)) {
        // Key columns come first, so a name found on both sides means the key.
        column = tal_table_get_col(tal_dict_keys(held), name);
        if (!column) column = tal_table_get_col(tal_dict_vals(held), name);
    }
    if (!column) return std::nullopt;
    ref at = q_enum_positions(x);
    if (at.failed()) return at;
    tal_t* positions = at;
    return q_apply_below(column, &positions, 1);
}

ref q_enum_null_col(int64_t domain, int64_t n) {
    ref out = tal_vec_of_len(TAL_I64, n);
    if (out.failed()) return out;
    std::fill_n(tal_data<int64_t>(out), n, place_of_nothing(domain));
    // Set before the stamp, which keeps this flag and drops the others.
    if (n) out->attrs |= TAL_ATTR_HAS_NULLS;
    return q_enum_stamp(std::move(out), domain);
}

std::optional<ref> q_enum_cmp(tal_t* a, tal_t* b, std::optional<tal_op> op) {
    bool first = q_enum_is(a);
    tal_t *x = first ? a : b, *symbols = first ? b : a, *values = nullptr;
    // One look at each value of the domain answers for all rows. A list beside a list compares row by row.
    bool one = symbols->type == -TAL_SYM, set = !op && first && q_is_symbols(symbols);
    if (x->type != TAL_ENUM || !(set || (one && op))) return std::nullopt;
    // Looking at each value of the domain pays only when there are no more of them than rows. No
    // answer here, also after a failed lookup below, means that the caller compares in another
    // way.
    if (q_enum_domain_kind(q_enum_domain(x), &values) != Q_ENUM_SYMBOLS || values->len > x->len) return std::nullopt;
    ref hit = in_fn(values, symbols), nothing = tal_sym(0);
    ref null_hit = hit.failed() || nothing.failed() ? ref() : in_fn(nothing, symbols);
    if (!null_hit || null_hit.failed()) return std::nullopt;
    const uint8_t* is_hit = tal_data<uint8_t>(hit);
    const int64_t *at = tal_data<int64_t>(x), n = values->len;
    // Rows that have no place in the domain count as null, so they get the answer for symbol 0. An
    // op other than ne is answered as equality.
    const bool beyond = null_hit->i64 != 0, flip = op == tal_op::ne;
    // One place is compared with, others are looked up.
    const int64_t only = std::find(is_hit, is_hit + n, 1) - is_hit;
    // For b in a domain of a, b, c the hits are 0 1 0 and the one place is 1, so rows 1 2 1 give 1
    // 0 1, or 0 1 0 for ne. A value that stands twice in the domain needs the lookup.
    const bool one_place = !beyond && std::count(is_hit, is_hit + n, 1) == 1;
    return make_items(TAL_B8, x->len, [=](char* out, int64_t start, int64_t end) {
        if (one_place) {
            for (int64_t i = start; i < end; ++i) out[i] = (at[i] == only) ^ flip;
            return false;
        }
        // As unsigned numbers, negative positions lie beyond n, so one comparison catches nulls
        // and places past the end before is_hit is read.
        for (int64_t i = start; i < end; ++i)
            out[i] = (uint64_t(at[i]) < uint64_t(n) ? is_hit[at[i]] != 0 : beyond) ^ flip;
        return false;
    });
}

// Zero means that the column is no link, and domain is then left untouched. A link to a table with
// one plain key column answers with the type letter of that key, others with j, as their items are
// row numbers.
char q_enum_meta_f(const tal_t* column, int64_t* domain) {
    if (!q_enum_is(column)) return 0;
    tal_t* values = nullptr;
    q_enum_kind kind = q_enum_domain_kind(q_enum_domain(column), &values);
    if (kind != Q_ENUM_KEYED && kind != Q_ENUM_KEYED_WIDE && kind != Q_ENUM_TABLE) return 0;
    if (domain) *domain = q_enum_domain(column);
    return values ? q_type_char(values->type) : 'j';
}

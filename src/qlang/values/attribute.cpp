/*
 * Checks, sets, reads and removes attributes. A request enters at q_attr_set_dispatch and is
 * tested against the items, so a claim that does not hold is an error; the functions that rebuild,
 * believe or stamp take a letter that came with a value or follows from work just done. Sortedness
 * is a bit in the header, the other three are an index or the promise of one, and an enumeration
 * keeps its letter in its own word. Before a mark is written, the value mostly passes through
 * with_own_header, so that other holders do not see it change.
 */
#include "qlang/values/attribute.h"

#include "ops/index/attributes.h"
#include "ops/index/index.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

namespace {

// The place of a letter here, plus one, is the byte in files and messages: p is third, so
// q_attr_byte gives 3 and q_attr_stamp_byte turns 3 back into p. The order must stay.
constexpr std::string_view letters = "supg";

bool is_plain_vector(const tal_t* x) { return x->type > 0 && x->type != TAL_ENUM && x->type < TAL_STR; }
bool may_be_marked(const tal_t* x) {
    return is_plain_vector(x) || q_type_is_general(x) || x->type == TAL_TABLE || x->type == TAL_DICT;
}

// Whatever is neither u nor p becomes grouped, so callers have to deal with s and 0 before they
// come here.
index_mark mark_of(char letter) {
    return letter == 'u' ? index_mark::unique : letter == 'p' ? index_mark::parted : index_mark::grouped;
}

// Only the header is written, and the items of a file that is mapped have one for themselves.
ref with_own_header(ref x) {
    const bool has_one = tal_mmod(x) == TAL_MMOD_MAPPED && x->rc == 1 && !tal_is_slice(x);
    return has_one ? std::move(x) : tal_cow(std::move(x));
}

// Nothing is checked here: the order must have been tested, or be taken on trust, by the caller. A
// failed value passes through.
ref marked_sorted(ref x) {
    ref out = with_own_header(std::move(x));
    if (!out.failed()) out->attrs |= TAL_ATTR_SORTED;
    return out;
}

// A "domain" error from building the index means that the values lack the property. Both u and p
// then answer 'u-fail, and g answers 'type; errors of another kind, such as a lack of memory, stay
// as they are.
ref index_problem(ref error, char letter) {
    std::string_view code = tal_err_code(error);
    if (code == "domain") return q_err(letter == 'g' ? Q_ERR_TYPE : Q_ERR_U_FAIL);
    return code == "type" ? q_err(Q_ERR_TYPE) : std::move(error);
}

ref set_on_vector(char letter, tal_t* x);

ref saying(char letter, ref enumeration) {
    ref out = with_own_header(std::move(enumeration));
    if (!out.failed()) q_enum_attr_set(out, letter);
    return out;
}

// An enumeration says what is true of its values, and takes that along to a file. Its index is one of positions.
ref set_on_enumeration(char letter, tal_t* x) {
    // Setting the attribute on the values is only the test: the marked values are dropped, and a
    // failure among them becomes the answer.
    const ref values = q_enum_val_image(x), marked = values.failed() ? values.share() : set_on_vector(letter, values);
    if (marked.failed()) return marked.share();
    if (letter == 's') return saying('s', share(x));
    ref own = without_attributes(x);
    if (letter == 'u')
        own = index_attach(std::move(own), index_mark::unique); // items that are added have to be looked up
    return own.failed() ? std::move(own) : q_attr_believed(std::move(own), letter);
}

ref set_on_vector(char letter, tal_t* x) {
    if (x->type == TAL_ENUM) return set_on_enumeration(letter, x);
    if (x->type == TAL_STR) {
        const ref texts = texts_as_list(x);
        return texts.failed() ? texts.share() : set_on_vector(letter, texts);
    }
    // An empty general list has no items that could break a claim, but only s leaves a mark on it.
    if (x->type == TAL_LIST && x->len == 0) return letter == 's' ? marked_sorted(share(x)) : without_attributes(x);
    if (letter == 's') {
        if (!is_plain_vector(x) || x->type == TAL_GUID || x->type == TAL_STR) return q_err(Q_ERR_TYPE);
        // A vector that is already marked is not read again. Equal neighbours pass: 1 2 2 is
        // sorted, 2 1 is 's-fail.
        if (!(x->attrs & TAL_ATTR_SORTED) && !items_ascend(x, 0, x->len)) return q_err(Q_ERR_S_FAIL);
        // Old attributes go first, so that s replaces an index instead of standing beside it.
        ref out = without_attributes(x);
        return out.failed() ? std::move(out) : marked_sorted(std::move(out));
    }
    if (!is_plain_vector(x)) return q_err(Q_ERR_TYPE);
    ref out = index_attach(without_attributes(x), mark_of(letter));
    return out.failed() ? index_problem(std::move(out), letter) : std::move(out);
}

// Whether the items of a column, or the keys of a dictionary, never descend.
bool ascends(tal_t* x) {
    // Positions say nothing about order: in a domain that holds b, a the positions 1 0 read a, b,
    // and those are compared. An image that fails counts as not ascending, and so do two strings
    // or more.
    ref image = x->type == TAL_ENUM ? q_enum_val_image(x) : share(x);
    return !image.failed() && (image->type != TAL_STR || image->len < 2) &&
           ((image->attrs & TAL_ATTR_SORTED) || items_ascend(image, 0, image->len));
}

// A table is sorted by its first column, whose equal values then stand together.
ref sorted_table(tal_t* table) {
    ref out = tal_table_new(tal_table_ncols(table));
    for (int64_t i = 0; i < tal_table_ncols(table) && !out.failed(); ++i) {
        ref column = share(tal_table_get_col_idx(table, i));
        if (i == 0) {
            if (!ascends(column)) return q_err(Q_ERR_S_FAIL);
            // Order puts equal values side by side, as in 1 1 2, which is what p claims. An
            // enumeration comes back from q_attr_rebuild without a letter.
            column = q_attr_rebuild(without_attributes(column), 'p');
            if (column.failed()) return column;
        }
        out = tal_table_add_col(std::move(out), tal_table_col_name(table, i), column);
    }
    return out.failed() ? std::move(out) : marked_sorted(std::move(out));
}

// The keys and the new dictionary are both marked, and the values are shared as they are. Of a
// keyed table only the first key column is tested.
ref sorted_dict(tal_t* dict) {
    tal_t* keys = tal_dict_keys(dict);
    ref marked;
    if (q_type_is_keyed(dict)) {
        if (tal_table_ncols(keys) == 0) return q_err(Q_ERR_TYPE);
        if (!ascends(tal_table_get_col_idx(keys, 0))) return q_err(Q_ERR_S_FAIL);
        marked = marked_sorted(share(keys));
    } else {
        if (!keys || !is_plain_vector(keys)) return q_err(Q_ERR_TYPE);
        if (!ascends(keys)) return q_err(Q_ERR_S_FAIL);
        marked = marked_sorted(without_attributes(keys));
    }
    ref out = tal_dict_new(std::move(marked), share(tal_dict_vals(dict)));
    return out.failed() ? std::move(out) : marked_sorted(std::move(out));
}

ref cleared(tal_t* x) {
    if (x->type == TAL_TABLE) return q_table_map_cols(x, cleared);
    // The letter 0 overwrites the one in the word; without a letter there is nothing to write and
    // no header to copy.
    if (x->type == TAL_ENUM) return q_enum_attr(x) ? saying(0, share(x)) : share(x);
    if (x->type != TAL_DICT) return without_attributes(x);
    tal_t* keys = tal_dict_keys(x);
    if (!keys || (keys->type != TAL_TABLE && !is_plain_vector(keys))) return q_err(Q_ERR_TYPE);
    // Only the keys are cleared: the values keep their own attributes.
    return tal_dict_new(cleared(keys), share(tal_dict_vals(x)));
}

} // namespace

char q_attr_letter(const tal_t* x) {
    if (!x) return 0;
    if (x->type == TAL_ENUM) return q_enum_attr(x);
    const tal_t* index = index_of_rows(x);
    // An index or a promise is asked before the sorted bit. One that was made just for searching
    // claims nothing, so a sorted vector that has it still answers s.
    if (const std::optional<index_mark> mark = index ? mark_of_index(index) : index_promised(x)) {
        switch (*mark) {
        case index_mark::unique: return 'u';
        case index_mark::parted: return 'p';
        case index_mark::grouped: return 'g';
        case index_mark::search: break;
        }
    }
    return may_be_marked(x) && (x->attrs & TAL_ATTR_SORTED) ? 's' : 0;
}

uint8_t q_attr_byte(const tal_t* x) {
    char letter = q_attr_letter(x);
    return letter ? uint8_t(letters.find(letter) + 1) : 0;
}

ref q_attr(tal_t* x) {
    char letter = q_attr_letter(x);
    return tal_sym(tal_sym_intern(std::string_view(&letter, letter != 0)));
}

ref q_attr_set_letter(char letter, tal_t* x) {
    if (!letter) return cleared(x);
    if (letters.find(letter) == letters.npos) return q_err(Q_ERR_TYPE);
    if (x->type != TAL_TABLE && x->type != TAL_DICT) return set_on_vector(letter, x);
    if (letter != 's') return q_err(Q_ERR_TYPE);
    return x->type == TAL_TABLE ? sorted_table(x) : sorted_dict(x);
}

ref q_attr_set_dispatch(tal_t* letter, tal_t* x) {
    if (letter->type != -TAL_SYM ||
        (!tal_is_vector(x) && x->type != TAL_LIST && x->type != TAL_TABLE && x->type != TAL_DICT)) {
        return q_err(Q_ERR_TYPE);
    }
    std::string_view text = tal_sym_text(letter->i64);
    return text.size() > 1 ? q_err(Q_ERR_TYPE) : q_attr_set_letter(text.empty() ? 0 : text[0], x);
}

ref q_attr_rebuild(ref x, char letter) {
    if (!x || x.failed() || !letter) return x;
    if (letter == 's') {
        if (x->type == TAL_ENUM) return saying('s', std::move(x));
        return may_be_marked(x) ? marked_sorted(std::move(x)) : std::move(x);
    }
    if (!is_plain_vector(x) || letters.find(letter) == letters.npos) return x;
    ref out = index_attach(std::move(x), mark_of(letter));
    if (!out.failed()) return out;
    std::string_view code = tal_err_code(out);
    return code == "type" || code == "domain" ? std::move(x) : std::move(out);
}

// An s comes back unmarked, which is why q_attr_carried sends it to q_attr_rebuild.
ref q_attr_believed(ref x, char letter) {
    if (x.failed() || !letter || letter == 's') return x;
    if (letter == 'u' && x->type != TAL_ENUM) return q_attr_rebuild(std::move(x), 'u'); // searches rely on it
    x = with_own_header(std::move(x));
    if (!x.failed() && !index_of_rows(x)) x = index_promise(std::move(x), mark_of(letter));
    // The promise alone would not show: q_attr_letter reads an enumeration's letter from its word.
    if (!x.failed() && x->type == TAL_ENUM) q_enum_attr_set(x, letter);
    return x;
}

ref q_attr_stamp_byte(ref x, uint8_t byte) {
    return byte >= 1 && byte <= letters.size() ? q_attr_rebuild(std::move(x), letters[byte - 1]) : std::move(x);
}

// What sorting has just made is known to be in order, whoever holds it. One item or none needed no
// sorting: there x may still be a variable's own value.
ref q_attr_stamp_sorted(tal_t* x) {
    if (x->type == TAL_ENUM) return x->len > 1 && q_enum_attr_set(x, 's') ? share(x) : saying('s', share(x));
    if (!may_be_marked(x) || x->type >= TAL_TABLE || tal_is_slice(x)) return share(x);
    if (x->attrs & TAL_ATTR_NOREF) // mostly `()`, of which there is only one without marks
        return x->type == TAL_LIST && !x->len ? marked_sorted(tal_list_new(0)) : share(x);
    if (x->len < 2) return marked_sorted(share(x));
    // Written in place, without regard to rc, so that those who already hold the sorted vector see
    // the mark too.
    x->attrs |= TAL_ATTR_SORTED;
    return share(x);
}
ref q_attr_stamp_parted(tal_t* x) { return q_attr_rebuild(share(x), 'p'); }

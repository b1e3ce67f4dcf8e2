// Function values of the built-in words. What is asked of a name is one look into a table by its
// symbol: the words are interned first, so their ids are small.
#include "qlang/values/word_values.h"

#include <algorithm>
#include <array>
#include <string>
#include <unordered_map>
#include <vector>

#include "ops/rows/collect.h"
#include "qlang/values/globals.h"
#include "qlang/values/word_row.h"
#include "runtime/characters.h"

int64_t q_sym_colon = -1, q_sym_double_colon = -1;
int64_t q_glyph_syms[2][128];

namespace {

constexpr const char* syntax_words[] = {"do", "if", "while", "select", "exec", "update", "delete"}; // as q_syntax

enum word_kind : uint8_t { NO_WORD, PRIMITIVE, SYNTAX_WORD, DOTQ_NAME };

// What is known of one name. The record at index 0 stays blank and answers for names that have
// none.
struct word {
    word_kind kind = NO_WORD;
    bool infix = false;
    q_syntax syntax = Q_NO_SYNTAX;
    const q_op_row* row = nullptr;    // of what it is another name for, if it is
    const q_op_row* marker = nullptr; // for `+:` the row of `+`
    // Indexes into the registry's entries, at valence less one; -1 where the word has no such
    // form.
    int16_t entry[2] = {-1, -1};      // by valence
};

// One form of a row that has a function.
struct entry {
    const q_op_row* row;
    int valence;
    ref fn;
    const char* spec_name;
    bool engine; // the engine's own function
    const q_op_row* alias_of;
};

// The way back from a function to its word, at valence less one. Once a form is ambiguous its row
// stays null, however many more words turn up.
struct fn_rows {
    const q_op_row* row[2] = {};
    bool ambiguous[2] = {};
};

struct registry {
    std::vector<uint16_t> word_of; // by symbol id; 0 is the empty word
    std::vector<word> words{1};
    std::vector<entry> entries;
    std::unordered_map<const tal_t*, fn_rows> by_fn;
    ref compose, iterators[6];
    tal_t* list_ctor = nullptr;
    std::vector<std::array<q_word_fold, 2>> folds; // by row, once all words are there
    std::vector<int64_t> names;                    // of the rows, then too
    bool sealed = false;

    // The cast turns a negative symbol into a huge number, so it fails the bound like an id past
    // the end, and both get the blank record.
    const word& find(int64_t sym) const { return words[uint64_t(sym) < word_of.size() ? word_of[sym] : 0]; }
    // The reference lasts only until another name is made, since `words` may move when it grows.
    // Finish with one record before making the next.
    word& make(int64_t sym) {
        if (size_t(sym) >= word_of.size()) word_of.resize(sym + 1);
        if (!word_of[sym]) {
            word_of[sym] = uint16_t(words.size());
            words.emplace_back();
        }
        return words[word_of[sym]];
    }
    tal_t* fn(int64_t sym, int valence) const {
        if (valence != 1 && valence != 2) return nullptr;
        const int e = find(sym).entry[valence - 1];
        return e < 0 ? nullptr : entries[e].fn.get();
    }
};
registry* reg = nullptr;

// By the number in a word's spare byte, which it gets once all words are there.
struct {
    // Slot 0 is not filled, so a function whose spare byte is still 0 matches nothing here and is
    // looked up in the map.
    const tal_t* fn;
    fn_rows rows;
} near_words[256];

// Tries the unary and the binary function first; what has neither is made with `fv`, even if that
// is null.
ref make_fn(const q_op_spec& s) {
    const uint8_t flags = (s.atomic ? TAL_FN_ATOMIC : 0) | (s.texts ? TAL_FN_TEXTS : 0);
    if (s.f1) return tal_fn_unary(s.name, flags, s.f1);
    if (s.f2) return tal_fn_binary(s.name, flags, s.f2);
    return tal_fn_vary(s.name, flags, s.fv);
}

// A function behind two words (`#` and `count`) belongs to the one that has no other form.
void index_fn(const entry& e) {
    fn_rows& rows = reg->by_fn[e.fn];
    const int v = e.valence - 1;
    if (rows.ambiguous[v]) return;
    if (!rows.row[v]) {
        rows.row[v] = e.row;
        return;
    }
    const auto has_other = [v](const q_op_row* row) { return (v ? row->monadic : row->dyadic).kind != Q_FORM_NONE; };
    // With `#` and `count` behind one function of one argument, `#` also has a form for two and
    // `count` has not. So `count` gets the function, whichever of them came first.
    const bool old_has = has_other(rows.row[v]), new_has = has_other(e.row);
    if (old_has == new_has) {
        rows.ambiguous[v] = true;
        rows.row[v] = nullptr;
    } else if (old_has) {
        rows.row[v] = e.row;
    }
}

// Takes over the entry and its reference. False for a missing or failed function, and then nothing
// was registered.
bool add_entry(entry e) {
    if (!e.fn || e.fn.failed()) return false;
    // The entry's number is the size before it is appended.
    reg->make(tal_sym_intern(e.row->name)).entry[e.valence - 1] = int16_t(reg->entries.size());
    // Aliases stay out of the index, so a function leads back to the word that the alias stands
    // for and does not become ambiguous through it. This has to come before the entry is moved
    // away.
    if (!e.alias_of) index_fn(e);
    reg->entries.push_back(std::move(e));
    return true;
}

bool add_form(const q_op_row* row, int valence, const q_op_spec& spec) {
    if (spec.kind == Q_FORM_NONE || spec.kind == Q_FORM_QSRC) return true; // those in q are bound later
    if (spec.kind == Q_FORM_ALIAS) {
        const q_op_row* target = q_ops_alias_target(row);
        // The target's form must have been added already, so an alias has to stand after its
        // target in the table; otherwise the whole build fails.
        const word& w = reg->find(tal_sym_intern(target->name));
        const int from = w.entry[valence - 1];
        if (from < 0) return false;
        const entry& e = reg->entries[from];
        return add_entry({row, valence, e.fn.share(), e.spec_name, e.engine, target});
    }
    if (spec.engine) {
        // Words that name the same engine function share one value, so comparing pointers tells
        // that they are the same.
        for (const entry& e : reg->entries) {
            if (e.engine && e.valence == valence && std::string_view(e.spec_name) == spec.name) {
                return add_entry({row, valence, e.fn.share(), spec.name, true, nullptr});
            }
        }
    }
    return add_entry({row, valence, make_fn(spec), spec.name, spec.engine, nullptr});
}

// An entry that is not the engine's own answers at once. For an engine function, which several
// words may share, it is the first in order of registration.
const entry* provenance_of(const tal_t* fn) {
    const entry* first = nullptr;
    if (!reg) return nullptr;
    for (const entry& e : reg->entries) {
        if (e.alias_of || e.fn.get() != fn) continue;
        if (!e.engine) return &e;
        if (!first) first = &e;
    }
    return first;
}

int64_t with_number(int64_t sym, int64_t number) {
    return tal_sym_intern(std::string(tal_sym_text(sym)) + std::to_string(number));
}

bool build() {
    for (const q_op_row& each : q_word_rows) {
        const q_op_row* row = &each;
        const int64_t sym = tal_sym_intern(row->name);
        if (sym < 0) return false;
        word& w = reg->make(sym);
        const q_op_row* target = q_ops_alias_target(row);
        w.row = target ? target : row;
        // A library function gets its row but no kind and no entry: it is not reserved, and is
        // locked only if sealing finds its name in .q.
        if (row->cls == Q_OP_LIBRARY) continue;
        w.kind = PRIMITIVE;
        w.infix = q_lex_is_kw_infix(row->name);
        if (!add_form(row, 1, row->monadic) || !add_form(row, 2, row->dyadic)) return false;
        // Makes `+:` lead to the row of `+`. The colon is left out, as `::` is the name of a
        // global assignment and not a modified one. This may move `words`, so `w` is not used
        // after it.
        if (row->cls == Q_OP_GLYPH && row->name[0] != ':') {
            reg->make(tal_sym_intern(std::string(row->name) + ':')).marker = row;
        }
    }
    for (size_t i = 0; i < std::size(syntax_words); ++i) {
        word& w = reg->make(tal_sym_intern(syntax_words[i]));
        w.kind = SYNTAX_WORD;
        // The position is the enum value, so both lists must keep one order: `select` is at 3, as
        // is Q_SELECT.
        w.syntax = q_syntax(i);
    }
    q_sym_colon = tal_sym_intern(":");
    q_sym_double_colon = tal_sym_intern("::");
    // One text serves both tables: its first character is the glyph, and both together are the
    // marker.
    for (char c : std::string_view(":+-*%!&|<>=~,^#_$?@.")) {
        const char text[] = {c, ':'};
        q_glyph_syms[0][int(c)] = tal_sym_intern(text, 1);
        q_glyph_syms[1][int(c)] = tal_sym_intern(text, 2);
    }

    // Borrowed from the entry of `enlist`, so it can be looked up only after the rows were added.
    // The composition and the iterators are owned here instead.
    reg->list_ctor = q_registry_lookup_name("enlist", 1);
    // Calling it only answers 'nyi; its use is to be recognised at the head of a node.
    reg->compose = tal_fn_vary("q.compose", 0, [](tal_t**, int64_t) { return q_err(Q_ERR_NYI); });
    if (!reg->list_ctor || reg->compose.failed()) return false;
    for (int i = 0; i < 6; ++i) {
        reg->iterators[i] = q_iterator_new(q_iter_id(i));
        if (reg->iterators[i].failed()) return false;
    }
    return true;
}

} // namespace

// A second call changes nothing. A failed build is torn down again, so that no half-filled
// registry is left to answer.
tal_err_t q_registry_init() {
    if (reg) return TAL_OK;
    reg = new registry;
    if (build()) return TAL_OK;
    q_registry_destroy();
    return TAL_ERR_NYI;
}

tal_err_t q_registry_bind_qsrc() {
    if (!reg) return TAL_ERR_NYI;
    for (const q_op_row& each : q_word_rows) {
        const q_op_row* row = &each;
        for (int valence : {1, 2}) {
            const q_op_spec& spec = row->form(valence);
            // Such a form has no function in the table, yet the row knows how to group, sort or
            // shortcut it. Only the way from function to row is added, without an entry, so a
            // lookup by name and valence still gives null.
            const bool known = spec.by_group.count || spec.sorts != q_sorts::no || spec.plain1;
            if (spec.kind == Q_FORM_NONE && known) { // trees know it by name, the engine by its function
                if (tal_t* fn = q_env_dotq(tal_sym_intern(row->name))) reg->by_fn[fn].row[valence - 1] = row;
            }
            // Forms that have a value already are passed over, so calling this again adds nothing
            // twice.
            if (spec.kind != Q_FORM_QSRC || q_registry_row_value(row, valence)) continue;
            tal_t* fn = q_env_dotq(tal_sym_intern(spec.name));
            if (!fn || !add_entry({row, valence, share(fn), spec.name, true, nullptr})) return TAL_ERR_NYI;
        }
    }
    return TAL_OK;
}

// For `+` this gives the row and the function of `sum`, or of `sums` for a scan. Without a name
// both members are null.
static q_word_fold fold_of(const q_op_row* verb, bool scan) {
    const char* name = scan ? verb->scan_name : verb->over_name;
    const q_op_row* word = name ? q_ops_find(name) : nullptr;
    return {word, q_registry_row_value(word, 1)};
}
q_word_fold q_registry_fold(const q_op_row* verb, bool scan) {
    const size_t row = size_t(verb - q_word_rows.data());
    // The pairs are stored at sealing; until then each call works them out by name.
    return reg && row < reg->folds.size() ? reg->folds[row][scan] : fold_of(verb, scan);
}

static void number_words() {
    size_t known = 0;
    for (const q_op_row& row : q_word_rows) {
        for (int valence : {1, 2}) {
            tal_t* const fn = q_registry_row_value(&row, valence);
            // A function behind several words is numbered once. Numbers run from 1 to 255, as the
            // byte holds no more, and functions beyond that are still found through the map.
            if (!q_is_builtin(fn) || fn->spare || known + 1 == std::size(near_words)) continue;
            fn->spare = uint8_t(++known);
            // This is a copy, so whatever changes `by_fn` has to happen before the numbering.
            near_words[known] = {fn, reg->by_fn[fn]};
        }
    }
}

// Call it after the words written in q are bound, since the folds and numbers stored here are not
// brought up to date later.
void q_registry_seal() {
    if (!reg) return;
    for (const q_op_row& row : q_word_rows) reg->folds.push_back({fold_of(&row, false), fold_of(&row, true)});
    for (const q_op_row& row : q_word_rows) reg->names.push_back(tal_sym_intern(row.name));
    if (std::optional<ref> dotq = q_env_ns_view(tal_sym_intern(".q"))) {
        const tal_t* names = tal_dict_keys(*dotq);
        for (int64_t i = 0; i < names->len; ++i) {
            const int64_t sym = tal_sym_at(names, i);
            // The empty symbol must not get a record, or it would count as locked.
            if (tal_sym_text(sym).empty()) continue;
            word& w = reg->make(sym);
            // Built-in words keep their kind. The other names of .q become locked by this, but not
            // reserved.
            if (w.kind == NO_WORD) w.kind = DOTQ_NAME;
        }
    }
    number_words();
    reg->sealed = true;
    ++q_env_epoch; // cells may write what is locked now
}

bool q_registry_sealed() { return reg && reg->sealed; }
// The last iterator is the last thing that the build makes, so its presence shows that all steps
// before it succeeded.
bool q_registry_ready() { return reg && reg->iterators[5]; }

void q_registry_destroy() {
    // The table holds bare pointers to functions that may end with the registry; a later value at
    // the same address must not match one.
    std::ranges::fill(near_words, std::decay_t<decltype(near_words[0])>{});
    delete reg;
    reg = nullptr;
}

tal_t* q_registry_lookup(int64_t sym, int valence) { return reg ? reg->fn(sym, valence) : nullptr; }
tal_t* q_registry_lookup_name(std::string_view name, int valence) {
    return q_registry_lookup(tal_sym_find(name), valence);
}
tal_t* q_registry_row_value(const q_op_row* row, int valence) {
    if (!row) return nullptr;
    const size_t at = size_t(row - q_word_rows.data());
    // Once sealed, the row's position gives its symbol directly and the name need not be searched
    // for.
    return reg && at < reg->names.size() ? reg->fn(reg->names[at], valence)
                                         : q_registry_lookup_name(row->name, valence);
}

const q_op_row* q_registry_row(int64_t sym) { return reg ? reg->find(sym).row : nullptr; }

const q_op_row* q_registry_row_of(const tal_t* fn, int valence) {
    if (!reg || !fn || valence < 1 || valence > 2) return nullptr;
    // The spare byte is only a hint, and the pointer decides. A function with another number, or
    // with none, goes on to the map.
    if (near_words[fn->spare].fn == fn) return near_words[fn->spare].rows.row[valence - 1];
    const auto found = reg->by_fn.find(fn);
    return found == reg->by_fn.end() ? nullptr : found->second.row[valence - 1];
}

// The form for two arguments has precedence; the one for a single argument counts only where there
// is no such row.
const q_op_row* q_registry_operand_row(const tal_t* fn) {
    const q_op_row* row = q_registry_row_of(fn, 2);
    return row ? row : q_registry_row_of(fn, 1);
}

tal_t* q_registry_wire_op_value(int number, int valence) {
    if (number < 0) return nullptr;
    for (const q_op_row& row : q_word_rows) {
        if (row.wire != number) continue;
        // Rows may share a number. One without a value for this valence is passed over for the
        // next.
        if (tal_t* fn = q_registry_row_value(&row, valence)) return fn;
    }
    return nullptr;
}

int q_registry_wire_op_of(const tal_t* fn, int* valence) {
    if (!reg || !fn) return -1;
    // Begins with the valence that the function's type suggests, then tries the other: 3 - 1 is 2
    // and 3 - 2 is 1.
    const int first = fn->type == TAL_UNARY ? 1 : 2;
    for (int v : {first, 3 - first}) {
        if (const q_op_row* row = q_registry_row_of(fn, v)) {
            *valence = v;
            // This is -1 for a word without a number, although the valence has been set by then.
            return row->wire;
        }
    }
    // Behind several words: their numbers must agree.
    for (int v : {1, 2}) {
        int number = -1;
        bool agree = true;
        for (const entry& e : reg->entries) {
            if (e.fn.get() != fn || e.valence != v) continue;
            // Numbers 5 and 5 agree; 5 and 7 do not, nor do 5 and -1. One mismatch settles it for
            // this valence, whatever follows.
            agree = agree && e.row->wire >= 0 && (number < 0 || number == e.row->wire);
            number = e.row->wire;
        }
        if (agree && number >= 0) {
            *valence = v;
            return number;
        }
    }
    return -1;
}

tal_t* q_registry_list_value() { return reg ? reg->list_ctor : nullptr; }
tal_t* q_registry_compose_value() { return reg ? reg->compose.get() : nullptr; }
tal_t* q_registry_iter_value(q_iter_id id) { return reg && id >= 0 && id < 6 ? reg->iterators[id].get() : nullptr; }

// The number of arguments is the valence unless the row gives its own. Without an entry `out` is
// left untouched.
bool q_registry_provenance(const tal_t* fn, q_registry_prov* out) {
    const entry* e = provenance_of(fn);
    if (!e) return false;
    *out = {e->row->name, e->valence, e->row->arguments ? e->row->arguments : e->valence};
    return true;
}

bool q_registry_is_reserved(int64_t sym) {
    const word_kind kind = reg ? reg->find(sym).kind : NO_WORD;
    return kind == PRIMITIVE || kind == SYNTAX_WORD;
}
ref q_name_refused(int64_t sym) {
    const std::string name(tal_sym_text(sym));
    return q_err_why(Q_ERR_ASSIGN, q_registry_is_reserved(sym) ? name + " is a word of q" : name);
}
q_syntax q_registry_syntax(int64_t sym) { return reg ? reg->find(sym).syntax : Q_NO_SYNTAX; }
// Before sealing nothing is locked. Afterwards this covers the names of .q as well as the reserved
// words, but not markers such as `+:`, unless .q holds them.
bool q_registry_locked(int64_t sym) { return reg && reg->sealed && reg->find(sym).kind != NO_WORD; }

bool q_registry_is_infix(int64_t sym) {
    if (!reg || sym < 0) return false;
    const word& w = reg->find(sym);
    if (w.kind == PRIMITIVE) return w.infix;
    // Other names are asked for in .q at each call, so a function counts as infix as soon as it is
    // there with a rank above one.
    tal_t* fn = q_env_dotq(sym);
    return fn && q_is_fn(fn) && q_fn_rank(fn) > 1;
}

const q_op_row* q_marker_row(int64_t sym) { return reg ? reg->find(sym).marker : nullptr; }

ref q_registry_name_reserved_words() { return symbol_vector(syntax_words); }

int64_t q_registry_name_sanitize(int64_t sym) {
    std::string name;
    for (std::string_view rest = tal_sym_text(sym); !rest.empty();) {
        // Keeps the stretches that can stand in a name and drops what lies between, one whole
        // UTF-8 character at a time, so none is cut in half. What may begin a name depends on
        // whether something was kept before.
        const size_t n = tal_name_end(rest, 0, !name.empty());
        name += rest.substr(0, n);
        rest.remove_prefix(n ? n : tal_utf8_first(rest).bytes);
    }
    if (!tal_is_name(name)) name.insert(0, 1, 'a');
    return tal_sym_intern(name);
}

int64_t q_name_dedup(int64_t sym, const int64_t* used, int64_t n, bool avoid_reserved) {
    // The number added here becomes part of the base: if `select1` is taken too, `select11` is
    // tried next.
    if (avoid_reserved && q_registry_is_reserved(sym)) sym = with_number(sym, 1);
    const auto taken = [&](int64_t s) { return std::find(used, used + n, s) != used + n; };
    if (!taken(sym)) return sym;
    for (int64_t number = 1;; ++number) {
        // Each number is added to the same base: with `x` and `x1` in use, `x` becomes `x2`, not
        // `x12`.
        const int64_t next = with_number(sym, number);
        if (!taken(next)) return next;
    }
}

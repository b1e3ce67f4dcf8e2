// The natives of the `.Q` namespace that need the inside of the interpreter.
#include "qlang/session/dot_q.h"

#include <algorithm>
#include <malloc.h>

#include "mem/limits.h"
#include "mem/pages.h"
#include "qlang/io/files/column_map.h"
#include "qlang/io/files/late_pages.h"
#include "qlang/ops/meta.h"
#include "qlang/show/console.h"
#include "qlang/show/value_text.h"
#include "qlang/values/globals.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

// Fills the columns of `.Q.ops`, one row for each word.
struct ops_table {
    // `names`, `symbols` and `columns` go by the same index, and `add` fills the columns in this
    // order. A new column needs a change in all of them and in each count of 8.
    static constexpr const char* names[] = {"name",          "lexclass",   "monadic", "dyadic",
                                            "deterministic", "sideeffect", "family",  "impl"};
    static constexpr bool symbols[] = {true, true, false, false, false, false, true, true};
    ref columns[8];

    // `rows` only reserves room: the vectors start empty and grow by appending, so a number that
    // is too high does no harm.
    explicit ops_table(int64_t rows) {
        for (int i = 0; i < 8; ++i) columns[i] = tal_vec_new(symbols[i] ? TAL_SYM : TAL_B8, rows);
    }
    void add(std::string_view name, std::string_view lexclass, bool monadic, bool dyadic, bool deterministic,
             bool side_effect, std::string_view family, std::string_view impl) {
        // Each put moves on by one column. The comma operator runs its sides from left to right,
        // so the order of the calls below decides which column a value lands in.
        int at = 0;
        auto put_name = [&](std::string_view text) {
            const int64_t id = tal_sym_intern(text);
            put(at++, &id);
        };
        auto put_flag = [&](bool flag) { put(at++, &flag); };
        put_name(name), put_name(lexclass);
        put_flag(monadic), put_flag(dyadic), put_flag(deterministic), put_flag(side_effect);
        put_name(family), put_name(impl);
    }
    ref finish() {
        ref table = tal_table_new(8);
        for (int i = 0; i < 8 && !table.failed(); ++i) {
            // `put` passes over a failed column without a word, so this is where running out of
            // memory is reported. It also keeps columns of unequal length out of the table.
            if (columns[i].failed()) return q_err(Q_ERR_WSFULL);
            table = tal_table_add_col(std::move(table), tal_sym_intern(names[i]), columns[i]);
        }
        return table;
    }

private:
    // `item` must point to a value of the column's own width: an int64_t for a symbol column, a
    // bool for a flag column. Appending takes the vector over and gives back the one to keep,
    // which may be a failure.
    void put(int column, const void* item) {
        if (!columns[column].failed()) columns[column] = tal_vec_append(std::move(columns[column]), item);
    }
};

std::string_view keyword_class(std::string_view name) { return q_registry_is_infix(name) ? "kw_infix" : "kw_prefix"; }

} // namespace

ref show_fn(tal_t* x) {
    if (failure damage = q_console_show(x)) return damage;
    return tal_null();
}

ref q_dotq_ty_fn(tal_t* x) { return tal_char(q_ty_char(x)); }

ref q_dotq_qt_fn(tal_t* x) { return tal_bool(q_type_is_table(x) || q_type_is_keyed(x) || q_provider_carrier_is(x)); }

// The type of the answer carries the meaning: true for null, false for a splayed table, and the
// long 0 for everything else. Callers that only test for zero can't tell the last two apart.
ref q_dotq_qp_fn(tal_t* x) {
    if (!x) return tal_bool(true);
    return q_type_is_table(x) && q_type_coord_kind(x) == Q_STORED_SPLAYED ? tal_bool(false) : tal_i64(0);
}

ref q_dotq_s_fn(tal_t* x) {
    // `min` picks the lower of the two looks, so one that ranks above `screen` is brought down to
    // it.
    return q_fmt_shows_nothing(x) ? tal_charv("") : q_fmt_display_charv(x, std::min(q_fmt_look(), text_look::screen));
}

// Lists the words in two passes: first the rows of the built-in table except those of the library,
// then the words of the `.q` namespace that the first pass did not list. When there is no `.q`,
// `words` is null and the second pass is skipped.
ref q_dotq_ops_fn(tal_t**, int64_t) {
    const std::optional<ref> dot_q = q_env_ns_view(tal_sym_intern(".q"));
    const tal_t* words = dot_q ? tal_dict_keys(*dot_q) : nullptr;
    ops_table table(int64_t(q_word_rows.size()) + (words ? words->len : 0));
    for (const q_op_row& row : q_word_rows) {
        if (row.cls == Q_OP_LIBRARY) continue;
        const std::string_view cls = row.cls == Q_OP_GLYPH      ? "glyph"
                                     : row.cls == Q_OP_ITERATOR ? "adverb"
                                                                : keyword_class(row.name);
        const auto written_in_q = [](const q_op_spec& form) {
            return form.kind == Q_FORM_NONE || form.kind == Q_FORM_QSRC;
        };
        tal_t* word = words ? tal_dict_probe_sym_borrowed(*dot_q, tal_sym_intern(row.name)) : nullptr;
        // A word counts as q source only if `.q` binds it and neither of its forms is native. The
        // rank of the bound function then sets the flags: rank 2 gives dyadic alone, rank 3
        // neither. For other words a flag is set when the row has that form.
        const bool q_source = word && written_in_q(row.monadic) && written_in_q(row.dyadic);
        const int rank = q_source ? q_fn_rank(word) : 0;
        table.add(row.name, cls, q_source ? rank == 1 : row.monadic.kind != Q_FORM_NONE,
                  q_source ? rank == 2 : row.dyadic.kind != Q_FORM_NONE, row.deterministic, row.side_effect,
                  q_family_names[size_t(row.family)], q_source ? "q" : "c");
    }
    for (int64_t i = 0; words && i < words->len; ++i) {
        const std::string_view name = tal_sym_text(tal_sym_at(words, i));
        // Borrowed, so it must not be released here; it lasts as long as `dot_q` holds the
        // dictionary.
        tal_t* word = tal_dict_probe_sym_borrowed(*dot_q, tal_sym_at(words, i));
        const q_op_row* row = q_ops_find(name);
        // A row of the library class does not exclude the word, since the first pass left those
        // out for this one to add. Dropping the class test would lose them.
        if (name.empty() || !word || (row && row->cls != Q_OP_LIBRARY)) continue;
        const int rank = q_fn_rank(word);
        // These words have no usable row to read from, so the flags for deterministic and side
        // effect are fixed and the family is empty.
        table.add(name, keyword_class(name), rank == 1, rank == 2, true, false, "", "q");
    }
    return table.finish();
}

ref q_dotq_zblocks_fn(tal_t**, int64_t) { return tal_i64(late_blocks_filled()); }

// Names and figures are appended in step, so each name keeps its value. `wmax`, `mphy` and `symw`
// are fixed at 0. `mmap` is counted from the mapped columns, whereas `\w` shows `direct_bytes` in
// its fifth place.
ref q_dotq_w_fn(tal_t**, int64_t) {
    tal_mem_stats_t stats;
    tal_mem_stats(&stats);
    const std::pair<const char*, int64_t> figures[] = {{"used", stats.bytes_in_use},       {"heap", stats.sys_bytes},
                                                       {"peak", stats.peak_bytes},         {"wmax", 0},
                                                       {"mmap", q_column_mapped_bytes()},  {"mphy", 0},
                                                       {"syms", int64_t(tal_sym_count())}, {"symw", 0}};
    ref names = tal_vec_new(TAL_SYM, 8), values = tal_vec_new(TAL_I64, 8);
    for (const auto& [name, value] : figures) {
        const int64_t id = tal_sym_intern(name);
        if (!names.failed()) names = tal_vec_append(std::move(names), &id);
        if (!values.failed()) values = tal_vec_append(std::move(values), &value);
    }
    return tal_dict_new(std::move(names), std::move(values));
}

// Answers how many bytes were given back, by measuring before and after. The first measurement
// must stay ahead of the collection.
ref q_dotq_gc_fn(tal_t**, int64_t) {
    const auto taken = [] { return int64_t(tal_heap_pool_bytes()) + tal_expanded_memory; };
    const int64_t before = taken();
    tal_heap_gc();
    // A hook that may be unset, hence the test.
    if (tal_vm_give_way) tal_vm_give_way(); // other processes can't make compressed columns do so
    malloc_trim(0);                         // each thread's last texts leave some megabytes
    // What is taken can also grow in the meantime: 100 before and 120 after answers 0, not -20.
    return tal_i64(std::max<int64_t>(0, before - taken()));
}

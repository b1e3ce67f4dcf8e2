/*
 * Fills q's global environment with native functions and a few constants at startup.
 * `q_builtins_register` is the way in: it starts the file formats, binds `parse` and `csv`, and
 * sets up the registry of words. Only when that has succeeded are the keywords bound under `.q`
 * and the helpers under `.Q.c`, and last the list of reserved words. The `bind` overloads wrap a
 * C++ function by its number of arguments and pass it on to the environment.
 */
#include "qlang/session/builtins.h"

#include "ops/order/sort.h"
#include "ops/totals/totals.h"
#include "qlang/behaviour/sort.h"
#include "qlang/io/files/damaged_table.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/files/set_get.h"
#include "qlang/io/files/symbol_variable.h"
#include "qlang/io/formats/csv_write.h"
#include "qlang/io/formats/file_formats.h"
#include "qlang/io/formats/json.h"
#include "qlang/io/formats/xml_text.h"
#include "qlang/io/net/handles.h"
#include "qlang/io/web/http_client.h"
#include "qlang/io/web/http_documents.h"
#include "qlang/io/wire/encodings.h"
#include "qlang/ops/meta.h"
#include "qlang/run/debugger.h"
#include "qlang/session/dot_q.h"
#include "qlang/show/value_text.h"
#include "qlang/text/parse.h"
#include "qlang/values/attribute.h"
#include "qlang/values/word_row.h"
#include "vec/sym.h"

namespace {

// The type of the function pointer picks the overload. Functions of one or two arguments have a
// rank by default; those that take an array of arguments must be given one.
void bind(const char* name, tal_unary_fn fn, int rank = 1, uint8_t flags = 0) {
    q_env_bind_native(name, tal_fn_unary(name, flags, fn), rank);
}
void bind(const char* name, tal_binary_fn fn) { q_env_bind_native(name, tal_fn_binary(name, 0, fn), 2); }
void bind(const char* name, tal_vary_fn fn, int rank) { q_env_bind_native(name, tal_fn_vary(name, 0, fn), rank); }

// What the `.Q` script wraps.
void bind_dotq() {
    bind(".Q.c.id", id_fn);
    bind(".Q.c.ty", q_dotq_ty_fn, 1, TAL_FN_TEXTS);
    bind(".Q.c.qt", q_dotq_qt_fn, 1, TAL_FN_TEXTS);
    bind(".Q.c.qp", q_dotq_qp_fn);
    bind(".Q.c.s", q_dotq_s_fn);
    bind(".Q.c.page", q_fmt_page);
    bind(".Q.c.atob", q_dotq_atob_fn);
    bind(".Q.c.hg", q_dotq_hg_fn);
    bind(".Q.c.sorted", q_attr_stamp_sorted, 1, TAL_FN_TEXTS);
    bind(".Q.c.sortable", q_sort_with_room, 1, TAL_FN_TEXTS);
    bind(".Q.c.change", q_dotq_change_fn);
    bind(".Q.c.middle", middle_fn);
    bind(".Q.c.cov", cov_fn);
    bind(".Q.c.scov", scov_fn);
    bind(".Q.c.asc", asc_fn, 1, TAL_FN_TEXTS);
    bind(".Q.c.desc", desc_fn, 1, TAL_FN_TEXTS);
    bind(".Q.c.parted", q_attr_stamp_parted, 1, TAL_FN_TEXTS);
    bind(".Q.c.ops", q_dotq_ops_fn, 1);
    bind(".Q.c.w", q_dotq_w_fn, 1);
    bind(".Q.c.gc", q_dotq_gc_fn, 1);
    bind(".Q.c.en", q_dotq_en_fn);
    bind(".Q.c.salvage", q_dotq_salvage_fn, 1);
    bind(".Q.c.zblocks", q_dotq_zblocks_fn, 1);
    bind(".Q.c.hp", q_dotq_hp_fn, 3);
    bind(".Q.c.gz", q_dotq_gz_fn, 1);
    bind(".Q.c.trp", q_dbg_trp_fn, 3);
    bind(".Q.c.trpd", q_dbg_trpd_fn, 3);
    bind(".Q.c.sbt", q_dbg_sbt_fn);
    bind(".Q.c.bt", q_dbg_bt_fn, 1);
    bind(".Q.c.rd", q_http_read_doc_fn);
    bind(".Q.c.json", q_json_lines);
    bind(".Q.c.delimited", q_csv_lines);
    bind(".Q.c.texts", q_csv_texts, 1, TAL_FN_TEXTS);
    bind(".Q.c.xml", q_xml_text);
    bind(".Q.c.formats", q_formats_fn, 1);
    bind(".Q.c.beside", q_beside_fn);
    bind(".Q.c.own_page", q_http_own_page_fn);
    // Assigned by position, so the three functions must stay in the order in which `q_io_on`
    // declares its members.
    q_io_on = {q_http_client_scheme_is, q_http_client_read_slice, q_handles_read1};
}

// Every keyword can also be reached as `.q.word`.
void bind_keywords() {
    for (const q_op_row& row : q_word_rows) {
        if (row.cls != Q_OP_KEYWORD) continue;
        // The form for one argument wins where a word has both; the one for two is used only if
        // there is no other. A keyword with neither gets no `.q` name.
        tal_t* fn = q_registry_row_value(&row, 1);
        if (!fn) fn = q_registry_row_value(&row, 2);
        if (fn) q_env_bind(tal_sym_intern(std::string(".q.") + row.name), fn);
    }
}

} // namespace

void q_builtins_register() {
    q_formats_start();
    bind("parse", q_parse_builtin_fn);
    ref comma = tal_char(',');
    q_env_bind(tal_sym_intern("csv"), comma);
    // There is no caller to hand an error to, as the function returns nothing, and the keywords
    // and reserved words below come from this registry. So the process stops here rather than run
    // with a broken table.
    if (q_registry_init() != TAL_OK) {
        std::fputs("vorlen: the table of words does not fit together\n", stderr);
        std::abort();
    }
    bind_keywords();
    bind_dotq();
    ref words = q_registry_name_reserved_words();
    q_env_bind(tal_sym_intern(".Q.c.res"), words);
}

// talric's words: one row each.
#include <string>

#include "interpreter/engine.h"
#include "interpreter/function.h"
#include "lang/evaluate.h"
#include "lang/query/column_use.h"
#include "lang/run_state.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

constexpr int says(column_use use) { return int(use) << 8; }

enum : int {
    plain = 0,
    atomic = TAL_FN_ATOMIC,
    parts = TAL_FN_PARTS,
    special = TAL_FN_SPECIAL,
    restricted = TAL_FN_RESTRICTED,
    restricted_special = TAL_FN_SPECIAL | TAL_FN_RESTRICTED,
    by_item = says(column_use::by_item),
    special_by_item = by_item | special,
    whole = says(column_use::whole),
    total = says(column_use::total),
    total_parts = total | parts,
    at_once = says(column_use::at_once),
};

} // namespace

//       arguments, name, kind, function
// clang-format off
#define TAL_BUILTINS(row)                                           \
    row(binary, "+", atomic, add_fn)                                \
    row(binary, "-", atomic, sub_fn)                                \
    row(binary, "*", atomic, mul_fn)                                \
    row(binary, "/", atomic, div_fn)                                \
    row(binary, "%", atomic, mod_fn)                                \
    row(binary, ">", atomic, gt_fn)                                 \
    row(binary, "<", atomic, lt_fn)                                 \
    row(binary, ">=", atomic, gte_fn)                               \
    row(binary, "<=", atomic, lte_fn)                               \
    row(binary, "==", atomic, eq_fn)                                \
    row(binary, "!=", atomic, neq_fn)                               \
    row(form, "and", special_by_item, lowered)                      \
    row(form, "or", special_by_item, lowered)                       \
    row(unary, "not", by_item, tal_not_fn)                          \
    row(unary, "neg", atomic, neg_fn)                               \
    row(unary, "round", atomic, round_fn)                           \
    row(unary, "floor", atomic, floor_fn)                           \
    row(unary, "ceil", atomic, ceil_fn)                             \
    row(unary, "abs", atomic, abs_fn)                               \
    row(unary, "sqrt", atomic, sqrt_fn)                             \
    row(unary, "log", atomic, log_fn)                               \
    row(unary, "exp", atomic, exp_fn)                               \
    row(binary, "pow", atomic, pow_fn)                              \
    row(binary, "top", total, tal_top_fn)                           \
    row(binary, "bot", total, tal_bot_fn)                           \
    row(binary, "pearson_corr", total, pearson_corr_fn)             \
    row(form2, "set", restricted_special, lowered)                  \
    row(form2, "let", special, lowered)                             \
    row(form, "if", special, lowered)                               \
    row(form, "do", special, lowered)                               \
    row(form, "fn", special, lowered)                               \
    row(unary, "sum", total, sum_fn)                                \
    row(unary, "count", total_parts, tal_count_fn)                  \
    row(unary, "avg", total, avg_fn)                                \
    row(unary, "min", total, talric_min)                            \
    row(unary, "max", total, talric_max)                            \
    row(unary, "first", total, talric_first)                        \
    row(unary, "last", total, talric_last)                          \
    row(unary, "med", total, med_fn)                                \
    row(unary, "dev", total, dev_fn)                                \
    row(unary, "stddev", total, stddev_fn)                          \
    row(unary, "stddev_pop", total, stddev_pop_fn)                  \
    row(unary, "dev_pop", total, stddev_pop_fn)                     \
    row(unary, "var", total, var_fn)                                \
    row(unary, "var_pop", total, var_pop_fn)                        \
    row(unary, "raise", at_once, tal_raise_fn)                      \
    row(form2, "try", special, lowered)                             \
    row(vary, "map", by_item, tal_map_fn)                           \
    row(vary, "pmap", by_item, tal_pmap_fn)                         \
    row(vary, "fold", whole, tal_fold_fn)                           \
    row(vary, "scan", whole, tal_scan_fn)                           \
    row(binary, "filter", plain, tal_filter_fn)                     \
    row(vary, "apply", plain, tal_apply_fn)                         \
    row(unary, "distinct", whole, distinct_fn)                      \
    row(binary, "in", by_item, in_fn)                               \
    row(binary, "except", plain, except_fn)                         \
    row(binary, "union", whole, union_fn)                           \
    row(binary, "sect", whole, sect_fn)                             \
    row(binary, "take", plain, tal_take_fn)                         \
    row(binary, "at", parts, tal_at_fn)                             \
    row(binary, "find", plain, find_fn)                             \
    row(unary, "reverse", whole, reverse_fn)                        \
    row(unary, "til", plain, tal_til_fn)                            \
    row(unary, "asc", whole, asc_fn)                                \
    row(unary, "desc", whole, desc_fn)                              \
    row(unary, "iasc", whole, iasc_fn)                              \
    row(unary, "idesc", whole, idesc_fn)                            \
    row(unary, "rank", whole, rank_fn)                              \
    row(binary, "xasc", plain, tal_xasc_fn)                         \
    row(binary, "xdesc", plain, tal_xdesc_fn)                       \
    row(vary, "list", plain, tal_list_fn)                           \
    row(binary, "table", plain, tal_table_fn)                       \
    row(unary, "key", parts, tal_key_fn)                            \
    row(unary, "value", plain, tal_value_fn)                        \
    row(binary, "union-all", plain, tal_union_all_fn)               \
    row(query, "select", special, tal_select)                       \
    row(query, "window", special, tal_window_fn)                    \
    row(query, "update", restricted_special, tal_update)            \
    row(query, "insert", restricted_special, tal_insert)            \
    row(query, "upsert", restricted_special, tal_upsert)            \
    row(binary, "xbar", atomic, xbar_fn)                            \
    row(vary, "left-join", plain, tal_left_join_fn)                 \
    row(vary, "inner-join", plain, tal_inner_join_fn)               \
    row(vary, "anti-join", plain, tal_anti_join_fn)                 \
    row(query, "window-join", special, tal_window_join_fn)          \
    row(query, "window-join1", special, tal_window_join1_fn)        \
    row(vary, "asof-join", plain, tal_asof_join_fn)                 \
    row(vary, "println", at_once, tal_println_fn)                   \
    row(vary, "show", at_once, tal_show_fn)                         \
    row(vary, "format", plain, tal_format_fn)                       \
    row(binary, "as", by_item, tal_cast_fn)                         \
    row(unary, "type", parts, tal_type_fn)                          \
    row(unary, "read", restricted, tal_read_file_fn)                \
    row(binary, "write", restricted, tal_write_file_fn)             \
    row(unary, "load", restricted, tal_load_file_fn)                \
    row(unary, "exit", restricted, tal_exit_fn)                     \
    row(form, "resolve", special, lowered)                          \
    row(form, "timeit", special, lowered)                           \
    row(vary, "enlist", plain, tal_enlist_fn)                       \
    row(binary, "dict", plain, tal_dict_fn)                         \
    row(unary, "nil?", parts, tal_is_nil_fn)                        \
    row(unary, "where", whole, tal_where_fn)                        \
    row(unary, "group", whole, group_fn)                            \
    row(binary, "concat", by_item, tal_concat_fn)                   \
    row(unary, "raze", whole, tal_raze_fn)                          \
    row(unary, "ungroup", plain, tal_ungroup_fn)                    \
    row(binary, "within", by_item, tal_within_fn)                   \
    row(binary, "div", atomic, idiv_fn)                             \
    row(binary, "rand", plain, tal_rand_fn)                         \
    row(binary, "bin", plain, tal_bin_fn)                           \
    row(binary, "binr", plain, tal_binr_fn)                         \
    row(vary, "map-left", by_item, tal_map_left_fn)                 \
    row(vary, "map-right", by_item, tal_map_right_fn)               \
    row(binary, "split", plain, tal_split_fn)                       \
    row(unary, "ser", plain, tal_ser_fn)                            \
    row(unary, "de", plain, tal_de_fn)                              \
    row(unary, "guid", plain, tal_guid_fn)                          \
    row(form, "alter", restricted_special, lowered)                 \
    row(binary, "like", by_item, like_fn)                           \
    row(unary, "date", plain, date_clock_fn)                        \
    row(unary, "time", plain, time_clock_fn)                        \
    row(unary, "timestamp", plain, timestamp_clock_fn)              \
    row(unary, "ss", plain, extract_ss_fn)                          \
    row(unary, "hh", plain, extract_hh_fn)                          \
    row(unary, "minute", plain, extract_minute_fn)                  \
    row(unary, "yyyy", plain, extract_yyyy_fn)                      \
    row(unary, "mm", plain, extract_mm_fn)                          \
    row(unary, "dd", plain, extract_dd_fn)                          \
    row(unary, "dow", plain, extract_dow_fn)                        \
    row(unary, "doy", plain, extract_doy_fn)                        \
    row(unary, "eval", at_once, tal_eval_builtin_fn)                \
    row(unary, "parse", at_once, tal_parse_builtin_fn)              \
    row(vary, "print", at_once, tal_print_fn)                       \
    row(unary, "meta", plain, tal_meta_fn)                          \
    row(vary, ".sys.gc", plain, tal_gc_fn)                          \
    row(unary, ".sys.exec", restricted, tal_system_fn)              \
    row(vary, ".sys.args", plain, tal_sys_args_fn)                  \
    row(unary, ".os.getenv", restricted, tal_getenv_fn)             \
    row(binary, ".os.setenv", restricted, tal_setenv_fn)            \
    row(unary, ".fs.size", restricted, tal_fs_size_fn)              \
    row(unary, ".fs.list", restricted, tal_fs_list_fn)              \
    row(vary, ".ipc.open", restricted, tal_hopen_fn)                \
    row(unary, ".ipc.close", restricted, tal_hclose_fn)             \
    row(binary, ".ipc.send", restricted, tal_hsend_fn)              \
    row(binary, ".ipc.post", restricted, tal_hpost_fn)              \
    row(vary, ".ipc.handle", plain, tal_ipc_handle_fn)              \
    row(form, "quote", special, lowered)                            \
    row(vary, "return", at_once, tal_return_fn)                     \
    row(unary, "rc", plain, tal_rc_fn)                              \
    row(unary, "diverse", plain, tal_diverse_fn)                    \
    row(binary, "get", parts, tal_at_fn)                            \
    row(binary, "remove", plain, tal_remove_fn)                     \
    row(binary, "row", plain, tal_row_fn)                           \
    row(vary, ".time.now", plain, tal_time_now_fn)                  \
    row(vary, ".time.timer.set", restricted, tal_time_timer_set_fn) \
    row(unary, ".time.timer.del", restricted, tal_time_timer_del_fn)\
    row(unary, "env", plain, tal_env_fn)                            \
    row(vary, "fold-left", whole, tal_fold_left_fn)                 \
    row(vary, "fold-right", whole, tal_fold_right_fn)               \
    row(vary, "scan-left", whole, tal_scan_left_fn)                 \
    row(vary, "scan-right", whole, tal_scan_right_fn)               \
    row(form, "del", restricted_special, lowered)                   \
    row(vary, ".sys.build", plain, tal_internals_fn)                \
    row(vary, ".sys.mem", plain, tal_memstat_fn)                    \
    row(vary, "modify", restricted, tal_modify_fn)                  \
    row(vary, "pivot", parts, tal_pivot_fn)                         \
    row(vary, ".sys.info", plain, tal_sysinfo_fn)                   \
    row(unary, "sym-name", plain, tal_sym_name_fn)                  \
    row(binary, "unify", plain, tal_unify_fn)                       \
    row(binary, "xrank", whole, xrank_fn)                           \
    row(vary, "hnsw-build", plain, tal_hnsw_build_fn)               \
    row(vary, "ann", plain, tal_nearest_word)                       \
    row(vary, "knn", plain, tal_nearest_word)                       \
    row(unary, ".idx.zone", plain, tal_idx_zone_fn)                 \
    row(unary, ".idx.hash", plain, tal_idx_hash_fn)                 \
    row(unary, ".idx.sort", plain, tal_idx_sort_fn)                 \
    row(unary, ".idx.bloom", plain, tal_idx_bloom_fn)               \
    row(unary, ".idx.drop", plain, tal_idx_drop_fn)                 \
    row(unary, ".idx.has?", plain, tal_idx_has_fn)                  \
    row(unary, ".idx.info", plain, tal_idx_info_fn)                 \
    row(binary, ".attr.set", plain, tal_attr_set_fn)                \
    row(unary, ".attr.get", plain, tal_attr_get_fn)                 \
    row(unary, ".attr.drop", plain, without_attributes)             \
    row(binary, ".col.link", plain, tal_link_fn)                    \
    row(unary, ".col.unlink", plain, tal_unlink_fn)                 \
    row(unary, ".col.link?", plain, tal_link_p_fn)                  \
    row(unary, ".col.target", plain, tal_link_target_fn)            \
    row(unary, "strlen", by_item, strlen_fn)
// clang-format on

#define TAL_DECLARE(arguments, name, flags, fn) TAL_DECLARE_##arguments(fn)
#define TAL_DECLARE_unary(fn)                   ref fn(tal_t* x);
#define TAL_DECLARE_binary(fn)                  ref fn(tal_t* x, tal_t* y);
#define TAL_DECLARE_form(fn)
#define TAL_DECLARE_form2(fn)
#define TAL_DECLARE_query(fn) ref fn(tal_t** args, int64_t n, const talric_place& place);
#define TAL_DECLARE_vary(fn)  ref fn(tal_t** args, int64_t n);
TAL_BUILTINS(TAL_DECLARE)

namespace {

ref make(const char* name, int flags, tal_unary_fn fn) {
    return in_queries(column_use(flags >> 8), tal_fn_unary(name, uint8_t(flags), fn));
}
ref make(const char* name, int flags, tal_binary_fn fn) {
    return in_queries(column_use(flags >> 8), tal_fn_binary(name, uint8_t(flags), fn));
}
ref make(const char* name, int flags, tal_vary_fn fn) {
    return in_queries(column_use(flags >> 8), tal_fn_vary(name, uint8_t(flags), fn));
}
ref make(const char* name, int flags, talric_form_fn fn) {
    return tal_fn_vary(name, uint8_t(flags), reinterpret_cast<tal_vary_fn>(reinterpret_cast<void*>(fn)));
}

// Forms are no functions: the code that is made of a text knows them (lower.cpp).
using tal_query_fn = talric_form_fn;
using tal_form_fn = tal_vary_fn;
using tal_form2_fn = tal_binary_fn;
constexpr auto lowered = [](auto...) { return tal_error("type", "a form is no function"); };

void end() {
    tal_clear_error_trace();
    tal_env_destroy();
    talric_forget_variables();
    spares.free();
    talric_words = ref();
}

tal_err_t start() {
    auto add = [](const char* name, ref fn) {
        int64_t sym = tal_sym_intern(name);
        if (sym < 0 || fn.failed()) return false;
        return !replace(talric_words, tal_dict_upsert_sym(std::move(talric_words), sym, fn));
    };
    talric_words = tal_dict_new(tal_vec_new(TAL_SYM, 256), tal_list_new(256));
    bool all = !talric_words.failed();
#define TAL_ADD(arguments, name, flags, fn)                                                                            \
    all = all && add(name, make(name, flags, static_cast<tal_##arguments##_fn>(fn)));
    TAL_BUILTINS(TAL_ADD)
#undef TAL_ADD
    if (all) {
        talric_learn_words();
        tal_env_init(talric_words);
    } else end();
    return all ? TAL_OK : TAL_ERR_OOM;
}

[[maybe_unused]] const bool installed = (tal_own_language = {start, end}, true);

} // namespace

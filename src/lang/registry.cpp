// The engine's builtins: one row each.
#include <string>

#include "lang/evaluate.h"
#include "lang/function.h"
#include "lang/run_state.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

enum : uint8_t {
    plain = 0,
    atomic = TAL_FN_ATOMIC,
    aggregate = TAL_FN_AGGREGATE,
    lazy = TAL_FN_LAZY_ARGS,
    lazy_aggregate = TAL_FN_AGGREGATE | TAL_FN_LAZY_ARGS,
    special = TAL_FN_SPECIAL,
    restricted = TAL_FN_RESTRICTED,
    restricted_special = TAL_FN_SPECIAL | TAL_FN_RESTRICTED,
};

}

//       arguments, name, kind, operation of the plans (0: none), function
// clang-format off
#define TAL_BUILTINS(row)                                               \
    row(binary, "+", atomic, 20, tal_add_fn)                            \
    row(binary, "-", atomic, 21, tal_sub_fn)                            \
    row(binary, "*", atomic, 22, tal_mul_fn)                            \
    row(binary, "/", atomic, 23, tal_div_fn)                            \
    row(binary, "%", atomic, 24, tal_mod_fn)                            \
    row(binary, ">", atomic, 29, tal_gt_fn)                             \
    row(binary, "<", atomic, 27, tal_lt_fn)                             \
    row(binary, ">=", atomic, 30, tal_gte_fn)                           \
    row(binary, "<=", atomic, 28, tal_lte_fn)                           \
    row(binary, "==", atomic, 25, tal_eq_fn)                            \
    row(binary, "!=", atomic, 26, tal_neq_fn)                           \
    row(form, "and", special, 0, lowered)                               \
    row(form, "or", special, 0, lowered)                                \
    row(unary, "not", plain, 12, tal_not_fn)                            \
    row(unary, "neg", atomic, 10, tal_neg_fn)                           \
    row(unary, "round", atomic, 0, tal_round_fn)                        \
    row(unary, "floor", atomic, 17, tal_floor_fn)                       \
    row(unary, "ceil", atomic, 16, tal_ceil_fn)                         \
    row(unary, "abs", atomic, 11, tal_abs_fn)                           \
    row(unary, "sqrt", atomic, 13, tal_sqrt_fn)                         \
    row(unary, "log", atomic, 14, tal_log_fn)                           \
    row(unary, "exp", atomic, 15, tal_exp_fn)                           \
    row(binary, "pow", atomic, 0, tal_pow_fn)                           \
    row(binary, "top", plain, 0, tal_top_fn)                            \
    row(binary, "bot", plain, 0, tal_bot_fn)                            \
    row(binary, "pearson_corr", aggregate, 0, tal_pearson_corr_fn)      \
    row(form2, "set", restricted_special, 0, lowered)                   \
    row(form2, "let", special, 0, lowered)                              \
    row(form, "if", special, 0, lowered)                                \
    row(form, "do", special, 0, lowered)                                \
    row(form, "fn", special, 0, lowered)                                \
    row(unary, "sum", lazy_aggregate, 0, tal_sum_fn)                    \
    row(unary, "count", lazy_aggregate, 0, tal_count_fn)                \
    row(unary, "avg", lazy_aggregate, 0, tal_avg_fn)                    \
    row(unary, "min", lazy_aggregate, 0, tal_min_fn)                    \
    row(unary, "max", lazy_aggregate, 0, tal_max_fn)                    \
    row(unary, "first", lazy, 0, tal_first_fn)                          \
    row(unary, "last", lazy, 0, tal_last_fn)                            \
    row(unary, "med", aggregate, 0, tal_med_fn)                         \
    row(unary, "dev", aggregate, 0, tal_dev_fn)                         \
    row(unary, "stddev", aggregate, 0, tal_stddev_fn)                   \
    row(unary, "stddev_pop", aggregate, 0, tal_stddev_pop_fn)           \
    row(unary, "dev_pop", aggregate, 0, tal_stddev_pop_fn)              \
    row(unary, "var", aggregate, 0, tal_var_fn)                         \
    row(unary, "var_pop", aggregate, 0, tal_var_pop_fn)                 \
    row(unary, "raise", plain, 0, tal_raise_fn)                         \
    row(form2, "try", special, 0, lowered)                              \
    row(vary, "map", plain, 0, tal_map_fn)                              \
    row(vary, "pmap", plain, 0, tal_pmap_fn)                            \
    row(vary, "fold", plain, 0, tal_fold_fn)                            \
    row(vary, "scan", plain, 0, tal_scan_fn)                            \
    row(binary, "filter", plain, 0, tal_filter_fn)                      \
    row(vary, "apply", plain, 0, tal_apply_fn)                          \
    row(unary, "distinct", lazy, 0, tal_distinct_fn)                    \
    row(binary, "in", plain, 0, tal_in_fn)                              \
    row(binary, "except", plain, 0, tal_except_fn)                      \
    row(binary, "union", plain, 0, tal_union_fn)                        \
    row(binary, "sect", plain, 0, tal_sect_fn)                          \
    row(binary, "take", plain, 0, tal_take_fn)                          \
    row(binary, "at", plain, 0, tal_at_fn)                              \
    row(binary, "find", plain, 0, tal_find_fn)                          \
    row(unary, "reverse", lazy, 0, tal_reverse_fn)                      \
    row(unary, "til", plain, 0, tal_til_fn)                             \
    row(unary, "asc", lazy, 0, tal_asc_fn)                              \
    row(unary, "desc", lazy, 0, tal_desc_fn)                            \
    row(unary, "iasc", plain, 0, tal_iasc_fn)                           \
    row(unary, "idesc", plain, 0, tal_idesc_fn)                         \
    row(unary, "rank", plain, 0, tal_rank_fn)                           \
    row(binary, "xasc", plain, 0, tal_xasc_fn)                          \
    row(binary, "xdesc", plain, 0, tal_xdesc_fn)                        \
    row(vary, "list", plain, 0, tal_list_fn)                            \
    row(binary, "table", plain, 0, tal_table_fn)                        \
    row(unary, "key", plain, 0, tal_key_fn)                             \
    row(unary, "value", plain, 0, tal_value_fn)                         \
    row(binary, "union-all", plain, 0, tal_union_all_fn)                \
    row(query, "select", special, 0, tal_select)                        \
    row(query, "window", special, 0, tal_window_fn)                     \
    row(query, "update", restricted_special, 0, tal_update)             \
    row(query, "insert", restricted_special, 0, tal_insert)             \
    row(query, "upsert", restricted_special, 0, tal_upsert)             \
    row(binary, "xbar", plain, 0, tal_xbar_fn)                          \
    row(vary, "left-join", plain, 0, tal_left_join_fn)                  \
    row(vary, "inner-join", plain, 0, tal_inner_join_fn)                \
    row(vary, "anti-join", plain, 0, tal_anti_join_fn)                  \
    row(query, "window-join", special, 0, tal_window_join_fn)           \
    row(query, "window-join1", special, 0, tal_window_join1_fn)         \
    row(vary, "asof-join", plain, 0, tal_asof_join_fn)                  \
    row(vary, "println", plain, 0, tal_println_fn)                      \
    row(vary, "show", plain, 0, tal_show_fn)                            \
    row(vary, "format", plain, 0, tal_format_fn)                        \
    row(binary, "as", plain, 0, tal_cast_fn)                            \
    row(unary, "type", plain, 0, tal_type_fn)                           \
    row(unary, "read", restricted, 0, tal_read_file_fn)                 \
    row(binary, "write", restricted, 0, tal_write_file_fn)              \
    row(unary, "load", restricted, 0, tal_load_file_fn)                 \
    row(unary, "exit", restricted, 0, tal_exit_fn)                      \
    row(form, "resolve", special, 0, lowered)                           \
    row(form, "timeit", special, 0, lowered)                            \
    row(vary, "enlist", plain, 0, tal_enlist_fn)                        \
    row(binary, "dict", plain, 0, tal_dict_fn)                          \
    row(unary, "nil?", plain, 0, tal_nil_fn)                            \
    row(unary, "where", plain, 0, tal_where_fn)                         \
    row(unary, "group", plain, 0, tal_group_fn)                         \
    row(binary, "concat", plain, 0, tal_concat_fn)                      \
    row(unary, "raze", plain, 0, tal_raze_fn)                           \
    row(unary, "ungroup", plain, 0, tal_ungroup_fn)                     \
    row(binary, "within", plain, 0, tal_within_fn)                      \
    row(binary, "div", atomic, 0, tal_idiv_fn)                          \
    row(binary, "rand", plain, 0, tal_rand_fn)                          \
    row(binary, "bin", plain, 0, tal_bin_fn)                            \
    row(binary, "binr", plain, 0, tal_binr_fn)                          \
    row(vary, "map-left", plain, 0, tal_map_left_fn)                    \
    row(vary, "map-right", plain, 0, tal_map_right_fn)                  \
    row(binary, "split", plain, 0, tal_split_fn)                        \
    row(unary, "ser", plain, 0, tal_ser_fn)                             \
    row(unary, "de", plain, 0, tal_de_fn)                               \
    row(unary, "guid", plain, 0, tal_guid_fn)                           \
    row(form, "alter", restricted_special, 0, lowered)                  \
    row(binary, "like", plain, 0, tal_like_fn)                          \
    row(unary, "date", plain, 0, tal_date_clock_fn)                     \
    row(unary, "time", plain, 0, tal_time_clock_fn)                     \
    row(unary, "timestamp", plain, 0, tal_timestamp_clock_fn)           \
    row(unary, "ss", plain, 0, tal_extract_ss_fn)                       \
    row(unary, "hh", plain, 0, tal_extract_hh_fn)                       \
    row(unary, "minute", plain, 0, tal_extract_minute_fn)               \
    row(unary, "yyyy", plain, 0, tal_extract_yyyy_fn)                   \
    row(unary, "mm", plain, 0, tal_extract_mm_fn)                       \
    row(unary, "dd", plain, 0, tal_extract_dd_fn)                       \
    row(unary, "dow", plain, 0, tal_extract_dow_fn)                     \
    row(unary, "doy", plain, 0, tal_extract_doy_fn)                     \
    row(unary, "eval", plain, 0, tal_eval_builtin_fn)                   \
    row(unary, "parse", plain, 0, tal_parse_builtin_fn)                 \
    row(vary, "print", plain, 0, tal_print_fn)                          \
    row(unary, "meta", plain, 0, tal_meta_fn)                           \
    row(vary, ".sys.gc", plain, 0, tal_gc_fn)                           \
    row(unary, ".sys.exec", restricted, 0, tal_system_fn)               \
    row(vary, ".sys.args", plain, 0, tal_sys_args_fn)                   \
    row(unary, ".os.getenv", restricted, 0, tal_getenv_fn)              \
    row(binary, ".os.setenv", restricted, 0, tal_setenv_fn)             \
    row(unary, ".fs.size", restricted, 0, tal_fs_size_fn)               \
    row(unary, ".fs.list", restricted, 0, tal_fs_list_fn)               \
    row(vary, ".ipc.open", restricted, 0, tal_hopen_fn)                 \
    row(unary, ".ipc.close", restricted, 0, tal_hclose_fn)              \
    row(binary, ".ipc.send", restricted, 0, tal_hsend_fn)               \
    row(binary, ".ipc.post", restricted, 0, tal_hpost_fn)               \
    row(vary, ".ipc.handle", plain, 0, tal_ipc_handle_fn)               \
    row(form, "quote", special, 0, lowered)                             \
    row(vary, "return", plain, 0, tal_return_fn)                        \
    row(unary, "rc", plain, 0, tal_rc_fn)                               \
    row(unary, "diverse", plain, 0, tal_diverse_fn)                     \
    row(binary, "get", plain, 0, tal_get_fn)                            \
    row(binary, "remove", plain, 0, tal_remove_fn)                      \
    row(binary, "row", plain, 0, tal_row_fn)                            \
    row(vary, ".time.now", plain, 0, tal_time_now_fn)                   \
    row(vary, ".time.timer.set", restricted, 0, tal_time_timer_set_fn)  \
    row(unary, ".time.timer.del", restricted, 0, tal_time_timer_del_fn) \
    row(unary, "env", plain, 0, tal_env_fn)                             \
    row(vary, "fold-left", plain, 0, tal_fold_left_fn)                  \
    row(vary, "fold-right", plain, 0, tal_fold_right_fn)                \
    row(vary, "scan-left", plain, 0, tal_scan_left_fn)                  \
    row(vary, "scan-right", plain, 0, tal_scan_right_fn)                \
    row(form, "del", restricted_special, 0, lowered)                    \
    row(vary, ".sys.build", plain, 0, tal_internals_fn)                 \
    row(vary, ".sys.mem", plain, 0, tal_memstat_fn)                     \
    row(vary, "modify", restricted, 0, tal_modify_fn)                   \
    row(vary, "pivot", plain, 0, tal_pivot_fn)                          \
    row(vary, ".sys.info", plain, 0, tal_sysinfo_fn)                    \
    row(unary, "sym-name", plain, 0, tal_sym_name_fn)                   \
    row(binary, "unify", plain, 0, tal_unify_fn)                        \
    row(binary, "xrank", plain, 0, tal_xrank_fn)                        \
    row(unary, ".idx.zone", plain, 0, tal_idx_zone_fn)                  \
    row(unary, ".idx.hash", plain, 0, tal_idx_hash_fn)                  \
    row(unary, ".idx.sort", plain, 0, tal_idx_sort_fn)                  \
    row(unary, ".idx.bloom", plain, 0, tal_idx_bloom_fn)                \
    row(unary, ".idx.drop", plain, 0, tal_idx_drop_fn)                  \
    row(unary, ".idx.has?", plain, 0, tal_idx_has_fn)                   \
    row(unary, ".idx.info", plain, 0, tal_idx_info_fn)                  \
    row(binary, ".attr.set", plain, 0, tal_attr_set_fn)                 \
    row(unary, ".attr.get", plain, 0, tal_attr_get_fn)                  \
    row(unary, ".attr.drop", plain, 0, tal_attr_drop_fn)                \
    row(binary, ".col.link", plain, 0, tal_link_fn)                     \
    row(unary, ".col.unlink", plain, 0, tal_unlink_fn)                  \
    row(unary, ".col.link?", plain, 0, tal_link_p_fn)                   \
    row(unary, ".col.target", plain, 0, tal_link_target_fn)             \
    row(unary, "strlen", plain, 0, tal_strlen_fn)
// clang-format on

#define TAL_DECLARE(arguments, name, flags, opcode, fn) TAL_DECLARE_##arguments(fn)
#define TAL_DECLARE_unary(fn)                           ref fn(tal_t* x);
#define TAL_DECLARE_binary(fn)                          ref fn(tal_t* x, tal_t* y);
#define TAL_DECLARE_form(fn)
#define TAL_DECLARE_form2(fn)
#define TAL_DECLARE_query(fn) ref fn(tal_t** args, int64_t n, const talric_place& place);
#define TAL_DECLARE_vary(fn)  ref fn(tal_t** args, int64_t n);
TAL_BUILTINS(TAL_DECLARE)

namespace {

ref make(const char* name, uint8_t flags, tal_unary_fn fn) { return tal_fn_unary(name, flags, fn); }
ref make(const char* name, uint8_t flags, tal_binary_fn fn) { return tal_fn_binary(name, flags, fn); }
ref make(const char* name, uint8_t flags, tal_vary_fn fn) { return tal_fn_vary(name, flags, fn); }
ref make(const char* name, uint8_t flags, talric_form_fn fn) {
    return tal_fn_vary(name, flags, reinterpret_cast<tal_vary_fn>(reinterpret_cast<void*>(fn)));
}

// Forms are no functions: the code that is made of a text knows them (lower.cpp).
using tal_query_fn = talric_form_fn;
using tal_form_fn = tal_vary_fn;
using tal_form2_fn = tal_binary_fn;
constexpr auto lowered = [](auto...) { return tal_error("type", "a form is no function"); };

ref builtins; // a dictionary from name to function object

} // namespace

tal_err_t tal_lang_init() {
    auto add = [](const char* name, uint16_t opcode, ref fn) {
        int64_t sym = tal_sym_intern(name);
        if (sym < 0 || fn.failed()) return false;
        tal_fn_set_opcode(fn, opcode);
        return !replace(builtins, tal_dict_upsert_sym(std::move(builtins), sym, fn));
    };
    builtins = tal_dict_new(tal_vec_new(TAL_SYM, 256), tal_list_new(256));
    bool all = !builtins.failed();
#define TAL_ADD(arguments, name, flags, opcode, fn)                                                                    \
    all = all && add(name, opcode, make(name, flags, static_cast<tal_##arguments##_fn>(fn)));
    TAL_BUILTINS(TAL_ADD)
#undef TAL_ADD
    if (all) {
        talric_learn_words();
        tal_env_init(builtins);
    } else tal_lang_destroy();
    return all ? TAL_OK : TAL_ERR_OOM;
}

void tal_lang_destroy() {
    tal_clear_error_trace();
    tal_env_destroy();
    talric_forget_variables();
    spares.free();
    builtins = ref();
}

tal_t* tal_lang_builtin(const char* name) {
    return builtins ? tal_dict_probe_sym_borrowed(builtins, tal_sym_find(name)) : nullptr;
}

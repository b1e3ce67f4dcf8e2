// Every native function behind q's words: those that the table `Q_OPS` names, those bound under a
// name at start-up, and those behind the numbered calls (`-8!x`).
//
// This is also the one list of what is still to come. A function marked Q_LATER is a weak symbol:
// while nobody defines it, it is null and its word answers 'nyi. To write one, include this header,
// define the function, and take the mark away here. Everybody edits the lines of what they write.
//
// Arguments are borrowed; the answer is a new reference or an error. What the table marks as atomic
// is given atoms and typed vectors only: lists, dictionaries and tables were taken apart before.
#pragma once

#include <string>

#include "lang/function.h"

#define Q_LATER __attribute__((weak))

// Arithmetic and comparison of atoms and typed vectors
ref tal_add_fn(tal_t* x, tal_t* y);
ref tal_sub_fn(tal_t* x, tal_t* y);
ref tal_mul_fn(tal_t* x, tal_t* y);
ref tal_div_fn(tal_t* x, tal_t* y);
ref tal_mod_fn(tal_t* x, tal_t* y);
ref tal_idiv_fn(tal_t* x, tal_t* y);
ref tal_lt_fn(tal_t* x, tal_t* y);
ref tal_gt_fn(tal_t* x, tal_t* y);
ref tal_lte_fn(tal_t* x, tal_t* y);
ref tal_gte_fn(tal_t* x, tal_t* y);
ref tal_abs_fn(tal_t* x);
ref tal_sqrt_fn(tal_t* x);
ref tal_exp_fn(tal_t* x);
ref tal_log_fn(tal_t* x);
ref q_eq_wrap(tal_t* x, tal_t* y);
ref q_ne_wrap(tal_t* x, tal_t* y);
ref q_not_wrap(tal_t* x);
ref q_neg_wrap(tal_t* x);
ref q_max2_wrap(tal_t* x, tal_t* y);
ref q_min2_wrap(tal_t* x, tal_t* y);
ref q_xexp_wrap(tal_t* x, tal_t* y);
ref q_xlog_wrap(tal_t* x, tal_t* y);
ref q_xbar_wrap(tal_t* x, tal_t* y);
ref q_floor_wrap(tal_t* x);
ref q_ceiling_wrap(tal_t* x);
ref q_signum_wrap(tal_t* x);
ref q_sin_wrap(tal_t* x);
ref q_cos_wrap(tal_t* x);
ref q_tan_wrap(tal_t* x);
ref q_asin_wrap(tal_t* x);
ref q_acos_wrap(tal_t* x);
ref q_atan_wrap(tal_t* x);

// Totals, running totals, moving windows, matrices
ref tal_max_fn(tal_t* x);
ref tal_min_fn(tal_t* x);
ref tal_dev_fn(tal_t* x);
ref tal_stddev_fn(tal_t* x);
ref tal_var_fn(tal_t* x);
ref tal_var_pop_fn(tal_t* x);
ref tal_pearson_corr_fn(tal_t* x, tal_t* y);
ref q_sum_wrap(tal_t* x);
ref q_prd_wrap(tal_t* x);
ref q_avg_wrap(tal_t* x);
ref q_wavg_wrap(tal_t* x, tal_t* y);
ref q_first_wrap(tal_t* x);
ref q_last_wrap(tal_t* x);
ref q_sums_wrap(tal_t* x);
ref q_prds_wrap(tal_t* x);
ref q_maxs_wrap(tal_t* x);
ref q_mins_wrap(tal_t* x);
ref q_avgs_wrap(tal_t* x);
ref q_ratios_wrap(tal_t* x);
ref q_msum_wrap(tal_t* x, tal_t* y);
ref q_mmax_wrap(tal_t* x, tal_t* y);
ref q_mmin_wrap(tal_t* x, tal_t* y);
ref q_mcount_wrap(tal_t* x, tal_t* y);
ref q_mdev_wrap(tal_t* x, tal_t* y);
ref q_ema_wrap(tal_t* x, tal_t* y);
ref q_mmu_wrap(tal_t* x, tal_t* y);
ref q_inv_wrap(tal_t* x);
ref q_lsq_wrap(tal_t* x, tal_t* y);

// Sorting, searching, grouping, casting
ref q_iasc_wrap(tal_t* x);
ref q_idesc_wrap(tal_t* x);
ref q_group_wrap(tal_t* x);
ref q_fby_wrap(tal_t* x, tal_t* y);
ref q_distinct_wrap(tal_t* x);
ref q_in_wrap(tal_t* x, tal_t* y);
ref q_within_wrap(tal_t* x, tal_t* y);
ref q_except_wrap(tal_t* x, tal_t* y);
ref q_union_wrap(tal_t* x, tal_t* y);
ref q_inter_wrap(tal_t* x, tal_t* y);
ref q_bin_wrap(tal_t* x, tal_t* y);
ref q_binr_wrap(tal_t* x, tal_t* y);
ref q_match_wrap(tal_t* x, tal_t* y);
ref q_fill_wrap(tal_t* x, tal_t* y);
ref q_fills_wrap(tal_t* x);
ref q_null_wrap(tal_t* x);
ref q_funsql_ques_wrap(tal_t** args, int64_t n);
ref q_dollar(tal_t* x, tal_t* y);

// Lists: taking, cutting, joining
ref tal_reverse_fn(tal_t* x);
ref q_take_wrap(tal_t* x, tal_t* y);
ref q_drop_wrap(tal_t* x, tal_t* y);
ref q_cut_wrap(tal_t* x, tal_t* y);
ref q_rotate_wrap(tal_t* x, tal_t* y);
ref q_join_wrap(tal_t* x, tal_t* y);
ref q_raze_wrap(tal_t* x);
ref q_enlist_wrap(tal_t** args, int64_t n);
ref q_til_wrap(tal_t* x);
ref q_where_wrap(tal_t* x);
ref q_xprev_wrap(tal_t* x, tal_t* y);
ref q_cross_wrap(tal_t* x, tal_t* y);
ref q_flip_wrap(tal_t* x);
ref q_count_fn(tal_t* x);
ref type_fn(tal_t* x);

// Evaluation, variables, debugging
ref q_index_assign_wrap(tal_t* x, tal_t* y);
ref q_eval_at_wrap(tal_t** args, int64_t n);
ref q_eval_dot_wrap(tal_t** args, int64_t n);
ref q_eval_value_wrap(tal_t* x);
ref q_setg_wrap(tal_t* x, tal_t* y);
ref q_view_wrap(tal_t* x);
ref q_parse_builtin_fn(tal_t* x);
ref q_tokens_fn(tal_t* x);
ref q_dbg_trp_fn(tal_t** args, int64_t n);
ref q_dbg_trpd_fn(tal_t** args, int64_t n);
ref q_dbg_trp_dot(tal_t* x);
ref q_dbg_bt_fn(tal_t** args, int64_t n);
ref q_dbg_sbt_fn(tal_t* x);

// Dictionaries and tables
ref q_funsql_bang_wrap(tal_t** args, int64_t n);
ref q_funsql_update(tal_t** args, int64_t n);     // `![t;c;b;a]`
ref q_attr_set_dispatch(tal_t* letter, tal_t* x); // `` `s#x ``
ref q_key_wrap(tal_t* x);
ref q_keys_wrap(tal_t* x);
ref q_fkeys_wrap(tal_t* x);
ref q_xkey_wrap(tal_t* x, tal_t* y);
ref q_xgroup_wrap(tal_t* x, tal_t* y);
ref q_ungroup_wrap(tal_t* x);
ref q_insert_wrap(tal_t* x, tal_t* y);
ref q_upsert_wrap(tal_t* x, tal_t* y);
ref q_attr_wrap(tal_t* x);
ref q_attr_stamp_sorted(tal_t* x);
ref q_attr_stamp_parted(tal_t* x);
ref q_meta_fn(tal_t* x);
ref q_cols_fn(tal_t* x);
ref id_fn(tal_t* x);

// Joins
ref q_lj_wrap(tal_t* x, tal_t* y);
ref q_ljf_wrap(tal_t* x, tal_t* y);
ref q_ij_wrap(tal_t* x, tal_t* y);
ref q_ijf_wrap(tal_t* x, tal_t* y);
ref q_uj_wrap(tal_t* x, tal_t* y);
ref q_ujf_wrap(tal_t* x, tal_t* y);
ref q_pj_wrap(tal_t* x, tal_t* y);
ref q_asof_wrap(tal_t* x, tal_t* y);
ref q_ej_wrap(tal_t** args, int64_t n);
ref q_aj_wrap(tal_t** args, int64_t n);
ref q_aj0_wrap(tal_t** args, int64_t n);
ref q_ajf_wrap(tal_t** args, int64_t n);
ref q_ajf0_wrap(tal_t** args, int64_t n);
ref q_wj_wrap(tal_t** args, int64_t n);
ref q_wj1_wrap(tal_t** args, int64_t n);

// Text
ref q_string_fn(tal_t* x);
ref q_upper_fn(tal_t* x);
ref q_lower_fn(tal_t* x);
ref q_trim_fn(tal_t* x);
ref q_ltrim_fn(tal_t* x);
ref q_rtrim_fn(tal_t* x);
ref q_ssr_wrap(tal_t** args, int64_t n);
ref q_ss_wrap(tal_t* x, tal_t* y);
ref q_like_wrap(tal_t* x, tal_t* y);
ref q_rlike_wrap(tal_t* x, tal_t* y);
ref q_vs_wrap(tal_t* x, tal_t* y);
ref q_sv_wrap(tal_t* x, tal_t* y);
ref q_md5_fn(tal_t* x);
ref q_dotq_sha1_fn(tal_t* x);
ref q_dotq_btoa_fn(tal_t* x);
ref q_dotq_atob_fn(tal_t* x);
ref q_fmt_repr_charv(tal_t* x);
Q_LATER ref q_json_serialize(tal_t* x);
Q_LATER ref q_json_deserialize(tal_t* x);

// The machine: console, system, time, environment
ref show_fn(tal_t* x);
ref q_system_fn(tal_t* x);
ref q_exit_wrap(tal_t* x);
ref q_getenv_wrap(tal_t* x);
ref q_setenv_wrap(tal_t* x, tal_t* y);
ref q_gtime_wrap(tal_t* x);
ref q_ltime_wrap(tal_t* x);
ref q_sys_ts_apply(tal_t* x, tal_t* y);
ref q_dotq_ops_fn(tal_t** args, int64_t n);
ref q_dotq_w_fn(tal_t** args, int64_t n);
ref q_dotq_gc_fn(tal_t** args, int64_t n);
ref q_dotq_ty_fn(tal_t* x);
ref q_dotq_qt_fn(tal_t* x);
ref q_dotq_s_fn(tal_t* x);

// Files and serialised values
ref q_read0_wrap(tal_t* x);
ref q_read1_wrap(tal_t* x);
ref q_handles_read1(int64_t handle, int64_t count); // of a pipe that is open
ref q_io_filetext_wrap(tal_t* x, tal_t* y);
ref q_io_filebinary_wrap(tal_t* x, tal_t* y);
Q_LATER ref q_dl_wrap(tal_t* x, tal_t* y);
ref q_io_set(tal_t* x, tal_t* y); // `set` of a file
ref q_hsym_wrap(tal_t* x);
ref q_hdel_wrap(tal_t* x);
ref q_io_file_size(tal_t* x);
ref q_io_filetext_csv_quote(tal_t* x);
ref q_io_zip_stats(tal_t* x);
ref q_log_replay(tal_t* x);
ref q_wire_serialize_fn(tal_t* x);
ref q_wire_serialize_len(tal_t* x);
ref q_wire_deserialize(tal_t* x);
ref q_wire_compress_fn(tal_t* x);
ref q_dotq_gz_fn(tal_t** args, int64_t n);
ref q_dotq_zblocks_fn(tal_t** args, int64_t n);
ref q_dotq_en_fn(tal_t* x, tal_t* y);
ref q_dotq_qp_fn(tal_t* x);

// Connections
ref q_hopen_wrap(tal_t* x);
ref q_hclose_wrap(tal_t* x);
ref q_io_get(int64_t name);                          // what a file symbol stands for
ref q_wirefile_append(tal_t* target, tal_t* value);  // `upsert` and `,` of a file
Q_LATER ref q_io_resource_table(tal_t* source);      // text, documents and the like as a table, by the name's ending
ref q_handles_sym_apply(int64_t name, tal_t** args, int64_t n); // `:file` and `:host:port` applied
Q_LATER ref q_kapi_invoke(tal_t* f, tal_t** args, int64_t n);   // functions of loaded libraries
ref q_net_host(tal_t* x);
ref q_net_addr(tal_t* x);
ref q_handles_broadcast_fn(tal_t* x);
ref q_handles_deferred(tal_t* x);
Q_LATER ref q_tls_info_fn(tal_t* x);
ref q_conn_bang38(tal_t* x);
Q_LATER ref q_dotq_hg_fn(tal_t* x);
Q_LATER ref q_dotq_hp_fn(tal_t** args, int64_t n);
ref q_http_read_doc_fn(tal_t* x);

// Sets of natives that a library script asks for
void q_hash_register();
void q_io_fs_register();
void q_io_vl_register();
void q_regex_register();
void q_strfmt_register();
void q_strns_register();

// What start-up, the prompt and `\` commands reach
void q_builtins_register();
ref q_handles_apply(tal_t* handle, tal_t* x);                         // `-1"text"`
ref q_vl_load_file(const std::string& path, const std::string& file); // the standard library
ref q_mount_object(const std::string& file);
ref q_mount_dir(const std::string& path);
ref q_view_names(int64_t ns, bool stale);
ref q_view_dependencies();
ref q_dbg_self();
ref q_dbg_zex();
ref q_dbg_zey();

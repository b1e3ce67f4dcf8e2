// The table of q's built-in words, and the small tables of reserved words and identity elements.
// Order counts: the first row that carries a wire number is what the number stands for.
#include "qlang/ops/q_ops.h"

#include <array>

#include "ops/items/kernels.h"
#include "ops/items/unary.h"
#include "ops/totals/totals.h"
#include "qlang/io/files/q_file_words.h"
#include "qlang/io/net/q_handles.h"
#include "qlang/ops/q_bang.h"
#include "qlang/ops/q_bin.h"
#include "qlang/ops/q_cast.h"
#include "qlang/ops/q_fill.h"
#include "qlang/ops/q_find.h"
#include "qlang/ops/q_group.h"
#include "qlang/ops/q_insert.h"
#include "qlang/ops/q_join.h"
#include "qlang/ops/q_keying.h"
#include "qlang/ops/q_like.h"
#include "qlang/ops/q_math.h"
#include "qlang/ops/q_matrix.h"
#include "qlang/ops/q_meta.h"
#include "qlang/ops/q_regex.h"
#include "qlang/ops/q_running.h"
#include "qlang/ops/q_set.h"
#include "qlang/ops/q_sort.h"
#include "qlang/ops/q_string.h"
#include "qlang/ops/q_take.h"
#include "qlang/ops/q_tjoin.h"
#include "qlang/ops/q_total.h"
#include "qlang/ops/q_trap.h"
#include "qlang/ops/q_value.h"
#include "qlang/ops/q_vs_sv.h"
#include "qlang/q_later.h"
#include "qlang/query/q_fby.h"
#include "qlang/query/q_funsql.h"
#include "qlang/run/q_env.h"
#include "qlang/run/q_view.h"
#include "qlang/session/q_dotq.h"
#include "qlang/session/q_runtime.h"
#include "qlang/session/q_sys.h"
#include "qlang/values/q_attr.h"
#include "qlang/values/q_match.h"
#include "qlang/values/q_table.h"
#include "vec/vec.h"

namespace {

constexpr q_op_spec none;
constexpr bool atomic = true;

constexpr q_op_spec spec(const char* name, tal_unary_fn f) { return {Q_FORM_NATIVE, name, f, nullptr, nullptr}; }
constexpr q_op_spec spec(const char* name, tal_binary_fn f) { return {Q_FORM_NATIVE, name, nullptr, f, nullptr}; }
constexpr q_op_spec spec(const char* name, tal_vary_fn f) { return {Q_FORM_NATIVE, name, nullptr, nullptr, f}; }

template <class F>
constexpr q_op_spec native(const char* name, F f, bool atomic = false) {
    q_op_spec s = spec(name, f);
    s.atomic = atomic;
    return s;
}
template <class F>
constexpr q_op_spec engine(const char* name, F f, bool atomic = false) {
    q_op_spec s = native(name, f, atomic);
    s.engine = true;
    return s;
}
constexpr q_op_spec qsrc(const char* name) { return {Q_FORM_QSRC, name, nullptr, nullptr, nullptr}; }
constexpr q_op_spec alias(const char* row) { return {Q_FORM_ALIAS, row, nullptr, nullptr, nullptr}; }

struct traits {
    int8_t wire = -1;
    const char *over = nullptr, *scan = nullptr;
    uint8_t nested_fold = 0;
    bool side_effect = false, apply = false, random = false;
    const char* iterator = nullptr;
};

constexpr q_op_row row(const char* name, q_op_class cls, q_op_spec monadic, q_op_spec dyadic, const char* shape,
                       traits t) {
    return {name,          cls,    monadic, dyadic,        t.iterator, shape, !t.random,
            t.side_effect, t.over, t.scan,  t.nested_fold, t.apply,    t.wire};
}
constexpr q_op_row glyph(const char* name, q_op_spec monadic, q_op_spec dyadic, const char* shape, traits t = {}) {
    return row(name, Q_OP_GLYPH, monadic, dyadic, shape, t);
}
constexpr q_op_row keyword(const char* name, q_op_spec monadic, q_op_spec dyadic, const char* shape, traits t = {}) {
    return row(name, Q_OP_KEYWORD, monadic, dyadic, shape, t);
}
constexpr q_op_row iterator(const char* name, const char* engine_name) {
    return row(name, Q_OP_ITERATOR, none, none, "none", {.iterator = engine_name});
}

//  word, one-argument form, two-argument form, shape of the result, traits
const q_op_row Q_OPS[] = {
    glyph("+", native("flip", q_flip_wrap), engine("+", tal_add_fn, atomic), "atomic",
          {.wire = 1, .over = "sum", .scan = "sums"}),
    glyph("-", native("neg", q_neg_wrap, atomic), engine("-", tal_sub_fn, atomic), "atomic", {.wire = 2}),
    glyph("*", native("first", q_first_wrap), engine("*", tal_mul_fn, atomic), "atomic",
          {.wire = 3, .over = "prd", .scan = "prds"}),
    glyph("%", qsrc("reciprocal"), engine("/", tal_div_fn, atomic), "atomic", {.wire = 4}),
    glyph("<", native("iasc", q_iasc_wrap), engine("<", tal_lt_fn, atomic), "atomic", {.wire = 9}),
    glyph(">", native("idesc", q_idesc_wrap), engine(">", tal_gt_fn, atomic), "atomic", {.wire = 10}),
    glyph("<=", none, engine("<=", tal_lte_fn, atomic), "atomic"),
    glyph(">=", none, engine(">=", tal_gte_fn, atomic), "atomic"),
    glyph("=", native("group", q_group_wrap), native("==", q_eq_wrap), "atomic", {.wire = 8}),
    glyph("<>", none, native("!=", q_ne_wrap), "atomic"),
    glyph("#", engine("count", q_count_fn), native("take", q_take_wrap), "none", {.wire = 13}),
    glyph("_", native("floor", q_floor_wrap, atomic), native("drop", q_drop_wrap), "none", {.wire = 14}),
    glyph("|", engine("reverse", tal_reverse_fn), native("or", q_max2_wrap, atomic), "atomic",
          {.wire = 6, .over = "max", .scan = "maxs"}),
    glyph("&", native("where", q_where_wrap), native("and", q_min2_wrap, atomic), "atomic",
          {.wire = 5, .over = "min", .scan = "mins"}),
    glyph(",", engine("enlist", q_enlist_wrap), native("concat", q_join_wrap), "structural",
          {.wire = 12, .over = "raze"}),
    glyph("~", native("not", q_not_wrap, atomic), native("match", q_match_wrap), "none", {.wire = 15}),
    glyph("^", native("nil?", q_null_wrap), native("fill", q_fill_wrap), "atomic", {.wire = 7}),
    glyph("!", native("key", q_key_wrap), native("dict", q_funsql_bang_wrap), "structural", {.wire = 16}),
    glyph("?", native("distinct", q_distinct_wrap), native("rand", q_funsql_ques_wrap), "index",
          {.wire = 17, .random = true}),
    glyph("$", engine("string", q_string_fn), native("as", q_dollar), "none", {.wire = 11}),
    glyph(":", none, native("assign", q_index_assign_wrap), "none", {.wire = 0}),
    glyph("@", engine("type", type_fn), native("at", q_eval_at_wrap), "none",
          {.wire = 18, .side_effect = true, .apply = true}),
    glyph(".", native("value", q_eval_value_wrap), native("apply", q_eval_dot_wrap), "none",
          {.wire = 19, .side_effect = true, .apply = true}),
    keyword("div", none, engine("div", tal_idiv_fn, atomic), "atomic", {.wire = 31}),
    keyword("mod", none, engine("%", tal_mod_fn, atomic), "atomic"),
    keyword("xexp", none, native("xexp", q_xexp_wrap, atomic), "atomic", {.wire = 32}),
    keyword("xlog", none, native("xlog", q_xlog_wrap, atomic), "atomic"),
    keyword("each", none, qsrc("each"), "none", {.iterator = "map"}),
    keyword("in", none, native("in", q_in_wrap), "none", {.wire = 23}),
    keyword("and", none, native("and", q_min2_wrap, atomic), "atomic", {.wire = 5}),
    keyword("or", none, native("or", q_max2_wrap, atomic), "atomic", {.wire = 6}),
    keyword("within", none, native("within", q_within_wrap), "none", {.wire = 24}),
    keyword("cut", none, native("cut", q_cut_wrap), "index"),
    keyword("rotate", none, native("rotate", q_rotate_wrap), "index"),
    keyword("sublist", none, qsrc("sublist"), "index"),
    keyword("vs", none, native("vs", q_vs_wrap), "none"),
    keyword("sv", none, native("sv", q_sv_wrap), "none"),
    keyword("except", none, native("except", q_except_wrap), "rowid"),
    keyword("union", none, native("union", q_union_wrap), "rowid"),
    keyword("inter", none, native("sect", q_inter_wrap), "rowid"),
    keyword("cross", none, native("cross", q_cross_wrap), "structural"),
    keyword("lj", none, native("lj", q_lj_wrap), "structural"),
    keyword("ljf", none, native("ljf", q_ljf_wrap), "structural"),
    keyword("ij", none, native("ij", q_ij_wrap), "structural"),
    keyword("ijf", none, native("ijf", q_ijf_wrap), "structural"),
    keyword("uj", none, native("uj", q_uj_wrap), "structural"),
    keyword("ujf", none, native("ujf", q_ujf_wrap), "structural"),
    keyword("pj", none, native("pj", q_pj_wrap), "structural"),
    keyword("asof", none, native("asof", q_asof_wrap), "structural"),
    keyword("ej", engine("ej", q_ej_wrap), none, "structural"),
    keyword("aj", engine("aj", q_aj_wrap), none, "structural"),
    keyword("aj0", engine("aj0", q_aj0_wrap), none, "structural"),
    keyword("ajf", engine("ajf", q_ajf_wrap), none, "structural"),
    keyword("ajf0", engine("ajf0", q_ajf0_wrap), none, "structural"),
    keyword("wj", engine("wj", q_wj_wrap), none, "structural"),
    keyword("wj1", engine("wj1", q_wj1_wrap), none, "structural"),
    keyword("bin", none, native("bin", q_bin_wrap), "rowid", {.wire = 26}),
    keyword("binr", none, native("binr", q_binr_wrap), "rowid", {.wire = 34}),
    keyword("xrank", none, qsrc("xrank"), "rowid"),
    keyword("xbar", none, native("xbar", q_xbar_wrap), "atomic"),
    keyword("sums", native("sums", q_sums_wrap), none, "map"),
    keyword("prds", native("prds", q_prds_wrap), none, "map"),
    keyword("prd", native("prd", q_prd_wrap), none, "aggregate", {.wire = 26, .nested_fold = 1}),
    keyword("maxs", native("maxs", q_maxs_wrap), none, "map"),
    keyword("mins", native("mins", q_mins_wrap), none, "map"),
    keyword("avgs", native("avgs", q_avgs_wrap), none, "map"),
    keyword("ratios", native("ratios", q_ratios_wrap), none, "map"),
    keyword("wsum", none, qsrc("wsum"), "aggregate", {.wire = 29}),
    keyword("wavg", none, native("wavg", q_wavg_wrap), "aggregate", {.wire = 30, .nested_fold = 3}),
    keyword("var", engine("var_pop", tal_var_pop_fn), none, "aggregate", {.wire = 42, .nested_fold = 3}),
    keyword("svar", engine("var", tal_var_fn), none, "aggregate", {.nested_fold = 3}),
    keyword("sdev", engine("stddev", tal_stddev_fn), none, "aggregate", {.nested_fold = 3}),
    keyword("cor", none, engine("pearson_corr", tal_pearson_corr_fn), "aggregate", {.wire = 36}),
    keyword("cov", none, qsrc("cov"), "aggregate", {.wire = 35}),
    keyword("scov", none, qsrc("scov"), "aggregate"),
    keyword("fby", none, native("fby", q_fby_wrap), "none"),
    keyword("msum", none, native("msum", q_msum_wrap), "map"),
    keyword("mavg", none, qsrc("mavg"), "map"),
    keyword("mmax", none, native("mmax", q_mmax_wrap), "map"),
    keyword("mmin", none, native("mmin", q_mmin_wrap), "map"),
    keyword("mcount", none, native("mcount", q_mcount_wrap), "map"),
    keyword("mdev", none, native("mdev", q_mdev_wrap), "map"),
    keyword("ema", none, native("ema", q_ema_wrap), "map"),
    keyword("mmu", none, native("mmu", q_mmu_wrap), "none"),
    keyword("inv", native("inv", q_inv_wrap), none, "none"),
    keyword("lsq", none, native("lsq", q_lsq_wrap), "none"),
    keyword("over", none, qsrc("over"), "none", {.iterator = "fold"}),
    keyword("scan", none, qsrc("scan"), "none", {.iterator = "scan"}),
    keyword("prior", none, qsrc("prior"), "none", {.iterator = "prior"}),
    keyword("peach", none, qsrc("peach"), "none", {.iterator = "map"}),
    keyword("not", alias("~"), none, nullptr),
    keyword("type", alias("@"), none, nullptr),
    keyword("neg", native("neg", q_neg_wrap, atomic), none, "atomic", {.wire = 2}),
    keyword("til", native("til", q_til_wrap), none, "none", {.wire = 16}),
    keyword("count", engine("count", q_count_fn), none, "none", {.wire = 13}),
    keyword("first", native("first", q_first_wrap), none, "aggregate", {.wire = 3}),
    keyword("last", native("last", q_last_wrap), none, "aggregate", {.wire = 24}),
    keyword("xprev", none, native("xprev", q_xprev_wrap), "index"),
    keyword("fills", native("fills", q_fills_wrap), none, "map"),
    keyword("where", native("where", q_where_wrap), none, "none", {.wire = 5}),
    keyword("reverse", engine("reverse", tal_reverse_fn), none, "index", {.wire = 6}),
    keyword("sum", native("sum", q_sum_wrap), none, "aggregate", {.wire = 25, .nested_fold = 1}),
    keyword("group", native("group", q_group_wrap), none, "rowid", {.wire = 8}),
    keyword("iasc", native("iasc", q_iasc_wrap), none, "rowid", {.wire = 9}),
    keyword("idesc", native("idesc", q_idesc_wrap), none, "rowid", {.wire = 10}),
    keyword("avg", native("avg", q_avg_wrap), none, "aggregate", {.wire = 23, .nested_fold = 2}),
    keyword("floor", native("floor", q_floor_wrap, atomic), none, "atomic", {.wire = 14}),
    keyword("key", native("key", q_key_wrap), none, "structural", {.wire = 16}),
    keyword("tables", none, none, "structural"),
    keyword("views", none, none, "structural"),
    keyword("view", native("view", q_view_wrap), none, "none"),
    keyword("value", native("value", q_eval_value_wrap), none, "structural", {.wire = 19}),
    keyword("get", native("value", q_eval_value_wrap), none, "structural", {.wire = 19}),
    keyword("set", none, native("set-g", q_setg_wrap), "none", {.side_effect = true}),
    keyword("distinct", native("distinct", q_distinct_wrap), none, "rowid", {.wire = 17}),
    keyword("string", engine("string", q_string_fn), none, "atomic", {.wire = 11}),
    keyword("upper", engine("upper", q_upper_fn), none, "atomic"),
    keyword("lower", engine("lower", q_lower_fn), none, "atomic"),
    keyword("trim", engine("trim", q_trim_fn), none, "none"),
    keyword("ltrim", engine("ltrim", q_ltrim_fn), none, "none"),
    keyword("rtrim", engine("rtrim", q_rtrim_fn), none, "none"),
    keyword("like", none, native("like", q_like_wrap), "none", {.wire = 25}),
    keyword("ss", none, native("ss", q_ss_wrap), "none", {.wire = 27}),
    keyword("ssr", engine("ssr", q_ssr_wrap), none, "none"),
    keyword("rlike", none, native("rlike", q_rlike_wrap), "none"),
    keyword("show", engine("show", show_fn), none, "none", {.side_effect = true}),
    keyword("system", engine("system", q_system_fn), none, "none", {.side_effect = true}),
    keyword("exit", native("exit", q_exit_wrap), none, "none", {.wire = 29, .side_effect = true}),
    keyword("meta", engine("meta", q_meta_fn), none, "structural"),
    keyword("cols", engine("cols", q_cols_fn), none, "structural"),
    keyword("attr", native("attr", q_attr_wrap), none, "structural"),
    keyword("abs", engine("abs", tal_abs_fn, atomic), none, "atomic", {.wire = 31}),
    keyword("null", native("nil?", q_null_wrap), none, "atomic", {.wire = 7}),
    keyword("dev", engine("dev", tal_dev_fn), none, "aggregate", {.wire = 43, .nested_fold = 3}),
    keyword("exp", engine("exp", tal_exp_fn, atomic), none, "atomic", {.wire = 34}),
    keyword("log", engine("log", tal_log_fn, atomic), none, "atomic", {.wire = 33}),
    keyword("max", engine("max", tal_max_fn), none, "aggregate", {.wire = 28, .nested_fold = 1}),
    keyword("min", engine("min", tal_min_fn), none, "aggregate", {.wire = 27, .nested_fold = 1}),
    keyword("raze", native("raze", q_raze_wrap), none, "structural"),
    keyword("enlist", native("enlist", q_enlist_wrap), none, "structural", {.wire = 41}),
    keyword("sqrt", engine("sqrt", tal_sqrt_fn, atomic), none, "atomic", {.wire = 32}),
    keyword("sin", native("sin", q_sin_wrap, atomic), none, "atomic", {.wire = 35}),
    keyword("cos", native("cos", q_cos_wrap, atomic), none, "atomic", {.wire = 37}),
    keyword("tan", native("tan", q_tan_wrap, atomic), none, "atomic", {.wire = 39}),
    keyword("asin", native("asin", q_asin_wrap, atomic), none, "atomic", {.wire = 36}),
    keyword("acos", native("acos", q_acos_wrap, atomic), none, "atomic", {.wire = 38}),
    keyword("atan", native("atan", q_atan_wrap, atomic), none, "atomic", {.wire = 40}),
    keyword("signum", native("signum", q_signum_wrap), none, "atomic"),
    keyword("ceiling", native("ceiling", q_ceiling_wrap, atomic), none, "atomic"),
    keyword("flip", native("flip", q_flip_wrap), none, "structural", {.wire = 1}),
    keyword("keys", native("keys", q_keys_wrap), none, "structural"),
    keyword("fkeys", native("fkeys", q_fkeys_wrap), none, "structural"),
    keyword("ungroup", native("ungroup", q_ungroup_wrap), none, "structural"),
    keyword("xkey", none, native("xkey", q_xkey_wrap), "structural"),
    keyword("xcol", none, qsrc("xcol"), "structural"),
    keyword("xcols", none, qsrc("xcols"), "structural"),
    keyword("xasc", none, qsrc("xasc"), "rowid"),
    keyword("xdesc", none, qsrc("xdesc"), "rowid"),
    keyword("xgroup", none, native("xgroup", q_xgroup_wrap), "rowid"),
    keyword("insert", none, native("insert", q_insert_wrap), "structural", {.wire = 28, .side_effect = true}),
    keyword("upsert", none, native("upsert", q_upsert_wrap), "structural", {.side_effect = true}),
    keyword("any", none, none, "aggregate"),
    keyword("all", none, none, "aggregate"),
    keyword("hopen", native("hopen", q_hopen_wrap), none, "none", {.wire = 44, .side_effect = true}),
    keyword("hclose", native("hclose", q_hclose_wrap), none, "none", {.side_effect = true}),
    glyph("0:", native("read0", q_read0_wrap), native("file-text", q_io_filetext_wrap), "none",
          {.wire = 20, .side_effect = true}),
    glyph("1:", native("read1", q_read1_wrap), native("file-binary", q_io_filebinary_wrap), "none",
          {.wire = 21, .side_effect = true}),
    glyph("2:", none, native("dynamic-load", q_dl_wrap), "none", {.wire = 22, .side_effect = true}),
    keyword("hsym", native("hsym", q_hsym_wrap), none, "atomic"),
    keyword("read0", native("read0", q_read0_wrap), none, "none", {.wire = 20, .side_effect = true}),
    keyword("read1", native("read1", q_read1_wrap), none, "none", {.wire = 21, .side_effect = true}),
    keyword("hdel", native("hdel", q_hdel_wrap), none, "none", {.side_effect = true}),
    keyword("getenv", native("getenv", q_getenv_wrap), none, "none", {.wire = 30}),
    keyword("setenv", none, native("setenv", q_setenv_wrap), "none", {.wire = 33, .side_effect = true}),
    keyword("gtime", native("gtime", q_gtime_wrap), none, "atomic"),
    keyword("ltime", native("ltime", q_ltime_wrap), none, "atomic"),
    iterator("'", "map"),
    iterator("/", "fold"),
    iterator("\\", "scan"),
    iterator("':", "prior"),
    iterator("/:", "map-right"),
    iterator("\\:", "map-left"),
};
constexpr int row_count = std::size(Q_OPS);

const char* const SYNTAX_WORDS[] = {"do", "if", "while", "select", "exec", "update", "delete"};

struct identity_row {
    std::string_view verb;
    int8_t value; // -1: the empty list
    bool seed, fill;
};
constexpr identity_row IDENTITY[] = {
    {"+", 0, true, true}, {"-", 0, false, true}, {"*", 1, true, true}, {"%", 1, false, false}, {",", -1, true, false},
};

// Open addressing over the names. Words are short, so their hash costs less than one miss in a map.
struct name_index {
    static constexpr uint32_t mask = 511;
    std::array<int16_t, mask + 1> slots;

    static uint32_t hash(std::string_view s) {
        uint32_t h = 2166136261u;
        for (unsigned char c : s) h = (h ^ c) * 16777619u;
        return h;
    }
    name_index() {
        slots.fill(-1);
        for (int i = 0; i < row_count; ++i) {
            uint32_t h = hash(Q_OPS[i].name);
            while (slots[h & mask] >= 0) ++h;
            slots[h & mask] = int16_t(i);
        }
    }
    const q_op_row* find(std::string_view name) const {
        for (uint32_t h = hash(name); slots[h & mask] >= 0; ++h) {
            const q_op_row* row = &Q_OPS[slots[h & mask]];
            if (name == row->name) return row;
        }
        return nullptr;
    }
};

} // namespace

const q_op_row* q_ops_table(int* count) {
    *count = row_count;
    return Q_OPS;
}

const q_op_row* q_ops_find(std::string_view name) {
    static const name_index index;
    return index.find(name);
}

const q_op_row* q_ops_alias_target(const q_op_row* row) {
    if (!row) return nullptr;
    if (row->monadic.kind == Q_FORM_ALIAS) return q_ops_find(row->monadic.name);
    if (row->dyadic.kind == Q_FORM_ALIAS) return q_ops_find(row->dyadic.name);
    return nullptr;
}

const q_op_row* q_ops_nested_dyad(const q_op_row* row) {
    if (!row || (row->nested_fold != 1 && row->nested_fold != 2)) return nullptr;
    const std::string_view folded = row->nested_fold == 1 ? row->name : "sum";
    for (const q_op_row& r : Q_OPS) {
        if (r.over_name && folded == r.over_name) return &r;
    }
    return nullptr;
}

bool q_lex_is_kw_infix(std::string_view word) {
    const q_op_row* row = q_ops_find(word);
    return row && row->cls == Q_OP_KEYWORD && row->dyadic.kind != Q_FORM_NONE;
}

const char* q_ops_syntax_word(int i) { return i >= 0 && i < int(std::size(SYNTAX_WORDS)) ? SYNTAX_WORDS[i] : nullptr; }

ref q_ops_identity(std::string_view verb, int use) {
    for (const identity_row& row : IDENTITY) {
        if (row.verb != verb) continue;
        if ((use == Q_IDENTITY_SEED && !row.seed) || (use == Q_IDENTITY_FILL && !row.fill)) return ref();
        return row.value < 0 ? tal_list_new(0) : tal_i64(row.value);
    }
    return ref();
}

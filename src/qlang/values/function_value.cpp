// Making and reading q's function values, and the walk through a lambda's body that finds its locals. What a
// function is made of lies in its slots; a lambda is lowered by its first call, not here.
#include "qlang/values/function_value.h"

#include <algorithm>
#include <string>

#include "ops/rows/collect.h"
#include "qlang/values/globals.h"
#include "qlang/values/levels.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/word_values.h"
#include "runtime/interrupt.h"

// Holes are told by the address of this one static object, so a copy of it would count as an
// ordinary value. q_projection_new stores that address without a retain.
alignas(32) tal_t q_hole_obj = {.order = 5, .attrs = TAL_ATTR_NOREF, .type = TAL_NULL, .rc = 1};

namespace {

// q_projection_of refuses this number and above, so 59 is the most it accepts.
constexpr int64_t max_arguments = 60;

// The carrier keeps only the row's address as a long, which q_fn_row casts back; the row must
// therefore outlive every function made with it. No row gives an empty ref, and so an absent slot.
ref row_atom(const q_op_row* row) { return row ? tal_i64(int64_t(row)) : ref(); }

// Carriers are built slot by slot; a slot may stay absent, a failed part is the answer.
ref carrier_of(q_carrier_kind kind, std::initializer_list<ref*> parts, int64_t slots) {
    ref carrier(tal_alloc(uint64_t(slots) * sizeof(tal_t*)));
    if (!carrier) return tal_oom();
    carrier->type = TAL_QFN;
    carrier->bytes[0] = kind;
    // The rights are stamped when the carrier is made, not when it is called; q_fn_is_restricted
    // and q_holds_free_fn read them here.
    carrier->bytes[2] = tal_eval_get_restricted();
    carrier->len = slots;
    tal_t** slot = tal_data<tal_t*>(carrier);
    // All slots are cleared before any is filled: a failed part ends the loop early, and the
    // carrier then goes away with its later slots still unwritten.
    std::fill_n(slot, slots, nullptr);
    for (ref* part : parts) {
        if (part->failed()) return std::move(*part);
        *slot++ = part->detach();
    }
    return carrier;
}

bool holds(const std::vector<int64_t>& names, int64_t name) {
    return std::find(names.begin(), names.end(), name) != names.end();
}
void add_name(std::vector<int64_t>* names, int64_t name) {
    if (names && !holds(*names, name)) names->push_back(name);
}

// Inner lambdas are named after the outer one: f@, f@@, ...
void name_inner(tal_t* node, std::string& name) {
    // The mark is put on for one lambda and taken off again, so siblings share a name: two lambdas
    // directly inside `f` are both `f@`. Deeper ones are reached through q_lambda_set_name, which
    // walks the body of the lambda it has just named and so arrives at `f@@`.
    if (!node) return;
    if (node->type == TAL_LIST) {
        for (int64_t i = 0; i < node->len; ++i) name_inner(tal_items(node)[i], name);
    } else if (q_carrier(node) == Q_LAMBDA) {
        name += '@';
        q_lambda_set_name(node, name);
        name.pop_back();
    }
}

} // namespace

bool q_holds_free_fn(const tal_t* v) {
    if (!v) return false;
    switch (v->type) {
    case TAL_LIST:
    case TAL_TABLE:
    case TAL_DICT: {
        const q_depth depth;
        // Nesting that is too deep, or an interrupt, answers true: a value not looked through to
        // its end counts as holding a free function, and the write that asked is refused.
        return depth.exceeded() || tal_interrupted() ||
               std::any_of(tal_items(v), tal_items(v) + v->len, q_holds_free_fn);
    }
    case TAL_ERROR: return q_holds_free_fn(v->payload); // `:x` on its way out of a call
    case TAL_QFN: return !v->bytes[2];
    default: return v->type >= TAL_LAMBDA && v->type <= TAL_VARY && !(v->attrs & TAL_FN_ATOMIC); // `+` does no harm
    }
}

void q_lambda_scan::walk(tal_t* node) {
    if (!node || q_is_hole(node) || tal_is_null(node)) return;
    if (node->type == -TAL_SYM) {
        const int64_t name = node->i64;
        if (!q_registry_is_reserved(name)) add_name(referenced, name);
        return;
    }
    if (node->type != TAL_LIST) {
        // Functions, inner lambdas among them, are neither collected nor entered; a lazy value
        // lies in the same range of types but is taken as a constant.
        const bool function = node->type >= TAL_LAMBDA && node->type != TAL_LAZY;
        if (constants && !function) constants->push_back(node);
        return;
    }
    tal_t** item = tal_items(node);
    const int64_t n = node->len;
    // Three items may be an assignment: head, target, value. A null head marks the global form.
    if (n == 3 && item[0]) {
        const bool local = q_is_assign_head(item[0]), global = tal_is_null(item[0]);
        if (local || global) {
            if (item[1] && item[1]->type == -TAL_SYM) {
                const int64_t name = item[1]->i64;
                // A leading dot makes the target global even with a single colon. The target is
                // not added to the names read.
                add_name(local && tal_sym_text(name).substr(0, 1) != "." ? locals : assigned, name);
            } else {
                // A target that is no bare name is walked like any expression, so the names in it
                // count as read.
                walk(item[1]);
            }
            // The value comes after the target, so `a:b:1` lists a before b, and the order of
            // locals decides their places in the frame.
            return walk(item[2]);
        }
        if (item[0]->type == -TAL_SYM && q_marker_row(item[0]->i64)) {
            walk(item[1]);
            return walk(item[2]);
        }
    }
    // A return or a signal: its mark is no constant of the body.
    if (n == 2 && item[0] && item[0]->type == -TAL_CHARV && (item[0]->u8 == ':' || item[0]->u8 == '\''))
        return walk(item[1]);
    // The head is walked too, so the name of a called function counts as referenced.
    for (int64_t i = 0; i < n; ++i) walk(item[i]);
}

ref q_lambda_new(tal_t* params, tal_t* statements, std::string_view source, tal_t* ptypes) {
    std::vector<int64_t> names;
    if (params) {
        // Parameters go in first and unchecked, so that parameter i keeps position i; the scan
        // then adds only names not yet there.
        for (int64_t i = 0; i < params->len; ++i) names.push_back(tal_sym_at(params, i));
    }
    q_lambda_scan scan;
    scan.locals = &names;
    scan.walk(statements);

    const int64_t scope = q_env_scope_ctx();
    ref p = share(params), body = share(statements), text = tal_charv(source), types = share(ptypes);
    // Parts fill the slots in order, so the three empty refs hold the places of name, file and
    // line, which are set later, and bring the locals to Q_LAM_LOCALS. Code and gaps stay absent
    // behind them.
    ref ns = scope > 0 ? tal_sym(scope) : ref(), none1, none2, none3, locals = symbol_vector(names);
    return carrier_of(Q_LAMBDA, {&p, &body, &text, &ns, &types, &none1, &none2, &none3, &locals}, Q_LAM_SLOTS);
}

ref q_projection_new(tal_t* fn, const q_op_row* row, tal_t** args, int64_t n, int64_t rank) {
    ref f = share(fn), r = row_atom(row);
    ref carrier = carrier_of(Q_PROJECTION, {&f, &r}, Q_PROJ_ARGS + std::max(n, rank));
    if (carrier.failed()) return carrier;
    tal_t** slot = tal_data<tal_t*>(carrier) + Q_PROJ_ARGS;
    for (int64_t i = 0; i < n; ++i) {
        tal_retain(args[i]);
        slot[i] = args[i] ? args[i] : &q_hole_obj;
    }
    // Left out and not yet supplied both count as open. With three places of which only the second
    // is given, bits 0 and 2 are set, which makes 5. Places from the ninth on have no bit;
    // q_fn_rank counts them all.
    for (int64_t i = 0; i < std::min<int64_t>(carrier->len - Q_PROJ_ARGS, 8); ++i)
        if (!slot[i] || q_is_hole(slot[i])) carrier->bytes[3] |= uint8_t(1 << i);
    return carrier;
}

ref q_projection_of(tal_t* fn, tal_t** args, int64_t n) {
    if (!fn || tal_is_error(fn) || !q_is_fn(fn)) return q_err(Q_ERR_DOMAIN);
    if (n >= max_arguments) return q_err(Q_ERR_RANK);
    const bool full = std::find(args, args + n, nullptr) == args + n;
    const int r = q_fn_rank(fn);
    // Arguments that already fill the function get one open place more, so the result still waits
    // for something: rank 2 with two values makes 3 places, but with one of the two elided it
    // stays at 2.
    const int64_t rank = n < r ? r : n + (full ? 1 : 0);
    const bool builtin = fn->type != TAL_QFN;
    return q_projection_new(fn, builtin ? q_registry_row_of(fn, rank == 1 ? 1 : 2) : nullptr, args, n, rank);
}

ref q_derived_new(q_iter_id iter, tal_t* fn, const q_op_row* row) {
    ref f = share(fn), r = row_atom(row), id = tal_i64(iter);
    return carrier_of(Q_DERIVED, {&f, &r, &id}, Q_DERIV_SLOTS);
}

ref q_composition_new(tal_t* outer, tal_t* inner) {
    ref f = share(outer), g = share(inner);
    return carrier_of(Q_COMPOSITION, {&f, &g}, 2);
}

ref q_iterator_new(q_iter_id iter) {
    ref id = tal_i64(iter);
    return carrier_of(Q_ITERATOR, {&id}, 1);
}

ref q_view_new(tal_t* expr, tal_t* deps, tal_t* text) {
    ref e = share(expr), d = share(deps), t = share(text);
    // The fourth slot starts absent.
    return carrier_of(Q_VIEW, {&e, &d, &t}, 4);
}

ref q_native_new(void* cfn, int arity, int64_t lib, int64_t sym) {
    ref f = tal_i64(int64_t(cfn)), n = tal_i64(arity), l = tal_sym(lib), s = tal_sym(sym);
    return carrier_of(Q_NATIVE, {&f, &n, &l, &s}, 4);
}

ref q_foreign_new(void* object) {
    ref o = tal_i64(int64_t(object));
    return carrier_of(Q_FOREIGN, {&o}, 1);
}

bool q_is_fn(const tal_t* v) {
    if (!v) return false;
    if (v->type >= TAL_LAMBDA && v->type <= TAL_VARY) return true;
    // The kind is 0 for whatever is not a carrier, so the test below also turns away plain data.
    const q_carrier_kind kind = q_carrier(v);
    return kind && kind != Q_VIEW && kind != Q_FOREIGN;
}

namespace {

int rank_itself(const tal_t* v) {
    if (!v) return -1;
    if (v->type == TAL_UNARY) return 1;
    if (v->type == TAL_BINARY) return 2;
    switch (q_carrier(v)) {
    // Absent parameters count as none, giving rank 0.
    case Q_LAMBDA: return q_slot(v, Q_LAM_PARAMS) ? int(q_slot(v, Q_LAM_PARAMS)->len) : 0;
    case Q_PROJECTION: {
        int open = 0;
        for (int64_t i = Q_PROJ_ARGS; i < v->len; ++i) open += !q_slot(v, int(i)) || q_is_hole(q_slot(v, int(i)));
        return open;
    }
    // Each and prior are unwrapped by q_fn_rank before it asks here; over and scan take any
    // number.
    case Q_DERIVED: return q_fn_iter(v) == Q_EACH_RIGHT || q_fn_iter(v) == Q_EACH_LEFT ? 2 : -1;
    case Q_ITERATOR: return 1;
    case Q_NATIVE: return int(q_slot(v, 1)->i64);
    default: return -1;
    }
}

} // namespace

int q_fn_rank(const tal_t* v) {
    // What is made of a function has its rank, through any number of them; `prior` only that of one argument.
    bool prior = false;
    for (;;) {
        const q_carrier_kind kind = q_carrier(v);
        const q_iter_id iter = kind == Q_DERIVED ? q_fn_iter(v) : Q_NO_ITER;
        if (kind != Q_COMPOSITION && iter != Q_EACH && iter != Q_PRIOR) break;
        prior |= iter == Q_PRIOR;
        // A composition takes what its inner function takes, since that one gets the arguments
        // first; each and prior look to their operand.
        v = q_slot(v, kind == Q_COMPOSITION ? 1 : int(Q_DERIV_FN));
    }
    const int rank = rank_itself(v);
    // Prior of a one-argument function has rank 1, of a two-argument function -1, also when an
    // each or a composition lies between them.
    return prior && rank != 1 ? -1 : rank;
}

int q_type_num(const tal_t* x) {
    if (!x) return 0;
    if (tal_is_null(x) || q_is_hole(x)) return 101;
    if (q_provider_carrier_is(x)) return TAL_TABLE;
    switch (x->type) {
    case TAL_UNARY: return 101;
    case TAL_BINARY:
    case TAL_VARY: return 102;
    case TAL_STR: return TAL_LIST;
    case TAL_QFN: break;
    default: return x->type;
    }
    switch (q_carrier(x)) {
    case Q_LAMBDA: return 100;
    case Q_ITERATOR: return 103;
    case Q_PROJECTION: return 104;
    // The order of q_iter_id matters here: each gives 106, each-left 111.
    case Q_DERIVED: return 106 + q_fn_iter(x);
    case Q_NATIVE:
    case Q_FOREIGN: return 112;
    default: return 105;
    }
}

const q_op_row* q_fn_row(const tal_t* v) {
    const q_carrier_kind kind = q_carrier(v);
    if (kind != Q_PROJECTION && kind != Q_DERIVED) return nullptr;
    const tal_t* row = q_slot(v, Q_PROJ_ROW); // the same slot in both
    return row ? reinterpret_cast<const q_op_row*>(row->i64) : nullptr;
}

q_iter_id q_fn_iter(const tal_t* v) {
    const q_carrier_kind kind = q_carrier(v);
    if (kind == Q_ITERATOR) return q_iter_id(q_slot(v, 0)->i64);
    if (kind == Q_DERIVED) return q_iter_id(q_slot(v, Q_DERIV_ITER)->i64);
    return Q_NO_ITER;
}

void q_lambda_set_name(tal_t* lambda, std::string_view name) {
    // A lambda that has a name keeps it, and its inner lambdas are not visited again.
    if (q_carrier(lambda) != Q_LAMBDA || q_slot(lambda, Q_LAM_NAME) || name.empty()) return;
    ref text = tal_charv(name);
    if (text.failed()) return;
    tal_data<tal_t*>(lambda)[Q_LAM_NAME] = text.detach();
    std::string inner(name);
    name_inner(q_slot(lambda, Q_LAM_BODY), inner);
}

int64_t q_line_number(int64_t first, std::span<const int64_t> gaps, int64_t k) {
    return first + k + (std::upper_bound(gaps.begin(), gaps.end(), k) - gaps.begin());
}

void q_lambda_set_origin(tal_t* lambda, int64_t file, int64_t line, std::span<const int64_t> gaps) {
    // The file slot also tells that an origin was set, so the first one stays.
    if (q_carrier(lambda) != Q_LAMBDA || q_slot(lambda, Q_LAM_FILE) || file <= 0) return;
    ref f = tal_sym(file), l = tal_i64(line);
    ref left_out = gaps.empty() ? ref() : tal_vec_from_raw(TAL_I64, gaps.data(), int64_t(gaps.size()));
    // Everything is made before a slot is written, so a failure leaves the lambda without an
    // origin rather than with half of one.
    if (f.failed() || l.failed() || left_out.failed()) return;
    tal_data<tal_t*>(lambda)[Q_LAM_GAPS] = left_out.detach();
    tal_data<tal_t*>(lambda)[Q_LAM_FILE] = f.detach();
    tal_data<tal_t*>(lambda)[Q_LAM_LINE] = l.detach();
}

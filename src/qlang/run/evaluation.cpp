// Running lowered trees: names, blocks, lists, control, signals. Calls stand in call.cpp, numbers in
// plain_numbers.cpp, assignment in assign.cpp.
#include "qlang/behaviour/dollar.h"
#include "qlang/behaviour/number_items.h"
#include "qlang/run/call.h"
#include "qlang/run/debugger.h"
#include "qlang/run/lambda.h"
#include "qlang/run/nodes.h"
#include "qlang/run/quick_words.h"
#include "qlang/values/items.h"
#include "qlang/values/text_lists.h"
#include "vec/sym.h"

namespace {

// Errors that arise at a node pass through here, so that q_works hears of the node first. An error
// that a child returned is handed on as it is.
val failed(const q_node& self, ref error) { return q_works(self), val(std::move(error)); }
val error(const q_node& self, q_err_kind kind) { return failed(self, q_err(kind)); }
// A value that only now turns out to be an error.
val checked(const q_node& self, ref value) {
    return value.failed() ? failed(self, std::move(value)) : val(std::move(value));
}

// The truth of a condition. When it has none, or failed, the answer is false and `v` says why.
[[gnu::noinline]] bool truth_of_value(const q_node& condition, val& v) {
    if (v.failed()) return false;
    bool yes = false;
    ref boxed = std::move(v).box();
    if (failure problem = q_truth_err(boxed, &yes)) v = failed(condition, std::move(problem));
    return yes;
}

// Runs a condition; `v` as above.
inline bool holds(const q_node& condition, tal_t** locals, val& v) {
    // The quick test answers 0 or 1, or something negative when it cannot tell; then the condition
    // is run in full.
    if (condition.test) {
        if (int quick = condition.test(condition, locals); quick >= 0) return quick;
    }
    const q_out answer = q_run_out(condition, locals);
    // Booleans and longs are judged without a box. Other kinds go to q_truth_err, which may find
    // that they have no truth.
    if (answer.word == val::b8 || answer.word == val::i64) return answer.payload != 0;
    v = val(answer);
    return truth_of_value(condition, v);
}

// Statements for what they do; false when one failed, with `v` its error.
inline bool run_all(const q_node* const* statements, int n, tal_t** locals, val& v) {
    for (const q_node* const* end = statements + n; statements != end; ++statements) {
        q_out out = q_run(**statements, locals);
        // A plain result owns nothing and can be dropped as it is. Only a boxed one is wrapped,
        // which releases it and shows whether it failed.
        if (__builtin_expect(out.word >= val::boxed, 0)) {
            val answer(out);
            if (answer.failed()) return v = std::move(answer), false;
        }
    }
    return true;
}

// ---- names ----

// `d.year`: a temporal field of the value before the last dot.
std::optional<ref> dot_cast(int64_t name) {
    // Splits at the last dot: `a.b.year` asks for the field `year` of the variable `a.b`. A name
    // without a dot, or with its only dot at the start or the last one at the end, is none of
    // these.
    std::string_view text = tal_sym_text(name);
    size_t dot = text.rfind('.');
    if (dot == std::string_view::npos || dot == 0 || dot + 1 == text.size()) return std::nullopt;
    const std::optional<ref> known = q_env_resolve(tal_sym_intern(text.substr(0, dot)));
    if (!known) return std::nullopt;
    const ref& value = *known;
    if (value.failed() || value->type == TAL_DICT || q_carrier(value) == Q_VIEW) return std::nullopt;
    ref field = tal_sym(tal_sym_intern(text.substr(dot + 1)));
    ref answer = q_dollar(field, value); // not applied as a verb: a failure is none that the debugger should see
    // Atoms have the negative type of their vectors, so both are judged alike. For a temporal
    // value a failure is the answer, unless it is a name error. For other values each failure is
    // dropped, and the caller goes on to report the whole name.
    int type = std::abs(value->type);
    // What is no field either is told by its whole name.
    if (answer.failed() && (!(type >= TAL_TIMESTAMP && type <= TAL_TIME) || q_err_is(answer, Q_ERR_NAME)))
        return std::nullopt;
    return answer;
}

// The order decides which meaning wins: a variable, then what q_env_on.fact knows, then a name
// without a dot from q_env_dotq, then a field of a temporal value. A view is answered by its
// value, not by itself. When nothing fits, the error carries the full name.
ref variable(int64_t name) {
    std::optional<ref> value = q_env_resolve(name);
    if (value) return q_carrier(*value) == Q_VIEW ? q_view_value(std::move(*value)) : std::move(*value);
    std::string_view text = tal_sym_text(name);
    if ((value = q_env_on.fact ? q_env_on.fact(name) : std::nullopt)) return std::move(*value);
    if (text.find('.') == std::string_view::npos) {
        if (tal_t* found = q_env_dotq(name)) return share(found);
    }
    if ((value = dot_cast(name))) return std::move(*value);
    return q_err_name(text);
}

} // namespace

ref q_name_value(int64_t name, const q_op_row** row) {
    if (row) *row = nullptr;
    // Built-in words win over variables, whichever number of arguments they are registered for.
    // `row` is filled only for a word and is null for a variable.
    tal_t* word = q_registry_lookup(name, 1);
    if (!word) word = q_registry_lookup(name, 2);
    if (!word) return variable(name);
    if (row) *row = q_registry_row(name);
    return share(word);
}

namespace run {

q_out constant(const q_node& self, tal_t**) { return val::from(self.value); }
q_out local(const q_node& self, tal_t** locals) { return val::from(locals[self.slot]); }
q_out fail(const q_node& self, tal_t**) { return failed(self, share(self.value)); }
q_out name(const q_node& self, tal_t**) { return checked(self, variable(self.name)); }

q_out global(const q_node& self, tal_t**) {
    // The cell in the node saves the lookup by name. A missing value still goes to variable(), as
    // it may be a fact or a field, and so does a view, which has to be computed. Other function
    // values are shared directly.
    tal_t* value = q_env_cell_get(&self.cell, self.name);
    if (!value || value->type == TAL_QFN)
        return value && q_carrier(value) != Q_VIEW ? val(share(value)) : checked(self, variable(self.name));
    return val::from(value);
}

// Variables come first: there may be a global dictionary d that has `mm`.
bool quick_part_of(const q_node& self, q_out d, val& out) {
    static tal_t* none = nullptr;
    // The cell is looked up again only when the epoch has moved. Absence is remembered too, by
    // pointing the cell to `none`, so that a missing global is not sought on each run.
    if (self.cell.epoch != q_env_epoch) {
        const std::string_view text = tal_sym_text(self.name);
        // For `d.mm` the global looked for is `d`, the text before the first dot.
        if (!q_env_cell_look(&self.cell, tal_sym_intern(text.substr(0, text.find('.')))))
            self.cell = {&none, q_env_epoch}; // until one is made
    }
    const tal_t* const global = self.cell.slot ? *self.cell.slot : nullptr;
    // A dictionary with symbol keys counts only if it has this very key: a global `d` with just
    // `yy` does not stop the cast of a local `d` to `mm`.
    const bool names_parts = global && global->type == TAL_DICT && tal_dict_keys(global)->type == TAL_SYM;
    const bool leads_on = global && (std::abs(global->type) > TAL_TIME || global->attrs & TAL_ATTR_LINK); // to a table
    const bool has_parts = names_parts ? tal_dict_find_sym(global, self.number) >= 0 : leads_on;
    return !has_parts && d.word < val::boxed && quick_cast({val::sym, self.number}, d, out);
}
q_out part_of(const q_node& self, q_out d) {
    val out;
    // When the quick cast declines, the whole name is looked up as a variable, which also yields
    // the error if there is none.
    return quick_part_of(self, look_at(d), out) ? std::move(out) : checked(self, variable(self.name));
}
q_out part_of_local(const q_node& self, tal_t** locals) { return part_of(self, look_at(locals[self.kids[0]->slot])); }

q_out self(const q_node&, tal_t**) { return val(share(q_frame_top()->lambda)); }

// A few plain values of one kind become a vector without their atoms. Nothing for others, which then are in `items`.
static std::optional<ref> plain_vector_of(val* items, int n) {
    // The first item sets the kind and the others must match it: `(1;2;3)` becomes a long vector,
    // while `(1;2b)` is left to the caller.
    const uintptr_t kind = items[0].look().word;
    if (kind >= val::boxed || !middle_for_items[kind]) return std::nullopt;
    if (!std::all_of(items, items + n, [kind](const val& x) { return x.is(val::kind(kind)); })) return std::nullopt;
    // The negated atom type is the type of the vector.
    ref made = tal_column_new(int8_t(-val::type_of(kind)), n);
    for (int i = 0; i < n && !made.failed(); ++i) write_plain(made, i, items[i].look());
    return made;
}

// Up to four items without holes are kept plain on the stack until it is known whether they form a
// vector. Longer lists, and those with holes, are boxed one by one in call_args.
q_out list(const q_node& self, tal_t** locals) {
    int n = self.count;
    constexpr int few = 4;
    if (n && n <= few && !(self.flags & Q_NODE_HOLES)) {
        val values[few];
        // Items run from right to left, so that an assignment in a later item is seen by the
        // earlier ones, and of two failing items the right one is reported.
        for (int i = n - 1; i >= 0; --i) {
            values[i] = q_run(*self.kids[i], locals);
            if (values[i].failed()) return std::move(values[i]);
        }
        if (std::optional<ref> alike = plain_vector_of(values, n)) return checked(self, std::move(*alike));
        tal_t* boxed[few];
        ref kept[few];
        for (int i = 0; i < n; ++i) {
            kept[i] = std::move(values[i]).box();
            boxed[i] = kept[i];
        }
        return checked(self, q_collect(boxed, n));
    }
    call_args items(n);
    if (!items) return error(self, Q_ERR_STACK);
    int holes = 0;
    for (int i = n - 1; i >= 0; --i) {
        const q_node& kid = *self.kids[i];
        if (kid.kind == Q_RUN_HOLE) {
            ++holes;
            // A hole takes up its place, or the items pushed after it would stand at wrong
            // positions.
            items.push(ref());
            continue;
        }
        val v = q_run(kid, locals);
        if (v.failed()) return v;
        items.push(std::move(v).box());
    }
    if (holes == 0) return checked(self, q_collect(items.data(), n));
    if (holes > 8) return error(self, Q_ERR_RANK);
    // `(1;;3)` becomes a projection of the list function with three places, two of them filled.
    return val(q_projection_new(q_registry_list_value(), nullptr, items.data(), n, n));
}

q_out block(const q_node& self, tal_t** locals) {
    val v;
    // The statements before the last run for what they do; the last gives the value. A block
    // therefore needs at least one.
    if (!run_all(self.kids, self.count - 1, locals, v)) return v;
    return q_run(*self.kids[self.count - 1], locals);
}

bool condition(const q_node& self, tal_t** locals, val& why) { return holds(self, locals, why); }
bool truth(const q_node& condition, val& x) {
    const q_out answer = x.look();
    return answer.word == val::b8 || answer.word == val::i64 ? answer.payload != 0 : truth_of_value(condition, x);
}

q_out if_(const q_node& self, tal_t** locals) {
    val v;
    bool yes = holds(*self.kids[0], locals, v);
    // The error in `v` comes either from the condition or from a statement, and is the answer in
    // both cases. Otherwise the answer is null, whether the statements ran or not.
    if (v.failed() || (yes && !run_all(self.kids + 1, self.count - 1, locals, v))) return v;
    return val(tal_null());
}

bool returns(const q_node& self, tal_t** locals, val& v) {
    // The count less two leaves out the condition and the last kid. That one is not run here and
    // is left to the caller when this answers true; on false, `v` tells an error from a condition
    // that does not hold.
    return holds(*self.kids[0], locals, v) && run_all(self.kids + 1, self.count - 2, locals, v);
}

q_out while_(const q_node& self, tal_t** locals) {
    val v;
    if (!holds(*self.kids[0], locals, v)) return v.failed() ? std::move(v) : val(tal_null());
    // The first test stands apart from the loop, so that while_holds can be entered by whoever has
    // already found the condition true.
    return while_holds(self, locals);
}
q_out while_holds(const q_node& self, tal_t** locals) {
    const q_node& condition = *self.kids[0];
    const q_node* const* statements = self.kids + 1;
    const int n = self.count - 1;
    for (val v;;) {
        // Asked at each turn, so that a loop whose statements never fail can still be stopped.
        if (tal_interrupted()) return error(self, Q_ERR_STOP);
        if (!run_all(statements, n, locals, v)) return v;
        if (!holds(condition, locals, v)) return v.failed() ? std::move(v) : val(tal_null());
    }
}

// The count must be an integer atom that is neither null nor negative; zero is allowed and runs
// nothing. The number returned has a meaning only while `why` has not failed.
int64_t turns_of(const q_node& self, tal_t** locals, val& why) {
    ref times = q_run(*self.kids[0], locals).box();
    int64_t n = 0;
    if (times.failed()) why = val(std::move(times));
    else if (!tal_is_atom(times) || tal_atom_is_null(times) || !q_type_strict_i64(times, &n) || n < 0)
        why = error(self, Q_ERR_TYPE);
    return n;
}
q_out do_(const q_node& self, tal_t** locals) {
    val why;
    const int64_t n = turns_of(self, locals, why);
    return why.failed() ? std::move(why) : val(do_times(self, locals, n));
}
q_out do_times(const q_node& self, tal_t** locals, int64_t n) {
    const q_node* const* statements = self.kids + 1;
    const int count = self.count - 1;
    for (val v; n > 0; --n) {
        if (tal_interrupted()) return error(self, Q_ERR_STOP);
        if (!run_all(statements, count, locals, v)) return v;
    }
    return val(tal_null());
}

q_out cond(const q_node& self, tal_t** locals) {
    int i = 0;
    // Kids go in pairs of condition and value, with a last odd one for the else. With five kids
    // the pairs are 0 and 1, 2 and 3, and `i` ends at 4, which is run. With four it ends at 4 too,
    // which is past the last, and the answer is null.
    do {
        val v;
        if (holds(*self.kids[i], locals, v)) return q_run(*self.kids[i + 1], locals);
        if (v.failed()) return v;
        i += 2;
    } while (i + 1 < self.count);
    return i < self.count ? q_run(*self.kids[i], locals) : val(tal_null());
}

q_out signal(const q_node& self, tal_t** locals) { return signalled(self, q_run(*self.kids[0], locals).box()); }
val signalled(const q_node& self, ref x) {
    // An expression that failed by itself keeps its own error instead of being signalled as a
    // text.
    return x.failed() ? val(std::move(x)) : failed(self, error_of_text(std::move(x)));
}
ref error_of_text(ref x) {
    std::string_view text;
    if (x.failed()) return x;
    // Symbols and char vectors can be signalled; a single char is refused although it has a text.
    if (!q_text_of(x, &text, Q_TEXT_SYMBOLS) || x->type == -TAL_CHARV) return q_err(Q_ERR_STYPE);
    // A char vector with no attributes beyond the one for nulls is reused. Otherwise a new one is
    // made from `text`, which may point into `x`, so `x` is moved only where `text` is no longer
    // needed.
    const bool whole = x->type == TAL_CHARV && !(x->attrs & ~TAL_ATTR_HAS_NULLS);
    const ref payload = whole ? std::move(x) : tal_charv(text);
    return payload.failed() ? payload.share() : q_err_signal(Q_ERR_SIGNAL, payload);
}

q_out give_back(const q_node& self, tal_t** locals) {
    ref x = q_run(*self.kids[0], locals).box();
    if (x.failed()) return val(std::move(x));
    // The value leaves in the wrapping that q_returned makes; q_eval frees what q_returned holds
    // once no frame is left.
    return val(q_returned.make(std::move(x)));
}

q_out derive(const q_node& self, tal_t** locals) {
    ref operand = q_run(*self.kids[0], locals).box();
    if (operand.failed()) return val(std::move(operand));
    // The node may know the row already; if not, it is found from the value that the operand
    // turned out to have.
    const q_op_row* row = self.row ? self.row : q_registry_operand_row(operand);
    return checked(self, q_derived_new(q_iter_id(self.slot), operand, row));
}

} // namespace run

constinit thread_local q_evaluation* q_evaluations = nullptr;

// Evaluations nest on each thread as a chain through `before`. What was being worked on at this
// depth is saved as well, since the new tree will overwrite it.
q_evaluation::q_evaluation(tal_t* tree, tal_t* lowered)
    : tree(tree), lowered(lowered), depth(q_frames.depth), outside(q_working[depth]), before(q_evaluations) {
    q_evaluations = this;
}
q_evaluation::~q_evaluation() {
    // Undone at the depth noted at the start, so evaluations must end in the reverse order of
    // their beginning.
    q_evaluations = before;
    q_working[depth] = outside;
}

// Cheap cases come first: a null tree is null, an error is itself, a symbol is looked up, and data
// that is neither a general list nor a symbol vector is its own value. Only what remains is
// lowered and run.
ref q_eval(tal_t* tree) {
    if (!tree) return tal_null();
    if (tree->type == TAL_ERROR) return share(tree);
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    if (tree->type == -TAL_SYM) return q_name_value(tree->i64);
    if (q_type_is_general(tree)) {
        // Trees held as packed texts are turned into plain lists and evaluated again from the
        // start.
        if (std::optional<ref> lists = q_texts_as_lists(tree)) return lists->failed() ? lists->share() : q_eval(*lists);
    }
    if (tree->type != TAL_LIST && tree->type != TAL_SYM) return share(tree);
    q_call_level level;
    if (level.exceeded()) return q_err(Q_ERR_LIMIT);
    // The stack of call values is put back to this point afterwards, because a run that is broken
    // off inside q_catch_full may not have unwound it. Null says that there was nothing to go back
    // to.
    tal_t** top = call_values.top;
    ref answer = q_catch_full([&] {
        ref code = q_lower_tree(tree, q_frames.depth == 0);
        if (code.failed()) return code;
        const q_evaluation here(tree, code);
        ref value = q_run(*q_code_of(code)->statements[0], nullptr).box();
        if (value.failed()) q_dbg_locate(value); // while the nodes are there
        return value;
    });
    if (top) call_values.top = top;
    // Only the outermost evaluation frees these, as frames further out could still be using them.
    if (!q_frames.depth) spares.free(), q_returned.free();
    return answer;
}

ref q_eval_text(std::string_view text) {
    ref tree = q_catch_full([&] { return q_parse(text); });
    // A null tree, which has no error of its own, is told as a parse error.
    if (!tree) return q_err(Q_ERR_PARSE);
    return tree.failed() ? std::move(tree) : q_eval(tree);
}

ref q_eval_statement(std::string_view text, bool* parsed) {
    // Asked for with -1 and put back at the end, also when the statement failed, so that one
    // statement cannot leave its scope to the next.
    int64_t scope = q_env_scope(-1);
    if (parsed) *parsed = true;
    ref answer = q_catch_full([&]() -> ref {
        // Caught on its own, so that a failure while parsing clears `parsed` and one while running
        // does not.
        ref tree = q_catch_full([&] { return q_parse(text); });
        if (!tree || tree.failed()) {
            if (parsed) *parsed = false;
            return tree ? std::move(tree) : q_err(Q_ERR_PARSE);
        }
        // A view is defined from its tree and its text, and must be recognised before q_eval would
        // run the tree.
        if (std::optional<ref> defined = q_view_define(tree, text)) return std::move(*defined);
        ref value = q_eval(tree);
        // `a:5` answers null and not 5, but a failed assignment still answers its error.
        return value.failed() || !q_parse_is_assign(tree) ? std::move(value) : tal_null();
    });
    q_env_scope(scope);
    return answer;
}

// The ways into the evaluator, and what it remembers of an error.
#include "lang/evaluate.h"

#include <algorithm>
#include <new>
#include <stdexcept>
#include <vector>

#include "lang/reader.h"
#include "lang/run_state.h"
#include "vec/dict.h"
#include "vec/sym.h"

// A form is evaluated by lowering it to a function without arguments and applying that. `caught`
// wraps the ways in from outside and puts the call depth and the value stack back when work breaks
// off. The error trace, replaced functions that still run and captured variables that hold
// themselves belong to the thread. The last two gather during nested calls and are cleaned up
// where the outermost evaluation ends. The mark below has the type of an error, so `is_error` is
// true for it as well.
tal_t talric_leaving = [] {
    tal_t mark{};
    mark.type = TAL_ERROR;
    mark.attrs = TAL_ATTR_NOREF;
    return mark;
}();

namespace {

thread_local bool beside = false;

// ---- where an error came from ------------------------------------------------------------------------------

thread_local std::vector<talric_frame> trace;
constexpr size_t longest_trace = 1024;

// Span 0 stands for no known place. Once the trace is full, later frames are dropped and the first
// ones stay.
void note(tal_t* nfo, uint64_t span) {
    if (!span || trace.size() >= longest_trace) return;
    try {
        trace.push_back({share(nfo), span});
    } catch (const std::bad_alloc&) { // what went wrong matters more than where
    }
}

} // namespace

void note_failure(const talric_node& at, tal_t** locals) { note(lambda_of(locals[0]).nfo, at.span); }
void note_failure(const talric_place& at, const tal_t* form) {
    tal_t* nfo = lambda_of(at.locals[0]).nfo;
    note(nfo, tal_nfo_get(nfo, form));
}
size_t talric_trace_length() { return trace.size(); }
void talric_trace_cut(size_t length) { talric_trace_cut(length, trace.size()); }
void talric_trace_cut(size_t from, size_t to) {
    if (from < to) trace.erase(trace.begin() + int64_t(from), trace.begin() + int64_t(to));
}
void talric_trace_add(std::vector<talric_frame> more) {
    std::move(more.begin(), more.end(), std::back_inserter(trace));
}
void tal_clear_error_trace() { trace.clear(); }

ref tal_get_error_trace() {
    ref all = tal_list_new(int64_t(trace.size()));
    for (const talric_frame& f : trace) {
        ref name = f.nfo ? share(tal_items(f.nfo)[0]) : tal_str("<unknown>");
        ref text = f.nfo ? share(tal_items(f.nfo)[1]) : tal_str("");
        all = tal_list_push(std::move(all),
                            tal_list_of(tal_i64(int64_t(f.span)), std::move(name), ref(), std::move(text)));
    }
    return all;
}

// ---- functions that run ------------------------------------------------------------------------------------

static thread_local std::vector<ref> still_running;

// `run_lambda` puts the function in its slot without taking a reference, so one that rebinds its
// own name could free the code it is running. A function found on the value stack is therefore
// kept until the outermost evaluation ends.
void talric_let_go(ref value) {
    if (!value || value->type != TAL_LAMBDA || !call_depth) return;
    if (std::find(call_values.base, call_values.top, value.get()) != call_values.top)
        still_running.push_back(std::move(value));
}

ref talric_words;
tal_t* tal_lang_builtin(const char* name) {
    return talric_words ? tal_dict_probe_sym_borrowed(talric_words, tal_sym_find(name)) : nullptr;
}

// ---- raised values -----------------------------------------------------------------------------------------

static constexpr int64_t raised = -1; // the kind of an error whose payload is no text

ref tal_raise_fn(tal_t* x) {
    ref error = tal_error("domain", nullptr);
    if (error->attrs & TAL_ATTR_NOREF) return error; // there was no memory for it
    error->payload = share(x).detach();
    error->kind = raised;
    return error;
}
bool tal_is_raised(const tal_t* error) { return error->kind == raised; }
// A raised value comes back as it was. Another error becomes a dictionary with its code under
// `name` and its message under `text`.
ref tal_caught_value(const tal_t* error) {
    if (tal_is_raised(error)) return share(error->payload);
    const int64_t names[] = {tal_sym_intern("name"), tal_sym_intern("text")};
    ref parts = tal_list_of(tal_sym(tal_sym_intern(tal_err_code(error))), tal_str(tal_error_msg(error)));
    return parts.failed() ? std::move(parts) : tal_dict_new(tal_vec_from_raw(TAL_SYM, names, 2), std::move(parts));
}

// ---- side by side ------------------------------------------------------------------------------------------

bool tal_is_side_by_side() { return beside; }
side_by_side::side_by_side(bool restricted)
    : was(std::exchange(beside, true)), was_restricted(tal_eval_set_restricted(restricted)) {}
// Both flags go back to what they were, so these objects can nest. Only the outermost frees the
// spares.
side_by_side::~side_by_side() {
    beside = was;
    tal_eval_set_restricted(was_restricted);
    if (was) return;
    spares.free();
}
std::vector<talric_frame> side_by_side::take_trace() {
    const auto start = trace.begin() + int64_t(trace_before);
    std::vector<talric_frame> taken(std::make_move_iterator(start), std::make_move_iterator(trace.end()));
    trace.erase(start, trace.end());
    return taken;
}

// ---- captured variables ------------------------------------------------------------------------------------

// A function's captured variables, each list that is `from` in it replaced by `to`.
static ref with_variables(tal_t* f, tal_t* from, tal_t* to) {
    tal_t* copied = tal_alloc_copy(f);
    if (!copied) return tal_oom();
    ref made(copied);
    talric_lambda& lambda = lambda_of(made);
    if (lambda.home == from) owner(lambda.home) = share(to);
    // The copy may share this list with `f`, so a changed one is built anew: with V replaced by
    // null, [A, V] becomes [A, null].
    if (lambda.outer && std::count(tal_items(lambda.outer), tal_items(lambda.outer) + lambda.outer->len, from)) {
        ref outer = tal_vec_of_len(TAL_LIST, lambda.outer->len);
        if (outer.failed()) return outer;
        for (int64_t i = 0; i < outer->len; ++i) {
            tal_t* list = tal_items(lambda.outer)[i];
            tal_items(outer)[i] = share(list == from ? to : list).detach();
        }
        owner(lambda.outer) = std::move(outer);
    }
    return made;
}

// A function that uses the variables is answered as a marked copy with null wherever their list
// stood; anything else comes back unchanged.
ref talric_at_home(ref value, tal_t* variables) {
    if (value->type != TAL_LAMBDA || (value->attrs & TAL_FN_AT_HOME)) return value;
    const talric_lambda& f = lambda_of(value);
    const bool uses = f.home == variables ||
                      (f.outer && std::count(tal_items(f.outer), tal_items(f.outer) + f.outer->len, variables));
    if (!uses) return value;
    ref made = with_variables(value, variables, nullptr);
    if (!made.failed()) made->attrs |= TAL_FN_AT_HOME;
    return made;
}

// Fills the gaps in a copy. `f` must have been marked by `talric_at_home` for these same
// variables, because each null is taken for a gap.
ref talric_from_home(tal_t* f, tal_t* variables) {
    ref made = with_variables(f, nullptr, variables);
    if (!made.failed()) made->attrs &= uint8_t(~TAL_FN_AT_HOME);
    return made;
}

// How often a value refers to the variables, through what it alone holds. Below zero when somebody else holds a part of
// that, or when it is too much to look at.
static int64_t references_to(const tal_t* variables, const tal_t* x, int depth) {
    constexpr int64_t outside = INT32_MIN;
    if (!x || x->type < 0 || tal_is_vector(x) || (x->attrs & TAL_ATTR_NOREF)) return 0;
    // What is not looked into counts as zero. A reference missed that way makes `is_forgotten` say
    // no, so the variables are kept rather than emptied too early.
    if (x->type != TAL_LAMBDA && x->type != TAL_LIST && x->type != TAL_DICT) return 0;
    if (depth > 8 || x->rc != 1 || tal_is_slice(x) || (x->type != TAL_LAMBDA && x->len > 64)) return outside;
    int64_t found = 0;
    if (x->type == TAL_LAMBDA) {
        const talric_lambda& f = lambda_of(const_cast<tal_t*>(x));
        found += f.home == variables;
        for (int64_t i = 0; f.outer && i < f.outer->len; ++i) found += tal_items(f.outer)[i] == variables;
        return found;
    }
    for (int64_t i = 0; i < x->len && found >= 0; ++i) found += references_to(variables, tal_items(x)[i], depth + 1);
    return found;
}

// Variables that outlived their call and that functions among them use: a dictionary of functions that use the
// dictionary, for example. Nobody else may hold them one day.
static thread_local std::vector<ref> outliving;
static thread_local size_t sweep_at = 1024;

// Emptying the slots breaks the circle, as the functions in them let go of the list. The caller
// must hold a reference, or the list could die during the loop.
static void forget(tal_t* variables) {
    for (int64_t i = 0; i < variables->len; ++i) owner(tal_items(variables)[i]) = ref();
}

// True once only they hold themselves, beside whoever asks.
static bool is_forgotten(const tal_t* variables, int64_t* inside) {
    *inside = 0;
    for (int64_t i = 0; i < variables->len && *inside >= 0; ++i)
        *inside += references_to(variables, tal_items(variables)[i], 0);
    // One reference is the asker's and the rest must come from inside. A dictionary of two
    // functions that use the list gives 2 inside and a count of 3, so it is forgotten. If a global
    // also holds one of the functions, the number inside falls below zero and the answer is no.
    return *inside == variables->rc - 1;
}

// Takes over the caller's reference; if it is the only one, the list dies here. With 0 inside, no
// circle was found and counting references is enough. Any other number, also one below zero, puts
// the list aside for `sweep_variables`.
void talric_leave_home(tal_t* variables) {
    const ref held(variables);
    if (variables->rc == 1) return;
    int64_t inside;
    if (is_forgotten(variables, &inside)) forget(variables);
    else if (inside) outliving.push_back(held.share());
}

static void sweep_variables() {
    std::erase_if(outliving, [](const ref& variables) {
        int64_t inside;
        if (!is_forgotten(variables, &inside)) return false;
        forget(variables);
        return true;
    });
    // Waiting until the list has doubled keeps sweeps rare: with 3,000 left the next comes at
    // 6,000, with 100 left at 1,024.
    sweep_at = std::max<size_t>(1024, 2 * outliving.size());
}
// Empties each list without asking who still holds it, so a function that lives on finds its
// captured variables gone.
void talric_forget_variables() {
    for (const ref& variables : outliving) forget(variables);
    outliving.clear();
}

// ---- entry -------------------------------------------------------------------------------------------------

// Where a call ends nothing may fail any more: what it leaves behind has its place before.
static void make_room() {
    constexpr size_t more = 1024;
    if (outliving.capacity() - outliving.size() < more) outliving.reserve(2 * (outliving.size() + more));
    still_running.reserve(more);
}

template <class F>
static ref caught(F&& work) { // also what ends between two words
    // An exception skips the lines of `run_lambda` that restore these two, so they are saved here.
    const int depth = call_depth;
    tal_t** const top = call_values.top;
    ref answer = or_no_memory(work);
    call_depth = depth;
    if (top) call_values.top = top;
    return answer;
}

// `nfo` says where in its text a form stands that a reader gave.
static ref tal_eval_form(tal_t* form, tal_t* nfo) {
    if (!form || tal_is_error(form)) return share(form);
    ref answer = caught([&] {
        if (!call_depth) make_room();
        const ref code = lower_form(form, nfo);
        return code.failed() ? code.share() : apply_value(code, nullptr, 0).box();
    });
    // Further in, calls around this one may still run what `still_running` keeps, so only the
    // outermost evaluation goes on to clean up.
    if (call_depth) return answer;
    still_running.clear();
    spares.free();
    if (outliving.size() >= sweep_at) sweep_variables();
    return answer;
}

ref tal_eval(tal_t* form) {
    // What stands for itself needs no code.
    if (form && form->type != TAL_LIST && form->type != -TAL_SYM) return share(form);
    return tal_eval_form(form, nullptr);
}

ref tal_eval_at(const talric_place& place, tal_t* form) {
    if (form->type != TAL_LIST && form->type != -TAL_SYM) return share(form);
    // Only lowering is guarded here. What is thrown while the code runs passes on to the
    // evaluation around it.
    const ref code = or_no_memory([&] { return lower_at(place, form); });
    return code.failed() ? code.share() : apply_value(code, nullptr, 0).box();
}

ref tal_make_lambda(tal_t* parameters, tal_t* body) {
    if (body->type != TAL_LIST) return tal_error("type", nullptr);
    // The word itself stands at the head and not its name, so binding `fn` to something else does
    // not change what is made.
    ref form = tal_list_append(tal_list_new(body->len + 2), tal_lang_builtin("fn"));
    form = tal_list_append(std::move(form), parameters);
    for (tal_t* part : items<tal_t*>(body)) form = tal_list_append(std::move(form), part);
    return form.failed() ? std::move(form) : tal_eval(form);
}

// A text that is damaged says where.
static ref evaluate_read(ref form, ref nfo) {
    if (!form.failed()) return nfo.failed() ? std::move(nfo) : tal_eval_form(form, nfo);
    if (nfo && !nfo.failed() && tal_items(nfo)[3]->len) note(nfo, uint64_t(tal_data<int64_t>(tal_items(nfo)[3])[0]));
    return form;
}
ref tal_eval_text(std::string_view text, std::string_view name) {
    return caught([&] {
        ref nfo, form = tal_parse_with_nfo(text, name, &nfo);
        return evaluate_read(std::move(form), std::move(nfo));
    });
}
ref tal_eval_next(talric_reader& reader) {
    return caught([&] {
        // Reading has a statement of its own because `take_nfo` must come after it, and the order
        // in which arguments are evaluated is not fixed.
        ref form = reader.next();
        return evaluate_read(std::move(form), reader.take_nfo());
    });
}
ref tal_eval_str(std::string_view text) {
    // The other ways in add to the trace that is there; this one starts it afresh.
    tal_clear_error_trace();
    return tal_eval_text(text, "repl");
}

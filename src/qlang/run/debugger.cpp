// Every failure passes `observe`, which takes the snapshot the first time that it sees an error, and opens the prompt
// where that is asked for. What the user answers there takes the place of the failed expression's value.
#include "qlang/run/debugger.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "qlang/run/call.h"
#include "qlang/run/computed.h"
#include "qlang/run/lambda.h"
#include "qlang/run/places.h"
#include "qlang/run/run_text.h"
#include "qlang/show/console.h"
#include "qlang/show/value_text.h"
#include "qlang/text/parse.h"
#include "qlang/values/items.h"
#include "qlang/values/settings.h"
#include "runtime/embedded.h"
#include "runtime/time_limit.h"
#include "vec/sym.h"

namespace {

struct statement {
    std::string_view text;
    int64_t file = -1, line = 0;
    std::span<const int64_t> gaps;
    q_dbg_mode mode = Q_DBG_OFF;
    int traps = 0;
    const q_evaluation* outside = nullptr;   // what was being evaluated when it began
    bool untold = false;                     // the same of `q_dbg_untold`
    std::shared_ptr<const std::string> kept; // the text, once a snapshot needs it for longer
};

// Calls of one lambda, each by the one before, and the node of the innermost that was at work.
struct calls {
    ref lambda;
    const q_node* node = nullptr;
    int last = 0, times = 0; // the number of the innermost
};

struct snapshot {
    uint64_t error = 0;        // the serial number: an address may be that of a later error
    std::vector<calls> frames; // outermost first
    ref tree, lowered;         // the statement's, which runs outside all functions
    const q_node* node = nullptr;
    std::vector<ref> phrases; // of queries that failed with it
    ref fn;
    std::vector<ref> args;
    statement at;
    std::vector<int64_t> gaps; // of the statement
    bool seen = false, reported = false;

    void clear() {
        error = 0;
        frames.clear(); // its room stays: a trap may catch a million errors
        for (ref* value : {&tree, &lowered, &fn}) *value = ref();
        node = nullptr;
        phrases.clear();
        args.clear();
        gaps.clear();
        at = {};
        seen = reported = false;
    }
};

std::vector<statement> statements;
snapshot last;
q_dbg_reader reader = nullptr;
bool attended = false;     // by somebody who reads what the prompt says
bool way_out_told = false; // to them

int first_frame = 0; // that is shown

// The prompt: how many are open, the frame it looks at, the frames when it opened.
int prompts = 0, cursor = 0, prompt_frames = 0;

constexpr size_t kept_frames = 64, kept_args = 8, kept_phrases = 8, shown_text = 2000;

statement& current() {
    static statement outside;
    return statements.empty() ? outside : statements.back();
}

// Frame numbers of the lambdas in progress, outermost first.
std::vector<int> live_frames() {
    std::vector<int> live;
    for (int i = first_frame, n = q_frame_depth(); i < n; ++i) {
        if (q_frame* f = q_frame_at(i); f && f->lambda) live.push_back(i);
    }
    return live;
}

// The node at work in a frame, or outside all of them: not that of a text which is evaluated there.
const q_node* working(int depth, const q_evaluation* until = nullptr) {
    const q_node* node = q_working[depth];
    for (const q_evaluation* e = q_evaluations; e && e != until; e = e->before)
        if (e->depth == depth) node = e->outside;
    return q_stand_in::original_of(node);
}

void add_calls(int first, std::vector<calls>* out) {
    for (int i = first, number = 0, depth = q_frame_depth(); i < depth; ++i) {
        tal_t* lambda = q_frame_at(i)->lambda;
        if (!lambda) continue;
        if (out->empty() || out->back().lambda.get() != lambda) {
            if (out->size() == kept_frames) break;
            out->push_back({share(lambda)});
        }
        calls& c = out->back();
        c.node = working(i + 1);
        c.last = ++number;
        ++c.times;
    }
}

// What the statement's own text is evaluated by; null before and after.
const q_evaluation* outermost_of(const statement& s) {
    const q_evaluation* found = nullptr;
    for (const q_evaluation* e = q_evaluations; e && e != s.outside; e = e->before) found = e;
    return found;
}

void keep_args(tal_t* fn, tal_t** args, int64_t n) {
    if (!fn) return;
    last.fn = share(fn);
    for (int64_t i = 0; i < n && last.args.size() < last.args.capacity(); ++i) last.args.push_back(share(args[i]));
}

void take_snapshot(const tal_t* error, tal_t* fn, tal_t** args, int64_t n) {
    last.clear();
    if (q_dbg_untold) return;
    last.error = q_err_serial(error);
    try {
        last.args.reserve(kept_args);
        add_calls(prompts ? std::max(first_frame, prompt_frames) : first_frame, &last.frames); // others failed before
        keep_args(fn, args, n);
        statement& now = current();
        if (!now.kept) now.kept = std::make_shared<const std::string>(now.text);
        if (const q_evaluation* e = outermost_of(now)) {
            last.tree = share(e->tree);
            last.lowered = share(e->lowered);
            last.node = working(e->depth, e);
        }
        last.at = now;
        last.at.text = *now.kept;
        last.gaps.assign(now.gaps.begin(), now.gaps.end());
        last.at.gaps = last.gaps;
    } catch (const std::bad_alloc&) { // whoever puts things back after an error must hear of the error itself
    }
}

// ---- text ----

std::string origin_text(int64_t file, int64_t line) {
    if (file < 0) return "";
    return std::string(tal_sym_text(file)) + ":" + std::to_string(line) + ": ";
}

std::string frame_head(int number, bool marked) { return (marked ? ">>[" : "  [") + std::to_string(number) + "]  "; }

std::string lambda_line(int number, const calls& c, std::span<const ref> phrases, bool marked = false) {
    std::string out = frame_head(number, marked);
    tal_t* lambda = c.lambda;
    tal_t *name = q_slot(lambda, Q_LAM_NAME), *source = q_slot(lambda, Q_LAM_SOURCE);
    tal_t *file = q_slot(lambda, Q_LAM_FILE), *line = q_slot(lambda, Q_LAM_LINE), *gaps = q_slot(lambda, Q_LAM_GAPS);
    std::string_view text = "{}";
    if (source) q_text_of(source, &text);
    int64_t row;
    const std::string shown = q_text_with_mark(text, q_place_in_lambda(lambda, c.node, phrases), &row);
    const std::span<const int64_t> left_out = gaps ? items<int64_t>(gaps) : std::span<int64_t>();
    if (file) out += origin_text(file->i64, line ? q_line_number(line->i64, left_out, row) : 0);
    if (name && q_text_of(name, &text) && !text.ends_with('@'))
        out.append(text.substr(text.rfind('.') + 1)).append(":");
    return out + shown + (c.times > 1 ? " / " + std::to_string(c.times) + " times" : "");
}

std::string statement_line(const statement& at, size_t place, bool marked = false) {
    int64_t row;
    const std::string shown = q_text_with_mark(at.text, place, &row);
    return frame_head(0, marked) + origin_text(at.file, q_line_number(at.line, at.gaps, row)) + shown;
}

// Whether the program brought it: its names and steps mean nothing to whoever called it.
bool is_ours(tal_t* lambda) {
    if (const tal_t* file = q_slot(lambda, Q_LAM_FILE)) {
        return std::any_of(embedded_files, embedded_files + embedded_file_count,
                           [&](const auto& stored) { return tal_sym_text(file->i64) == stored.name; });
    }
    constexpr std::string_view spaces[] = {".q.", ".Q.", ".h.", ".j.", ".help."}; // defined at the start
    std::string_view name;
    return q_text_of(q_slot(lambda, Q_LAM_NAME), &name) &&
           std::any_of(std::begin(spaces), std::end(spaces), [&](auto space) { return name.starts_with(space); });
}

std::string function_line(const calls& c, int below = 0) { return lambda_line(c.last + below, c, last.phrases); }
std::string snapshot_statement() {
    return statement_line(last.at,
                          q_place_in_statement(last.at.text, last.tree, last.lowered, last.node, last.phrases));
}

std::string error_line(const tal_t* error) {
    std::string_view text = q_err_text(error);
    std::string line = "'" + q_text_beginning(text.empty() ? "eval" : text, shown_text);
    // A connection or file says why it failed, which code that traps it need not know.
    constexpr std::string_view telling[] = {"io",     "os",     "conn",    "access", "csv",  "parse",    "assign",
                                            "option", "duckdb", "corrupt", "schema", "cast", "mismatch", "loop"};
    const std::string_view why = tal_error_msg(error);
    const bool tells = std::find(std::begin(telling), std::end(telling), text) != std::end(telling) ||
                       why.starts_with("line ") || why.starts_with("record ") || why.starts_with("column") ||
                       why.starts_with("file ") || why.starts_with("handle ");
    if (tells && !why.empty()) line.append(": ").append(why);
    return line;
}

// ---- the prompt ----

// Names mean what they do in the frame that the cursor stands on. Answers the view before.
int look_there() {
    const std::vector<int> live = live_frames();
    return q_frame_view(cursor >= int(live.size()) ? -1 : cursor == 0 ? -2 : live[cursor - 1]);
}

ref evaluate_there(std::string_view text) {
    q_dbg_statement scope(text, Q_DBG_CALLS);
    const int before = look_there();
    ref answer = q_eval_text(text);
    q_frame_view(before);
    return answer;
}

std::string live_statement(bool marked) {
    return statement_line(prompts && last.error ? last.at : current(), std::string::npos, marked);
}
std::string live_line(const std::vector<int>& live, int number, bool marked) {
    if (number > 0 && number <= int(live.size())) {
        const int frame = live[number - 1];
        return lambda_line(number, {share(q_frame_at(frame)->lambda), working(frame + 1)}, {}, marked);
    }
    return live_statement(marked);
}

void print_banner(const tal_t* error) {
    std::vector<int> live = live_frames();
    if (error) q_console_report(error_line(error));
    q_console_report(live_line(live, cursor, false));
}

// The console's, whose namespace may change meanwhile.
std::string prompt_now() {
    const std::string prompt = q_prompt();
    return prompt.empty() ? prompt : prompt + std::string(prompts, ')');
}

// The place of the innermost function that is the user's own; 0 outside all.
int own_frame() {
    const std::vector<int> live = live_frames();
    size_t n = live.size();
    while (n && is_ours(q_frame_at(live[n - 1])->lambda)) --n;
    return int(n);
}

// The value that takes the failed expression's place; nothing when the user gave up.
std::optional<ref> ask(const tal_t* error) {
    const q_for_now typed_here(q_parse_origin, {}); // in no script
    const tal_time_out nobody_hurries;
    const q_for_now one_more(prompts, prompts + 1);
    const q_for_now frames(prompt_frames, q_frame_depth());
    const q_for_now looking(cursor, own_frame());
    print_banner(error);
    if (attended && !std::exchange(way_out_told, true)) q_console_report("\\ leads out of the function");
    std::optional<ref> answer;
    for (std::string line; reader(prompt_now(), &line);) {
        if (line.empty()) continue;
        if (line == "\\") break;
        if (line == "&") {
            print_banner(error);
        } else if (line == "`" || line == ".") {
            cursor += line == "`" ? -(cursor > 0) : cursor < int(live_frames().size());
            print_banner(nullptr);
        } else if (line == ":") {
            answer = tal_null();
            break;
        } else if (line[0] == ':') {
            answer = evaluate_there(std::string_view(line).substr(1));
            if (!answer->failed()) break;
            q_console_report(error_line(*answer));
            answer.reset();
        } else if (line[0] == '\'') {
            answer = evaluate_there(line);
            if (answer->failed()) break;
            answer.reset();
        } else {
            const int before = look_there();
            q_ctx_run_debug_line(line);
            q_frame_view(before);
        }
    }
    return answer;
}

} // namespace

bool q_dbg_may_suspend() { return reader && (attended || q_setting.error_trap == 1); }

namespace {

// Where calls are nested too deeply, there is no room for a prompt to do anything.
bool suspends(const tal_t* error) {
    if (q_call_level::leaves_no_room() || q_depth::leaves_no_room() || q_frame_depth() > q_frame_limit - 100)
        return false;
    const bool stopped = q_err_is(error, Q_ERR_STOP) || tal_interrupted(); // whatever the engine calls it then
    if (!q_dbg_may_suspend()) return false;
    return current().mode != Q_DBG_OFF && !current().traps && !stopped && !q_err_memory_ended(error);
}

// An error is looked at once, where it first appears.
ref observe(ref error, tal_t* fn, tal_t** args, int64_t n) {
    if (!error.failed() || q_err_is(error, Q_ERR_RETURN)) return error;
    if (q_dbg_untold && q_err_is(error, Q_ERR_SIGNAL)) return error;
    if (q_err_class(error) == "cancel") error = q_err(Q_ERR_STOP); // what the engine calls an interrupt
    uint64_t serial = q_err_serial(error);
    if (!serial) { // the one "oom" that all share: from here on it is told apart, as small things mostly still fit
        error = tal_error("oom", nullptr);
        serial = q_err_serial(error);
    }
    if (serial && serial == last.error && last.seen) return error;
    if (q_err_memory_ended(error)) n = 0; // results so far would stay, and be in the way of whatever is tried next
    if (serial && serial == last.error) keep_args(fn, args, n);
    else take_snapshot(error, fn, args, n);
    if (q_dbg_waits) return error;
    last.seen = true;
    if (last.frames.empty() || !suspends(error)) return error;
    if (std::optional<ref> instead = ask(error)) {
        if (!instead->failed()) q_dbg_snapshot_clear();
        return std::move(*instead);
    }
    if (last.error != serial) take_snapshot(error, fn, args, n);
    last.seen = last.reported = true;
    return error;
}

} // namespace

ref q_dbg_filter(ref error, tal_t* fn, tal_t** args, int64_t n) { return observe(std::move(error), fn, args, n); }
ref q_dbg_lambda_filter(ref error) { return observe(std::move(error), nullptr, nullptr, 0); }

void q_dbg_locate(const tal_t* error) {
    if (const uint64_t serial = q_err_serial(error); !serial || serial != last.error)
        take_snapshot(error, nullptr, nullptr, 0);
}

void q_dbg_locate_phrase(const tal_t* error, tal_t* phrase) {
    q_dbg_locate(error);
    if (last.phrases.size() < kept_phrases) last.phrases.push_back(share(phrase));
}

std::optional<ref> q_dbg_load_filter(const tal_t* error) {
    if (current().mode != Q_DBG_STATEMENTS || !suspends(error) || q_err_is(error, Q_ERR_RETURN)) return std::nullopt;
    if (last.reported && last.error == q_err_serial(error)) return std::nullopt;
    std::optional<ref> instead = ask(error);
    if (!instead) {
        q_dbg_locate(error);
        last.reported = true;
    }
    return instead;
}

q_dbg_statement::q_dbg_statement(std::string_view text, q_dbg_mode mode, const q_parse_place& place) {
    statement s{text, place.file ? place.file : -1, place.line, place.gaps, mode, 0, q_evaluations};
    if (mode == Q_DBG_INHERIT) {
        s.mode = current().mode == Q_DBG_OFF ? Q_DBG_OFF : Q_DBG_STATEMENTS;
        s.traps = current().traps;
    }
    if (!prompts && statements.empty()) q_dbg_snapshot_clear();
    s.untold = std::exchange(q_dbg_untold, false);
    statements.push_back(std::move(s));
}
q_dbg_statement::~q_dbg_statement() {
    q_dbg_untold = statements.back().untold;
    statements.pop_back();
}

q_dbg_outside::q_dbg_outside() : before(std::exchange(first_frame, q_frame_depth())) {}
q_dbg_outside::~q_dbg_outside() { first_frame = before; }

int64_t q_dbg_statement_origin(int64_t* line) {
    *line = current().line;
    return current().file;
}

q_dbg_trap::q_dbg_trap() : context(q_env_ctx()) { ++current().traps; }
q_dbg_trap::~q_dbg_trap() { --current().traps; }
ref q_dbg_trap::caught(ref result) {
    if (result.failed() && !q_err_is(result, Q_ERR_RETURN)) q_env_ctx_set(context);
    return result;
}

void q_dbg_set_reader(q_dbg_reader r, bool by_somebody) {
    reader = r;
    attended = by_somebody;
}
int q_dbg_prompt_frames() { return prompt_frames; }
void q_dbg_snapshot_clear() { last.clear(); }

void q_dbg_reset() {
    last.clear();
    q_dbg_untold = false;
    q_places_forget();
    statements.clear();
    reader = nullptr;
    prompts = cursor = prompt_frames = first_frame = 0;
    spares.free();
    q_returned.free();
}

namespace {
std::string trace(const tal_t* error, size_t most_calls) {
    std::vector<std::string> lines{error_line(error)};
    const bool known = last.error && last.error == q_err_serial(error);
    for (size_t i = known ? last.frames.size() : 0; i-- > 0 && lines.size() <= most_calls;) // innermost first
        if (!is_ours(last.frames[i].lambda)) lines.push_back(function_line(last.frames[i]));
    if (known && !last.at.text.empty()) lines.push_back(snapshot_statement());
    if (!known && !current().text.empty()) lines.push_back(statement_line(current(), std::string::npos));
    std::string out;
    for (const std::string& line : lines) out.append(out.empty() ? "" : "\n").append(line);
    return out;
}
} // namespace

std::string q_dbg_trace(const tal_t* error) { return trace(error, kept_frames); }
std::string q_dbg_brief(const tal_t* error) { return q_text_beginning(trace(error, 3), 500); }

bool q_dbg_reported(const tal_t* error) { return last.reported && last.error == q_err_serial(error); }

std::optional<ref> q_dbg_self() {
    for (int i = q_frame_depth(); i-- > 0;) {
        if (q_frame* f = q_frame_at(i); f && f->lambda) return share(f->lambda);
    }
    return std::nullopt;
}
std::optional<ref> q_dbg_zex() {
    if (!last.fn) return std::nullopt;
    return last.fn.share();
}
std::optional<ref> q_dbg_zey() {
    if (!last.fn) return std::nullopt;
    ref list = tal_list_new(int64_t(last.args.size()));
    for (const ref& arg : last.args) list = tal_list_append(std::move(list), arg ? arg.get() : &__tal_null);
    return list;
}

// ---- words ----

namespace {

// The snapshot's frames as the handler of a trap sees them, the trap itself below them.
ref backtrace(const char* trap) {
    std::vector<std::string> lines;
    for (size_t i = last.frames.size(); i-- > 0;) lines.push_back(function_line(last.frames[i], 1));
    lines.push_back(std::string("  [1]  (") + trap + ")");
    lines.push_back(last.error ? snapshot_statement() : statement_line(current(), std::string::npos));
    ref list = tal_list_new(int64_t(lines.size()));
    for (const std::string& line : lines) list = tal_list_push(std::move(list), tal_charv(line));
    return list;
}

ref trap_with_trace(tal_t** args, int64_t n, bool dot) {
    if (n != 3) return q_err(Q_ERR_RANK);
    ref result;
    {
        q_dbg_trap trap;
        const q_for_now told(q_dbg_untold, false);
        result = trap.caught(dot ? q_apply_list(args[0], args[1]) : q_apply(args[0], args + 1, 1));
    }
    if (!result.failed() || q_err_is(result, Q_ERR_RETURN)) return result;
    tal_t* payload = q_err_payload(result);
    ref value = payload ? share(payload) : tal_charv(q_err_text(result));
    const bool tells = q_fn_rank(args[2]) != 1;
    ref lines = tells ? backtrace(dot ? ".Q.trpd" : ".Q.trp") : ref();
    if (lines.failed()) return lines;
    q_dbg_snapshot_clear();
    return tells ? q_apply2(args[2], value, lines) : q_apply1(args[2], value);
}

} // namespace

ref q_dbg_trp_fn(tal_t** args, int64_t n) { return trap_with_trace(args, n, false); }
ref q_dbg_trpd_fn(tal_t** args, int64_t n) { return trap_with_trace(args, n, true); }
ref q_dbg_trp_dot(tal_t* x) {
    if (!x || x->type != TAL_LIST || x->len != 3) return q_err(Q_ERR_TYPE);
    return trap_with_trace(tal_items(x), 3, true);
}

ref q_dbg_bt_fn(tal_t**, int64_t) {
    const auto show = [](std::string line) { q_console_write(q_fmt_printable(std::move(line), true), true); };
    std::vector<calls> live;
    add_calls(first_frame, &live);
    for (; !live.empty(); live.pop_back()) {
        const calls& c = live.back();
        const bool is_here = prompts && cursor <= c.last && cursor > c.last - c.times;
        show(lambda_line(is_here ? cursor : c.last, c, {}, is_here));
    }
    show(live_statement(prompts && cursor == 0));
    return tal_null();
}

ref q_dbg_sbt_fn(tal_t* x) {
    if (!is_collection(x)) return q_err(Q_ERR_TYPE);
    std::string out;
    for (int64_t i = 0; x->type == TAL_LIST && i < x->len; ++i) {
        const tal_t* line = tal_items(x)[i];
        if (line && line->type == TAL_CHARV) out.append(chars_of(line)).append("\n");
    }
    return tal_charv(out);
}

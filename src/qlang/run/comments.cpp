/*
 * Gathers comment lines while a script runs and queues each block with the name or file it
 * documents. Lines build up in `comment`, a statement moves them to `pending`, and the first
 * variable that it assigns takes them into the queue, which is emptied when a statement or script
 * ends. Scripts nest through `running`, so their objects must be destroyed in reverse order of
 * construction.
 */
#include "qlang/run/comments.h"

#include <new>
#include <utility>
#include <vector>

#include "qlang/run/debugger.h"
#include "qlang/values/globals.h"
#include "vec/atom.h"
#include "vec/sym.h"
#include "vec/vec.h"

namespace {

constexpr size_t longest = 4096;

bool collecting = false, delivering = false;
q_comments* running = nullptr;

struct documented {
    int64_t name; // 0: the file itself
    int64_t space, file, line;
    std::string text;
};
std::vector<documented> queue;

tal_t* receiver(bool of_file) {
    return q_env_peek(tal_sym_intern(of_file ? ".help.register_file" : ".help.register_definition"));
}

bool may_collect() { return collecting && !delivering && !tal_eval_get_restricted(); }

// Every file is announced once without a text, and again when it has one.
void announce_file(int64_t file, std::string_view text) {
    if (file && may_collect() && receiver(true))
        queue.push_back({0, q_env_ctx() ? q_env_ctx() : tal_sym_intern("."), file, 0, std::string(text)});
}

void hand_over(const documented& entry) {
    tal_t* function = receiver(!entry.name);
    if (!function) return;
    const ref held = share(function), file = tal_sym(entry.file), space = tal_sym(entry.space),
              text = tal_charv(entry.text);
    // The trap keeps a failing receiver from opening the prompt; its error is dropped with the
    // result.
    q_dbg_trap quiet;
    if (entry.name) {
        const ref name = tal_sym(entry.name), line = tal_i64(entry.line);
        tal_t* args[] = {name, space, file, line, text};
        (void)q_apply(held, args, 5);
    } else {
        tal_t* args[] = {file, space, text};
        (void)q_apply(held, args, 3);
    }
}

} // namespace

q_comments::q_comments(int64_t in) : outer(running), file(in) {
    announce_file(file, {});
    running = this; // behind what may throw: only a whole one is taken back
}

q_comments::~q_comments() {
    // Must precede the switch: delivery clears the pending comment of `running`, which would
    // otherwise be that of the outer script, whose statement may still be at work.
    q_comment_deliver();
    running = outer;
}

void q_comments::line(std::string_view text) {
    if (!may_collect()) return;
    if (!comment.empty()) comment += '\n';
    // The inner minimum keeps the subtraction from wrapping. With 4090 bytes held, 6 more fit; at
    // 4096 the line break makes it 4097, so nothing is added and the resize cuts the break off.
    comment += text.substr(0, longest - std::min(longest, comment.size()));
    comment.resize(std::min(comment.size(), longest));
}

void q_comments::gap() {
    // Only a block that is parted from what follows describes the file; a statement right below
    // clears `at_head` first and keeps the block for its own definition.
    if (at_head && !comment.empty()) {
        at_head = false;
        announce_file(file, comment);
    }
    comment.clear();
}

void q_comments::statement(int64_t line) {
    at_head = false;
    statement_line = line;
    pending.clear();
    if (comment.empty()) return;
    if (receiver(false)) {
        pending.swap(comment);
        depth = q_frame_depth();
        q_env_on.defined = defined;
        q_env_on.defined_depth = depth;
    }
    comment.clear();
}

// Only the first variable that the statement itself assigns: not those of functions that it calls.
void q_comments::defined(int64_t name, tal_t*) {
    if (!running || running->pending.empty() || running->depth != q_frame_depth()) return;
    int64_t space;
    const int64_t full = q_env_fullname(name, &space);
    // Emptying `pending` here makes a second assignment in the same statement find nothing.
    queue.push_back({full, space, running->file, running->statement_line, std::exchange(running->pending, {})});
    q_env_on.defined = nullptr;
}

void q_comment_collect(bool on) { collecting = on; }

void q_comment_deliver() {
    if (running) running->pending.clear();
    if (queue.empty() || delivering) return;
    delivering = true;
    // The loop owns the entries, so a receiver that resets the queue cannot destroy the one in
    // use.
    for (const documented& entry : std::exchange(queue, {})) {
        try {
            hand_over(entry);
        } catch (const std::bad_alloc&) { // help is all that is missing
        }
    }
    delivering = false;
}

void q_comment_reset() {
    collecting = false;
    queue.clear();
}

// The frames of running calls. A lambda's locals lie in slots that were numbered when the lambda was built; a name is
// only searched for where no slot is known: text that is evaluated inside the call, the debugger,
// qSQL phrases.
#pragma once

#include <new>
#include <optional>
#include <stdexcept>
#include <utility>

#include "mem/ref.h"

struct alignas(64) q_frame {
    const int64_t* names = nullptr; // by slot, borrowed from the lambda's Q_LAM_LOCALS
    tal_t** values = nullptr;       // by slot, each owned or absent
    tal_t* lambda = nullptr;        // for the debugger; borrowed
    int32_t count = 0;
    int32_t view = -1; // set by the push: where searching began before
    // Of a qSQL phrase: the columns of a table at chosen rows, read when a name asks for one.
    struct q_table_scope* table = nullptr;

    bool opaque() const { return !table; } // a call: names of the caller cannot be seen through it
};
inline constexpr int q_frame_limit = 2048;

// Answers a column of the phrase's table for the rows in force, if it has such a column.
struct q_table_scope {
    std::optional<ref> (*column)(q_table_scope* self, int64_t name);
};

// The frames of one thread; a call costs a copy of its frame and nothing else.
struct q_frame_stack {
    int32_t depth = 0, floor = 0, view = -1;
};
extern thread_local constinit q_frame_stack q_frames;
extern thread_local constinit q_frame q_frame_slots[q_frame_limit];
// By depth, 0 outside all frames: the node that was the last to call something, or to fail. A trace finds its line.
extern thread_local constinit const struct q_node* q_working[q_frame_limit + 1];
inline void q_works(const q_node& node) { q_working[q_frames.depth] = &node; }

// A frame that is not in use is as a new one, apart from what every call sets: so a call sets
// nothing else. It keeps the frame's address, which would otherwise be worked out again and again.
inline q_frame* q_frame_enter(const int64_t* names, tal_t** values, int32_t count,
                              tal_t* lambda) { // null beyond the limit
    q_frame_stack& s = q_frames;
    if (__builtin_expect(s.depth == q_frame_limit, 0)) return nullptr;
    q_frame* top = &q_frame_slots[s.depth++];
    asm("" : "+r"(top));
    top->names = names;
    top->values = values;
    top->lambda = lambda;
    top->count = count;
    if (__builtin_expect(s.view != -1, 0)) top->view = std::exchange(s.view, -1);
    return top;
}
inline void q_frame_leave(q_frame* top, int taken = 0) { // releases what the frame owns, but the first ones taken
    q_frame_stack& s = q_frames;
    --s.depth;
    for (tal_t **v = top->values + taken, **end = top->values + top->count; v != end; ++v) tal_release(*v);
    if (__builtin_expect(top->view != -1, 0)) s.view = std::exchange(top->view, -1);
    top->table = nullptr;
}
inline bool q_frame_push(const q_frame& frame) {
    q_frame* top = q_frame_enter(frame.names, frame.values, frame.count, frame.lambda);
    if (!top) return false;
    top->table = frame.table;
    return true;
}
inline void q_frame_pop() { q_frame_leave(&q_frame_slots[q_frames.depth - 1]); }
inline int q_frame_depth() { return q_frames.depth; }
inline q_frame* q_frame_at(int depth) { return depth >= 0 && depth < q_frames.depth ? &q_frame_slots[depth] : nullptr; }
inline q_frame* q_frame_top() { return q_frame_at(q_frames.depth - 1); }
// Frames below are invisible; a negative one stands for the present depth. Answers the one before.
inline int q_frame_floor(int n) { return std::exchange(q_frames.floor, n < 0 ? q_frames.depth : n); }
// Where searching by name starts: -1 the top, -2 nothing is visible. Answers the one before.
inline int q_frame_view(int n) { return std::exchange(q_frames.view, n); }

std::optional<ref> q_env_local_find(int64_t name, bool dotted = false); // by name, from the view down
tal_t** q_env_local_slot(int64_t name); // where an assignment by name writes; null when it means a global

extern int64_t q_env_scope_now;
// The namespace of the running lambda, 0 for the root, -1 for none; answers the one before.
inline int64_t q_env_scope(int64_t ns) { return std::exchange(q_env_scope_now, ns); }

// Standard containers throw when memory ends. Here that becomes 'wsfull, before it can leave a call's
// frame: `frames` and `scope` are what was in force when the work began.
ref q_out_of_memory(int frames, int64_t scope);
template <class F>
auto q_catch_full(F&& work) -> decltype(work()) {
    const int frames = q_frame_depth();
    const int64_t scope = q_env_scope_now;
    try {
        return work();
    } catch (const std::bad_alloc&) {
    } catch (const std::length_error&) {
    }
    return decltype(work())(q_out_of_memory(frames, scope));
}

// Runs code in a place where no local of the running lambda can be seen.
class q_hidden_locals {
public:
    q_hidden_locals();
    ~q_hidden_locals();
    q_hidden_locals(const q_hidden_locals&) = delete;
    q_hidden_locals& operator=(const q_hidden_locals&) = delete;

private:
    int floor;
};

// Gives a variable another value until the end of a block, whichever way that ends.
template <class T>
class q_for_now {
public:
    q_for_now(T& variable, T value) : variable(variable), before(std::exchange(variable, std::move(value))) {}
    ~q_for_now() { variable = std::move(before); }
    q_for_now(const q_for_now&) = delete;
    q_for_now& operator=(const q_for_now&) = delete;

private:
    T& variable;
    T before;
};

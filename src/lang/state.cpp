// What a running evaluation can be told from outside: to stop, or that it may not do everything.
#include "lang/function.h"

std::atomic<int> tal_interrupt_flag;
static_assert(std::atomic<int>::is_always_lock_free); // a signal handler writes it

namespace {
thread_local bool restricted;
}

bool tal_eval_get_restricted() { return restricted; }
bool tal_eval_set_restricted(bool on) { return std::exchange(restricted, on); }

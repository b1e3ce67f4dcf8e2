// A registration is a slot and the slot's serial number, which also travels through epoll: an event for one that is
// gone, though its slot is in use again, is told apart and dropped. Who keeps input back stands in a line of its own,
// which gets a turn after the events of each round, so that nobody waits for somebody busy.
#include "runtime/loop.h"

#include <algorithm>
#include <cerrno>
#include <new>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "mem/pages.h"

namespace {
constexpr int64_t idle_after = 500; // milliseconds without an event

// Left as it is when the process exits: that may happen within a call of the loop, and its selectors need what is gone
// by then.
std::unique_ptr<tal_poll_t>& process_loop = *new std::unique_ptr<tal_poll_t>;

// A call that finds no memory has ended, and the loop goes on: what is still there to be read or written calls again.
template <class F>
void attempt(F&& call) {
    try {
        call();
    } catch (const std::bad_alloc&) {
    }
}
} // namespace

tal_poll_t* tal_runtime_get_poll() { return process_loop.get(); }
void tal_runtime_set_poll(std::unique_ptr<tal_poll_t> loop) { process_loop = std::move(loop); }

std::unique_ptr<tal_poll_t> tal_poll_t::create() {
    std::unique_ptr<tal_poll_t> loop(new tal_poll_t);
    loop->epoll = epoll_create1(EPOLL_CLOEXEC);
    loop->bell = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    epoll_event rung{EPOLLIN, {.u64 = UINT64_MAX}};
    return epoll_ctl(loop->epoll, EPOLL_CTL_ADD, loop->bell, &rung) == 0 ? std::move(loop) : nullptr;
}

tal_poll_t::~tal_poll_t() {
    for (size_t i = 0; i < slots.size(); ++i) remove(int(i));
    close(epoll);
    close(bell);
}

void tal_poll_t::end() {
    ended = 1;
    wake();
}

void tal_poll_t::wake() const {
    const uint64_t once = 1;
    (void)!write(bell, &once, sizeof once);
}

int tal_poll_t::add(tal_selector_t selector) {
    if (free.empty()) {
        if (slots.size() == slots.capacity()) slots.reserve(2 * slots.size() + 8);
        free.reserve(slots.capacity());
        line.reserve(2 * slots.capacity()); // who is served may stand in it once more
        free.push_back(int(slots.size()));
        slots.emplace_back();
    }
    auto owned = std::make_unique<tal_selector_t>(std::move(selector));
    const int id = free.front();
    slot& s = slots[id];
    epoll_event event{EPOLLIN | EPOLLRDHUP | (owned->reads_all ? uint32_t(EPOLLET) : 0u),
                      {.u64 = uint64_t(++s.serial) << 32 | uint32_t(id)}};
    s.deaf = s.always_ready = s.in_line = s.rang = s.ended = false;
    if (epoll_ctl(epoll, EPOLL_CTL_ADD, owned->descriptor, &event) != 0) {
        if (errno != EPERM) return -1;
        s.always_ready = true;
    }
    std::pop_heap(free.begin(), free.end(), std::greater());
    free.pop_back();
    owned->id = id;
    s.selector = std::move(owned);
    if (s.always_ready) again(id);
    return id;
}

void tal_poll_t::remove(int id) {
    tal_selector_t* selector = get(id);
    if (!selector) return;
    const std::unique_ptr<tal_selector_t> removed = std::move(slots[id].selector);
    free.push_back(id);
    std::push_heap(free.begin(), free.end(), std::greater());
    if (removed->on_close) removed->on_close(*this, *removed); // a closed descriptor is not watched any more
    else epoll_ctl(epoll, EPOLL_CTL_DEL, removed->descriptor, nullptr);
}

void tal_poll_t::watch_writes(int id, bool on) {
    if (!get(id)) return;
    const uint32_t wanted = (slots[id].deaf ? 0u : EPOLLIN | EPOLLRDHUP) | (on ? EPOLLOUT : 0u) |
                            (slots[id].selector->reads_all ? uint32_t(EPOLLET) : 0u);
    epoll_event event{wanted, {.u64 = uint64_t(slots[id].serial) << 32 | uint32_t(id)}};
    epoll_ctl(epoll, EPOLL_CTL_MOD, slots[id].selector->descriptor, &event);
}

void tal_poll_t::stop_reading(int id) {
    if (!get(id)) return;
    slots[id].deaf = true;
    watch_writes(id, true);
}

void tal_poll_t::again(int id) {
    if (get(id) && !std::exchange(slots[id].in_line, true)) line.push_back({id, slots[id].serial});
}

tal_selector_t* tal_poll_t::get(int id) {
    return id >= 0 && size_t(id) < slots.size() ? slots[id].selector.get() : nullptr;
}

bool tal_poll_t::alive(place p) const {
    return size_t(p.id) < slots.size() && slots[p.id].selector && slots[p.id].serial == p.serial;
}

void tal_poll_t::serve(place p) {
    if (!alive(p)) return;
    tal_selector_t& self = *slots[p.id].selector;
    if (on_work) on_work(&self);
    if (self.on_read) attempt([&] { self.on_read(*this, self); });
    if (alive(p) && slots[p.id].ended && !slots[p.id].deaf) again(p.id);
}

int64_t tal_poll_t::run() {
    exit_code = -1;
    while (exit_code < 0) {
        if (ended) return 0;
        if (free.size() == slots.size()) return -1;
        if (on_wait) on_wait();
        int64_t wait = -1;
        if (const int64_t deadline = timers.next_deadline_ms(); deadline != INT64_MAX)
            wait = std::clamp<int64_t>(deadline - tal_time_now_ms(), 0, INT32_MAX);
        epoll_event events[64]; // of more than so many, the system gives the others in the next turn
        int n = 0;
        if (put_off && on_idle) {
            n = epoll_wait(epoll, events, 64, 0);
            if (n == 0 && line.empty() && std::exchange(put_off, false)) on_idle();
        }
        if (!line.empty()) wait = 0;
        const int64_t first = wait < 0 ? idle_after : std::min(wait, idle_after);
        if (n == 0) n = epoll_wait(epoll, events, 64, int(first));
        if (n == 0 && wait != first) { // no event for long: memory that is kept for the next one may go
            tal_vm_offer();
            n = epoll_wait(epoll, events, 64, wait < 0 ? -1 : int(wait - first));
        }
        if (n < 0 && errno != EINTR) return -1;
        if (n < 0 && on_interrupt) on_interrupt();
        for (int i = 0; i < n && exit_code < 0; ++i) {
            if (events[i].data.u64 == UINT64_MAX) {
                uint64_t rings;
                (void)!read(bell, &rings, sizeof rings); // before the look at `ended`, which rings behind it
                if (ended) return 0;
                continue;
            }
            const place p{int(uint32_t(events[i].data.u64)), uint32_t(events[i].data.u64 >> 32)};
            if ((events[i].events & EPOLLOUT) && alive(p) && slots[p.id].selector->on_write)
                attempt([&] { slots[p.id].selector->on_write(*this, *slots[p.id].selector); });
            if (!(events[i].events & ~EPOLLOUT) || !alive(p)) continue;
            slot& s = slots[p.id];
            if (s.selector->reads_all) s.ended |= (events[i].events & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) != 0;
            if (s.in_line) s.rang = s.selector->reads_all;
            else serve(p);
        }
        const size_t waiting = line.size();
        for (size_t i = 0; i < waiting; ++i) {
            const place p = line[i];
            if (!alive(p)) continue;
            slots[p.id].in_line = false;
            const bool served = exit_code < 0;
            const bool rang = std::exchange(slots[p.id].rang, false);
            if (served) serve(p);
            if (alive(p) && (!served || rang || slots[p.id].always_ready)) again(p.id);
        }
        line.erase(line.begin(), line.begin() + std::ptrdiff_t(waiting));
        if (exit_code >= 0 || ended) continue; // no timer runs any more
        if (on_work && timers.next_deadline_ms() <= tal_time_now_ms()) on_work(nullptr);
        attempt([&] { timers.fire_expired(); });
    }
    return exit_code;
}

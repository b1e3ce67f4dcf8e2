#include "runtime/loop.h"

#include <algorithm>
#include <cerrno>
#include <new>
#include <sys/epoll.h>
#include <unistd.h>

namespace {
std::unique_ptr<tal_poll_t> process_loop;
}

tal_poll_t* tal_runtime_get_poll() { return process_loop.get(); }
void tal_runtime_set_poll(std::unique_ptr<tal_poll_t> loop) { process_loop = std::move(loop); }

bool tal_selector_t::want(int64_t n) {
    if (n > rx.capacity) {
        rx.bytes.reset(new (std::nothrow) uint8_t[n]);
        rx.capacity = rx.bytes ? n : 0;
    }
    rx.filled = 0;
    rx.wanted = rx.bytes ? n : 0;
    return rx.bytes != nullptr;
}

std::unique_ptr<tal_poll_t> tal_poll_t::create() {
    const int epoll = epoll_create1(EPOLL_CLOEXEC);
    if (epoll < 0) return nullptr;
    std::unique_ptr<tal_poll_t> loop(new tal_poll_t);
    loop->epoll = epoll;
    return loop;
}

tal_poll_t::~tal_poll_t() {
    for (size_t i = 0; i < slots.size(); ++i) remove(int(i));
    close(epoll);
}

int tal_poll_t::add(tal_selector_t selector) {
    const auto free = std::find_if(slots.begin(), slots.end(), [](const slot& s) { return !s.selector; });
    const int id = int(free - slots.begin());
    if (free == slots.end()) slots.emplace_back();
    slot& s = slots[id];
    epoll_event event{EPOLLIN | EPOLLRDHUP, {.u64 = uint64_t(++s.serial) << 32 | uint32_t(id)}};
    s.always_ready = s.unfinished = false;
    if (epoll_ctl(epoll, EPOLL_CTL_ADD, selector.descriptor, &event) != 0) {
        if (errno != EPERM) return -1;
        s.always_ready = true;
    }
    selector.id = id;
    s.selector = std::make_unique<tal_selector_t>(std::move(selector));
    return id;
}

void tal_poll_t::remove(int id) {
    tal_selector_t* selector = get(id);
    if (!selector) return;
    const std::unique_ptr<tal_selector_t> removed = std::move(slots[id].selector);
    epoll_ctl(epoll, EPOLL_CTL_DEL, removed->descriptor, nullptr);
    if (removed->on_close) removed->on_close(*this, *removed);
}

void tal_poll_t::watch_writes(int id, bool on) {
    if (!get(id)) return;
    const uint32_t wanted = EPOLLIN | EPOLLRDHUP | (on ? EPOLLOUT : 0u);
    epoll_event event{wanted, {.u64 = uint64_t(slots[id].serial) << 32 | uint32_t(id)}};
    epoll_ctl(epoll, EPOLL_CTL_MOD, slots[id].selector->descriptor, &event);
}

void tal_poll_t::again(int id) {
    if (get(id)) slots[id].unfinished = true;
}

tal_selector_t* tal_poll_t::get(int id) {
    return id >= 0 && size_t(id) < slots.size() ? slots[id].selector.get() : nullptr;
}

bool tal_poll_t::alive(int id, uint32_t serial) const {
    return size_t(id) < slots.size() && slots[id].selector && slots[id].serial == serial;
}

void tal_poll_t::fail(tal_selector_t& selector) {
    if (selector.on_error) selector.on_error(*this, selector);
    else remove(selector.id);
}

// A selector may be gone after any of its callbacks, so it is looked up again each time. One that
// always has more to read lets the others have their turn.
void tal_poll_t::serve(int id, uint32_t serial) {
    for (int rounds = 0; alive(id, serial); ++rounds) {
        if (rounds == 128) {
            slots[id].unfinished = true;
            return;
        }
        tal_selector_t& self = *slots[id].selector;
        if (!self.recv || !self.rx.wanted) {
            if (self.on_read) self.on_read(*this, self);
            return;
        }
        while (self.rx.filled < self.rx.wanted) {
            const int64_t n =
                self.recv(self.descriptor, self.rx.bytes.get() + self.rx.filled, self.rx.wanted - self.rx.filled);
            if (n < 0 && errno == EINTR) continue;
            if (n < 0 && errno == EAGAIN) return;
            if (n <= 0) return fail(self);
            self.rx.filled += n;
        }
        self.on_read(*this, self);
    }
}

int64_t tal_poll_t::run() {
    exit_code = -1;
    while (exit_code < 0) {
        bool any = false, ready = false;
        for (const slot& s : slots) {
            any |= s.selector != nullptr;
            ready |= s.selector && (s.always_ready || s.unfinished);
        }
        if (!any) return -1;

        if (on_wait) on_wait();
        int64_t wait = -1;
        if (const int64_t deadline = timers.next_deadline_ms(); deadline != INT64_MAX)
            wait = std::clamp<int64_t>(deadline - tal_time_now_ms(), 0, INT32_MAX);
        epoll_event events[64];
        const int n = epoll_wait(epoll, events, 64, ready ? 0 : int(wait));
        if (n < 0 && errno != EINTR) return -1;
        if (n < 0 && on_interrupt) on_interrupt();
        for (int i = 0; i < n && exit_code < 0; ++i) {
            const int id = int(uint32_t(events[i].data.u64));
            const uint32_t serial = uint32_t(events[i].data.u64 >> 32);
            if ((events[i].events & EPOLLOUT) && alive(id, serial) && slots[id].selector->on_write)
                slots[id].selector->on_write(*this, *slots[id].selector);
            if (events[i].events & ~EPOLLOUT) serve(id, serial);
        }
        for (size_t i = 0; i < slots.size() && exit_code < 0; ++i)
            if (slots[i].selector && (std::exchange(slots[i].unfinished, false) || slots[i].always_ready))
                serve(int(i), slots[i].serial);
        if (exit_code < 0) timers.fire_expired();
    }
    return exit_code;
}

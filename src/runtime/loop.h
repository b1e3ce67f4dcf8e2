// The event loop: one thread that waits for the console, for sockets and for timers at once, and
// calls whoever registered for what became ready.
#pragma once

#include <memory>
#include <vector>

#include "runtime/timer.h"

class tal_poll_t;

// What the loop knows about one descriptor. The owner fills in the first part and hands it to
// `add`; the loop keeps a copy, and that copy is what the callbacks are given.
struct tal_selector_t {
    int descriptor = -1;
    void* data = nullptr; // the owner's

    // Called when there is something to read; with `recv` only once all bytes asked for are in `rx`.
    // It must then ask for more (`want`) or remove itself.
    void (*on_read)(tal_poll_t& loop, tal_selector_t& self) = nullptr;
    // The end of the stream or an error; without it the selector is removed.
    void (*on_error)(tal_poll_t& loop, tal_selector_t& self) = nullptr;
    void (*on_write)(tal_poll_t& loop, tal_selector_t& self) = nullptr; // room to send, while `watch_writes` is on
    void (*on_close)(tal_poll_t& loop, tal_selector_t& self) = nullptr; // when it is removed; closes the descriptor
    // Reads without blocking: bytes, 0 at the end, -1 with errno.
    int64_t (*recv)(int descriptor, void* buffer, int64_t n) = nullptr;

    struct {
        std::unique_ptr<uint8_t[]> bytes;
        int64_t capacity = 0, wanted = 0, filled = 0;
    } rx;
    int id = -1;

    bool want(int64_t n); // exactly so many bytes before the next on_read; false when there is no memory
};

class tal_poll_t {
public:
    static std::unique_ptr<tal_poll_t> create(); // null when the system refuses
    ~tal_poll_t();
    tal_poll_t(const tal_poll_t&) = delete;

    int add(tal_selector_t selector); // its id, the lowest free one; -1 with errno
    void remove(int id);              // ignores an id that is not in use
    tal_selector_t* get(int id);
    void watch_writes(int id, bool on);
    void again(int id); // on_read in the next turn, although nothing new may arrive: the owner kept some back

    int64_t run(); // until `exit`, or until nothing is registered (-1)
    void exit(int64_t code) { exit_code = code; }

    tal_timers_t timers;
    bool restricted = false;          // connections evaluate in restricted mode
    void (*on_interrupt)() = nullptr; // a signal arrived while the loop was waiting
    void (*on_wait)() = nullptr;      // all that was due is done

private:
    // Selectors stay where they are while others come and go. The serial tells a selector from an
    // earlier one in the same place, whose event may still be among those just fetched.
    struct slot {
        std::unique_ptr<tal_selector_t> selector;
        uint32_t serial = 0;
        bool always_ready = false; // regular files, which the system does not watch
        bool unfinished = false;   // there was more to read when its turn ended
    };
    std::vector<slot> slots;
    int epoll = -1;
    int64_t exit_code = -1;

    tal_poll_t() = default;
    bool alive(int id, uint32_t serial) const;
    void serve(int id, uint32_t serial);
    void fail(tal_selector_t& selector);
};

// The process's loop: null before start-up made it.
tal_poll_t* tal_runtime_get_poll();
void tal_runtime_set_poll(std::unique_ptr<tal_poll_t> loop); // ends the one before

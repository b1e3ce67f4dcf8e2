// The event loop: one thread that waits for the console, for sockets and for timers at once, and
// calls whoever registered for what became ready.
#pragma once

#include <csignal>
#include <functional>
#include <memory>
#include <vector>

#include "runtime/timer.h"

class tal_poll_t;

// What the loop knows about one descriptor. The owner fills it in and hands it to `add`; the loop keeps a copy, and
// that copy is what the callbacks are given.
struct tal_selector_t {
    int descriptor = -1;
    void* data = nullptr; // the owner's
    // on_read leaves nothing unread without asking for another turn (`again`). Then the loop serves selectors in the order
    // in which something came for them; others may be served before one for which something came earlier.
    bool reads_all = false;

    void (*on_read)(tal_poll_t& loop, tal_selector_t& self) = nullptr;  // something to read, or the end of the stream
    void (*on_write)(tal_poll_t& loop, tal_selector_t& self) = nullptr; // room to send, while `watch_writes` is on
    void (*on_close)(tal_poll_t& loop, tal_selector_t& self) = nullptr; // when it is removed; closes the descriptor
    int id = -1;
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
    void stop_reading(int id); // the other side has ended its half; what is left for it can still be written
    void again(int id);        // on_read in the next turn, although nothing new may arrive: the owner kept some back

    int64_t run(); // until `exit`, or until nothing is registered (-1)
    void exit(int64_t code) { exit_code = code; }
    void end();        // the same from a signal handler, with 0
    void wake() const; // for a signal handler too: `on_wait` is called again, to see what has changed

    tal_timers_t timers;
    bool restricted = false;                                // connections evaluate in restricted mode
    void (*on_interrupt)() = nullptr;                       // a signal arrived while the loop was waiting
    void (*on_wait)() = nullptr;                            // all that was due is done
    bool put_off = false;                                   // something waits for the moment when nothing has come:
    void (*on_idle)() = nullptr;                            // that is now
    void (*on_work)(const tal_selector_t* whose) = nullptr; // before its turn, or that of a timer

private:
    // Selectors stay where they are while others come and go. The serial tells a selector from an
    // earlier one in the same place, whose event may still be among those just fetched.
    struct slot {
        std::unique_ptr<tal_selector_t> selector;
        uint32_t serial = 0;
        bool deaf = false;         // nothing more will be read
        bool always_ready = false; // regular files, which the system does not watch
        bool in_line = false;
        bool rang = false;  // something came while it stood in line
        bool ended = false; // so has the stream, which the system tells once
    };
    struct place {
        int id;
        uint32_t serial;
    };
    std::vector<slot> slots;
    // Both have room for all slots, so that nothing but `add` needs memory.
    std::vector<int> free;     // slots, as a heap with the lowest on top
    std::vector<place> line;   // who has a turn although nothing arrived
    int epoll = -1, bell = -1; // an event of the second wakes the loop
    volatile sig_atomic_t ended = 0;
    int64_t exit_code = -1;

    tal_poll_t() = default;
    bool alive(place p) const;
    void serve(place p);
};

// The process's loop: null before start-up made it.
tal_poll_t* tal_runtime_get_poll();
void tal_runtime_set_poll(std::unique_ptr<tal_poll_t> loop); // ends the one before

// What a connection has to send and the other side has not taken. Small messages are gathered here and leave together.
// The main thread adds and sends; so does a thread of its own, which looks every 0.6 ms, whatever the main one is doing.
// That thread reads bytes and counts them. Values belong to the main thread, which also lets go of them.
//
//   add -> fresh -> (under `sending`) pieces -> done -> tidy
//
// What many are told together, as followers are, is gathered once for all of them. They are given it as soon as one of them
// is told something else, or something leaves.
#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "mem/ref.h"
#include "qlang/io/wire/bytes.h"

struct q_connection;
class tal_poll_t;

class q_outflow : public std::enable_shared_from_this<q_outflow> {
public:
    explicit q_outflow(q_connection& owner);
    static const std::shared_ptr<q_outflow>& of(q_connection& c); // made for the first thing that it has to send

    int64_t bytes() const {
        if (common_waits) give_common();
        return unsent;
    }
    int64_t messages();                     // whose ends are among them
    int64_t waiting();                      // bytes behind the message that is on its way
    int64_t taken() const { return gone; }  // bytes, since the start
    bool is_stuck() const { return stuck; } // the other side did not take all of it when it was last asked
    bool is_broken() const { return broken; }

    void add(const ref& held, byte_span bytes, bool ends_message); // a few bytes are copied, more stay in `held`
    static bool add_to_all(std::span<q_connection* const> to,
                           byte_span message); // false when much of it has come together
    void send();                               // what the other side takes now
    void send_unless_busy();                   // the same, if the thread is not about it
    static void hurry();                       // the thread sends now what there is, beside us
    void give_up();                            // the stream ends here, maybe inside a message; nobody sends any more
    int64_t lost() const { return lost_messages; } // which that has cost
    bool says_the_same(q_outflow& as);             // to the end of its last piece, of which only one copy is kept then

    // While there is something to send, two threads may use a connection's encryption. For all else that needs it.
    std::unique_lock<std::mutex> alone() { return std::unique_lock(sending); }

    static void look_soon(tal_poll_t& loop); // something is gathered: both threads will see to it
    static bool any();                       // has something to send
    static std::vector<q_connection*> all();
    static int64_t kept_for_clients(); // bytes of memory that nobody else has use for; what many are told counts once

private:
    using shared_text = std::shared_ptr<const std::string>;
    struct piece {
        ref held;           // who keeps the bytes that are lent;
        shared_text common; // without either they are `own`
        byte_span lent;
        std::string own;
        std::vector<uint32_t> ends; // of the messages in it
        size_t sent = 0;

        bool is_lent() const { return held || common; }
        byte_span bytes() const { return is_lent() ? lent : q_bytes(own); }
        byte_span rest() const { return bytes().subspan(sent); }
        int64_t messages() const;
    };
    bool put(byte_span bytes, std::span<const uint32_t> ends, const ref* held, const shared_text& text);
    void list();
    static void give_common();
    static void spread_common();
    void tidy();
    void finish(std::list<piece>::iterator p);
    void send_all();
    void stop();
    static void look_after(void*);

    q_connection& owner;
    const int socket;
    std::mutex sending; // for `pieces`, and the socket; who has it may take the other one too
    std::list<piece> pieces;
    std::mutex changing;          // for a moment
    std::list<piece> fresh, done; // `done`: what the main thread has to let go of, and one that may be used again
    std::atomic<int64_t> unsent = 0, gone = 0, lost_messages = 0;
    std::atomic<bool> stuck = false, broken = false;
    bool listed = false;                     // the main thread's own
    static inline bool common_waits = false; // the same; the other thread may have given it to them already
};

// What a connection has to send and the other side has not taken. Small messages are gathered here and leave together.
// The main thread adds and sends; so does a thread of its own, which looks every 0.7 ms, whatever the main one is doing.
// That thread reads bytes and counts them. Values belong to the main thread, which also lets go of them.
//
//   add -> fresh -> (under `sending`) pieces -> done -> tidy
#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "mem/ref.h"
#include "qlang/io/wire/bytes.h"

struct q_connection;

class q_outflow : public std::enable_shared_from_this<q_outflow> {
public:
    explicit q_outflow(q_connection& owner);

    int64_t bytes() const { return unsent; }
    int64_t messages();                     // whose ends are among them
    int64_t taken() const { return gone; }  // bytes, since the start
    bool is_stuck() const { return stuck; } // the other side did not take all of it when it was last asked
    bool is_broken() const { return broken; }

    void add(const ref& held, byte_span bytes, bool ends_message); // a few bytes are copied, more stay in `held`
    void send();                                                   // what the other side takes now
    void send_unless_busy();                                       // the same, but for what the thread is sending
    void give_up(); // the stream ends here, maybe inside a message; nobody sends any more
    int64_t lost() const { return lost_messages; } // which that has cost
    bool says_the_same(q_outflow& as);             // to the end of its last piece, of which only one copy is kept then

    // While there is something to send, two threads may use a connection's encryption. For all else that needs it.
    std::unique_lock<std::mutex> alone() { return std::unique_lock(sending); }

    static bool any(); // has something to send
    static std::vector<q_connection*> all();

private:
    struct piece {
        ref held; // null: the bytes are `own`
        byte_span lent;
        std::string own;
        std::vector<uint32_t> ends; // of the messages in it
        size_t sent = 0;

        byte_span bytes() const { return held ? lent : q_bytes(own); }
        byte_span rest() const { return bytes().subspan(sent); }
        int64_t messages() const;
    };
    void tidy();
    void send_all();
    void stop();
    static void look_after(void*);

    q_connection& owner;
    const int socket;
    std::mutex sending; // for `pieces`, and the socket; who has it may take the other one too
    std::list<piece> pieces;
    std::mutex changing; // for a moment
    std::list<piece> fresh, done;
    std::atomic<int64_t> unsent = 0, gone = 0, lost_messages = 0;
    std::atomic<bool> stuck = false, broken = false;
    bool listed = false; // the main thread's own
};

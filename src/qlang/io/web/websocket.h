// WebSocket (RFC 6455), without sockets: frames and what they say.
//
//   | last 1, 0 0 0, kind 4 | masked 1, length 7 | longer length, 0, 2 or 8 bytes | mask, 0 or 4 | payload |
#pragma once

#include <span>

#include "mem/ref.h"
#include "qlang/io/web/http_message.h"

enum q_ws_kind : uint8_t { Q_WS_MORE, Q_WS_TEXT, Q_WS_BINARY, Q_WS_CLOSE = 8, Q_WS_PING, Q_WS_PONG };
enum q_ws_code : uint16_t {
    Q_WS_NORMAL = 1000,
    Q_WS_GOING = 1001,
    Q_WS_PROTOCOL = 1002,
    Q_WS_NOT_UTF8 = 1007,
    Q_WS_TOO_BIG = 1009
};

// One frame with all of it; clients mask theirs.
ref q_ws_frame(q_ws_kind kind, std::string_view payload, bool client);
ref q_ws_frame_head(q_ws_kind kind, size_t payload); // of a server's frame, whose payload is sent behind it
ref q_ws_close_frame(uint16_t code, bool client);    // 0: without one

// Takes in what the other side sends, in whatever pieces it arrives.
class q_ws_reader {
public:
    explicit q_ws_reader(bool client) : client(client) {}

    enum event {
        waiting, // for more bytes
        taken,   // something that asks for nothing
        message, // `text` or bytes are whole in `payload`
        ping,    // `payload` wants to come back
        closed,  // with `code`, 0 for none
        refused, // for the reason `code`
    };
    event read(std::span<const uint8_t> bytes, size_t* used);
    // While a long payload is on its way, the next bytes may be written here instead: where they will stay.
    std::span<uint8_t> room();
    void came(size_t n) { add(joined, n); }
    int64_t joined_bytes() const { return joined ? joined->len : 0; } // of a message that is not whole

    ref payload; // a char or a byte vector
    uint16_t code = 0;

private:
    struct frame {
        q_ws_kind kind;
        bool last;
        uint8_t mask[4];
        uint64_t size, seen;
    };
    event begin(std::span<const uint8_t> bytes, size_t* used);
    event finish();
    event refuse(uint16_t why);
    bool make_room(ref& in, int64_t n);
    void add(ref& to, size_t n); // bytes that already stand behind the others

    bool client, inside = false; // inside a frame
    frame now{};
    q_ws_kind kind = Q_WS_MORE; // of the message whose fragments are being joined; MORE: there is none
    int fragments = 0;
    ref joined, control;
};

// ---- the opening -----------------------------------------------------------------------------------------------

std::string q_ws_accept_key(std::string_view key); // what proves that a server has read the client's key
bool q_ws_is_upgrade(const q_http_head& head);     // it names WebSocket, and nothing else, as the protocol to come
ref q_ws_answer(const q_http_head& request, bool* accepted);

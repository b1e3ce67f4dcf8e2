// Connections that do not speak q's own protocol: HTTP, and WebSocket after an upgrade. connections.cpp hands them over as soon
// as their first bytes have shown what they are, and goes on to receive, to send and to look after their deadlines.
#pragma once

#include "qlang/io/net/connections.h"
#include "qlang/io/web/websocket.h"

struct q_web_state {
    explicit q_web_state(bool client) : frames(client), client(client) {}

    bool admitted = false;  // the request may be answered as soon as all of it is here
    bool continued = false; // who asked whether to send its body was told to
    bool over = false;      // we have said our last word
    bool gone = false;      // `.z.wc` knows
    q_ws_reader frames;
    bool client;
};

bool q_web_starts(const q_connection& c);       // its first bytes are an HTTP request's
bool q_web_step(q_connection& c);               // does the next thing that arrived; false when more has to come
std::span<uint8_t> q_web_room(q_connection& c); // where to read to, if not into the inbox (q_ws_reader::room)
// Nothing more comes, or not in time. True when there is still something to say to the other side.
bool q_web_cut_short(q_connection& c);

// An upgraded connection is a handle like others.
ref q_web_post(q_connection& c, tal_t* x); // a text or bytes, as one message
void q_web_hang_up(q_connection& c);       // says goodbye
void q_web_farewell(q_connection& c);      // the same at the end of the process, to whoever has a WebSocket
void q_web_gone(q_connection& c);          // `.z.wc`, if it was not called yet

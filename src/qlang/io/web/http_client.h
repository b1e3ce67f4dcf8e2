// What q code asks of web servers. Each request has a connection of its own, and 30 seconds in all; Ctrl-C ends it.
#pragma once

#include <algorithm>

#include "qlang/io/web/http_message.h"
#include "qlang/values/error_kinds.h"
#include "runtime/timer.h"

struct q_http_url {
    bool secure = false;
    std::string host, path, userinfo; // path: with the query; userinfo: `user:password`, as it was written
    uint16_t port = 0;
};
bool q_http_client_scheme_is(std::string_view text); // an http or https address
bool q_http_client_url_parse(std::string_view text, q_http_url* out);
std::string q_http_authorization(const q_http_url& url); // the header's line; empty without userinfo

// A connection that we open. Every wait ends at the deadline.
class q_http_link {
public:
    explicit q_http_link(int64_t deadline) : deadline(deadline) {}
    ~q_http_link();
    q_http_link(const q_http_link&) = delete;

    failure open(const q_http_url& to);
    failure send(std::string_view bytes);
    failure receive(std::string* more, size_t most); // nothing more: the other side has ended
    void hurry(int64_t ms) { deadline = std::min(deadline, tal_time_now_ms() + ms); }
    int release() { return std::exchange(socket, -1); }

private:
    failure late_or_broken() const;
    bool wait(bool to_read) const;

    int socket = -1;
    int64_t deadline; // of tal_time_now_ms
};
inline constexpr int64_t q_http_patience_ms = 30'000;

ref q_http_client_raw(int64_t address, tal_t* request);                                   // `:http://host "GET ..."`
ref q_http_client_read_slice(const std::string& address, int64_t offset, int64_t length); // bytes

ref q_dotq_hg_fn(tal_t* x);                // `.Q.hg`
ref q_dotq_hp_fn(tal_t** args, int64_t n); // `.Q.hp`

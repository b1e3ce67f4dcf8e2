// The caller writes the request, we add what turns it into an upgrade. Once the server has agreed, the connection is one
// among the event loop's others, and messages reach `.z.ws`.
#include "qlang/io/web/websocket_client.h"

#include "qlang/io/web/http_client.h"
#include "qlang/io/web/web_connections.h"
#include "qlang/io/wire/encodings.h"
#include "runtime/random.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

// The second limit holds for the head of an answer as well as for the text of a refusal.
constexpr size_t longest_address = 599, longest_answer = 65'536;
constexpr int64_t unannounced_ms = 2'000; // for the rest of a refusal that does not say how long it is

// A new key for each connection ties the server's proof to this very request. Sixteen bytes make
// 24 characters.
std::string new_key() {
    char bytes[16];
    tal_rand_system(bytes, sizeof bytes);
    return q_base64({bytes, sizeof bytes});
}

std::string with_upgrade(std::string_view request, const std::string& key, const q_http_url& url) {
    // Of the blank line that ends the caller's request, one line break is removed, so that the
    // added headers join the others; the last line break below ends the head again.
    if (request.ends_with("\r\n\r\n")) request.remove_suffix(2);
    return std::string(request) + "Upgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Key: " + key +
           "\r\nSec-WebSocket-Version: 13\r\n" + q_http_authorization(url) + "\r\n";
}

bool agrees(const q_http_head& head, const std::string& key) {
    const q_http_header* proof = head.find("Sec-WebSocket-Accept");
    // Status 101 alone is not enough: the proof must be the one computed from our key, which shows
    // that the server understood this request as a WebSocket's.
    return q_ws_is_upgrade(head) && head.lists("Connection", "upgrade") && proof &&
           proof->value == q_ws_accept_key(key);
}

// The whole answer of a server that refuses, as far as it comes.
std::string refusal(q_http_link& link, std::string text) {
    q_http_answer answer(false);
    q_http_answer::state state = answer.feed(text);
    // Without a Content-Length the end may show only when the server closes, so the wait is cut
    // short.
    if (!answer.head().find("Content-Length")) link.hurry(unannounced_ms);
    while (state == q_http_answer::more && text.size() < longest_answer) {
        std::string bytes;
        // A failure or an end while reading is not reported; the caller gets the text that came so
        // far.
        if (const failure late = link.receive(&bytes, longest_answer - text.size()); late || bytes.empty()) break;
        state = answer.feed(bytes);
        text += bytes;
    }
    return text;
}

ref both(ref handle, std::string_view answer) {
    return tal_list_push(tal_list_push(tal_list_new(2), std::move(handle)), tal_charv(answer));
}

// What came behind the head belongs to the first frames.
bool keep(q_connection& c, std::string_view early) {
    while (!early.empty()) {
        // The inbox may offer less room than is needed, so the bytes go in piece by piece. No room
        // at all means failure.
        const std::span<uint8_t> room = c.inbox.room();
        const size_t n = std::min(room.size(), early.size());
        if (!n) return false;
        std::copy_n(early.begin(), n, room.begin());
        c.inbox.came(n);
        early.remove_prefix(n);
        // These bytes have already left the socket, which will not become ready for them again, so
        // the loop has to be told to look.
        c.loop->again(c.selector);
    }
    return true;
}

} // namespace

bool q_ws_client_scheme_is(std::string_view text) { return text.starts_with("ws://") || text.starts_with("wss://"); }

ref q_ws_client_open(int64_t address, tal_t* request) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::string_view name = tal_sym_text(address), asked;
    if (!q_text_of(request, &asked)) return q_err(Q_ERR_TYPE);
    if (name.starts_with(":wss://")) return q_err(Q_ERR_NYI);
    q_http_url url;
    if (!name.starts_with(":ws://")) return q_err(Q_ERR_DOMAIN);
    const std::string web_address = "http://" + std::string(name.substr(6));
    if (web_address.size() > longest_address || !q_http_client_url_parse(web_address, &url)) return q_err(Q_ERR_DOMAIN);

    const std::string key = new_key();
    // One deadline covers connecting, sending and waiting for the answer.
    q_http_link link(tal_time_now_ms() + q_http_patience_ms);
    if (failure problem = link.open(url)) return problem;
    if (failure problem = link.send(with_upgrade(asked, key, url))) return problem;
    std::string text, bytes;
    // A read may end anywhere, even within the blank line, so the search covers everything
    // received so far.
    while (text.find("\r\n\r\n") == text.npos) {
        if (text.size() >= longest_answer) return q_err(Q_ERR_WSFULL);
        if (failure problem = link.receive(&bytes, 4096)) return problem;
        if (bytes.empty()) return q_err(Q_ERR_CONN);
        text += bytes;
    }
    q_http_head head;
    if (!q_http_read_answer_head(text, &head)) return q_err(Q_ERR_CONN);
    // A refusal is a result and not an error: the null handle comes with the server's words.
    if (head.status != 101) return both(tal_i32(INT32_MIN), refusal(link, text));
    if (!agrees(head, key)) return q_err(Q_ERR_CONN);

    tal_poll_t* loop = tal_runtime_get_poll();
    // From here the event loop's connection owns the socket, so a later failure has to drop it
    // there.
    const q_connection_ref c = loop ? q_ipc_adopt(*loop, link.release(), true) : nullptr;
    if (!c) return q_err(Q_ERR_CONN);
    c->web = std::make_shared<q_web_state>(true);
    c->address = "ws://" + url.host + ":" + std::to_string(url.port);
    // The head ends at head.size; whatever the last read brought beyond it already belongs to
    // frames and must reach the inbox before anything newer is received.
    if (!keep(*c, std::string_view(text).substr(head.size))) return q_ipc_drop(*c), tal_oom();
    return both(tal_i32(c->handle), std::string_view(text).substr(0, head.size));
}

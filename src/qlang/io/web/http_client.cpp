// `fetch` sends one request and follows where the answers point. What it asks for, and what it makes of the last answer,
// is up to the words below it.
#include "qlang/io/web/http_client.h"

#include <algorithm>
#include <cerrno>
#include <charconv>

#include "qlang/io/files/named_files.h"
#include "qlang/io/web/tls.h"
#include "qlang/io/wire/deflate.h"
#include "qlang/io/wire/encodings.h"
#include "qlang/values/globals.h"
#include "runtime/ascii.h"
#include "runtime/interrupt.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

// An HTTP client for q: it gets and posts texts, reads slices of remote files and sends requests
// that the caller wrote. fetch parses the address, builds the head, lets exchange run one request
// over a new connection, and repeats this while follow finds a redirect. exchange drives a
// q_http_link: open, send, then receive until the q_http_answer has all it needs. One deadline
// covers a whole fetch with its redirects, and each wait on the socket also ends when the user
// interrupts. The words at the end turn the last answer into q values.
constexpr int most_redirects = 10;
// Limits in bytes: the address as the user gave it, a redirect's target once resolved, and the
// request's head without its body.
constexpr size_t longest_url = 1279, longest_target = 2559, longest_head = 2047;

bool has_control(std::string_view text) {
    return std::any_of(text.begin(), text.end(), [](unsigned char c) { return c < ' ' || c == 127; });
}

// The views borrow from the q values or literals they were set from, which must outlive the fetch.
// Only the range is owned, as it is put together on the spot.
struct request {
    std::string_view method = "GET", body, type; // type: of the body
    std::string range;                           // a header's line
};

// A body comes compressed only where nobody counts its bytes.
std::string head_of(const request& r, const q_http_url& url) {
    // The port is named only when it differs from the scheme's own: "Host: h" for https on 443,
    // "Host: h:8443" otherwise.
    const bool usual_port = url.port == (url.secure ? 443 : 80);
    std::string head = std::string(r.method) + " " + url.path + " HTTP/1.1\r\nHost: " + url.host +
                       (usual_port ? "" : ":" + std::to_string(url.port)) + "\r\nConnection: close\r\n";
    if (r.method != "HEAD" && r.range.empty()) head += "Accept-Encoding: gzip\r\n";
    if (r.method == "POST")
        head +=
            "Content-Type: " + std::string(r.type) + "\r\nContent-Length: " + std::to_string(r.body.size()) + "\r\n";
    // Range and authorization are either empty or whole lines with their line ends, so the last
    // line end here makes the blank line that closes the head.
    return head + r.range + q_http_authorization(url) + "\r\n";
}

// Sends the request as it is and fills the answer. The link lives only as long as this call, so
// its destructor closes the socket on each way out.
failure exchange(const q_http_url& url, std::string_view request, int64_t deadline, q_http_answer* answer) {
    q_http_link link(deadline);
    if (failure problem = link.open(url)) return problem;
    if (failure problem = link.send(request)) return problem;
    for (std::string bytes;;) {
        if (failure problem = link.receive(&bytes, 1 << 18)) return problem;
        // No bytes means that the peer closed the connection. Only the answer knows whether that
        // completes a body or cuts it short, so it is asked through end.
        switch (bytes.empty() ? answer->end() : answer->feed(bytes)) {
        case q_http_answer::more: break;
        case q_http_answer::done: return {};
        case q_http_answer::malformed: return q_err(Q_ERR_CONN);
        case q_http_answer::too_large: return q_err(Q_ERR_WSFULL);
        }
    }
}

// The address that a `Location` means, seen from another one. Empty when it leads nowhere that we can go.
std::string resolve(std::string_view to, const q_http_url& from) {
    if (to.empty() || to[0] == ':') return "";
    if (q_http_client_scheme_is(to)) return std::string(to);
    const size_t mark = std::min(to.find_first_of("/?#"), to.size());
    // A colon before the first slash, question mark or hash belongs to a scheme: "mailto:x" is
    // refused, while "a/b:c" is a relative path.
    if (to.find(':') < mark) return ""; // of another kind
    const std::string scheme = from.secure ? "https:" : "http:";
    if (to.starts_with("//")) return scheme + std::string(to);
    const std::string_view path = from.path, bare = path.substr(0, path.find('?'));
    // Seen from "/a/b?x=1", "/c" replaces everything, "?y" gives "/a/b?y", "#z" keeps "/a/b?x=1"
    // before it, and "c" gives "/a/c".
    const std::string_view before = to[0] == '/'   ? ""
                                    : to[0] == '?' ? bare
                                    : to[0] == '#' ? path
                                                   : bare.substr(0, bare.rfind('/') + 1);
    return scheme + "//" + from.host + ":" + std::to_string(from.port) + std::string(before) + std::string(to);
}

// True when the answer sends us on: `r` and `url` are what to ask next.
bool follow(const q_http_head& answer, request* r, q_http_url* url) {
    const q_http_header* location = answer.find("Location");
    const int status = answer.status;
    if (!location || (status != 301 && status != 302 && status != 303 && status != 307 && status != 308)) return false;
    const std::string target = resolve(location->value, *url);
    q_http_url next;
    if (target.size() > longest_target || !q_http_client_url_parse(target, &next)) return false;
    // After 301, 302 and 303 a POST goes on as a GET without body or type. 307 and 308 repeat the
    // method and the body.
    if (status < 307 && r->method == "POST") {
        r->method = "GET";
        r->body = r->type = {};
    }
    // Nobody else gets to see a password.
    if (next.userinfo.empty() && next.secure == url->secure && next.port == url->port &&
        is_same_word(next.host, url->host))
        next.userinfo = url->userinfo;
    *url = std::move(next);
    return true;
}

failure fetch(std::string_view address, request r, std::unique_ptr<q_http_answer>* answer) {
    q_http_url url;
    if (address.size() > longest_url) return q_err(Q_ERR_TYPE);
    // The type is copied into the head, where a line break would start another header. The parser
    // makes the same check for the address.
    if (!q_http_client_url_parse(address, &url) || has_control(r.type)) return q_err(Q_ERR_DOMAIN);
    // Set once, before the loop, so that a chain of slow redirects shares one span of patience.
    const int64_t deadline = tal_time_now_ms() + q_http_patience_ms;
    for (int redirects = 0;; ++redirects) {
        std::string text = head_of(r, url);
        // Measured before the body is added, so a POST may carry a body of greater length.
        if (text.size() > longest_head) return q_err(Q_ERR_LIMIT);
        text += r.body;
        *answer = std::make_unique<q_http_answer>(r.method == "HEAD");
        if (failure problem = exchange(url, text, deadline, answer->get())) return problem;
        // The count starts at 0, so up to 11 requests go out. The eleventh answer is returned even
        // if it points elsewhere.
        if (redirects == most_redirects || !follow((*answer)->head(), &r, &url)) return {};
    }
}

const q_http_header* coding_of(const q_http_head& head) { // null when the body is as it is
    for (const q_http_header& h : head.headers)
        if (is_same_word(h.name, "Content-Encoding") && !is_same_word(h.value, "identity")) return &h;
    return nullptr;
}

// Only gzip is unpacked; a body in another coding is handed over as it came. An empty body is not
// given to the unpacker, since it holds no gzip stream.
ref body_of(const q_http_answer& answer, int8_t type) {
    const q_http_header* coding = coding_of(answer.head());
    if (!coding || answer.body.empty() || !is_same_word(coding->value, "gzip"))
        return tal_vec_from_raw(type, answer.body.data(), int64_t(answer.body.size()));
    ref body = q_gz_inflate(q_bytes(answer.body));
    if (body.failed()) return body;
    body->type = type;
    return body;
}

// Does not look at the status, so the text of a 404 page is returned like any other.
ref ask(tal_t* address, const request& r) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::string_view text;
    if (!q_text_of(address, &text, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    std::unique_ptr<q_http_answer> answer;
    if (failure problem = fetch(text, r, &answer)) return problem;
    return body_of(*answer, TAL_CHARV);
}

} // namespace

// ---- addresses -----------------------------------------------------------------------------------------------------

bool q_http_client_scheme_is(std::string_view text) {
    return text.starts_with("http://") || text.starts_with("https://");
}

bool q_http_client_url_parse(std::string_view text, q_http_url* out) {
    if (text.starts_with(':')) text.remove_prefix(1);
    if (!q_http_client_scheme_is(text) || has_control(text)) return false;
    out->secure = text[4] == 's';
    out->port = out->secure ? 443 : 80;
    text.remove_prefix(text.find("//") + 2);

    const size_t end = std::min(text.find_first_of("/?#"), text.size());
    std::string_view host = text.substr(0, end), path = text.substr(end);
    // Must come before the search for a port, or the colon in "u:p@h" would be taken for the one
    // before the port.
    if (const size_t at = host.find('@'); at != host.npos) {
        out->userinfo = host.substr(0, at);
        host.remove_prefix(at + 1);
    }
    const size_t colon = std::min(host.find(':'), host.size());
    out->host = host.substr(0, colon);
    if (colon < host.size()) {
        const std::string_view port = host.substr(colon + 1);
        const auto [stop, status] = std::from_chars(port.data(), port.data() + port.size(), out->port);
        // The whole rest must be a number: "h:", "h:80x" and a number too large for the port's
        // type are all refused.
        if (status != std::errc() || stop != port.data() + port.size()) return false;
    }
    path = path.substr(0, path.find('#'));
    out->path = path.starts_with('/') ? "" : "/";
    for (const char c : path) { // as browsers do with what people type
        const bool as_it_is = c > ' ' && c != '"' && c != '<' && c != '>';
        char code[4] = {c};
        // A space becomes "%20". Percent signs stay as they are, so text that is already escaped
        // is not escaped twice.
        if (!as_it_is) snprintf(code, sizeof code, "%%%02X", unsigned(uint8_t(c)));
        out->path += code;
    }
    // A bracket opens an IPv6 address, which the search for a colon above would cut apart. The
    // path is measured after escaping, when a space counts for three.
    return !out->host.empty() && out->host[0] != '[' && out->host.size() <= 255 && out->userinfo.size() <= 255 &&
           out->path.size() <= 1023;
}

std::string q_http_authorization(const q_http_url& url) {
    return url.userinfo.empty() ? "" : "Authorization: Basic " + q_base64(url.userinfo) + "\r\n";
}

// ---- connections ---------------------------------------------------------------------------------------------------

q_http_link::~q_http_link() { tal_sock_close(socket); }

// A passed deadline is reported as 'conn too; only an interrupt gives 'stop.
failure q_http_link::late_or_broken() const { return q_err(tal_interrupted() ? Q_ERR_STOP : Q_ERR_CONN); }

// True when it is worth another try.
bool q_http_link::wait(bool to_read) const {
    constexpr int64_t moment_ms = 100; // so long may Ctrl-C go unnoticed
    for (;;) {
        const int64_t left = deadline - tal_time_now_ms();
        if (left <= 0 || tal_interrupted()) return false;
        // With 250 ms left and nothing happening, it waits for 100, 100 and 50, and looks for an
        // interrupt between them.
        const int ms = int(std::min(left, moment_ms));
        const int ready = to_read ? tal_sock_wait_readable(socket, ms) : tal_sock_wait_writable(socket, ms);
        if (ready) return ready > 0;
    }
}

failure q_http_link::open(const q_http_url& to) {
    const int64_t left = deadline - tal_time_now_ms();
    if (left <= 0) return late_or_broken();
    socket = tal_sock_renumber(tal_sock_connect(to.host.c_str(), to.port, int(left)));
    // An interrupted connect is left to the next line, so that it ends as 'stop and not with a
    // message about the host.
    if (socket < 0 && !tal_interrupted())
        return tal_error("conn", "%s: %s:%d", tal_sock_why_not_connected(errno).c_str(), to.host.c_str(), to.port);
    if (socket < 0) return late_or_broken();
    if (!to.secure) return {};
    if (failure problem = q_tls_client_start(socket, to.host)) return problem;
    // The handshake is advanced step by step: positive is done, negative has failed, and zero
    // waits for the server to say more.
    for (;;) {
        const int progress = q_tls_client_handshake(socket);
        if (progress > 0) return {};
        if (progress < 0 || !wait(true)) return late_or_broken();
    }
}

failure q_http_link::send(std::string_view bytes) {
    while (!bytes.empty()) {
        const int64_t n = tal_sock_send_some(socket, bytes.data(), bytes.size());
        // The socket may take only part of the bytes, so the view shrinks by what was taken and
        // the rest is tried again.
        if (n > 0) bytes.remove_prefix(size_t(n));
        else if (errno != EAGAIN || !wait(false)) return late_or_broken();
    }
    return {};
}

// Replaces the contents of the string by what arrives next, up to the given size. An empty string
// with no failure means the end of the stream, which exchange relies on.
failure q_http_link::receive(std::string* more, size_t most) {
    more->resize(most);
    for (;;) {
        const int64_t n = tal_sock_recv_some(socket, more->data(), more->size());
        if (n < 0 && errno == EAGAIN && wait(true)) continue;
        if (n < 0) return late_or_broken();
        more->resize(size_t(n));
        return {};
    }
}

// ---- words ---------------------------------------------------------------------------------------------------------

ref q_http_client_raw(int64_t address, tal_t* request) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::string_view text;
    q_http_url url;
    if (!q_text_of(request, &text)) return q_err(Q_ERR_TYPE);
    if (!q_http_client_url_parse(tal_sym_text(address), &url)) return q_err(Q_ERR_DOMAIN);
    q_http_answer answer(false);
    if (failure problem = exchange(url, text, tal_time_now_ms() + q_http_patience_ms, &answer)) return problem;
    return tal_charv(answer.head_text + answer.body);
}

// A negative length means up to the end. A slice asks for the size first with HEAD, clips itself
// to it, and then asks for the range.
ref q_http_client_read_slice(const std::string& address, int64_t offset, int64_t length) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    offset = std::max<int64_t>(offset, 0);
    const bool whole = offset == 0 && length < 0;
    std::unique_ptr<q_http_answer> answer;
    request r;
    if (!whole) { // servers may refuse a range that goes beyond the end
        if (failure problem = fetch(address, {.method = "HEAD"}, &answer)) return problem;
        const q_http_head& head = answer->head();
        // The size counts only if the answer succeeded, states a length and uses no coding, since
        // a coded length is not that of the content.
        if (head.status / 100 == 2 && head.find("Content-Length") && !coding_of(head)) {
            const int64_t rest = std::max<int64_t>(int64_t(head.body_size) - offset, 0);
            // With 1000 bytes, offset 990 and length 20, the rest is 10 and the header below asks
            // for "bytes=990-999", as both ends of a range are included.
            length = length < 0 ? rest : std::min(length, rest);
        }
        // Nothing is left to ask for, and a range cannot express zero bytes.
        if (length == 0) return tal_vec_new(TAL_U8, 0);
        r.range = "Range: bytes=" + std::to_string(offset) + "-" +
                  (length < 0 ? "" : std::to_string(offset + length - 1)) + "\r\n";
    }
    if (failure problem = fetch(address, r, &answer)) return problem;
    const int status = answer->head().status;
    // 416 means that the range lies outside the file, which is an empty slice here and no error.
    if (status == 416 && !whole) return tal_vec_new(TAL_U8, 0);
    if (status / 100 != 2) return q_err(Q_ERR_IO);
    ref bytes = body_of(*answer, TAL_U8);
    if (bytes.failed() || whole || status == 206) return bytes;
    // The server sent everything, so the slice is cut here. An offset beyond the end is pulled
    // back to it and gives an empty vector.
    const int64_t start = std::min(offset, bytes->len), rest = bytes->len - start; // it knows no ranges
    return tal_vec_from_raw(TAL_U8, tal_data<uint8_t>(bytes) + start, length < 0 ? rest : std::min(length, rest));
}

ref q_dotq_hg_fn(tal_t* x) { return ask(x, {}); }

// Takes address, type and body. Their number is checked before the array is read, and the request
// only borrows the two texts.
ref q_dotq_hp_fn(tal_t** args, int64_t n) {
    request r{.method = "POST"};
    if (n != 3) return q_err(Q_ERR_RANK);
    if (!q_text_of(args[1], &r.type) || !q_text_of(args[2], &r.body)) return q_err(Q_ERR_TYPE);
    return ask(args[0], r);
}

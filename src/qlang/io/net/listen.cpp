// Where the process listens: the address that \p and -p take, and the listener in the event loop.
#include "qlang/io/net/listen.h"

#include <algorithm>
#include <charconv>
#include <numeric>
#include <random>
#include <vector>

#include "qlang/io/net/connections.h"
#include "qlang/show/console.h"
#include "runtime/loop.h"
#include "runtime/socket.h"

namespace {

int listener = -1, listening_port = 0;
// Set while the program starts, so that the console can ask whether a port is open without knowing
// this code; the comma gives the constant its value.
[[maybe_unused]] const bool installed = (
    q_console_serves = [] { return listening_port != 0; }, true);
// Goes with `listening_port`: it keeps its last value after `q_sys_listen_stop`, so it counts only
// while the port isn't 0.
uint32_t listening_ip = 0;

bool parse_port(std::string_view text, uint16_t* port, q_err_kind* error) {
    int64_t number = 0;
    const auto [end, status] = std::from_chars(text.data(), text.data() + text.size(), number);
    // Digits alone are a number even when it is too large: `70000` is a domain error, while other
    // text is looked up as the name of a service.
    if (!text.empty() && end == text.data() + text.size()) {
        *error = Q_ERR_DOMAIN;
        *port = uint16_t(number);
        return status == std::errc() && number >= 0 && number < 65536;
    }
    *error = Q_ERR_PARSE;
    if (text.empty() || text.size() > 63) return false;
    *port = uint16_t(tal_sock_service_port(std::string(text).c_str()));
    return *port != 0;
}

} // namespace

bool q_sys_listen_spec_parse(std::string_view text, q_listen_spec* spec, q_err_kind* error) {
    *spec = {};
    *error = Q_ERR_PARSE;
    if (text.starts_with("rp,")) {
        spec->shared = true;
        text.remove_prefix(3);
    }
    if (const size_t colon = text.rfind(':'); colon != text.npos) {
        spec->host = text.substr(0, colon);
        text.remove_prefix(colon + 1);
        if (spec->host.size() > 255) return *error = Q_ERR_DOMAIN, false;
    }
    if (text.empty()) return false;
    // Both ends of the range stay 0, and binding to port 0 lets the system choose a free one.
    if (text == "0W" || text == "0w") return spec->any_port = true;
    const size_t slash = text.find('/');
    if (!parse_port(text.substr(0, slash), &spec->lowest, error)) return false;
    spec->highest = spec->lowest;
    if (slash == text.npos) return true;
    if (!parse_port(text.substr(slash + 1), &spec->highest, error)) return false;
    *error = Q_ERR_DOMAIN;
    // A range must start at 1 or more and not run backwards: `5010/5000` is a domain error. A
    // single 0 was let through above.
    return spec->lowest >= 1 && spec->highest >= spec->lowest;
}

int q_sys_listen(const q_listen_spec& spec) {
    tal_poll_t* loop = tal_runtime_get_poll();
    uint32_t address;
    if (!loop || tal_sock_resolve4(spec.host.c_str(), &address) != 0) return 0;
    // Both ends belong to the range, so `5000/5002` gives three ports. They are tried in random
    // order until one can be opened.
    std::vector<uint16_t> ports(spec.highest - spec.lowest + 1);
    std::iota(ports.begin(), ports.end(), spec.lowest);
    std::shuffle(ports.begin(), ports.end(), std::random_device());
    int fresh = -1;
    for (size_t i = 0; i < ports.size() && fresh < 0; ++i)
        fresh = tal_ipc_listen_at(*loop, address, ports[i], spec.shared);
    if (fresh < 0) return 0;
    // Asked of the socket, since the number requested may have been 0.
    const int port = tal_sock_port(loop->get(fresh)->descriptor);
    if (!port) return loop->remove(fresh), 0;
    loop->remove(listener); // only now: a failed \p leaves the old one working
    listener = fresh;
    listening_port = port;
    listening_ip = address;
    return port;
}

void q_sys_listen_stop() {
    if (tal_poll_t* loop = tal_runtime_get_poll()) loop->remove(listener);
    listener = -1;
    listening_port = 0;
}

int q_sys_listen_port() { return listening_port; }
uint32_t q_sys_listen_ip() { return listening_ip; }

// `hopen` and `hclose`.
#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <charconv>
#include <fcntl.h>
#include <filesystem>

#include "qlang/io/files/named_files.h"
#include "qlang/io/net/handles.h"
#include "qlang/io/net/listen.h"
#include "qlang/io/net/providers.h"
#include "qlang/values/frame.h"
#include "qlang/values/type_letters.h"
#include "runtime/ascii.h"
#include "runtime/os.h"
#include "runtime/socket.h"
#include "vec/vec.h"

std::map<int, q_open_file> q_open_files;

namespace {

constexpr int patience_ms = 5'000;

bool is_digits(std::string_view text) { return !text.empty() && std::all_of(text.begin(), text.end(), is_digit); }

// The text up to the next colon, which goes too.
std::string field(std::string_view* rest) {
    // Without a colon the whole rest is the field and nothing stays behind, so the fields asked
    // for after it are empty: `localhost:5010` has neither user nor password.
    const size_t end = std::min(rest->find(':'), rest->size());
    std::string text(rest->substr(0, end));
    rest->remove_prefix(std::min(end + 1, rest->size()));
    return text;
}

int port_of(std::string_view text) {
    int port = 0;
    const auto [end, status] = std::from_chars(text.data(), text.data() + text.size(), port);
    // The whole text must be one number from 1 to 65535. Empty text, `5010x` and `65536` all give
    // 0, which `open_connection` refuses.
    return status == std::errc() && end == text.data() + text.size() && port > 0 && port < 65536 ? port : 0;
}

q_target connection_to(std::string_view rest) {
    q_target target{.kind = q_target::connection};
    if (!is_digits(rest.substr(0, rest.find(':')))) target.host = field(&rest);
    if (target.host.empty()) target.host = "127.0.0.1";
    target.port = port_of(field(&rest));
    target.user = field(&rest);
    // Not split further: a password may have colons in it, so `h:5010:me:a:b` has the password
    // `a:b`.
    target.password = rest;
    return target;
}

// This process listens there: no connection could be accepted while we wait for it.
bool is_ourselves(const q_target& target) {
    if (target.port != q_sys_listen_port()) return false;
    if (q_sys_listen_ip()) {
        uint32_t address;
        return tal_sock_resolve4(target.host.c_str(), &address) == 0 && address == q_sys_listen_ip();
    }
    return target.host == "localhost" || target.host == "127.0.0.1" || target.host == tal_host_name();
}

ref open_file(const q_target& target) {
    if (target.path.empty()) return q_err(Q_ERR_IO);
    const bool fifo = target.kind == q_target::fifo;
    if (!fifo && !q_io_mkdir_parents(target.path)) return q_io_error(target.path);
    const int flags = fifo ? TAL_FILE_READ : TAL_FILE_WRITE | TAL_FILE_CREATE | TAL_FILE_APPEND;
    tal_file file(tal_sock_renumber(tal_file_open(target.path.c_str(), flags).detach()));
    if (!file) return q_io_error(target.path);
    const int number = file.get();
    // The value is made before the entry: if that fails, no handle is left in `q_open_files` that
    // nobody knows of. `number` was read earlier because the file is moved into the entry below.
    ref handle = tal_i32(number);
    if (handle.failed()) return handle;
    std::error_code problem;
    const std::string place = std::filesystem::absolute(target.path, problem);
    q_open_files[number] = {std::move(file), target.path, problem ? target.path : place, fifo, q_ipc_now()};
    return handle;
}

// Why the last connection that failed did so, kept by `q_hopen` for `q_hopen_problem`. A later
// success doesn't empty it, and failures with files don't touch it.
std::string last_problem;

ref open_connection(const q_target& target, int timeout_ms) {
    // Port 0 must be refused before `is_ourselves`: our own port is 0 too while we don't listen,
    // and the two would look the same.
    if (!target.port || target.host.size() > 255 || target.user.size() + target.password.size() > 296)
        return q_err(Q_ERR_DOMAIN);
    if (is_ourselves(target)) return tal_i32(0);
    if (!tal_runtime_get_poll()) return q_err(Q_ERR_IO);
    const std::string where = target.host + ":" + std::to_string(target.port);
    std::string address =
        where + (target.user.empty() ? "" : ":" + target.user) + (target.password.empty() ? "" : ":***");
    // Connecting gets the whole of `timeout_ms` and the login gets it again, so both together may
    // wait longer than that.
    const int socket = tal_sock_connect(target.host.c_str(), uint16_t(target.port), timeout_ms);
    if (socket < 0) return tal_error("io", "%s: %s", tal_sock_why_not_connected(errno).c_str(), where.c_str());
    q_connection_ref c;
    if (failure problem = q_hopen_log_in(socket, target, timeout_ms, &c)) return problem;
    c->address = std::move(address);
    return tal_i32(c->handle);
}

// What a server says to our login: how it will talk to us, at most 3.
failure answer_to_login(int socket, const q_target& who, int timeout_ms, uint8_t* agreed) {
    constexpr char capability[] = {3, 0};
    std::string login = who.user;
    // User `me` with password `pw` sends `me:pw` and then the bytes 3 and 0; without a password
    // the colon is left out, and without both a lone colon is sent. The length is given to
    // `append` because the last byte is a zero.
    if (login.empty() || !who.password.empty()) login += ":" + who.password;
    login.append(capability, 2);
    const std::string where = who.host + ":" + std::to_string(who.port);
    const int64_t deadline = tal_time_now_ms() + timeout_ms;
    int64_t got = tal_sock_send(socket, login.data(), login.size());
    while (got >= 0) {
        got = tal_sock_recv_some(socket, agreed, 1);
        if (got >= 0 || errno != EAGAIN) break;
        const int64_t left = deadline - tal_time_now_ms();
        if (left <= 0) return tal_error("io", "connection timed out: %s", where.c_str());
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
        // The wait is cut into pieces of at most `q_ipc_moment_ms`, so that an interrupt is
        // noticed between them. The deadline was fixed before the loop, so more rounds do not
        // lengthen the whole.
        got = tal_sock_wait_readable(socket, int(std::min<int64_t>(left, q_ipc_moment_ms)));
    }
    // A server that turns a login down closes the connection, which reads as 0 bytes. A failed
    // send, read or wait comes here as well, with a negative count.
    if (got < 1)
        return tal_error("access", who.user.empty() ? "server requires authentication" : "authentication failed");
    if (*agreed > 3) return tal_error("io", "no q server: %s", where.c_str());
    return {};
}

} // namespace

failure q_hopen_log_in(int socket, const q_target& who, int timeout_ms, q_connection_ref* out) {
    uint8_t agreed = 0;
    // Nobody else owns the socket until `q_ipc_adopt` takes it, so a failed login has to close it
    // here; the caller must not do it again.
    if (failure problem = q_catch_full([&] { return answer_to_login(socket, who, timeout_ms, &agreed); })) {
        tal_sock_close(socket);
        return problem;
    }
    tal_sock_set_timeout(socket, 0);
    const q_connection_ref c = *out = q_ipc_adopt(*tal_runtime_get_poll(), socket, true);
    if (!c) return q_err(Q_ERR_IO);
    c->compresses = agreed && !c->same_machine;
    c->user = who.user;
    return {};
}

q_target q_target_of(std::string_view text) {
    if (text.starts_with("::")) return connection_to(text.substr(2));
    if (text.starts_with(':')) text.remove_prefix(1);
    if (text.starts_with("fifo://")) return {.kind = q_target::fifo, .path = std::string(text.substr(7))};
    for (const char* later : {"fifo:", "unix://", "unixs://", "tcps://"})
        if (text.starts_with(later)) return {.kind = q_target::unknown};
    const size_t colon = std::min(text.find(':'), text.size());
    // Digits alone or digits in the second field make a connection, as in `localhost:5010:me:pw`.
    // `localhost:50x0` is taken for a file, and `q_hopen` then refuses it for its colon.
    if (is_digits(text) ||
        (colon < text.size() && is_digits(text.substr(colon + 1, text.find(':', colon + 1) - colon - 1))))
        return connection_to(text);
    return {.kind = q_target::file, .path = std::string(text)};
}

bool q_handles_vl_in(tal_t* x, std::string_view* out) {
    std::string_view text;
    if (x && x->type == TAL_SYM && x->len) text = tal_sym_text(tal_sym_at(x, 0));
    else if (x && x->type == TAL_LIST && x->len) q_text_of(tal_items(x)[0], &text, Q_TEXT_SYMBOLS);
    else q_text_of(x, &text, Q_TEXT_SYMBOLS);
    if (out) *out = text;
    return text.starts_with(":vl:");
}

// A port, `:host:port` or a file; or a list of one of them and the milliseconds to wait. A provider's name, alone or
// with what it is to be opened with.
ref q_hopen(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (!x) return q_err(Q_ERR_TYPE);
    if (std::string_view name; q_handles_vl_in(x, &name)) {
        if (x->type != TAL_SYM && x->type != TAL_LIST) return q_provider_hopen(name, nullptr);
        if (x->len != 2) return q_err(Q_ERR_RANK);
        const ref argument = collection_elem(x, 1);
        return q_provider_hopen(name, argument);
    }
    int64_t timeout = 0, port;
    std::string_view text;
    ref first;
    // So `5010 2000` is a port with 2000 ms. A text of two characters is no list and is taken
    // whole as a name.
    if (x->len == 2 && (x->type == TAL_LIST || q_type_is_int_vec(x))) {
        const ref second = collection_elem(x, 1);
        if (!q_type_is_int_atom(second) || !q_type_strict_i64(second, &timeout)) return q_err(Q_ERR_TYPE);
        if (timeout < 0 || timeout > INT32_MAX) return q_err(Q_ERR_DOMAIN);
        first = collection_elem(x, 0);
        x = first;
    }
    q_target target;
    if (q_type_is_int_atom(x) && q_type_strict_i64(x, &port)) {
        target = {.kind = q_target::connection, .host = "127.0.0.1"};
        target.port = port > 0 && port < 65536 ? int(port) : 0;
    } else if (q_text_of(x, &text, Q_TEXT_SYMBOLS)) {
        if (text.size() > 512 && text.find('/') == text.npos) return q_err(Q_ERR_DOMAIN);
        target = q_target_of(text);
    } else {
        return q_err(Q_ERR_TYPE);
    }
    if (target.kind == q_target::unknown) return q_err(Q_ERR_NYI);
    if (target.kind == q_target::connection) {
        ref handle = open_connection(target, timeout ? int(timeout) : patience_ms);
        if (handle.failed()) last_problem = *tal_error_msg(handle) ? tal_error_msg(handle) : q_err_text(handle);
        return handle;
    }
    // A mistyped port must not create a file that has the password in its name.
    const std::string_view name = std::string_view(target.path).substr(0, target.path.find('/'));
    // Only the part before the first slash counts, so `dir/a:b` may be opened.
    if (name.find(':') != name.npos || name == "vl") return q_err(Q_ERR_DOMAIN);
    return open_file(target);
}

ref q_hopen_problem(tal_t*) { return tal_charv(last_problem); }

ref q_hclose(tal_t* x) {
    int64_t handle;
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (x && x->type == -TAL_SYM) return q_provider_hclose_name(x->i64);
    if (!x || !q_type_is_int_atom(x) || tal_atom_is_null(x) || !q_type_strict_i64(x, &handle) || handle <= 0)
        return q_err(Q_ERR_TYPE);
    if (const q_provider_ref p = q_provider_find(handle)) return q_provider_hclose(p);
    if (const q_connection_ref c = q_ipc_find(handle)) q_ipc_close(*c);
    else if (handle == int(handle)) q_open_files.erase(int(handle));
    return tal_null();
}

ref q_net_addr(tal_t* x) {
    if (!x || x->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    const std::string_view name = tal_sym_text(x->i64);
    uint32_t address;
    const bool found = !name.empty() && name.size() < 256 && tal_sock_resolve4(name.data(), &address) == 0;
    return tal_i32(found ? int32_t(ntohl(address)) : -1);
}

ref q_net_host(tal_t* x) {
    if (!x || x->type != -TAL_I32) return q_err(Q_ERR_TYPE);
    // The cast to unsigned undoes the sign that `q_net_addr` gives to addresses whose first number
    // is 128 or more, before the bytes go into network order.
    return tal_sym(tal_sym_intern(tal_sock_host_name(htonl(uint32_t(x->i64)))));
}

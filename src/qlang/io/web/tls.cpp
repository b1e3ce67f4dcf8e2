// A context holds certificate, key and rules; it is made anew only when a setting or a file has changed. A link, the
// overlay of one socket, is OpenSSL's own object for a connection. Sockets do not block: whoever waits, waits outside.
#include "qlang/io/web/tls.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <unistd.h>
#include <vector>

#include "qlang/io/net/connections.h"
#include "qlang/io/web/openssl.h"
#include "qlang/show/log.h"
#include "qlang/values/globals.h"
#include "runtime/file.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

// Runs TLS over sockets that do not block, for both sides of a connection. context_of finds the
// library, which sets `tls`, and makes a side's context anew when settings or files have changed;
// it has to come before other calls through `tls`. attach ties a link made from that context to
// its socket, whose overlay then reads and writes through receive and send. Servers enter by
// q_tls_server_greet, clients by q_tls_client_start and then q_tls_client_handshake; both
// handshakes are called again while they give 0.
const q_tls_functions* tls; // whoever has a context or a link has found it

int server_mode = 0;
std::string last_error; // of the client's side

// ---- settings ------------------------------------------------------------------------------------------------------

enum setting { cert_file, ca_file, ca_path, key_file, cipher_list, verify_client, verify_server, settings };
// Indexed by the enum, so both must keep one order. That order has a second use: is_outdated takes
// the settings up to key_file for names of files.
constexpr struct {
    const char *name, *otherwise;
} setting_table[settings] = {
    {"SSL_CERT_FILE", ""},   {"SSL_CA_CERT_FILE", ""},    {"SSL_CA_CERT_PATH", ""},        {"SSL_KEY_FILE", ""},
    {"SSL_CIPHER_LIST", ""}, {"SSL_VERIFY_CLIENT", "NO"}, {"SSL_VERIFY_SERVER", "HOSTIP"},
};

std::string variable_of(int s) { // the one that is set; empty for none
    // The prefixed name wins over the plain one. A variable that is set but empty counts as unset,
    // so the search goes on.
    for (const char* prefix : {"VORLEN_", ""}) {
        const std::string name = std::string(prefix) + setting_table[s].name;
        const char* value = getenv(name.c_str());
        if (value && *value) return name;
    }
    return "";
}

std::string value_of(int s) {
    const std::string variable = variable_of(s);
    return variable.empty() ? setting_table[s].otherwise : getenv(variable.c_str());
}

// OpenSSL wants null, not an empty string, for a location that is not given.
const char* or_none(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

// ---- contexts ------------------------------------------------------------------------------------------------------

std::string reason(std::string text, const SSL* ssl = nullptr) {
    // A refused certificate tells more than the error queue, so it goes first. Of the queue only
    // the oldest entry is used; when it is empty too, the text stays as it was.
    const long verdict = ssl ? tls->SSL_get_verify_result(ssl) : X509_V_OK;
    if (verdict != X509_V_OK)
        return text + ": certificate verify failed: " + tls->X509_verify_cert_error_string(verdict);
    if (const unsigned long code = tls->ERR_get_error()) {
        char why[200];
        tls->ERR_error_string_n(code, why, sizeof why);
        text += ": " + std::string(why);
    }
    return text;
}

bool trust(SSL_CTX* context) {
    // Either setting replaces the system's certificates altogether. Without both, the first
    // readable bundle decides, even when it then fails to load.
    const std::string file = value_of(ca_file), path = value_of(ca_path);
    if (!file.empty() || !path.empty())
        return tls->SSL_CTX_load_verify_locations(context, or_none(file), or_none(path)) == 1;
    for (const char* bundle : {"/etc/ssl/certs/ca-certificates.crt", "/etc/pki/tls/certs/ca-bundle.crt",
                               "/etc/ssl/ca-bundle.pem", "/etc/ssl/cert.pem"})
        if (access(bundle, R_OK) == 0) return tls->SSL_CTX_load_verify_locations(context, bundle, nullptr) == 1;
    return tls->SSL_CTX_set_default_verify_paths(context) == 1;
}

std::string set_up_server(SSL_CTX* context) { // empty, or what is wrong
    const std::string certificate = value_of(cert_file), key = value_of(key_file), client = value_of(verify_client);
    if (certificate.empty()) return "SSL_CERT_FILE is not set";
    if (key.empty()) return "SSL_KEY_FILE is not set";
    if (tls->SSL_CTX_use_certificate_chain_file(context, certificate.c_str()) != 1)
        return reason("cannot use the certificate " + certificate);
    // The check compares the key with the certificate, so the certificate has to be loaded before.
    if (tls->SSL_CTX_use_PrivateKey_file(context, key.c_str(), SSL_FILETYPE_PEM) != 1 ||
        tls->SSL_CTX_check_private_key(context) != 1)
        return reason("cannot use the key " + key);
    constexpr unsigned char sessions[] = "vorlen"; // a client that was checked may come back with its ticket
    tls->SSL_CTX_set_session_id_context(context, sessions, sizeof sessions - 1);
    // Clients are then not asked for a certificate, so no CA is needed.
    if (client == "NO") return "";
    if (!trust(context)) return reason("no trusted CA certificates could be loaded");
    // REQUESTONLY lets in a client with no certificate or a bad one, IFPRESENT one with none but
    // not a bad one. With another value, such as YES, a good one is required.
    const bool must = client != "REQUESTONLY" && client != "IFPRESENT";
    const SSL_verify_cb accept_all = [](int, X509_STORE_CTX*) { return 1; };
    tls->SSL_CTX_set_verify(context, SSL_VERIFY_PEER | (must ? SSL_VERIFY_FAIL_IF_NO_PEER_CERT : 0),
                            client == "REQUESTONLY" ? accept_all : nullptr);
    return "";
}

std::string set_up_client(SSL_CTX* context) {
    if (value_of(verify_server) == "NO") return "";
    if (!trust(context)) return reason("no trusted CA certificates could be loaded");
    // A server whose chain does not verify now ends the handshake. The host's name differs from
    // link to link, so expect_host sets it there.
    tls->SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
    return "";
}

// One for each side of a connection, differing in set_up. `problem` may be filled while `context`
// still serves: a later attempt has failed then, and the older context holds.
struct context_holder {
    std::string (*set_up)(SSL_CTX*);
    SSL_CTX* context = nullptr;
    std::string values;                 // of the settings when it was made
    std::vector<tal_file_stamp> stamps; // of the files that they name
    std::string problem;
};
context_holder server{set_up_server}, client{set_up_client};

// True when a context made now could differ from the one before.
bool is_outdated(context_holder& held) {
    std::string values;
    std::vector<tal_file_stamp> stamps;
    for (int s = 0; s < settings; ++s) {
        const std::string value = value_of(s);
        values += value + '\n';
        if (s <= key_file && !value.empty()) stamps.push_back(tal_file_stamp::of(value.c_str()));
    }
    if (held.values == values && held.stamps == stamps) return false;
    // After a changed setting the old context would follow rules that no longer hold, so it goes
    // at once, even if no new one can be made. After a changed file it stays until its successor
    // is ready. Links keep a reference of their own, so open connections go on.
    if (held.values != values && held.context) tls->SSL_CTX_free(std::exchange(held.context, nullptr));
    // Recorded before the new context is tried, so a failed attempt is not repeated at each
    // connection, but only after the next change.
    held.values = values;
    held.stamps = stamps;
    return true;
}

// Null with `problem`. While files are being replaced, certificate and key one after the other, the old ones hold.
SSL_CTX* context_of(context_holder& held) {
    tls = q_openssl_ssl();
    if (!tls) return held.problem = "no usable OpenSSL library", nullptr;
    if (!is_outdated(held)) return held.context;
    held.problem.clear();
    // Entries left from earlier calls would otherwise be given as the reason for a failure below.
    tls->ERR_clear_error();
    // TLS_method fits both sides; each link is told later whether it accepts or connects.
    SSL_CTX* fresh = tls->SSL_CTX_new(tls->TLS_method());
    if (!fresh) return held.problem = reason("cannot create an SSL context"), held.context;
    tls->SSL_CTX_set_options(fresh, SSL_OP_NO_RENEGOTIATION);
    // With partial writes send can report what has gone out so far. A write that is tried again
    // may come from a buffer at another address, and idle links give their buffers back.
    tls->SSL_CTX_ctrl(fresh, SSL_CTRL_MODE,
                      SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER | SSL_MODE_RELEASE_BUFFERS,
                      nullptr);
    const std::string ciphers = value_of(cipher_list);
    if (!ciphers.empty() && tls->SSL_CTX_set_cipher_list(fresh, ciphers.c_str()) != 1)
        held.problem = reason("SSL_CIPHER_LIST rejected");
    if (held.problem.empty()) held.problem = held.set_up(fresh);
    if (!held.problem.empty()) {
        tls->SSL_CTX_free(fresh);
        if (held.context) q_log("tls: " + held.problem + "; what was read before holds");
        return held.context;
    }
    if (held.context) tls->SSL_CTX_free(held.context);
    return held.context = fresh;
}

// ---- links ---------------------------------------------------------------------------------------------------------

SSL* ssl_of(const tal_sock_io_t& io) { return static_cast<SSL*>(io.ctx); }

// What a call that did not succeed means: 0 at the end, or -1 with errno. `other_way` says that it waits for what
// calls of its kind usually do not wait for.
int64_t refused(const tal_sock_io_t& io, int status, int other, bool* other_way) {
    // SSL_get_error also looks at the thread's error queue, so it must follow the failed call
    // directly, and callers clear the queue before that call. When SSL_read wants to write,
    // receive has passed SSL_ERROR_WANT_WRITE as `other`, and the flag becomes true.
    switch (const int error = tls->SSL_get_error(ssl_of(io), status); error) {
    case SSL_ERROR_ZERO_RETURN: return 0;
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE:
        *other_way = error == other;
        errno = EAGAIN;
        return -1;
    default: errno = EIO; return -1;
    }
}

int64_t receive(tal_sock_io_t& io, void* buffer, size_t n) {
    size_t got = 0;
    io.recv_must_write = io.more = false;
    // Reads on until the buffer is full or OpenSSL refuses, since OpenSSL can hold decrypted bytes
    // that waiting on the socket does not reveal.
    while (got < n) {
        tls->ERR_clear_error();
        const int now =
            tls->SSL_read(ssl_of(io), static_cast<char*>(buffer) + got, int(std::min<size_t>(n - got, INT32_MAX)));
        if (now > 0) {
            got += size_t(now);
            continue;
        }
        const int64_t end = refused(io, now, SSL_ERROR_WANT_WRITE, &io.recv_must_write);
        // An end or an error is returned only when nothing was read before it; otherwise the bytes
        // go first.
        if (!got) return end;
        io.more = end == 0 || errno != EAGAIN; // the next call finds the same
        return int64_t(got);
    }
    // The buffer was full before OpenSSL had nothing left, so more may be waiting inside it.
    io.more = true;
    return int64_t(got);
}

int64_t send(tal_sock_io_t& io, const void* buffer, size_t n) {
    io.send_must_read = false;
    if (!n) return 0;
    tls->ERR_clear_error();
    // OpenSSL counts in int and may take only a part, so the caller goes on from the count
    // returned.
    const int sent = tls->SSL_write(ssl_of(io), buffer, int(std::min<size_t>(n, INT32_MAX)));
    if (sent > 0) return sent;
    // A 0 would read as nothing sent. For a sender the other side's close is an error, so it
    // becomes -1 with EPIPE.
    if (refused(io, sent, SSL_ERROR_WANT_READ, &io.send_must_read) == 0) errno = EPIPE;
    return -1;
}

bool say_goodbye(tal_sock_io_t& io) {
    tls->ERR_clear_error();
    const int status = tls->SSL_shutdown(ssl_of(io));
    // 0 means that our notice is out while the other side's has not come, which is enough here.
    // Only SSL_ERROR_WANT_WRITE gives false, for another try; other failures count as done, so a
    // broken link does not hold up the end.
    return status >= 0 || tls->SSL_get_error(ssl_of(io), status) != SSL_ERROR_WANT_WRITE;
}

void close(void* link) {
    tls->SSL_shutdown(static_cast<SSL*>(link)); // so that the other side knows that nothing was cut off
    tls->SSL_free(static_cast<SSL*>(link));
}

bool attach(int socket, SSL* ssl) {
    // Takes over ssl in either case: the overlay frees it through close, and a failure frees it
    // below, so callers must not. The socket itself stays the caller's, as SSL_free does not close
    // one given by SSL_set_fd.
    if (tls->SSL_set_fd(ssl, socket) == 1 &&
        tal_sock_io_attach(socket, {.ctx = ssl, .send = send, .recv = receive, .end = say_goodbye, .close = close}) ==
            0)
        return true;
    tls->SSL_free(ssl);
    return false;
}

// Gives 1 when done, 0 while it waits for the socket and -1 on failure; the overlay must be
// attached already. refused gives 0 when the other side closes, which in the middle of a handshake
// is a failure as well.
int handshake(int socket) {
    tal_sock_io_t& io = *tal_sock_io(socket);
    tls->ERR_clear_error();
    const int status = tls->SSL_do_handshake(ssl_of(io));
    if (status == 1) return io.more = true, 1; // the first message may have come with the last of the handshake
    return refused(io, status, SSL_ERROR_WANT_WRITE, &io.recv_must_write) < 0 && errno == EAGAIN ? 0 : -1;
}

// The error value says only that the connection failed; the text is kept for client_settings to
// show.
failure client_failed(std::string text) {
    last_error = std::move(text);
    return q_err(Q_ERR_CONN);
}

// The certificate must be the host's own.
bool expect_host(SSL* ssl, const std::string& host) {
    in6_addr address;
    // in6_addr has room for an IPv4 address too; only whether the text parses matters here.
    const bool is_address =
        inet_pton(AF_INET, host.c_str(), &address) == 1 || inet_pton(AF_INET6, host.c_str(), &address) == 1;
    // The name is sent even when it will not be checked, since a server with several certificates
    // chooses by it. Addresses are not allowed in that extension.
    if (!is_address)
        tls->SSL_ctrl(ssl, SSL_CTRL_SET_TLSEXT_HOSTNAME, TLSEXT_NAMETYPE_host_name, const_cast<char*>(host.c_str()));
    const std::string rule = value_of(verify_server);
    // With YES the context still checks the chain, but no name is compared. Other values, HOSTIP
    // by default, tie the certificate to the host's name or address.
    if (rule == "NO" || rule == "YES") return true;
    return is_address ? tls->X509_VERIFY_PARAM_set1_ip_asc(tls->SSL_get0_param(ssl), host.c_str()) == 1
                      : tls->SSL_set1_host(ssl, host.c_str()) == 1;
}

// ---- facts ---------------------------------------------------------------------------------------------------------

struct fact_list {
    ref names = tal_vec_new(TAL_SYM, 8), values = tal_list_new(8);

    // Both lists grow by one for each fact, which keeps them paired. One that has failed is left
    // alone, so that done passes the failure on.
    void add(const char* name, ref value) {
        const int64_t id = tal_sym_intern(name);
        if (!names.failed()) names = tal_vec_append(std::move(names), &id);
        if (!values.failed()) values = tal_list_push(std::move(values), std::move(value));
    }
    ref done() { return tal_dict_new(std::move(names), std::move(values)); }
};

std::string version() {
    // Asks for the library itself, because `tls` is null until somebody has wanted a context.
    const q_tls_functions* found = q_openssl_ssl();
    return found ? found->OpenSSL_version(OPENSSL_VERSION) : "";
}

ref symbol(const std::string& text) { return tal_sym(tal_sym_intern(text)); }

// What OpenSSL prints, as a string.
template <class Print>
ref printed(Print print) {
    BIO* memory = tls->BIO_new(tls->BIO_s_mem());
    char text[512];
    // No BIO, a failed print or an empty read all give an empty string, as the -1 of BIO_read is
    // raised to 0 below. What exceeds 512 characters is cut off.
    const int length = memory && print(memory) > 0 ? tls->BIO_read(memory, text, sizeof text) : 0;
    if (memory) tls->BIO_free(memory);
    return tal_charv({text, size_t(std::max(length, 0))});
}

ref certificate(const SSL* ssl, X509* x) {
    const auto name = [](const X509_NAME* n) {
        char text[512] = "";
        tls->X509_NAME_oneline(n, text, sizeof text);
        return tal_charv(text);
    };
    const long verdict = tls->SSL_get_verify_result(ssl);
    fact_list facts;
    facts.add("SUBJECT", name(tls->X509_get_subject_name(x)));
    facts.add("ISSUER", name(tls->X509_get_issuer_name(x)));
    facts.add("SERIALNUMBER",
              printed([&](BIO* to) { return tls->i2a_ASN1_INTEGER(to, tls->X509_get_serialNumber(x)); }));
    facts.add("NOTVALIDBEFORE",
              printed([&](BIO* to) { return tls->ASN1_TIME_print(to, tls->X509_get0_notBefore(x)); }));
    facts.add("NOTVALIDAFTER", printed([&](BIO* to) { return tls->ASN1_TIME_print(to, tls->X509_get0_notAfter(x)); }));
    // X509_V_OK is 0, so VERIFYERROR is 0 exactly when VERIFIED is true.
    facts.add("VERIFIED", tal_bool(verdict == X509_V_OK));
    facts.add("VERIFYERROR", tal_i64(verdict));
    return facts.done();
}

// The client's settings, and what went wrong last.
ref client_settings(tal_t*) {
    // Collects the variables that are set, under the names by which they were found, prefix
    // included. The function's argument is not looked at.
    ref overriding = tal_vec_new(TAL_SYM, 3);
    for (const setting s : {ca_file, ca_path, verify_server}) {
        const std::string variable = variable_of(s);
        const int64_t name = tal_sym_intern(variable);
        if (!variable.empty() && !overriding.failed()) overriding = tal_vec_append(std::move(overriding), &name);
    }
    const std::string file = value_of(ca_file), path = value_of(ca_path);
    fact_list facts;
    facts.add("verify", tal_bool(value_of(verify_server) != "NO"));
    facts.add("ca_source", symbol(file.empty() && path.empty() ? "os" : "env"));
    facts.add("ca_file", tal_charv(file));
    facts.add("ca_path", tal_charv(path));
    facts.add("openssl_version", tal_charv(version()));
    facts.add("overridden_by", std::move(overriding));
    facts.add("last_error", tal_charv(last_error));
    return facts.done();
}

} // namespace

int q_tls_server_mode() { return server_mode; }
// A mode outside 0 to 2 becomes 0.
void q_tls_server_mode_set(int mode) { server_mode = mode < 0 || mode > 2 ? 0 : mode; }
// A context that still serves counts as no problem, even when newer files failed to load.
std::string q_tls_server_problem() { return context_of(server) ? "" : server.problem; }

// Who is it? 1 starts a TLS handshake, 0 something else, -1 said nothing yet.
static int q_tls_server_sniff(int socket) {
    constexpr uint8_t handshake_record = 22;
    uint8_t first;
    const int64_t n = tal_sock_peek(socket, &first, 1);
    // Peeking leaves the byte in place for the handshake to read. A peek that gives no byte and no
    // error counts as something else.
    return n < 0 ? -1 : n == 1 && first == handshake_record;
}

static int q_tls_server_handshake(int socket) {
    // The first call makes the link, later ones go on with it. The context is asked for at each
    // new connection, so replaced files serve the next client without a restart.
    if (!tal_sock_io(socket)) {
        SSL_CTX* context = context_of(server);
        SSL* ssl = context ? tls->SSL_new(context) : nullptr;
        if (!ssl) return -1;
        tls->SSL_set_accept_state(ssl);
        if (!attach(socket, ssl)) return -1;
    }
    return handshake(socket);
}

int q_tls_server_greet(int socket) {
    // Once a link is attached, the handshake has begun to take bytes from the socket, so the first
    // one is not looked at again.
    const int wants_it = tal_sock_io(socket) ? 1 : q_tls_server_sniff(socket);
    if (wants_it < 0) return 0;
    if (wants_it) return q_tls_server_handshake(socket);
    // Mode 2 turns away whoever does not speak TLS. In the others the client is accepted, and its
    // socket stays without an overlay.
    return server_mode == 2 ? -1 : 1;
}

failure q_tls_client_start(int socket, const std::string& host) {
    last_error.clear();
    SSL_CTX* context = context_of(client);
    // Tested after context_of, which sets `tls`. A missing library gives its own error; later
    // failures are connection errors.
    if (!tls) return last_error = client.problem, q_err(Q_ERR_NYI);
    if (!context) return client_failed(client.problem);
    SSL* ssl = tls->SSL_new(context);
    if (!ssl) return client_failed(reason("cannot create an SSL session"));
    tls->SSL_set_connect_state(ssl);
    if (!expect_host(ssl, host)) {
        // Nothing owns ssl yet, so it is freed here; attach, further down, frees it by itself.
        tls->SSL_free(ssl);
        return client_failed("cannot bind the peer name");
    }
    return attach(socket, ssl) ? failure() : client_failed("cannot attach the session");
}

int q_tls_client_handshake(int socket) {
    const int progress = handshake(socket);
    // With the link given, a refused certificate is named as the cause. The overlay must therefore
    // still be attached when a handshake fails.
    if (progress < 0) last_error = reason("handshake failed", ssl_of(*tal_sock_io(socket)));
    return progress;
}

// For a connection, or for nobody.
ref q_tls_info_fn(tal_t* x) {
    // A handle is only checked for being a known connection; the facts are the process's settings
    // whichever it is.
    const bool nobody = !x || tal_is_null(x) || (x->type == TAL_LIST && x->len == 0);
    if (!nobody && !q_type_is_int_atom(x)) return q_err(Q_ERR_TYPE);
    if (!nobody && !q_ipc_find(q_type_as_i64(x))) return q_err(Q_ERR_DOMAIN);
    fact_list facts;
    facts.add("SSLEAY_VERSION", symbol(version()));
    for (int s = 0; s < settings; ++s) facts.add(setting_table[s].name, symbol(value_of(s)));
    return facts.done();
}

ref q_tls_conn_info(int socket) {
    fact_list facts;
    const tal_sock_io_t* io = tal_sock_io(socket);
    if (!io) return facts.done();
    const SSL* ssl = ssl_of(*io);
    // Null until both sides have agreed on a cipher.
    if (const SSL_CIPHER* cipher = tls->SSL_get_current_cipher(ssl))
        facts.add("CIPHER", symbol(tls->SSL_CIPHER_get_name(cipher)));
    facts.add("PROTOCOL", symbol(tls->SSL_get_version(ssl)));
    // Comes with a reference of its own, which X509_free gives back after certificate has read the
    // facts. It is null when the other side sent none, as clients often do.
    if (X509* x = tls->peer_certificate(ssl)) {
        facts.add("CERT", certificate(ssl, x));
        tls->X509_free(x);
    }
    return facts.done();
}

void q_tls_vl_register() { q_env_bind_native(".vl.i.tlsinfo", tal_fn_unary("tlsinfo", 0, client_settings), 1); }

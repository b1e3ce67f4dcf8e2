// Encrypted connections. A socket gets a TLS link as its overlay (runtime/socket.h); from then on everybody sends and
// reads through it without knowing. Certificates, keys and how strict we are come from the environment: SSL_CERT_FILE,
// SSL_KEY_FILE, SSL_CA_CERT_FILE, SSL_CA_CERT_PATH, SSL_CIPHER_LIST, SSL_VERIFY_CLIENT, SSL_VERIFY_SERVER, each also
// with VORLEN_ in front.
#pragma once

#include <string>

#include "qlang/values/error_kinds.h"

// What the port speaks: 0 plain, 1 both, 2 encrypted only (-E).
int q_tls_server_mode();
void q_tls_server_mode_set(int mode);
std::string q_tls_server_problem(); // why nobody can connect encrypted; empty when all is there

// A handshake goes on each time the socket is ready for what its overlay waits for.
// 1 it is done, 0 more has to come, -1 it failed.
int q_tls_client_handshake(int socket);
// Whoever came to a port of this mode: 1 it can be read now, encrypted or plain, 0 more has to come, -1 turn it away.
int q_tls_server_greet(int socket);
// The client's side begins. The host's certificate must be good, unless SSL_VERIFY_SERVER says otherwise.
failure q_tls_client_start(int socket, const std::string& host);

ref q_tls_info_fn(tal_t* x);     // `-26!x`
ref q_tls_conn_info(int socket); // `.z.e`
void q_tls_vl_register();        // `.vl.i.tlsinfo`

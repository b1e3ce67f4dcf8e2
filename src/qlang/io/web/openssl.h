// OpenSSL 3 or 1.1, opened when somebody first needs it: the program starts, and runs, without. Every function that we
// call is a member of one of two tables, under its own name.
#pragma once

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509_vfy.h>

// clang-format off
#define Q_TLS_FUNCTIONS(F) \
    F(TLS_method) F(SSL_CTX_new) F(SSL_CTX_free) F(SSL_CTX_ctrl) F(SSL_CTX_set_options) F(SSL_CTX_set_verify) \
    F(SSL_CTX_load_verify_locations) F(SSL_CTX_set_default_verify_paths) F(SSL_CTX_set_cipher_list) \
    F(SSL_CTX_use_certificate_chain_file) F(SSL_CTX_use_PrivateKey_file) F(SSL_CTX_check_private_key) \
    F(SSL_CTX_set_session_id_context) F(SSL_new) F(SSL_free) F(SSL_ctrl) F(SSL_set_fd) F(SSL_set_accept_state) \
    F(SSL_set_connect_state) F(SSL_do_handshake) F(SSL_read) F(SSL_write) F(SSL_shutdown) F(SSL_get_error) \
    F(SSL_get_verify_result) F(SSL_set1_host) F(SSL_get0_param) F(SSL_get_version) F(SSL_get_current_cipher) \
    F(SSL_CIPHER_get_name) F(X509_free) F(X509_get_subject_name) F(X509_get_issuer_name) F(X509_NAME_oneline) \
    F(X509_get_serialNumber) F(X509_get0_notBefore) F(X509_get0_notAfter) F(X509_VERIFY_PARAM_set1_ip_asc) \
    F(X509_verify_cert_error_string) F(ASN1_TIME_print) F(i2a_ASN1_INTEGER) F(BIO_new) F(BIO_s_mem) F(BIO_read) \
    F(BIO_free) F(ERR_get_error) F(ERR_clear_error) F(ERR_error_string_n) F(OpenSSL_version)

#define Q_CRYPTO_FUNCTIONS(F) F(EVP_get_digestbyname) F(EVP_Digest) F(HMAC) F(RAND_bytes) F(ERR_clear_error)

#define Q_OPENSSL_MEMBER(name) decltype(&::name) name;
struct q_tls_functions {
    Q_TLS_FUNCTIONS(Q_OPENSSL_MEMBER)
    X509* (*peer_certificate)(const SSL*); // its name changed between the versions
};
struct q_crypto_functions {
    Q_CRYPTO_FUNCTIONS(Q_OPENSSL_MEMBER)
};
#undef Q_OPENSSL_MEMBER
// clang-format on

// Null on a machine without a usable library; asked for once.
const q_tls_functions* q_openssl_ssl();
const q_crypto_functions* q_openssl_crypto();

// Finding OpenSSL. Symbols of libcrypto are found through libssl too, which depends on it: so both are of one version.
#include "qlang/io/web/openssl.h"

#include "runtime/library.h"

// Opens libssl and libcrypto, each when first asked for, and fills a table of function pointers
// for it. The macro makes an import from a listed name: its text, and the address of the member to
// fill.
#define Q_OPENSSL_IMPORT(name) {#name, reinterpret_cast<void**>(&table.name)},

const q_tls_functions* q_openssl_ssl() {
    static q_tls_functions table;
    // The initialiser runs once, so a failure is remembered just as a success is.
    static void* const library = [] {
        const tal_import imports[] = {Q_TLS_FUNCTIONS(Q_OPENSSL_IMPORT)};
        void* found = tal_library_load({"libssl.so.3", "libssl.so.1.1", "libssl.so"}, imports, nullptr);
        // The newer name is tried first. Without either one the library counts as unusable, so
        // callers need not test this member.
        for (const char* name : {"SSL_get1_peer_certificate", "SSL_get_peer_certificate"})
            if (found && !table.peer_certificate)
                table.peer_certificate =
                    reinterpret_cast<decltype(table.peer_certificate)>(tal_library_find(found, name));
        return table.peer_certificate ? found : nullptr;
    }();
    return library ? &table : nullptr;
}

const q_crypto_functions* q_openssl_crypto() {
    static q_crypto_functions table;
    static void* const library = [] {
        const tal_import imports[] = {Q_CRYPTO_FUNCTIONS(Q_OPENSSL_IMPORT)};
        return tal_library_load({"libcrypto.so.3", "libcrypto.so.1.1", "libcrypto.so"}, imports, nullptr);
    }();
    return library ? &table : nullptr;
}

// Digests, message authentication and random bytes, by OpenSSL. Without it they are 'nyi.
#include "qlang/io/web/crypto.h"

#include <algorithm>

#include "qlang/io/web/keccak.h"
#include "qlang/io/web/openssl.h"
#include "qlang/values/globals.h"
#include "qlang/values/text_lists.h"
#include "vec/vec.h"

namespace {

// Computes digests and keyed digests of q texts and byte vectors, and fills vectors with random
// bytes. A request names its algorithm by symbol; find looks it up in the table below and settles
// whether OpenSSL or the Keccak code here does the work. The result is then mapped over the data,
// so nested data gives nested answers. The functions share one pointer to OpenSSL's functions,
// which start must set before anything else here uses it.
constexpr struct algorithm {
    std::string_view name;
    const char* theirs; // OpenSSL's name; null for those that we make ourselves
    size_t keccak = 0;  // bytes of the digest
} algorithms[] = {
    {"md4", "MD4"},
    {"md5", "MD5"},
    {"sha1", "SHA1"},
    {"sha2-224", "SHA224"},
    {"sha2-256", "SHA256"},
    {"sha2-384", "SHA384"},
    {"sha2-512", "SHA512"},
    {"sha3-224", "SHA3-224"},
    {"sha3-256", "SHA3-256"},
    {"sha3-384", "SHA3-384"},
    {"sha3-512", "SHA3-512"},
    {"keccak224", nullptr, 28},
    {"keccak256", nullptr, 32},
    {"keccak384", nullptr, 48},
    {"keccak512", nullptr, 64},
    {"blake2b-512", "BLAKE2b512"},
    {"blake2s-256", "BLAKE2s256"},
};

const q_crypto_functions* crypto; // null until the first native was called

// Runs first in find, random_bytes and names, so the code after it can use the pointer without a
// check.
failure start() {
    crypto = q_openssl_crypto();
    if (!crypto) return q_err(Q_ERR_NYI);
    return {};
}

struct digest {
    uint8_t bytes[EVP_MAX_MD_SIZE];
    unsigned size = 0;
};

ref answer(const digest& d) { return tal_vec_from_raw(TAL_U8, d.bytes, d.size); }
ref answer(const std::string& d) { return tal_vec_from_raw(TAL_U8, d.data(), int64_t(d.size())); }
// OpenSSL queues its errors per thread, so they are cleared here; otherwise a later call could
// report this one's.
ref refused() {
    crypto->ERR_clear_error();
    return q_err(Q_ERR_OS);
}

// Null when this library cannot compute it, as old digests that it only has by name.
const EVP_MD* usable(const algorithm& a) {
    // A name that is found proves little, so an empty message is digested as a trial.
    const EVP_MD* how = crypto->EVP_get_digestbyname(a.theirs);
    digest d;
    if (how && crypto->EVP_Digest("", 0, d.bytes, &d.size, how, nullptr) == 1) return how;
    crypto->ERR_clear_error();
    return nullptr;
}

// On success a null how means Keccak: "keccak256" gives no OpenSSL digest but a size of 32. An
// OpenSSL digest that fails its trial has size 0 and ends as 'domain, like an unknown name.
failure find(tal_t* name, const algorithm** a, const EVP_MD** how) {
    std::string_view text;
    if (failure missing = start()) return missing;
    if (!q_text_of(name, &text, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    *a = std::find_if(std::begin(algorithms), std::end(algorithms), [&](const algorithm& x) { return x.name == text; });
    if (*a == std::end(algorithms)) return q_err(Q_ERR_DOMAIN);
    *how = (*a)->theirs ? usable(**a) : nullptr;
    if (!*how && !(*a)->keccak) return q_err(Q_ERR_DOMAIN);
    return {};
}

bool subject(const tal_t* x, std::string_view* bytes) {
    return q_text_of(x, bytes, Q_TEXT_SYMBOLS | Q_TEXT_BYTE_VECTORS);
}

// The algorithm is settled once, before the mapping, so a bad name fails even when the data is
// empty.
ref hash(tal_t* name, tal_t* data) {
    const algorithm* a;
    const EVP_MD* how;
    if (failure problem = find(name, &a, &how)) return problem;
    return q_str_subject_map(data, 0, [&](tal_t* x) {
        std::string_view bytes;
        digest d;
        if (!subject(x, &bytes)) return q_err(Q_ERR_TYPE);
        if (!how) return answer(q_keccak(bytes, a->keccak));
        const int status = crypto->EVP_Digest(bytes.data(), bytes.size(), d.bytes, &d.size, how, nullptr);
        return status == 1 ? answer(d) : refused();
    });
}

ref authenticate(tal_t** args, int64_t n) {
    const algorithm* a;
    const EVP_MD* how;
    std::string_view key;
    if (n != 3) return q_err(Q_ERR_RANK);
    if (failure problem = find(args[0], &a, &how)) return problem;
    if (!subject(args[1], &key)) return q_err(Q_ERR_TYPE);
    // HMAC takes the length of the key as an int, so the cast below must not overflow.
    if (key.size() > INT32_MAX) return q_err(Q_ERR_LIMIT);
    if (key.empty()) key = ""; // OpenSSL takes no key for the one before
    return q_str_subject_map(args[2], 0, [&](tal_t* x) {
        std::string_view bytes;
        digest d;
        if (!subject(x, &bytes)) return q_err(Q_ERR_TYPE);
        if (!how) return answer(q_keccak_hmac(key, bytes, a->keccak));
        const auto* message = reinterpret_cast<const uint8_t*>(bytes.data());
        // HMAC returns a null pointer on failure, unlike EVP_Digest with its status of 1.
        return crypto->HMAC(how, key.data(), int(key.size()), message, bytes.size(), d.bytes, &d.size) ? answer(d)
                                                                                                       : refused();
    });
}

ref random_bytes(tal_t* x) {
    int64_t n = 0;
    if (failure missing = start()) return missing;
    if (!x || !q_type_strict_i64(x, &n)) return q_err(Q_ERR_TYPE);
    if (n < 1 || n > UINT32_MAX) return q_err(Q_ERR_DOMAIN);
    ref out = tal_vec_of_len(TAL_U8, n);
    // RAND_bytes counts in int, so large requests go in pieces: 4294967295 bytes take two calls of
    // 2147483647 and one of 1. A failed allocation skips the loop and is returned as it is.
    for (int64_t at = 0; at < n && !out.failed(); at += INT32_MAX)
        if (crypto->RAND_bytes(tal_data<uint8_t>(out) + at, int(std::min<int64_t>(n - at, INT32_MAX))) != 1)
            return refused();
    return out;
}

ref names(tal_t*) {
    if (failure missing = start()) return missing;
    ref out = tal_vec_new(TAL_SYM, std::size(algorithms));
    for (const algorithm& a : algorithms) {
        const int64_t name = tal_sym_intern(a.name);
        // Runs the same trial as find, so a listed name is one that hash accepts.
        if (!out.failed() && (a.keccak || usable(a))) out = tal_vec_append(std::move(out), &name);
    }
    return out;
}

} // namespace

void q_crypto_register() {
    q_env_bind_native(".crypto.i.hash", tal_fn_binary("hash", 0, hash), 2);
    // Takes its arguments as an array, so authenticate checks their number itself.
    q_env_bind_native(".crypto.i.hmac", tal_fn_vary("hmac", 0, authenticate), 3);
    q_env_bind_native(".crypto.i.randbytes", tal_fn_unary("randbytes", 0, random_bytes), 1);
    q_env_bind_native(".crypto.i.algos", tal_fn_unary("algos", 0, names), 1);
}

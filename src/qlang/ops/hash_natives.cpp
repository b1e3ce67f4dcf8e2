// `.hash.i.hash`: fast fingerprints of text, bytes and symbols, for bucketing and sampling.
#include <array>
#include <murmurhash.h>
#include <xxhash.h>

#include "qlang/ops/hash_natives.h"
#include "qlang/ops/rapidhash.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/text_lists.h"
#include "vec/sym.h"

namespace {

// Room for the widest result, 128 bits. Narrower hashes fill half[0] alone, and that is the half
// which hash_one answers as a long; the other stays zero.
struct digest {
    uint64_t half[2] = {};
};

struct algorithm {
    std::string_view name;
    int bytes;        // of the digest; 16 are answered as a byte vector, fewer as a long
    bool short_seed;  // 32 bits
    bool short_input; // counts the input's bytes in an int
    // Gets the full 64-bit seed and the full length. The narrowing casts inside are harmless only
    // because hash_fn and hash_one have checked short_seed and short_input before.
    digest (*run)(std::string_view bytes, uint64_t seed);
};

digest murmur_x86_128(std::string_view s, uint64_t seed) {
    uint32_t words[4];
    lmmh_x86_128(s.data(), unsigned(s.size()), uint32_t(seed), words);
    // The cast needs both sides to have the same size: four 32-bit words are the 16 bytes of a
    // digest.
    return std::bit_cast<digest>(words);
}

digest xxh3_128(std::string_view s, uint64_t seed) {
    XXH128_canonical_t canonical; // the form in which it is printed
    XXH128_canonicalFromHash(&canonical, XXH3_128bits_withSeed(s.data(), s.size(), seed));
    return std::bit_cast<digest>(canonical.digest);
}

// hash_fn searches this table by name, so a new algorithm needs nothing but its row here. The
// 32-bit results are unsigned and widen with zeros, hence their longs are never negative.
const algorithm algorithms[] = {
    {"xxh32", 4, true, false, [](auto s, auto seed) { return digest{{XXH32(s.data(), s.size(), uint32_t(seed))}}; }},
    {"xxh64", 8, false, false, [](auto s, auto seed) { return digest{{XXH64(s.data(), s.size(), seed)}}; }},
    {"xxh3_64", 8, false, false,
     [](auto s, auto seed) { return digest{{XXH3_64bits_withSeed(s.data(), s.size(), seed)}}; }},
    {"xxh3_128", 16, false, false, xxh3_128},
    {"rapidhash", 8, false, false, [](auto s, auto seed) { return digest{{rapidhash(s, seed)}}; }},
    {"murmur3_32", 4, true, true,
     [](auto s, auto seed) {
         uint32_t word;
         lmmh_x86_32(s.data(), unsigned(s.size()), uint32_t(seed), &word);
         return digest{{word}};
     }},
    {"murmur3_128", 16, true, true, murmur_x86_128},
    {"murmur3_x64_128", 16, true, true,
     [](auto s, auto seed) {
         digest out;
         lmmh_x64_128(s.data(), unsigned(s.size()), uint32_t(seed), out.half);
         return out;
     }},
};

ref hash_one(const algorithm& how, uint64_t seed, const tal_t* x) {
    std::string_view bytes;
    if (!q_text_of(x, &bytes, Q_TEXT_SYMBOLS | Q_TEXT_BYTE_VECTORS)) return q_err(Q_ERR_TYPE);
    // Asked before the run, where the length is cut to 32 bits: a longer text would otherwise be
    // hashed only in part.
    if (how.short_input && bytes.size() > INT32_MAX) return q_err(Q_ERR_LIMIT);
    const digest made = how.run(bytes, seed);
    // A 64-bit digest whose top bit is set comes out as a negative long; the bits themselves are
    // unchanged.
    return how.bytes == 16 ? tal_vec_from_raw(TAL_U8, made.half, 16) : tal_i64(int64_t(made.half[0]));
}

// One digest for each symbol of a vector, item of a list or value of a dictionary.
ref hash_all(const algorithm& how, uint64_t seed, tal_t* x) {
    if (x->type == TAL_DICT) {
        ref values = hash_all(how, seed, tal_dict_vals(x));
        return values.failed() ? std::move(values) : tal_dict_new(share(tal_dict_keys(x)), std::move(values));
    }
    // An enumeration is turned into its plain symbols first and then hashed as they are, so that
    // the digests do not depend on positions in a domain.
    if (q_enum_is(x)) {
        const ref symbols = q_enum_decay(x);
        return symbols.failed() ? symbols.share() : hash_all(how, seed, symbols);
    }
    // Whatever is neither a list nor a symbol vector counts as one text and gives one digest, not
    // one for each of its items.
    if (x->type != TAL_LIST && x->type != TAL_SYM) return hash_one(how, seed, x);
    // Longs go straight into a vector made at full length, while 16-byte digests are byte vectors
    // themselves and have to be pushed one by one onto a list.
    const bool longs = how.bytes < 16;
    ref out = longs ? tal_vec_of_len(TAL_I64, x->len) : tal_list_new(x->len);
    for (int64_t i = 0; i < x->len && !out.failed(); ++i) {
        ref item = collection_elem(x, i);
        ref hashed = item.failed() ? std::move(item) : hash_one(how, seed, item);
        // The first item that cannot be hashed ends the whole call with its error; no partial
        // answer is handed out.
        if (hashed.failed()) return hashed;
        if (longs) tal_data<int64_t>(out)[i] = hashed->i64;
        else out = tal_list_push(std::move(out), std::move(hashed));
    }
    return out;
}

// Takes the algorithm's name, the seed and the data, in this order. It is registered as a function
// of varying rank, so it counts its arguments itself.
ref hash_fn(tal_t** args, int64_t n) {
    if (n != 3) return q_err(Q_ERR_RANK);
    std::string_view name;
    int64_t seed;
    if (!q_text_of(args[0], &name, Q_TEXT_SYMBOLS) || !q_type_strict_i64(args[1], &seed)) return q_err(Q_ERR_TYPE);
    for (const algorithm& how : algorithms) {
        if (how.name != name) continue;
        // Seen as unsigned, a negative seed is huge: -1 becomes 18446744073709551615 and is
        // refused here along with those above 4294967295.
        if (how.short_seed && uint64_t(seed) > UINT32_MAX) return q_err(Q_ERR_DOMAIN);
        return hash_all(how, uint64_t(seed), args[2]);
    }
    return q_err(Q_ERR_DOMAIN);
}

} // namespace

void q_hash_register() { q_env_bind_native(".hash.i.hash", tal_fn_vary("hash", 0, hash_fn), 3); }

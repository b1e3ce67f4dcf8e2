// `ser` and `de` of the engine's own language: a value as bytes.
//
//   | FA DE EF CE | 5 | 0 0 0 | size of the body, 8 bytes | body, as connections send it |
#include <cstring>

#include "lang/code.h"
#include "lang/evaluate.h"
#include "lang/run_state.h"
#include "qlang/io/wire/value_bytes.h"
#include "vec/vec.h"

ref tal_ser_fn(tal_t* x);

namespace {

// Stored in the machine's own byte order: on a little-endian one the bytes are FA DE FA CE.
constexpr uint32_t magic = 0xcefadefa;
constexpr uint8_t version = 5;
constexpr int64_t largest = 1'000'000'000;
// 4 + 1 + 3 + 8 bytes leave no padding, so the head can be copied to and from the buffer as a
// whole.
struct image_head {
    uint32_t magic;
    uint8_t version, zero[3];
    int64_t size;
};
static_assert(sizeof(image_head) == 16);

// Only the initialiser matters: it runs when the program's statics are set up and hands the wire
// code the means to find builtins, to make lambdas and to take them apart into parameters and
// body.
[[maybe_unused]] const bool installed = [] {
    talric_known.ser = tal_ser_fn;
    const auto parts = [](tal_t* f) { return std::pair(lambda_of(f).params, lambda_of(f).body); };
    q_wire_engine_has = {tal_lang_builtin, tal_make_lambda, parts};
    return true;
}();

} // namespace

ref tal_ser_fn(tal_t* x) {
    // The cause of a failure is dropped; the caller gets a domain error that names the type
    // instead.
    const ref body = q_wire_write_obj(x, true);
    if (body.failed()) return tal_error("domain", "serialize: zero serialized size for %s", tal_type_name(x->type));
    if (body->len > largest) return tal_error("domain", "serialize: payload size overflow");
    ref image = tal_vec_of_len(TAL_U8, int64_t(sizeof(image_head)) + body->len);
    if (image.failed()) return image;
    const image_head head{magic, version, {}, body->len};
    std::memcpy(tal_data<uint8_t>(image), &head, sizeof head);
    std::memcpy(tal_data<uint8_t>(image) + sizeof head, tal_data<uint8_t>(body), size_t(body->len));
    return image;
}

ref tal_de_fn(tal_t* x) {
    if (x->type != TAL_U8)
        return tal_error("type", "deserialize: input must be a u8 byte buffer, got %s", tal_type_name(x->type));
    // Must come before the head is copied, which reads 16 bytes.
    if (x->len < int64_t(sizeof(image_head)))
        return tal_error("domain", "deserialize: buffer too small for ipc header, got %lld bytes", (long long)x->len);
    image_head head;
    std::memcpy(&head, tal_data<uint8_t>(x), sizeof head);
    if (head.magic != magic) return tal_error("domain", "deserialize: bad ipc header magic prefix");
    if (head.version != version) return tal_error("version", "serde wire version mismatch");
    // As an unsigned number a negative size is huge, so one comparison refuses both kinds. It also
    // keeps the sum below from overflowing.
    if (uint64_t(head.size) > uint64_t(largest))
        return tal_error("domain", "deserialize: ipc header payload size %lld out of range", (long long)head.size);
    // The length has to match exactly: a body of 10 bytes needs a buffer of 26, and bytes left
    // over are refused as well as missing ones.
    if (x->len != head.size + int64_t(sizeof head))
        return tal_error("domain", "deserialize: ipc header size %lld + header != buffer length %lld",
                         (long long)head.size, (long long)x->len);
    // A head alone stands for null, and the reader is not called.
    if (head.size == 0) return tal_null();
    return std::move(
        q_wire_read_obj({tal_data<uint8_t>(x) + sizeof head, size_t(head.size)}, false, false, true).value);
}

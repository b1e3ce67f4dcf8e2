// The reader takes a payload as it comes: a long message is unmasked while its next bytes are still on their way, and
// memory grows with what has arrived, not with what was announced.
#include "qlang/io/web/websocket.h"

#include <algorithm>
#include <cstring>

#include "qlang/io/wire/bytes.h"
#include "qlang/io/wire/encodings.h"
#include "runtime/ascii.h"
#include "runtime/random.h"
#include "runtime/utf8.h"
#include "vec/vec.h"

namespace {

// Counted over all fragments of a message, not for each frame.
constexpr uint64_t most = 32 << 20; // bytes in a message
constexpr int most_fragments = 65'536;

// Byte i of the payload is masked with byte i modulo 4 of the key; `phase` is where in the payload these bytes begin.
void mask(uint8_t* bytes, size_t n, const uint8_t key[4], uint64_t phase) {
    // The key is turned so that it starts at the right byte: at phase 5, turned[0] is key[1].
    // Eight is a multiple of four, so the same eight bytes fit each further word, and memcpy keeps
    // this independent of alignment and byte order.
    uint8_t turned[8];
    for (int i = 0; i < 8; ++i) turned[i] = key[(phase + uint64_t(i)) & 3];
    uint64_t wide, word;
    memcpy(&wide, turned, 8);
    size_t i = 0;
    for (; i + 8 <= n; i += 8) {
        memcpy(&word, bytes + i, 8);
        word ^= wide;
        memcpy(bytes + i, &word, 8);
    }
    for (; i < n; ++i) bytes[i] ^= turned[i & 7];
}

// Writes all but the mask. Answers where that goes.
size_t begin_frame(uint8_t* head, q_ws_kind kind, size_t payload, bool masked) {
    size_t size = 2;
    // Lengths up to 125 fit into the second byte; 126 and 127 there announce two or eight more
    // bytes, highest first. A payload of 300 gives 126, then 1 and 44, as 1 * 256 + 44 = 300.
    const int extra = payload < 126 ? 0 : payload < 65'536 ? 2 : 8;
    head[0] = uint8_t(0x80 | kind);
    head[1] = uint8_t((masked ? 0x80 : 0) | (extra == 0 ? payload : extra == 2 ? 126 : 127));
    for (int i = extra - 1; i >= 0; --i) head[size++] = uint8_t(payload >> 8 * i);
    return size;
}

} // namespace

// ---- frames out --------------------------------------------------------------------------------------------------

ref q_ws_frame_head(q_ws_kind kind, size_t payload) {
    // Two bytes and a length of at most eight; a client's frame below needs four more for the
    // mask.
    uint8_t head[10];
    return tal_vec_from_raw(TAL_U8, head, int64_t(begin_frame(head, kind, payload, false)));
}

ref q_ws_frame(q_ws_kind kind, std::string_view payload, bool client) {
    uint8_t head[14];
    size_t size = begin_frame(head, kind, payload.size(), client);
    if (client) {
        // Each frame gets a fresh mask from the system's random source, placed right behind the
        // length. The payload is copied first and masked in the frame, so the caller's bytes stay
        // untouched.
        tal_rand_system(head + size, 4);
        size += 4;
    }
    ref frame = tal_vec_of_len(TAL_U8, int64_t(size + payload.size()));
    if (frame.failed()) return frame;
    uint8_t* to = std::copy_n(head, size, tal_data<uint8_t>(frame));
    std::copy(payload.begin(), payload.end(), to);
    if (client) mask(to, payload.size(), head + size - 4, 0);
    return frame;
}

ref q_ws_close_frame(uint16_t code, bool client) {
    // The code goes out high byte first: 1001 becomes 3 and 233.
    const char bytes[] = {char(code >> 8), char(code)};
    return q_ws_frame(Q_WS_CLOSE, {bytes, code ? 2u : 0u}, client);
}

// ---- frames in ---------------------------------------------------------------------------------------------------

q_ws_reader::event q_ws_reader::refuse(uint16_t why) {
    code = why;
    return refused;
}

q_ws_reader::event q_ws_reader::begin(std::span<const uint8_t> bytes, size_t* used) {
    // Until the head is complete nothing counts as used, so the caller must offer the same bytes
    // again together with the new ones. A masked frame of 300 bytes has a head of 2 + 2 + 4 = 8.
    if (bytes.size() < 2) return waiting;
    const int length = bytes[1] & 127, extra = length < 126 ? 0 : length == 126 ? 2 : 8;
    const bool masked = bytes[1] & 0x80;
    const size_t size = 2 + size_t(extra) + (masked ? 4 : 0);
    if (bytes.size() < size) return waiting;
    *used = size;

    // Assigning the whole frame also sets `seen` back to 0. With a longer length, the 126 or 127
    // is only a marker, so the size is cleared before it is put together.
    now = {.kind = q_ws_kind(bytes[0] & 15), .last = bool(bytes[0] & 0x80), .size = uint64_t(length)};
    if (extra) now.size = 0;
    for (int i = 0; i < extra; ++i) now.size = now.size << 8 | bytes[2 + size_t(i)];
    if (masked) std::copy_n(&bytes[size - 4], 4, now.mask);

    const bool shortest = extra == 0 || now.size >= (extra == 2 ? 126 : 65'536);
    // Refused are lengths written longer than necessary, such as 100 in the two-byte form,
    // reserved bits, and a size with its top bit set. Masking depends on the side: a server's
    // reader insists on it, a client's rejects it.
    if (!shortest || masked == client || bytes[0] & 0x70 || now.size >> 63) return refuse(Q_WS_PROTOCOL);
    if (now.kind >= Q_WS_CLOSE) {
        // Control frames may come between the fragments of a message. They therefore have a vector
        // of their own and leave `kind`, `fragments` and `joined` alone.
        if (now.kind > Q_WS_PONG || !now.last || now.size > 125) return refuse(Q_WS_PROTOCOL);
        control = tal_vec_new(TAL_U8, int64_t(now.size));
        if (control.failed()) return refuse(Q_WS_TOO_BIG);
    } else {
        // The first fragment names the kind, the others belong to it.
        if (now.kind > Q_WS_BINARY || (now.kind == Q_WS_MORE) != (kind != Q_WS_MORE)) return refuse(Q_WS_PROTOCOL);
        if (now.kind != Q_WS_MORE) {
            kind = now.kind;
            fragments = 0;
            joined = tal_vec_new(kind == Q_WS_TEXT ? TAL_CHARV : TAL_U8, 0);
            if (joined.failed()) return refuse(Q_WS_TOO_BIG);
        }
        // The size is judged before any payload is stored: with 20 MB joined, a fragment that
        // announces 13 MB is refused, since only 12 are left. Subtracting from `most` cannot wrap,
        // because `joined` never grows beyond it, whereas adding a huge announced size could.
        if (++fragments > most_fragments || now.size > most - uint64_t(joined->len)) return refuse(Q_WS_TOO_BIG);
    }
    inside = true;
    return taken;
}

bool q_ws_reader::make_room(ref& in, int64_t n) {
    // Asks for up to 128 times what is there, but not for more than this frame will fill. If 1,000
    // bytes of an announced 1,000,000 are here, room for 128,000 is reserved, so a sender has to
    // deliver before much memory is spent on it.
    const int64_t needed = in->len + n, announced = in->len + int64_t(now.size - now.seen);
    if (needed <= tal_vec_capacity(in)) return true;
    ref roomier = tal_vec_reserve(std::move(in), std::max(needed, std::min(needed * 128, announced)));
    if (roomier.failed()) return false;
    in = std::move(roomier);
    return true;
}

void q_ws_reader::add(ref& to, size_t n) {
    // The bytes must already stand behind the vector's end, within its capacity. `seen` is the
    // phase of the mask, so it may advance only after unmasking.
    mask(tal_data<uint8_t>(to) + to->len, n, now.mask, now.seen);
    to->len += int64_t(n);
    now.seen += n;
}

std::span<uint8_t> q_ws_reader::room() {
    constexpr uint64_t worth_it = 1 << 16, in_cache = 1 << 19;
    const uint64_t left = now.size - now.seen;
    const size_t n = size_t(std::min(left, in_cache));
    // Offers at most 512 KB at a time, and nothing for control frames or when less than 64 KB is
    // left. The caller reports what it wrote with came(), which does not end the frame even if its
    // last byte is there; the next read() does, with or without new bytes.
    if (!inside || now.kind >= Q_WS_CLOSE || left < worth_it || !make_room(joined, int64_t(n))) return {};
    return {tal_data<uint8_t>(joined) + joined->len, n};
}

q_ws_reader::event q_ws_reader::finish() {
    inside = false;
    if (now.kind == Q_WS_PONG) return taken;
    // `joined` is untouched here, so a message interrupted by a ping goes on with its next
    // fragment.
    if (now.kind == Q_WS_PING) return payload = std::move(control), ping;
    if (now.kind == Q_WS_CLOSE) {
        const uint8_t* reason = tal_data<uint8_t>(control);
        // A reason starts with a code of two bytes, so a single byte cannot be one; an empty
        // reason is fine and leaves code 0. Any text behind the code has to be UTF-8.
        if (control->len == 1) return refuse(Q_WS_PROTOCOL);
        code = control->len ? uint16_t(reason[0] << 8 | reason[1]) : 0;
        return control->len && !tal_is_utf8(chars_of(control).substr(2)) ? refuse(Q_WS_NOT_UTF8) : closed;
    }
    if (!now.last) return taken;
    payload = std::move(joined);
    // Resetting `kind` lets the next message begin. The text is checked only now that it is whole,
    // because a fragment may end in the middle of a character.
    const bool text = std::exchange(kind, Q_WS_MORE) == Q_WS_TEXT;
    return text && !tal_is_utf8(chars_of(payload)) ? refuse(Q_WS_NOT_UTF8) : message;
}

q_ws_reader::event q_ws_reader::read(std::span<const uint8_t> bytes, size_t* used) {
    *used = 0;
    if (!inside)
        if (const event e = begin(bytes, used); e != taken) return e;
    // Takes no more than belongs to this frame; what follows stays with the caller for the next
    // call. An empty frame has `seen` equal to its size at once and is finished without waiting
    // for another byte.
    const std::span<const uint8_t> part =
        bytes.subspan(*used, size_t(std::min<uint64_t>(bytes.size() - *used, now.size - now.seen)));
    ref& to = now.kind >= Q_WS_CLOSE ? control : joined;
    if (!make_room(to, int64_t(part.size()))) return refuse(Q_WS_TOO_BIG);
    std::copy(part.begin(), part.end(), tal_data<uint8_t>(to) + to->len);
    add(to, part.size());
    *used += part.size();
    return now.seen == now.size ? finish() : waiting;
}

// ---- the opening -------------------------------------------------------------------------------------------------

std::string q_ws_accept_key(std::string_view key) {
    return q_base64(q_chars(q_sha1(std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11")));
}

bool q_ws_is_upgrade(const q_http_head& head) {
    const q_http_header* upgrade = head.find("Upgrade");
    return upgrade && is_same_word(upgrade->value, "websocket");
}

ref q_ws_answer(const q_http_head& request, bool* accepted) {
    const q_http_header *version = request.find("Sec-WebSocket-Version"), *key = request.find("Sec-WebSocket-Key");
    *accepted = false;
    if (!version || version->value != "13")
        return tal_charv("HTTP/1.1 426 Upgrade Required\r\nSec-WebSocket-Version: 13\r\nContent-Length: 0\r\n"
                         "Connection: close\r\n\r\n");
    // The empty result tells upgrade that the request is malformed, and it answers with a 400.
    if (!request.lists("Connection", "upgrade") || !key || key->value.empty() || key->value.size() > 64) return {};
    *accepted = true;
    return tal_charv("HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
                     "Sec-WebSocket-Accept: " +
                     q_ws_accept_key(key->value) + "\r\n\r\n");
}

// WebSockets, from both sides: frames as bytes against a running program, and two programs that talk.
#include <random>
#include <regex>

#include "qlang/io/web/websocket.h"
#include "server.h"
#include "vec/vec.h"

namespace {

// The request stops short of the empty line that ends its headers, so that a test can still
// replace or add one; whoever sends it appends "\r\n".
const std::string upgrade = "GET /chat HTTP/1.1\r\nHost: x\r\nConnection: keep-alive, Upgrade\r\nUpgrade: WebSocket\r\n"
                            "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n";
// The accept value is worked out from the key in upgrade, so the two strings have to change
// together.
const std::string accepted = "HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n"
                             "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n";

// A client's frame; a mask of zeros leaves the payload readable.
std::string frame(int first, std::string_view payload) {
    // The size goes into seven bits beside the mask bit, so a payload may have at most 125 bytes:
    // 126 and 127 announce a longer length field. frame(text, "a") gives 81 81, four zeros and 61.
    return std::string{char(first), char(0x80 | payload.size()), 0, 0, 0, 0}.append(payload);
}
// A server's frame has no mask: reply(text, "ab") is 81 02 61 62. The limit of 125 bytes holds
// here too.
std::string reply(int first, std::string_view payload) {
    return std::string{char(first), char(payload.size())}.append(payload);
}
// The high bit marks the last frame of a message, the low four bits its kind. So unfinished is a
// text without that bit, and more and end carry kind 0, which continues a message already begun.
constexpr int text = 0x81, binary = 0x82, close_ = 0x88, ping = 0x89, pong = 0x8a, unfinished = 0x01, more = 0x00,
              end = 0x80;

// The handshake is over once this is constructed, so the next bytes to be heard are frames.
struct peer : stranger {
    explicit peer(const server& to) : stranger(to) {
        say(upgrade + "\r\n");
        EXPECT_EQ(hear(accepted.size()), accepted);
    }
};

} // namespace

TEST(websocket, exchanges_messages) {
    // "fail" raises its error before anything is sent, and the connection outlives it: the next
    // text, "ok", is still answered. The (::) sent after each echo adds no bytes to what the
    // client hears.
    server s(".z.wo:{-1\"open\";};.z.wc:{-1\"closed\";};.z.ws:{if[x~\"fail\";1+`a];(neg .z.w)x;(neg .z.w)(::)}");
    const struct {
        std::string said, heard;
    } cases[] = {
        {frame(text, "h\xc3\xa9"), reply(text, "h\xc3\xa9")},
        {frame(binary, std::string("\0\1", 2)), reply(binary, std::string("\0\1", 2))},
        {frame(unfinished, "a") + frame(ping, "p") + frame(more, "") + frame(end, "b"),
         reply(pong, "p") + reply(text, "ab")},
        {frame(pong, "x") + frame(text, ""), reply(text, "")},
        {frame(text, "fail") + frame(text, "ok"), reply(text, "ok")},
        {frame(close_, "\3\xe8"
                       "bye"),
         reply(close_, "\3\xe8")},
    };
    // One connection serves all cases in turn, so a surplus byte from one would show up in the
    // next, and the case that closes has to stay last.
    const peer one(s);
    for (const auto& [said, heard] : cases) {
        one.say(said);
        EXPECT_EQ(one.hear(heard.size()), heard);
    }
    EXPECT_TRUE(one.sent_away());
    // The second line of the error quotes the handler's source, so it must change along with the
    // handler above.
    for (const char* line : {"open", "ws: .z.ws handler raised an error: 'type",
                             "  [1]  ws:{if[x~\"fail\";1+`a];(neg .z.w)x;(neg .z.w)(::)}", "closed"})
        EXPECT_EQ(s.line(), line);
}

TEST(websocket, refuses_what_breaks_the_rules) {
    server s;
    // The lengths are written out where frame cannot make them. In "\x81\xfe\0\x64" the 126
    // announces two more bytes that say 100, which would have fitted into seven bits. Strings with
    // zeros inside need their size given, or they would end at the first zero.
    const struct {
        std::string said;
        int code;
    } cases[] = {
        {std::string("\x81\1a"), 1002},                              // no mask
        {frame(0xc1, "a"), 1002},                                    // a reserved bit
        {frame(0x83, ""), 1002},                                     // an unknown kind
        {frame(end, "a"), 1002},                                     // the rest of nothing
        {frame(unfinished, "a") + frame(text, "b"), 1002},           // a message inside another
        {frame(0x09, ""), 1002},                                     // a ping in pieces
        {frame(close_, "a"), 1002},                                  // half a code
        {frame(close_, "\3\xe8\xff"), 1007},                         // a reason that is no text
        {std::string("\x81\xfe\0\x64\0\0\0\0", 8), 1002},            // a length that is too long
        {std::string("\x89\xfe\0\x7e\0\0\0\0", 8), 1002},            // a long ping
        {frame(text, "\xed\xa0\x80"), 1007},                         // half a pair
        {frame(text, "\xc0\x80"), 1007},                             // more bytes than needed
        {frame(unfinished, "\xe2\x82") + frame(end, ""), 1007},      // cut short
        {std::string("\x82\xff\0\0\0\0\2\0\0\1\0\0\0\0", 14), 1009}, // 32 MiB and one byte
    };
    for (const auto& [said, code] : cases) {
        // Each case needs a connection of its own, because a refusal ends it.
        const peer one(s);
        one.say(said);
        // The code travels with its high byte first: 1002 is 0x03ea, so the four bytes are 88 02
        // 03 ea.
        EXPECT_EQ(one.hear(4), reply(close_, std::string{char(code >> 8), char(code)})) << testing::PrintToString(said);
    }
    // Nobody has set `.z.ws`: bytes come back, texts do not.
    const peer other(s);
    other.say(frame(text, "a") + frame(binary, "b"));
    EXPECT_EQ(other.hear(3), reply(binary, "b"));
    EXPECT_EQ(s.line(), "ws: message dropped (.z.ws not set)");
}

TEST(websocket, opens_for_those_who_may) {
    server s;
    // Swaps the first occurrence of one piece of the request and returns the three digits behind
    // "HTTP/1.1 ". The piece must occur, since replace throws when find has found nothing.
    const auto answer = [&](std::string request, const std::string& from, const std::string& to) {
        request.replace(request.find(from), from.size(), to);
        const stranger one(s);
        one.say(request + "\r\n");
        return one.hear(accepted.size()).substr(9, 3);
    };
    EXPECT_EQ(answer(upgrade, "n: 13", "n: 8"), "426");
    EXPECT_EQ(answer(upgrade, ", Upgrade", ""), "400");
    EXPECT_EQ(answer(upgrade, "Key:", "Kay:"), "400");
    EXPECT_EQ(answer(upgrade, "WebSocket\r", "h2c\r"), "501");
    // A page of another site could do what its reader may.
    const auto from = [&](const std::string& host, const std::string& site) {
        // "x\r" is the end of the Host line. The new text stops at "\r" as well, because the "\n"
        // that followed is still there and now ends the Origin line.
        return answer(upgrade, "x\r", host + "\r\nOrigin: " + site + "\r");
    };
    EXPECT_EQ(from("localhost:5001", "http://localhost:5001"), "101");
    // The port belongs to the origin, so another port on the same host is another site.
    EXPECT_EQ(from("localhost:5001", "http://localhost:5002"), "403");
    EXPECT_EQ(from("evil.example", "http://evil.example"), "403"); // a name that leads here
    s.ask("h\".z.ac:{(1;\\\"\\\")};.h.sites:enlist\\\"https://good.example\\\"\"");
    EXPECT_EQ(from("localhost", "http://evil.example"), "403");
    EXPECT_EQ(from("localhost", "null"), "403");
    EXPECT_EQ(from("localhost", "https://good.example"), "101");
    // The password check takes over from .z.ac. Replacing "x\r" by itself leaves the request
    // without credentials, which gives the 401.
    s.ask("h\"delete ac from`.z;.z.pw:{y~\\\"pw\\\"}\"");
    EXPECT_EQ(answer(upgrade, "x\r", "x\r"), "401");
    EXPECT_EQ(answer(upgrade, "x\r", "x\r\nAuthorization: Basic YW5uOnB3\r"), "101");
    // The .z.pw set above still holds, so stopping the server takes a login too.
    s.stop(":ann:pw");
}

TEST(websocket, connects_to_others) {
    server other(
        ".z.ws:{$[x~\"bye\";hclose .z.w;(neg .z.w)$[x~\"big\";20000000#\"x\";reverse x]]};.z.wc:{-1\"closed\";};"
        ".z.wo:{(neg x)\"hi\"}"); // comes right behind the answer to the request
    const auto open = [&](const std::string& request) {
        return "(`$\":ws://a:b@localhost:" + other.port + "\")\"" + request + "\"";
    };
    // Opening yields a list whose first item is the handle. The handler prints the length and at
    // most eight characters, which keeps the line for the 20000000 bytes short; "gone 1" shows
    // that .z.wc was given the same handle.
    server s(".z.ws:{-1 string[count x],\" \",(8&count x)#x;};.z.wc:{-1\"gone \",string x=w;};w:first " +
             open("GET /x HTTP/1.1\\r\\nHost: x\\r\\n\\r\\n"));
    for (const char* word : {"abc", "big", "bye"}) s.ask("h\"(neg w)\\\"" + std::string(word) + "\\\"\"");
    for (const char* line : {"2 hi", "3 cba", "20000000 xxxxxxxx", "gone 1"}) EXPECT_EQ(s.line(), line);
    EXPECT_EQ(other.line(), "closed");
    // The text sits inside one more q string, so each quote and backslash gets a backslash in
    // front. This request stops after its first line, with neither Host nor empty line, and still
    // opens.
    s.ask("h\"w:first " + std::regex_replace(open("GET /x HTTP/1.1\\r\\n"), std::regex("[\"\\\\]"), "\\$&") + "\"");
    // On such a handle a synchronous call is 'nyi, and sending something that is not text, here 1,
    // is 'io. After hclose the handle has left .z.H.
    EXPECT_EQ(s.ask("h\"(w in .z.H;-38!w;exec protocol from .vl.conns[]where handle=w)\"\nh\"@[w;1;{x}]\"\n"
                    "h\"@[neg w;1;{x}]\"\nh\"hclose w;w in .z.H\""),
              "1b\n`p`f`z`n`m!(\"w\";\"t\";0b;0;0)\n,`ws\n\"nyi\"\n\"io\"\n0b\n");
    EXPECT_EQ(s.line(), "2 hi");
    EXPECT_EQ(s.line(), "gone 1");
    // Who does not want to, says why.
    EXPECT_EQ(other.ask("12#last " + open("POST /x HTTP/1.1\\r\\n")), "\"HTTP/1.1 501\"\n");
}

// A stream in pieces says what it says as a whole, whatever is in it.
TEST(websocket, reads_any_pieces) {
    std::mt19937 random(5);
    // Writes down what the reader reports as one string: "." follows a message, "!" a ping, and
    // the code ends it. Bytes the reader has not used stay in held, in front of the next piece;
    // one piece may hold several events, so it is asked until it waits.
    const auto events = [](std::string_view stream, auto next_size) {
        q_ws_reader reader(false);
        std::string said, held;
        while (!stream.empty()) {
            const size_t n = std::min<size_t>(next_size(), stream.size());
            held += stream.substr(0, n);
            stream.remove_prefix(n);
            for (;;) {
                size_t used;
                const auto event = reader.read({reinterpret_cast<const uint8_t*>(held.data()), held.size()}, &used);
                held.erase(0, used);
                if (event == q_ws_reader::waiting) break;
                if (event == q_ws_reader::message || event == q_ws_reader::ping)
                    said.append(tal_data<char>(reader.payload), size_t(reader.payload->len)) +=
                        event == q_ws_reader::ping ? '!' : '.';
                if (event == q_ws_reader::closed || event == q_ws_reader::refused)
                    return said + std::to_string(reader.code);
            }
        }
        return said;
    };
    for (int round = 0; round < 3000; ++round) {
        std::string stream;
        for (int i = 0; i < 6; ++i) {
            constexpr int kinds[] = {text, binary, ping, pong, unfinished, more, end, more, end, close_, 0x03};
            // Up to 199 bytes, so that some frames need the longer length field and some pings are
            // too long to be allowed. The letter tells the frames apart.
            const std::string payload(random() % 200, char('a' + i));
            const ref whole = q_ws_frame(q_ws_kind(1), payload, true);
            std::string bytes(tal_data<char>(whole), size_t(whole->len));
            bytes[0] = char(kinds[random() % 11]);
            // About one frame in twenty gets a random byte anywhere, its header included.
            if (random() % 20 == 0) bytes[random() % bytes.size()] = char(random());
            stream += bytes;
        }
        EXPECT_EQ(events(stream, [&] { return stream.size(); }), events(stream, [&] { return 1 + random() % 30; }));
    }
}

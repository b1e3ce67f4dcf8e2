// Messages from strangers: an answer says the same in pieces as it does at once, whatever is broken in it.
#include <gtest/gtest.h>

#include <random>

#include "qlang/io/web/http_message.h"

namespace {

// Feeds HTTP messages to the parser directly, without sockets. The fuzz test damages these three
// seeds, which end their bodies by length, by chunks and by the end of the connection, and demands
// the same outcome however the text is cut. The other tests give whole heads to q_http_read_head
// and compare the status, or check the fields that it fills in.
const std::string seeds[] = {
    "HTTP/1.1 200 OK\r\nContent-Length: 11\r\nA: b\r\n\r\nhello world",
    "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5;a=b\r\nhello\r\n6\r\n "
    "world\r\n0\r\nT: x\r\n\r\n",
    "HTTP/1.0 404 Not Found\r\nServer: x\r\n\r\nuntil the end",
};

// Makes up to three random changes; with none the seed stays whole.
std::string mutated(std::string text, std::mt19937& random) {
    for (size_t steps = random() % 4; steps; --steps) {
        const size_t at = random() % text.size();
        switch (random() % 4) {
        // There are 17 characters to pick from, counting the zero byte in the middle but not the
        // one that ends the literal.
        case 0: text[at] = "\r\n \t:;0159afAF\0\x7f\xff"[random() % 17]; break;
        case 1: text.erase(at, 1 + random() % 4); break;
        case 2: text.insert(at, text.substr(random() % text.size(), random() % 30)); break;
        case 3: text.resize(at + 1); break;
        }
        // Erasing can leave nothing, and the next step would then take a remainder by zero.
        if (text.empty()) return "x";
    }
    return text;
}

std::string read(std::string_view text, auto size) {
    q_http_answer answer(false);
    q_http_answer::state state = q_http_answer::more;
    while (!text.empty() && state == q_http_answer::more) {
        const size_t n = std::min<size_t>(size(), text.size());
        state = answer.feed(std::string(text.substr(0, n))); // a copy: nothing may point there later
        text.remove_prefix(n);
    }
    // The end of the connection completes a body without a length, as in the third seed; in a
    // message cut short it leads to "refused".
    if (state == q_http_answer::more) state = answer.end();
    return state == q_http_answer::done ? std::to_string(answer.head().status) + answer.body : "refused";
}

} // namespace

TEST(http_message, reads_any_pieces) {
    // With a fixed seed every run tries the same texts, so a failure can be repeated.
    std::mt19937 random(3);
    for (const std::string& seed : seeds) {
        // The undamaged seeds must be accepted byte by byte; otherwise a parser that refuses
        // everything would pass the comparison below.
        EXPECT_NE(read(seed, [] { return 1; }), "refused");
        for (int round = 0; round < 4000; ++round) {
            const std::string text = mutated(seed, random);
            EXPECT_EQ(read(text, [&] { return text.size(); }), read(text, [&] { return 1 + random() % 20; }))
                << testing::PrintToString(text);
        }
    }
}

// Two programs must not understand a request in two ways.
TEST(http_message, refuses_what_is_ambiguous) {
    const struct {
        const char* lines;
        int status;
    } cases[] = {
        {"A: b\r\nContent-Length: 3\r\n", 200},
        {"Content-Length: 3\r\nContent-Length: 3\r\n", 200},
        {"Host: a\r\nhost: a\r\n", 400},
        {"A: b\r\n c\r\n", 400}, // a line that goes on
        {"A : b\r\n", 400},
        {"A: b\nC: d\r\n", 400},
        {"A: b\rC: d\r\n", 400},
        {" A: b\r\n", 400},
        {": b\r\n", 400},
        {"Content-Length: 3\r\nContent-Length: 4\r\n", 400},
        {"Content-Length: 3\r\nTransfer-Encoding: chunked\r\n", 400},
        {"Content-Length: +3\r\n", 400},
        {"Content-Length: 3, 3\r\n", 400},
        {"Content-Length: 99999999999999999999999\r\n", 413},
        {"Transfer-Encoding: chunked, gzip\r\n", 400},
    };
    for (const auto& [lines, status] : cases) {
        q_http_head head;
        // The text is a temporary, and head points into it, so nothing but the status may be used
        // after this statement.
        EXPECT_EQ(q_http_read_head("POST / HTTP/1.1\r\n" + std::string(lines) + "\r\n", &head), status) << lines;
    }
    for (const char* first : {"GET  / HTTP/1.1", "GET /a b HTTP/1.1", "GET / HTTP/2.0", "GET / FTP/1.1", "GET /"}) {
        q_http_head head;
        EXPECT_EQ(q_http_read_head(first + std::string("\r\n\r\n"), &head), 400) << first;
    }
}

// curl sends letters of all scripts as they were typed.
TEST(http_message, has_addresses_in_any_script) {
    const std::string text = "GET /t.csv?select%20Größe%20from%20城市 HTTP/1.1\r\nHost: a\r\nA: ü\r\n\r\n";
    q_http_head head;
    ASSERT_EQ(q_http_read_head(text, &head), 200);
    EXPECT_EQ(head.target, "/t.csv?select%20Größe%20from%20城市");
    // The header was sent as "A", so names are found regardless of case.
    EXPECT_EQ(head.find("a")->value, "ü");
    EXPECT_EQ(head.target.data(), text.data() + 4); // what was read lies in the caller's text
}

// Of a file of any size one can read a part.
TEST(http_message, reads_how_long_a_file_is) {
    q_http_answer answer(true);
    // With true the answer is done after its head, though no byte of the body has come and the
    // length is far above what fits in 32 bits.
    EXPECT_EQ(answer.feed("HTTP/1.1 200 OK\r\nContent-Length: 60000000000\r\n\r\n"), q_http_answer::done);
    EXPECT_EQ(answer.head().body_size, 60'000'000'000);
}

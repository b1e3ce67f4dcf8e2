// A program that listens, another one that asks it, and a bare socket that may say anything.
#pragma once

#include <arpa/inet.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include "process.h"

inline sockaddr_in loopback(int port = 0) {
    sockaddr_in where{};
    where.sin_family = AF_INET;
    where.sin_port = htons(uint16_t(port));
    where.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return where;
}

// For all that it sends, receives and accepts.
inline void limit_waiting(int socket) {
    const timeval limit{patience.count(), 0};
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

// A program that listens on a port of the system's choice, until it is asked to exit.
struct server : running_process {
    const std::string port;

    explicit server(const std::string& code = "", const std::vector<std::string>& options = {})
        : running_process(command(code, options)), port(line()) {}

    int stop(const std::string& login = "") {
        ask("(neg h)\"exit 0\"", login);
        while (read_some()) {
        }
        return wait();
    }
    // What a second program prints that runs this with `h` connected to us.
    std::string ask(const std::string& code, const std::string& login = "") const {
        return run_code("h:hopen(`:127.0.0.1:" + port + login + ";100000)\n" + code);
    }

    int64_t megabytes() const { // of memory that it has now
        std::ifstream file("/proc/" + std::to_string(id) + "/statm");
        int64_t all, resident = 0;
        file >> all >> resident;
        return resident * getpagesize() >> 20;
    }

private:
    static std::vector<std::string> command(const std::string& code, const std::vector<std::string>& options) {
        std::vector<std::string> words = {VORLEN_PROGRAM, "-q", "-p", "0W"};
        words.insert(words.end(), options.begin(), options.end());
        words.insert(words.end(), {"-eval", code, "-eval", "-1 string system\"p\""});
        return words;
    }
};

struct stranger {
    int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);

    explicit stranger(const server& to) {
        const sockaddr_in where = loopback(std::stoi(to.port));
        EXPECT_EQ(connect(socket, reinterpret_cast<const sockaddr*>(&where), sizeof where), 0);
        limit_waiting(socket);
    }
    ~stranger() { close(socket); }
    stranger(const stranger&) = delete;

    void say(std::string_view bytes) const { (void)!send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    std::string hear(size_t n) const { // up to n bytes: fewer when the other side closes
        std::string heard(n, 0);
        const ssize_t got = recv(socket, heard.data(), n, MSG_WAITALL);
        heard.resize(got > 0 ? size_t(got) : 0);
        return heard;
    }
    bool sent_away() const {
        char byte;
        const ssize_t n = recv(socket, &byte, 1, 0);
        return n == 0 || (n < 0 && errno == ECONNRESET);
    }
};

// A port of the system's choice for a test that plays the server itself.
struct listener {
    int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::string port;

    listener() {
        sockaddr_in where = loopback();
        socklen_t size = sizeof where;
        EXPECT_EQ(bind(socket, reinterpret_cast<sockaddr*>(&where), size) | listen(socket, 10), 0);
        getsockname(socket, reinterpret_cast<sockaddr*>(&where), &size);
        limit_waiting(socket);
        port = std::to_string(ntohs(where.sin_port));
    }
    ~listener() { close(socket); }
    listener(const listener&) = delete;
    int accept() const { return ::accept(socket, nullptr, nullptr); }
};

/*
 * Checks the event loop, its timers and the socket functions against real descriptors, real time
 * and the loopback interface. The loop and the timers run inside a runtime that is created before
 * them and destroyed after them. Callbacks report through globals: the timers append letters to a
 * shared log, whose order shows who fired and when.
 */
#include "runtime/loop.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <netinet/in.h>
#include <unistd.h>

#include "interpreter/engine.h"
#include "runtime/socket.h"
#include "vec/atom.h"

namespace {

std::string log; // what the callbacks did

struct event_loop : testing::Test {
    std::unique_ptr<tal_poll_t> loop;
    void SetUp() override {
        ASSERT_EQ(tal_runtime_create(), TAL_OK);
        loop = tal_poll_t::create();
        log.clear();
    }
    void TearDown() override {
        loop.reset();
        tal_runtime_destroy();
    }
};

TEST_F(event_loop, serves_files_and_reuses_the_lowest_place) {
    tal_selector_t file;
    file.descriptor = open("/dev/null", O_RDONLY | O_CLOEXEC);
    // The callback ends the loop, and its 7 is what run returns below.
    file.on_read = [](tal_poll_t& loop, tal_selector_t&) { loop.exit(7); };
    file.on_close = [](tal_poll_t&, tal_selector_t& self) { close(self.descriptor); };
    int pipes[2];
    ASSERT_EQ(pipe2(pipes, O_CLOEXEC), 0);
    tal_selector_t quiet;
    // Nothing is written to this pipe, so it never ends the loop. It has no on_close, so the test
    // closes the descriptor itself, after using it a second time.
    quiet.descriptor = pipes[0];
    const int first = loop->add(std::move(quiet));
    const int second = loop->add(std::move(file));
    EXPECT_EQ(second, first + 1);
    loop->remove(first);
    tal_selector_t again;
    again.descriptor = pipes[0];
    // The first place is free again and lower than any new one, so it is taken.
    EXPECT_EQ(loop->add(std::move(again)), first);
    EXPECT_EQ(loop->run(), 7);
    close(pipes[0]);
    close(pipes[1]);
}

tal_timers_t* timers;
int64_t slow_id;

TEST(timers, fire_once_a_turn_and_catch_up) {
    ASSERT_EQ(tal_runtime_create(), TAL_OK);
    {
        tal_timers_t own;
        timers = &own;
        log.clear();
        // The lambda captures nothing, so it reaches the timers and the number to remove through
        // globals. Values 0, 1 and 2 are logged as a, b and c.
        tal_timers_set_call([](int64_t, tal_t* function, tal_t*) {
            log += char('a' + function->i64);
            if (function->i64 == 2) timers->remove(slow_id); // itself
        });
        EXPECT_EQ(own.next_deadline_ms(), INT64_MAX);
        own.add(1, 0, tal_i64(0));
        // The second argument limits the turns: 2 here, and 0 for no limit.
        own.add(1, 2, tal_i64(1));
        slow_id = own.add(1, 0, tal_i64(2));
        usleep(20'000); // several intervals late
        own.fire_expired();
        EXPECT_EQ(log, "abc");
        // No time passes between these calls, yet a and b fire again, because the missed intervals
        // are still due. Each call works off one of them for each timer.
        own.fire_expired();
        own.fire_expired();
        EXPECT_EQ(log, "abcaba"); // b had two turns, c took itself away
        EXPECT_FALSE(own.remove(slow_id));
    }
    tal_runtime_destroy();
}

TEST(sockets, tell_what_went_wrong) {
    // Port 0 lets the system choose a free one, which is asked for afterwards.
    const int listener = tal_sock_listen_at(htonl(INADDR_LOOPBACK), 0, false);
    ASSERT_GE(listener, 0);
    const int port = tal_sock_port(listener);
    EXPECT_EQ(tal_sock_listen_at(htonl(INADDR_LOOPBACK), uint16_t(port), false), -1);
    EXPECT_EQ(errno, EADDRINUSE);
    // One thread can do both, because the kernel completes the connection while it waits in the
    // listener's queue.
    const int client = tal_sock_connect("localhost", uint16_t(port), 1000), server = tal_sock_accept(listener);
    ASSERT_GE(client, 0);
    EXPECT_TRUE(tal_sock_is_loopback(client));
    EXPECT_EQ(tal_sock_wait_readable(server, 0), 0);
    EXPECT_EQ(tal_sock_send(client, "x", 1), 1);
    EXPECT_EQ(tal_sock_wait_readable(server, 1000), 1);
    tal_sock_close(server);
    tal_sock_close(listener);
    // With the listener closed nobody answers at the port, so the same call that worked before is
    // refused.
    EXPECT_EQ(tal_sock_connect("localhost", uint16_t(port), 1000), -1);
    EXPECT_EQ(errno, ECONNREFUSED);
    uint32_t address;
    EXPECT_EQ(tal_sock_resolve4("no.such.host.invalid", &address), -1);
    tal_sock_close(client);
}

} // namespace

// Which stream a thread draws from.
#include "runtime/random.h"

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <sys/random.h>

namespace {

std::atomic<uint64_t> seed_word = 0;
std::atomic<uint32_t> seed_epoch = 1;
std::atomic<uint32_t> next_stream = 1; // stream 0 belongs to the thread that sets the seed

thread_local tal_rng stream;
thread_local uint32_t stream_epoch = 0;

std::atomic<bool> seeds_guids = false;
thread_local tal_rng guid_stream{0, 0};

} // namespace

// Each seeding raises the epoch, and a thread that finds its own outdated sets up its stream here.
// It begins with 0 against 1, so the first draw does so too.
tal_rng& tal_rand() {
    uint32_t epoch = seed_epoch.load(std::memory_order_acquire);
    if (__builtin_expect(stream_epoch != epoch, 0)) {
        // Increments must be odd for the full period. Stream 1 gets 1 * 2 + 1 = 3, so none that is
        // counted here before a wrap gets the seeding thread's 1.
        stream.increment = (unsigned __int128)next_stream++ * 2 + 1;
        stream.state = stream.increment + seed_word;
        stream_epoch = epoch;
        stream.next();
    }
    return stream;
}

tal_rng& tal_rand_guids() {
    if (seeds_guids.load(std::memory_order_relaxed)) return tal_rand();
    // A filled stream has an odd increment, so 0 means not filled yet.
    if (!guid_stream.increment) {
        tal_rand_system(&guid_stream, sizeof guid_stream);
        guid_stream.increment |= 1;
    }
    return guid_stream;
}

uint64_t tal_rand_seed(uint64_t seed, bool guids_too) {
    seeds_guids = guids_too;
    seed_word = seed;
    // Raised after the word is stored: who sees the new epoch sees the new seed.
    stream_epoch = ++seed_epoch;
    stream = {.state = (unsigned __int128)seed + 1, .increment = 1};
    return stream.next();
}

void tal_rand_system(void* bytes, size_t n) {
    for (size_t done = 0; done < n;) {
        const ssize_t got = getrandom(static_cast<char*>(bytes) + done, n - done, 0);
        if (got > 0) done += size_t(got);
        else if (errno != EINTR) abort(); // every Linux that we run on has it
    }
}

// Values against malloc and free.
#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "measure.h"
#include "mem/heap.h"
#include "runtime/os.h"

namespace {

// Compares the life of a value, from tal_alloc to tal_release, with that of a malloc block given
// the same header. Three patterns take a maker and a releaser: one block at a time, many alive at
// once, and blocks made on one thread and freed on another. In main, both runs a pattern with each
// pair in turn and prints the quickest run of either.
constexpr auto make = [](uint64_t bytes) {
    tal_t* v = tal_alloc(bytes);
    v->type = -TAL_I64;
    v->i64 = 42;
    return v;
};
// The peer also writes a header: that is what an atom is.
constexpr auto make_malloc = [](uint64_t bytes) {
    auto* v = static_cast<tal_t*>(malloc(sizeof(tal_t) + bytes));
    *v = tal_t{};
    v->type = -TAL_I64;
    v->rc = 1;
    v->i64 = 42;
    return v;
};

// At most one block is alive, so an allocator can hand out again what it has just got back.
template <class Make, class Free>
void one_by_one(int n, uint64_t bytes, Make make, Free release) {
    for (int i = 0; i < n; ++i) {
        tal_t* v = make(bytes);
        asm volatile("" : "+r"(v) : : "memory"); // as if somebody used it, and without a way through the stack
        release(v);
    }
}

// All n blocks are alive before the first is freed, and they are freed in the order they were
// made, so reusing a single block is no help here.
template <class Make, class Free>
void many(int n, int rounds, uint64_t bytes, Make make, Free release) {
    // Static, so that the array's storage stays between runs and growing it burdens only the first
    // run of a larger n.
    static std::vector<tal_t*> all;
    all.resize(size_t(n));
    for (int round = 0; round < rounds; ++round) {
        for (auto& v : all) v = make(bytes);
        for (auto& v : all) release(v);
    }
}

// One thread makes blocks, another frees them.
template <class Make, class Free>
void handed_over(int n, uint64_t bytes, Make make, Free release) {
    // The maker can be at most this many blocks ahead: block 4096 goes into slot 0 and waits until
    // block 0 has been taken out.
    constexpr int ring = 4096;
    // Null means an empty slot. Static storage starts out null and the consumer empties each slot
    // it reads, so the next run finds the ring empty again.
    static std::atomic<tal_t*> slots[ring];
    std::thread consumer([&] {
        for (int i = 0; i < n; ++i) {
            tal_t* v;
            while (!(v = slots[i % ring].load(std::memory_order_acquire))) tal_cpu_relax();
            // Relaxed is enough, because an empty slot passes no data on: the consumer already
            // holds the pointer.
            slots[i % ring].store(nullptr, std::memory_order_relaxed);
            release(v);
        }
    });
    for (int i = 0; i < n; ++i) {
        tal_t* v = make(bytes);
        while (slots[i % ring].load(std::memory_order_relaxed)) tal_cpu_relax();
        // Pairs with the consumer's acquire, so that it sees the header written by make before it
        // releases the block.
        slots[i % ring].store(v, std::memory_order_release);
    }
    // Part of the measured time, so the last frees count. The consumer also refers to this call's
    // locals and must end before they go.
    consumer.join();
}

} // namespace

int main() {
    // Has to come before the first tal_alloc.
    tal_heap_init();
    auto release = [](tal_t* v) { tal_release(v); };
    auto release_malloc = [](tal_t* v) { free(v); };
    // Short runs, so that on a busy machine some of them are left alone.
    auto both = [&](const std::string& what, int runs, auto run) {
        double ours = 1e9, theirs = 1e9;
        for (int i = 0; i < runs; ++i) {
            // Single runs in turns, so that a disturbance is likely to meet both sides.
            ours = std::min(ours, best_of(1, [&] { run(make, release); }));
            theirs = std::min(theirs, best_of(1, [&] { run(make_malloc, release_malloc); }));
        }
        compare(what.c_str(), ours, "malloc", theirs);
    };
    both("100k atoms, one at a time", 100, [](auto m, auto f) {
        // An atom's item lies in the header, so it asks for 0 further bytes.
        one_by_one(
            100'000, 0, [m](uint64_t) { return m(0); }, f);
    });
    for (uint64_t bytes : {100, 1000, 4000, 16000, 60000}) {
        both("100k of " + std::to_string(sizeof(tal_t) + bytes) + " bytes, one at a time", 100,
             [&](auto m, auto f) { one_by_one(100'000, bytes, m, f); });
    }
    both("1,000 atoms made, then freed, 100 times", 100, [](auto m, auto f) { many(1000, 100, 0, m, f); });
    both("a million atoms made, then freed", 20, [](auto m, auto f) { many(1'000'000, 1, 0, m, f); });
    both("100 blocks of 60,000 bytes, 100 times", 100, [](auto m, auto f) { many(100, 100, 60000, m, f); });
    both("1,000 blocks of 1 MiB, one at a time", 100, [](auto m, auto f) { one_by_one(1000, 1 << 20, m, f); });
    both("a million atoms freed by another thread", 10, [](auto m, auto f) { handed_over(1'000'000, 0, m, f); });
    both("100k of 1,032 bytes freed by another", 10, [](auto m, auto f) { handed_over(100'000, 1000, m, f); });
}

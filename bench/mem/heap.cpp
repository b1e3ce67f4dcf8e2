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

tal_t* make(uint64_t bytes) {
    tal_t* v = tal_alloc(bytes);
    v->type = -TAL_I64;
    v->i64 = 42;
    return v;
}
// The peer also writes a header: that is what an atom is.
tal_t* make_malloc(uint64_t bytes) {
    auto* v = static_cast<tal_t*>(malloc(sizeof(tal_t) + bytes));
    *v = tal_t{};
    v->type = -TAL_I64;
    v->rc = 1;
    v->i64 = 42;
    return v;
}

template <class Make, class Free> void one_by_one(int n, uint64_t bytes, Make make, Free release) {
    for (int i = 0; i < n; ++i) {
        tal_t* v = make(bytes);
        keep(v);
        release(v);
    }
}

template <class Make, class Free> void many(int n, int rounds, uint64_t bytes, Make make, Free release) {
    static std::vector<tal_t*> all;
    all.resize(size_t(n));
    for (int round = 0; round < rounds; ++round) {
        for (auto& v : all) v = make(bytes);
        for (auto& v : all) release(v);
    }
}

// One thread makes blocks, another frees them.
template <class Make, class Free> void handed_over(int n, uint64_t bytes, Make make, Free release) {
    constexpr int ring = 4096;
    static std::atomic<tal_t*> slots[ring];
    std::thread consumer([&] {
        for (int i = 0; i < n; ++i) {
            tal_t* v;
            while (!(v = slots[i % ring].load(std::memory_order_acquire))) tal_cpu_relax();
            slots[i % ring].store(nullptr, std::memory_order_relaxed);
            release(v);
        }
    });
    for (int i = 0; i < n; ++i) {
        tal_t* v = make(bytes);
        while (slots[i % ring].load(std::memory_order_relaxed)) tal_cpu_relax();
        slots[i % ring].store(v, std::memory_order_release);
    }
    consumer.join();
}

} // namespace

int main() {
    tal_heap_init();
    auto release = [](tal_t* v) { tal_release(v); };
    auto release_malloc = [](tal_t* v) { free(v); };
    auto both = [&](const char* what, double count, auto run) {
        double ours = best_of(5, [&] { run(make, release); });
        compare((what + std::string(", ns each")).c_str(), ours / count * 1e6, "malloc", best_of(5, [&] { run(make_malloc, release_malloc); }) / count * 1e6);
    };
    both("an atom made and freed", 2e7, [](auto m, auto f) { one_by_one(20'000'000, 0, m, f); });
    for (uint64_t bytes : {100, 1000, 4000, 16000, 60000}) {
        char name[64];
        snprintf(name, sizeof name, "%llu bytes made and freed", (unsigned long long)bytes);
        both(name, 1e7, [&](auto m, auto f) { one_by_one(10'000'000, bytes, m, f); });
    }
    both("1,000 atoms made, then freed", 1e7, [](auto m, auto f) { many(1000, 10'000, 0, m, f); });
    both("a million atoms made, then freed", 1e7, [](auto m, auto f) { many(1'000'000, 10, 0, m, f); });
    both("100 blocks of 60,000 bytes, then freed", 1e6, [](auto m, auto f) { many(100, 10'000, 60000, m, f); });
    both("atoms freed by another thread", 1e7, [](auto m, auto f) { handed_over(10'000'000, 0, m, f); });
    both("1,000 bytes freed by another thread", 3e6, [](auto m, auto f) { handed_over(3'000'000, 1000, m, f); });
    both("1 MiB made and freed", 1e6, [](auto m, auto f) { one_by_one(1'000'000, 1 << 20, m, f); });
}

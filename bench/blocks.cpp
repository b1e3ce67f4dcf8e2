// Values made and freed, against malloc and free.
#include <cstdlib>
#include <string>
#include <vector>

#include "measure.h"
#include "mem/heap.h"

// Times two million rounds of making and freeing a single value at five payload sizes, first
// through tal_alloc and then through malloc, and prints the two side by side.
int main() {
    constexpr int rounds = 2'000'000;
    for (size_t bytes : {8, 100, 1000, 10'000, 60'000}) {
        const double ours = best_of(5, [&] {
            for (int i = 0; i < rounds; ++i) {
                tal_t* v = tal_alloc(bytes);
                keep(v);
                tal_free(v);
            }
        });
        const double theirs = best_of(5, [&] {
            for (int i = 0; i < rounds; ++i) {
                // The header comes on top of the payload, as in a value, so both sides serve equal
                // room.
                void* p = std::malloc(bytes + sizeof(tal_t));
                keep(p);
                std::free(p);
            }
        });
        compare(("2m values of " + std::to_string(bytes) + " bytes, one at a time").c_str(), ours, "malloc", theirs);
    }
}

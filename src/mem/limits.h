// How much memory there is: what the machine has, or less where a control group says so. Of addresses there are enough,
// unless `ulimit -v` limits them: the system refuses at once what goes beyond it.
#pragma once

#include <atomic>
#include <cstdint>

uint64_t tal_physical_memory(); // as much as this process may ever take
uint64_t tal_address_limit();   // `ulimit -v`, as it was when first asked; UINT64_MAX for none
uint64_t tal_free_addresses();  // what `ulimit -v` leaves now; UINT64_MAX for no limit
uint64_t tal_swap_space();
// Of this process, outside of the heap: parts of compressed files that were expanded.
inline std::atomic<int64_t> tal_expanded_memory = 0;
// The same: large blocks of the C++ library, which may not be filled yet, and the tables of symbols.
inline std::atomic<int64_t> tal_library_memory = 0;

uint64_t tal_written_memory();   // what this process has of it for itself: pages that were written, swapped ones too
uint64_t tal_available_memory(); // what can be had now, swap space and cached files included

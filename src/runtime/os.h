// What the program asks of the system: memory pages, threads, clocks. Linux.
#pragma once

#include <cstddef>
#include <cstdint>

void* tal_vm_alloc(size_t bytes); // zeroed pages, taken when touched; null when refused
void* tal_vm_alloc_aligned(size_t bytes, size_t alignment);
void tal_vm_free(void* p, size_t bytes);
void tal_vm_release(void* p, size_t bytes); // gives the pages back, keeps the addresses
bool tal_vm_hugepage(void* p, size_t bytes);

uint32_t tal_cpu_count(); // processors that this process may use
uint64_t tal_physical_memory();

int64_t tal_now_ns();       // since 1970, UTC
int64_t tal_monotonic_ns(); // for measuring

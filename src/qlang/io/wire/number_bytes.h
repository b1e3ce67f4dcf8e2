// Numbers as they lie in messages and files: at any address, in either order of their bytes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "vec/types.h"

template <class T>
T wire_load(const void* from, bool swap) {
    uint8_t bytes[sizeof(T)];
    std::memcpy(bytes, from, sizeof(T));
    if (swap && sizeof(T) <= 8) std::reverse(bytes, bytes + sizeof(T)); // a GUID has no order
    T x;
    std::memcpy(&x, bytes, sizeof(T));
    return x;
}

template <class T>
void wire_store(void* to, T x, bool swap) {
    x = wire_load<T>(&x, swap);
    std::memcpy(to, &x, sizeof(T));
}

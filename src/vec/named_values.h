#pragma once

#include <span>

#include "vec/dict.h"

// A dictionary from names to values.
struct named_value {
    const char* name;
    ref value;
};
ref named_values(std::span<named_value> all);
template <size_t N>
ref named_values(named_value (&&all)[N]) {
    return named_values(std::span<named_value>(all));
}

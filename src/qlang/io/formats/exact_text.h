// Items as files and downloads hold them: other programs read the same value, whatever digits the screen shows. What an
// infinite float and a null look like is up to the format.
#pragma once

#include <algorithm>

#include "ops/items/item_text.h"
#include "runtime/numbers.h"

// At most longest_item_text characters.
template <class T>
char* write_exact(char* to, typename T::item x) {
    char* const begin = to;
    const auto with_hyphens = [&](int n) { std::replace(begin, begin + n, '.', '-'); };
    if constexpr (T::cls == type_class::boolean) {
        return x ? std::copy_n("true", 4, to) : std::copy_n("false", 5, to);
    } else if constexpr (T::cls == type_class::byte) {
        return write_hex(std::copy_n("0x", 2, to), &x, 1);
    } else if constexpr (T::cls == type_class::guid) {
        return write_guid(to, x);
    } else if constexpr (T::cls == type_class::integer) {
        return std::to_chars(to, to + longest_item_text, x).ptr;
    } else if constexpr (T::cls == type_class::real) {
        return tal_write_shortest(to, x);
    } else if constexpr (T::code == TAL_DATE || T::code == TAL_MONTH) {
        to = write_shown_temporal<T>(to, x);
        with_hyphens(int(to - begin));
        if constexpr (T::code == TAL_MONTH) *to++ = 'm';
        return to;
    } else if constexpr (T::cls == type_class::instant) { // 2024-01-15 10:30:00.5
        constexpr int date = 10;
        to = write_shown_temporal<T>(to, x);
        with_hyphens(date);
        begin[date] = ' ';
        while (to[-1] == '0') --to;
        return to[-1] == '.' ? to - 1 : to;
    } else if constexpr (T::is_temporal) {
        return write_shown_temporal<T>(to, x);
    } else {
        return to;
    }
}

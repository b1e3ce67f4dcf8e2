// Integers and floats out of text.
#include "runtime/numbers.h"
#include "runtime/ascii.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

namespace {

constexpr double powers_of_ten[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                                    1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};
constexpr int exact_power = 22, exact_digits = 15, most_digits = 18;

// Floats are often written with 16 or 17 digits. Where a long double has 64 bits, one operation on it answers as exactly as
// those tell; the double is right unless they say that it lies in the middle between two. False then, and elsewhere.
bool through_long_double([[maybe_unused]] uint64_t mantissa, [[maybe_unused]] int exponent,
                         [[maybe_unused]] double* out) {
#if LDBL_MANT_DIG == 64
    static constexpr long double powers[] = {1e0L,  1e1L,  1e2L,  1e3L,  1e4L,  1e5L,  1e6L,  1e7L,  1e8L,  1e9L,
                                             1e10L, 1e11L, 1e12L, 1e13L, 1e14L, 1e15L, 1e16L, 1e17L, 1e18L, 1e19L,
                                             1e20L, 1e21L, 1e22L, 1e23L, 1e24L, 1e25L, 1e26L, 1e27L};
    if (!mantissa || exponent < -27 || exponent > 27) return false;
    const auto whole = static_cast<long double>(int64_t(mantissa));
    const long double value = exponent < 0 ? whole / powers[-exponent] : whole * powers[exponent];
    uint64_t bits;
    std::memcpy(&bits, &value, sizeof bits);
    *out = double(value);
    return (bits & 0x7ff) != 0x400;
#else
    return false;
#endif
}

char lower(char c) { return c | 0x20; }

bool is_word(const char* p, const char* end, const char* word) {
    for (; *word; ++word, ++p) {
        if (p == end || lower(*p) != *word) return false;
    }
    return true;
}

// Digits folded into `value` while it stays exact; answers where they end.
const char* scan_digits(const char* p, const char* end, uint64_t& value) {
    for (; end - p >= 8 && value < 10'000'000'000 && tal_is_8_digits(tal_load_8(p)); p += 8) {
        value = value * 100'000'000 + tal_parse_8_digits(tal_load_8(p));
    }
    return p;
}

} // namespace

size_t tal_parse_i64(const char* text, size_t n, int64_t* out) {
    const char *p = text, *end = text + n;
    bool negative = p < end && *p == '-';
    if (p < end && (*p == '-' || *p == '+')) ++p;
    const char* digits = p;
    uint64_t value = 0;
    p = scan_digits(p, end, value);
    for (; p < end && is_digit(*p); ++p) {
        if (__builtin_mul_overflow(value, 10, &value) || __builtin_add_overflow(value, *p - '0', &value)) return 0;
    }
    if (p == digits || value > uint64_t(INT64_MAX) + negative) return 0;
    *out = int64_t(negative ? -value : value);
    return size_t(p - text);
}

size_t tal_parse_f64(const char* text, size_t n, double* out) {
    const char *p = text, *end = text + n;
    bool negative = p < end && *p == '-';
    if (p < end && (*p == '-' || *p == '+')) ++p;
    auto done = [&](double value, const char* to) {
        *out = negative ? -value : value;
        return size_t(to - text);
    };
    if (is_word(p, end, "nan")) {
        *out = std::bit_cast<double>(0xfff8000000000000);
        return size_t(p + 3 - text);
    }
    if (is_word(p, end, "inf")) return done(std::numeric_limits<double>::infinity(), p + 3);
    if (is_word(p, end, "0w")) return done(std::numeric_limits<double>::infinity(), p + 2);

    // Few digits and a small exponent, the usual case: one exact operation on exact values.
    const char* start = p;
    uint64_t mantissa = 0;
    int digits = 0, exponent = 0;
    auto read_digits = [&] {
        auto read_one = [&] {
            if (digits < most_digits) mantissa = mantissa * 10 + uint64_t(*p - '0');
            digits += mantissa != 0;
            ++p;
        };
        while (!mantissa && p < end && is_digit(*p)) read_one();
        for (; end - p >= 8 && digits <= most_digits - 8 && tal_is_8_digits(tal_load_8(p)); p += 8, digits += 8)
            mantissa = mantissa * 100'000'000 + tal_parse_8_digits(tal_load_8(p));
        while (p < end && is_digit(*p)) read_one();
    };
    read_digits();
    ptrdiff_t seen = p - start;
    if (p < end && *p == '.') {
        const char* fraction = ++p;
        read_digits();
        exponent = -int(p - fraction);
        seen += p - fraction;
    }
    if (!seen) return 0;
    if (p < end && lower(*p) == 'e') {
        const char* e = p + 1;
        bool down = e < end && *e == '-';
        if (e < end && (*e == '-' || *e == '+')) ++e;
        if (e < end && is_digit(*e)) {
            int power = 0;
            for (; e < end && is_digit(*e); ++e) power = power < 100'000 ? power * 10 + (*e - '0') : power;
            exponent += down ? -power : power;
            p = e;
        }
    }
    if (digits <= exact_digits && exponent >= -exact_power && exponent <= exact_power) {
        double value = double(mantissa);
        return done(exponent < 0 ? value / powers_of_ten[-exponent] : value * powers_of_ten[exponent], p);
    }
    double value = 0;
    if (digits <= most_digits && through_long_double(mantissa, exponent, &value)) return done(value, p);
    value = 0;
    if (std::from_chars(start, p, value).ec == std::errc::result_out_of_range) {
        value = exponent + digits > 0 ? std::numeric_limits<double>::infinity() : 0;
    }
    return done(value, p);
}

size_t tal_parse_u64_hex(const char* text, size_t n, uint64_t* out) {
    uint64_t value = 0;
    size_t i = 0;
    for (; i < n && i < 16; ++i) {
        int digit = tal_hex_digit(text[i]);
        if (digit < 0) break;
        value = value * 16 + uint64_t(digit);
    }
    if (i) *out = value;
    return i;
}

bool tal_parse_guid(const char* text, size_t n, uint8_t bytes[16]) {
    if (n != 36) return false;
    for (size_t i = 0; i < n;) {
        if (i == 8 || i == 13 || i == 18 || i == 23) {
            if (text[i++] != '-') return false;
            continue;
        }
        int high = tal_hex_digit(text[i]), low = tal_hex_digit(text[i + 1]);
        if (high < 0 || low < 0) return false;
        *bytes++ = uint8_t(high * 16 + low);
        i += 2;
    }
    return true;
}

namespace {

// Digits without zeros at the end, and the power of ten of the first one.
struct decimal {
    char digits[24];
    int count, exponent;
};

// The float as so many digits, 1 to 15, which decimal arithmetic alone would give. Moving them in front of the point takes
// one multiplication by an exact power of ten. Its error is so small that only a rest next to a half needs the exact way:
// false then, and for very large and small numbers.
bool rounded(double size, int digits, decimal* out) {
    constexpr double smallest = 1e-15, largest = 1e22;
    if (digits > exact_digits || !(size >= smallest && size < largest)) return false;
    int exponent = 0; // of the first digit
    while (exponent < exact_power && size >= powers_of_ten[exponent + 1]) ++exponent;
    while (exponent <= 0 && exponent > -15 && size * powers_of_ten[-exponent] < 1) --exponent;
    const int shift = digits - 1 - exponent;
    if (shift > exact_power) return false;
    const double moved = shift < 0 ? size / powers_of_ten[-shift] : size * powers_of_ten[shift];
    uint64_t whole = uint64_t(moved);
    const double rest = moved - double(whole);
    if (std::fabs(rest - 0.5) <= moved * 0x1p-51) return false;
    whole += rest > 0.5;
    if (double(whole) >= powers_of_ten[digits]) {
        whole /= 10;
        ++exponent;
    }
    const char* end = std::to_chars(out->digits, out->digits + sizeof out->digits, whole).ptr;
    while (end > out->digits + 1 && end[-1] == '0') --end;
    out->count = int(end - out->digits);
    out->exponent = exponent;
    return true;
}

// With an exponent where the first digit stands below 10^least or at 10^most and above.
char* lay_out(char* to, bool negative, const decimal& d, int least, int most) {
    const auto put = [&](const char* from, int n) { to = std::copy_n(from, n, to); };
    if (negative) *to++ = '-';
    if (d.exponent < least || d.exponent >= most) {
        *to++ = d.digits[0];
        if (d.count > 1) *to++ = '.';
        put(d.digits + 1, d.count - 1);
        *to++ = 'e';
        *to++ = d.exponent < 0 ? '-' : '+';
        const int power = std::abs(d.exponent);
        if (power >= 100) *to++ = char('0' + power / 100);
        *to++ = char('0' + power / 10 % 10);
        *to++ = char('0' + power % 10);
    } else if (d.exponent < 0) {
        put("0.000", 1 - d.exponent);
        put(d.digits, d.count);
    } else {
        const int in_front = std::min(d.count, d.exponent + 1);
        put(d.digits, in_front);
        to = std::fill_n(to, d.exponent + 1 - in_front, '0');
        if (d.count > in_front) *to++ = '.';
        put(d.digits + in_front, d.count - in_front);
    }
    return to;
}

template <class T>
decimal shortest(T size) {
    char text[32]; // d.ddde+dd
    const char* end = std::to_chars(text, text + sizeof text, size, std::chars_format::scientific).ptr;
    decimal d{{text[0]}, 1, 0};
    const char* at = text + 1;
    if (*at == '.') {
        for (++at; is_digit(*at); ++at) d.digits[d.count++] = *at;
    }
    std::from_chars(at + 1 + (at[1] == '+'), end, d.exponent);
    return d;
}

// Powers of ten that are written without an exponent: where that shows no digit that the type does not have.
constexpr int least_plain = -4;
template <class T>
constexpr int most_plain = std::numeric_limits<T>::digits10;

template <class T>
char* write_whole(char* to, T x) {
    if (x == 0 && std::signbit(x)) *to++ = '-';
    to = std::to_chars(to, to + 20, int64_t(x)).ptr;
    return std::copy_n(".0", 2, to);
}
template <class T>
bool is_whole(T x) {
    return std::fabs(x) < T(powers_of_ten[most_plain<T>]) && x == T(int64_t(x));
}

} // namespace

char* tal_write_f64(char* to, double x, int digits) {
    const double size = std::fabs(x);
    if (size < 1e15 && size == double(int64_t(size)) && size < powers_of_ten[digits])
        return std::to_chars(to, to + 24, int64_t(x)).ptr;
    decimal d;
    if (!rounded(size, digits, &d)) return std::to_chars(to, to + 32, x, std::chars_format::general, digits).ptr;
    return lay_out(to, x < 0, d, -4, digits);
}

// Two numbers of 15 digits are never the same float, so when that many read back, fewer can only be less.
char* tal_write_shortest(char* to, double x) {
    if (is_whole(x)) return write_whole(to, x);
    const double size = std::fabs(x);
    decimal d;
    const auto reads_back = [&] {
        const int behind = d.count - 1 - d.exponent; // digits behind the point
        uint64_t mantissa = 0;
        for (int i = 0; i < d.count; ++i) mantissa = mantissa * 10 + uint64_t(d.digits[i] - '0');
        return behind >= 0 && behind <= exact_power && double(mantissa) / powers_of_ten[behind] == size;
    };
    if (!rounded(size, exact_digits, &d) || !reads_back()) d = shortest(size);
    return lay_out(to, x < 0, d, least_plain, most_plain<double>);
}
char* tal_write_shortest(char* to, float x) {
    if (is_whole(x)) return write_whole(to, x);
    return lay_out(to, x < 0, shortest(std::fabs(x)), least_plain, most_plain<float>);
}

// They are the digits of a whole number.
std::string_view tal_few_decimals(int64_t decimals, double x, std::span<char, 32> text) {
    constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6};
    if (decimals >= int64_t(std::size(powers)) || !(std::fabs(x) < 1e9)) return {};
    const double scaled = std::fabs(x) * powers[decimals], whole = std::floor(scaled), rest = scaled - whole;
    if (std::fabs(rest - 0.5) <= scaled * 0x1p-51) return {};
    char* at = text.data() + text.size();
    auto digits = uint64_t(whole + (rest > 0.5));
    for (int64_t place = 0; digits || place <= decimals; ++place) {
        if (place == decimals && decimals) *--at = '.';
        *--at = char('0' + digits % 10);
        digits /= 10;
    }
    if (std::signbit(x)) *--at = '-';
    return {at, size_t(text.data() + text.size() - at)};
}

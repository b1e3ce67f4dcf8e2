// JSON that yyjson has parsed, and the q values of its parts.
#pragma once

#include <memory>
#include <yyjson.hpp>

#include "mem/heap.h"
#include "vec/types.h"

using yyjson::yyjson_val;

// What is parsed takes several times the memory of its text: it comes from the heap, which knows whether there is so much.
inline constexpr yyjson::yyjson_alc json_memory{
    [](void*, size_t n) { return tal_alloc_raw(n); },
    [](void*, void* p, size_t, size_t n) { return tal_realloc_raw(p, n); },
    [](void*, void* p) { tal_free_raw(p); },
    nullptr,
};

struct json_document {
    // Nothing for text that is no JSON. With YYJSON_READ_STOP_WHEN_DONE more text may follow the value.
    explicit json_document(std::string_view text, yyjson::yyjson_read_flag flags = 0,
                           const yyjson::yyjson_alc* memory = &json_memory, yyjson::yyjson_read_err* why = nullptr) {
        constexpr auto lenient = yyjson::YYJSON_READ_ALLOW_INF_AND_NAN | yyjson::YYJSON_READ_ALLOW_INVALID_UNICODE;
        parsed.reset(yyjson::yyjson_read_opts(const_cast<char*>(text.data()), text.size(), lenient | flags, memory,
                                              why)); // it writes only where it is told to parse in place
    }
    explicit operator bool() const { return bool(parsed); }
    yyjson_val* root() const { return parsed->root; }
    size_t length() const { return parsed->dat_read; } // of the text that was read

private:
    struct release {
        void operator()(yyjson::yyjson_doc* doc) const { yyjson::yyjson_doc_free(doc); }
    };
    std::unique_ptr<yyjson::yyjson_doc, release> parsed;
};

// 'parse, and where in the text, which is to hold one value, or any number of them.
ref json_refusal(std::string_view text, bool any_number);

inline std::string_view json_text(yyjson_val* string) {
    return {yyjson::unsafe_yyjson_get_str(string), yyjson::unsafe_yyjson_get_len(string)};
}

// An integer that a long holds.
inline bool json_is_whole(yyjson_val* x) {
    return yyjson::unsafe_yyjson_is_sint(x) || (yyjson::unsafe_yyjson_is_uint(x) && x->uni.u64 <= INT64_MAX);
}
inline double json_float(yyjson_val* number) {
    const double value = yyjson::unsafe_yyjson_get_num(number);
    return value == value ? value : type_row<TAL_F64>::null();
}

// Whether integers stay longs, or become floats as all numbers of JSON.
enum class json_numbers : uint8_t { floats, as_written };
ref json_value(yyjson_val* x, json_numbers numbers);
// Several as one: numbers or booleans a vector, objects with the same keys a table, else a list.
ref json_values(yyjson_val* const* cells, int64_t n, json_numbers numbers);

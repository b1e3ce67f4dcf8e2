// Ownership: a `ref` owns one reference to a value and moves. A function that takes a ref consumes
// it; one that takes a tal_t* borrows it for the call. One that takes a ref&& changes the value in
// place where nobody else holds it: it consumes it when it succeeds, and when it fails the caller
// still has it, whole.
//
// What comes back says what can happen:
//   ref                 a new reference to a value, or an error
//   failure             nothing but why it was not done (mem/error.h)
//   std::optional<ref>  the same as ref, or nothing: there is none, or another way has to do it
#pragma once

#include <utility>

#include "mem/heap.h"

class [[nodiscard]] ref {
public:
    ref() = default;
    explicit ref(tal_t* owned) : value(owned) {}
    ref(ref&& other) noexcept : value(std::exchange(other.value, nullptr)) {}
    ref& operator=(ref&& other) noexcept {
        tal_t* old = std::exchange(value, std::exchange(other.value, nullptr));
        tal_release(old);
        return *this;
    }
    ref(const ref&) = delete;
    ref& operator=(const ref&) = delete;
    ~ref() { tal_release(value); }

    // An error, which the caller passes on or handles. An absent value (null) is not a failure.
    bool failed() const { return tal_is_error(value); }
    explicit operator bool() const { return value != nullptr; }

    tal_t* get() const { return value; }
    tal_t* operator->() const { return value; }
    operator tal_t*() const& { return value; }
    operator tal_t*() && = delete; // it would dangle: give the result a name, and test it

    ref share() const {
        tal_retain(value);
        return ref(value);
    }
    // Gives the reference away, for a slot that will own it.
    [[nodiscard]] tal_t* detach() { return std::exchange(value, nullptr); }

private:
    tal_t* value = nullptr;
};

// One more reference to a borrowed value.
inline ref share(tal_t* borrowed) {
    tal_retain(borrowed);
    return ref(borrowed);
}

inline ref tal_null() { return ref(&__tal_null); }

// A slot of a list, dictionary or table, as the owner that it is: `owner(tal_items(list)[i]) = ...`.
static_assert(sizeof(ref) == sizeof(tal_t*));
inline ref& owner(tal_t*& slot) { return reinterpret_cast<ref&>(slot); }

// The value itself when nobody else holds it, else a private copy: what comes back may be written.
// A slice becomes a plain vector. Fails with "oom".
ref tal_cow(ref&& v);
inline bool tal_is_shared(const tal_t* v) {
    return v->rc != 1 || (v->attrs & TAL_ATTR_NOREF) || tal_mmod(v) != TAL_MMOD_HEAP;
}

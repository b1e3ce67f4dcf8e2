// What calls answer, one after the other: a vector as long as all of it are atoms of one type, from the first other one
// on a list. Plain numbers are stored as they come, and no atom is made for them. When an interrupt is asked for, the
// next answer is refused, so that no loop that collects need look.
#pragma once

#include "interpreter/machine.h"

class results {
public:
    explicit results(int64_t expected) : room(expected) {} // there may be more

    // False when the answer is an error, or after one, which `done` then answers.
    bool add(ref answer);
    template <class T>
    bool add_item(typename T::item x);
    bool add(val answer) {
        if (answer.is(val::i64)) return add_item<type_row<TAL_I64>>(answer.as_i64());
        if (answer.is(val::f64)) return add_item<type_row<TAL_F64>>(answer.as_f64());
        if (answer.is(val::b8)) return add_item<type_row<TAL_B8>>(uint8_t(answer.as_i64()));
        return answer.is_boxed() ? add(std::move(answer).box()) : add_other(std::move(answer));
    }
    tal_t* open() const { return out && out->len < room ? out.get() : nullptr; } // those so far, where one more fits
    ref done();
    ref done_as_list();
    // They will be razed, so that vectors may lie one behind the other at once.
    void join() { joins = true; }

protected:
    results(int64_t expected, bool packs_texts) : room(expected), packs_texts(packs_texts) {}
    ref take(); // what there is: a vector, a list, or an error

private:
    bool add_other(val plain); // a letter, symbol, moment or narrow number
    bool start(int8_t type);
    bool loosen();
    bool join(ref& vector);
    bool note_joined(int64_t start, int64_t length);
    bool note_first() { return !std::exchange(is_first, false) || note_joined(0, out->len); } // before more comes
    ref taken_apart();
    bool go_on();
    bool has_room() { return (out->len < room && (out->len & 1023)) || go_on(); }

    int64_t room;
    bool packs_texts = false; // many char vectors are kept as one string vector
    bool joins = false;
    bool is_first = false; // `out` is a vector that came, and nothing else so far
    ref out, problem;
    ref joined; // start and length in `out` of each that came as a vector
};

template <class T>
bool results::add_item(typename T::item x) {
    if (!out && !problem && !start(T::code)) return false;
    if (problem || out->type != T::code) return add(make_atom<T>(x));
    if (!has_room()) return false;
    if (T::is_null(x)) out->attrs |= TAL_ATTR_HAS_NULLS;
    tal_data<typename T::item>(out)[out->len++] = x;
    return true;
}

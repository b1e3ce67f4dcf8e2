// What a function answers, call by call: a vector as long as all of it are atoms of one type, else a list.
#pragma once

#include "interpreter/machine.h"

class result_items {
public:
    explicit result_items(int64_t expected) : expected(expected) {}

    bool add(val answer) { // false after an error
        if (__builtin_expect(answer.is(kind) && filled < expected && kind != val::none, 1)) {
            store(answer);
            return true;
        }
        return add_other(std::move(answer));
    }
    ref done();

private:
    int64_t expected, filled = 0;
    val::kind kind = val::none; // of plain numbers that lie in a vector; none: `out` is a list
    ref out;
    bool nulls = false;

    void store(const val& answer) {
        if (kind == val::b8) tal_data<uint8_t>(out)[filled++] = uint8_t(answer.as_i64());
        else {
            nulls |=
                kind == val::i64 ? answer.as_i64() == type_row<TAL_I64>::null() : answer.as_f64() != answer.as_f64();
            tal_data<int64_t>(out)[filled++] = answer.bits();
        }
    }
    bool add_other(val answer);
};

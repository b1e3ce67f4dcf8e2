// Steps over columns, such as `price*size*1-fee` or `(a=3)|v>50`, worked out for a block of rows at a time: what one
// step makes is still in the cache when the next one reads it, and no column is made on the way. Conditions of a
// filter, inputs of aggregates and new columns are all steps of an expression.
//
//     expression e;
//     int worth = e.apply(tal_op::mul, e.column(price), e.column(size));
//     if (worth >= 0) ref column = evaluate(e, worth, rows);
//
// Each call answers the number of a step. Equal steps are one, and a step of constants is a constant. What has no loop
// for its types is `refused`, and so is all that would stand on it; whoever asks for it has to go another way, which
// tells the user what is wrong.
#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "ops/expression/member_set.h"
#include "ops/expression/symbol_memory.h"
#include "ops/items/kernels.h"
#include "ops/rows/read_ahead.h"
#include "ops/rows/row_set.h"
#include "ops/rows/texts.h"

// Whoever goes over long columns takes so few rows at a time, as long as steps are loops: what they read and write lies in
// the first cache then, and memory brings the next rows meanwhile. Words that are called want longer vectors.
inline constexpr int64_t step_rows = 512;
inline constexpr int64_t long_column = 1 << 18; // others lie in a cache already

class expression {
public:
    static constexpr int refused = -1;

    expression() = default;
    expression(const expression&) = delete;
    ~expression(); // counts it, where TAL_EXPR_STATS in the environment asks for that

    int column(tal_t* column);    // borrowed, for as long as the expression is used
    int positions(tal_t* column); // an enumeration's, as longs
    int row_number();             // the place of each row in its table
    int constant(tal_t* value);   // an atom; or for a word that takes it whole, anything

    int apply(tal_op op, int x, int y);
    // Any function that answers a vector item by item. It runs on several threads, on vectors of some thousand items
    // that it must not keep; the type of what it answers depends on the types of its arguments alone. What it says of a
    // symbol beside a constant is asked once.
    using unary_word = ref (*)(tal_t*);
    using binary_word = ref (*)(tal_t*, tal_t*);
    int call(unary_word f, int x);
    int call(binary_word f, int x, int y);
    // The same for a question about texts that has more to it than a function. What it answers for texts may be texts:
    // those are there for other steps alone, as no column is made of them.
    int ask(text_question f, int texts);
    ref asked_of_column(int step) const; // all answers at once, where a column is asked; null for other steps
    bool can_be_column(int step) const { return type(step) != TAL_STR || !calls_words(step); }

    int within(int x, tal_t* bounds);       // a vector of two
    int in(int x, tal_t* values);           // a vector of x's type, which are no long texts
    int choose(int flags, int yes, int no); // of one type, or numbers
    int at(tal_t* items, int positions);    // the last item where there is no such position
    // The value beside the first of the keys that equals x, or its null. Refused where keys lie too far apart for a list with
    // a place for each number, or symbol, between the least and the greatest.
    int beside(tal_t* keys, tal_t* values, int x);

    int8_t type(int step) const { return steps[size_t(step)].type; } // of a vector with its items
    bool is_constant(int step) const { return steps[size_t(step)].how == kind::constant; }
    tal_t* constant_of(int step) const { return steps[size_t(step)].value; }
    tal_t* column_of(int step) const { return steps[size_t(step)].column; } // none for other steps
    int step_of(const tal_t* column) const; // where steps read that column already, else `refused`
    template <class F>
    void each_column(F&& f) const { // that steps read
        for (const step& s : steps) {
            if (s.column) f(s.column);
        }
    }
    bool may_have_nulls(int step) const;
    ref vector_of(int step, int64_t n) const; // n items as the step gives them, not yet written
    int cost(int step) const;                 // roughly, of all that it stands on
    bool calls_words(int step) const { return steps[size_t(step)].calls; }
    bool is_one_loop(int step) const; // over columns and constants
    int64_t rows_at_once(const std::vector<int>& wanted, int64_t rows) const {
        const bool calls = std::ranges::any_of(wanted, [&](int k) { return calls_words(k); });
        return calls || rows < long_column ? block_rows : step_rows;
    }

    // For those who know a shorter way to the answer: a column beside a constant, as `column op value`, or
    // `column in value` where `among`; and flags that are true where two others are.
    struct comparison {
        tal_t* column = nullptr; // none for other steps
        tal_op op = tal_op::eq;
        bool among = false;
        tal_t* value = nullptr;
    };
    comparison compares(int step) const;
    // Of the rows from `start` up to `end`, those whose numbers meet a condition such as `row<1000`; false for other steps.
    bool bounds_rows(int step, int64_t* start, int64_t* end) const;
    // `2*a+b-3`: whole numbers of 64 bits that are the sum of so many times some columns without nulls.
    struct term {
        const tal_t* column; // none for the constant
        int64_t times;
    };
    bool is_linear(int step, std::vector<term>* terms, int64_t times = 1) const;
    bool joins(int step, int parts[2]) const;

private:
    friend class expression_run;
    enum class kind : uint8_t { column, row_number, constant, compute, same_symbol, call, in, choose, at };
    struct inputs {
        int at[3];
        inputs(int x = refused, int y = refused, int z = refused) : at{x, y, z} {}
        int operator[](int i) const { return at[i]; }
        bool operator==(const inputs&) const = default;
        const int* begin() const { return at; }
        const int* end() const { return at + 3; }
    };
    struct step {
        kind how;
        int8_t type = TAL_B8;
        uint8_t width = 1;
        tal_op op = {};
        inputs from;        // the steps that it reads
        bool calls = false; // a word, or stands on a step that does
        tal_t* column = nullptr;
        ref value;         // a constant, or the vector that is looked into
        uint64_t item = 0; // a constant as it lies in a vector, or the first position of one that is looked into
        unary_word unary = nullptr;
        binary_word binary = nullptr;
        std::shared_ptr<const text_question> asks;
        std::optional<binary_kernel> kernel;
        span_fn same = nullptr; // none: no item can be that symbol
        std::shared_ptr<const member_set> set;
        std::shared_ptr<const symbol_memory> memory;
    };

    int refuse(inputs operands = {}); // that a word has no loop for
    int add(step&& s);
    ref sample(int x) const;
    int folded(ref value);
    int add_call(step&& s, const ref& answer);
    int same_symbol(tal_op op, int x, int y);
    int as_number(int8_t type, int x);

    std::vector<step> steps;
    bool was_refused = false;
};

// Works out steps of one expression, block by block, on one thread.
class expression_run {
public:
    // The steps whose items will be asked for, and the most rows of a block. False without memory.
    bool open(const expression& e, const int* wanted, int count, int64_t rows = block_rows);
    bool is_open() const { return program != nullptr; }

    void begin(const row_block& rows); // up to block_rows of them; what is known of the same stretch stays known
    // One item for each of these rows, computed when it is first asked for; null when that failed.
    const void* items(int step);
    // Where the items of a wanted step, on which no other stands, are to be written; null for a place of their own.
    void write_to(int step, void* place) {
        state& s = states[size_t(step)];
        s.out = place ? place : s.room + 1;
    }
    bool has_nulls(int step); // once the items were asked for
    failure problem() { return std::move(why); }

private:
    struct state {
        const void* items = nullptr;
        tal_t* room = nullptr;              // a header with a block of items behind it
        ref texts;                          // that a word made of the block
        void* out = nullptr;                // where they are written: there, as a rule
        uint64_t block = 0;                 // the last one that was computed
        bool nulls = false, unsure = false; // there may be some, but nobody has looked
        int readers = 0, place = -1;        // of its room
        // Most steps are one loop, or a column that is read where it lies: nothing else has to be asked for these.
        binary_kernel::bare_loop loop;
        const char* column = nullptr; // its items
        int64_t width = 0;            // of one
    };
    const void* side(const state& s, int k); // of the loop
    bool compute(int step);
    bool call(int step);
    tal_t* view(int step);

    const expression* program = nullptr; // none before it is open
    row_block now = {};
    uint64_t block = 0;
    std::vector<state> states;
    buffer<char> rooms;
    lines_ahead ahead; // of the columns that are read
    failure why;
};

// The items of a step at these rows as a column.
ref evaluate(const expression& e, int step, const row_set& rows);

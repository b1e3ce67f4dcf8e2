// Expressions of words on texts and short vectors, whose parts nobody keeps, as in
//
//   raze(1#w),{upper[1#x],1_x}each 1_w
//   any{[b;p;l]all p=b l}[b;p]each lines
//   {r:();while[count x;r,:first x;x:reverse flip 1_x];r}
//
// No value is made of a part: letters lie in a few kilobytes that the expression has for itself while it runs, or where they
// were. It is of use for short texts and for what most programs do with them. For all else it gives up, and nothing has
// happened: the steps behind it do the same in the usual way.
#pragma once

#include <span>

#include "qlang/run/nodes.h"
#include "qlang/run/short_vectors.h"

// What a part is: an atom as `val` has it, or one of these.
struct brief_part {
    // Longs have no nulls among them. Of a dictionary the items are its keys and its values.
    enum : uint32_t { text = val::boxed, longs, flags, names, list, entries, value };
    uint32_t kind = val::none, size = 0;
    union {
        int64_t payload = 0;
        const char* letters;
        const int64_t* numbers;
        const uint8_t* truths;
        const uint32_t* ids; // of names
        const brief_part* items;
        tal_t* whole; // of a value that is none of these, but may have some in it
    };

    static brief_part atom(uintptr_t kind, int64_t payload) {
        brief_part x;
        x.kind = uint32_t(kind), x.payload = payload;
        return x;
    }
    static brief_part of(std::string_view letters) {
        brief_part x;
        x.kind = text, x.size = uint32_t(letters.size()), x.letters = letters.data();
        return x;
    }
    bool is_atom() const { return kind - 1 < val::boxed - 1; }
    std::string_view view() const { return {letters, size}; }
};

// Where an expression has its locals, and room for what it makes.
class brief_room {
public:
    static constexpr int most_locals = 32;
    brief_part* locals = own;

    template <class T>
    T* take(size_t n) { // null where that is too much
        const size_t bytes = (n * sizeof(T) + 15) & ~size_t{15};
        return bytes > size_t(std::end(room) - free) ? nullptr
                                                     : reinterpret_cast<T*>(std::exchange(free, free + bytes));
    }
    bool has(const void* p) const { return p >= room && p < std::end(room); }
    char* taken() const { return free; }
    void give_back(char* from) { free = from; } // all that was taken since then

private:
    alignas(16) char room[16384];
    union {
        brief_part own[most_locals];
    };
    char* free = room;

public:
    brief_room() {}
};

struct brief_node;
using brief_fn = brief_part (*)(const brief_node& self, brief_room& room);
using brief_word = brief_part (*)(const brief_part& x, brief_room& room);
using brief_pair = brief_part (*)(const brief_part& x, const brief_part& y, brief_room& room);

struct brief_node {
    brief_fn run = nullptr;
    const brief_node* const* kids = nullptr;
    int count = 0;
    int slot = -1;                 // of a local
    const q_node* named = nullptr; // the name of a word that is written in q, while it means that
    q_quick_word meant = nullptr;
    union {
        brief_word word = nullptr;
        brief_pair pair;
        q_quick_word quick;
        q_quick_pair both;
        q_quick_fn verb;
        const q_side_folds* folds;
        const q_env_cell* cell;
    };
    brief_part constant;
    brief_part* known = nullptr; // what a function answers for each letter, as far as it was asked
};

// The whole expression.
struct brief_texts {
    static constexpr int most_misses = 32; // more than hits: then nobody tries it any more
    const brief_node* top = nullptr;
    uint32_t reads = 0; // locals, by bit
    mutable int misses = 0;
};

// Runners, and the words that they are given.
namespace brief {
brief_part local(const brief_node&, brief_room&);
brief_part constant(const brief_node&, brief_room&);
brief_part global(const brief_node&, brief_room&);
brief_part assign(const brief_node&, brief_room&);     // slot: kids[0]
brief_part statements(const brief_node&, brief_room&); // the last one answers
brief_part loop(const brief_node&, brief_room&);       // `while[c;...]`; its answer is of no use
brief_part choose(const brief_node&, brief_room&);     // `$[c;x;y]`
brief_part collect(const brief_node&, brief_room&);    // `(x;y)`
brief_part index(const brief_node&, brief_room&);
brief_part first_where(const brief_node&, brief_room&); // `first x where y`
brief_part last_where(const brief_node&, brief_room&);
constexpr int most_joined = 8;
brief_part chain(const brief_node&, brief_room&); // `x,y,z`, so many at most
brief_part of_word(const brief_node&, brief_room&);
brief_part of_pair(const brief_node&, brief_room&);
brief_part of_number(const brief_node&, brief_room&);     // a quick word of an atom
brief_part of_quick_pair(const brief_node&, brief_room&); // a quick word of two
brief_part of_verb(const brief_node&, brief_room&);       // a quick verb of two
brief_part of_fold(const brief_node&, brief_room&);       // `all x=y`
brief_part of_fold_at(const brief_node&, brief_room&);    // `all x=y i`, with the three
brief_part decimals(const brief_node&, brief_room&);      // `-27!(n;x)`
brief_part replace(const brief_node&, brief_room&);       // `ssr[x;y;z]`
brief_part replace_all(const brief_node&, brief_room&);
// The last kid, a function, whose local `slot` is the kid before it; the others go beside that.
brief_part call(const brief_node&, brief_room&);
brief_part each(const brief_node&, brief_room&); // kids[0] for each item of what a local has, which is there meanwhile
brief_part converge(const brief_node&, brief_room&);   // kids[0] of what it has answered last, until that is the same
brief_part each_word(const brief_node&, brief_room&);  // a word of each item of kids[0]
brief_part each_right(const brief_node&, brief_room&); // a word of kids[0] and each item of kids[1]
brief_part each_left(const brief_node&, brief_room&);  // and the other way round
brief_fn verb_of(tal_op op);                           // also of short vectors, where that is quick
brief_word word_of(std::string_view inner_name);       // null for those that texts have no use for
brief_pair pair_of(std::string_view name);

brief_part look(q_out x);          // at what a register has
ref value_of(const brief_part& x); // an error or null where it can't be one
} // namespace brief

// Phrases that run as they stand, without being lowered: each part leaves a value for the one that takes it, as in
//
//   age=max age      age | age | max | =
//
// So a query of few rows is done before words and engine would have begun, and one that runs again and again is taken apart
// only once.
#pragma once

#include "qlang/run/nodes.h"
#include "qlang/values/frame.h"
#include "qlang/values/globals.h"

struct few_part {
    enum kind : uint8_t {
        constant,
        word,   // takes one or two values
        index,  // one or two, of data that lies below them
        listed, // `(a;b)`
        chosen, // `?[flags;x;y]`, or a query
        // Names, as those say who know them.
        named,
        column,
        first_item, // of a column
        last_item,
        row_numbers,
        local,
        global
    };
    kind what;
    uint8_t takes;    // so many values
    bool beside_name; // the first of the two that a word takes is a name
    bool is_verb;     // and it works item by item
    int32_t place;    // of a column or local
    val_out value;    // a constant, a word's function, a name's symbol: borrowed from the tree
    union {
        mutable q_env_cell cell; // of a global
        q_quick_word quick;      // of a word; null where it has none
    };
};

// What the names in phrases stand for.
struct few_names : q_table_scope {
    bool (*find)(few_names& self, few_part& name);       // once; false where the phrase has to be lowered
    val (*value)(few_names& self, const few_part& name); // each time; nothing likewise
};

// Up to N values one behind the other, none of which is made before it is there.
template <int N>
struct few_values {
    union {
        val all[N];
    };
    val* end = all;

    few_values() {}
    ~few_values() { leave(all); }
    few_values(const few_values&) = delete;
    void add(val x) { new (end++) val(std::move(x)); }
    void leave(const val* first) {
        while (end != first) (--end)->~val();
    }
};

class few_phrases {
public:
    few_phrases() {}
    // Adds a phrase behind the others. False where it has to be lowered.
    bool add(tal_t* tree, few_names& names);
    int count() const { return used; } // of parts
    const few_part& operator[](int i) const { return parts[i]; }
    // What the parts from one place to another come to. Nothing where that takes more, and for an error, of which nobody has
    // heard.
    val value(int from, int to, few_names& names) const;

private:
    static constexpr int most_parts = 32, most_values = 8;

    bool add_part(tal_t* tree, few_names& names);
    bool add_data(tal_t* head, few_names& names);
    bool add_call(tal_t* tree, few_names& names);
    bool push(const few_part& part, int left);
    bool push_word(tal_t* word, bool beside_name, int n);

    int used = 0, left_over = 0; // parts, and the values that those of the last phrase leave
    union {
        few_part parts[most_parts]; // made when they are added
    };
};

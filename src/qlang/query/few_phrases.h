// Phrases that run as they stand, without being lowered: each part leaves a value for the one that takes it, as in
//
//   age=max age      age | age | max | =
//
// So a query of few rows is done before words and engine would have begun, and one that runs again and again is taken apart
// only once.
#pragma once

#include "qlang/run/nodes.h"
#include "qlang/run/short_vectors.h"
#include "qlang/values/frame.h"
#include "qlang/values/globals.h"

struct few_part {
    enum kind : uint8_t {
        constant,
        word,   // takes one or two values
        index,  // one or two, of data that lies below them
        each,   // a word for one item after the other; `place` says which iterator it has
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
    bool by_item;     // it looks at one item at a time,
    bool of_atoms;    // and answers an atom for atoms
    int16_t place;    // of a column or local; of a word with two values, which operation it is, if any
    val_out value;    // a constant, a word's function, a name's symbol: borrowed from the tree
    union {
        mutable q_env_cell cell; // of a global
        q_quick_word quick;      // of a word with one value; null where it has none
        q_quick_pair two;        // the same for one with two
        q_quick_fn verb;         // of one that answers an atom for atoms
    };
    q_short_fold fold = nullptr; // of a word on what the verb before it makes of two operands, as `sum x*y`
};

// What the names in phrases stand for.
struct few_names : q_table_scope {
    bool (*find)(few_names& self, few_part& name);       // once; false where the phrase has to be lowered
    val (*value)(few_names& self, const few_part& name); // each time; nothing likewise
    // The same, borrowed; nothing also where it has to be made.
    val_out (*look)(few_names& self, const few_part& name) = [](few_names&, const few_part&) { return val_out{}; };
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
    static constexpr int most_phrases = 16;

    few_phrases() {}
    // Adds a phrase behind the others. False where it has to be lowered.
    bool add(tal_t* tree, few_names& names);
    bool add_all(tal_t* clause, few_names& names); // the values of a clause: trees, or names alone
    int count() const { return phrases; }

    // What phrase k comes to. Nothing where that takes more, and for an error, of which nobody has heard.
    val value(int k, few_names& names) const { return value(begin(k), end[k], names); }
    // Its last part, and what it would be without that one: what a word or verb looks at last.
    const few_part& last(int k) const { return parts[end[k] - 1]; }
    const few_part& first(int k) const { return parts[begin(k)]; }
    const few_part& second(int k) const { return parts[begin(k) + 1]; }
    int size(int k) const { return end[k] - begin(k); } // in parts
    val value_of_last(int k, few_names& names, bool second) const {
        return value(begin(k) + second, end[k] - 1, names);
    }

    // Whether a word at its end, as in `sum x*y`, is given what nothing but verbs make of the items of columns, beside atoms.
    bool has_itemwise_argument(int k, few_names& names) const;
    bool has_only_verbs(int k) const; // and atoms, whatever the variables in it have

private:
    static constexpr int most_parts = 32, most_values = 8;

    int begin(int k) const { return k ? end[k - 1] : 0; }
    val value(int from, int to, few_names& names) const;
    val value_of_parts(int from, int to, few_names& names) const; // which leave values to each other
    bool add_part(tal_t* tree, few_names& names);
    bool add_data(tal_t* head, few_names& names);
    bool add_call(tal_t* tree, few_names& names);
    bool push(const few_part& part, int left);
    bool push_word(tal_t* word, bool beside_name, int n);
    bool add_each(tal_t* const* part, int n, few_names& names);

    int phrases = 0, used = 0, left_over = 0; // parts, and the values that those of the last phrase leave
    uint8_t end[most_phrases];
    union {
        few_part parts[most_parts]; // made when they are added
    };
};

// The columns of a scope, and else what a name means where evaluation stands. With the source of the columns it is known
// which names are theirs.
struct names_in_scope : few_names {
    explicit names_in_scope(q_table_scope& scope, const struct q_source* source = nullptr);

    q_table_scope& scope;
    const q_source* source;
};

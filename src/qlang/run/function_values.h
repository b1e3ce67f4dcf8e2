// Function values called with their arguments in registers, as nodes, iterators and traps have them: words, projections,
// compositions and what iterators make of functions need no atoms on the way to what they call.
#pragma once

#include "qlang/run/nodes.h"

// Calls any function whose arguments, one at least, are all there; they are consumed. False, and nothing has happened,
// where that is not plain: it has to be applied then. The caller holds f.
bool q_call_function(tal_t* f, q_out* given, int n, q_out* answer);
q_out q_call_any(tal_t* f, q_out* given, int n); // the same, applied where it has to be
// The first for verbs, where memory that ends below is an error.
bool q_call_function_safely(tal_t* f, q_out* given, int n, q_out* answer);

// What an iterator makes of a function, without that value: `f/` or, where `whole` is such a word, `f each`.
struct q_iterated {
    q_iter_id iter;
    tal_t* f;
    const q_op_row* row;
    tal_t* whole = nullptr; // the function value or word that was called, for who looks at an error
};
bool q_call_iterated(const q_iterated& what, q_out* given, int n, q_out* answer); // as above

// What a lambda that computes answers for numbers; nothing for other values, which stay where they are. It may change one of
// its own, but none with a bit in `lent`.
q_out q_compute(const q_code& code, q_bare_arguments& given, unsigned lent = 0);

// What a word answers for arguments that it only has to look at; nothing where it has to be called. The second one also
// does what a quick word does, as `insert`.
q_out q_look_word(const tal_t* f, const q_out* given, int n);
q_out q_quick_answer(const tal_t* f, const q_out* given, int n);
// The same for words that do nothing but to answer, called where that has to be. Nothing for any other, and for an error,
// which nobody has been told of.
val q_ask_word(tal_t* f, const val* given, int n);
q_quick_word q_quick_word_of(const tal_t* f); // of a word with one argument; null where it has none
q_quick_pair q_quick_pair_of(const tal_t* f); // with two, but for verbs and what others see
bool q_takes_whole(const tal_t* f);           // a verb, which works item by item
bool q_only_computes(const tal_t* f);         // a word that does nothing but to answer, and always the same
bool q_applies(const tal_t* f);               // `@`, which calls what stands on its left
bool q_applies_list(const tal_t* f);          // `.`

int64_t q_distance_of(const tal_t* f); // of `2 xprev` as a function, which `prev` and `next` are; 0 for any other

void q_learn_words(); // once all words are there: how each is called quickly

// Which line failed. Nodes and trees keep no place: when a trace is shown, the text is read again, and what is made of it
// has the shape of what ran.
#pragma once

#include <span>

#include "qlang/run/nodes.h"

// Where the node that failed begins in a lambda's source or in a statement's text; npos when that is not known. `phrases`
// are the trees of the queries' phrases that failed on the way: where one of them is the text's own, it is meant.
size_t q_place_in_lambda(tal_t* lambda, const q_node* failed, std::span<const ref> phrases);
size_t q_place_in_statement(std::string_view text, tal_t* tree, tal_t* lowered, const q_node* failed,
                            std::span<const ref> phrases);
void q_places_forget(); // what they keep for the next question

// A trace shows where it was, not megabytes of data that stand in the source: the first bytes, and `..` for the rest.
std::string q_text_beginning(std::string_view text, size_t most);
// The text as a trace shows it: `>>` stands before the line with that place, and of a long text the lines around it are
// there. `row` becomes the line's number, from 0.
std::string q_text_with_mark(std::string_view text, size_t place, int64_t* row);

// Values as text: what the console shows, and the source form, as `-3!` gives it.
#pragma once

#include "mem/ref.h"
#include "qlang/show/clipped_text.h"

// The text of a result at the prompt, in the style and size of the console; without a line feed.
std::string q_fmt_console(tal_t* value);
bool q_fmt_shows_nothing(const tal_t* value);

void q_fmt(text_out& out, tal_t* value);      // the classic display, however long
void q_fmt_repr(text_out& out, tal_t* value); // the source form
ref q_fmt_repr_charv(tal_t* value, text_look look = text_look::source);
ref q_fmt_display_charv(tal_t* value, text_look look); // the display and a line feed, as a string
ref q_fmt_page(tal_t* value); // the display for a browser: of each line its pieces, (columns;text)
text_look q_fmt_look();       // of the console
void q_fmt_vl_register();     // what the standard library asks of the display

// Control characters in text from data would break the lines, or reach the terminal as commands: they are shown escaped,
// but for line feeds and tabs where `lines` is set. So are bytes that belong to no character.
std::string q_fmt_printable(std::string text, bool lines = false);

// An atom as an item of a vector shows it: no type letter, no backtick. What `string` gives.
void q_fmt_item(text_out& out, const tal_t* vec, int64_t i);
void q_fmt_atom(text_out& out, const tal_t* atom);

void q_fmt_set_prec(int digits); // \P: 0 stands for 17
int q_fmt_prec();

// Between the parts of the display code.
void q_fmt_quoted(text_out& out, std::string_view s);
bool q_fmt_is_fn(const tal_t* value);          // shown as functions are, not in the source form
void q_fmt_table(text_out& out, tal_t* value); // table, keyed table
void q_fmt_dict(text_out& out, tal_t* dict);
bool q_fmt_is_matrix(const tal_t* list, int64_t rows);
void q_fmt_matrix(text_out& out, const tal_t* list);
bool q_fmt_is_tabular(const tal_t* value);
std::string q_fmt_pipe(tal_t* value, int lines, int columns, text_look look); // the grid with bars
ref q_fmt_facts(tal_t* table);                                                // a line of text about each column

ref q_string_fn(tal_t* x); // `string`
// The same for the item of a vector or atom of this type, as a number: at most longest_item_text bytes. Answers where they
// end, or null for names, nulls and infinities.
char* q_write_item(char* to, int8_t type, int64_t x);

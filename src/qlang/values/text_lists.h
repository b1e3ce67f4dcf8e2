// Lists of strings in the forms that the engine keeps and that q knows, and functions of each text in them.
#pragma once

#include <functional>
#include <optional>

#include "qlang/values/type_letters.h"

ref q_str_charv_out(ref x); // the engine's strings as char vectors, also within lists

// Long lists of strings are kept as string vectors (ops/rows/texts.h). For those who know lists only: the value with
// the lists in their place, however deep they lie. Nothing when it has none.
std::optional<ref> q_texts_as_lists(tal_t* x);
bool q_holds_string_vector(const tal_t* x);
ref q_texts_packed(ref x); // and back, also in the columns of a table and the values of a dictionary

ref q_str_split_lines(std::string_view text); // strings; line ends may be LF or CR LF

// The pieces of a text or of bytes, which the type says.
ref q_str_split(int8_t type, std::string_view text, std::string_view separator);

// What f answers for 0 to n-1, asked on all threads and collected.
ref q_map_numbers(int64_t n, const std::function<ref(int64_t)>& f);
// f of each text of a string vector, on all threads.
ref q_str_map(tal_t* strings, const std::function<ref(tal_t*)>& f);
// Character `at` of each text of a string vector, from the end where it is negative; blanks where there is none.
ref q_str_characters(const tal_t* strings, int64_t at);
// f over each text of a list, symbol vector or dictionary; an empty one gives an empty vector of that type. For many
// texts f is called on all threads.
ref q_str_subject_map(tal_t* subject, int8_t empty_type, const std::function<ref(tal_t*)>& f);

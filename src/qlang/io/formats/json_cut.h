// An array of JSON, cut between its items so that all threads read it side by side.
#pragma once

#include "qlang/io/files/text_source.h"

// `first` is the place behind the bracket that opens the array. Parts begin at items; the end of the text comes last. What
// is no JSON is cut anywhere: whoever reads such a part finds out.
failure json_cut_items(const q_text_source& source, size_t first, std::vector<size_t>* starts);

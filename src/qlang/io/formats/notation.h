// How a text file of others writes dates and numbers, 15/01/2024 or 1.234,50, is found out from the cells that are there,
// so that new ones are written alike.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "mem/error.h"

using cell_texts = std::vector<std::string>; // of one column

// Columns that would look different become the texts that belong there. `letters` are the types of the file's columns,
// '*' for texts; `cells` is asked only for those that matter. Refused where the cells do not show how.
// `even_fractions`: a column has decimals of seconds in each of its cells, or in none.
failure write_alike(ref* table, std::string_view letters, const std::function<cell_texts(int64_t column)>& cells,
                    bool even_fractions);

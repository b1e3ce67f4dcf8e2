// Texts of at most seven bytes as longs that have the same order, so that they are grouped and sorted as numbers are.
#pragma once

#include "mem/ref.h"

ref numbers_of_texts(const tal_t* strings); // of a string vector; null where some text is longer
ref texts_of_numbers(const tal_t* numbers);

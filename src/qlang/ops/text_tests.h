// A yes or no for every text of a value: `like`, `rlike` and the tests of the regular expressions.
#pragma once

#include <functional>

#include "qlang/values/error_kinds.h"

// `test` must be safe on several threads. Lists and symbol vectors give boolean vectors, dictionaries
// keep their keys; what is no text is 'type, and so are lists within lists unless `nested`.
ref q_str_test(tal_t* subject, bool nested, const std::function<bool(std::string_view)>& test);

// The documents of the HTTP server: files under `.h.HOME`, and three that are built in.
#pragma once

#include <string_view>

#include "mem/ref.h"

ref q_http_document(std::string_view target); // the response for a request's target

ref q_http_read_doc_fn(tal_t* x);

// The documents of the HTTP server: files under `.h.HOME`, and three that are built in.
#pragma once

#include <string_view>

#include "mem/ref.h"

ref q_http_document(std::string_view target); // the response for a request's target

ref q_http_read_doc_fn(tal_t* x);       // `.Q.c.rd path`
ref q_http_own_page_fn(tal_t* headers); // `.Q.c.own_page headers`: may the page that asks run texts here?

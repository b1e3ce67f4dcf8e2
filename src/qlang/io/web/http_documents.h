// The documents of the HTTP server: files under `.h.HOME`, and three that are built in.
#pragma once

#include <string_view>

#include "mem/ref.h"

ref q_http_document(std::string_view target); // the response for a request's target

ref q_http_read_doc_fn(tal_t* x); // `.Q.c.rd path`
// May what asks for a WebSocket have one? Any page can try that in its reader's name, and then browsers say whose it is.
bool q_http_may_talk(const struct q_http_head& request);
ref q_http_own_page_fn(tal_t* headers); // `.Q.c.own_page headers`: may the page that asks run texts here?

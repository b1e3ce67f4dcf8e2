// The HTTP server, without sockets: a request as text in, a response as bytes out. `.z.ph`, `.z.pp` and `.z.pm`
// answer requests; what they leave is looked for among the documents under `.h.HOME`.
#pragma once

#include "mem/ref.h"
#include "qlang/io/web/http_message.h"
#include <optional>

bool q_http_is_request(std::string_view start); // it begins as one: a method and a blank

int q_http_body_size(const q_http_head& request, size_t* size); // 200, or the status that refuses it

// User and password that came with the request; false without them.
bool q_http_credentials(const q_http_head& request, std::string* user, std::string* password);

ref q_http_status(int status); // a response that says no more
ref q_http_challenge();        // asks for user and password
ref q_http_respond(const q_http_head& request, std::string_view body);
// What `.z.ac` says about a request: nothing, or the response that refuses it.
// `decided`: it lets the request in; else the passwords count, as they do without such a function.
std::optional<ref> q_http_authenticate(const q_http_head& request, bool* decided);

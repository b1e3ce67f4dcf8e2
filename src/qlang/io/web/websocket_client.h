// WebSockets that we open: `:ws://host:port "GET /path HTTP/1.1\r\nHost: host\r\n\r\n"`.
#pragma once

#include <string_view>

#include "mem/ref.h"

bool q_ws_client_scheme_is(std::string_view text); // a ws or wss address
// (handle;the server's answer), or (0Ni;answer) when it does not want to.
ref q_ws_client_open(int64_t address, tal_t* request);

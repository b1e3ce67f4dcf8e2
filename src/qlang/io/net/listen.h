// Where the process listens.
#pragma once

#include <string>

#include "qlang/values/error_kinds.h"

// Listening (\p, -p): `[rp,][host:](port|0W|lo/hi|servicename)`.
struct q_listen_spec {
    std::string host;
    uint16_t lowest = 0, highest = 0;
    bool shared = false, any_port = false;
};
bool q_sys_listen_spec_parse(std::string_view text, q_listen_spec* spec, q_err_kind* error);
int q_sys_listen(const q_listen_spec& spec); // the port; 0 with errno
void q_sys_listen_stop();
int q_sys_listen_port();
uint32_t q_sys_listen_ip();

// Digests and encodings of bytes, for q's words and for logins, requests and connections.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "qlang/values/error_kinds.h"

std::array<uint8_t, 20> q_sha1(std::string_view message);
std::string q_base64(std::string_view bytes);

ref q_md5_fn(tal_t* x);                    // `md5, -15!x`
ref q_dotq_sha1_fn(tal_t* x);              // `.Q.sha1, -33!x`
ref q_dotq_btoa_fn(tal_t* x);              // `.Q.btoa, -32!x`
ref q_dotq_atob_fn(tal_t* x);              // `.Q.atob`
ref q_dotq_gz_fn(tal_t** args, int64_t n); // `.Q.gz, -35!x`

// Digests and encodings of bytes, for q's words and for logins, requests and connections.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "qlang/values/q_err.h"

std::array<uint8_t, 16> q_md5(std::string_view message);
std::array<uint8_t, 20> q_sha1(std::string_view message);
std::string q_base64(std::string_view bytes);
bool q_base64_decode(std::string_view text, std::string* bytes); // false when it is damaged

// Keccak as it was before it became SHA-3: the digests that blockchains use. They differ in the padding only.
#pragma once

#include <string>
#include <string_view>

std::string q_keccak(std::string_view message, size_t bytes); // 28, 32, 48 or 64 of them
std::string q_keccak_hmac(std::string_view key, std::string_view message, size_t bytes);

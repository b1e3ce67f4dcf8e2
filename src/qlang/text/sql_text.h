// SQL as text: names and texts quoted for it, and what can be told of a statement without running it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

std::string sql_name(std::string_view name);    // "a""b"
std::string sql_literal(std::string_view text); // 'it''s'
std::string sql_lower(std::string_view text);
bool sql_same_name(std::string_view a, std::string_view b); // names ignore case

// The parameters that a text asks for, each once: $name, $2, and 1, 2 ... for every ? behind the last number.
std::vector<std::string> sql_parameters(std::string_view sql, bool lower_case);

// Literals that must not be shown: keys, passwords and whatever a secret is made of.
std::vector<std::string> sql_secrets(std::string_view sql);
std::string sql_without(std::string text, const std::vector<std::string>& secrets);

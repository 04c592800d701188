#pragma once

#include <expected>
#include <string>

#include "json/value.h"
#include "registration/account.h"

namespace registration {

// Reads an account of a kind, or with values, that came after this version as one of the kinds that
// this version knows. Fails, without a text, where something else is wrong.
std::expected<VaylAccount, std::string> account_of_later_version(json::Value account);

}  // namespace registration

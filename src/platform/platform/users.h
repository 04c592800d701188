// The accounts of this computer.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/result.h"

namespace platform {

struct User {
  std::string name;  // raw bytes of the account database
  std::uint32_t id = 0;
  std::uint32_t group = 0;
  std::string home;
};

std::optional<User> find_user(const std::string& name);
std::optional<User> find_user(std::uint32_t id);

// In the order of the account database.
std::vector<User> all_users();

// The id of the user who is logged in at the screen; nothing while nobody is.
Result<std::optional<std::uint32_t>> console_user();

}  // namespace platform

#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The accounts of this computer, as the product sees them.
namespace users {

struct UserId {
  std::uint32_t value = 0;

  // A decimal number, perhaps after a "+".
  static std::optional<UserId> from_string(std::string_view text);
  std::string to_text() const { return std::to_string(value); }
  std::string to_debug() const { return "UserId(" + to_text() + ")"; }

  std::uint32_t to_form() const { return value; }
  static UserId from_form(std::uint32_t value) { return {value}; }

  auto operator<=>(const UserId&) const = default;
};

struct User {
  std::string name;
  std::string sanitized_name;  // the letters, digits, "-" and "_" of the name: fit for file names
  std::string home_dir;
  std::string app_support_dir;
  UserId uid;

  std::string qz_log_dir() const;  // where the programs that the user starts log
};

// All accounts, those of the system included. Leaves out names that are not UTF-8.
std::vector<User> get_all_users();

std::string sanitized_name(std::string_view name);

// Why the user at the console is unknown.
enum class ActiveUserQueryError : std::uint8_t { ActiveUserQuery, NotImplemented };
std::string_view to_text(ActiveUserQueryError error);

}  // namespace users

template <>
struct std::hash<users::UserId> {
  std::size_t operator()(const users::UserId& id) const noexcept { return id.value; }
};

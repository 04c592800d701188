#pragma once

#include <compare>
#include <string>
#include <string_view>

namespace settings {

// The name of an organisation. Names that are read are held in lower case.
struct Organization {
  std::string name;

  std::string to_text() const { return name; }
  std::string to_debug() const;
  const std::string& to_form() const { return name; }
  static Organization from_form(std::string_view name);

  bool operator==(const Organization&) const = default;
  auto operator<=>(const Organization&) const = default;
  bool operator==(std::string_view text) const;  // whatever the case of ASCII letters
};

}  // namespace settings

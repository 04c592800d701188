#pragma once

#include <expected>
#include <string>
#include <string_view>

namespace device_keys {

struct KeyNameError {
  std::string_view reason;  // a literal

  std::string to_text() const { return "invalid key name: " + std::string(reason); }
};

// The name of a key, for providers that keep theirs by name: "vayl-tpm-" and 32 lower-case
// hexadecimal digits.
class VaylKeyName {
 public:
  VaylKeyName() = default;  // none yet: an empty text
  static VaylKeyName generate();
  static std::expected<VaylKeyName, KeyNameError> from_text(std::string_view text);

  const std::string& to_text() const { return name_; }
  std::string to_debug() const { return "VaylKeyName(\"" + name_ + "\")"; }
  std::u16string as_u16_string() const { return {name_.begin(), name_.end()}; }
  bool operator==(const VaylKeyName&) const = default;

 private:
  std::string name_;
};

}  // namespace device_keys

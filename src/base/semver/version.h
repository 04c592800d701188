#pragma once

#include <compare>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

namespace semver {

struct InvalidVersion {
  std::string input;

  std::string to_text() const { return "The input version string was invalid " + input; }
};

// Numbers with dots between them. Missing ones at the end count as zero: 2026.9 is 2026.9.0.0.
class Version {
 public:
  static std::expected<Version, InvalidVersion> from_text(std::string_view text);
  std::string to_text() const;  // as many numbers as were read

  std::strong_ordering operator<=>(const Version& other) const;
  bool operator==(const Version& other) const { return (*this <=> other) == 0; }

 private:
  std::vector<std::uint64_t> components_;
};

// Whether two texts name the same version. Those that are no versions do when they are equal.
bool is_same_version(std::string_view a, std::string_view b);

}  // namespace semver

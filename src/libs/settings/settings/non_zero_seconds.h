#pragma once

#include <cstdint>
#include <expected>
#include <string>

namespace settings {

class NonZeroSeconds {
 public:
  constexpr NonZeroSeconds() = default;

  constexpr std::uint64_t count() const { return count_; }

  static std::expected<NonZeroSeconds, std::string> from_form(std::uint64_t count);
  constexpr std::uint64_t to_form() const { return count_; }
  constexpr bool operator==(const NonZeroSeconds&) const = default;

 private:
  std::uint64_t count_ = 1;
};

}  // namespace settings

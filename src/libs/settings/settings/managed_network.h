#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

namespace settings {

// How often a managed network is probed for.
class ManagedNetworkProbeCount {
 public:
  constexpr ManagedNetworkProbeCount() = default;  // without end
  explicit constexpr ManagedNetworkProbeCount(std::uint32_t limit) : limit_(limit) {}

  constexpr bool is_continuous() const { return !limit_; }
  constexpr std::optional<std::uint32_t> limit() const { return limit_; }

  std::string to_text() const;   // "3", "continuous"
  std::string to_debug() const;  // Limited(3), Continuous
  constexpr std::int64_t to_form() const { return limit_ ? std::int64_t{*limit_} : -1; }
  static std::expected<ManagedNetworkProbeCount, std::string> from_form(std::int64_t number);
  constexpr bool operator==(const ManagedNetworkProbeCount&) const = default;

 private:
  std::optional<std::uint32_t> limit_;
};

}  // namespace settings

#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

#include "record/record.h"

// The user's temporary access to the local network beside the tunnel.
namespace settings {

class LanAllowType {
 public:
  enum Kind : std::uint8_t { UntilReconnect, ForDuration, NotAllowed };

  static constexpr LanAllowType until_reconnect() { return {UntilReconnect, {}}; }
  static constexpr LanAllowType for_duration(std::chrono::nanoseconds duration) {
    return {ForDuration, duration};
  }
  static constexpr LanAllowType not_allowed() { return {NotAllowed, {}}; }

  constexpr Kind kind() const { return kind_; }
  constexpr std::chrono::nanoseconds duration() const { return duration_; }  // of ForDuration

  std::string to_text() const;   // "for 90 seconds"
  std::string to_debug() const;  // ForDuration(90s)
  constexpr bool operator==(const LanAllowType&) const = default;

 private:
  constexpr LanAllowType(Kind kind, std::chrono::nanoseconds duration)
      : kind_(kind), duration_(duration) {}

  Kind kind_;
  std::chrono::nanoseconds duration_;
};

// As configured; get() applies the limits.
struct LanAllowMinutes {
  std::uint64_t minutes = 0;

  // 0 lasts until the next connection, nothing else longer than two hours.
  LanAllowType get() const;

  std::string to_debug() const;
  constexpr std::uint64_t to_form() const { return minutes; }
  static constexpr LanAllowMinutes from_form(std::uint64_t minutes) { return {minutes}; }
  constexpr bool operator==(const LanAllowMinutes&) const = default;
};

// The prefix length of the largest local subnet that is opened.
struct SubnetSize {
  std::uint32_t prefix = 24;

  std::uint32_t get() const;  // within 8 to 31

  std::string to_text() const;  // "/24"
  std::string to_debug() const;
  constexpr std::uint32_t to_form() const { return prefix; }
  static constexpr SubnetSize from_form(std::uint32_t prefix) { return {prefix}; }
  constexpr bool operator==(const SubnetSize&) const = default;
};

struct LanAllowSettings {
  std::optional<LanAllowMinutes> minutes;
  SubnetSize subnet_size;
  RECORD(LanAllowSettings);
};

}  // namespace settings

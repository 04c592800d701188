#pragma once

#include <chrono>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "ip/address.h"
#include "record/record.h"
#include "timing/date_time.h"

// An administrator can order devices off the tunnel: through the device API, an external signal or
// a file on the device.
namespace settings {

enum class EmergencyDisconnectSource : std::uint8_t { Api, External, LocalFile };
ENUMERATION(EmergencyDisconnectSource);

class EmergencyDisconnectSources {
 public:
  constexpr EmergencyDisconnectSources() = default;
  constexpr EmergencyDisconnectSources(std::initializer_list<EmergencyDisconnectSource> sources) {
    for (EmergencyDisconnectSource source : sources) insert(source);
  }

  constexpr void insert(EmergencyDisconnectSource source) { bits_ |= bit(source); }
  constexpr bool contains(EmergencyDisconnectSource source) const { return bits_ & bit(source); }
  constexpr bool empty() const { return bits_ == 0; }

  std::string to_text() const;  // "api,local_file"
  std::string to_debug() const;
  // A bit for each source; others are dropped.
  constexpr std::uint8_t to_form() const { return bits_; }
  static constexpr EmergencyDisconnectSources from_form(std::uint8_t bits) {
    EmergencyDisconnectSources sources;
    sources.bits_ = bits & 7;
    return sources;
  }
  constexpr bool operator==(const EmergencyDisconnectSources&) const = default;

 private:
  static constexpr std::uint8_t bit(EmergencyDisconnectSource source) {
    return static_cast<std::uint8_t>(1 << static_cast<int>(source));
  }
  std::uint8_t bits_ = 0;
};

// The report of one source.
struct EmergencyDisconnectUpdate {
  bool disconnect = false;
  timing::DateTime timestamp;
  std::optional<std::chrono::nanoseconds> poll_interval;
  EmergencyDisconnectSource source = EmergencyDisconnectSource::Api;
  EmergencyDisconnectSources active_sources;
  RECORD(EmergencyDisconnectUpdate);
};

// The combined state of all sources.
struct EmergencyDisconnect {
  bool disconnect = false;  // the device must stay disconnected
  timing::DateTime timestamp;
  std::chrono::nanoseconds poll_interval = std::chrono::hours(4);     // until the sources are asked
  EmergencyDisconnectSource source = EmergencyDisconnectSource::Api;  // of the last update
  EmergencyDisconnectSources active_sources;                          // those that ask for it
  RECORD(EmergencyDisconnect);

  static EmergencyDisconnect from(const EmergencyDisconnectUpdate& update);
  // An update without an interval keeps the previous interval.
  void apply_update(const EmergencyDisconnectUpdate& update);
};

}  // namespace settings

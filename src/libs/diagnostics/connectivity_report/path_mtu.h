// The largest IPv4 packet that survives the way to an address and back.

#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "async/task.h"
#include "speedtracer/echo.h"

namespace connectivity_report {

struct RoundTripMtu {
  enum Kind { Measured, AtLeast, NoEchoResponse, NoResultInBudget };

  Kind kind;
  std::size_t size = 0;  // in bytes, of the first two

  std::string to_text() const;  // "1420 bytes"
  bool operator==(const RoundTripMtu&) const = default;
};

// Bisects between 1200 and 1500 bytes by probes that no router may split. Each size has a second
// chance. Blocks until `deadline` at most.
error::IoResult<RoundTripMtu> search(speedtracer::EchoProbe& probe,
                                     std::chrono::steady_clock::time_point deadline);

// The lines of a report. A process measures once at a time: whoever asks meanwhile is told so. It
// takes nine seconds at most.
async::Task<std::string> do_round_trip_mtu(std::optional<ip::Address> target);

}  // namespace connectivity_report

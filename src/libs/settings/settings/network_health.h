#pragma once

#include <cstdint>

#include "record/record.h"

namespace settings {

// From either of them on, the network counts as degraded.
struct NetworkHealthThresholds {
  double loss_rate = 0.05;  // a fraction
  std::uint32_t latency_ms = 250;
  RECORD(NetworkHealthThresholds);
};

}  // namespace settings

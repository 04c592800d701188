#pragma once

#include <cstdint>

#include "record/record.h"

namespace settings {

// The network counts as degraded when it reaches either threshold.
struct NetworkHealthThresholds {
  double loss_rate = 0.05;  // a fraction
  std::uint32_t latency_ms = 250;
  RECORD(NetworkHealthThresholds);
};

}  // namespace settings

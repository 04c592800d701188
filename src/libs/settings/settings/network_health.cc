#include "settings/network_health.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_RECORD(NetworkHealthThresholds) {
  record.field("loss_rate", loss_rate);
  record.field("latency_ms", latency_ms);
}

}  // namespace settings

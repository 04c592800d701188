#pragma once

#include <optional>

#include "record/record.h"
#include "settings/operation_mode.h"
#include "settings/tunnel.h"

namespace settings {

struct OptionalGlobalConfiguration;

// Preferences that only users of devices without an organisation can set. They are stored in the
// file consumer-settings.json.
struct ConsumerOverrides {
  std::optional<OperationMode> operation_mode;
  std::optional<VaylTunnelProtocol> tunnel_protocol;
  std::optional<bool> allow_unrestricted_lan_override;
  std::optional<bool> enforce_routes;
  RECORD(ConsumerOverrides);

  OptionalGlobalConfiguration widen(const OptionalGlobalConfiguration& weaker) const;
};

}  // namespace settings

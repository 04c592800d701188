// The texts of the diagnostics page's first card and of its last one.

#pragma once

#include "connection_quality/diagnostics_keeper.h"
#include "connection_quality/formats.h"
#include "connection_quality/system_load_keeper.h"
#include "home/connection_trouble.h"
#include "home/status_texts.h"

namespace connection_quality {

// Connecting · Setting split tunnel routes
Text status_line(const home::TunnelConnectionState& tunnel,
                 const home::UIStatusMessageState& status, const home::TroubleState& trouble,
                 const Texts& texts);
// MASQUE (HTTPS via UDP) via AMS data center; empty without a tunnel.
Text tunnel_line(const DiagnosticsState& connection, const Texts& texts);
Text verdict(std::optional<Health> health, const Texts& texts);

struct DetailRow {
  Text label, value;
  std::optional<Health> health;
};
std::vector<DetailRow> device_and_network(const DiagnosticsState& connection,
                                          const SystemLoadSample* load,
                                          std::optional<bool> has_captive_portal,
                                          const Texts& texts);

// For screen readers, what others see as the colour of a dot.
Text health_name(Health health, const Texts& texts);

}  // namespace connection_quality

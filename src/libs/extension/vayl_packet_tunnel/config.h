#pragma once

#include <expected>

#include "packet_tunnel_types/network_settings.h"
#include "start_document/start_document.h"
#include "vayl_packet_tunnel/engine.h"

namespace vayl_packet_tunnel {

// A start document that has passed the engine's checks.
struct ParsedConfig : start_document::PacketTunnelRegistrationData {
  // Logs the reason when it refuses a document.
  static std::expected<ParsedConfig, FfiResult> parse(std::string_view document);

  packet_tunnel_types::ProviderNetworkSettings network_settings() const;
  // Whether the documents differ only in values that a running tunnel can change.
  bool has_same_connection(ParsedConfig other) const;
};

}  // namespace vayl_packet_tunnel

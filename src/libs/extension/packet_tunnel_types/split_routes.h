#pragma once

#include <variant>
#include <vector>

#include "ip/network.h"
#include "record/record.h"

namespace packet_tunnel_types {

struct IncludeRoutes {
  std::vector<ip::Network> networks;
};
struct ExcludeRoutes {
  std::vector<ip::Network> networks;
};

// Routes as the extension takes them: {"include": [...]} or {"exclude": [...]}.
struct SplitTunnelRoutes : std::variant<IncludeRoutes, ExcludeRoutes> {
  using variant::variant;
  UNION(SplitTunnelRoutes);
};

}  // namespace packet_tunnel_types

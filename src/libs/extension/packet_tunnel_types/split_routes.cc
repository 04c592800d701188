/*
 * Ties each kind of split routes to its JSON key, with the bare network list as value.
 */
#include "packet_tunnel_types/split_routes.h"

#include "record/describe.h"

namespace packet_tunnel_types {

DESCRIBE_UNION(SplitTunnelRoutes) {
  choice.variant<IncludeRoutes>("include", &IncludeRoutes::networks);
  choice.variant<ExcludeRoutes>("exclude", &ExcludeRoutes::networks);
}

}  // namespace packet_tunnel_types

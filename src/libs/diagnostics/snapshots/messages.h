// Requests for diagnostic evidence when a connection has problems. The snapshot actor collects it.

#pragma once

#include <variant>
#include <vector>

#include "bus/names.h"
#include "daemon_status/connection_failure.h"
#include "ip/address.h"
#include "registration/edge_endpoints.h"

namespace snapshots {

struct ConnectFailed {};

using PathEvidenceTrigger = std::variant<daemon_status::NetworkDegraded,
                                         daemon_status::ConnectionRuntimeFailure, ConnectFailed>;

// The route to the edge outside the tunnel.
struct PathEvidence {
  static constexpr auto kind = bus::ActorCommand::Snapshot;
  std::vector<ip::Address> addresses;
  PathEvidenceTrigger trigger;
};

// None of these endpoints has answered.
struct HappyEyeballs {
  static constexpr auto kind = bus::ActorCommand::Snapshot;
  std::vector<registration::VaylSocketAddrPair> endpoints;
};

// The DNS resolvers at these addresses could not be reached over TCP.
struct FailedDnsTcp {
  static constexpr auto kind = bus::ActorCommand::Snapshot;
  std::vector<ip::Address> addresses;
};

// Never waits: what the bus cannot take is logged and dropped.
void enqueue(PathEvidence command);
void enqueue(HappyEyeballs command);
void enqueue(FailedDnsTcp command);

}  // namespace snapshots

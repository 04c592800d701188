// Finding an address of the edge that answers, for one protocol. Each level owns those below:
//
//   the search     runs over all endpoints, again if the stage allows
//   a run          tries the endpoints one after the other, or staggered in time
//   an endpoint    races its IPv4 address against its IPv6 address
//   an address     is a socket and the protocol's first handshake on it

#pragma once

#include <functional>

#include "connect_attempt/stage.h"
#include "edge_dialer/dialer.h"

namespace vayl_edge {

struct Search {
  const edge_dialer::Dialer* dialer;
  edge_dialer::Endpoints endpoints;
  edge_dialer::Attempt attempt;  // all but its peer and what is cached
  connect_attempt::ConnectAttemptStage stage;
  std::function<void(const edge_dialer::Endpoints&)> on_failed_run;  // may be empty
};

struct Winner {
  const edge_dialer::Dialer* dialer;
  ip::SocketAddress peer;
  std::unique_ptr<edge_dialer::ReachedEdge> edge;  // not yet upgraded
};
using SearchResult = tunnel_protocol::EstablishmentResult<Winner>;

struct RetryPolicy {
  int retries;  // after the first run
  async::Duration delay;
};
RetryPolicy retry_policy(connect_attempt::ConnectAttemptStage stage);

// Fails with AllChecksTimedOut, or with AllChecksFailed when anything else ended an endpoint's
// race.
async::Task<SearchResult> happy_eyeballs_barebones_with_retry(Search search);

async::Task<SearchResult> perform_happy_eyeballs_connection(const edge_dialer::Dialer* dialer,
                                                            edge_dialer::Attempt attempt);

}  // namespace vayl_edge

// What a snapshot of each kind looks at. Nothing here fails: what has gone wrong is told in its
// section. It takes 58 seconds at most.

#pragma once

#include "actor_snapshot/report.h"
#include "snapshots/messages.h"

namespace actor_snapshot {

// None of the edge's endpoints has answered.
async::Task<Sections> check_happy_eyeballs(snapshots::HappyEyeballs command);
// The connection is in trouble.
async::Task<Sections> check_path_evidence(snapshots::PathEvidence command);
// Resolvers do not answer over TCP.
async::Task<Sections> check_failed_dns_tcp(snapshots::FailedDnsTcp command);

// The addresses of the endpoints, each once, in order.
std::vector<ip::Address> get_ips(const std::vector<registration::VaylSocketAddrPair>& endpoints);

}  // namespace actor_snapshot

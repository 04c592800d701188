#pragma once

#include <optional>
#include <vector>

#include "async/task.h"
#include "ip/address.h"
#include "vayl_diag/daemon_answers.h"
#include "vayl_diag/routes.h"

namespace vayl_diag {

// Says what a collection examines on this computer, and what it may tell of it.
struct CollectionPlan {
  KeyRoutes routes;
  std::vector<ip::Address> outside_tunnel;  // addresses that never take the tunnel
  bool is_organization = false;             // whose support may know the Mac's name
  std::optional<ip::Address> edge;          // where the tunnel ends
};

// Works without the daemon too, with what is built in. `all_routes` adds the split tunnel's.
async::Task<CollectionPlan> plan_collection(const DaemonState* state, bool all_routes);

}  // namespace vayl_diag

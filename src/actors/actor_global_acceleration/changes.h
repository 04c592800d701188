#pragma once

#include <chrono>

#include "identifiers/identifiers.h"

namespace settings {
struct GlobalConfiguration;
}

namespace actor_global_acceleration {

// Whether the service has to decide anew, because its own or the user's settings for the endpoints
// have changed.
bool needs_fetch(const settings::GlobalConfiguration& before,
                 const settings::GlobalConfiguration& after);
// Whether the device API or the tunnel goes to endpoints of the other kind now.
bool selects_other_endpoints(const settings::GlobalConfiguration& before,
                             const settings::GlobalConfiguration& after);

// Tells the structured log what the service has decided and what the user has chosen. `dwell` is
// for how long the endpoints had been chosen as before.
void record_settings_change(const settings::GlobalConfiguration& before,
                            const settings::GlobalConfiguration& after,
                            const identifiers::AccountId& account, std::chrono::seconds dwell);

}  // namespace actor_global_acceleration

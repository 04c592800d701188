#pragma once

#include "actor_api/persistence.h"
#include "async/task.h"

namespace actor_api {

// The registrations whose secrets are on this Mac, and which may so come into force again. What
// cannot be read is logged and left out.
async::Task<RegistrationIds> get_all_cached_registration_ids();

}  // namespace actor_api

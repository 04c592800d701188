#pragma once

#include "actor_api/persistence.h"
#include "async/task.h"

namespace actor_api {

// The registrations whose secrets are stored on this Mac, so that they can become active again. An
// entry that cannot be read is logged and left out.
async::Task<RegistrationIds> get_all_cached_registration_ids();

}  // namespace actor_api

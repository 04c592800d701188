#pragma once

#include <functional>

#include "async/task.h"
#include "registration/registration_state.h"
#include "settings/receivers.h"
#include "users/users.h"

namespace actor_debugging {

// Starts what a session of extra logging measures.
using Probes =
    std::function<async::Task<>(settings::SharedConfiguration settings,
                                registration::RegistrationState registration, users::UserId user)>;

// Follows the ways to all that the client needs, and checks what can be reached. Each result is
// written as it comes, to files that only the user can read; what takes longer than this task lives
// is missing.
async::Task<> run_probes(settings::SharedConfiguration settings,
                         registration::RegistrationState registration, users::UserId user);

}  // namespace actor_debugging

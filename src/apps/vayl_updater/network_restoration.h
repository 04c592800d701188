#pragma once

#include <functional>
#include <string_view>

#include "async/task.h"
#include "error/error.h"

namespace vayl_updater {

// Is told which step has failed, and why.
using FailureReport = std::function<void(std::string_view, const error::Error&)>;

// A daemon that hung or was killed has left its resolvers and its packet filter in force, with
// which no name is resolved and nothing outside the tunnel is reached. This gives the Mac its own
// back, and returns whether all is undone. For when no daemon runs. It blocks.
bool restore_network(const FailureReport& on_failure);

// Has the app stop the extension, which goes on without the daemon while the resolvers that it has
// set do not.
async::Task<error::Result<>> stop_extension();

}  // namespace vayl_updater

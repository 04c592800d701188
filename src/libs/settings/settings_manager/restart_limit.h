#pragma once

#include <functional>

#include "async/inherited.h"

namespace settings_manager {

// Keeps one user from restarting the connection, which everybody at the Mac shares, again and again
// by changing settings:
//
//   auto scope = restart_limit.set([user] { return user->may_interrupt(); });
//   auto answer = co_await manager.update_user_prefs_with(std::move(mutator));  // TooManyRestarts
//
// The settings' task asks, on its own thread, before it makes a change that restarts the connection
// of a locked Mac or an organisation's. On others each user may disconnect anyhow, and may have
// long lists to change. Whoever sets no limit has none.
using RestartLimit = std::function<bool()>;
inline const async::Inherited<RestartLimit> restart_limit;

}  // namespace settings_manager

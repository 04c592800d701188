// Keeps one user from restarting the connection, which everybody who uses the Mac shares, again and
// again by changing settings.
//
//   auto limit = std::make_shared<RestartLimit>(take_turn);
//   auto scope = restart_limit.set(limit);   // for the rest of the block
//   auto answer = co_await manager.update_user_prefs_with(std::move(mutator));
//   if (limit->has_refused) ...              // the change was not made

#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "async/inherited.h"

namespace settings_manager {

struct RestartLimit {
  explicit RestartLimit(std::function<bool()> ask) : may_restart(std::move(ask)) {}

  // Asked, on any thread, before a change that restarts the connection of a Mac that is locked or
  // an organisation's. On others each user may disconnect anyhow, and may have long lists to
  // change.
  const std::function<bool()> may_restart;
  std::atomic<bool> has_refused = false;
};

inline const async::Inherited<std::shared_ptr<RestartLimit>> restart_limit;

}  // namespace settings_manager

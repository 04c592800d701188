#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <utility>

#include "async/inherited.h"

namespace settings_manager {

// Keeps one user from restarting the connection, which everybody at the Mac shares, again and again
// by changing settings:
//
//   auto limit = std::make_shared<RestartLimit>([user] { return user->may_interrupt(); });
//   auto scope = restart_limit.set(limit);   // for the rest of the block
//   auto answer = co_await manager.update_user_prefs_with(std::move(mutator));
//   if (limit->has_refused()) ...            // nothing was changed, and `answer` is Unanswered
//
// The settings' task asks before it makes a change that restarts the connection of a locked Mac or
// an organisation's. On others each user may disconnect anyhow, and may have long lists to change.
// Whoever sets no limit has none. Any thread may use it.
class RestartLimit {
 public:
  explicit RestartLimit(std::function<bool()> take_turn) : take_turn_(std::move(take_turn)) {}

  bool admits_restart() {
    if (take_turn_()) return true;
    has_refused_ = true;
    return false;
  }
  bool has_refused() const { return has_refused_; }

 private:
  const std::function<bool()> take_turn_;
  std::atomic<bool> has_refused_ = false;
};

inline const async::Inherited<std::shared_ptr<RestartLimit>> restart_limit;

}  // namespace settings_manager

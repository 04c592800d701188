#pragma once

#include "actor_configuration/active_registration.h"
#include "async/select.h"

namespace actor_configuration {

// Ends a registration whose key the Mac's hardware does not know, as after a restore onto another
// Mac. No request could reach the device API without the key, not even the one that tells that the
// registration is gone.
//
// The hardware also refuses every key until a user has logged in after the start. So the key has to
// fail for some minutes in which a user is logged in.
class LostKey {
 public:
  LostKey(State& state, ActiveRegistration& active) : state_(state), active_(active) {}

  // To be called when the registration has changed: checks a key that has not been checked yet.
  void follow();

  // The event that the run loop waits for: a check is due.
  auto next() {
    return async::on(async::Sleep(next_check_), [this] { return check(); });
  }

 private:
  Task<> check();

  State& state_;
  ActiveRegistration& active_;
  std::optional<device_keys::KeyId> followed_;
  async::Instant next_check_ = async::never;
  std::optional<async::Instant> failing_since_;
};

}  // namespace actor_configuration

#pragma once

#include "actor_configuration/state.h"
#include "bus/inbox.h"
#include "vayl_ipc/messages.h"

namespace actor_configuration {

class RegistrationFetch;

struct SetAlwaysOn {
  static constexpr auto kind = bus::ActorRequest::Config;
  using Answer = vayl_ipc::Outcome<>;

  bool always_on = false;
  // Where the tunnel has landed, if there is one: for the organisation's record of the toggle.
  std::optional<std::string> metal_id = std::nullopt;
  std::optional<std::string> colo = std::nullopt;
};

// The user's switch. What it does depends on the policy:
//
//   switch_locked   nothing; asking for the position that it is not locked in is refused
//   auto_connect    off begins a pause of that many seconds (0: without end), on ends it
//   neither         sets the user's `always_on`
class ConnectSwitch {
 public:
  ConnectSwitch(State& state, RegistrationFetch& fetch, bus::Inbox& inbox);

 private:
  async::Task<vayl_ipc::Outcome<>> on_set_always_on(SetAlwaysOn request);
  async::Task<vayl_ipc::Outcome<>> set_always_on(bool always_on);
  async::Task<> audit(SetAlwaysOn request) const;

  State& state_;
  RegistrationFetch& fetch_;
};

}  // namespace actor_configuration

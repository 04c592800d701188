#pragma once

#include "actor_configuration/state.h"
#include "bus/inbox.h"
#include "vayl_ipc/messages.h"

namespace actor_configuration {

// The user's switch. What it does depends on the policy:
//
//   switch_locked   nothing; asking for the position that it is not locked in is refused
//   auto_connect    off begins a pause of that many seconds (0: without end), on ends it
//   neither         sets the user's `always_on`
class ConnectSwitch {
 public:
  ConnectSwitch(State& state, bus::Inbox& inbox);

 private:
  async::Task<vayl_ipc::IpcResponse> on_set_always_on(
      vayl_ipc::ConfigRequest<vayl_ipc::request::SetAlwaysOn> message);
  async::Task<vayl_ipc::Outcome<>> set_always_on(bool always_on);
  async::Task<> audit(bool always_on) const;

  State& state_;
};

}  // namespace actor_configuration

#pragma once

#include <list>

#include "host/host.h"
#include "ipc_manager/ipc_manager.h"

namespace sign_in {

// Gets tokens of the computer's accounts for the daemon, without asking the user. Each request of
// the daemon gets exactly one report, also when there is no token.
class SilentSignIn {
 public:
  // The arguments must outlive this object.
  SilentSignIn(const ipc_manager::IpcManager& manager, host::IdentityProvider& provider);

 private:
  async::Task<> serve(vayl_ipc::update::RequestSsoToken request);

  const ipc_manager::DaemonCalls& calls_;
  host::IdentityProvider& provider_;
  state::Following updates_;
  std::list<async::TaskHandle<>> requests_;
};

}  // namespace sign_in

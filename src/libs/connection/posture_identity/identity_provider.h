#pragma once

#include <memory>

#include "connection_config/component_tasks.h"
#include "daemon_status/connecting_status_updater.h"
#include "registration/registration.h"

namespace posture_identity {

// All that a connection does in the mode that only reports posture: it keeps a client certificate
// of the service in the keychain, and replaces it two minutes before it expires. The old one goes
// only when the new one is stored, and the last stays when the provider stops. For the connection's
// task.
class MtlsIdentityProvider {
 public:
  explicit MtlsIdentityProvider(daemon_status::ConnectingStatusUpdater status)
      : status_(std::move(status)) {}

  // Completes when the keychain has an identity, which can take as long as the keychain asks the
  // user. The renewal holds `registration` weakly, and fails when nobody else holds it any more.
  async::Task<connection_errors::StartupResult<>> ensure_mtls_identity(
      std::shared_ptr<const registration::Registration> registration);

  connection_config::ComponentTasks& tasks() { return tasks_; }
  async::Task<> stop() { return tasks_.logging_shutdown("DP Only"); }

 private:
  const daemon_status::ConnectingStatusUpdater status_;
  connection_config::ComponentTasks tasks_;
};

}  // namespace posture_identity

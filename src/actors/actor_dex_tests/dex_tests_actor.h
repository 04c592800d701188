#pragma once

#include "actor_dex_tests/result_uploads.h"
#include "actor_dex_tests/task_manager.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "daemon_status/messages.h"
#include "network_info/messages.h"
#include "registration/messages.h"

namespace actor_dex_tests {

// Measures for the organisation how its sites and the way to them perform from this device. The
// registration says which tests run, and how often.
class DexTestsActor : public bus::Actor {
 public:
  explicit DexTestsActor(const async::WatchReceiver<registration::RegistrationState>& registration,
                         DexTestRunner runner = {});

 private:
  async::Task<> run() override;
  async::Task<> on_status_changed(daemon_status::StatusChanged update);
  void on_power_status_changed(const network_info::PowerStatusChanged& update);
  void on_result(DexResult result);

  async::WatchSender<Conditions> conditions_{Conditions()};
  async::UnboundedChannel<DexResult> results_ = async::unbounded_channel<DexResult>();
  ResultUploads uploads_;
  DexTestsTaskManager tests_;
};

}  // namespace actor_dex_tests

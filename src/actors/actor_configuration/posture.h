#pragma once

#include "actor_configuration/api_requests.h"
#include "api_endpoints/posture.h"
#include "network_info/messages.h"
#include "posture_checks/scheduler.h"

namespace actor_configuration {

// Runs the organisation's posture rules, from when the device API has given them until the
// registration changes, and reports the results.
class Posture {
 public:
  Posture(State& state, ApiRequests& api, bus::Inbox& inbox);

  // Does nothing unless the registration is an organisation's.
  void fetch_rules();
  void stop() { scheduler_.reset(); }

  // The event that the run loop waits for: results to report.
  auto next() {
    return async::on(scheduler_ ? std::optional(scheduler_->next_results()) : std::nullopt,
                     [this](auto batch) {
                       if (batch) send_posture_results(std::move(*batch));
                     });
  }

 private:
  Task<IpcResponse> on_rules(Answered<api_endpoints::GetPostureRulesRequest> answered);
  void send_posture_results(device_posture::PostureResults results);
  void on_power_status_changed(network_info::PowerStatusChanged update);
  void on_run(ConfigRequest<request::RunDevicePosture> message,
              bus::Reply<ConfigRequest<request::RunDevicePosture>> reply) const;
  IpcResponse get_device_posture(vayl_ipc::DevicePostureOutputFormat format) const;

  State& state_;
  ApiRequests& api_;
  std::optional<posture_checks::Scheduler> scheduler_;
};

}  // namespace actor_configuration

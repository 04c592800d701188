#pragma once

#include "actor_configuration/api_requests.h"
#include "api_endpoints/posture.h"
#include "backoff/backoff.h"
#include "network_info/messages.h"
#include "posture_checks/scheduler.h"

namespace actor_configuration {

// Runs the organisation's posture rules, from when the device API has given them until the
// registration changes, and reports the results. Whatever of this fails is tried again after pauses
// that grow.
//
// The latest result of each rule is kept until the service has accepted it. Each report has all of
// them and takes the place of one that is still under way, so no older result follows a newer one.
class Posture {
 public:
  Posture(State& state, ApiRequests& api, bus::Inbox& inbox);

  // Does nothing unless the registration is an organisation's.
  void fetch_rules();
  void stop();

  // The event that the run loop waits for: results to report.
  auto next() {
    return async::on(scheduler_ ? std::optional(scheduler_->next_results()) : std::nullopt,
                     [this](auto batch) {
                       if (batch) send_posture_results(std::move(*batch));
                     });
  }
  // The same for something that has failed and is due again.
  auto next_attempt() {
    return async::on(async::Sleep(std::min(next_fetch_, next_report_)), [this] { try_again(); });
  }

 private:
  Task<IpcResponse> on_rules(Answered<api_endpoints::GetPostureRulesRequest> answered);
  void send_posture_results(device_posture::PostureResults results);
  void report();
  Task<IpcResponse> on_reported(Answered<api_endpoints::PatchPostureRulesRequest> answered);
  void try_again();
  void on_power_status_changed(network_info::PowerStatusChanged update);
  void on_run(ConfigRequest<request::RunDevicePosture> message,
              bus::Reply<ConfigRequest<request::RunDevicePosture>> reply) const;
  IpcResponse get_device_posture(vayl_ipc::DevicePostureOutputFormat format) const;

  State& state_;
  ApiRequests& api_;
  std::optional<posture_checks::Scheduler> scheduler_;
  device_posture::PostureResults unreported_;
  async::Instant next_fetch_ = async::never, next_report_ = async::never;
  backoff::Delays fetch_pauses_, report_pauses_;
};

}  // namespace actor_configuration

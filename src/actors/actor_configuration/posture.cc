#include "actor_configuration/posture.h"

#include "device_posture/report.h"
#include "events/log.h"

namespace actor_configuration {

Posture::Posture(State& state, ApiRequests& api, bus::Inbox& inbox) : state_(state), api_(api) {
  inbox.handle(this, &Posture::on_power_status_changed);
  inbox.handle(this, &Posture::on_run);
  inbox.handle([this](ConfigRequest<request::GetDevicePosture> message) {
    return get_device_posture(message.request.value);
  });
}

void Posture::fetch_rules() {
  auto session = state_.get_session_details_for_gf();
  if (!session) return;
  LOG_DEBUG("Refetching posture rules from API");
  api_.spawn(api_endpoints::GetPostureRulesRequest{*session},
             [this](auto answered) { return on_rules(std::move(answered)); });
}

// Only answers for the registration in force come here.
Task<IpcResponse> Posture::on_rules(Answered<api_endpoints::GetPostureRulesRequest> answered) {
  if (!answered.result) co_return IpcStatus::of(answered.result.error());
  auto& checks = *answered.result;
  if (scheduler_) {
    LOG_INFO("Updating existing posture checks").with("checks", checks);
    scheduler_->update(std::move(checks));
  } else {
    LOG_INFO("Received new posture checks").with("checks", checks);
    scheduler_.emplace(std::move(checks));
  }
  co_return IpcStatus::Success;
}

void Posture::send_posture_results(device_posture::PostureResults results) {
  if (auto session = state_.get_session_details_for_gf()) {
    api_.spawn(api_endpoints::PatchPostureRulesRequest{*session, std::move(results)});
  } else {
    LOG_WARN("Unable to send posture results. There is no valid registration")
        .with("results", device_posture::to_json_string(results));
  }
}

void Posture::on_power_status_changed(network_info::PowerStatusChanged update) {
  if (update.status != machine::PowerStatus::Wakeup || !scheduler_) return;
  LOG_DEBUG("Restarting posture schedule tasks on power event");
  scheduler_->restart();
}

Task<IpcResponse> Posture::on_run(ConfigRequest<request::RunDevicePosture> message) {
  if (scheduler_) co_await scheduler_->run_all();
  co_return get_device_posture(message.request.value);
}

IpcResponse Posture::get_device_posture(vayl_ipc::DevicePostureOutputFormat format) const {
  if (!scheduler_) return std::string("[]");
  if (format == vayl_ipc::OutputFormat::Json)
    return device_posture::report_to_json(scheduler_->get_reportable_posture_results());
  return device_posture::report_to_json(scheduler_->get_flattened());
}

}  // namespace actor_configuration

/*
 * Turns the organisation's posture rules into scheduled checks and brings their results to the
 * device API. An answer with rules creates or updates the scheduler, whose batches are merged into
 * unreported_, and every report sends that whole map. An entry stays there until a report with the
 * same value has been accepted, or until stop clears everything. A failure only sets next_fetch_
 * or next_report_, which try_again compares with the clock.
 */
#include "actor_configuration/posture.h"

#include "bus/send.h"
#include "device_posture/report.h"
#include "events/log.h"

namespace actor_configuration {
namespace {

// Limits only the question that follows a run, not the run before it.
constexpr std::chrono::seconds longest_wait_for_results{30};
// Both kinds of request use these pauses but count them separately, so failing reports do not
// delay the rules.
const backoff::Exponential between_attempts = {
    .min_delay = std::chrono::minutes(1), .max_delay = std::chrono::hours(1), .jitter = true};

// Asks for the results like any client: the rules may have changed meanwhile.
Task<IpcResponse> run_and_describe(Task<> run, vayl_ipc::DevicePostureOutputFormat format) {
  // Has to end first, or the answer would describe the results from before the run.
  co_await std::move(run);
  auto described = co_await bus::ask(ConfigRequest<request::GetDevicePosture>{{format}},
                                     longest_wait_for_results);
  if (!described) co_return IpcStatus::Timeout;
  co_return *std::move(described);
}

}  // namespace

Posture::Posture(State& state, ApiRequests& api, bus::Inbox& inbox)
    : state_(state), api_(api), fetch_pauses_(between_attempts), report_pauses_(between_attempts) {
  inbox.handle(this, &Posture::on_power_status_changed);
  inbox.handle(this, &Posture::on_run);
  inbox.handle([this](ConfigRequest<request::GetDevicePosture> message) {
    return get_device_posture(message.request.value);
  });
}

void Posture::stop() {
  scheduler_.reset();
  unreported_.clear();
  next_fetch_ = next_report_ = async::never;
}

void Posture::fetch_rules() {
  // Cleared before the session is looked up: a time left in the past would wake next_attempt again
  // and again.
  next_fetch_ = async::never;
  auto session = state_.get_session_details_for_gf();
  if (!session) return;
  LOG_DEBUG("Refetching posture rules from API");
  api_.spawn(api_endpoints::GetPostureRulesRequest{*session},
             [this](auto answered) { return on_rules(std::move(answered)); });
}

// Only answers for the registration in force come here.
Task<IpcResponse> Posture::on_rules(Answered<api_endpoints::GetPostureRulesRequest> answered) {
  if (!answered.result) {
    if (!is_cancelled(answered.result.error()))
      next_fetch_ = async::after(fetch_pauses_.next().value());
    co_return IpcStatus::of(answered.result.error());
  }
  fetch_pauses_ = backoff::Delays(between_attempts);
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
  if (results.empty()) return;  // no measurement has succeeded
  // A rule that is measured twice before a report goes out is sent once, with the later result.
  for (auto& [id, result] : results) unreported_[id] = std::move(result);
  report();
}

void Posture::report() {
  next_report_ = async::never;
  // Without a session the results stay in unreported_ and no retry is planned; they go out with
  // the next batch.
  if (auto session = state_.get_session_details_for_gf()) {
    api_.spawn(api_endpoints::PatchPostureRulesRequest{*session, unreported_},
               [this](auto answered) { return on_reported(std::move(answered)); });
  } else {
    LOG_WARN("Unable to send posture results. There is no valid registration")
        .with("results", device_posture::to_json_string(unreported_));
  }
}

Task<IpcResponse> Posture::on_reported(Answered<api_endpoints::PatchPostureRulesRequest> answered) {
  if (!answered.result) {
    const auto& error = answered.result.error();
    // A cancelled report plans nothing, as when a newer one has taken its place; nor is there
    // anything to repeat once stop has emptied the map.
    if (!is_cancelled(error) && !unreported_.empty())
      next_report_ = async::after(report_pauses_.next().value());
    co_return IpcStatus::of(error);
  }
  report_pauses_ = backoff::Delays(between_attempts);
  for (const auto& [id, result] : answered.request->results) {
    // If a rule was sent with result A and measured again as B before the answer came, B differs
    // from what was accepted and stays for the next report.
    auto kept = unreported_.find(id);
    if (kept != unreported_.end() && kept->second == result) unreported_.erase(kept);
  }
  co_return IpcStatus::Success;
}

void Posture::try_again() {
  const auto now = async::now();
  if (next_fetch_ <= now) fetch_rules();
  if (next_report_ <= now) report();
}

void Posture::on_power_status_changed(network_info::PowerStatusChanged update) {
  if (update.status != machine::PowerStatus::Wakeup || !scheduler_) return;
  LOG_DEBUG("Restarting posture schedule tasks on power event");
  scheduler_->restart();
}

// A large program or a volume on a slow network takes the checks minutes. The loop must not wait
// for them: it has settings to change, and emergencies to hear of.
void Posture::on_run(ConfigRequest<request::RunDevicePosture> message,
                     bus::Reply<ConfigRequest<request::RunDevicePosture>> reply) const {
  const auto format = message.request.value;
  if (scheduler_) {
    std::move(reply).defer(run_and_describe(scheduler_->run_all(), format));
  } else {
    reply.send(get_device_posture(format));
  }
}

IpcResponse Posture::get_device_posture(vayl_ipc::DevicePostureOutputFormat format) const {
  // Without rules the answer is an empty list in either format, and on_run gives it at once.
  if (!scheduler_) return std::string("[]");
  if (format == vayl_ipc::OutputFormat::Json)
    return device_posture::report_to_json(scheduler_->get_reportable_posture_results());
  return device_posture::report_to_json(scheduler_->get_flattened());
}

}  // namespace actor_configuration

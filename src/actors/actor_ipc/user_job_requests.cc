// Speed tests and diagnostics collections that a user starts on the device. They belong to the
// actor of remote commands.

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/log_reach.h"
#include "actor_ipc/topics.h"
#include "async/blocking.h"
#include "async/time.h"
#include "paths/paths.h"
#include "user_jobs/messages.h"

namespace actor_ipc {
namespace {

using namespace std::chrono_literals;
using vayl_ipc::SpeedTestIpcReportState;

constexpr auto time_to_answer = 1s;

SpeedTestIpcReportState map_speed_test_state(const user_jobs::SpeedTestLocalState& state,
                                             vayl_ipc::SpeedTestOutputFormat format) {
  if (const auto* running = std::get_if<user_jobs::SpeedTestRunning>(&state)) {
    std::optional<std::string> progress;
    if (running->progress) progress = record::to_json(*running->progress);
    return vayl_ipc::SpeedTestInProgress{std::move(progress)};
  }
  if (const auto* results = std::get_if<speed_results::SpeedTestDexData>(&state)) {
    const bool is_json = format == vayl_ipc::SpeedTestOutputFormat::Json;
    return vayl_ipc::SpeedTestSuccess{is_json ? record::to_json(*results) : results->to_text()};
  }
  if (const auto* failed = std::get_if<user_jobs::SpeedTestFailed>(&state))
    return vayl_ipc::Failed{failed->error};
  return vayl_ipc::NotStarted();
}

Task<Outcome<SpeedTestIpcReportState>> start_speed_test(request::StartSpeedTest request,
                                                        Call call) {
  auto& [interfaces, format] = request.value;
  std::vector<std::string> names;
  for (const auto& interface : interfaces) names.push_back(interface.name());
  auto [reply, answer] = async::oneshot<user_jobs::StartSpeedTest::Answer>();
  co_await bus::send(
      user_jobs::StartSpeedTest{std::move(names), std::move(reply), call.client.process_id});
  auto answered = co_await async::timeout(time_to_answer, answer.receive());
  if (!answered || !*answered) co_return std::unexpected(IpcStatus::Timeout);
  if (**answered) co_return map_speed_test_state(***answered, format);
  co_return std::unexpected(call.registration ? IpcStatus::InvalidAccountType
                                              : call.why_unregistered());
}

Task<Outcome<SpeedTestIpcReportState>> get_speed_test_results(request::GetSpeedTestResults request,
                                                              Call call) {
  auto state =
      co_await bus::ask(user_jobs::GetSpeedTestResult{call.client.process_id}, time_to_answer);
  if (!state) co_return std::unexpected(IpcStatus::Timeout);
  co_return map_speed_test_state(*state, request.value);
}

Task<Outcome<vayl_ipc::DiagnosticsCollectionStatus>> diagnostics_collection_status(
    async::OneshotReceiver<vayl_ipc::DiagnosticsCollectionState> answer) {
  auto answered = co_await async::timeout(time_to_answer, answer.receive());
  if (!answered) co_return std::unexpected(IpcStatus::Timeout);
  auto reach =
      co_await async::blocking([log = paths::app_log_path()] { return oldest_log_time(log); });
  co_return vayl_ipc::DiagnosticsCollectionStatus{
      .state = answered->value_or(vayl_ipc::Failed{"channel closed"}),
      .oldest_daemon_log_unix_ms = reach};
}

Task<Outcome<vayl_ipc::DiagnosticsCollectionStatus>> start_diagnostics_collection(
    request::StartDiagnosticsCollection request, Call call) {
  auto [reply, answer] = async::oneshot<vayl_ipc::DiagnosticsCollectionState>();
  co_await bus::send(user_jobs::StartLocalDiagnostics{
      request.value, {call.client.process_id, {call.client.user_id}}, std::move(reply)});
  co_return co_await diagnostics_collection_status(std::move(answer));
}

Task<Outcome<vayl_ipc::DiagnosticsCollectionStatus>> get_diagnostics_collection(
    request::GetDiagnosticsCollection, Call call) {
  auto [reply, answer] = async::oneshot<vayl_ipc::DiagnosticsCollectionState>();
  co_await bus::send(user_jobs::GetLocalDiagnosticsState{call.client.process_id, std::move(reply)});
  co_return co_await diagnostics_collection_status(std::move(answer));
}

}  // namespace

void add_user_job_requests(Dispatcher& dispatcher) {
  dispatcher.on<request::StartSpeedTest>(start_speed_test);
  dispatcher.on<request::GetSpeedTestResults>(get_speed_test_results);
  dispatcher.on<request::StartDiagnosticsCollection>(start_diagnostics_collection);
  dispatcher.on<request::GetDiagnosticsCollection>(get_diagnostics_collection);
}

}  // namespace actor_ipc

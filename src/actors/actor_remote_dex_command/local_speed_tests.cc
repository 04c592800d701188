#include "actor_remote_dex_command/local_speed_tests.h"

#include "async/time.h"
#include "events/log.h"

namespace actor_remote_dex_command {

namespace {

using namespace std::chrono_literals;
using user_jobs::SpeedTestFailed;
using user_jobs::SpeedTestLocalState;

constexpr auto time_to_start = 300s;

SpeedTestLocalState state_of(std::expected<Executed<>, async::TaskFailure> ended) {
  if (!ended) return SpeedTestFailed{ended.error().to_text()};
  if (!*ended) {
    const RemoteDexCommandError& error = ended->error();
    const std::string* why = error.value ? error.value->as_string() : nullptr;
    if (error.name == api_dex::RemoteDexCommandErrorName::SpeedTestFailed && why)
      return SpeedTestFailed{*why};
    return SpeedTestFailed{"Failed to run test " + error.to_text()};
  }
  if (auto* results = std::get_if<speed_results::SpeedTestResults>(&(*ended)->content))
    return results->get_dex_data_results();
  return SpeedTestFailed{"Unexpected artifact type"};
}

}  // namespace

void LocalSpeedTests::start(Runner runner, std::vector<std::string> interfaces,
                            GuildSessionContext session) {
  auto requester = std::make_shared<async::WatchSender<speed_results::SpeedTestProgress>>(
      speed_results::SpeedTestProgress());
  progress_ = requester->subscribe();
  followers_.clear();
  dex_commands::RemoteDexCommand command{
      .expiration = async::wall_now() + time_to_start,
      .version = 1,
      .cmd_type = dex_commands::SpeedTestCommand{{.interfaces = std::move(interfaces)}}};
  task_ = async::spawn(
      "speed test", validate_and_execute_remote_command(std::move(runner), std::move(command),
                                                        std::move(session), std::move(requester)));
}

bool LocalSpeedTests::is_running() {
  if (task_ && task_.ended()) outcome_ = state_of(std::exchange(task_, {}).wait().take());
  return static_cast<bool>(task_);
}

void LocalSpeedTests::supersede() {
  if (!is_running()) return;
  LOG_WARN("Received remote DEX command speed-test, aborting user initiated test");
  task_ = {};
  outcome_ =
      SpeedTestFailed{"Remote DEX speed test command received, aborting user initiated test."};
}

void LocalSpeedTests::forget(std::uint32_t process) {
  if (followers_.erase(process) > 0 && followers_.empty()) task_ = {};
}

SpeedTestLocalState LocalSpeedTests::state_for(std::uint32_t process) {
  if (is_running()) {
    followers_.insert(process);
    return user_jobs::SpeedTestRunning{progress_->value()};
  }
  return followers_.erase(process) > 0 ? outcome_ : std::monostate();
}

}  // namespace actor_remote_dex_command

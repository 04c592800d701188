#include "actor_remote_dex_command/speed_test_command.h"

#include <algorithm>

#include "api_client/api_client.h"
#include "async/time.h"
#include "bus/send.h"
#include "child_process/beside.h"
#include "child_process/nobody.h"
#include "daemon_status/messages.h"
#include "dex_commands/interface.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "settings_manager/messages.h"
#include "text/utf8.h"

namespace actor_remote_dex_command {

namespace {

using namespace std::chrono_literals;
using dex_commands::DexInterface;
using speed_results::SpeedTestInterfaceResult;
using speed_results::SpeedTestStatus;
using speed_results::SpeedTestVaylDexOutput;
using enum api_dex::RemoteDexCommandErrorName;

constexpr std::string_view progress_prefix = "vayl-dex-progress: ";
// For one interface; the tool needs less than a minute.
constexpr auto time_limit = 2min;

std::unexpected<RemoteDexCommandError> failed(api_dex::RemoteDexCommandErrorName name,
                                              std::string why) {
  return std::unexpected(RemoteDexCommandError{name, std::move(why)});
}

bool is_tunnel(const std::string& interface) {
  return std::holds_alternative<dex_commands::TunnelInterface>(DexInterface::from(interface));
}

// Without repetitions, by the names that results have.
Executed<std::vector<std::string>> known_interfaces(const std::vector<std::string>& wanted) {
  std::vector<std::string> names;
  for (const std::string& text : wanted) {
    const auto interface = DexInterface::from(text);
    if (!std::holds_alternative<dex_commands::DefaultInterface>(interface) &&
        !std::holds_alternative<dex_commands::TunnelInterface>(interface)) {
      return failed(SpeedTestFailed, "The interface \"" + text +
                                         "\" cannot be tested, only \"default\" and \"tunnel\"");
    }
    if (!std::ranges::count(names, interface.name())) names.push_back(interface.name());
  }
  return names;
}

// Tells the user who has started the test, if one has, how it goes.
class ProgressRun {
 public:
  explicit ProgressRun(SpeedTestRequester requester) : requester_(std::move(requester)) {}

  void begin_interface(const std::string& interface) const {
    change([&](auto& progress) { progress.interface = interface; });
  }
  void finish_interface(const SpeedTestInterfaceResult& result) const {
    change([&](auto& progress) {
      progress.completed.push_back(result);
      progress.interface.reset();
      progress.current = {};
    });
  }
  std::function<void(std::string_view)> stderr_follower() const {
    if (!requester_) return [](std::string_view) {};
    return [*this](std::string_view line) {
      if (!line.starts_with(progress_prefix)) return;
      line.remove_prefix(progress_prefix.size());
      auto report = record::from_json<speed_results::SpeedTestStepReport>(line);
      if (report) {
        change([&](auto& progress) { progress.current = *std::move(report); });
      } else {
        LOG_DEBUG("Ignoring malformed speed test progress").with("err", report.error());
      }
    };
  }

 private:
  template <class F>
  void change(F change_progress) const {
    if (requester_) requester_->modify(change_progress);
  }

  SpeedTestRequester requester_;
};

// Gets short-lived credentials from the service, unless the tool fetches its own.
async::Task<Executed<std::optional<secret::Text>>> turn_credentials(
    settings::SpeedTestServersSettings servers, GuildSessionContext session) {
  if (servers.turn_cred_request_url) co_return std::nullopt;
  auto response = co_await api_client::spawn_and_wait(
      api_dex::RemoteDexTurnCredentialsRequest{std::move(session)},
      dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::speed_test_turn_credentials));
  if (response.result) co_return response.result->get_creds_for_vayl_dex_cli();
  LOG_ERROR("Failed to request TURN creds").with("err", response.result.error());
  co_return failed(FailedToRunCommand, response.result.error().to_text());
}

Executed<SpeedTestVaylDexOutput> parse_vayl_dex_speedtest_output(std::string_view text) {
  auto output = record::from_json<SpeedTestVaylDexOutput>(text);
  if (output) return *std::move(output);
  LOG_WARN("Failed to parse vayl-dex speed-test output")
      .with("output", text::lossy_utf8(text))
      .with("err", output.error());
  return failed(SpeedTestFailed, output.error().to_text());
}

async::Task<Executed<SpeedTestVaylDexOutput>> execute_vayl_dex_speedtest(
    SpeedTestTool tool, settings::SpeedTestServersSettings servers, GuildSessionContext session,
    ProgressRun progress, bool single_connection) {
  auto credentials = CO_TRY(co_await turn_credentials(servers, std::move(session)));
  auto parameters = dex_commands::SpeedTestVaylDexParameters::create(
      servers, std::move(credentials), single_connection);
  if (!parameters) {
    LOG_ERROR("Failed to configure TURN creds").with("err", to_text(parameters.error()));
    co_return failed(FailedToRunCommand, std::string(to_text(parameters.error())));
  }
  LOG_DEBUG("Launching vayl-dex speed-test command");
  auto ended = co_await async::timeout(
      time_limit, tool(parameters->get_vayl_dex_arguments(), parameters->get_vayl_dex_input(),
                       progress.stderr_follower()));
  error::Result<child_process::ChildOutput> output =
      ended ? *std::move(ended) : std::unexpected("vayl-dex has not ended in time");
  if (!output) {
    LOG_ERROR("Failed to launch vayl-dex utility").with("err", output.error());
    co_return failed(FailedToRunCommand, output.error().message());
  }
  LOG_DEBUG("vayl-dex speed-test finished").with("exit_status", output->status.raw);
  co_return parse_vayl_dex_speedtest_output(output->output);
}

async::Task<error::Result<child_process::ChildOutput>> launch(
    std::vector<std::string> arguments, secret::Text input,
    std::function<void(std::string_view)> on_error_line) {
  auto program =
      CO_TRY(child_process::program_beside("vayl-dex"), "Failed to build the vayl-dex command");
  co_return co_await child_process::launch_command_as_nobody_following_stderr(
      std::move(program), std::move(arguments), std::move(on_error_line), std::move(input));
}

}  // namespace

SpeedTestTool speed_test_tool() { return launch; }

std::vector<std::string> testable_interfaces(std::vector<std::string> interfaces,
                                             const settings::GlobalConfiguration& settings,
                                             const daemon_status::DaemonStatus& status) {
  if (!has_tunnel(settings.operation_mode) ||
      !std::holds_alternative<daemon_status::Connected>(status))
    std::erase_if(interfaces, is_tunnel);
  return interfaces;
}

async::Task<Executed<>> run_speedtest_command(SpeedTestTool tool,
                                              dex_commands::SpeedTestCmdArgs args,
                                              GuildSessionContext session,
                                              SpeedTestRequester requester) {
  const auto wanted = CO_TRY(known_interfaces(args.interfaces));
  const auto settings = co_await bus::ask(settings_manager::GetSettings{});
  if (!settings) {
    LOG_ERROR("Failed to get settings").with("err", settings.error());
    co_return failed(FailedToRunCommand, settings.error().to_text());
  }
  const auto status = co_await bus::ask(daemon_status::GetDaemonStatus{});
  if (!status) {
    LOG_ERROR("Failed to get daemon status").with("err", status.error());
    co_return failed(FailedToRunCommand, status.error().to_text());
  }
  const auto interfaces = testable_interfaces(wanted, **settings, *status);
  if (interfaces.empty()) {
    co_return failed(SpeedTestFailed,
                     "No tunnel is connected, so there is nothing to test through the client");
  }

  const ProgressRun progress(requester);
  const auto& servers = (*settings)->speed_test_settings;
  speed_results::SpeedTestResults results;
  for (const std::string& interface : interfaces) {
    progress.begin_interface(interface);
    const bool is_outside =
        std::holds_alternative<dex_commands::DefaultInterface>(DexInterface::from(interface));
    auto output = co_await execute_vayl_dex_speedtest(
        tool, is_outside ? servers.exclude_servers : servers.include_servers, session, progress,
        requester != nullptr);
    if (!output) {
      LOG_WARN("Failed to run speed test for {}", interface).with("err", output.error());
    }
    results.interfaces.push_back({interface, output.value_or(SpeedTestVaylDexOutput())});
    progress.finish_interface(results.interfaces.back());
  }

  auto count = [&](SpeedTestStatus wanted) {
    return static_cast<std::size_t>(std::ranges::count(
        results.interfaces, wanted, [](const auto& result) { return result.output.status; }));
  };
  if (count(SpeedTestStatus::TestFailure) == results.interfaces.size()) {
    LOG_WARN("vayl-dex returned speed test failure for all interfaces");
    co_return failed(SpeedTestFailed, "Speed test failed for all interfaces");
  }
  if (count(SpeedTestStatus::TestSuccess) == wanted.size())
    co_return CommandArtifact{std::move(results), ExecutionStatus::Success};
  LOG_INFO("vayl-dex returned a partial speed test result");
  co_return CommandArtifact{std::move(results), ExecutionStatus::PartialSuccess};
}

}  // namespace actor_remote_dex_command

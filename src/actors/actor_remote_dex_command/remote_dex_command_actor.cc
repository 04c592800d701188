#include "actor_remote_dex_command/remote_dex_command_actor.h"

#include "actor_remote_dex_command/unfinished_commands.h"
#include "events/log.h"

namespace actor_remote_dex_command {

namespace {

using api_dex::RemoteDexCmdStatus;
using enum api_dex::RemoteDexCommandErrorName;

constexpr std::size_t most_commands = 50;  // at the same time

std::optional<GuildSessionContext> session_of(const registration::RegistrationState& state) {
  auto session = GuildSessionContext::try_from(api_session::MaybeSessionContext::from(state));
  return session ? std::optional(*std::move(session)) : std::nullopt;
}

RemoteDexCommandError upload_failed(const api_request::ApiRequestError& why) {
  std::optional<std::uint16_t> status;
  if (const auto* error = std::get_if<api_request::ApiError>(&why)) status = error->status_code;
  if (const auto* error = std::get_if<api_request::HttpClientError>(&why))
    status = error->status_code;
  return {UploadFailed, status ? json::Value(*status) : json::Value()};
}

// The error to report for a command that has succeeded in part.
std::optional<RemoteDexCommandError> partial_error(const dex_commands::CommandType& type) {
  if (std::holds_alternative<dex_commands::VaylDiagCommand>(type))
    return RemoteDexCommandError{PartialDiagError};
  if (std::holds_alternative<dex_commands::PcapCommand>(type))
    return RemoteDexCommandError{PartialCaptureError};
  return RemoteDexCommandError{PartialSpeedError};
}

void log_report(const api_dex::RemoteDexCmdStatusRequest& sent,
                const api_request::ApiRequestError* failure) {
  const std::string why = sent.payload.error ? sent.payload.error->to_text() : "";
  if (sent.payload.status == RemoteDexCmdStatus::Success && !failure) {
    LOG_WARN("Successfully executed remote DEX command.").with("cmd_id", sent.cmd_id);
  } else if (sent.payload.status == RemoteDexCmdStatus::Success) {
    LOG_ERROR("Artifact(s) were uploaded successfully, but status failed to be reported to DEX.")
        .with("cmd_id", sent.cmd_id)
        .with("api_err", *failure);
  } else if (!failure) {
    LOG_WARN("Failed to execute remote DEX command. Error was successfully reported to DEX.")
        .with("cmd_id", sent.cmd_id)
        .with("cmd_err", why);
  } else {
    LOG_ERROR("Failed to execute remote DEX command. Error was NOT successfully reported to DEX.")
        .with("cmd_id", sent.cmd_id)
        .with("cmd_err", why)
        .with("api_err", *failure);
  }
}

template <class Response>
const api_request::ApiRequestError* failure_of(const Response& response) {
  return response.result ? nullptr : &response.result.error();
}

}  // namespace

RemoteDexCommandActor::RemoteDexCommandActor(
    const async::WatchReceiver<registration::RegistrationState>& registration, Runner runner)
    : Actor(bus::ActorName::RemoteDexCommand),
      runner_(std::move(runner)),
      session_(session_of(registration.value())) {
  inbox.handle(this, &RemoteDexCommandActor::on_execute_command);
  inbox.handle(this, &RemoteDexCommandActor::on_registration_changed);
  inbox.handle(this, &RemoteDexCommandActor::on_start_speed_test);
  inbox.handle([this](user_jobs::StartLocalDiagnostics message) {
    message.reply.send(local_diagnostics_.start(runner_, message.collection, message.client));
  });
  inbox.handle([this](user_jobs::GetLocalDiagnosticsState message) {
    message.reply.send(local_diagnostics_.state_for(message.process));
  });
  inbox.handle([this](user_jobs::ClientGone message) {
    local_diagnostics_.forget(message.process);
    local_speed_tests_.forget(message.process);
  });
  inbox.handle([this](user_jobs::GetSpeedTestResult request) {
    return local_speed_tests_.state_for(request.process);
  });
}

async::Task<> RemoteDexCommandActor::run() {
  co_await report_cut_off_commands();
  while (inbox.is_open()) {
    co_await async::select_fair(inbox.next(), api_.next(),
                                async::on(commands_.next(), [this](auto ended) {
                                  if (ended.outcome) on_command_finished(*std::move(ended.outcome));
                                }));
  }
}

async::Task<> RemoteDexCommandActor::report_cut_off_commands() {
  if (!session_ || std::exchange(has_reported_cut_off_, true)) co_return;
  for (uuid::Uuid command : co_await take_cut_off_commands(session_->reg_id.value)) {
    LOG_WARN("A remote DEX command was cut off").with("cmd_id", command);
    report({.id = command, .type = {}, .session = *session_}, RemoteDexCmdStatus::Failed,
           RemoteDexCommandError{UnexpectedError, "The client has ended meanwhile"});
  }
}

void RemoteDexCommandActor::on_execute_command(notifications::ExecuteRemoteCommand message) {
  dex_commands::RemoteDexCommand command = std::move(message.command);
  LOG_DEBUG("Received new remote DEX command")
      .with("cmd_id", command.id)
      .with("cmd_name", command.cmd_type.name());
  if (!session_) {
    LOG_WARN("Dropping remote DEX command: no active Guild registration")
        .with("cmd_id", command.id)
        .with("cmd_name", command.cmd_type.name());
    return;
  }
  if (std::holds_alternative<dex_commands::SpeedTestCommand>(command.cmd_type))
    local_speed_tests_.supersede();
  commands_.spawn("remote command",
                  run_command(runner_, std::move(command), *session_, commands_.size()));
}

async::Task<> RemoteDexCommandActor::on_registration_changed(
    registration::RegistrationChanged update) {
  auto session = session_of(update.state);
  if (session != session_) {
    LOG_DEBUG("Remote DEX session context updated")
        .with("had_ctx", session_.has_value())
        .with("has_ctx", session.has_value());
  }
  session_ = std::move(session);
  co_await report_cut_off_commands();
}

void RemoteDexCommandActor::on_start_speed_test(user_jobs::StartSpeedTest message) {
  message.reply.send(start_speed_test(std::move(message.interfaces), message.process));
}

user_jobs::StartSpeedTest::Answer RemoteDexCommandActor::start_speed_test(
    std::vector<std::string> interfaces, std::uint32_t process) {
  LOG_DEBUG("Received new ExecuteSpeedTestLocalCommand command").with("interfaces", interfaces);
  if (!session_) {
    LOG_WARN("Failing local speed test: no active Guild registration");
    return std::unexpected(user_jobs::StartSpeedTestError());
  }
  if (!commands_.empty()) {
    LOG_DEBUG("Attempt by user to launch a speed test with remote DEX commands running");
    return user_jobs::SpeedTestFailed{
        "Speed test failed, unable to launch test during active remote DEX commands already "
        "running"};
  }
  if (local_speed_tests_.is_running()) {
    LOG_DEBUG("Not starting new speed test, locally spawned speed test already running");
  } else {
    local_speed_tests_.start(runner_, std::move(interfaces), *session_);
  }
  std::ignore = local_speed_tests_.state_for(process);  // so that the client is told the outcome
  return user_jobs::SpeedTestRunning();
}

async::Task<RemoteDexCommandActor::Finished> RemoteDexCommandActor::run_command(
    Runner runner, dex_commands::RemoteDexCommand command, GuildSessionContext session,
    std::size_t running) {
  Subject subject{command.id, command.cmd_type, session};
  if (running >= most_commands) {
    co_return Finished{std::move(subject), std::unexpected(RemoteDexCommandError{
                                               MaxConcurrentCommands, most_commands})};
  }
  co_await note_command(subject.id, session.reg_id.value);
  auto outcome = co_await validate_and_execute_remote_command(std::move(runner), std::move(command),
                                                              std::move(session), nullptr);
  LOG_DEBUG("Remote DEX command execution completed").with("cmd_id", subject.id);
  co_return Finished{std::move(subject), std::move(outcome)};
}

void RemoteDexCommandActor::on_command_finished(Finished finished) {
  auto& [subject, outcome] = finished;
  if (outcome) return upload(std::move(subject), *std::move(outcome));
  LOG_DEBUG("Reporting remote DEX command status.")
      .with("cmd_id", subject.id)
      .with("cmd_type", subject.type.name())
      .with("error", outcome.error());
  report(subject, RemoteDexCmdStatus::Failed, std::move(outcome.error()));
}

void RemoteDexCommandActor::upload(Subject subject, CommandArtifact artifact) {
  LOG_DEBUG("Uploading remote DEX command artifact.")
      .with("cmd_id", subject.id)
      .with("cmd_type", subject.type.name());
  const ExecutionStatus status = artifact.status;
  auto on_answer = [this, subject, status](const auto& response) {
    on_uploaded(subject, status, failure_of(response));
  };
  if (auto* archive = std::get_if<fs::TemporaryFile>(&artifact.content)) {
    api_.spawn(api_dex::RemoteDexCmdUploadRequest{.gf_session_ctx = subject.session,
                                                  .cmd_id = subject.id,
                                                  .cmd_type = subject.type,
                                                  .zip_artifact = std::move(*archive)},
               on_answer);
    return;
  }
  const auto& results = std::get<speed_results::SpeedTestResults>(artifact.content);
  api_.spawn(
      api_dex::RemoteDexCmdSpeedtestRequest{
          .gf_session_ctx = subject.session,
          .speedtest_dex_results =
              results.get_dex_results_for_upload(subject.session.reg_id.value, subject.id),
          .cmd_id = subject.id,
          .execution_status = status,
          .cmd_type = subject.type},
      on_answer);
}

void RemoteDexCommandActor::on_uploaded(const Subject& subject, ExecutionStatus status,
                                        const api_request::ApiRequestError* failure) {
  if (failure) {
    LOG_ERROR("Failed to upload artifact(s)").with("cmd_id", subject.id).with("err", *failure);
    return report(subject, RemoteDexCmdStatus::Failed, upload_failed(*failure));
  }
  const bool is_partial = status == ExecutionStatus::PartialSuccess;
  report(subject, RemoteDexCmdStatus::Success,
         is_partial ? partial_error(subject.type) : std::nullopt);
}

void RemoteDexCommandActor::report(const Subject& subject, RemoteDexCmdStatus status,
                                   std::optional<RemoteDexCommandError> error) {
  api_.spawn(api_dex::RemoteDexCmdStatusRequest{.gf_session_ctx = subject.session,
                                                .cmd_id = subject.id,
                                                .payload = {status, std::move(error)}},
             [](const auto& response) {
               forget_command(response.request->cmd_id);
               log_report(*response.request, failure_of(response));
             });
}

}  // namespace actor_remote_dex_command

#include "actor_remote_dex_command/command_execution.h"

#include <filesystem>

#include "async/blocking.h"
#include "async/time.h"
#include "error/io_error.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"

namespace actor_remote_dex_command {

namespace {

using namespace std::chrono_literals;
using enum api_dex::RemoteDexCommandErrorName;
using dex_commands::RemoteDexCommand;

constexpr std::uint32_t supported_version = 1;
constexpr int most_retries = 5;
constexpr auto retry_delay = 5s;
constexpr double megabyte = 1024 * 1024;
constexpr int largest_artifact_mb = 500;

bool may_pass(const RemoteDexCommandError& error) {
  switch (error.name) {
    case NoArtifactsGenerated:
    case FailedToRunCommand:
    case UnknownError:
    case UnexpectedError:
    case FailedToCreateZipFile:
    case InterfaceNotFound:
    case UnsupportedInterfaceType:
    case FailedToStartCapture:
    case FailedToStopCapture:
    case CaptureFailedUnexpectedly:
      return true;
    default:
      return false;
  }
}

async::Task<Executed<>> execute_once(Runner runner, RemoteDexCommand command,
                                     GuildSessionContext session, SpeedTestRequester requester) {
  if (const auto* pcap = std::get_if<dex_commands::PcapCommand>(&command.cmd_type))
    co_return co_await runner->execute_pcap_command(pcap->args);
  if (const auto* speed = std::get_if<dex_commands::SpeedTestCommand>(&command.cmd_type))
    co_return co_await runner->execute_speedtest_command(speed->args, session, requester);
  if (const auto* diagnostics = std::get_if<dex_commands::VaylDiagCommand>(&command.cmd_type))
    co_return co_await runner->execute_vayl_diag_command(diagnostics->args);
  co_return std::unexpected(RemoteDexCommandError{UnknownCommand});
}

async::Task<Executed<>> execute_command(Runner runner, RemoteDexCommand command,
                                        GuildSessionContext session, SpeedTestRequester requester) {
  SPAN_INFO(span, "execute_command");
  for (int retries_left = most_retries;; --retries_left) {
    auto executed = co_await execute_once(runner, command, session, requester);
    if (executed || retries_left == 0 || !may_pass(executed.error())) co_return executed;
    LOG_DEBUG("Remote DEX command failed to execute. Retrying in 5s")
        .with("cmd_id", command.id)
        .with("cmd_name", command.cmd_type.name())
        .with("result", executed.error())
        .with("retries_left", retries_left - 1);
    co_await async::sleep(retry_delay);
  }
}

async::Task<error::IoResult<std::uint64_t>> size_of(std::string path) {
  co_return co_await async::blocking([path = std::move(path)]() -> error::IoResult<std::uint64_t> {
    std::error_code failure;
    const std::uint64_t size = std::filesystem::file_size(path, failure);
    if (failure) return std::unexpected(error::IoError(failure));
    return size;
  });
}

}  // namespace

Executed<void> validate_command(const RemoteDexCommand& command) {
  const timing::DateTime now = async::wall_now();
  if (command.expiration < now)
    return std::unexpected(RemoteDexCommandError{CommandExpired, now.to_text()});
  if (std::holds_alternative<dex_commands::UnknownCommand>(command.cmd_type))
    return std::unexpected(RemoteDexCommandError{UnknownCommand});
  if (command.version.value_or(supported_version) != supported_version)
    return std::unexpected(RemoteDexCommandError{UnsupportedCommandVersion, supported_version});
  return {};
}

async::Task<Executed<>> validate_and_execute_remote_command(Runner runner, RemoteDexCommand command,
                                                            GuildSessionContext session,
                                                            SpeedTestRequester requester) {
  SPAN_INFO(span, "validate_and_execute_remote_command")
      .with("cmd_id", command.id)
      .with("cmd_name", command.cmd_type.name());
  CO_TRY(validate_command(command));
  auto artifact = CO_TRY(co_await execute_command(runner, command, session, requester));
  const auto* archive = std::get_if<fs::TemporaryFile>(&artifact.content);
  if (!archive) co_return artifact;

  auto size = co_await size_of(archive->path());
  if (!size && size.error().kind() == error::IoKind::not_found)
    co_return std::unexpected(RemoteDexCommandError{NoArtifactsGenerated});
  if (!size) {
    LOG_ERROR("Unable to get zip artifact metadata.")
        .with("cmd_id", command.id)
        .with("cmd_name", command.cmd_type.name())
        .with("err", size.error());
    co_return std::unexpected(RemoteDexCommandError{FailedToCreateZipFile, size.error().to_text()});
  }
  if (const double size_mb = static_cast<double>(*size) / megabyte; size_mb > largest_artifact_mb) {
    LOG_DEBUG(
        "Remote DEX command artifact will NOT be uploaded as it exceeds the max limit of {}mb",
        largest_artifact_mb)
        .with("zip_artifact_size_mb", size_mb);
    co_return std::unexpected(RemoteDexCommandError{SizeLimitExceeded});
  }
  co_return artifact;
}

}  // namespace actor_remote_dex_command

// What the device needs for an administrator's command, and what it sends back.

#pragma once

#include "api_dex/capture_results.h"
#include "api_endpoints/request.h"
#include "dex_commands/remote_command.h"
#include "dex_commands/speed_test_parameters.h"
#include "fs/temporary_file.h"
#include "speed_results/speed_results.h"

namespace api_dex {

enum class RemoteDexCommandErrorName : std::uint8_t {
  CommandExpired,             // with the time, as RFC 3339
  UnsupportedCommandVersion,  // with the version
  UnknownCommand,
  NoArtifactsGenerated,
  MaxConcurrentCommands,  // with their number
  UploadFailed,           // with the status of HTTP, or with null
  FailedToRunCommand,     // with a text
  UnknownError,
  UnexpectedError,  // with a text
  PartialCaptureError,
  PartialDiagError,
  FailedToCreateZipFile,      // with a text
  InterfaceNotFound,          // with its name
  UnsupportedInterfaceType,   // with its name
  FailedToStartCapture,       // with a text
  FailedToStopCapture,        // with a text
  CaptureFailedUnexpectedly,  // with a text
  SizeLimitExceeded,
  AnotherCaptureInProgress,
  PartialSpeedError,
  SpeedTestFailed,  // with a text
};
ENUMERATION(RemoteDexCommandErrorName);

struct RemoteDexCommandError {
  RemoteDexCommandErrorName name{};
  std::optional<json::Value> value = {};
  RECORD(RemoteDexCommandError);

  std::string to_text() const;  // FailedToRunCommand("why")
  static RemoteDexCommandError from(const CaptureError& error);
};

enum class RemoteDexCmdStatus : std::uint8_t { Failed, Success };
ENUMERATION(RemoteDexCmdStatus);

struct RemoteDexCmdStatusEndpointPayload {
  RemoteDexCmdStatus status{};
  std::optional<RemoteDexCommandError> error = {};  // also set for a partial success
  RECORD(RemoteDexCmdStatusEndpointPayload);
};

// How a command has ended.
struct RemoteDexCmdStatusRequest {
  static constexpr std::string_view name = "remote_dex_cmd_status";
  using Answer = api_endpoints::Done;

  api_session::GuildSessionContext gf_session_ctx;
  uuid::Uuid cmd_id;
  RemoteDexCmdStatusEndpointPayload payload;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
  bool is_equivalent(const RemoteDexCmdStatusRequest& other) const {
    return cmd_id == other.cmd_id;
  }
  static api_endpoints::Read<Answer> read_answer(const json::Value& result);
};

// The archive that a command has made. The file is deleted with the last copy of the request.
struct RemoteDexCmdUploadRequest {
  static constexpr std::string_view name = "remote_dex_cmd_upload";
  using Answer = api_endpoints::Done;

  api_session::GuildSessionContext gf_session_ctx;
  uuid::Uuid cmd_id;
  dex_commands::CommandType cmd_type;  // not sent
  fs::TemporaryFile zip_artifact;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
  bool is_equivalent(const RemoteDexCmdUploadRequest& other) const {
    return cmd_id == other.cmd_id;
  }
  static api_endpoints::Read<Answer> read_answer(const json::Value& result);
};

struct RemoteDexCmdSpeedtestRequest {
  static constexpr std::string_view name = "remote_dex_cmd_speedtest";
  using Answer = api_endpoints::Done;

  api_session::GuildSessionContext gf_session_ctx;
  speed_results::SpeedTestDexResults speedtest_dex_results;
  uuid::Uuid cmd_id;  // not sent, nor are the following
  dex_commands::ExecutionStatus execution_status{};
  dex_commands::CommandType cmd_type;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
  bool is_equivalent(const RemoteDexCmdSpeedtestRequest& other) const {
    return speedtest_dex_results == other.speedtest_dex_results;
  }
  static api_endpoints::Read<Answer> read_answer(const json::Value& result);
};

struct RemoteDexTurnCredentialsRequest {
  static constexpr std::string_view name = "remote_dex_turn_credentials";
  using Answer = dex_commands::ShortLivedTurnCredentials;

  api_session::GuildSessionContext gf_session_ctx;

  api_endpoints::RequestTraits traits() const;
  api_endpoints::Endpoint to_endpoint(const api_endpoints::Attempt&) const;
};

}  // namespace api_dex

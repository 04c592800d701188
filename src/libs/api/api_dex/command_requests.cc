/*
 * Builds the HTTP requests with which a device reports on remote commands and asks for TURN
 * credentials, and sets how their errors and statuses are written. For each request, traits()
 * gives the policies and to_endpoint() the method, path and body, with the path made by
 * device_path(). A capture error first goes through RemoteDexCommandError::from(), and the outcome
 * can then travel as the error of a status payload. The requests that deliver results share
 * result_traits(); the upload changes some of its values, and the credentials request does without
 * it.
 */
#include "api_dex/command_requests.h"

#include <filesystem>

#include "api_endpoints/wording.h"
#include "record/describe.h"

namespace api_dex {

using namespace api_endpoints;

namespace {

// The rest is appended after path_of() has run, so placeholders in it would not be filled in. It
// must not start with a slash, as the template already ends with one.
std::string device_path(const api_session::GuildSessionContext& session, std::string_view rest) {
  return path_of("dex/v1/accounts/{account}/devices/{uuid}/", session).append(rest);
}

// The result is delivered even if another registration has become active in the meantime.
RequestTraits result_traits(const api_session::GuildSessionContext& session) {
  return {.session_ctx = session,
          .expect_registration_mismatch = true,
          .config = {.retry_policy = Standard(),
                     .log_request = true,
                     .conflict_policy = ConflictPolicy::AbortExisting}};
}

// Enough for a file that goes up at a megabit a second.
std::chrono::seconds time_to_upload(const std::string& path) {
  constexpr std::uint64_t slowest_rate = 125'000;  // bytes a second
  std::error_code failure;
  const std::uint64_t size = std::filesystem::file_size(path, failure);
  // A file of 25,000,000 bytes gets 60 + 200 = 260 seconds. The division drops a part of a second,
  // which the fixed minute covers. If the size cannot be read, file_size() returns the largest
  // number there is, so the failure has to be checked before the size is used; the minute alone is
  // left then.
  return std::chrono::seconds(60 + (failure ? 0 : size / slowest_rate));
}

}  // namespace

// Errors are written by these texts and not by number, so the order of the enumerators can change
// without changing what is sent.
DESCRIBE_ENUMERATION(RemoteDexCommandErrorName) {
  using enum RemoteDexCommandErrorName;
  enumeration.value<CommandExpired>("CommandExpired");
  enumeration.value<UnsupportedCommandVersion>("UnsupportedCommandVersion");
  enumeration.value<UnknownCommand>("UnknownCommand");
  enumeration.value<NoArtifactsGenerated>("NoArtifactsGenerated");
  enumeration.value<MaxConcurrentCommands>("MaxConcurrentCommands");
  enumeration.value<UploadFailed>("UploadFailed");
  enumeration.value<FailedToRunCommand>("FailedToRunCommand");
  enumeration.value<UnknownError>("UnknownError");
  enumeration.value<UnexpectedError>("UnexpectedError");
  enumeration.value<PartialCaptureError>("PartialCaptureError");
  enumeration.value<PartialDiagError>("PartialDiagError");
  enumeration.value<FailedToCreateZipFile>("FailedToCreateZipFile");
  enumeration.value<InterfaceNotFound>("InterfaceNotFound");
  enumeration.value<UnsupportedInterfaceType>("UnsupportedInterfaceType");
  enumeration.value<FailedToStartCapture>("FailedToStartCapture");
  enumeration.value<FailedToStopCapture>("FailedToStopCapture");
  enumeration.value<CaptureFailedUnexpectedly>("CaptureFailedUnexpectedly");
  enumeration.value<SizeLimitExceeded>("SizeLimitExceeded");
  enumeration.value<AnotherCaptureInProgress>("AnotherCaptureInProgress");
  enumeration.value<PartialSpeedError>("PartialSpeedError");
  enumeration.value<SpeedTestFailed>("SpeedTestFailed");
}

DESCRIBE_RECORD(RemoteDexCommandError) {
  record.field("name", name);
  // An unset value leaves out the key, while a value that is set to null is written as null.
  // UploadFailed relies on the difference.
  record.field("value", value).omit_unset();
}

std::string RemoteDexCommandError::to_text() const {
  const std::string text = to_debug(name);
  // Tests whether there is a value, not what it is, so a JSON null still gets its parentheses.
  // Strings keep their quotes because the value is written as JSON.
  return value ? text + '(' + value->to_json() + ')' : text;
}

RemoteDexCommandError RemoteDexCommandError::from(const CaptureError& error) {
  using Code = CaptureError::Code;
  using enum RemoteDexCommandErrorName;
  // The same names exist in both enumerations: those with Code:: are the tool's, the bare ones are
  // those that are sent. Where the name says what went wrong, the value is just the interface;
  // otherwise it is the full text.
  switch (error.code) {
    case Code::InterfaceNotFound:
      return {InterfaceNotFound, error.interface};
    case Code::UnsupportedInterfaceType:
      return {UnsupportedInterfaceType, error.interface};
    case Code::FailedToStartCapture:
      return {FailedToStartCapture, error.to_text()};
    case Code::FailedToStopCapture:
      return {FailedToStopCapture, error.to_text()};
    case Code::CaptureFailedUnexpectedly:
      return {CaptureFailedUnexpectedly, error.to_text()};
    case Code::AnotherCaptureInProgress:
      // The value stays unset, even if the error came with an interface or a text.
      return {AnotherCaptureInProgress};
    // Codes without a name of their own end up here, such as FailedToCreateOutputFile. The text
    // then is the one place that still tells the cause. A code added to CaptureError also lands
    // here, without a warning from the compiler.
    default:
      return {FailedToRunCommand, error.to_text()};
  }
}

DESCRIBE_ENUMERATION(RemoteDexCmdStatus) {
  using enum RemoteDexCmdStatus;
  enumeration.value<Failed>("FAILED");
  enumeration.value<Success>("SUCCESS");
}

DESCRIBE_RECORD(RemoteDexCmdStatusEndpointPayload) {
  record.field("status", status);
  record.field("error", error).omit_unset();
}

RequestTraits RemoteDexCmdStatusRequest::traits() const { return result_traits(gf_session_ctx); }

// The command is named in the path alone; the payload does not repeat its id.
Endpoint RemoteDexCmdStatusRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::patch(),
          .path = device_path(gf_session_ctx, "commands/" + cmd_id.to_text() + "/status"),
          .body = record_body(payload)};
}

Read<Done> RemoteDexCmdStatusRequest::read_answer(const json::Value& result) {
  return read_null(result, "unit struct RemoteDexCmdStatusResponse");
}

RequestTraits RemoteDexCmdUploadRequest::traits() const {
  RequestTraits upload = result_traits(gf_session_ctx);
  upload.config.retry_policy = BestEffort();
  // Looks at the file when traits() is called, so the archive must be completely written by then,
  // or the time will be too short.
  upload.config.timeout = time_to_upload(zip_artifact.path());
  upload.config.persistence = PersistencePolicy();
  return upload;
}

// The body holds the path and not the bytes. The request's temporary file must therefore still
// exist when the body is sent.
Endpoint RemoteDexCmdUploadRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::post(),
          .path = device_path(gf_session_ctx, "commands/" + cmd_id.to_text() + "/uploads"),
          .body = ZipBody{zip_artifact.path()}};
}

Read<Done> RemoteDexCmdUploadRequest::read_answer(const json::Value& result) {
  return read_null(result, "unit struct RemoteDexCmdUploadResponse");
}

RequestTraits RemoteDexCmdSpeedtestRequest::traits() const { return result_traits(gf_session_ctx); }

// Unlike the two requests above, the path has no command id, and the body is just the results.
Endpoint RemoteDexCmdSpeedtestRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::post(),
          .path = device_path(gf_session_ctx, "diagnostics"),
          .body = record_body(speedtest_dex_results)};
}

Read<Done> RemoteDexCmdSpeedtestRequest::read_answer(const json::Value& result) {
  return read_null(result, "unit struct RemoteDexCmdSpeedtestResponse");
}

// Does not start from result_traits(), so the registration mismatch, logging and conflict policy
// stay at their defaults.
RequestTraits RemoteDexTurnCredentialsRequest::traits() const {
  return {.session_ctx = gf_session_ctx, .config = {.retry_policy = Standard()}};
}

Endpoint RemoteDexTurnCredentialsRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::post(), .path = device_path(gf_session_ctx, "turn-credentials")};
}

}  // namespace api_dex

/*
 * Builds the text and the JSON object by which a failed command reports itself. The named
 * functions pick a code and a wording, and both constructors end in the one with three arguments,
 * which puts the code and the details into one object. A failed request enters at ipc: if the
 * error carries a status of the daemon, explain words it by the detail found in it, and if not,
 * ipc_error tells it as a broken conversation. json_data joins in where an answer does not parse
 * as JSON.
 */
#include "vayl_cli/cli_error.h"

#include <fmt/format.h>

namespace vayl_cli {
namespace {

// The failure's own message wins over the canonical reason, and the code appears only if there is
// one. Code 400 with the message "Bad name" gives "Error(400): Bad name"; with no code, message or
// reason it is "Error: Failed to communicate with the VAYL API".
std::string explain(const vayl_ipc::ApiFailure& failure) {
  const std::string_view reason =
      failure.canonical_reason().value_or("Failed to communicate with the VAYL API");
  return fmt::format("Error{}: {}", failure.code ? fmt::format("({})", *failure.code) : "",
                     failure.message ? *failure.message : reason);
}

// What is not TooManyTargets is told as a timeout, so a further value of the enum needs its own
// branch before the last return.
std::string explain(vayl_ipc::TargetApiError error) {
  if (error == vayl_ipc::TargetApiError::TooManyTargets) {
    return "Targets search result exceeded supported limit.\n\n"
           "Reduce the scope of the search with filter flags. Use --help to see supported flags.";
  }
  return "The requested operation timed out.\n\n"
         "This can happen for many reasons:\n"
         "- Device isn't connected to the internet,\n"
         "- You're using a large page size. This can be adjusted with the --per-page flag.";
}

// A status without either detail still gets a line, made from its own text.
std::string explain(const vayl_ipc::IpcStatus& status) {
  if (const auto* failure = status.detail<vayl_ipc::ApiFailure>()) return explain(*failure);
  if (const auto* error = status.detail<vayl_ipc::TargetApiError>()) return explain(*error);
  return "Error: " + status.to_text();
}

}  // namespace

CliError::CliError(std::string_view code, std::string text, const json::Object& details) {
  json::Object form{{"code", code}};
  // The details go in after the code and by assignment, so a detail with the key "code" would
  // replace it.
  for (const auto& [key, value] : details) form[key] = value;
  output_ = {std::move(text), std::move(form)};
}

// For failures with nothing to add: the message serves as the text and again as "error" in the
// JSON form.
CliError::CliError(std::string_view code, const std::string& message)
    : CliError(code, message, {{"error", message}}) {}

CliError CliError::ipc(const vayl_ipc::IpcError& error) {
  const vayl_ipc::IpcStatus* status = error.status();
  if (!status) return ipc_error(error);
  // The code is the name of the status, so scripts can tell refusals apart, and "error" keeps the
  // plain text of the status, not the longer wording from explain.
  return {status->variant_name(), explain(*status), {{"error", status->to_text()}}};
}

CliError CliError::ipc_error(const vayl_ipc::IpcError& error) {
  return {"IpcError",
          "Error communicating with daemon: " + error.to_text(),
          {{"error", wire_form(error)}}};
}

CliError CliError::failed_to_connect_to_daemon(const std::string& error) {
  return {"FailedToConnectToDaemon",
          "Unable to connect to the QuorvaneVayl daemon: " + error +
              "\n\nMaybe the daemon is not running?",
          {{"error", error}}};
}

CliError CliError::invalid_input(const std::string& message) { return {"InvalidInput", message}; }

CliError CliError::failed_to_enroll_into_team(const std::string& message) {
  return {"FailedToEnrollIntoTeam", message};
}

CliError CliError::not_yet_implemented(const std::string& message) {
  return {"NotYetImplemented", "Not yet implemented. " + message, {{"error", message}}};
}

CliError CliError::failed_to_read_installed_certs(const std::string& message) {
  // The key is "err" here, unlike "error" in invalid_input, and scripts read it by that name.
  return {"FailedToReadInstalledCerts", message, {{"err", message}}};
}

CliError CliError::failed_to_read_vayl_db(const std::string& message) {
  return {"FailedToReadVaylDB", message, {{"err", message}}};
}

CliError CliError::team_not_found(const std::string& message) { return {"TeamNotFound", message}; }

CliError CliError::invalid_json_output(const json::Error& error) {
  return {"InvalidJsonOutput",
          "Failed to parse output: " + error.to_text(),
          {{"error", error.to_text()}}};
}

CliError CliError::failed_to_open_browser(const std::string& error, const std::string& url) {
  return {"FailedToOpenBrowser",
          fmt::format("Failed to open browser: \"{}\"\n\n"
                      "Please open the following URL in a browser and complete the sign in: {}",
                      error, url),
          {{"error", error}, {"url", url}}};
}

CliError CliError::unusable_policy() {
  return {"UnusablePolicy",
          "The managed policy file cannot be used. What it said before ends within seconds, unless "
          "the file is corrected. The daemon's log names the mistake: search it for \"policy\"."};
}

CliError CliError::invalid_page_id() {
  return {"InvalidPageId", "Invalid `--page-id` was provided.", {{"error", ""}}};
}

CliError CliError::speed_test_failed(const std::string& message) {
  return {"SpeedTestFailed", message};
}

CliResult json_data(const std::string& answer) {
  auto value = json::Value::parse(answer);
  // An answer that does not parse ends the command as InvalidJsonOutput instead of being printed
  // as it came.
  if (!value) return std::unexpected(CliError::invalid_json_output(value.error()));
  return CliOutput::as_json(*std::move(value));
}

}  // namespace vayl_cli

#pragma once

#include <expected>

#include "vayl_cli/output.h"
#include "vayl_ipc/ipc_error.h"

namespace vayl_cli {

// Why a command has failed. Scripts tell failures apart by the "code" of the JSON form: the name of
// the function that made it, in camel case, or that of the daemon's status.
class CliError {
 public:
  static constexpr int exit_status = 1;

  // A failed request; a refusal is told as what the daemon has said.
  static CliError ipc(const vayl_ipc::IpcError& error);
  // The same, but always as a failure of the conversation.
  static CliError ipc_error(const vayl_ipc::IpcError& error);

  static CliError failed_to_connect_to_daemon(const std::string& error);
  static CliError invalid_input(const std::string& message);
  static CliError failed_to_enroll_into_team(const std::string& message);
  static CliError not_yet_implemented(const std::string& message = "");
  static CliError failed_to_read_installed_certs(const std::string& message);
  static CliError failed_to_read_vayl_db(const std::string& message);
  static CliError team_not_found(const std::string& message);
  static CliError invalid_json_output(const json::Error& error);
  static CliError failed_to_open_browser(const std::string& error, const std::string& url);
  static CliError invalid_page_id();
  static CliError unusable_policy();
  static CliError speed_test_failed(const std::string& message);

  const CliOutput& output() const { return output_; }

 private:
  CliError(std::string_view code, std::string text, const json::Object& details);
  CliError(std::string_view code, const std::string& message);

  CliOutput output_;
};

// How a command has ended. One that has printed for itself has no output.
using CliResult = std::expected<std::optional<CliOutput>, CliError>;

// The answer of the daemon that is itself JSON.
CliResult json_data(const std::string& answer);

}  // namespace vayl_cli

/*
 * Sends one request to the daemon and turns its response, or the failure to get one, into the
 * command's result.
 */
#include "vayl_cli/run.h"

namespace vayl_cli {

Task<CliResult> Run::exchange(vayl_ipc::IpcRequest request, Reading reading) {
  auto response = co_await client.exchange(std::move(request));
  if (!response) co_return std::unexpected(CliError::ipc(response.error()));
  co_return reading(*response);
}

Run::Reading Run::confirmation(CliResult when_done) {
  // Captures the result by value, because the lambda runs only after this function has returned,
  // once the daemon has responded.
  return [when_done](const vayl_ipc::IpcResponse& response) -> CliResult {
    // All requests without an answer are confirmed alike.
    auto confirmed = vayl_ipc::answer_from<request::Reconnect>(response);
    return confirmed ? when_done : std::unexpected(CliError::ipc(confirmed.error()));
  };
}

Task<CliResult> ends_with(CliResult result) { co_return result; }

Task<CliResult> fails_with(CliError error) { return ends_with(std::unexpected(std::move(error))); }

}  // namespace vayl_cli

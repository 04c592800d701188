#pragma once

#include "command_line/parse.h"
#include "settings/receivers.h"
#include "vayl_cli/cli_error.h"
#include "vayl_cli/options.h"
#include "vayl_ipc/client.h"

namespace vayl_cli {

using async::Task;
namespace request = vayl_ipc::request;

// What a command works with. It outlives the command's task, which alone uses it.
struct Run {
  const command_line::Invocation& given;
  const terminal::Console& console;
  GlobalOptions options;
  vayl_ipc::AsyncIpcClient& client;
  // As the daemon had them before the command began, unless it refused to tell: a long policy does
  // not fit into an answer. Only commands that need them fail then.
  std::expected<settings::SharedConfiguration, CliError> config;
  std::optional<bool> is_registered;  // unless the daemon refused to tell

  // Sends a request that has no answer but success.
  template <vayl_ipc::Request R>
    requires std::is_void_v<typename R::Answer>
  Task<CliResult> order(R request, CliResult when_done = CliOutput::success()) {
    return exchange(std::move(request), confirmation(std::move(when_done)));
  }

  // Sends a request; `show` makes a CliOutput or a CliResult of the answer.
  template <vayl_ipc::Request R, class Show>
  Task<CliResult> ask(R request, Show show) {
    return exchange(std::move(request), [show](const vayl_ipc::IpcResponse& response) -> CliResult {
      auto answer = vayl_ipc::answer_from<R>(response);
      if (!answer) return std::unexpected(CliError::ipc(answer.error()));
      return show(*answer);
    });
  }

  // One coroutine serves all requests: one for each would take long to compile.
  using Reading = std::function<CliResult(const vayl_ipc::IpcResponse&)>;
  Task<CliResult> exchange(vayl_ipc::IpcRequest request, Reading reading);
  static Reading confirmation(CliResult when_done);
};

// For a command that ends without a request.
Task<CliResult> ends_with(CliResult result);
Task<CliResult> fails_with(CliError error);

}  // namespace vayl_cli

/*
 * Opens a session around two unbounded channels: the client's callbacks get the sending ends, the
 * caller gets the client with the receiving ends, or the error's text if no client could be made.
 */
#include "bridge_client/functions.h"

namespace bridge_client {

async::Task<std::expected<IpcSession, std::string>> open_ipc_session(
    std::optional<std::string> log_file) {
  auto [status_sender, statuses] = async::unbounded_channel<daemon_status::DaemonStatus>();
  auto [update_sender, updates] = async::unbounded_channel<vayl_ipc::TransientUpdate>();
  auto client = co_await new_ipc_client_with_callbacks(
      std::move(log_file), Callback(std::move(status_sender)), Callback(std::move(update_sender)));
  if (!client) co_return std::unexpected(std::move(client.error()));
  co_return IpcSession{*std::move(client), std::move(statuses), std::move(updates)};
}

}  // namespace bridge_client

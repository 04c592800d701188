// The app's client of the daemon.

#pragma once

#include <mutex>
#include <optional>
#include <variant>

#include "app_bridge/message.h"
#include "async/locks.h"
#include "async/task.h"
#include "vayl_ipc/client.h"

namespace api_wire {

struct AsyncIpcClient {
  vayl_ipc::AsyncIpcClient connection;
  std::mutex closing;
  async::RwLock<std::monostate> use;  // read by each request; written where no other may run
};

}  // namespace api_wire

namespace app_bridge {

using Client = Handle<api_wire::AsyncIpcClient>;

// The daemon's response, or why there is none, while nobody has the client for himself.
async::Task<vayl_ipc::IpcResult<vayl_ipc::IpcResponse>> exchange(
    Client client, vayl_ipc::IpcRequest request,
    std::optional<async::Duration> timeout = std::nullopt);

template <vayl_ipc::Request R>
async::Task<vayl_ipc::IpcResult<typename R::Answer>> send(Client client, R request) {
  auto response = co_await exchange(std::move(client), std::move(request));
  if (!response) co_return std::unexpected(std::move(response.error()));
  co_return vayl_ipc::answer_from<R>(*response);
}

}  // namespace app_bridge

#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "async/spawn.h"
#include "async/time.h"
#include "async/unix_socket.h"
#include "error/io_error.h"
#include "vayl_ipc/ipc_error.h"
#include "vayl_ipc/requests.h"

namespace vayl_ipc {

namespace detail {
class Connection;

// The error when `response` arrived instead of one of the kind `expected`.
IpcError error_for(const IpcResponse& response, ResponseKind expected);
}  // namespace detail

// Extracts the answer to an R from a response.
template <Request R>
IpcResult<typename R::Answer> answer_from(const IpcResponse& response) {
  using Answer = typename R::Answer;
  if constexpr (std::is_void_v<Answer>) {
    if (response.is_success()) return {};
    return std::unexpected(detail::error_for(response, ResponseKind::IpcStatus));
  } else if constexpr (R::is_json) {
    const auto* text = response.get_if<std::string>();
    if (!text) return std::unexpected(detail::error_for(response, ResponseKind::String));
    Answer answer{};
    record::ReadError error;
    if (record::read_json(Json<Answer>::type(), *text, &answer, error)) return answer;
    return std::unexpected(ParsingError{error.to_text()});
  } else {
    if (const auto* answer = response.get_if<Answer>()) return *answer;
    return std::unexpected(detail::error_for(response, *response_kind<Answer>));
  }
}

// A connection to the daemon.
//
//   auto client = CO_TRY(co_await AsyncIpcClient::connect());
//   CO_TRY(co_await client.send(request::SetAlwaysOn{true}));
//   DaemonStatus status = CO_TRY(co_await client.send(request::GetDaemonStatus{}));
//
// Any number of tasks may send at once. A request is sent once, and is not taken back when its
// sender gives up. When the client goes, or loses the daemon, all that wait get a ChannelError; it
// does not connect again.
class AsyncIpcClient {
 public:
  static constexpr async::Duration default_timeout = std::chrono::seconds(35);

  static async::Task<error::IoResult<AsyncIpcClient>> connect();
  explicit AsyncIpcClient(async::UnixStream connected);
  AsyncIpcClient(AsyncIpcClient&&) noexcept;
  ~AsyncIpcClient();

  // The time-out of later requests that have none of their own.
  void set_timeout(async::Duration timeout) { timeout_ = timeout; }
  async::Duration timeout() const { return timeout_; }

  template <Request R>
  async::Task<IpcResult<typename R::Answer>> send(
      R request, std::optional<async::Duration> timeout = std::nullopt) const {
    return answer_of<R>(exchange(std::move(request), timeout));
  }
  // The same for any request; the response may be a refusal.
  async::Task<IpcResult<IpcResponse>> exchange(
      IpcRequest request, std::optional<async::Duration> timeout = std::nullopt) const;

  // Broadcasts are told one after the other, in their order, on the task that reads from the
  // daemon: a callback must not wait, nor set a callback. A status is told also when it is a reply.
  // The last update is update::IpcError, when the daemon is lost. What the daemon sends before a
  // callback is set is lost.
  void set_status_callback(std::function<void(const daemon_status::DaemonStatus&)> callback);
  void set_updates_callback(std::function<void(const TransientUpdate&)> callback);
  void set_dns_log_callback(std::function<void(const std::string&)> callback);

  // Stops reading: requests fail, and no callback is called, from here on.
  void shutdown();

 private:
  template <Request R>
  static async::Task<IpcResult<typename R::Answer>> answer_of(
      async::Task<IpcResult<IpcResponse>> exchange) {
    auto response = co_await std::move(exchange);
    if (!response) co_return std::unexpected(std::move(response.error()));
    co_return answer_from<R>(*response);
  }

  async::Duration timeout_ = default_timeout;
  std::shared_ptr<detail::Connection> connection_;
  async::TaskHandle<> reader_;
};

}  // namespace vayl_ipc

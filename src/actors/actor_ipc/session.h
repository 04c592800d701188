#pragma once

#include <atomic>
#include <memory>

#include "actor_ipc/dispatcher.h"
#include "async/channel.h"
#include "async/task_set.h"
#include "async/watch.h"
#include "vayl_net/framing.h"

namespace actor_ipc {

// A client as the actor knows it: the way to its writer, and which broadcasts it wants. Shared with
// the tasks that answer it.
struct Client {
  enum class Broadcasts : std::uint8_t { all, none, while_awake };

  const uuid::Uuid connection_id;
  const vayl_net::ClientInfo info;
  // Replies wait for room in it; broadcasts that find none are dropped.
  const async::Sender<vayl_ipc::IpcResponseWrapper> outbox;
  std::atomic<Broadcasts> broadcasts = Broadcasts::all;
};

// What all sessions use.
struct Server {
  Server(Daemon daemon, async::WatchReceiver<IpcResponse> last_status);

  Dispatcher dispatcher;
  const async::WatchReceiver<IpcResponse> status;  // the one that was last broadcast
  // Requests are short but for rare ones. Those share a few buffers of the full size.
  async::Semaphore large_buffers{16};
};

// Serves one connection, on a task of its own: reads requests and has them answered, until the
// client goes or sends what is no request. Whatever a client does, it holds a bounded share of
// memory and holds up nobody but itself. Requests that it leaves behind are still carried out.
class Session {
 public:
  static constexpr std::size_t outbox_size = 32;
  // A request counts until its reply is in the outbox. One more is answered RateLimited.
  static constexpr std::size_t most_requests_in_flight = 32;
  // For a large request to arrive, once it has its buffer.
  static constexpr async::Duration large_request_time = std::chrono::seconds(5);

  static Task<> serve(std::shared_ptr<Server> server, std::shared_ptr<Client> client,
                      async::UnixStream stream,
                      async::Receiver<vayl_ipc::IpcResponseWrapper> outbox);

 private:
  Session(std::shared_ptr<Server> server, std::shared_ptr<Client> client)
      : server_(std::move(server)), client_(std::move(client)) {}

  // Ends with the reason, for the log.
  Task<std::string> read_requests(vayl_net::FramedRead reader);
  Task<std::expected<vayl_ipc::IpcRequestWrapper, std::string>> read_request(
      vayl_net::FramedRead* reader);
  Task<> handle_request(vayl_ipc::IpcRequestWrapper wrapper);
  Task<> reply_with_status(uuid::Uuid id);
  Task<> answer(vayl_ipc::IpcRequestWrapper wrapper, async::Semaphore::Permit in_flight);
  Task<IpcResponse> dispatch(vayl_ipc::IpcRequest request) const;
  Task<> reply(vayl_ipc::IpcRequestWrapper wrapper, IpcResponse response) const;

  std::shared_ptr<Server> server_;
  std::shared_ptr<Client> client_;
  async::Semaphore in_flight_{most_requests_in_flight};
  async::TaskSet<> answers_;
};

// At trace level for what clients poll, else at debug level.
void log_ipc_response(std::optional<vayl_ipc::RequestKind> request,
                      const vayl_ipc::IpcResponseWrapper& message);

}  // namespace actor_ipc

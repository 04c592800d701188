#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <set>

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/missed_broadcasts.h"
#include "actor_ipc/user.h"
#include "async/channel.h"
#include "async/oneshot.h"
#include "async/task_set.h"
#include "async/watch.h"
#include "ipc_socket/framing.h"

namespace actor_ipc {

// A message on its way to a client. Clients share the text of a broadcast.
struct Outgoing {
  std::shared_ptr<const std::string> frame;
  std::optional<User::Permit> room;  // a mere status needs none
};

// A client as the actor knows it: the way to its writer, and which broadcasts it wants. Shared with
// the tasks that answer it.
struct Client {
  enum class Broadcasts : std::uint8_t { all, none, while_awake };

  const uuid::Uuid connection_id;
  const std::shared_ptr<User> user;
  const User::Permit admission;
  // Replies wait for a place in it; broadcasts that find none are missed.
  const async::Sender<Outgoing> outbox;
  std::atomic<Broadcasts> broadcasts = Broadcasts::all;
  std::atomic<bool> knows_of_sign_in = false;  // that it is due
  MissedBroadcasts missed;
};

// What all sessions use.
struct Server {
  Server(Daemon daemon, async::WatchReceiver<IpcResponse> last_status,
         async::WatchReceiver<bool> sign_in_due);

  Dispatcher dispatcher;
  const async::WatchReceiver<IpcResponse> status;   // the one that was last broadcast
  const async::WatchReceiver<bool> is_sign_in_due;  // the user was asked to, and has not yet
};

// Serves one connection, on a task of its own: reads requests and has them answered, until the
// client goes or sends what is no request. Whatever a client does, it holds a bounded share of
// memory and holds up nobody but itself. Requests that it leaves behind are still carried out, if
// they are few.
class Session {
 public:
  static constexpr std::size_t outbox_size = 32;
  // A request counts until its reply is in the outbox. Any beyond this number are answered
  // RateLimited.
  static constexpr std::size_t most_requests_in_flight = 32;
  static constexpr std::size_t most_requests_left_behind = 32;
  // How long a large request may take to arrive, once it has its buffer.
  static constexpr async::Duration large_request_time = std::chrono::seconds(5);

  static Task<> serve(std::shared_ptr<Server> server, std::shared_ptr<Client> client,
                      async::UnixStream stream, async::Receiver<Outgoing> outbox);

 private:
  Session(std::shared_ptr<Server> server, std::shared_ptr<Client> client,
          ipc_socket::ClientInfo info)
      : server_(std::move(server)), client_(std::move(client)), info_(std::move(info)) {}

  struct Incoming {
    vayl_ipc::IpcRequestWrapper wrapper;
    std::optional<User::Permit> room;  // empty when there was none
  };

  // Ends with the reason, for the log.
  Task<std::string> read_requests(ipc_socket::FramedRead reader);
  Task<std::expected<Incoming, std::string>> read_request(ipc_socket::FramedRead* reader);
  Task<> handle_request(Incoming request);
  void note_interface(const vayl_ipc::IpcRequest& request);
  Task<> reply_with_status(uuid::Uuid id);
  Task<> tell_of_sign_in();
  Task<> answer(Incoming request, async::Semaphore::Permit in_flight);
  Task<IpcResponse> dispatch(vayl_ipc::IpcRequest request) const;
  Task<> reply(vayl_ipc::IpcRequestWrapper wrapper, IpcResponse response) const;
  Outgoing pack(const vayl_ipc::IpcResponseWrapper& message) const;

  std::shared_ptr<Server> server_;
  std::shared_ptr<Client> client_;
  ipc_socket::ClientInfo info_;
  async::Semaphore in_flight_{most_requests_in_flight};
  // Completes when the client's last request to connect or disconnect has been carried out. Empty
  // until there is one.
  std::optional<async::OneshotReceiver<std::monostate>> last_switch_;
  bool has_archive_ = false;  // it has asked for one, which goes with it
  bool has_job_ = false;      // the same of a speed test or collection that it has asked for
  // The interfaces that a client other than root has switched off. They come on when it goes.
  std::set<std::string> switched_off_;
  std::mutex mutex_;  // guards them while answers are under way
  async::TaskSet<> answers_;
};

// The text of a frame, or why the message cannot be sent.
std::expected<std::string, IpcStatus::Code> encode(const vayl_ipc::IpcResponseWrapper& message);

// At trace level for what clients poll, else at debug level.
void log_ipc_response(std::optional<vayl_ipc::RequestKind> request,
                      const vayl_ipc::IpcResponseWrapper& message);

}  // namespace actor_ipc

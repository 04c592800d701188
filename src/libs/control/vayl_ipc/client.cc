/*
 * Carries requests to the daemon over one socket and matches each reply to its request by a random
 * id. A request puts a one-shot sender into a shared map, writes its frame and waits; a single
 * reader task takes the frames in, tells the callbacks and hands replies to the senders. The
 * client and the running coroutines share the Connection through shared pointers, so it outlives a
 * client that goes while requests wait. Closing empties the map and refuses new entries under one
 * lock, so no request is left waiting for a reader that has stopped.
 */
#include "vayl_ipc/client.h"

#include <map>
#include <mutex>

#include "async/locks.h"
#include "async/oneshot.h"
#include "daemon_status/daemon_status.h"
#include "error/try.h"
#include "events/log.h"
#include "ipc_socket/framing.h"
#include "ipc_socket/ipc_socket.h"
#include "record/describe.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/transient_update.h"

namespace vayl_ipc {
namespace detail {

// A status in place of a value is the daemon's refusal and becomes that error. This holds for
// success too: where a list was expected, it gives UnexpectedStatus(Success). Any other kind of
// response is logged and becomes a CriticalError.
IpcError error_for(const IpcResponse& response, ResponseKind expected) {
  if (const auto* status = response.get_if<IpcStatus>()) return IpcError::of(*status);
  LOG_WARN("Unexpected response when decoding {}",
           expected == ResponseKind::IpcStatus ? "IpcSuccess"
                                               : "IpcResponse::" + std::string(to_text(expected)))
      .with("response", response);
  return CriticalError{};
}

// The state that the client, its requests and the task that reads share.
class Connection {
 public:
  using Reply = IpcResult<IpcResponse>;

  struct Callbacks {
    std::function<void(const daemon_status::DaemonStatus&)> status;
    std::function<void(const TransientUpdate&)> updates;
    std::function<void(const std::string&)> dns_log;
  };

  explicit Connection(ipc_socket::FramedDuplex stream)
      : reader_(std::move(stream.reader)), writer_(std::move(stream.writer)) {}

  static async::Task<> read(std::shared_ptr<Connection> self);
  static async::Task<Reply> exchange(std::shared_ptr<Connection> self, IpcRequest request,
                                     async::Duration timeout);
  // Ends the wait of all requests, and refuses later ones.
  void close(std::optional<std::string> reason = std::nullopt);

  std::mutex callbacks_mutex;  // held while one is called
  Callbacks callbacks;

 private:
  // A request's entry in `waiting_`.
  struct Waiting {
    Connection& connection;
    uuid::Uuid id;
    ~Waiting() { connection.take_waiting(id); }
  };

  async::Task<Reply> send_and_wait(IpcRequest request);
  void on_frame(std::string_view frame);
  void deliver(const IpcResponse& response);
  std::optional<async::OneshotSender<Reply>> take_waiting(const uuid::Uuid& id);

  // Used by the read task alone, so it needs no lock, unlike the writer, which all requests share.
  ipc_socket::FramedRead reader_;
  async::Mutex<ipc_socket::FramedWrite> writer_;
  std::mutex mutex_;  // guards the two below
  bool is_closed_ = false;
  std::map<uuid::Uuid, async::OneshotSender<Reply>> waiting_;
};

namespace {

// All that can be read of a response that is not understood.
struct Addressed {
  uuid::Uuid id;
  RECORD(Addressed);
};

DESCRIBE_RECORD(Addressed) { record.field("id", id); }

std::unexpected<IpcError> loop_is_gone() {
  LOG_WARN("Failed to send IPC request — loop task is gone");
  return std::unexpected<IpcError>(ChannelError{"IPC loop task is gone"});
}

}  // namespace

// The time-out covers the whole way: the wait for the writer, the write and the wait for the
// reply. An empty outer result means it ran out; otherwise the inner one holds the response or its
// error.
async::Task<Connection::Reply> Connection::exchange(std::shared_ptr<Connection> self,
                                                    IpcRequest request, async::Duration timeout) {
  auto reply = co_await async::timeout(timeout, self->send_and_wait(std::move(request)));
  if (!reply) co_return std::unexpected(Timeout{});
  co_return std::move(*reply);
}

async::Task<Connection::Reply> Connection::send_and_wait(IpcRequest request) {
  // Declared outside the block that locks `mutex_`, since its destructor locks the same mutex,
  // which is not recursive. On the early return below the lock is thus released first.
  Waiting waiting{*this, uuid::Uuid::random()};
  auto [sender, receiver] = async::oneshot<Reply>();
  {
    std::lock_guard lock(mutex_);
    if (is_closed_) co_return loop_is_gone();
    // The entry must be there before the frame is written, or a quick reply would find nobody
    // waiting and be lost.
    waiting_.emplace(waiting.id, std::move(sender));
  }
  {
    // The lock keeps frames whole when several tasks send. It ends with this block, before the
    // wait for the reply, so that other requests can go out meanwhile.
    auto writer = co_await writer_.lock();
    auto frame = record::to_json(IpcRequestWrapper{waiting.id, std::move(request)});
    if (!co_await writer->write_framed(frame)) co_return loop_is_gone();
  }
  auto reply = co_await receiver.receive();
  // The sender was destroyed unused, as when close is called without a reason.
  if (!reply) co_return std::unexpected(ChannelError{"IPC responder dropped"});
  co_return std::move(*reply);
}

async::Task<> Connection::read(std::shared_ptr<Connection> self) {
  // One buffer serves all frames, so on_frame must be done with its view before the next read. It
  // is, as it does not suspend.
  auto buffer = std::make_unique_for_overwrite<char[]>(longest_message);
  for (;;) {
    auto length = co_await self->reader_.read_framed({buffer.get(), longest_message});
    // A length of 0 means the end of the stream, and a missing length an error. Both end the task.
    if (length && *length > 0) {
      self->on_frame({buffer.get(), *length});
      continue;
    }
    if (length) {
      LOG_WARN("IPC client reached EOF, daemon connection lost");
      self->close();
    } else {
      LOG_WARN("Error reading message from IPC client").with("error", length.error());
      self->close(length.error().to_text());
    }
    // Comes after close, so whoever hears of the loss finds requests already refused.
    self->deliver(TransientUpdate(update::IpcError{}));
    co_return;
  }
}

void Connection::on_frame(std::string_view frame) {
  auto message = record::from_json<IpcResponseWrapper>(frame);
  if (!message) {
    // A daemon of another version. Whoever waits for this need not wait for the time-out.
    LOG_WARN("Failed to decode IPC response").with("error", message.error());
    auto addressed = record::from_json<Addressed>(frame);
    if (auto waiting = addressed ? take_waiting(addressed->id) : std::nullopt)
      waiting->send(std::unexpected(ParsingError{message.error().to_text()}));
    return;
  }
  // Callbacks come first because the reply below moves the response away. A broadcast has no id
  // and ends here; a status that answers a request goes both ways.
  deliver(message->response);
  if (auto waiting = message->id ? take_waiting(*message->id) : std::nullopt)
    waiting->send(std::move(message->response));
}

void Connection::deliver(const IpcResponse& response) {
  // Held during the call, so once a setter has returned, the callback it replaced is no longer
  // running.
  std::lock_guard lock(callbacks_mutex);
  if (const auto* status = response.get_if<daemon_status::DaemonStatus>()) {
    if (callbacks.status) callbacks.status(*status);
  } else if (const auto* update = response.get_if<TransientUpdate>()) {
    if (callbacks.updates) callbacks.updates(*update);
  } else if (const auto* entry = response.get_if<DnsLog>()) {
    if (callbacks.dns_log) callbacks.dns_log(entry->json);
  }
}

std::optional<async::OneshotSender<Connection::Reply>> Connection::take_waiting(
    const uuid::Uuid& id) {
  std::lock_guard lock(mutex_);
  // Whoever extracts the entry owns the sender, so a request is answered at most once. Nothing is
  // found for a reply that comes after its request gave up.
  auto entry = waiting_.extract(id);
  if (!entry) return std::nullopt;
  return std::move(entry.mapped());
}

void Connection::close(std::optional<std::string> reason) {
  std::lock_guard lock(mutex_);
  // Set under the same lock that empties the map: a request either is in the map now and is ended,
  // or sees the flag and is refused. With a reason the waiting requests get that text; without one
  // their senders are just destroyed.
  is_closed_ = true;
  for (auto& [id, waiting] : std::exchange(waiting_, {})) {
    if (reason) waiting.send(std::unexpected(ChannelError{*reason}));
  }
}

}  // namespace detail

async::Task<error::IoResult<AsyncIpcClient>> AsyncIpcClient::connect() {
  AsyncIpcClient client(CO_TRY(co_await ipc_socket::ipc_connect()));
  LOG_DEBUG("Initialized IPC Client");
  co_return client;
}

// The reader is started from `connection_`, which therefore has to be declared before `reader_` in
// the class. The task gets its own shared pointer.
AsyncIpcClient::AsyncIpcClient(async::UnixStream connected)
    : connection_(std::make_shared<detail::Connection>(
          ipc_socket::split_framed_duplex(std::move(connected)))),
      reader_(async::spawn("IPC client reader", detail::Connection::read(connection_))) {}

AsyncIpcClient::AsyncIpcClient(AsyncIpcClient&&) noexcept = default;

AsyncIpcClient::~AsyncIpcClient() { shutdown(); }

void AsyncIpcClient::shutdown() {
  // Makes a second call harmless, and must come before `connection_` is used, which is null in a
  // client that has been moved from.
  if (!reader_) return;
  LOG_DEBUG("Shutting down IPC client");
  reader_ = {};
  connection_->close();
}

// Not a coroutine itself: the time-out is read and the shared pointer copied at the call, so the
// returned task does not refer to the client and may outlive it.
async::Task<IpcResult<IpcResponse>> AsyncIpcClient::exchange(
    IpcRequest request, std::optional<async::Duration> timeout) const {
  return detail::Connection::exchange(connection_, std::move(request), timeout.value_or(timeout_));
}

void AsyncIpcClient::set_status_callback(
    std::function<void(const daemon_status::DaemonStatus&)> callback) {
  std::lock_guard lock(connection_->callbacks_mutex);
  connection_->callbacks.status = std::move(callback);
}

void AsyncIpcClient::set_updates_callback(std::function<void(const TransientUpdate&)> callback) {
  std::lock_guard lock(connection_->callbacks_mutex);
  connection_->callbacks.updates = std::move(callback);
}

void AsyncIpcClient::set_dns_log_callback(std::function<void(const std::string&)> callback) {
  std::lock_guard lock(connection_->callbacks_mutex);
  connection_->callbacks.dns_log = std::move(callback);
}

}  // namespace vayl_ipc

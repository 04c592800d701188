// Where the driver and the owner of a request meet. Internal to the driver and its handles.

#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <variant>

#include "async/notify.h"
#include "corvel_async/datagram_batch.h"
#include "corvel_async/direct_flow.h"
#include "corvel_async/request_stream.h"
#include "corvel_async/statistics.h"

namespace corvel_async {

class StreamCtx;

// All that other tasks want of a driver, in the order in which they said it.
class Mailbox {
 public:
  struct NewClientRequest {
    std::shared_ptr<Exchange> exchange;
    corvel_h3::Headers headers;
    bool has_body = false;
    std::uint64_t request_id = 0;  // for the log
  };
  struct Attend {  // the owner of this stream has done something
    std::uint64_t stream_id;
  };
  struct GoAway {};
  using QuicCommand = std::move_only_function<void(corvel::Connection&, const DatagramDropStats&)>;
  using Command = std::variant<NewClientRequest, Attend, GoAway, QuicCommand>;

  // False when the driver has ended.
  bool post(Command command);
  // `commands` is empty, and brings its memory along.
  void take(std::vector<Command>& commands);
  std::vector<Command> close();

  async::Notify arrived;

 private:
  std::mutex mutex_;
  std::vector<Command> commands_;
  bool closed_ = false;
};

// One request with its response and its datagrams. The mutex guards all of it, and may be held
// while the mailbox is used. Neither side ever waits for the other while it holds the mutex.
struct Exchange {
  static constexpr std::size_t max_chunks = 16;       // in each direction
  static constexpr std::size_t max_datagrams = 2048;  // in each direction

  explicit Exchange(std::shared_ptr<Mailbox> to) : mailbox(std::move(to)) {}

  // Has the driver look at this exchange; once, however often it is called until it does.
  void attend_locked();
  // Nothing more will move. A response that is not complete fails with `why`.
  void end_locked(const SendRequestError& why);

  const std::shared_ptr<Mailbox> mailbox;
  std::mutex mutex;
  std::optional<std::uint64_t> stream_id;  // once the request is sent
  bool attention_asked = false;
  bool ended = false;
  H3AuditStats audit_stats;

  // The response.
  std::optional<corvel_h3::Headers> head;
  std::deque<BodyChunk> received;
  corvel_h3::Headers trailers;
  std::optional<RequestResult<>> response_end;
  bool reader_gone = false;
  async::WaitList reading{mutex};

  // The body of the request. Only the driver removes chunks, so it may use the first without the
  // mutex.
  std::deque<BodyChunk> to_send;
  std::optional<corvel_h3::Headers> trailers_to_send;
  bool fin_queued = false;
  bool send_closed = false;  // the driver takes no more
  bool writer_gone = false;
  bool aborted = false;
  async::WaitList writing{mutex};

  // The datagrams of the request.
  bool has_flow = false;
  bool flow_gone = false;
  bool with_context_id = false;
  DatagramBatch datagrams_received;
  DatagramBatch datagrams_to_send;
  async::WaitList receiving_datagrams{mutex};
  async::WaitList sending_datagrams{mutex};

  // Only a DirectFlow shares these with the driver, on its thread and without the mutex.
  StreamCtx* stream = nullptr;  // while the driver has the request
  FlowReceiver* receiver = nullptr;
  bool awaits_room = false;
};

}  // namespace corvel_async

#pragma once

#include <memory>

#include "async/spawn.h"
#include "http2/shared_engine.h"

namespace http2 {

// A stream for tasks: one may read it while another writes. The last owner's going cancels it,
// unless it is closed. The poll functions answer nothing when they have to wait.
class StreamHandle final : private Stream {
 public:
  explicit StreamHandle(std::shared_ptr<SharedEngine> shared) : shared_(std::move(shared)) {}
  ~StreamHandle() override;

  // With `whole_body` the request is complete; else it is written and ended later.
  Result<> open(http::RequestHead request, std::optional<Bytes> whole_body);
  void reset(Reason reason);

  struct Answer {
    http::ResponseHead head;
    // If the exchange is over already, and has no trailers. Small ones mostly are, and need no
    // further turns at the lock.
    std::optional<std::string> whole_body;
  };
  std::optional<Result<Answer>> poll_response(async::Waiter& waiter, async::Context& context);
  // Fills `data` with what has arrived; it is empty at the end.
  std::optional<Result<>> poll_read(std::string& data, async::Waiter& waiter,
                                    async::Context& context);
  http::HeaderMap take_trailers();

  // Takes as much as there is room for.
  std::optional<Result<std::size_t>> poll_write(Bytes data, async::Waiter& waiter,
                                                async::Context& context);
  // Completes when all that was written has left the stream.
  std::optional<Result<>> poll_end(async::Waiter& waiter, async::Context& context);

 private:
  void on_readable() override { shared_->wake_locked(readers_); }
  void on_writable() override { shared_->wake_locked(writers_); }

  const std::shared_ptr<SharedEngine> shared_;
  async::WaitList readers_ = shared_->wait_list();
  async::WaitList writers_ = shared_->wait_list();
  bool needs_release_ = false;
};

// The body of the response. `upload` writes that of the request, for as long as this lives.
std::unique_ptr<http::BodySource> as_body(std::shared_ptr<StreamHandle> stream,
                                          async::TaskHandle<http::Result<>> upload);

// The stream of a CONNECT that was accepted.
std::unique_ptr<async::ByteStream> as_byte_stream(std::shared_ptr<StreamHandle> stream);

}  // namespace http2

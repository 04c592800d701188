// The ends that the owner of a request holds: of the response, of the request's body, and of the
// datagrams. Each may be used by another task. What a poll_ function answers nothing to, it wakes
// the waiter for.

#pragma once

#include <memory>
#include <optional>

#include "async/polled.h"
#include "corvel_async/body_chunk.h"
#include "corvel_async/datagram_batch.h"
#include "corvel_async/direct_flow.h"
#include "corvel_async/request_error.h"
#include "corvel_h3/header.h"

namespace corvel_async {

struct Exchange;

struct H3AuditStats {
  std::uint64_t stream_id = 0;
  std::uint64_t body_bytes_sent = 0;
  std::uint64_t body_bytes_received = 0;
  std::optional<std::uint64_t> recvd_stop_sending_error_code;
  std::optional<std::uint64_t> recvd_reset_stream_error_code;
  std::optional<std::uint64_t> sent_stop_sending_error_code;
  std::optional<std::uint64_t> sent_reset_stream_error_code;
  bool recvd_fin = false;
  bool sent_fin = false;
};

// Shares an exchange, and sets one of its flags when it goes.
class ExchangeEnd {
 public:
  ExchangeEnd(std::shared_ptr<Exchange> exchange, bool Exchange::* gone)
      : exchange_(std::move(exchange)), gone_(gone) {}
  ExchangeEnd(ExchangeEnd&&) noexcept = default;
  ~ExchangeEnd();

  H3AuditStats audit_stats() const;
  // Ends both directions with H3_MESSAGE_ERROR.
  void abort();

 protected:
  std::shared_ptr<Exchange> exchange_;

 private:
  bool Exchange::* gone_;
};

// Dropping it before the end stops the response, unless the request has a flow.
class ResponseReader : public ExchangeEnd {
 public:
  explicit ResponseReader(std::shared_ptr<Exchange> exchange);

  // The final head, once. Informational ones are passed over.
  auto head() {
    return async::polled(
        [this](auto& waiter, auto& context) { return poll_head(waiter, context); });
  }
  // An empty chunk is the end of a response that is whole.
  auto next() {
    return async::polled(
        [this](auto& waiter, auto& context) { return poll_chunk(waiter, context); });
  }
  corvel_h3::Headers take_trailers();  // after the end

  std::optional<RequestResult<corvel_h3::Headers>> poll_head(async::Waiter&, async::Context&);
  std::optional<RequestResult<BodyChunk>> poll_chunk(async::Waiter&, async::Context&);
};

enum class BodyWriteError : std::uint8_t { WroteFin, NoStreamState };
std::string_view to_text(BodyWriteError error);

// Dropping it before finish() resets the request, unless that has a flow.
class BodyWriter : public ExchangeEnd {
 public:
  using Written = std::expected<std::size_t, BodyWriteError>;

  explicit BodyWriter(std::shared_ptr<Exchange> exchange);

  // Copies as much as there is room for, and waits only while there is none.
  auto write(octets::Bytes bytes) {
    return async::polled(
        [this, bytes](auto& waiter, auto& context) { return poll_write(bytes, waiter, context); });
  }
  // Ends the body after what was written. Again, it does nothing.
  void finish(std::optional<corvel_h3::Headers> trailers = {});

  std::optional<Written> poll_write(octets::Bytes bytes, async::Waiter&, async::Context&);
};

// The HTTP datagrams of a request (RFC 9297). One task may receive while another sends. A batch
// costs one lock and at most one wake-up, and is handed over without a copy. Up to 2048 datagrams
// wait in each direction; beyond that those that arrive are dropped, and senders wait.
//
// Dropping it ends the request in both directions with H3_NO_ERROR.
class DatagramFlow : public ExchangeEnd {
 public:
  explicit DatagramFlow(std::shared_ptr<Exchange> exchange);

  // Whether the context id 0 (RFC 9484 section 6) goes before each payload that is sent.
  void send_with_context_id(bool with);

  // The two functions below answer false when the flow has ended.
  // Replaces the batch with all that has arrived, at least one.
  std::optional<bool> poll_receive(DatagramBatch& batch, async::Waiter&, async::Context&);
  // Takes the whole batch, and leaves an empty one.
  std::optional<bool> poll_send(DatagramBatch& batch, async::Waiter&, async::Context&);

  // The DirectFlow must not outlive this object.
  DirectFlow direct() { return DirectFlow(*exchange_); }
};

}  // namespace corvel_async

/*
 * Runs the client's side of HTTP/3 on one QUIC connection. Events and datagrams from the peer go
 * to the StreamCtx they belong to, while commands from the mailbox start requests or act on
 * streams and the connection. on_conn_established() has to succeed first, since the other steps
 * use `h3_` and `quic_`. `streams_` owns the streams and `flows_` only points into it, so
 * with_stream() removes both entries together. Requests that find no room wait in
 * `blocked_requests_`, and on_conn_close() fails whatever is left.
 */
#include "corvel_async/h3_driver.h"

#include "corvel_async/driver_metrics.h"
#include "error/try.h"
#include "events/log.h"

namespace corvel_async {
namespace {

using corvel_h3::Error;
using corvel_h3::Event;

// No fewer than the local proxy has clients, who would take a refusal for the site's.
constexpr std::size_t max_blocked_requests = 2048;

// For requests that have no StreamCtx to end them. It locks the exchange itself, so the caller
// must not hold that mutex.
void refuse(const Mailbox::NewClientRequest& request, const SendRequestError& why) {
  std::lock_guard lock(request.exchange->mutex);
  request.exchange->end_locked(why);
}

// Nobody is left to take an answer: the reader is gone, and so is the flow if there was one. A
// body writer that remains does not count.
bool is_abandoned(const Mailbox::NewClientRequest& request) {
  std::lock_guard lock(request.exchange->mutex);
  return request.exchange->reader_gone &&
         (!request.exchange->has_flow || request.exchange->flow_gone);
}

}  // namespace

void H3Driver::with_stream(std::uint64_t id, auto function) {
  auto found = streams_.find(id);
  // An id that is no longer known is normal: events and commands can still name a stream that was
  // erased.
  if (found == streams_.end()) return;
  StreamCtx& stream = found->second;
  function(stream);
  if (!stream.is_done()) return;
  stream.end(SendRequestError{});
  // Two requests can name the same flow id, and the first keeps the entry. The comparison stops
  // the second from removing the flow of the first when it ends.
  if (auto flow = stream.flow_id() ? flows_.find(*stream.flow_id()) : flows_.end();
      flow != flows_.end() && flow->second == &stream)
    flows_.erase(flow);
  // Comes last, because `stream` refers into this entry.
  streams_.erase(found);
}

error::Result<> H3Driver::on_conn_established(corvel::Connection& connection) {
  if (connection.is_server())
    throw std::logic_error("ClientH3Driver requires a client-side QUIC connection");
  h3_ = TRY(corvel_h3::Connection::with_transport(connection, config_));
  quic_ = &connection;
  quic_->set_datagram_receiver(this);
  return {};
}

// ---- From the peer ----

error::Result<> H3Driver::process_reads() {
  poll_events();
  for (std::uint64_t id : flows_to_announce_) {
    // Looked up again, because poll_events() may have ended the stream after its datagram arrived.
    if (auto flow = flows_.find(id); flow != flows_.end()) flow->second->announce_datagrams();
  }
  flows_to_announce_.clear();
  if (malformed_datagram_)
    return std::unexpected(H3ConnectionError{corvel::Error(corvel::Error::BufferTooShort)});
  return {};
}

void H3Driver::poll_events() {
  events_due_ = false;
  // Yields events until it returns an error, of which Done only means that there are no more for
  // now.
  auto event = h3_->poll(*quic_);
  for (; event; event = h3_->poll(*quic_)) on_event(std::move(*event));
  if (event.error() == Error::Done) return;
  LOG_DEBUG("connection closed due to h3 protocol error").with("error", event.error());
}

void H3Driver::on_event(Event event) {
  // Handled apart, because its id is a limit and not a stream to look up.
  if (event.kind == Event::GoAway) return on_goaway(event.id);
  with_stream(event.id, [&](StreamCtx& stream) {
    if (event.kind == Event::Headers) stream.on_headers(std::move(event.headers));
    if (event.kind == Event::Data) stream.on_data();
    if (event.kind == Event::Finished) stream.on_finished();
    if (event.kind == Event::Reset) stream.on_reset(event.error_code);
  });
}

// RFC 9114 section 5.2: these will never be answered.
void H3Driver::on_goaway(std::uint64_t first_unprocessed) {
  std::vector<std::uint64_t> rejected;
  for (const auto& [id, stream] : streams_) {
    // With streams 0, 4, 8 and 12 open, a GOAWAY of 8 rejects 8 and 12, while 0 and 4 go on. The
    // ids are collected first because with_stream() may erase from the map being walked.
    if (id >= first_unprocessed) rejected.push_back(id);
  }
  auto why = SendRequestError::of(H3ConnectionError{Error::RequestRejected});
  for (std::uint64_t id : rejected)
    with_stream(id, [&](StreamCtx& stream) {
      stream.shutdown_stream(corvel_h3::h3_request_cancelled, why);
    });
  for (const NewClientRequest& request : blocked_requests_) refuse(request, why);
  blocked_requests_.clear();
}

void H3Driver::on_datagram(corvel::WritableBytes payload) {
  octets::ByteReader in(payload);
  auto id = in.get_varint();
  if (!id) {
    // There is no result to return here, so process_reads() turns the flag into an error for the
    // connection.
    malformed_datagram_ = true;
    return;
  }
  auto flow = flows_.find(*id);
  // The payload is passed on in place, without the id in front. An unknown flow and a stream that
  // does not take the payload are counted alike.
  if (flow == flows_.end() || !flow->second->take_datagram(payload.subspan(in.off()))) {
    ++drops_.total;
    ++drops_.inbound_queue_full;
  } else if (flows_to_announce_.empty() || flows_to_announce_.back() != *id) {
    // Only repeats in a row are left out: datagrams for flows 1, 1, 2, 1 give the list 1, 2, 1,
    // and flow 1 is announced twice.
    flows_to_announce_.push_back(*id);
  }
}

// ---- From the other tasks ----

error::Result<> H3Driver::process_writes() {
  // Streams that are under way would take the whole window each time, so they come last.
  TRY(start_blocked_requests());
  mailbox_->take(commands_);
  // An error leaves the loop with the commands still in `commands_`, where fail_pending_requests()
  // finds them.
  for (Mailbox::Command& command : commands_)
    TRY(std::visit([this](auto& what) { return carry_out(what); }, command));
  commands_.clear();
  while (auto id = quic_->stream_writable_next())
    with_stream(*id, [](StreamCtx& stream) { stream.process_writable_stream(); });
  // One poll serves all the commands that asked for it.
  if (events_due_) poll_events();
  return {};
}

void H3Driver::on_sent() {
  for (auto& [id, stream] : flows_) stream->announce_room();
}

H3Driver::Result H3Driver::carry_out(NewClientRequest& request) {
  request.request_id = next_request_id_++;
  // The request is moved only if it was not started, and leaves a null exchange in `commands_`.
  if (!TRY(start_request(request))) queue_blocked_request(std::move(request));
  return {};
}

H3Driver::Result H3Driver::carry_out(Mailbox::Attend attend) {
  with_stream(attend.stream_id, [this](StreamCtx& stream) {
    stream.attend();
    // Adds to the flag, so that a stream with nothing due does not cancel what an earlier one
    // asked for.
    events_due_ |= stream.process_h3_data();
  });
  return {};
}

H3Driver::Result H3Driver::carry_out(Mailbox::GoAway) {
  auto sent = h3_->send_goaway(*quic_, highest_stream_id_);
  if (!sent) return std::unexpected(H3ConnectionError{sent.error()});
  return {};
}

H3Driver::Result H3Driver::carry_out(Mailbox::QuicCommand& command) {
  command(*quic_, drops_);
  return {};
}

// True means that the request is dealt with, be it sent or refused. False means that it should be
// tried again, and an error ends the connection.
std::expected<bool, H3ConnectionError> H3Driver::start_request(const NewClientRequest& request) {
  if (is_abandoned(request)) {
    refuse(request, SendRequestError::of(H3ConnectionError{Error::RequestCancelled}));
    return true;
  }
  auto id = h3_->send_request(*quic_, request.headers, !request.has_body);
  if (!id && id.error() == Error::StreamBlocked) return false;
  if (!id) {
    TRY(on_request_refused(request, id.error()));
    return true;
  }

  highest_stream_id_ = *id;
  // `flows_` stores the address of this entry, so entries of `streams_` must not move while they
  // live.
  StreamCtx& stream = streams_.try_emplace(*id, *quic_, *h3_, drops_, *id, request).first->second;
  if (auto flow_id = stream.flow_id()) {
    LOG_INFO("creating new flow for MASQUE request")
        .with("quarter_stream_id", *flow_id)
        .with("stream_id", *id);
    flows_.try_emplace(*flow_id, &stream);
  }
  // Picks up what the owner did before there was a stream id, for which attend_locked() posted
  // nothing. The stream may be done and erased afterwards, so `stream` must not be used below.
  TRY(carry_out(Mailbox::Attend{*id}));
  return true;
}

H3Driver::Result H3Driver::on_request_refused(const NewClientRequest& request, Error error) {
  refuse(request, SendRequestError::of(H3ConnectionError{error}));
  // Costs only this request; the connection and its other streams go on.
  if (error.transport == corvel::Error::StreamLimit) {
    LOG_DEBUG("send_request hit stream limit, failing request")
        .with("request_id", request.request_id);
    return {};
  }
  // After a GOAWAY, which is what this error means here, the streams that are open may finish.
  return error == Error::FrameUnexpected ? Result() : std::unexpected(H3ConnectionError{error});
}

void H3Driver::queue_blocked_request(NewClientRequest request) {
  if (blocked_requests_.size() < max_blocked_requests) {
    LOG_DEBUG("send_request blocked, queuing for retry")
        .with("error", Error(Error::StreamBlocked))
        .with("request_id", request.request_id);
    return blocked_requests_.push_back(std::move(request));
  }
  LOG_WARN("send_request blocked and retry backlog full, failing request")
      .with("request_id", request.request_id);
  refuse(request, SendRequestError::of(H3ConnectionError{Error::RequestCancelled}));
}

// Room comes only with a packet or a timer, and each leads to a new pass.
H3Driver::Result H3Driver::start_blocked_requests() {
  while (!blocked_requests_.empty() && h3_->requests_left(*quic_) > 0) {
    const NewClientRequest& request = blocked_requests_.front();
    // A request that is blocked again stays at the front, which keeps the order.
    if (!TRY(start_request(request))) break;
    LOG_DEBUG("retrying queued request after stream-blocked delay")
        .with("request_id", request.request_id);
    // `request` refers to the front element, so it has to be logged before this.
    blocked_requests_.pop_front();
  }
  return {};
}

// ---- The end ----

void H3Driver::on_conn_close(const error::Result<>& result) {
  const auto* own = result ? nullptr : result.error().as<H3ConnectionError>();
  if (result) {
    LOG_INFO("H3Driver work loop finished without error");
  } else {
    LOG_ERROR("H3Driver work loop finished with error").with("error", result.error());
    if (!own) LOG_ERROR("Found non-H3ConnectionError").with("error", result.error());
  }
  // The peer gets h3_no_error after a clean finish and InternalError for any H3ConnectionError.
  // Other errors cause no close here.
  if (result || own)
    std::ignore = quic_->close(
        true, own ? Error(Error::InternalError).to_wire() : corvel_h3::h3_no_error, "");
  Metrics::get().maximum_writable_streams.observe(static_cast<double>(highest_stream_id_));
  Metrics::get().count_close(*quic_);
  quic_->set_datagram_receiver(nullptr);
  fail_pending_requests(
      {.h3_error = own ? own->h3 : h3_->error(), .peer_error = quic_->peer_error()});
}

void H3Driver::fail_pending_requests(const SendRequestError& why) {
  for (auto& [id, stream] : streams_) stream.end(why);
  for (const NewClientRequest& request : blocked_requests_) refuse(request, why);
  // From here on post() answers false. What was still queued joins the commands left over from a
  // pass that failed.
  std::ranges::move(mailbox_->close(), std::back_inserter(commands_));
  for (const Mailbox::Command& command : commands_) {
    const auto* request = std::get_if<NewClientRequest>(&command);
    // The exchange is null if carry_out() moved the request into `blocked_requests_`, where the
    // loop above has refused it.
    if (request && request->exchange) refuse(*request, why);
  }
  commands_.clear();
  // Cleared before the streams that its pointers lead to.
  flows_.clear();
  streams_.clear();
  blocked_requests_.clear();
}

}  // namespace corvel_async

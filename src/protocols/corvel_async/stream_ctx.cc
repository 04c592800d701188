/*
 * Works one request's stream on the side of the connection, and trades with the request's owner
 * through the shared Exchange. Response heads, body chunks and datagrams go into the Exchange and
 * wake its waiters; the queued body, trailers and datagrams are taken out and sent. The two
 * directions end separately, marked by recv_done_ and send_done_, and each is closed at most once.
 * attend() picks up what the owner has asked for, while shutdown_stream() closes both directions
 * and cuts the tie to the Exchange.
 */
#include "corvel_async/stream_ctx.h"

#include "corvel_async/h3_controller.h"
#include "error/try.h"

namespace corvel_async {
namespace {

using corvel_h3::Error;

// Two of the worker's passes: enough to keep it busy, too few to add delay.
constexpr std::size_t max_direct_backlog = 256;

// "103" counts and "200" does not. Headers without a :status do not count either, and so pass for
// a final head.
bool is_informational(const corvel_h3::Headers& headers) {
  auto status = std::ranges::find(headers, ":status", &corvel_h3::Header::name);
  return status != headers.end() && status->value.size() == 3 && status->value[0] == '1';
}

}  // namespace

// Without a body, send_done_ starts out true, which turns process_writable_stream and
// reset_sending into no-ops and reports the fin as sent.
StreamCtx::StreamCtx(corvel::Connection& quic, corvel_h3::Connection& h3, DatagramDropStats& drops,
                     std::uint64_t id, const Mailbox::NewClientRequest& request)
    : quic_(quic),
      h3_(h3),
      drops_(drops),
      id_(id),
      flow_id_(extract_quarter_stream_id(id, request.headers)),
      exchange_(request.exchange),
      send_done_(!request.has_body) {
  std::lock_guard lock(exchange_->mutex);
  exchange_->stream = this;
  exchange_->stream_id = id;
  exchange_->audit_stats = {.stream_id = id, .sent_fin = send_done_};
}

// ---- The response ----

void StreamCtx::on_headers(corvel_h3::Headers headers) {
  if (response_ == Response::had_trailers)
    return refuse_response("the response goes on after its trailers");
  // response_ stays awaited, so after a 103 the 200 is still taken as the head. Once the head is
  // there, the next block is trailers whatever it holds.
  if (response_ == Response::awaited && is_informational(headers)) return;
  std::lock_guard lock(exchange_->mutex);
  if (response_ == Response::awaited) {
    response_ = Response::begun;
    exchange_->head = std::move(headers);
    exchange_->reading.wake_all();
  } else {
    // Nobody is woken here: trailers are for after the end, and end_response wakes the reader
    // then.
    response_ = Response::had_trailers;
    exchange_->trailers = std::move(headers);
  }
}

void StreamCtx::on_data() {
  if (response_ != Response::begun) return refuse_response("the response has a body out of place");
  body_waits_ = true;
  process_h3_data();
}

// Moves body data into the Exchange until the connection has no more or the queue is full, and
// tells whether a read was attempted. When the queue is full, body_waits_ stays true, so a later
// call goes on from there.
bool StreamCtx::process_h3_data() {
  bool has_read = false;
  while (body_waits_ && !recv_done_) {
    // The lock lasts only for this test, so recv_body runs without it. Once the reader is gone a
    // full queue no longer holds up reading, since chunks are then thrown away.
    if (std::lock_guard lock(exchange_->mutex);
        exchange_->received.size() == Exchange::max_chunks && !exchange_->reader_gone)
      break;
    BodyChunk chunk(std::min(quic_.stream_readable_size(id_), BodyChunk::max_size));
    auto size = h3_.recv_body(quic_, id_, chunk.bytes());
    has_read = true;
    if (!size) {
      // Also for a mere lack of data; on_data sets it again.
      body_waits_ = false;
      // All other failures have closed the connection.
      if (size.error().transport == corvel::Error::StreamReset)
        on_reset(size.error().transport.value);
      break;
    }
    chunk.truncate(*size);
    std::lock_guard lock(exchange_->mutex);
    exchange_->audit_stats.body_bytes_received += *size;
    if (exchange_->reader_gone) continue;  // the owner of a flow, who waits only for the end
    exchange_->received.push_back(std::move(chunk));
    exchange_->reading.wake_all();
  }
  return has_read;
}

void StreamCtx::on_finished() {
  if (response_ == Response::awaited) return refuse_response("the stream ended without a response");
  end_response({});
}

void StreamCtx::on_reset(std::uint64_t code) {
  {
    // Released before end_response, which takes the same lock.
    std::lock_guard lock(exchange_->mutex);
    exchange_->audit_stats.recvd_reset_stream_error_code = code;
  }
  end_response(
      std::unexpected(SendRequestError{.kind = SendRequestError::StreamReset, .stream_id = id_}));
}

void StreamCtx::end_response(RequestResult<> how) {
  // Keeps a later stop_receiving from asking the peer to stop a response that is already over.
  recv_done_ = true;
  // The owner of a flow reads only datagrams, and would not notice that none will come any more
  // (RFC 9297 section 2.1).
  if (flow_id_) reset_sending(corvel_h3::h3_no_error);
  {
    std::lock_guard lock(exchange_->mutex);
    exchange_->audit_stats.recvd_fin = how.has_value();
    exchange_->response_end = std::move(how);
    exchange_->reading.wake_all();
  }
  // If the peer has stopped the request's body as well, the connection has forgotten the stream and
  // will not report it as writable any more.
  process_writable_stream();
}

void StreamCtx::refuse_response(const char* why) {
  shutdown_stream(corvel_h3::h3_message_error, SendRequestError::of(why));
}

void StreamCtx::stop_receiving(std::uint64_t code) {
  // Both attend and shutdown_stream may get here, and the peer is to be told once.
  if (std::exchange(recv_done_, true)) return;
  h3_.shutdown_stream(quic_, id_, corvel::Shutdown::Read, code);
  std::lock_guard lock(exchange_->mutex);
  exchange_->audit_stats.sent_stop_sending_error_code = code;
}

// ---- The body of the request ----

void StreamCtx::process_writable_stream() {
  if (send_done_) return;
  auto sent = send_queued();
  // Nothing is lost when the stream has no room: the queue and chunk_sent_ stay, and the next call
  // resumes.
  if (sent || sent.error() == Error::Done || sent.error() == Error::StreamBlocked) return;
  // A stream that the connection has forgotten was stopped too, and its response has been read.
  corvel::Error cause = sent.error().transport;
  if (cause != corvel::Error::StreamStopped && cause != corvel::Error::InvalidStreamState) {
    return shutdown_stream(corvel_h3::h3_request_cancelled,
                           SendRequestError::of(H3ConnectionError{sent.error()}));
  }
  // The response may be good all the same (RFC 9114 section 4.1).
  h3_.shutdown_stream(quic_, id_, corvel::Shutdown::Write, cause.value);
  std::lock_guard lock(exchange_->mutex);
  if (cause == corvel::Error::StreamStopped)
    exchange_->audit_stats.recvd_stop_sending_error_code = cause.value;
  end_sending_locked();
}

// Sends the queued chunks, then the end if the owner has asked for it. If the stream takes 600 of
// a chunk's 1000 bytes, chunk_sent_ becomes 600 and the chunk stays at the front; the next call
// sends the other 400 and pops it.
corvel_h3::Result<> StreamCtx::send_queued() {
  Exchange& exchange = *exchange_;
  TRY(quic_.stream_capacity(id_));  // tells of STOP_SENDING also when there is nothing to send
  std::unique_lock lock(exchange.mutex);
  while (!exchange.to_send.empty()) {
    octets::Bytes rest = exchange.to_send.front().bytes().subspan(chunk_sent_);
    // The owner can queue more during the send. The front chunk must stay in place meanwhile,
    // because rest points into it.
    lock.unlock();
    std::size_t size = TRY(h3_.send_body(quic_, id_, rest, false));
    lock.lock();
    exchange.audit_stats.body_bytes_sent += size;
    chunk_sent_ += size;
    if (size < rest.size()) return {};
    chunk_sent_ = 0;
    exchange.to_send.pop_front();
    exchange.writing.wake_all();
  }
  // The lock has been held since the queue was found empty, so no bytes can slip in before the
  // fin. If sending the fin fails for lack of room, fin_queued is still set for the next try.
  if (!exchange.fin_queued) return {};
  if (exchange.trailers_to_send) {
    TRY(h3_.send_additional_headers_with_priority(quic_, id_, *exchange.trailers_to_send, {}, true,
                                                  true));
  } else {
    TRY(h3_.send_body(quic_, id_, {}, true));
  }
  exchange.audit_stats.sent_fin = true;
  end_sending_locked();
  return {};
}

void StreamCtx::reset_sending(std::uint64_t code) {
  if (send_done_) return;
  h3_.shutdown_stream(quic_, id_, corvel::Shutdown::Write, code);
  std::lock_guard lock(exchange_->mutex);
  exchange_->audit_stats.sent_reset_stream_error_code = code;
  end_sending_locked();
}

// The caller holds the lock. send_done_ is for this side and send_closed for the owner, whose
// waiting writers are woken to see it.
void StreamCtx::end_sending_locked() {
  send_done_ = exchange_->send_closed = true;
  exchange_->to_send.clear();
  exchange_->writing.wake_all();
}

// ---- Datagrams ----

bool StreamCtx::take_datagram(octets::WritableBytes payload) {
  if (FlowReceiver* receiver = exchange_->receiver) {
    octets::ByteReader in(payload);
    // A payload with another context id, or one too short to hold any, is turned down. For 00 45
    // the receiver gets 45.
    if (exchange_->with_context_id && in.get_varint() != 0u) return false;
    receiver->on_datagram(payload.subspan(in.off()));
    return true;
  }
  std::lock_guard lock(exchange_->mutex);
  if (exchange_->datagrams_received.size() == Exchange::max_datagrams) return false;
  // The wake-up is left to announce_datagrams, so one serves a whole batch.
  exchange_->datagrams_received.append(payload);
  return true;
}

void StreamCtx::announce_datagrams() {
  if (exchange_->receiver) return exchange_->receiver->on_batch_end();
  std::lock_guard lock(exchange_->mutex);
  exchange_->receiving_datagrams.wake_all();
}

void StreamCtx::send_datagram(octets::Bytes payload, bool with_context_id) {
  // Up to 8 bytes for the varint and one for the context id. The flow id 3 with a context id gives
  // 03 00. flow_id_ must have a value here.
  std::uint8_t room[9];
  octets::ByteWriter prefix(room);
  bool has_prefix = *flow_id_ <= octets::max_varint && prefix.put_varint(*flow_id_) &&
                    (!with_context_id || prefix.put_u8(0));
  auto sent = has_prefix ? quic_.dgram_send(prefix.consumed(), payload)
                         : corvel::fail(corvel::Error::BufferTooShort);
  if (sent) return;
  ++drops_.total;
  // Exactly one reason goes up with the total. A prefix that could not be written counts as too
  // large.
  ++(sent.error() == corvel::Error::Done             ? drops_.queue_full
     : sent.error() == corvel::Error::BufferTooShort ? drops_.too_large
                                                     : drops_.invalid_state);
}

bool StreamCtx::has_room_for_datagrams() const {
  return quic_.dgram_send_queue_len() < max_direct_backlog;
}

void StreamCtx::announce_room() {
  if (!exchange_->awaits_room || !has_room_for_datagrams()) return;
  // Cleared so that each wait is answered by one wake-up.
  exchange_->awaits_room = false;
  std::lock_guard lock(exchange_->mutex);
  exchange_->sending_datagrams.wake_all();
}

// ---- The owner ----

void StreamCtx::attend() {
  Exchange& exchange = *exchange_;
  std::unique_lock lock(exchange.mutex);
  // Cleared under the same lock under which the requests are read, so whatever the owner asks for
  // later has to call for attention anew.
  exchange.attention_asked = false;
  // datagrams_ was left empty by the last call, so the owner gets an empty queue back and waiting
  // senders have room.
  std::swap(datagrams_, exchange.datagrams_to_send);
  exchange.sending_datagrams.wake_all();
  const bool with_context_id = exchange.with_context_id;
  const bool aborted = exchange.aborted;
  const bool flow_gone = exchange.flow_gone;
  // With a flow, a dropped reader or writer does not end anything; only flow_gone or an abort
  // does.
  const bool reader_gone = exchange.reader_gone && !flow_id_;
  // Whoever has seen the response's head may drop the rest and still want the body to arrive.
  const bool is_cancelled = reader_gone && response_ == Response::awaited;
  const bool writer_gave_up = exchange.writer_gone && !exchange.fin_queued && !flow_id_;
  lock.unlock();

  // Sent before the checks below, so that datagrams queued ahead of an abort or a closed flow
  // still go out.
  for (std::size_t i = 0; i < datagrams_.size(); ++i) send_datagram(datagrams_[i], with_context_id);
  datagrams_.clear();
  if (aborted)
    return shutdown_stream(corvel_h3::h3_message_error,
                           SendRequestError::of("the request was aborted"));
  if (flow_gone)
    return shutdown_stream(corvel_h3::h3_no_error, SendRequestError::of("the flow was closed"));
  if (reader_gone) stop_receiving(corvel_h3::h3_request_cancelled);
  if (writer_gave_up || is_cancelled) reset_sending(corvel_h3::h3_request_cancelled);
  process_writable_stream();
}

// Either direction may have ended before, and is then skipped. end() comes last because it
// detaches the Exchange.
void StreamCtx::shutdown_stream(std::uint64_t code, const SendRequestError& why) {
  stop_receiving(code);
  reset_sending(code);
  end(why);
}

void StreamCtx::end(const SendRequestError& why) {
  if (exchange_->receiver) exchange_->receiver->on_batch_end();
  std::lock_guard lock(exchange_->mutex);
  // The owner may keep the Exchange for longer than this object lives, so the pointer set by the
  // constructor has to go.
  exchange_->stream = nullptr;
  exchange_->end_locked(why);
}

}  // namespace corvel_async

/*
 * Implements the caller's ends of one request: reading the response, writing the body, and
 * exchanging datagrams. All ends share one Exchange with the driver and touch it only under its
 * mutex, where they move data through bounded queues and flags and call the driver with
 * attend_locked(). A poll that cannot go on registers its waiter under the same lock and gives
 * nullopt, so no change can slip in between the look and the wait.
 */
#include "corvel_async/request_stream.h"

#include "corvel_async/exchange.h"

namespace corvel_async {

ExchangeEnd::~ExchangeEnd() {
  // An end that was moved from holds no exchange and has nothing to report.
  if (!exchange_) return;
  std::lock_guard lock(exchange_->mutex);
  (*exchange_).*gone_ = true;
  exchange_->attend_locked();
}

H3AuditStats ExchangeEnd::audit_stats() const {
  std::lock_guard lock(exchange_->mutex);
  return exchange_->audit_stats;
}

// Gives up the whole exchange, not just this end, whichever end it is called on.
void ExchangeEnd::abort() {
  std::lock_guard lock(exchange_->mutex);
  exchange_->aborted = true;
  exchange_->attend_locked();
}

ResponseReader::ResponseReader(std::shared_ptr<Exchange> exchange)
    : ExchangeEnd(std::move(exchange), &Exchange::reader_gone) {}

std::optional<RequestResult<corvel_h3::Headers>> ResponseReader::poll_head(
    async::Waiter& waiter, async::Context& context) {
  // While the waiter is still registered nothing has happened for it, so the lock is not taken and
  // it is not added twice.
  if (waiter.waiting()) return std::nullopt;
  Exchange& exchange = *exchange_;
  std::lock_guard lock(exchange.mutex);
  // A head that has come is given out even if the response has failed since. The optional stays
  // filled after the move, so the head is to be taken only once.
  if (exchange.head) return std::move(*exchange.head);
  if (exchange.response_end) return std::unexpected(exchange.response_end->error());
  exchange.reading.add(waiter, context);
  return std::nullopt;
}

std::optional<RequestResult<BodyChunk>> ResponseReader::poll_chunk(async::Waiter& waiter,
                                                                   async::Context& context) {
  if (waiter.waiting()) return std::nullopt;
  Exchange& exchange = *exchange_;
  std::lock_guard lock(exchange.mutex);
  if (!exchange.received.empty()) {
    // Only a full queue keeps the driver from delivering more, so it is called when the first
    // chunk leaves a full one. At other times it needs no call.
    if (exchange.received.size() == Exchange::max_chunks) exchange.attend_locked();
    BodyChunk chunk = std::move(exchange.received.front());
    exchange.received.pop_front();
    return chunk;
  }
  // Reached only when the queue is empty, so the end never overtakes data. An empty chunk stands
  // for a regular end.
  if (exchange.response_end && *exchange.response_end) return BodyChunk();
  if (exchange.response_end) return std::unexpected(exchange.response_end->error());
  exchange.reading.add(waiter, context);
  return std::nullopt;
}

corvel_h3::Headers ResponseReader::take_trailers() {
  std::lock_guard lock(exchange_->mutex);
  return std::move(exchange_->trailers);
}

std::string_view to_text(BodyWriteError error) {
  return error == BodyWriteError::WroteFin ? "body write: wrote fin"
                                           : "body write: no stream state";
}

BodyWriter::BodyWriter(std::shared_ptr<Exchange> exchange)
    : ExchangeEnd(std::move(exchange), &Exchange::writer_gone) {}

std::optional<BodyWriter::Written> BodyWriter::poll_write(octets::Bytes bytes,
                                                          async::Waiter& waiter,
                                                          async::Context& context) {
  if (waiter.waiting()) return std::nullopt;
  Exchange& exchange = *exchange_;
  std::lock_guard lock(exchange.mutex);
  // Tested before send_closed, so a writer that has finished gets WroteFin even if the stream has
  // closed as well.
  if (exchange.fin_queued) return std::unexpected(BodyWriteError::WroteFin);
  if (exchange.send_closed) return std::unexpected(BodyWriteError::NoStreamState);
  // An empty write never waits, even at a full queue: it takes 0 bytes, and so tells whether the
  // stream still accepts a body.
  if (exchange.to_send.size() == Exchange::max_chunks && !bytes.empty()) {
    exchange.writing.add(waiter, context);
    return std::nullopt;
  }
  // While chunks are left, the driver waits for the stream and will come back by itself.
  if (exchange.to_send.empty()) exchange.attend_locked();
  // Takes what fits and returns how much, so the caller has to offer the rest again. With one slot
  // free, that is at most one chunk.
  std::size_t taken = 0;
  while (taken < bytes.size() && exchange.to_send.size() < Exchange::max_chunks) {
    std::size_t size = std::min(bytes.size() - taken, BodyChunk::max_size);
    std::ranges::copy(bytes.subspan(taken, size),
                      exchange.to_send.emplace_back(size).bytes().begin());
    taken += size;
  }
  return taken;
}

void BodyWriter::finish(std::optional<corvel_h3::Headers> trailers) {
  std::lock_guard lock(exchange_->mutex);
  // The first call decides: a later one changes nothing, and its trailers are dropped.
  if (std::exchange(exchange_->fin_queued, true)) return;
  exchange_->trailers_to_send = std::move(trailers);
  exchange_->attend_locked();
}

DatagramFlow::DatagramFlow(std::shared_ptr<Exchange> exchange)
    : ExchangeEnd(std::move(exchange), &Exchange::flow_gone) {}

void DatagramFlow::send_with_context_id(bool with) {
  std::lock_guard lock(exchange_->mutex);
  exchange_->with_context_id = with;
}

std::optional<bool> DatagramFlow::poll_receive(DatagramBatch& batch, async::Waiter& waiter,
                                               async::Context& context) {
  if (waiter.waiting()) return std::nullopt;
  Exchange& exchange = *exchange_;
  std::lock_guard lock(exchange.mutex);
  // Datagrams that came before the end are still handed out. False follows only when the exchange
  // has ended and none are left.
  if (exchange.datagrams_received.empty() && !exchange.ended) {
    exchange.receiving_datagrams.add(waiter, context);
    return std::nullopt;
  }
  batch.clear();
  // The caller's emptied batch becomes the new queue, so the storage of both goes back and forth
  // instead of being allocated anew.
  std::swap(batch, exchange.datagrams_received);
  return !batch.empty();
}

std::optional<bool> DatagramFlow::poll_send(DatagramBatch& batch, async::Waiter& waiter,
                                            async::Context& context) {
  if (waiter.waiting()) return std::nullopt;
  Exchange& exchange = *exchange_;
  std::lock_guard lock(exchange.mutex);
  if (exchange.ended) return false;
  DatagramBatch& queue = exchange.datagrams_to_send;
  // An empty queue takes a batch of any size by swapping. A batch larger than max_datagrams thus
  // gets through once the queue has drained, instead of waiting forever.
  if (queue.empty()) {
    std::swap(batch, queue);
  } else if (queue.size() + batch.size() <= Exchange::max_datagrams) {
    for (std::size_t i = 0; i < batch.size(); ++i) queue.append(batch[i]);
  } else {
    // The batch is left whole with the caller, who offers it again after waking; it is never
    // split.
    exchange.sending_datagrams.add(waiter, context);
    return std::nullopt;
  }
  batch.clear();
  exchange.attend_locked();
  return true;
}

}  // namespace corvel_async

/*
 * Carries datagrams over a byte stream as capsules. Senders append encoded capsules to a shared
 * queue under the mutex and wait while it is full; one writer task swaps the queue out and writes
 * it in one piece. When a write fails, the task stores the failure, wakes the senders and ends.
 * Receiving does not touch the queue: it feeds what it reads to the capsule reader and copies
 * values out.
 */
#include "capsule/datagram_socket.h"

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "text/bytes.h"

namespace capsule {

using async::Context;
using async::Waiter;

// The task is the last member, so the queue, mutex and wait lists exist before it starts and
// outlive it.
DatagramCapsuleSocket::DatagramCapsuleSocket(std::unique_ptr<async::ByteStream> stream)
    : stream_(std::move(stream)), task_(async::spawn("capsule writer", write_queue())) {}

std::optional<error::IoResult<>> DatagramCapsuleSocket::poll_send(Bytes datagram, Waiter& waiter,
                                                                  Context& context) {
  std::lock_guard lock(mutex_);
  // Checking and adding happen under one lock, so two senders cannot both take the last place.
  auto room = poll_room_locked(waiter, context);
  if (room && *room) add_locked(datagram);
  return room;
}

bool DatagramCapsuleSocket::has_room() {
  std::lock_guard lock(mutex_);
  return !failure_ && queued_ < queue_capacity;
}

// Does not check for room or failure: the caller must have seen room, and no other sender may come
// between.
void DatagramCapsuleSocket::add(Bytes datagram) {
  std::lock_guard lock(mutex_);
  add_locked(datagram);
}

std::optional<error::IoResult<>> DatagramCapsuleSocket::poll_room_locked(Waiter& waiter,
                                                                         Context& context) {
  if (failure_) return std::unexpected(failure_);
  if (queued_ < queue_capacity) return error::IoResult<>();
  // A waiter that is polled again may still be in the list and must not be added twice.
  if (!waiter.waiting()) senders_.add(waiter, context);
  return std::nullopt;
}

void DatagramCapsuleSocket::add_locked(Bytes datagram) {
  std::array<std::uint8_t, Header::max_size> header;
  queue_ += text::characters_of(Header{datagram_type, datagram.size()}.put_in_buf(header));
  queue_ += text::characters_of(datagram);
  // Counts datagrams, not bytes, as the capacity does.
  ++queued_;
  writer_.wake_all();
}

std::optional<bool> DatagramCapsuleSocket::poll_queue(std::string& batch, Waiter& waiter,
                                                      Context& context) {
  std::lock_guard lock(mutex_);
  if (queued_ == 0) {
    if (!waiter.waiting()) writer_.add(waiter, context);
    return std::nullopt;
  }
  batch.clear();
  // The swap also hands the memory of the last batch to the queue, so the two strings take turns.
  batch.swap(queue_);
  queued_ = 0;
  senders_.wake_all();
  return true;
}

async::Task<> DatagramCapsuleSocket::write_queue() {
  std::string batch;
  platform::Result<> written;
  while (written) {
    co_await async::polled(
        [&](Waiter& waiter, Context& context) { return poll_queue(batch, waiter, context); });
    // The lock is not held here, so up to 16 more datagrams can queue up during a write.
    written = co_await stream_->write_all(batch);
  }
  std::lock_guard lock(mutex_);
  // The loop ends only on a failed write, so there is an error to take. It is set before the
  // wake-up, so that woken senders find it.
  failure_ = written.error();
  senders_.wake_all();
}

std::optional<std::size_t> DatagramCapsuleSocket::try_recv(std::span<std::uint8_t> buffer) {
  // Continues past dropped capsules until one fits or the reader needs more bytes.
  while (auto capsule = reader_.next()) {
    const auto& [header, value] = *capsule;
    if (header.type != datagram_type) {
      LOG_WARN("Unknown capsule type. Dropping capsule.").with("capsule_ty", header.type);
    } else if (!value || value->size() > buffer.size()) {
      LOG_WARN("Not enough buffer space for capsule. Dropping capsule.")
          .with("buf_remaining", buffer.size())
          .with("udp_payload_size", header.length)
          .with("buf_capacity", buffer.size());
    } else {
      // The value lies in the reader's buffer and must be copied before the next room() moves it.
      std::ranges::copy(*value, buffer.begin());
      return value->size();
    }
  }
  return std::nullopt;
}

async::Task<error::IoResult<std::size_t>> DatagramCapsuleSocket::recv(
    std::span<std::uint8_t> buffer) {
  for (;;) {
    // One read can bring several datagrams, so those already buffered go first. Once none is left,
    // room() is not empty, and a count of zero can only mean the end.
    if (auto size = try_recv(buffer)) co_return *size;
    const std::size_t count = CO_TRY(co_await stream_->read(reader_.room()));
    if (count == 0) break;
    reader_.add(count);
  }
  // An end inside a capsule is reported as such; only an end between capsules becomes "eof".
  CO_TRY(reader_.finish());
  co_return std::unexpected(error::IoError(error::IoKind::broken_pipe, "eof"));
}

}  // namespace capsule

#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "corvel_streams/receive_buffer.h"
#include "corvel_streams/send_buffer.h"
#include "corvel_wire/frame.h"

namespace corvel_streams {

using corvel_wire::StreamKind;

// The lowest bits of an id tell who opened the stream, and its kind (RFC 9000 section 2.1).
constexpr bool is_opened_by_server(std::uint64_t id) { return id & 1; }
constexpr StreamKind kind_of(std::uint64_t id) {
  return id & 2 ? StreamKind::uni : StreamKind::bidi;
}

enum class QueueName : std::uint8_t { readable, writable, flushable };

// Stays where it is made: the queues point at it.
struct Stream {
  bool is_writable() const { return !send.is_finished() && send.capacity() > send_lowat; }
  bool is_complete() const {
    if (kind_of(id) == StreamKind::bidi) return recv.is_finished() && send.is_complete();
    return local ? send.is_complete() : recv.is_finished();
  }

  const std::uint64_t id;
  const bool local;
  ReceiveBuffer recv;
  SendBuffer send;
  std::size_t send_lowat = 1;               // the room that the application waits for
  std::optional<std::uint64_t> blocked_at;  // the limit that STREAM_DATA_BLOCKED has named
  // RFC 9218. Only StreamMap::set_priority changes them.
  std::uint8_t urgency = 127;
  bool incremental = true;

  struct Link {
    Stream* previous = nullptr;
    Stream* next = nullptr;
    bool linked = false;
  };
  std::array<Link, 3> links{};  // by QueueName
};

// Streams in the order in which they are served: by urgency; then those that are not incremental,
// by id; then the incremental ones in turn. A list, searched from the back, where nearly every
// stream belongs.
class StreamQueue {
 public:
  explicit StreamQueue(QueueName name) : index_(static_cast<std::size_t>(name)) {}

  bool empty() const { return !first_; }
  Stream* first() const { return first_; }
  Stream* after(const Stream& stream) const { return stream.links[index_].next; }
  bool contains(const Stream& stream) const { return stream.links[index_].linked; }

  // Inserting a member again does nothing, and neither does removing a stream that is not in here.
  void insert(Stream& stream);
  void remove(Stream& stream);
  void set(Stream& stream, bool member) { member ? insert(stream) : remove(stream); }
  // Inserts the stream; an incremental one behind the others of its urgency, wherever it stood.
  void requeue(Stream& stream);

 private:
  std::size_t index_;
  Stream* first_ = nullptr;
  Stream* last_ = nullptr;
};

}  // namespace corvel_streams

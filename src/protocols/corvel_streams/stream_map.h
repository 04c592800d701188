#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <unordered_map>

#include "corvel_streams/stream.h"
#include "corvel_wire/transport_params.h"

namespace corvel_streams {

// How many streams of one kind each side has opened and may open (RFC 9000 section 4.6).
struct StreamCounts {
  std::uint64_t local_opened = 0;
  std::uint64_t peer_limit = 0;                    // for this end
  std::optional<std::uint64_t> refused_at_limit;   // for STREAMS_BLOCKED
  std::optional<std::uint64_t> reported_at_limit;  // by STREAMS_BLOCKED

  std::uint64_t peer_opened = 0;
  std::uint64_t initial_local_limit = 0;  // for the peer
  std::uint64_t local_limit = 0;
  std::uint64_t local_limit_next = 0;  // one more for each of its streams that is over
  bool max_streams_lost = false;

  bool should_send_max_streams() const {
    return max_streams_lost || (local_limit_next != local_limit &&
                                local_limit - peer_opened <= initial_local_limit / 2);
  }
  bool should_send_streams_blocked() const { return refused_at_limit > reported_at_limit; }
};

// The streams of a connection that are open, the ids of those that are over, and the limits on
// both.
class StreamMap {
 public:
  StreamMap(BlockPool& pool, bool is_server, const corvel_wire::TransportParams& local,
            std::uint64_t stream_window_cap);
  StreamMap(const StreamMap&) = delete;

  void set_peer_params(const corvel_wire::TransportParams& peer);

  bool is_local(std::uint64_t id) const { return is_opened_by_server(id) == is_server_; }
  bool can_send(std::uint64_t id) const { return kind_of(id) == StreamKind::bidi || is_local(id); }
  bool can_receive(std::uint64_t id) const {
    return kind_of(id) == StreamKind::bidi || !is_local(id);
  }

  Stream* get(std::uint64_t id);
  const Stream* get(std::uint64_t id) const;
  // `local` says who asks: the application or a frame. `Done` for a stream that is over.
  Result<Stream*> get_or_create(std::uint64_t id, bool local);
  // Forgets the stream if it is complete and the application has read all of it.
  void collect_if_over(Stream& stream);
  bool is_collected(std::uint64_t id) const { return collected_[id % 4].contains(id / 4); }
  std::uint64_t collected_count() const { return collected_count_; }
  const std::unordered_map<std::uint64_t, Stream>& all() const { return streams_; }

  void set_priority(Stream& stream, std::uint8_t urgency, bool incremental);

  StreamCounts& counts(StreamKind kind) { return counts_[static_cast<std::size_t>(kind)]; }
  const StreamCounts& counts(StreamKind kind) const {
    return counts_[static_cast<std::size_t>(kind)];
  }

  StreamQueue readable{QueueName::readable};
  StreamQueue writable{QueueName::writable};
  StreamQueue flushable{QueueName::flushable};

 private:
  // The flow-control credit that an endpoint grants at first to the streams that it receives on.
  struct InitialCredit {
    explicit InitialCredit(const corvel_wire::TransportParams& params = {});
    std::uint64_t of(StreamKind kind, bool opened_by_it) const;

    std::uint64_t bidi_local, bidi_remote, uni;
  };

  BlockPool& pool_;
  bool is_server_;
  std::uint64_t stream_window_cap_;
  InitialCredit granted_;
  InitialCredit received_;
  std::array<StreamCounts, 2> counts_;
  std::unordered_map<std::uint64_t, Stream> streams_;
  // Finished streams, by the two low bits of the id. The holes are open or skipped streams.
  std::array<corvel_wire::RangeSet, 4> collected_;
  std::uint64_t collected_count_ = 0;
};

}  // namespace corvel_streams

/*
 * Owns the streams of a connection from opening to removal. get_or_create() checks an id against
 * the limits and gives the new stream its initial credits, set_peer_params() raises those of
 * streams that already exist, and collect_if_over() erases a finished stream but remembers its id,
 * so that it is not opened again. The three queues point at streams in the map, so removal and
 * changes of priority have to update them.
 */
#include "corvel_streams/stream_map.h"

#include <algorithm>

namespace corvel_streams {

using corvel_wire::TransportParams;

StreamMap::InitialCredit::InitialCredit(const TransportParams& params)
    : bidi_local(params.initial_max_stream_data_bidi_local),
      bidi_remote(params.initial_max_stream_data_bidi_remote),
      uni(params.initial_max_stream_data_uni) {}

std::uint64_t StreamMap::InitialCredit::of(StreamKind kind, bool opened_by_it) const {
  // The endpoint that opens a unidirectional stream receives nothing on it, so it grants no
  // credit.
  if (kind == StreamKind::uni) return opened_by_it ? 0 : uni;
  return opened_by_it ? bidi_local : bidi_remote;
}

StreamMap::StreamMap(BlockPool& pool, bool is_server, const TransportParams& local,
                     std::uint64_t stream_window_cap)
    : pool_(pool), is_server_(is_server), stream_window_cap_(stream_window_cap), granted_(local) {
  for (auto [kind, limit] : {std::pair{StreamKind::bidi, local.initial_max_streams_bidi},
                             std::pair{StreamKind::uni, local.initial_max_streams_uni}}) {
    counts(kind) = {.initial_local_limit = limit, .local_limit = limit, .local_limit_next = limit};
  }
}

void StreamMap::set_peer_params(const TransportParams& peer) {
  received_ = InitialCredit(peer);
  auto raise = [](std::uint64_t& limit, std::uint64_t to) { limit = std::max(limit, to); };
  raise(counts(StreamKind::bidi).peer_limit, peer.initial_max_streams_bidi);
  raise(counts(StreamKind::uni).peer_limit, peer.initial_max_streams_uni);
  // Streams of early data began with the limits of the connection before.
  for (auto& [id, stream] : streams_) {
    // These parameters are the peer's, so the view is reversed: a bidirectional stream opened here
    // gets the peer's bidi_remote.
    stream.send.raise_limit(received_.of(kind_of(id), !stream.local));
    if (stream.is_writable()) writable.insert(stream);
  }
}

Stream* StreamMap::get(std::uint64_t id) {
  const auto found = streams_.find(id);
  return found == streams_.end() ? nullptr : &found->second;
}

const Stream* StreamMap::get(std::uint64_t id) const {
  return const_cast<StreamMap*>(this)->get(id);
}

Result<Stream*> StreamMap::get_or_create(std::uint64_t id, bool local) {
  if (Stream* stream = get(id)) return stream;
  if (is_collected(id)) return fail(Error::Done);
  if (local != is_local(id)) return fail(Error::InvalidStreamState, id);

  const StreamKind kind = kind_of(id);
  StreamCounts& count = counts(kind);
  // Id 9 has index 2 among those of its kind and opener, so it needs a limit of at least 3. The
  // opened count then becomes 3, which takes in indexes 0 and 1 even if they were skipped.
  if (id / 4 >= (local ? count.peer_limit : count.local_limit)) return fail(Error::StreamLimit);
  std::uint64_t& opened = local ? count.local_opened : count.peer_opened;
  opened = std::max(opened, id / 4 + 1);

  Stream& stream =
      streams_
          .try_emplace(id, Stream{.id = id,
                                  .local = local,
                                  .recv{pool_, granted_.of(kind, local), stream_window_cap_},
                                  .send{pool_, received_.of(kind, !local)}})
          .first->second;
  if (stream.is_writable()) writable.insert(stream);
  return &stream;
}

void StreamMap::collect_if_over(Stream& stream) {
  // A complete stream may still have its end or a reset to tell the application, so it stays until
  // that has been read.
  if (!stream.is_complete() || stream.recv.is_ready()) return;
  const std::uint64_t id = stream.id;
  if (!stream.local) {
    std::uint64_t& next = counts(kind_of(id)).local_limit_next;
    if (next < corvel_wire::max_stream_count) ++next;
  }
  for (StreamQueue* queue : {&readable, &writable, &flushable}) queue->remove(stream);
  collected_[id % 4].insert({id / 4, id / 4 + 1});
  ++collected_count_;
  // This ends the life of `stream`, for the caller too. The queues hold plain pointers, so it had
  // to leave them first.
  streams_.erase(id);
}

void StreamMap::set_priority(Stream& stream, std::uint8_t urgency, bool incremental) {
  if (stream.urgency == urgency && stream.incremental == incremental) return;
  stream.urgency = urgency;
  stream.incremental = incremental;
  // The place in a queue is chosen at insertion, so a member has to be taken out and put back to
  // follow its new priority.
  for (StreamQueue* queue : {&readable, &writable, &flushable}) {
    if (!queue->contains(stream)) continue;
    queue->remove(stream);
    queue->insert(stream);
  }
}

}  // namespace corvel_streams

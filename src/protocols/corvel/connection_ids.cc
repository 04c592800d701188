/*
 * Tracks which connection ids are valid in each direction: SourceIds for those the peer may send
 * to, DestinationIds for those this end sends to. Both keep their entries in rising sequence order
 * and a retire_prior_to_ below which ids are on their way out. Frames that are owed wait in a set
 * of sequence numbers. place_frames() drops a number once the sink takes its frame, and a loss
 * report puts it back.
 */
#include "corvel/connection_ids.h"

#include <algorithm>

namespace corvel {

namespace frame = corvel_wire::frame;

namespace {

template <class Predicate>
const IdEntry* first_where(const std::vector<IdEntry>& entries, Predicate predicate) {
  const auto found = std::ranges::find_if(entries, predicate);
  return found == entries.end() ? nullptr : &*found;
}

}  // namespace

const IdEntry* SourceIds::get(std::optional<std::uint64_t> sequence) const {
  return first_where(entries_, [&](const IdEntry& entry) { return entry.sequence == sequence; });
}

const IdEntry* SourceIds::find(Bytes id) const {
  return first_where(entries_, [&](const IdEntry& entry) { return entry.id.equals(id); });
}

const IdEntry* SourceIds::lowest_usable() const {
  return first_where(entries_,
                     [&](const IdEntry& entry) { return entry.sequence >= retire_prior_to_; });
}

Result<std::uint64_t> SourceIds::issue(const ConnectionId& id, const ResetToken& token,
                                       bool retire_if_needed) {
  // A short header does not tell the size of its id.
  if (id.empty() || id.size() != entries_.front().id.size()) return fail(Error::InvalidState);
  if (const IdEntry* known = find(id.bytes())) {
    if (known->reset_token != token) return fail(Error::InvalidState);
    return known->sequence;
  }
  if (entries_.size() >= limit_) {
    // Ids the peer was asked to retire stay valid until it does, so the vector may outgrow the
    // limit: with a limit of 2 a third id is let in, a fourth is not.
    if (!retire_if_needed || entries_.size() >= 2 * limit_ - 1) return fail(Error::IdLimit);
    const IdEntry* oldest = lowest_usable();
    if (!oldest) return fail(Error::InvalidState);
    retire_prior_to_ = oldest->sequence + 1;
  }
  entries_.push_back({id, next_sequence_, token});
  to_advertise_.insert(next_sequence_);
  return next_sequence_++;
}

Result<> SourceIds::retire(std::uint64_t sequence, Bytes packet_dcid) {
  if (entries_.front().id.empty() || sequence >= next_sequence_) return fail(Error::InvalidState);
  const IdEntry* entry = get(sequence);
  if (!entry) return {};  // the frame was sent twice
  if (entries_.size() == 1) return fail(Error::OutOfIdentifiers);
  if (entry->id.equals(packet_dcid)) return fail(Error::InvalidState);

  // The id is copied out first because `entry` points into the vector that is erased from below.
  retired_.push_back(entry->id);
  to_advertise_.erase(sequence);
  entries_.erase(entries_.begin() + (entry - entries_.data()));
  const IdEntry* oldest = lowest_usable();
  if (!oldest) return fail(Error::InvalidState);
  retire_prior_to_ = oldest->sequence;
  return {};
}

std::optional<ConnectionId> SourceIds::pop_retired() {
  if (retired_.empty()) return std::nullopt;
  const ConnectionId id = retired_.front();
  retired_.erase(retired_.begin());
  return id;
}

void SourceIds::place_frames(corvel_wire::FrameSink& sink) {
  std::erase_if(to_advertise_, [&](std::uint64_t sequence) {
    // The lookup cannot fail: retire() removes the number from this set along with the entry, and
    // on_advertisement_lost() adds none without one.
    const IdEntry& entry = *get(sequence);
    // A frame may not ask to retire beyond its own sequence. If 1 is resent after the threshold
    // rose to 2, it carries 1.
    return sink.place(frame::NewConnectionId{sequence, std::min(retire_prior_to_, sequence),
                                             entry.id, *entry.reset_token});
  });
}

void SourceIds::on_advertisement_lost(std::uint64_t sequence) {
  if (get(sequence)) to_advertise_.insert(sequence);
}

const IdEntry* DestinationIds::get(std::optional<std::uint64_t> sequence) const {
  return first_where(entries_, [&](const IdEntry& entry) { return entry.sequence == sequence; });
}

void DestinationIds::set_initial_reset_token(const ResetToken& token) {
  if (entries_.front().sequence == 0) entries_.front().reset_token = token;
}

Result<> DestinationIds::on_frame(const frame::NewConnectionId& frame) {
  if (entries_.front().id.empty()) return fail(Error::InvalidState);
  // Matching on either field catches an id reused under another number and a number reused for
  // another id. Only an exact repeat passes.
  const IdEntry* known = first_where(entries_, [&](const IdEntry& entry) {
    return entry.id == frame.id || entry.sequence == frame.sequence;
  });
  if (known) {
    const bool is_repeated = known->id == frame.id && known->sequence == frame.sequence &&
                             known->reset_token == frame.reset_token;
    return is_repeated ? Result<>() : fail(Error::InvalidFrame);
  }
  if (frame.retire_prior_to > frame.sequence) return fail(Error::InvalidFrame);
  if (frame.sequence < retire_prior_to_) return queue_retirement(frame.sequence);

  // Keeps the first failure while the remaining outdated entries are still erased.
  Result<> result;
  retire_prior_to_ = std::max(retire_prior_to_, frame.retire_prior_to);
  std::erase_if(entries_, [&](const IdEntry& entry) {
    if (entry.sequence >= retire_prior_to_) return false;
    if (result) result = queue_retirement(entry.sequence);
    return true;
  });
  // Checked after the erasure, so a frame can bring its own room. With a limit of 2 and ids 0 and
  // 1 held, sequence 2 fits if it retires those before 1.
  if (entries_.size() >= limit_) return fail(Error::IdLimit);
  entries_.insert(std::ranges::upper_bound(entries_, frame.sequence, {}, &IdEntry::sequence),
                  {frame.id, frame.sequence, frame.reset_token});
  return result;
}

// A peer could otherwise make them faster than a congested path lets us retire them.
Result<> DestinationIds::queue_retirement(std::uint64_t sequence) {
  // A number already queued takes no new room, so it passes even when the set is full.
  if (!to_retire_.contains(sequence) && to_retire_.size() >= 3 * limit_)
    return fail(Error::IdLimit);
  to_retire_.insert(sequence);
  return {};
}

void DestinationIds::place_frames(corvel_wire::FrameSink& sink) {
  std::erase_if(to_retire_, [&](std::uint64_t sequence) {
    return sink.place(frame::RetireConnectionId{sequence});
  });
}

}  // namespace corvel

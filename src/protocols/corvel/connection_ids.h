#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <vector>

#include "corvel/vocabulary.h"
#include "corvel_wire/frame.h"

namespace corvel {

struct IdEntry {
  ConnectionId id;
  std::uint64_t sequence = 0;
  std::optional<ResetToken> reset_token;
};

// The ids that this end has issued, to which the peer sends (RFC 9000 section 5.1). Never none.
class SourceIds {
 public:
  SourceIds(const ConnectionId& first, const std::optional<ResetToken>& token)
      : entries_{{first, 0, token}} {}

  const std::vector<IdEntry>& entries() const { return entries_; }  // the oldest first
  const IdEntry* get(std::optional<std::uint64_t> sequence) const;
  const IdEntry* find(Bytes id) const;

  // How many ids the peer can hold.
  std::uint64_t limit() const { return limit_; }
  void set_limit(std::uint64_t limit) { limit_ = limit; }

  Result<std::uint64_t> issue(const ConnectionId& id, const ResetToken& token,
                              bool retire_if_needed);
  // `packet_dcid` is where the packet with the RETIRE_CONNECTION_ID was sent.
  Result<> retire(std::uint64_t sequence, Bytes packet_dcid);
  std::optional<ConnectionId> pop_retired();

  bool has_frames() const { return !to_advertise_.empty(); }
  void place_frames(corvel_wire::FrameSink& sink);
  void on_advertisement_lost(std::uint64_t sequence);

 private:
  const IdEntry* lowest_usable() const;

  std::vector<IdEntry> entries_;
  std::uint64_t limit_ = 2;
  std::uint64_t next_sequence_ = 1;
  std::uint64_t retire_prior_to_ = 0;
  std::set<std::uint64_t> to_advertise_;
  std::vector<ConnectionId> retired_;  // until the application takes them
};

// The ids that the peer has issued, to which this end sends. Never none.
class DestinationIds {
 public:
  // `limit` is the active_connection_id_limit that this end announces.
  explicit DestinationIds(std::uint64_t limit) : entries_(1), limit_(limit) {}

  const std::vector<IdEntry>& entries() const { return entries_; }
  const IdEntry* get(std::optional<std::uint64_t> sequence) const;

  // The id of the handshake, in place of all.
  void set_initial(const ConnectionId& id) { entries_ = {{.id = id}}; }
  void set_initial_reset_token(const ResetToken& token);
  Result<> on_frame(const corvel_wire::frame::NewConnectionId& frame);

  bool has_frames() const { return !to_retire_.empty(); }
  void place_frames(corvel_wire::FrameSink& sink);
  void on_retirement_lost(std::uint64_t sequence) { to_retire_.insert(sequence); }

 private:
  Result<> queue_retirement(std::uint64_t sequence);

  std::vector<IdEntry> entries_;
  std::uint64_t limit_;
  std::uint64_t retire_prior_to_ = 0;
  std::set<std::uint64_t> to_retire_;
};

}  // namespace corvel

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "corvel/config.h"
#include "corvel/pmtud.h"
#include "corvel/statistics.h"
#include "corvel_recovery/recovery.h"
#include "corvel_wire/frame.h"
#include "ip/socket_address.h"

namespace corvel {

using corvel_wire::ChallengeData;

// Proves that the peer receives what is sent on a path (RFC 9000 section 8.2).
//
//   Untested        a challenge is sent                    -> Validating
//   Validating      it is answered                         -> ValidatingMtu
//   ValidatingMtu   one that was sent in 1200 bytes is     -> Validated
//   any             three rounds of challenges go unanswered -> Failed
class PathValidation {
 public:
  explicit PathValidation(PathValidationState state) : state_(state) {}

  PathValidationState state() const { return state_; }
  bool is_validated() const { return state_ == PathValidationState::Validated; }
  bool has_failed() const { return state_ == PathValidationState::Failed; }

  void request() { requested_ = true; }
  bool is_requested() const { return requested_; }
  void on_challenge_sent(const ChallengeData& data, std::size_t packet_size, Instant deadline);
  // False for the answer to no challenge of this path.
  bool on_response(const ChallengeData& data);

  // A timer of its own: when the answer is what gets lost, loss detection notices nothing.
  Instant timer() const { return deadline_; }
  // The next challenge may find no room, so its round ends at `deadline` even if it is never sent.
  void on_timeout(bool can_send, Instant deadline);

 private:
  struct Challenge {
    ChallengeData data;
    std::size_t packet_size;
  };

  PathValidationState state_;
  bool requested_ = false;
  std::vector<Challenge> unanswered_;
  Instant deadline_ = corvel_recovery::never;
  std::size_t lost_rounds_ = 0;
};

// A pair of addresses, and all that QUIC keeps for each.
struct Path {
  // The length of a frame is written in two bytes.
  static constexpr std::size_t max_packet_size = 16383;

  Path(const ip::SocketAddress& local, const ip::SocketAddress& peer, const Config& config,
       const std::string& trace_id, PathValidationState state);

  bool is_active() const { return active && dcid_seq && !validation.has_failed(); }
  bool is_usable() const { return is_active() || (validation.is_validated() && dcid_seq); }
  bool needs_probing() const { return !challenges_to_answer.empty() || validation.is_requested(); }

  void apply_peer_params(const TransportParams& peer);
  // To be called when `pmtud` has learnt something.
  void on_mtu_changed() { recovery.set_max_datagram_size(pmtud->expected_mtu()); }
  // The largest datagram other than a probe.
  std::size_t mtu() const { return pmtud ? pmtud->current_mtu() : recovery.max_datagram_size(); }
  // How much of `size` the anti-amplification limit allows (RFC 9000 section 8.1).
  std::size_t allowed(std::size_t size) const {
    return peer_address_verified ? size : std::min(size, amplification_budget);
  }

  Instant timer() const;
  PathStatistics stats(Instant now) const;
  std::string addresses_text() const;

  ip::SocketAddress local_addr;
  ip::SocketAddress peer_addr;
  std::size_t id = 0;  // for the log
  std::optional<std::uint64_t> scid_seq;
  std::optional<std::uint64_t> dcid_seq;
  bool active = false;
  bool migration_pending = false;  // active before it was validated

  corvel_recovery::Recovery recovery;
  std::optional<Pmtud> pmtud;
  PathValidation validation;
  std::vector<ChallengeData> challenges_to_answer;
  bool ack_eliciting_requested = false;

  bool peer_address_verified = false;  // always for a client
  std::size_t amplification_budget = 0;

  Traffic traffic;
  std::uint64_t pto_count = 0;
};

}  // namespace corvel

/*
 * Keeps the state of one network path: whether the peer has proved to receive on it, how large its
 * datagrams may be, and when it next needs attention. Validation runs in rounds: a sent challenge
 * sets a deadline, and either an answer clears it or a timeout asks for another round until the
 * path fails. Path joins this with recovery and the optional MTU discovery, merges their timers
 * into one and gathers their figures for the statistics.
 */
#include "corvel/path.h"

#include <algorithm>

namespace corvel {

using State = PathValidationState;

void PathValidation::on_challenge_sent(const ChallengeData& data, std::size_t packet_size,
                                       Instant deadline) {
  // Relies on the order of the enumerators: a repeated challenge must not take ValidatingMtu back
  // to Validating.
  state_ = std::max(state_, State::Validating);
  requested_ = false;
  unanswered_.push_back({data, packet_size});
  deadline_ = deadline;
}

bool PathValidation::on_response(const ChallengeData& data) {
  const auto answered = std::ranges::find(unanswered_, data, &Challenge::data);
  if (answered == unanswered_.end()) return false;
  state_ = std::max(
      state_, answered->packet_size >= min_datagram_size ? State::Validated : State::ValidatingMtu);
  // An answer to a challenge from a packet below min_datagram_size proves the address but not the
  // size, so another challenge is asked for. Later answers to the dropped challenges return false.
  requested_ = !is_validated();
  unanswered_.clear();
  deadline_ = corvel_recovery::never;
  lost_rounds_ = 0;
  return true;
}

// An answer that is merely late still counts.
void PathValidation::on_timeout(bool can_send, Instant deadline) {
  // The first and second timeouts ask for a new challenge, the third fails the path. If nothing
  // can be sent, the first one fails it already.
  requested_ = ++lost_rounds_ < 3 && can_send;
  deadline_ = requested_ ? deadline : corvel_recovery::never;
  if (requested_) return;
  state_ = State::Failed;
  unanswered_.clear();
}

Path::Path(const ip::SocketAddress& local, const ip::SocketAddress& peer, const Config& config,
           const std::string& trace_id, State state)
    : local_addr(local),
      peer_addr(peer),
      recovery(config.recovery, std::min(config.max_send_udp_payload_size(), max_packet_size),
               trace_id),
      validation(state) {
  if (!config.pmtu_discovery) return;
  // The search also stays within what this end accepts itself, but that bound is not taken below
  // min_datagram_size.
  const auto received = std::max<std::uint64_t>(
      config.local_transport_params().max_udp_payload_size, min_datagram_size);
  pmtud.emplace(std::min<std::uint64_t>(recovery.max_datagram_size(), received),
                config.pmtud_max_probes, config.pmtud_raise_interval);
  on_mtu_changed();
}

void Path::apply_peer_params(const TransportParams& peer) {
  recovery.set_max_ack_delay(std::chrono::milliseconds(peer.max_ack_delay));
  recovery.set_max_datagram_size(
      std::min<std::uint64_t>(recovery.max_datagram_size(), peer.max_udp_payload_size));
  if (pmtud) pmtud->limit_to(peer.max_udp_payload_size);
}

Instant Path::timer() const {
  return std::min(
      {recovery.loss_timer(), validation.timer(), pmtud ? pmtud->timer() : corvel_recovery::never});
}

PathStatistics Path::stats(Instant now) const {
  const auto& rtt = recovery.rtt();
  const auto report = recovery.controller().report(now);
  PathStatistics stats;
  static_cast<Traffic&>(stats) = traffic;
  stats.local_addr = local_addr;
  stats.peer_addr = peer_addr;
  stats.validation_state = validation.state();
  stats.active = active;
  stats.pto_count = pto_count;
  stats.smoothed_rtt = rtt.smoothed_rtt;
  stats.rtt_variation = rtt.rttvar;
  // Until a sample exists there is no minimum to read, and both fields keep their defaults.
  if (rtt.first_sample_taken) {
    stats.min_rtt = rtt.min_rtt.value();
    stats.max_rtt = rtt.max_rtt;
  }
  stats.congestion_window = recovery.controller().window();
  stats.bytes_in_flight_duration = recovery.in_flight().duration();
  stats.pmtu = mtu();
  if (pmtud) stats.settled_pmtu = pmtud->settled_pmtu();
  stats.delivery_rate = report.delivery_rate;
  stats.max_bandwidth = report.max_bandwidth;
  stats.pacing_rate = report.pacing_rate.value_or(0);
  stats.startup_exit = report.startup_exit;
  return stats;
}

std::string Path::addresses_text() const {
  if (local_addr.address.is_unspecified() || peer_addr.address.is_unspecified()) return "";
  return "src:" + local_addr.to_text() + " dst:" + peer_addr.to_text();
}

}  // namespace corvel

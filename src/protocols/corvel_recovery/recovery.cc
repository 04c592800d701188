/*
 * Keeps the record of sent packets for each packet number space and decides which have arrived,
 * which are lost and when to probe. An acknowledgement marks packets, updates the round-trip time,
 * looks for losses and then informs the controller once about both. The single loss timer leads
 * either to the same search for losses or to probes. Frames to be sent again are handed back
 * through `Outcome`, while all spaces share the bytes in flight, the round-trip time and the probe
 * count.
 */
#include "corvel_recovery/recovery.h"

#include <fmt/core.h>

#include <algorithm>
#include <limits>

#include "corvel_recovery/bbr2.h"
#include "corvel_recovery/window_controller.h"
#include "events/log.h"
#include "timing/duration.h"

namespace corvel_recovery {

using corvel_wire::epochs;
using corvel_wire::Range;
using State = SentPacket::State;

namespace {

constexpr const char* log_target = "corvel::recovery";
// Caps how far spurious losses can raise the packet threshold, so that heavy reordering does not
// switch off loss detection by number.
constexpr std::uint64_t max_packet_threshold = 20;
constexpr std::uint32_t max_loss_probes = 2;
// After this many packets in a row that call for no acknowledgement, `should_elicit_ack` asks for
// one that does; otherwise the records could not be settled.
constexpr std::size_t max_outstanding_non_ack_eliciting = 24;
constexpr std::size_t max_idle_records = 1024;

std::unique_ptr<CongestionController> make_controller(const Settings& settings, std::size_t size) {
  switch (settings.cc_algorithm) {
    case CongestionAlgorithm::Reno:
      return make_reno(settings, size);
    case CongestionAlgorithm::CwndMax:
      return make_cwnd_max(settings, size);
    case CongestionAlgorithm::Bbr2Gcongestion:
      return make_bbr2(settings, size);
    case CongestionAlgorithm::Cubic:
      break;
  }
  // Outside the switch, so that a value that matches no case also gets a controller.
  return make_cubic(settings, size);
}

// Doubles `count` times, but stays short enough to be added to a time.
Duration backed_off(Duration duration, std::uint32_t count) {
  constexpr Duration longest = std::chrono::years(1);
  count = std::min<std::uint32_t>(count, 32);
  // Compares with the limit shifted down, because shifting the duration up first could overflow.
  // With a count of 3, 300 ms becomes 2400 ms.
  return duration.count() > longest.count() >> count ? longest
                                                     : Duration(duration.count() << count);
}

void copy_frames(const SentPackets& packets, const SentPacket& packet, std::vector<SentFrame>& to) {
  for (std::size_t i = 0; i < packet.frame_count; ++i) to.push_back(packets.frame(packet, i));
}

}  // namespace

// Leaves `epoch` alone, as the methods that fill an outcome set it first.
void Outcome::clear() {
  acked_frames.clear();
  lost_frames.clear();
  acked_bytes = largest_acked_packet = lost_packets = lost_bytes = spurious_losses = 0;
}

// Members are initialised in the order of their declaration, so `is_bbr_` must be declared before
// the two flags that read it.
Recovery::Recovery(const Settings& settings, std::size_t max_datagram_size, std::string trace_id)
    : trace_id_(std::move(trace_id)),
      is_bbr_(settings.cc_algorithm == CongestionAlgorithm::Bbr2Gcongestion),
      relaxed_loss_threshold_(is_bbr_ && settings.enable_relaxed_loss_threshold),
      dates_packets_at_release_(is_bbr_ && !settings.custom_bbr_params.time_sent_set_to_now),
      max_datagram_size_(max_datagram_size),
      controller_(make_controller(settings, max_datagram_size)),
      rtt_(settings.initial_rtt) {}

std::size_t Recovery::cwnd_available() const {
  for (const Space& space : spaces_) {
    // Probes must leave even when the window is full, or a lost tail could block the connection,
    // so one pending probe in any space lifts the limit.
    if (space.loss_probes > 0) return std::numeric_limits<std::size_t>::max();
  }
  return free_window();
}

bool Recovery::should_elicit_ack(Epoch epoch) const {
  return owes_probe(epoch) || outstanding_non_ack_eliciting_ >= max_outstanding_non_ack_eliciting;
}

void Recovery::set_max_datagram_size(std::size_t size) {
  if (std::exchange(max_datagram_size_, size) != size) controller_->set_max_datagram_size(size);
}

void Recovery::on_packet_sent(Epoch epoch, const SentPacket& packet,
                              std::span<const SentFrame> frames, HandshakeStatus status,
                              Instant now) {
  Space& space = spaces_[epoch];
  // No window limits these, so a peer that asks for them and acknowledges nothing could fill the
  // memory. Nothing depends on their fate.
  if (!packet.in_flight() && space.packets.size() > space.in_flight_count + max_idle_records) {
    ++outstanding_non_ack_eliciting_;
    return;
  }
  SentPacket& sent = space.packets.add(packet, frames);
  sent.time_sent = now;
  if (dates_packets_at_release_) {
    // A paced packet leaves later than it is handed over. Dating it at its release keeps the wait
    // out of the round-trip time.
    sent.time_sent = std::max(now, controller_->release_time().value_or(now));
  }
  // Comes before the packet is added to the bytes in flight: `Cubic` takes zero here as the sign
  // that the path was idle.
  controller_->on_packet_sent(sent, in_flight_.bytes());

  if (sent.in_flight()) {
    outstanding_non_ack_eliciting_ = 0;
    space.last_ack_eliciting_time = sent.time_sent;
    ++space.in_flight_count;
    in_flight_.add(sent.size, now);
    set_loss_timer(status, now);
  } else {
    ++outstanding_non_ack_eliciting_;
  }
  LOG_TRACE_TO(log_target, "{} {}", trace_id_, *this);
}

void Recovery::on_ack_received(Epoch epoch, std::span<const Range> ranges, Duration ack_delay,
                               HandshakeStatus status, Instant now, Outcome& outcome) {
  Space& space = spaces_[epoch];
  outcome.epoch = epoch;
  // Also handles packets that were declared lost too early, so an acknowledgement can have an
  // effect even if the next line returns.
  mark_acked(space, ranges, outcome);
  if (newly_acked_.empty()) return;

  // Takes the bytes in flight before anything is subtracted; `inform_controller` adds the later
  // figure.
  Feedback feedback{.now = now, .prior_bytes_in_flight = in_flight_.bytes()};
  for (const SentPacket* packet : newly_acked_) {
    feedback.acked_bytes += packet->size;
    outcome.largest_acked_packet = std::max(outcome.largest_acked_packet, packet->size);
  }
  in_flight_.subtract(feedback.acked_bytes, now);
  outcome.acked_bytes += feedback.acked_bytes;

  const SentPacket& latest = *newly_acked_.back();
  // Only an acknowledgement that reaches the largest number gives a sample. One that fills an
  // older gap may have been delayed by reordering.
  feedback.rtt_updated = latest.number >= space.largest_acked && feedback.acked_bytes > 0;
  space.largest_acked = std::max(space.largest_acked, latest.number);
  if (feedback.rtt_updated) {
    // A packet dated at its release can carry a time after `now`, which would make the sample
    // negative.
    const Duration sample = std::max(now - latest.time_sent, Duration::zero());
    rtt_.update_rtt(sample, ack_delay, now, status.confirmed);
  }

  // Needs the new `largest_acked` and the new round-trip time, since both decide what counts as
  // lost.
  detect_lost_packets(epoch, now, outcome);
  inform_controller(feedback);
  // A client's probes may be acknowledged although the handshake hangs, since the server's larger
  // packets are lost. They must become rarer all the same (RFC 9002 section 6.2.1).
  if (status.peer_address_validated) pto_count_ = 0;
  set_loss_timer(status, now);
  // `newly_acked_` and `newly_lost_` point into this store, so the removal has to follow the
  // controller's turn.
  space.packets.remove_settled(is_bbr_ ? now : now - rtt_.smoothed_rtt);
}

// Ranges must be ascending and exclude their end, since the last range is taken as the highest and
// the last packet found as the latest. A packet that is already acknowledged matches neither
// branch, so repeated ranges have no further effect.
void Recovery::mark_acked(Space& space, std::span<const Range> ranges, Outcome& outcome) {
  newly_acked_.clear();
  std::optional<std::uint64_t> first_spurious;
  bool undoes_reduction = false;
  for (const Range& range : ranges) {
    for (std::size_t i = space.packets.lower_bound(range.start); i < space.packets.size(); ++i) {
      SentPacket& packet = space.packets[i];
      if (packet.number >= range.end) break;
      const State before = std::exchange(packet.state, State::acknowledged);
      if (before == State::outstanding) {
        // Subtracts one for a packet in flight and zero for others.
        space.in_flight_count -= packet.in_flight();
        newly_acked_.push_back(&packet);
        copy_frames(space.packets, packet, outcome.acked_frames);
        LOG_TRACE_TO(log_target, "{} packet newly acked {}", trace_id_, packet.number);
      } else if (before == State::lost) {
        ++outcome.spurious_losses;
        if (!first_spurious) first_spurious = packet.number;
        // The loss of an MTU probe did not reduce the window, so its late arrival has nothing to
        // undo.
        undoes_reduction |= packet.in_flight() && !packet.is_pmtud_probe;
      }
    }
  }
  if (first_spurious) {
    // `largest_acked` is not yet updated here, hence the maximum. If packet 10 was declared lost
    // and the ranges now end at 16, the reordering is 6.
    on_spurious_loss(std::max(space.largest_acked + 1, ranges.back().end) - *first_spurious);
  }
  if (undoes_reduction) controller_->on_spurious_loss();
}

void Recovery::on_spurious_loss(std::uint64_t reordering) {
  if (!relaxed_loss_threshold_) {
    // With a reordering of 6 the threshold becomes at least 6, so packet 10 would now be overtaken
    // only once 16 is acknowledged.
    packet_threshold_ = std::max(*packet_threshold_, std::min(reordering, max_packet_threshold));
    time_threshold_ = 5.0 / 4;
  } else if (packet_threshold_) {
    // The relaxed mode first gives up the packet threshold entirely; from the next spurious loss
    // on, it doubles the margin in time, from 1/8 to 1/4, for example, up to 1.
    packet_threshold_.reset();
  } else {
    time_threshold_ = 1 + std::min(2 * (time_threshold_ - 1), 1.0);
  }
}

// RFC 9002 appendix A.10.
void Recovery::detect_lost_packets(Epoch epoch, Instant now, Outcome& outcome) {
  Space& space = spaces_[epoch];
  // The larger of the two times, so that a sudden rise does not look like loss: with 120 ms
  // latest, 100 ms smoothed and a threshold of 5/4, the delay is 150 ms.
  const auto scaled = std::max(rtt_.latest_rtt, rtt_.smoothed_rtt) * time_threshold_;
  const Duration loss_delay = std::max(std::chrono::duration_cast<Duration>(scaled), granularity);

  newly_lost_.clear();
  space.loss_time = never;
  for (auto i = space.packets.lower_bound(space.first_unjudged); i < space.packets.size(); ++i) {
    SentPacket& packet = space.packets[i];
    // Without a later packet acknowledged there is no evidence of loss; such packets are left to
    // the probes.
    if (packet.number > space.largest_acked) break;
    if (packet.state == State::outstanding) {
      const bool overtaken =
          packet_threshold_ && packet.number + *packet_threshold_ <= space.largest_acked;
      if (!overtaken && packet.time_sent + loss_delay > now) {
        // The first packet that is still undecided sets the timer and ends the search. It also
        // stays the starting point of the next one.
        space.loss_time = packet.time_sent + loss_delay;
        break;
      }
      declare_lost(epoch, packet, now, outcome);
    }
    // Reached only for settled packets, which later searches can then skip.
    space.first_unjudged = packet.number + 1;
  }
}

void Recovery::declare_lost(Epoch epoch, SentPacket& packet, Instant now, Outcome& outcome) {
  Space& space = spaces_[epoch];
  packet.state = State::lost;
  packet.time_lost = now;
  // Done before the return for MTU probes, so that frames in such a packet are reported as well.
  copy_frames(space.packets, packet, outcome.lost_frames);
  space.in_flight_count -= packet.in_flight();
  in_flight_.subtract(packet.size, now);
  // A packet that was too large says nothing about congestion.
  if (packet.is_pmtud_probe) return controller_->on_packet_neutered(packet.number);

  newly_lost_.push_back(&packet);
  ++outcome.lost_packets;
  outcome.lost_bytes += packet.size;
  LOG_TRACE_TO(log_target, "{} packet {} lost on epoch {}", trace_id_, packet.number,
               static_cast<int>(epoch));
}

void Recovery::inform_controller(Feedback feedback) {
  // These are views of the member vectors, which the next acknowledgement or timeout overwrites,
  // so a controller must not keep them beyond the call.
  feedback.acked = newly_acked_;
  feedback.lost = newly_lost_;
  feedback.bytes_in_flight = in_flight_.bytes();
  controller_->on_feedback(feedback, rtt_);
}

void Recovery::on_loss_detection_timeout(HandshakeStatus status, Instant now, Outcome& outcome) {
  outcome.epoch = earliest_loss_epoch();
  if (spaces_[outcome.epoch].loss_time != never) {
    const Feedback feedback{.now = now, .prior_bytes_in_flight = in_flight_.bytes()};
    // Left over from the last acknowledgement; without this the controller would count those
    // packets twice.
    newly_acked_.clear();
    detect_lost_packets(outcome.epoch, now, outcome);
    inform_controller(feedback);
  } else {
    outcome.epoch = pto_time_and_space(status, now).second;
    schedule_probes(outcome.epoch, outcome);
  }
  set_loss_timer(status, now);
  LOG_TRACE_TO(log_target, "{} {}", trace_id_, *this);
}

// The probes repeat the oldest data, whose packets stay in flight.
void Recovery::schedule_probes(Epoch epoch, Outcome& outcome) {
  Space& space = spaces_[epoch];
  // The first timeout asks for one probe and later ones for two, until `pto_count_` is reset.
  space.loss_probes = std::min(++pto_count_, max_loss_probes);
  std::size_t wanted = space.loss_probes;
  for (std::size_t i = 0; i < space.packets.size() && wanted > 0; ++i) {
    const SentPacket& packet = space.packets[i];
    if (packet.state != State::outstanding || !packet.has_data) continue;
    copy_frames(space.packets, packet, outcome.lost_frames);
    --wanted;
  }
  // Datagram frames are unreliable, so a probe does not repeat them.
  std::erase_if(outcome.lost_frames, [](const SentFrame& frame) {
    return std::holds_alternative<sent::Datagram>(frame);
  });
}

void Recovery::abandon_packets(Epoch epoch, HandshakeStatus status, Instant now, Outcome& outcome) {
  SentPackets& packets = spaces_[epoch].packets;
  outcome.epoch = epoch;
  for (std::size_t i = 0; i < packets.size(); ++i) {
    // The frames of lost packets were reported when the loss was declared; reporting them here
    // would send them twice. The copy must precede the discard, which empties the space.
    if (packets[i].state == State::outstanding)
      copy_frames(packets, packets[i], outcome.lost_frames);
  }
  on_pkt_num_space_discarded(epoch, status, now);
}

void Recovery::on_pkt_num_space_discarded(Epoch epoch, HandshakeStatus status, Instant now) {
  Space& space = spaces_[epoch];
  for (std::size_t i = 0; i < space.packets.size(); ++i) {
    const SentPacket& packet = space.packets[i];
    if (packet.state != State::outstanding) continue;
    in_flight_.subtract(packet.size, now);
    controller_->on_packet_neutered(packet.number);
  }
  // Everything else returns to its default, including pending probes and the loss time, so the
  // timer is set again below.
  space = {.largest_acked = space.largest_acked};
  pto_count_ = 0;  // the handshake has made progress (RFC 9002 appendix A.11)
  set_loss_timer(status, now);
}

Epoch Recovery::earliest_loss_epoch() const {
  // If no space has a loss time, this yields the first of `epochs`, whose time is then `never`;
  // callers test for that.
  return std::ranges::min(epochs, {}, [&](Epoch epoch) { return spaces_[epoch].loss_time; });
}

// RFC 9002 appendix A.8. Until the handshake is confirmed, the peer may lack the keys to read or
// acknowledge application data.
std::pair<Instant, Epoch> Recovery::pto_time_and_space(HandshakeStatus status, Instant now) const {
  std::pair earliest{never, Epoch::Initial};
  for (Epoch epoch : epochs) {
    const Space& space = spaces_[epoch];
    if (space.in_flight_count == 0 || (epoch == Epoch::Application && !status.confirmed)) continue;
    const Duration delay = epoch == Epoch::Application ? rtt_.max_ack_delay : Duration::zero();
    // The acknowledgement delay is backed off as well: 300 ms plus 25 ms at a count of 2 gives
    // 1300 ms after the last send.
    const Instant time = space.last_ack_eliciting_time + backed_off(pto() + delay, pto_count_);
    if (time < earliest.first) earliest = {time, epoch};
  }
  // With a validated peer and nothing eligible in flight the time stays `never`, and the timer is
  // off.
  if (earliest.first != never || status.peer_address_validated) return earliest;
  // The server may be waiting for the bytes that allow it to send.
  return {now + backed_off(pto(), pto_count_),
          status.has_handshake_keys ? Epoch::Handshake : Epoch::Initial};
}

void Recovery::set_loss_timer(HandshakeStatus status, Instant now) {
  loss_timer_ = spaces_[earliest_loss_epoch()].loss_time;
  // A loss time takes precedence even over an earlier probe time, because it can settle packets
  // without sending anything.
  if (loss_timer_ == never) loss_timer_ = pto_time_and_space(status, now).first;
}

std::string Recovery::to_debug() const {
  using timing::duration_text;
  // The time does not matter here, as only `ssthresh` is read from the report.
  const CongestionReport report = controller_->report({});
  return fmt::format(
      "timer={} latest_rtt={} srtt={} min_rtt={} rttvar={} cwnd={} ssthresh={} bytes_in_flight={}",
      loss_timer_ == never ? "none" : duration_text(loss_timer_.time_since_epoch()),
      duration_text(rtt_.latest_rtt), duration_text(rtt_.smoothed_rtt),
      duration_text(rtt_.min_rtt.value()), duration_text(rtt_.rttvar), controller_->window(),
      report.ssthresh ? std::to_string(*report.ssthresh) : "none", in_flight_.bytes());
}

}  // namespace corvel_recovery

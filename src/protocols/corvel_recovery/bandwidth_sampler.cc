/*
 * Measures the bandwidth of a path from the fate of its packets. Sending stores a record with the
 * counters of that moment; feedback takes the records out again, and acknowledged packets go
 * through sample(), which compares the counters then and now. The acknowledgement tracker then
 * judges the event as a whole, and its result decides where later intervals may begin. Packets
 * must be sent with rising numbers, because records are found by binary search.
 */
#include "corvel_recovery/bandwidth_sampler.h"

#include <algorithm>

namespace corvel_recovery {

BandwidthSampler::BandwidthSampler(const BbrParams& params)
    : overestimate_avoidance_(params.enable_overestimate_avoidance),
      choose_a0_point_fix_(params.choose_a0_point_fix),
      ack_height_(overestimate_avoidance_ ? 2.0 : 1.0) {}

void BandwidthSampler::on_packet_sent(const SentPacket& packet, std::size_t bytes_in_flight) {
  last_sent_packet_ = packet.number;
  if (!packet.has_data) return;
  total_bytes_sent_ += packet.size;

  // The time without anything in flight says nothing about the path.
  if (bytes_in_flight == 0) {
    // The packet becomes its own predecessor. Its sent_time then equals last_acked_.sent_time, so
    // sample() finds no send rate for it, and the idle time stays out of the interval.
    last_acked_ = {total_bytes_sent_, packet.time_sent, packet.time_sent};
    if (overestimate_avoidance_) {
      const AckPoint point{packet.time_sent, total_bytes_acked_};
      recent_ack_points_ = {std::nullopt, point};
      a0_candidates_.clear();
      a0_candidates_.push_back(point);
    }
  }
  const SendTimeState state{is_app_limited_, total_bytes_sent_, total_bytes_acked_,
                            bytes_in_flight + packet.size};
  entries_.push_back({packet.number, Record{packet.time_sent, packet.size, last_acked_, state}});
}

void BandwidthSampler::on_app_limited() {
  is_app_limited_ = true;
  // Packets up to this one count as sent while data was short; only the acknowledgement of a later
  // one clears the flag.
  end_of_app_limited_phase_ = last_sent_packet_;
}

// The recovery reports the fate of every packet, so every record is taken in the end.
std::optional<BandwidthSampler::Record> BandwidthSampler::take(std::uint64_t number) {
  const auto index =
      entries_.partition_point([=](const Entry& entry) { return entry.number < number; });
  if (index == entries_.size() || entries_[index].number != number) return std::nullopt;
  // The emptied entry keeps its place so that the order holds: with 4, 5 and 6 stored, taking 5
  // pops nothing, and taking 4 then pops both. Taking a number twice gives nothing.
  const auto record = std::exchange(entries_[index].record, std::nullopt);
  while (!entries_.empty() && !entries_.front().record) entries_.pop_front();
  return record;
}

EventSample BandwidthSampler::on_feedback(const Feedback& feedback, Bandwidth max_bandwidth,
                                          Bandwidth upper_bound, std::uint64_t round) {
  EventSample event;
  std::uint64_t latest = 0;
  auto note_state = [&](std::uint64_t number, const Record& record) {
    if (number < latest) return;
    latest = number;
    event.last_send_state = record.state;
  };
  for (const SentPacket* packet : feedback.lost) {
    if (const auto record = take(packet->number)) note_state(packet->number, *record);
  }
  const std::size_t acked_before = total_bytes_acked_;
  for (const SentPacket* packet : feedback.acked) {
    const auto record = take(packet->number);
    if (record && sample(packet->number, *record, feedback.now, event))
      note_state(packet->number, *record);
  }
  if (total_bytes_acked_ == acked_before) return event;

  const Bandwidth highest = std::max(max_bandwidth, event.max_bandwidth.value_or(max_bandwidth));
  const MaxAckHeightTracker::Ack ack{feedback.now, total_bytes_acked_ - acked_before, round,
                                     feedback.acked.back()->number, last_sent_packet_};
  const std::size_t extra =
      ack_height_.update(ack, std::min(upper_bound, highest), highest > max_bandwidth);
  if (overestimate_avoidance_ && extra == 0) remember_end_of_heap();
  return event;
}

bool BandwidthSampler::sample(std::uint64_t number, const Record& record, Instant now,
                              EventSample& event) {
  total_bytes_acked_ += record.size;
  last_acked_ = {record.state.total_bytes_sent, record.sent_time, now};
  if (overestimate_avoidance_)
    recent_ack_points_ = {recent_ack_points_[1], AckPoint{now, total_bytes_acked_}};
  // Before the first on_app_limited() the optional is empty and compares below every number, so
  // the first acknowledged packet ends the initial app-limited state.
  if (end_of_app_limited_phase_ < number) is_app_limited_ = false;

  const AckPoint start = interval_start(record);
  if (now <= start.time) return false;
  // If 30,000 bytes were acknowledged over 20 ms, this gives 1.5 MB per second; had they been sent
  // at 1.2 MB per second, the sample would be 1.2.
  Bandwidth bandwidth =
      Bandwidth::of(total_bytes_acked_ - start.total_bytes_acked, now - start.time);
  event.ack_rate = std::max(event.ack_rate.value_or(bandwidth), bandwidth);
  if (const LastAcked& before = record.last_acked; record.sent_time > before.sent_time) {
    const auto send_rate = Bandwidth::of(record.state.total_bytes_sent - before.total_bytes_sent,
                                         record.sent_time - before.sent_time);
    event.send_rate = std::max(event.send_rate.value_or(send_rate), send_rate);
    bandwidth = std::min(bandwidth, send_rate);
  }

  if (bandwidth > event.max_bandwidth) {
    event.max_bandwidth = bandwidth;
    event.is_app_limited = record.state.is_app_limited;
  }
  // A packet that is dated at its release may be acknowledged before it.
  if (const Duration rtt = now - record.sent_time; rtt > Duration::zero()) {
    event.rtt = std::min(event.rtt.value_or(rtt), rtt);
  }
  event.max_inflight =
      std::max(event.max_inflight, total_bytes_acked_ - record.state.total_bytes_acked);
  return true;
}

// With candidates at 1,000, 5,000 and 9,000 acknowledged bytes and a packet sent at 6,000, the
// first is dropped; the fix then chooses 5,000, and without it 9,000 is taken. Without candidates
// the interval begins at the last acknowledgement before the sending.
BandwidthSampler::AckPoint BandwidthSampler::interval_start(const Record& record) {
  const std::size_t acked_at_send = record.state.total_bytes_acked;
  if (a0_candidates_.empty()) return {record.last_acked.ack_time, acked_at_send};
  while (a0_candidates_.size() > 1 && a0_candidates_[1].total_bytes_acked <= acked_at_send) {
    a0_candidates_.pop_front();
  }
  return a0_candidates_[a0_candidates_.size() == 1 || choose_a0_point_fix_ ? 0 : 1];
}

void BandwidthSampler::remember_end_of_heap() {
  const auto& [older, newer] = recent_ack_points_;
  // The newer point exists here, since on_feedback() gets this far only after sample() has stored
  // one. With the fix, an older point from before any acknowledgement is passed over.
  const bool takes_older = older && !(choose_a0_point_fix_ && older->total_bytes_acked == 0);
  a0_candidates_.push_back(takes_older ? *older : *newer);
}

}  // namespace corvel_recovery

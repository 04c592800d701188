/*
 * Each sent packet carries a snapshot of the delivery counters, and its acknowledgement turns the
 * difference into a rate. `on_packets_acked` needs at least one packet, in ascending order, since
 * it reads the last one.
 */
#include "corvel_recovery/delivery_rate.h"

#include <algorithm>

namespace corvel_recovery {

void DeliveryRate::on_packet_sent(SentPacket& packet, std::size_t bytes_in_flight) {
  if (bytes_in_flight == 0) delivered_time_ = first_sent_time_ = packet.time_sent;
  packet.delivery = {delivered_, delivered_time_, first_sent_time_, end_of_app_limited_ != 0};
  last_sent_packet_ = packet.number;
}

void DeliveryRate::on_packets_acked(std::span<const SentPacket* const> packets, Duration min_rtt,
                                    Instant now) {
  delivered_time_ = now;
  for (const SentPacket* packet : packets) {
    delivered_ += packet->size;
    if (packet->delivery.delivered < prior_.delivered) continue;
    prior_ = packet->delivery;
    // The longer of the sending and the acknowledging time, so that neither a burst of sends nor
    // one of acknowledgements inflates the rate: 100000 bytes sent in 40 ms but acknowledged over
    // 50 ms give 2000000 bytes per second.
    interval_ = std::max(packet->time_sent - prior_.first_sent_time, now - prior_.delivered_time);
    first_sent_time_ = packet->time_sent;
  }
  if (end_of_app_limited_ < packets.back()->number) end_of_app_limited_ = 0;

  // Acknowledgements that came in a heap would show a rate that the path does not have.
  if (interval_ < min_rtt || interval_ <= Duration::zero()) return;
  const auto rate = static_cast<std::uint64_t>(static_cast<double>(delivered_ - prior_.delivered) /
                                               std::chrono::duration<double>(interval_).count());
  if (!prior_.is_app_limited || rate > bytes_per_second_) bytes_per_second_ = rate;
}

}  // namespace corvel_recovery

#pragma once

#include <cstdint>
#include <span>

#include "corvel_recovery/sent_frame.h"
#include "corvel_recovery/sent_packet.h"
#include "ring/queue.h"

namespace corvel_recovery {

// The packets of one packet-number space that a path has sent and still thinks of, ascending, with
// their frames. They leave only at the front, and adding one may move the others.
class SentPackets {
 public:
  std::size_t size() const { return packets_.size(); }
  SentPacket& operator[](std::size_t index) { return packets_[index]; }
  // The index of the first packet from `number` on.
  std::size_t lower_bound(std::uint64_t number) const {
    return packets_.partition_point(
        [=](const SentPacket& packet) { return packet.number < number; });
  }

  SentPacket& add(const SentPacket& packet, std::span<const SentFrame> frames) {
    SentPacket& added = packets_.push_back(packet);
    added.first_frame = frames_removed_ + frames_.size();
    added.frame_count = static_cast<std::uint32_t>(frames.size());
    for (const SentFrame& frame : frames) frames_.push_back(frame);
    return added;
  }

  const SentFrame& frame(const SentPacket& packet, std::size_t index) const {
    return frames_[packet.first_frame - frames_removed_ + index];
  }

  // A packet that was lost stays for a while, so that a late acknowledgement shows the mistake.
  void remove_settled(Instant lost_before) {
    while (!packets_.empty()) {
      const SentPacket& packet = packets_.front();
      if (packet.state == SentPacket::State::outstanding) return;
      if (packet.state == SentPacket::State::lost && packet.time_lost >= lost_before) return;
      for (std::uint32_t i = 0; i < packet.frame_count; ++i) frames_.pop_front();
      frames_removed_ += packet.frame_count;
      packets_.pop_front();
    }
  }

 private:
  ring::Queue<SentPacket> packets_;
  ring::Queue<SentFrame> frames_;
  std::uint64_t frames_removed_ = 0;
};

}  // namespace corvel_recovery

#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "corvel_recovery/bandwidth.h"

namespace corvel_recovery {

// How many bytes are acknowledged in heaps, beyond what the bandwidth explains: the most within the
// last ten round trips. The window must be larger by that, or the path idles between the heaps.
class MaxAckHeightTracker {
 public:
  struct Ack {
    Instant time;
    std::size_t bytes = 0;
    std::uint64_t round = 0;
    std::uint64_t last_acked_packet = 0;
    std::uint64_t last_sent_packet = 0;
  };

  // A heap lasts while it grows `threshold` times faster than the bandwidth.
  explicit MaxAckHeightTracker(double threshold) : threshold_(threshold) {}

  std::size_t max_ack_height() const { return estimates_ ? (*estimates_)[0].extra_acked : 0; }
  // Tells the excess of the heap so far.
  std::size_t update(const Ack& ack, Bandwidth estimate, bool is_new_max_bandwidth);

 private:
  struct Heap {
    std::size_t extra_acked = 0;
    std::size_t bytes_acked = 0;
    Duration time_delta{};
    std::uint64_t round = 0;

    auto operator<=>(const Heap&) const = default;
  };

  void consider(const Heap& heap);
  void reconsider(Bandwidth estimate);

  double threshold_;
  std::optional<std::array<Heap, 3>> estimates_;  // the best, and the best of the times after it
  std::optional<Instant> epoch_start_;
  std::size_t epoch_bytes_ = 0;
  std::uint64_t last_sent_before_epoch_ = 0;
};

}  // namespace corvel_recovery

/*
 * Measures how far acknowledgements run ahead of the estimated bandwidth. update() gathers them
 * into an epoch and hands any excess to consider(), which keeps three candidates so that a
 * successor is ready when the best one expires. When the bandwidth reaches a new maximum,
 * reconsider() first recomputes the kept heaps against it.
 */
#include "corvel_recovery/ack_height.h"

#include <utility>

namespace corvel_recovery {
namespace {

constexpr std::uint64_t window_rounds = 10;

}  // namespace

std::size_t MaxAckHeightTracker::update(const Ack& ack, Bandwidth estimate,
                                        bool is_new_max_bandwidth) {
  if (is_new_max_bandwidth) reconsider(estimate);

  // No heap lasts longer than a round trip.
  if (epoch_start_ && ack.last_acked_packet <= last_sent_before_epoch_) {
    const Duration elapsed = ack.time - *epoch_start_;
    const std::size_t expected = estimate.bytes_in(elapsed);
    // The bytes before this acknowledgement are tested. With a threshold of 2 and 1000 expected,
    // 2500 goes on, and 500 more give an excess of 2000; 1500 would start a new epoch.
    if (static_cast<double>(epoch_bytes_) > static_cast<double>(expected) * threshold_) {
      epoch_bytes_ += ack.bytes;
      consider({epoch_bytes_ - expected, epoch_bytes_, elapsed, ack.round});
      return epoch_bytes_ - expected;
    }
  }
  epoch_start_ = ack.time;
  epoch_bytes_ = ack.bytes;
  last_sent_before_epoch_ = ack.last_sent_packet;
  return 0;
}

// More bandwidth explains more of the heaps that were seen.
void MaxAckHeightTracker::reconsider(Bandwidth estimate) {
  // Emptied first, so that consider() rebuilds the candidates from the corrected heaps alone.
  const auto before = std::exchange(estimates_, std::nullopt);
  if (!before) return;
  for (Heap heap : *before) {
    const std::size_t expected = estimate.bytes_in(heap.time_delta);
    if (expected >= heap.bytes_acked) continue;
    heap.extra_acked = heap.bytes_acked - expected;
    consider(heap);
  }
}

// A maximum within a window, as Minmax is a minimum.
void MaxAckHeightTracker::consider(const Heap& heap) {
  auto is_older = [&](const Heap& kept, std::uint64_t rounds) {
    return kept.round + rounds < heap.round;
  };
  // Heaps compare by extra_acked first; the other fields only break ties.
  if (!estimates_ || heap > (*estimates_)[0] || is_older((*estimates_)[2], window_rounds)) {
    estimates_ = {heap, heap, heap};
    return;
  }

  auto& [best, second, third] = *estimates_;
  if (heap > second) {
    second = third = heap;
  } else if (heap > third) {
    third = heap;
  }
  if (is_older(best, window_rounds)) {
    *estimates_ = {second, third, heap};
    // `best` refers to the first slot, so this tests the candidate just moved up, which may have
    // expired too.
    if (is_older(best, window_rounds)) *estimates_ = {second, third, third};
  } else if (second == best && is_older(second, window_rounds / 4)) {
    second = third = heap;
  } else if (third == second && is_older(third, window_rounds / 2)) {
    third = heap;
  }
}

}  // namespace corvel_recovery

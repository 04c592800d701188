/*
 * Turns a connection's running byte totals into the best rate it has delivered, and publishes that
 * in a gauge. BandwidthReporter::update() cuts time into rounds of about one round trip and hands
 * the growth of the totals to new_round(), which makes one sample of the last ten rounds.
 * add_sample() filters the samples through three slots, and best() reads the first.
 */
#include "corvel_async/bandwidth.h"

#include <utility>

namespace corvel_async {
namespace {

constexpr std::size_t most_rounds = 10;
constexpr std::size_t least_rounds = 5;
constexpr corvel::Duration window = std::chrono::seconds(120);

std::uint64_t bits_per_second(std::uint64_t bytes, corvel::Duration elapsed) {
  if (bytes == 0) return 0;
  // The product needs 128 bits: 64 would overflow from about 2.3 GB. A rate below 1 becomes 1, so
  // that zero means no bytes at all.
  __uint128_t rate =
      __uint128_t{bytes} * 8'000'000'000 / std::max<std::int64_t>(elapsed.count(), 1);
  return static_cast<std::uint64_t>(std::clamp<__uint128_t>(rate, 1, UINT64_MAX));
}

}  // namespace

void MaxUtilizedBandwidthEstimator::new_round(corvel::Instant start, std::uint64_t sent,
                                              std::uint64_t lost, std::uint64_t acked) {
  if (rounds_.size() == most_rounds) rounds_.pop_front();
  // Acknowledgements answer what was sent about a round trip earlier, so a round is paired with
  // the bytes sent in the one before it, the first with 0.
  rounds_.push_back({start, std::exchange(last_sent_, sent), lost, acked});

  Round sum{};
  for (const Round& round : rounds_) {
    sum.sent_before += round.sent_before;
    sum.lost += round.lost;
    sum.acked += round.acked;
  }
  if (sum.acked == 0) return;
  // Acknowledgements that come in a burst must not count for more than was sent.
  add_sample(
      {.bandwidth =
           bits_per_second(std::min(sum.acked, sum.sent_before), start - rounds_.front().start),
       .loss = sum.lost ? static_cast<float>(sum.lost) / static_cast<float>(sum.sent_before) : 0,
       .time = start});
}

void MaxUtilizedBandwidthEstimator::add_sample(const Estimate& sample) {
  auto age = [&](const Estimate& estimate) { return sample.time - estimate.time; };
  if (rounds_.size() < least_rounds || !estimates_ ||
      sample.bandwidth > estimates_->front().bandwidth || age(estimates_->back()) > window) {
    // A new best outlives all older candidates, so it fills the three slots. One that only equals
    // the best does not get here for that, and the older time stays.
    estimates_ = {sample, sample, sample};
    return;
  }
  auto& [first, second, third] = *estimates_;
  if (sample.bandwidth > second.bandwidth) second = third = sample;
  if (sample.bandwidth > third.bandwidth) third = sample;

  if (age(first) > window) {
    // The later candidates move up, twice if the second has expired too. The third cannot have, or
    // the test above would have started afresh.
    first = std::exchange(second, std::exchange(third, sample));
    if (age(first) > window) first = std::exchange(second, third);
  } else if (second.bandwidth == first.bandwidth && age(second) > window / 4) {
    // A runner-up equal to the best would expire soon after it, so after 30 seconds a later sample
    // replaces it, even a lower one.
    second = third = sample;
  } else if (third.bandwidth == second.bandwidth && age(third) > window / 2) {
    third = sample;
  }
}

MaxUtilizedBandwidthEstimator::Estimate MaxUtilizedBandwidthEstimator::best() const {
  return rounds_.size() >= least_rounds && estimates_ ? estimates_->front() : Estimate();
}

bool BandwidthReporter::update(const corvel::Connection& connection, corvel::Instant now) {
  if (now - round_start_ < round_length_) return false;
  auto growth = [](std::uint64_t& before, std::uint64_t total) {
    return total - std::exchange(before, total);
  };
  const corvel::Statistics& totals = connection.stats();
  estimator_.new_round(std::exchange(round_start_, now), growth(sent_, totals.bytes_sent),
                       growth(lost_, totals.bytes_lost), growth(acked_, totals.bytes_acked));
  if (auto path = connection.active_path_stats()) round_length_ = path->smoothed_rtt;

  auto best = estimator_.best();
  if (best.bandwidth == reported_) return false;
  // Converted before subtracting, since the unsigned difference would wrap when the estimate
  // falls.
  gauge_.increment(static_cast<double>(best.bandwidth) - static_cast<double>(reported_));
  reported_ = best.bandwidth;
  max_bandwidth_ = std::max(max_bandwidth_, best.bandwidth);
  max_loss_ = std::max(max_loss_, best.loss);
  return true;
}

}  // namespace corvel_async

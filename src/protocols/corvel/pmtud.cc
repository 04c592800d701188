/*
 * Searches for the largest datagram that a path carries, by bisection between the largest size
 * that worked and the smallest that failed. Probe results and acknowledged ordinary packets both
 * move these bounds, and update_probe_size then picks the next size or settles. A settled result
 * lasts until the raise timer marks it stale and starts again from max_mtu_. Stale bounds still
 * guide the search but must be confirmed anew.
 */
#include "corvel/pmtud.h"

#include <algorithm>

#include "events/log.h"

namespace corvel {
namespace {

constexpr const char* log_target = "corvel::pmtud";
constexpr std::uint8_t default_max_probes = 3;
// A datagram is accepted only if it fits with a packet number of four bytes. Most have one.
constexpr std::size_t packet_number_slack = 3;

}  // namespace

Pmtud::Pmtud(std::size_t max_mtu, std::uint8_t max_probes, std::optional<Duration> raise_interval)
    : max_mtu_(max_mtu),
      max_probes_(max_probes),
      raise_interval_(raise_interval),
      probe_size_(max_mtu) {
  if (max_probes_ == 0) {
    LOG_WARN_TO(log_target, "max_probes is 0, using default value {}", default_max_probes);
    max_probes_ = default_max_probes;
  }
}

void Pmtud::successful_probe(std::size_t size, Instant now) {
  probe_in_flight_ = false;
  failed_count_ = 0;
  has_verdict_ = true;
  largest_succeeded_ = std::min(max_mtu_, std::max(size, largest_succeeded_.value_or(0)));
  is_stale_ = false;
  update_probe_size(now);
  if (!settled_pmtu_) LOG_DEBUG_TO(log_target, "PMTU probe successful: {} bytes", size);
}

void Pmtud::failed_probe(std::size_t size, Instant now) {
  probe_in_flight_ = false;
  size = std::max(size, min_datagram_size);
  // Loss may be chance. With max_probes_ at 3, two failures leave the bounds alone and the third
  // makes the size a limit.
  if (++failed_count_ < max_probes_) {
    LOG_DEBUG_TO(log_target, "Probe size {} failed ({}/{}), will retry", size, failed_count_,
                 max_probes_);
    return;
  }
  LOG_DEBUG_TO(log_target, "Probe size {} failed {} times, treating as MTU limitation", size,
               failed_count_);
  failed_count_ = 0;
  has_verdict_ = true;
  smallest_failed_ = std::min(size, smallest_failed_.value_or(size));
  update_probe_size(now);
  if (!settled_pmtu_) LOG_DEBUG_TO(log_target, "PMTU probe failed: {} bytes", size);
}

bool Pmtud::on_packet_acked(std::size_t size, Instant now) {
  size = std::min(size, max_mtu_);
  largest_acked_ = std::max(largest_acked_, size);
  // Before settling, a packet as large as the probe proves as much as the probe would. A smaller
  // one is just noted in largest_acked_.
  if (settled_pmtu_ || size < probe_size_) return false;
  failed_count_ = 0;
  has_verdict_ = true;
  largest_succeeded_ = size;
  is_stale_ = false;
  if (smallest_failed_ <= size) smallest_failed_.reset();  // those probes were lost by chance
  update_probe_size(now);
  return true;
}

void Pmtud::update_probe_size(Instant now) {
  // No size has failed, so there is no upper bound to search below.
  if (!smallest_failed_) return settle(now);
  const std::size_t failed = *smallest_failed_;

  // An empty optional compares less than any size, so this needs a success at or above the
  // failure.
  if (largest_succeeded_ >= failed) {
    const std::size_t succeeded = *std::exchange(largest_succeeded_, std::nullopt);
    if (!is_stale_) {
      LOG_WARN_TO(log_target,
                  "Inconsistent PMTUD probing results. Restarting PMTUD. failed_probe_size: {}, "
                  "successful_probe_size: {}",
                  failed, succeeded);
      return search_anew();
    }
    // Stale too: the path may have become narrower since.
    const std::size_t acked = std::exchange(largest_acked_, 0);
    if (acked > min_datagram_size)
      largest_succeeded_ = std::min(acked + packet_number_slack, failed - 1);
  }
  // A stale bound does not settle the search. With 1399 and 1400 the midpoint is rounded down to
  // 1399, which is then probed again.
  if (largest_succeeded_ == failed - 1 && !is_stale_) {
    LOG_DEBUG_TO(log_target, "Found PMTU: {}", failed - 1);
    return settle(now);
  }
  // A path that is too narrow for QUIC seldom stays so: a weak signal does this for some seconds.
  if (failed == min_datagram_size) return settle(now);
  // If 1350 works and 1500 has failed, the next probe is 1425.
  probe_size_ = (current_mtu() + failed) / 2;
}

void Pmtud::settle(Instant now) {
  settled_pmtu_ = probe_size_ = current_mtu();
  largest_acked_ = 0;
  // Compares with the time that remains, since adding a huge interval to now could overflow.
  // Without an interval no new raise is set.
  if (raise_interval_ && *raise_interval_ < corvel_recovery::never - now) {
    next_raise_ = now + *raise_interval_;
  }
}

void Pmtud::on_raise_timeout(Instant now) {
  if (now < next_raise_) return;
  is_stale_ = true;
  search_anew();
}

// Leaves largest_succeeded_ alone: a raise keeps it as a stale lower bound, while
// update_probe_size has already emptied it.
void Pmtud::search_anew() {
  probe_size_ = max_mtu_;
  smallest_failed_.reset();
  settled_pmtu_.reset();
  failed_count_ = 0;
  next_raise_ = corvel_recovery::never;
}

}  // namespace corvel

/*
 * Derives steady figures from the daemon's counters. Transfer rates come from the difference
 * between two readings, DNS figures from a sliding window of reports. Both keep state between
 * calls and need the caller's times to go forward.
 */
#include "connection_quality/traffic.h"

namespace connection_quality {

using std::chrono::milliseconds;
using std::chrono::seconds;

namespace {

constexpr auto rates_hold = seconds(5);
constexpr auto dns_window = seconds(30);

}  // namespace

TrafficRates TrafficMeter::measure(double received, double sent, async::Instant now) {
  const auto last = last_;
  if (!last || received < last->received || sent < last->sent) {
    last_ = {received, sent, now};
    return rates_ = {};
  }
  // The old reading keeps its time, so the next rate covers the whole gap: 1000 bytes at 0 s, the
  // same at 4 s and 6000 at 5 s give 5000 / 5 = 1000 bytes per second.
  if (received == last->received && sent == last->sent)
    return rates_ = now - last->time < rates_hold ? rates_ : TrafficRates();
  last_ = {received, sent, now};
  // Less than a whole millisecond becomes zero, which the next check keeps out of the division.
  const auto elapsed =
      std::chrono::duration<double>(std::chrono::floor<milliseconds>(now - last->time)).count();
  if (elapsed <= 0) return rates_ = {};
  return rates_ = {.receive = (received - last->received) / elapsed,
                   .send = (sent - last->sent) / elapsed};
}

DnsWindow::Stats DnsWindow::add(Stats told, async::Instant now) {
  if (!told || !told->dns_proxy_enabled) {
    entries_.clear();
    return told;
  }
  // Reports without queries are left out, so the total that is divided by below is not zero. The
  // newest entry stays however old it grows.
  if (told->total > 0) entries_.emplace_back(*told, now);
  while (entries_.size() > 1 && entries_.front().second <= now - dns_window) entries_.pop_front();
  if (entries_.empty()) return told;

  vayl_ipc::DnsStats sum{.dns_proxy_enabled = true};
  double milliseconds_waited = 0;
  for (const auto& [stats, time] : entries_) {
    sum.timed_out += stats.timed_out;
    sum.no_records_found += stats.no_records_found;
    sum.other_error += stats.other_error;
    sum.success += stats.success;
    sum.total += stats.total;
    milliseconds_waited += stats.avg_duration_millis * stats.total;
  }
  // Weighted by queries: 10 at 20 ms and 30 at 40 ms give 1400 / 40 = 35 ms.
  sum.avg_duration_millis = milliseconds_waited / sum.total;
  return sum;
}

}  // namespace connection_quality

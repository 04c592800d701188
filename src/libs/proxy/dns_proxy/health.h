// Measures whether the upstream can be reached, and how long outages last.

#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "async/task.h"
#include "async/time.h"
#include "error/error.h"
#include "settings/dns.h"

namespace dns_proxy {

// The layer in which an error of the upstream occurred.
enum class ErrorSource : std::uint8_t { Establishment, Query };
std::string_view to_text(ErrorSource source);

struct DnsProxyHealth {
  // Set when degraded: the share of outcomes that were timeouts of connecting.
  std::optional<double> high_l4_timeout_ratio;

  bool is_degraded() const { return high_l4_timeout_ratio.has_value(); }
  std::string to_debug() const;  // Healthy, Degraded(HighL4TimeoutRatio(0.8))
};

// How the last handshake with the upstream has failed, if any has.
enum class TlsFailure : std::uint8_t {
  None,
  OfDates,  // of the certificate, or of this Mac's clock
  Other,
};
using SharedTlsFailure = std::shared_ptr<std::atomic<TlsFailure>>;

// Counts how the exchanges with a DoH upstream end. Copies share the counts; for any thread.
// Other upstreams record nothing in theirs, which therefore stays healthy.
class DohHealthTracker {
 public:
  // `tls_failure` is set at every TLS error, and never cleared here.
  explicit DohHealthTracker(SharedTlsFailure tls_failure = nullptr);

  void record_success() const;
  void record_timeout(ErrorSource source) const;
  void record_tls_error(bool is_of_dates) const;

  DnsProxyHealth health_status() const;  // of what was recorded since the last reset
  void reset() const;

 private:
  struct Counts {
    std::mutex mutex;
    std::uint32_t total = 0;
    std::uint32_t establishment_timeouts = 0;
  };
  std::shared_ptr<Counts> counts_ = std::make_shared<Counts>();
  SharedTlsFailure tls_failure_;
};

// Checks whether the system's queries reach the proxy and are answered.
using HealthProbe = std::function<async::Task<error::Result<>>()>;

// Reads and resets the tracker now and after each interval, for ever. It only measures: a period
// begins when a probe of a degraded proxy fails, and is recorded when the proxy is healthy again
// or the period has lasted `longest_period`. Without a probe, none begins.
async::Task<> monitor_proxy_health(async::Duration longest_period, async::Duration interval,
                                   DohHealthTracker tracker, settings::DnsMode mode,
                                   HealthProbe probe);

}  // namespace dns_proxy

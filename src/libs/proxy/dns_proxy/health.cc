#include "dns_proxy/health.h"

#include "dns_proxy/statistics.h"
#include "events/log.h"
#include "stats/recorder.h"
#include "text/number.h"

namespace dns_proxy {
namespace {

constexpr double degraded_ratio = 0.8;

void record_degraded_period(std::chrono::duration<double> length, settings::DnsMode mode) {
  stats::StatisticsRecorder::histogram_with_labels(DnsProxyStats::proxy_degraded_duration_s,
                                                   statistics_component,
                                                   {{"mode", std::string(record::text_of(mode))}})
      .record(length.count());
}

}  // namespace

std::string_view to_text(ErrorSource source) {
  return source == ErrorSource::Establishment ? "Establishment" : "Query";
}

std::string DnsProxyHealth::to_debug() const {
  if (!is_degraded()) return "Healthy";
  std::string text = "Degraded(HighL4TimeoutRatio(";
  text::append_real(text, *high_l4_timeout_ratio);
  return text + "))";
}

DohHealthTracker::DohHealthTracker(SharedTlsFailure tls_failure)
    : tls_failure_(std::move(tls_failure)) {}

void DohHealthTracker::record_success() const {
  std::lock_guard lock(counts_->mutex);
  ++counts_->total;
}

void DohHealthTracker::record_timeout(ErrorSource source) const {
  std::lock_guard lock(counts_->mutex);
  ++counts_->total;
  if (source == ErrorSource::Establishment) ++counts_->establishment_timeouts;
}

void DohHealthTracker::record_tls_error(bool is_of_dates) const {
  if (tls_failure_) *tls_failure_ = is_of_dates ? TlsFailure::OfDates : TlsFailure::Other;
}

DnsProxyHealth DohHealthTracker::health_status() const {
  std::lock_guard lock(counts_->mutex);
  if (counts_->total == 0) return {};
  double ratio = static_cast<double>(counts_->establishment_timeouts) / counts_->total;
  return ratio >= degraded_ratio ? DnsProxyHealth{ratio} : DnsProxyHealth{};
}

void DohHealthTracker::reset() const {
  std::lock_guard lock(counts_->mutex);
  counts_->total = counts_->establishment_timeouts = 0;
}

async::Task<> monitor_proxy_health(async::Duration longest_period, async::Duration interval,
                                   DohHealthTracker tracker, settings::DnsMode mode,
                                   HealthProbe probe) {
  std::optional<async::Instant> degraded_since;
  for (;;) {
    DnsProxyHealth health = tracker.health_status();
    tracker.reset();
    LOG_DEBUG("DNS proxy health status: {}", health);

    if (health.is_degraded() && probe) {
      if (auto probed = co_await probe(); !probed) {
        LOG_WARN("DNS proxy connectivity check failed").with("err", probed.error());
        if (!degraded_since) degraded_since = async::now();
      }
    }
    if (degraded_since) {
      async::Duration length = async::now() - *degraded_since;
      if (!health.is_degraded() || length >= longest_period) {
        record_degraded_period(length, mode);
        degraded_since.reset();
      }
    }
    co_await async::sleep(interval);
  }
}

}  // namespace dns_proxy

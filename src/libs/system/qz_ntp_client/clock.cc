/*
 * Keeps the offset between this system's clock and a time server's, and adds it whenever the time
 * is asked for. The regular task and callers of force_sync() go the same way: measure() repeats
 * failed attempts, then the result is reported if large and stored. They share their state through
 * atomics, since they may overlap. The first try_force_sync() of the process creates its clock;
 * the free utc_now() only looks whether there is one.
 */
#include "qz_ntp_client/clock.h"

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "backoff/backoff.h"
#include "events/log.h"
#include "product/service_addresses.h"
#include "qz_ntp_client/sntp.h"
#include "stats/recorder.h"

namespace qz_ntp_client {

using std::chrono::nanoseconds;
using namespace std::chrono_literals;

namespace {

constexpr async::Duration longest_forced_sync = 500ms;
constexpr nanoseconds significant_offset = 5s;
constexpr async::Duration report_interval = 1h;
constexpr int most_intervals = 16;  // between two measurements that fail

enum class NtpStats : std::uint8_t { min_since_ntp_sync };
std::string_view to_text(NtpStats) { return "min_since_ntp_sync"; }

double seconds(nanoseconds duration) { return std::chrono::duration<double>(duration).count(); }

// Lets utc_now() find the clock without creating it. The release store pairs with the acquire load
// there, so whoever sees the pointer also sees a fully constructed clock.
std::atomic<const NtpClock*> started = nullptr;

// Never destroyed: threads may ask for the time until the very end.
NtpClock& get_clock() {
  static auto& clock = [] -> NtpClock& {
    auto* clock = new NtpClock(std::string(product::time_server), NtpClockConfig());
    started.store(clock, std::memory_order_release);
    return *clock;
  }();
  return clock;
}

}  // namespace

std::string NtpError::to_text() const {
  return synchronization ? "Synchronization(" + synchronization->to_text() + ")" : "Timeout";
}

// The task starts in the last initializer, when the members it uses are already set.
NtpClock::NtpClock(std::string server, NtpClockConfig config)
    : server_(std::move(server)),
      config_(config),
      last_sync_(async::now()),
      sync_task_(async::spawn("ntp clock", sync_regularly())) {}

async::Task<> NtpClock::sync_regularly() {
  async::Interval interval(config_.sync_interval, async::MissedTicks::skip);
  int intervals = 0;  // since the last measurement; doubled by each further one that fails
  for (;;) {
    for (int i = 0; i < std::max(intervals, 1); ++i) co_await interval.tick();
    auto synced = co_await force_sync();
    if (synced) {
      intervals = 0;
    } else {
      LOG_WARN("Failed to synchronize time with NTP server").with("err", synced.error());
      // Failures in a row give waits of 1, 2, 4, 8 and then always 16 intervals; the lower bound
      // lifts the initial zero to 1.
      intervals = std::clamp(intervals * 2, 1, most_intervals);
    }
  }
}

async::Task<std::expected<void, NtpError>> NtpClock::force_sync() {
  auto offset = co_await measure();
  if (!offset) co_return std::unexpected(NtpError{std::move(offset).error()});
  report_significant(*offset);
  record_successful_sync(*offset);
  co_return {};
}

// By default a retry waits at least a second, longer than this limit, so a failed first attempt
// usually ends as Timeout too.
async::Task<std::expected<void, NtpError>> NtpClock::try_force_sync() {
  auto synced = co_await async::timeout(longest_forced_sync, force_sync());
  if (!synced) co_return std::unexpected(NtpError());
  co_return *std::move(synced);
}

async::Task<error::Result<nanoseconds>> NtpClock::measure() const {
  backoff::Delays delays(backoff::Constant{
      .delay = config_.retry_delay, .max_times = config_.max_retries, .jitter = true});
  for (;;) {
    auto offset = co_await measure_offset(server_);
    // No delay means either success or no retries left, and then the last result is returned,
    // error included. By default that is after at most six attempts.
    auto delay = offset ? std::nullopt : delays.next();
    if (!delay) co_return offset;
    co_await async::sleep(*delay);
  }
}

void NtpClock::report_significant(nanoseconds offset) {
  if (std::chrono::abs(offset) < significant_offset) return;
  auto now = async::now();
  auto next = next_report_.load();
  // When several threads get here together, the exchange succeeds for one of them, so a large
  // offset is logged once an hour at most.
  if (now < next || !next_report_.compare_exchange_strong(next, now + report_interval)) return;
  LOG_ERROR("System clock differs significantly from NTP time")
      .with("ntp_server", server_)
      .with("offset_seconds", seconds(std::chrono::abs(offset)))
      .with("ntp_server_is_ahead", offset >= 0s);
}

void NtpClock::record_successful_sync(nanoseconds offset) {
  offset_.store(offset);
  auto now = async::now();
  // Another thread may have stored a later time since now was taken; the difference would then be
  // negative and counts as zero.
  auto since_last = std::max(now - last_sync_.exchange(now), 0ns);
  stats::StatisticsRecorder::gauge(NtpStats::min_since_ntp_sync, "ntp-clock")
      .set(seconds(since_last));
}

async::Task<std::expected<void, NtpError>> try_force_sync() { return get_clock().try_force_sync(); }

timing::WallTime utc_now() {
  auto* clock = started.load(std::memory_order_acquire);
  return clock ? clock->utc_now() : async::wall_now();
}

}  // namespace qz_ntp_client

// The time of a time server, for records that must be right even if this system's clock is not.
//
//   report.time = qz_ntp_client::utc_now();

#pragma once

#include <atomic>
#include <chrono>
#include <expected>
#include <optional>
#include <string>

#include "async/spawn.h"
#include "async/time.h"
#include "error/error.h"
#include "timing/date_time.h"

namespace qz_ntp_client {

struct NtpError {
  // Why the last attempt failed. Not set when the time for all of them ran out.
  std::optional<error::Error> synchronization;

  std::string to_text() const;  // Synchronization(no reply came), Timeout
};

struct NtpClockConfig {
  unsigned max_retries = 5;  // after the first attempt of a measurement
  async::Duration sync_interval = std::chrono::seconds(60);
  async::Duration retry_delay = std::chrono::seconds(1);  // up to twice that, at random
};

// Measures in intervals how far the server's clock is ahead, and less often while that fails. The
// last offset counts until the next one is known. Any thread may ask for the time.
class NtpClock {
 public:
  // Starts measuring at once. To be called by a task.
  NtpClock(std::string server, NtpClockConfig config);

  timing::WallTime utc_now() const { return async::wall_now() + offset_.load(); }

  // Starts a measurement now and waits for it.
  async::Task<std::expected<void, NtpError>> force_sync();
  // The same, but waits no longer than half a second.
  async::Task<std::expected<void, NtpError>> try_force_sync();

 private:
  async::Task<> sync_regularly();
  async::Task<error::Result<std::chrono::nanoseconds>> measure() const;
  void report_significant(std::chrono::nanoseconds offset);
  void record_successful_sync(std::chrono::nanoseconds offset);

  const std::string server_;
  const NtpClockConfig config_;
  std::atomic<std::chrono::nanoseconds> offset_{};  // zero until the first success
  std::atomic<async::Instant> last_sync_;           // at first the time of creation
  std::atomic<async::Instant> next_report_{async::Instant::min()};
  async::TaskHandle<> sync_task_;
};

// ---- The clock of the process. ----

// Starts the clock if need be.
async::Task<std::expected<void, NtpError>> try_force_sync();

// The system's time until the clock has been started and has measured for the first time.
timing::WallTime utc_now();

}  // namespace qz_ntp_client

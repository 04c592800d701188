/*
 * Sets up the updater's log file and crash reporting. The setup makes the folders, cuts an
 * oversized log, opens it for appending and installs a subscriber, which from then on filters
 * events, writes each one it receives as a line of text and hands it on to the crash reports.
 * Until the subscriber is installed, errors go to the caller or to standard error.
 */
#include "vayl_updater/log.h"

#include <fmt/chrono.h>
#include <sys/stat.h>

#include <cstdio>
#include <mutex>

#include "error/try.h"
#include "fs/atomic_write.h"
#include "fs/directory.h"
#include "fs/file.h"
#include "fs/path.h"
#include "logger/filter.h"
#include "logger/line.h"
#include "panic_logger/panic_logger.h"
#include "paths/paths.h"

namespace vayl_updater {

namespace {

// 10 MiB, or 10,485,760 bytes. A log of just that size is kept; it is measured only at setup, so
// it can grow beyond this during a run.
constexpr std::int64_t largest_log = 10 << 20;

class UpdaterLog final : public events::Subscriber {
 public:
  explicit UpdaterLog(fs::File file) : file_(std::move(file)) {}

  events::Interest interest(const events::CallSite& site) override {
    return filter_.interest(site);
  }
  bool wants(const events::CallSite& site, const events::OpenSpan* span) override {
    return filter_.wants(site, span);
  }
  void on_event(const events::Event& event) override {
    const logger::TextLine line(event);
    const auto time = std::chrono::floor<std::chrono::microseconds>(event.time);
    // Puts a UTC time with microseconds in place of the line's own, which is cut off by its
    // length. The padding matters: 42 microseconds after 14:05:09 must read 14:05:09.000042Z.
    const std::string text = fmt::format(
        "{:%Y-%m-%dT%H:%M:%S}.{:06}Z {}", std::chrono::floor<std::chrono::seconds>(time),
        time.time_since_epoch().count() % 1'000'000, line.text().substr(line.time().size()));
    {
      // Events may come from several threads; the lock keeps their lines whole. The text is built
      // before it, to hold it briefly.
      std::lock_guard lock(mutex_);
      std::ignore = file_.write_all(text);
    }
    crash_reports_.on_event(event);
  }

 private:
  const logger::Filter filter_ = logger::noisy_target_filter(events::Level::debug);
  panic_logger::CrashReportLayer crash_reports_;
  std::mutex mutex_;
  fs::File file_;
};

void truncate_if_too_large(const std::string& log) {
  struct stat file;
  // A log that does not exist yet fails here too, and needs no cutting.
  if (::lstat(log.c_str(), &file) != 0 || file.st_size <= largest_log) return;
  auto replaced =
      fs::atomic_write_with(log, "[log truncated due to size limit]\n", {.world_readable = true});
  if (!replaced)
    std::fprintf(stderr, "failed to truncate log file: %s\n", replaced.error().to_text().c_str());
}

}  // namespace

error::Result<panic_logger::CrashReporterGuard> setup_dirs_and_logging() {
  const std::string data = paths::updater_data_dir(), path = paths::updater_log_path();
  TRY(fs::create_dir_all_safe(data), "failed to create data dir " + data);
  const auto folder = fs::parent_directory(path);
  if (!folder) return std::unexpected("log path should have parent");
  TRY(fs::create_dir_all_safe(*folder), "failed to create log dir " + *folder);
  // Must come before the opening: it puts a new file at this path, and a descriptor opened earlier
  // would go on writing to the old one.
  truncate_if_too_large(path);
  auto file = fs::open_append_nofollow(path);
  if (!file) {
    return std::unexpected(error::Error(file.error())
                               .context("failed to open log file " + path)
                               .context("failed to initialize logging"));
  }
  if (!events::install_first(std::make_shared<UpdaterLog>(*std::move(file))))
    return std::unexpected("failed to initialize tracing subscriber");
  return panic_logger::install_for_updater();
}

}  // namespace vayl_updater

/*
 * Deletes old captures in an endless loop of rounds, one format after the other. Single capture
 * files are judged by maybe_cleanup, buffers of the always-on log by the newest file in them, and
 * the two kinds of report also by the size of their directory. The buffer pass works with blocking
 * directory calls, so it runs inside async::blocking with a cutoff fixed beforehand.
 */
#include "captures/cleanup.h"

#include <algorithm>

#include "async/blocking.h"
#include "async/time.h"
#include "captures/capture_file.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "fs/directory.h"
#include "fs/remove.h"
#include "paths/paths.h"
#include "platform/file_times.h"

namespace captures {
namespace {

using namespace std::chrono_literals;

// Any user may have reports made, one after the other.
constexpr std::uint64_t largest_reports = 16 << 20;

std::string joined(const std::string& directory, const std::string& name) {
  return directory + '/' + name;
}

// With a cutoff three hours back, a buffer with files of 10 and 2 hours stays, since 2 hours is
// what counts, and one with files of 10 and 4 hours goes. An entry that is not a directory is left
// alone, and so is a buffer whose files could not be examined.
void clean_up_buffer(const std::string& buffer, timing::WallTime cutoff) {
  auto own = platform::file_times_nofollow(buffer);
  if (!own || own->kind != platform::FileTimes::directory) return;
  auto newest = newest_modified_time_in_dir(buffer);
  if (!newest || newest->value_or(own->modified) >= cutoff) return;
  if (*newest) {
    LOG_DEBUG("Removing expired always-on qlog buffer").with("buffer_dir", buffer);
  } else {
    LOG_DEBUG("Removing empty expired always-on qlog buffer").with("buffer_dir", buffer);
  }
  std::ignore = fs::remove_dir_all_nofollow(buffer);
}

void clean_up_buffers(const std::string& directory, timing::WallTime cutoff) {
  auto names = fs::read_dir(directory);
  if (!names) return;
  for (const std::string& name : *names) clean_up_buffer(joined(directory, name), cutoff);
}

}  // namespace

async::Task<> capture_cleanup_task(std::string qlog_directory) {
  while (true) {
    co_await cleanup_capture(CaptureFormat::qlog(qlog_directory));
    co_await cleanup_always_on_qlog_buffers();
    co_await cleanup_capture(CaptureFormat::pcap());
    for (const auto& format : {CaptureFormat::traceroute(), CaptureFormat::connectivity_checks()}) {
      co_await cleanup_capture(format);
      // The size is weighed after the pass by age, so expired files no longer count towards the
      // limit.
      std::ignore = co_await fs::async_::enforce_dir_policy(format.path(), largest_reports);
    }
    co_await async::sleep(300s);
  }
}

async::Task<> cleanup_capture(CaptureFormat format) {
  auto files = co_await list_captures(std::move(format));
  if (!files) co_return;
  for (CaptureFile& file : *files) co_await maybe_cleanup(std::move(file));
}

async::Task<> cleanup_always_on_qlog_buffers() {
  // A plain function and no coroutine, so the cutoff is taken at the call and not when the task is
  // awaited.
  return cleanup_always_on_qlog_buffers_before(paths::always_on_qlog_buffer_path(),
                                               async::wall_now() - 3h);
}

async::Task<> cleanup_always_on_qlog_buffers_before(std::string directory,
                                                    timing::WallTime cutoff) {
  co_await async::blocking(
      [directory = std::move(directory), cutoff] { clean_up_buffers(directory, cutoff); });
}

fs::Result<std::optional<timing::WallTime>> newest_modified_time_in_dir(
    const std::string& directory) {
  std::optional<timing::WallTime> newest;
  for (const std::string& name : TRY(fs::read_dir(directory))) {
    // One entry that cannot be examined fails the whole call, which keeps the caller from judging
    // a buffer by only some of its files.
    auto times = TRY(platform::file_times_nofollow(joined(directory, name)));
    if (times.kind != platform::FileTimes::regular_file) continue;
    // For the first file value_or gives its own time, so it is compared with itself.
    newest = std::max(newest.value_or(times.modified), times.modified);
  }
  return newest;
}

}  // namespace captures

/*
 * Finds the capture files in a format's directory and removes those that have outlived its age
 * limit. list_captures() runs the directory scan as blocking work and gives each file a copy of
 * its format, from which maybe_cleanup() later takes the limit.
 */
#include "captures/capture_file.h"

#include <filesystem>

#include "async/blocking.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "fs/directory.h"
#include "platform/file_times.h"
#include "text/quote.h"

namespace captures {
namespace {

fs::Result<std::vector<CaptureFile>> list(const CaptureFormat& format) {
  std::vector<CaptureFile> files;
  std::error_code ignored;
  // An error while checking also reads as "does not exist", so it gives an empty list rather than
  // a failure.
  if (!std::filesystem::exists(format.path(), ignored)) return files;
  for (const std::string& name : TRY(fs::read_dir(format.path()))) {
    std::string path = format.path() + '/' + name;
    auto times = TRY(platform::file_times_nofollow(path));
    // Links are not followed, so they are skipped here along with directories.
    if (times.kind != platform::FileTimes::regular_file) continue;
    files.push_back({.modification_time = times.modified,
                     .creation_time = times.created,
                     .owner = {times.owner},
                     .path = std::move(path),
                     .format = format});
  }
  return files;
}

}  // namespace

std::string CaptureFile::to_debug() const {
  return "CaptureFile { modification_time: " + timing::DateTime(modification_time).to_text() +
         ", creation_time: " + timing::DateTime(creation_time).to_text() +
         ", path: " + text::quoted(path) + ", format: " + format.to_debug() + " }";
}

async::Task<fs::Result<std::vector<CaptureFile>>> list_captures(CaptureFormat format) {
  co_return co_await async::blocking([format = std::move(format)] { return list(format); });
}

async::Task<> maybe_cleanup(CaptureFile file) {
  // Age counts from the last change, not from creation. With a limit of 72 hours, a file changed
  // 73 hours ago is removed and one at exactly 72 hours stays.
  if (file.modification_time >= async::wall_now() - file.format.age_limit()) co_return;
  LOG_DEBUG("Removing expired capture file").with("capture_file", file);
  std::ignore = co_await fs::async_::remove_file_nofollow(std::move(file.path));
}

}  // namespace captures

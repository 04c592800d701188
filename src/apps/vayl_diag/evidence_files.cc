/*
 * Finds captures and snapshots and returns them as entries that name files to read, not their
 * contents. Both functions give what they can find: a capture format that cannot be listed is
 * skipped, and an unreadable snapshot directory is logged and yields an empty folder.
 */
#include "vayl_diag/evidence_files.h"

#include <unistd.h>

#include <filesystem>

#include "async/blocking.h"
#include "captures/recent.h"
#include "events/log.h"
#include "events/span.h"
#include "fs/directory.h"
#include "paths/paths.h"
#include "platform/file_times.h"

namespace vayl_diag {
namespace {

// Whole, as half a capture is none.
diagnostic_provider::LogItem whole_file(std::string path) {
  using diagnostic_provider::FileToRead;
  using diagnostic_provider::ReadPath;
  return FileToRead{.path = ReadPath::unchecked(std::move(path)), .most = fs::unlimited};
}

}  // namespace

async::Task<Entries> get_capture_files() {
  SPAN_INFO(span, "get_capture_files");
  using captures::CaptureFormat;
  // Captures of others cannot be read, and must not take the places of the user's own. Connection
  // logs are the daemon's, for everybody.
  const users::UserId self{::geteuid()};
  // No owner means that the search is not narrowed to one user.
  const auto owner = self == users::UserId() ? std::nullopt : std::optional(self);
  Entries entries;
  for (const CaptureFormat& format :
       {CaptureFormat::pcap(), CaptureFormat::qlog(paths::qlog_path()), CaptureFormat::traceroute(),
        CaptureFormat::connectivity_checks()}) {
    const bool is_for_all = format.kind() == CaptureFormat::Qlog;
    auto recent = co_await captures::recent_captures(format, is_for_all ? std::nullopt : owner);
    if (!recent) continue;
    // If two formats yield the same name, the later one replaces the earlier.
    for (auto& [name, path] : *recent) entries[name] = whole_file(std::move(path));
  }
  co_return entries;
}

async::Task<Entries> get_snapshot_files() {
  SPAN_INFO(span, "get_snapshot_files");
  co_return co_await async::blocking([] {
    Entries files;
    const std::filesystem::path directory = paths::snapshots_dir();
    if (auto names = fs::read_dir(directory); !names) {
      LOG_ERROR("Failed to read snapshots directory. Ensure daemon is running")
          .with("err", names.error());
    } else {
      for (const std::string& name : *names) {
        // Looks at the entry itself, so links are left out, as are folders. A file that has
        // vanished since the listing has no times and is skipped too.
        const auto times = platform::file_times_nofollow(directory / name);
        if (times && times->kind == platform::FileTimes::regular_file)
          files[name] = whole_file(directory / name);
      }
    }
    // The folder is named after the last part of the directory's path.
    return Entries{{directory.filename(), std::move(files)}};
  });
}

}  // namespace vayl_diag

/*
 * Picks the captures that go into a diagnostics archive. The listing of a format is first narrowed
 * by age and owner and only then cut to the newest few, so that files of other users cannot take
 * the places of those asked for.
 */
#include "captures/recent.h"

#include <algorithm>

#include "async/time.h"
#include "captures/capture_file.h"
#include "error/try.h"

namespace captures {
namespace {

constexpr std::chrono::seconds recency(86'400);

std::size_t most_files(CaptureFormat::Kind kind) {
  switch (kind) {
    case CaptureFormat::Qlog:
      return 10;
    case CaptureFormat::Pcap:
      return 6;
    case CaptureFormat::Traceroute:
    case CaptureFormat::ConnectivityChecks:
      return 3;
  }
  std::unreachable();
}

}  // namespace

async::Task<fs::Result<std::vector<RecentCapture>>> recent_captures(
    CaptureFormat format, std::optional<users::UserId> user) {
  const timing::WallTime oldest = async::wall_now() - recency;
  // Read before the format is moved into list_captures below.
  const std::size_t most = most_files(format.kind());
  auto files = CO_TRY(co_await list_captures(std::move(format)));
  std::erase_if(files, [=](const CaptureFile& file) {
    return file.modification_time <= oldest || (user && file.owner != *user);
  });
  if (files.size() > most) {
    // Seven packet captures are sorted newest first and lose the last. With six or fewer the order
    // of the listing stays.
    std::ranges::stable_sort(files, std::greater(), &CaptureFile::modification_time);
    // This only shrinks the list, so the fill value is never used, but resize without one would
    // need a default constructor.
    files.resize(most, files.front());
  }
  std::vector<RecentCapture> recent;
  for (const CaptureFile& file : files) {
    recent.push_back(
        {file.format.format_display_filename(file.creation_time, file.path), file.path});
  }
  co_return recent;
}

}  // namespace captures

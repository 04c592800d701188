/*
 * Watches the directory a file lives in and reports only what concerns that file's name. start
 * splits the path and opens the watch; next_event waits for the descriptor and lets take_events
 * sift what was read. Once the watch has failed, restart_at_ carries the time of the next attempt
 * from call to call, until a new watch replaces the whole object.
 */
#include "fs/file_watcher.h"

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "text/ascii.h"

namespace fs {

using namespace std::chrono_literals;

FileWatcher::FileWatcher(std::string directory, std::string name, platform::DirectoryWatch watch)
    : directory_(std::move(directory)),
      name_(std::move(name)),
      watch_(std::move(watch)),
      readable_(async::Descriptor::shared(watch_.descriptor())) {}

error::Result<FileWatcher> FileWatcher::start(const std::string& path, MissingDirectory missing) {
  auto name = file_name(path);
  if (!name) return std::unexpected("path has no file name");
  auto directory = parent_directory(path);
  if (!directory) return std::unexpected("path has no parent directory");
  if (missing == MissingDirectory::make) TRY(create_dir_all_safe(*directory));
  auto watch = TRY(platform::DirectoryWatch::start(*directory));
  LOG_DEBUG("Watching file for create, modify, and remove events").with("path", path);
  return FileWatcher(std::move(*directory), std::move(*name), std::move(watch));
}

async::Task<> FileWatcher::next_event() {
  constexpr auto pause = 1s;
  if (!restart_at_) {
    // Events about other files make take_events answer "would block", so the wait goes on instead
    // of completing.
    auto event = co_await readable_.io(async::Direction::read, [this] { return take_events(); });
    if (event) co_return;
    LOG_WARN("File watcher error").with("error", event.error());
    // Kept in the object and not in a local, so that a caller who drops this wait and calls again
    // continues the same pause instead of starting a new one.
    restart_at_ = async::now() + pause;
  }
  // The watch is over, and nobody knows what a new one has missed.
  while (true) {
    co_await async::sleep_until(*restart_at_);
    // directory_ and name_ are moved from only after the new watch has started, so a failed
    // attempt leaves them whole for the next.
    if (auto watch = platform::DirectoryWatch::start(directory_)) {
      *this = FileWatcher(std::move(directory_), std::move(name_), std::move(*watch));
      co_return;
    }
    restart_at_ = async::now() + pause;
  }
}

platform::Result<> FileWatcher::take_events() {
  auto is_about_file = [this](const platform::FileEvent& event) {
    // An event of unknown kind cannot be ruled out as one about the file, so it counts.
    return event.kind == platform::FileEvent::unknown ||
           text::equal_ignoring_case(event.name, name_);
  };
  if (std::ranges::any_of(TRY(watch_.read_events()), is_about_file)) return {};
  return std::unexpected(make_error_code(std::errc::operation_would_block));
}

}  // namespace fs

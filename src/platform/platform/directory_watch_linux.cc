#include <sys/inotify.h>
#include <unistd.h>

#include <filesystem>

#include "platform/directory_watch.h"

namespace platform {

namespace {

namespace fs = std::filesystem;

constexpr std::uint32_t creation = IN_CREATE | IN_MOVED_TO;
constexpr std::uint32_t modification = IN_MODIFY | IN_ATTRIB;
constexpr std::uint32_t removal = IN_DELETE | IN_MOVED_FROM;

bool is_missing(int error) { return error == ENOENT || error == ENOTDIR; }

// Puts one watch in place of another, unless both are the same.
void replace(int events, int& watch, int now) {
  if (watch >= 0 && watch != now) inotify_rm_watch(events, watch);
  watch = now;
}

}  // namespace

Result<DirectoryWatch> DirectoryWatch::start(const std::string& directory) {
  DirectoryWatch watch;
  watch.directory_ = fs::absolute(fs::path(directory) / ".").lexically_normal().parent_path();
  watch.events_ = Descriptor(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  if (!watch.events_) return last_error();
  if (auto followed = watch.follow_path(); !followed) return std::unexpected(followed.error());
  return watch;
}

// Watches what lies at the path by now: first above the directory, then the directory itself, so
// that nothing slips through in between.
Result<> DirectoryWatch::follow_path() {
  auto watch = [&](const fs::path& directory, std::uint32_t events) {
    return inotify_add_watch(events_.get(), directory.c_str(), events | IN_ONLYDIR);
  };

  fs::path step;
  std::error_code ignored;
  do {
    step = directory_;
    int above;
    while ((above = watch(step.parent_path(), creation | removal | IN_MOVE_SELF)) < 0) {
      if (!is_missing(errno)) return last_error();
      step = step.parent_path();
    }
    replace(events_.get(), above_, above);
  } while (step != directory_ && fs::is_directory(step, ignored));  // it came while we climbed
  next_step_ = step.filename();

  int entries = watch(directory_, creation | modification | removal);
  if (entries < 0 && !is_missing(errno)) return last_error();
  replace(events_.get(), entries_, entries);
  return {};
}

Result<std::vector<FileEvent>> DirectoryWatch::read_events() {
  std::vector<FileEvent> found;
  alignas(inotify_event) char buffer[16 << 10];
  ssize_t size;
  while ((size = read(events_.get(), buffer, sizeof(buffer))) > 0) {
    for (const char* next = buffer; next < buffer + size;) {
      const auto& event = *reinterpret_cast<const inotify_event*>(next);
      next += sizeof(event) + event.len;
      std::string name = event.len > 0 ? event.name : "";

      if (event.wd == entries_ && !name.empty()) {
        found.push_back({event.mask & creation  ? FileEvent::created
                         : event.mask & removal ? FileEvent::removed
                                                : FileEvent::modified,
                         name});
      }
      if (event.mask & (IN_Q_OVERFLOW | IN_IGNORED | IN_MOVE_SELF) ||
          (event.wd == above_ && name == next_step_)) {
        int before = entries_;
        if (auto followed = follow_path(); !followed) return std::unexpected(followed.error());
        if (entries_ != before || event.mask & IN_Q_OVERFLOW) {
          found.push_back({FileEvent::unknown, ""});
        }
      }
    }
  }
  if (errno != EAGAIN) return last_error();
  return found;
}

}  // namespace platform

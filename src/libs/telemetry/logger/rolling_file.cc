#include "logger/rolling_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <tuple>

#include "error/io_error.h"
#include "error/try.h"

namespace logger {

namespace {

constexpr mode_t private_mode = S_IRUSR | S_IWUSR;
constexpr std::chrono::minutes between_attempts(1);

// The size of the file without a last line that lacks its line feed.
platform::Result<std::uint64_t> size_of_whole_lines(int file, std::uint64_t size) {
  std::array<char, 4096> part;
  while (size > 0) {
    auto count = std::min<std::uint64_t>(size, part.size());
    auto got = pread(file, part.data(), count, static_cast<off_t>(size - count));
    if (got < 0) return platform::last_error();
    std::string_view read(part.data(), static_cast<std::size_t>(got));
    if (auto end = read.rfind('\n'); end != read.npos) return size - count + end + 1;
    size -= count;
  }
  return 0;
}

// Renames `from`, if it exists.
platform::Result<> move(const std::string& from, const std::string& to) {
  if (std::rename(from.c_str(), to.c_str()) != 0 && errno != ENOENT) return platform::last_error();
  return {};
}

}  // namespace

platform::Result<std::unique_ptr<RollingFile>> RollingFile::open(std::string path,
                                                                 RollingLimits limits,
                                                                 bool is_private) {
  auto begun = begin(std::move(path), limits, is_private);
  TRY(begun.opened);
  return std::move(begun.file);
}

RollingFile::Begun RollingFile::begin(std::string path, RollingLimits limits, bool is_private) {
  Begun begun = {
      .file = std::unique_ptr<RollingFile>(new RollingFile(std::move(path), limits, is_private))};
  RollingFile& file = *begun.file;
  begun.opened = file.open_file();
  file.next_attempt_ = std::chrono::steady_clock::now() + between_attempts;
  // An earlier version may have left older files that everybody can read.
  for (int number = 1; is_private && number <= limits.rolled_files; ++number)
    ::fchmodat(AT_FDCWD, fmt::format("{}.{}", file.path_, number).c_str(), private_mode,
               AT_SYMLINK_NOFOLLOW);
  return begun;
}

bool RollingFile::is_open() {
  if (file_) return true;
  const auto now = std::chrono::steady_clock::now();
  if (now < next_attempt_) return false;
  next_attempt_ = now + between_attempts;
  return open_file().has_value();
}

platform::Result<> RollingFile::open_file() {
  platform::Descriptor file(::open(path_.c_str(),
                                   O_RDWR | O_APPEND | O_CREAT | O_NOFOLLOW | O_CLOEXEC,
                                   S_IRUSR | S_IWUSR | S_IRGRP | S_IWGRP | S_IROTH | S_IWOTH));
  struct stat status;
  if (!file || fstat(file.get(), &status) != 0) return platform::last_error();
  if (is_private_ && fchmod(file.get(), private_mode) != 0) return platform::last_error();
  auto size = static_cast<std::uint64_t>(status.st_size);
  auto whole = TRY(size_of_whole_lines(file.get(), size));
  if (whole < size && ftruncate(file.get(), static_cast<off_t>(whole)) != 0) {
    return platform::last_error();
  }
  file_ = std::move(file);
  size_ = whole;
  full_at_ = limits_.size;
  return {};
}

platform::Result<> RollingFile::roll() {
  for (int number = limits_.rolled_files; number > 0; --number) {
    auto from = number > 1 ? fmt::format("{}.{}", path_, number - 1) : path_;
    TRY(move(from, fmt::format("{}.{}", path_, number)));
  }
  auto opened = open_file();
  // The lines go on into the full file, which gets back the name it is looked for under.
  if (!opened) std::ignore = move(path_ + ".1", path_);
  return opened;
}

void RollingFile::write(const Lines& lines) {
  if (!is_open()) return;
  // A process that is killed while it writes leaves its write cut where a page of the file ends. So
  // that this is rarely inside a line, a write takes the lines that end before the page does, or
  // the one that reaches into the next.
  constexpr std::size_t page = 4096;
  std::size_t begin = 0;
  for (auto next = lines.ends.begin(); next != lines.ends.end();) {
    if (size_ >= full_at_) {
      if (auto rolled = roll(); !rolled) {
        auto warning = fmt::format("WARNING: Failed to rotate logfile {}: {}\n", path_,
                                   error::IoError(rolled.error()).to_text());
        write_fully(STDERR_FILENO, warning);
        full_at_ = size_ + limits_.size;  // trying at each line would push out the older files
      }
    }
    auto page_end = begin + page - size_ % page;
    auto end = *next++;
    while (next != lines.ends.end() && *next <= page_end && size_ + end - begin < full_at_) {
      end = *next++;
    }
    std::string_view bytes(lines.text.data() + begin, end - begin);
    auto written = write_fully(file_.get(), bytes);
    bool is_cut = written > 0 && written < bytes.size();
    if (!is_cut || ftruncate(file_.get(), static_cast<off_t>(size_)) != 0) size_ += written;
    begin = end;
  }
}

}  // namespace logger

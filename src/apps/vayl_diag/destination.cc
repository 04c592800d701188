/*
 * Decides once, in the constructor, how an archive gets to its place, from what stands at the path
 * and whether root is asking; the other methods act on that kind. The caller writes the archive in
 * draft_directory(), and check() reports the refused kinds before keep() hands the file to
 * place(). There it is copied into an existing file or renamed to its final path. Renaming works
 * only within one file system, hence the draft beside its target.
 */
#include "vayl_diag/destination.h"

#include <fcntl.h>
#include <fmt/chrono.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "async/blocking.h"
#include "async/time.h"
#include "error/try.h"
#include "platform/files.h"

namespace vayl_diag {
namespace {

// Without O_CREAT this only empties what exists: if the file has vanished since the constructor
// looked, opening fails.
fs::Result<> overwrite(const std::string& path, fs::TemporaryFile& archive) {
  fs::File target(platform::Descriptor(::open(path.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC)));
  if (target.descriptor() < 0) return std::unexpected(platform::last_error().error());
  // A device stays as it is. Whoever does not own the file cannot make it more private.
  struct ::stat status{};
  if (::fstat(target.descriptor(), &status) == 0 && S_ISREG(status.st_mode))
    std::ignore = ::fchmod(target.descriptor(), 0600);
  ::lseek(archive.file().descriptor(), 0, SEEK_SET);
  // Pieces of 256 KiB: with full reads, a 600 KiB archive goes over as 256, 256 and 88. A read of
  // size 0 ends the loop.
  std::vector<std::uint8_t> piece(256 << 10);
  while (std::size_t size = TRY(archive.file().read(piece)))
    TRY(target.write_all(std::span(piece).first(size)));
  return {};
}

}  // namespace

Destination::Destination(std::string output, bool is_root)
    : kind_(Kind::new_file), path_(std::move(output)) {
  std::error_code unknown;
  // status() follows links and lstat() does not, so a link to a directory counts as a directory,
  // for root too. A path that does not exist matches no branch and stays new_file.
  const auto status = std::filesystem::status(path_, unknown);
  struct ::stat itself{};
  const bool is_taken = ::lstat(path_.c_str(), &itself) == 0;
  if (std::filesystem::is_directory(status)) {
    kind_ = Kind::directory;
  } else if (is_root && is_taken && S_ISREG(itself.st_mode)) {
    kind_ = Kind::replaced_file;
  } else if (is_root && is_taken && S_ISLNK(itself.st_mode)) {
    kind_ = Kind::refused_link;
  } else if (is_root && is_taken && itself.st_uid != 0) {
    // Regular files and links are already dealt with, so this catches other things that root does
    // not own. Root's own devices fall through to `file`.
    kind_ = Kind::refused_pipe;
  } else if (std::filesystem::exists(status)) {
    kind_ = Kind::file;
  }
}

// Beside its place, from where it can be moved there; a file that exists may stand anywhere.
std::string Destination::draft_directory() const {
  if (kind_ == Kind::directory) return path_;
  if (kind_ == Kind::file) return std::filesystem::temp_directory_path();
  const std::filesystem::path parent = std::filesystem::path(path_).parent_path();
  // A bare name such as "out.zip" has an empty parent and means the current directory;
  // "logs/out.zip" gives "logs".
  return parent.empty() ? "." : parent.string();
}

fs::Result<> Destination::check() const {
  if (kind_ == Kind::refused_link)
    return std::unexpected(std::make_error_code(std::errc::too_many_symbolic_link_levels));
  if (kind_ == Kind::refused_pipe)
    return std::unexpected(std::make_error_code(std::errc::operation_not_permitted));
  if (kind_ == Kind::file && ::access(path_.c_str(), W_OK) != 0)
    return std::unexpected(platform::last_error().error());
  return {};
}

async::Task<error::Result<std::string>> Destination::keep(fs::TemporaryFile archive) const {
  // The work gets a copy of this object and owns the archive. The shared pointer lets the lambda,
  // whose captures are const, still move the file out.
  co_return co_await async::blocking(
      [self = *this, file = std::make_shared<fs::TemporaryFile>(std::move(archive))] {
        return place(self, std::move(*file));
      });
}

error::Result<std::string> Destination::place(const Destination& self, fs::TemporaryFile archive) {
  if (self.kind_ == Kind::file) {
    TRY(overwrite(self.path_, archive), self.failure());
    return self.path_;
  }
  if (self.kind_ == Kind::replaced_file) {
    if (std::rename(archive.path().c_str(), self.path_.c_str()) != 0)
      return std::unexpected(error::Error(platform::last_error().error()).context(self.failure()));
    archive.keep();
    return self.path_;
  }
  // Only a directory tries further names, and only when one is taken: after the plain name comes
  // "-2", then "-3". For new_file, a file that has appeared meanwhile is an error and is not
  // overwritten.
  for (int number = 1;; ++number) {
    std::string path = self.kind_ == Kind::directory ? self.path_in_directory(number) : self.path_;
    auto moved = platform::rename_to_new(archive.path(), path);
    if (moved) {
      archive.keep();
      return path;
    }
    if (moved.error() != std::errc::file_exists || self.kind_ != Kind::directory)
      return std::unexpected(error::Error(moved.error()).context(self.failure()));
  }
}

std::string Destination::path_in_directory(int number) const {
  const auto now = std::chrono::floor<std::chrono::seconds>(async::wall_now());
  const std::string suffix = number == 1 ? "" : fmt::format("-{}", number);
  return std::filesystem::path(path_) /
         fmt::format("vayl-debugging-info-{:%Y%m%d-%H%M%S}{}.zip", now, suffix);
}

std::string Destination::failure() const {
  return "Failed to write debug info to " +
         (kind_ == Kind::directory ? path_in_directory(1) : path_);
}

}  // namespace vayl_diag

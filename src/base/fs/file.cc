/*
 * Opens, reads, writes and copies files by descriptor. The open functions go through open_file,
 * which adds the flags that refuse a link and avoid waiting. Reading or copying a whole file
 * builds on File::read and File::write_all, which retry interrupted calls; write_all also carries
 * on after a partial write.
 */
#include "fs/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "error/try.h"
#include "text/bytes.h"
#include "text/utf8.h"

namespace fs {

namespace {

constexpr std::size_t chunk = 64 << 10;

Result<File> open_file(const std::string& path, int access) {
  // With O_NONBLOCK, opening a pipe returns at once: for reading it succeeds, for writing it fails
  // with ENXIO if nobody reads. Regular files are not affected.
  constexpr int always = O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  int opened;
  do {
    opened = ::open(path.c_str(), access | always, 0666);
  } while (opened < 0 && errno == EINTR);
  if (opened < 0) return platform::last_error();
  return File(platform::Descriptor(opened));
}

}  // namespace

Result<std::size_t> File::read(std::span<std::uint8_t> buffer) {
  ssize_t size;
  do {
    size = ::read(descriptor(), buffer.data(), buffer.size());
  } while (size < 0 && errno == EINTR);
  if (size < 0) return platform::last_error();
  return static_cast<std::size_t>(size);
}

Result<std::vector<std::uint8_t>> File::read_to_end(std::size_t most) try {
  std::vector<std::uint8_t> bytes;
  // Only a hint: the file may grow meanwhile, and those that the system makes up have no size.
  struct stat status = {};
  if (::fstat(descriptor(), &status) == 0) {
    // The extra byte lets the read that finds the end go without growing. It also exposes excess:
    // for 5 bytes and a limit of 4, room for 5 is reserved, and filling it exceeds the limit.
    bytes.reserve(std::min(static_cast<std::size_t>(status.st_size), most) + 1);
  }
  while (true) {
    std::size_t size = bytes.size();
    // Keeps at least one byte free, since a read into an empty buffer returns 0 and would pass for
    // the end. A file that reports size 0 starts with 1 byte, then grows to 2 * 1 + 65536.
    if (size == bytes.capacity()) bytes.reserve(2 * size + chunk);
    bytes.resize(bytes.capacity());
    std::size_t more = TRY(read(std::span(bytes).subspan(size)));
    bytes.resize(size + more);
    // Checked before the end is, and exactly `most` bytes are still allowed.
    if (bytes.size() > most) return std::unexpected(make_error_code(std::errc::file_too_large));
    if (more == 0) return bytes;
  }
} catch (const std::bad_alloc&) {
  return std::unexpected(error::IoKind::out_of_memory);
}

Result<> File::write_all(std::span<const std::uint8_t> bytes) {
  while (!bytes.empty()) {
    ssize_t size = ::write(descriptor(), bytes.data(), bytes.size());
    if (size < 0 && errno == EINTR) continue;
    if (size < 0) return platform::last_error();
    // Without this a write that takes nothing would repeat forever.
    if (size == 0) return std::unexpected(error::IoKind::write_zero);
    bytes = bytes.subspan(static_cast<std::size_t>(size));
  }
  return {};
}

Result<> File::write_all(std::string_view bytes) { return write_all(text::bytes_of(bytes)); }

Result<File> open_nofollow(const std::string& path) {
  return open_file(path, O_RDONLY | O_NONBLOCK);
}

Result<File> create_file_nofollow(const std::string& path) {
  return open_file(path, O_WRONLY | O_CREAT | O_TRUNC);
}

Result<File> open_append_nofollow(const std::string& path) {
  return open_file(path, O_WRONLY | O_APPEND | O_CREAT);
}

Result<std::vector<std::uint8_t>> read_nofollow(const std::string& path, std::size_t most) {
  return TRY(open_nofollow(path)).read_to_end(most);
}

Result<std::string> read_to_string_nofollow(const std::string& path) {
  auto bytes = TRY(read_nofollow(path));
  std::string text(bytes.begin(), bytes.end());
  if (!text::is_utf8(text)) {
    return std::unexpected(
        error::IoError(error::IoKind::invalid_data, "stream did not contain valid UTF-8"));
  }
  return text;
}

Result<std::uint64_t> copy_nofollow(const std::string& from, const std::string& to) {
  // Opened before the other file is created, so a missing source does not empty an existing copy.
  File source = TRY(open_nofollow(from));
  File copy = TRY(create_file_nofollow(to));
  std::vector<std::uint8_t> buffer(chunk);
  std::uint64_t total = 0;
  while (std::size_t size = TRY(source.read(buffer))) {
    TRY(copy.write_all(std::span(buffer).first(size)));
    total += size;
  }
  return total;
}

}  // namespace fs

#pragma once

#include <chrono>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <string>

#include "fs/temporary_file.h"
#include "zip/reader.h"

namespace zip {

// Writes an archive, one entry after the other, to a new file that only its owner may open. It
// takes no more memory for large entries than for small ones.
//
//   auto archive = TRY(zip::Writer::create("/tmp", largest_upload));
//   TRY(archive.add("results.json", now, results));
//   TRY(archive.add_file("en0.pcap", now, capture));
//   fs::TemporaryFile file = TRY(std::move(archive).finish());
//
// The archive fails with std::errc::file_too_large when it would exceed `most` bytes. It blocks.
class Writer {
 public:
  // In the time zone that the archive's readers shall see. Archives know the years 1980 to 2107.
  using Time = std::chrono::local_seconds;

  static fs::Result<Writer> create(const std::string& directory, std::uint64_t most);
  Writer(Writer&&) noexcept;
  ~Writer();

  fs::Result<> add_directory(const std::string& name, Time modified);
  fs::Result<> add(const std::string& name, Time modified, std::span<const std::uint8_t> content);
  fs::Result<> add(const std::string& name, Time modified, std::string_view content);
  // The bytes that an entry takes from a file, from its position on. Others may still write to it.
  struct Part {
    std::string_view heading;  // comes first
    std::uint64_t most = std::numeric_limits<std::uint64_t>::max();
  };
  // An entry must end before 4 GiB. When the file cannot be read, its entry is cut short and the
  // archive can go on.
  fs::Result<> add_file(const std::string& name, Time modified, fs::File& content);
  fs::Result<> add_file(const std::string& name, Time modified, fs::File& content, Part part);
  // The entry at which the other archive stands, of at most `longest` bytes, under another name.
  // One that is damaged or longer is cut short, and the archive can go on.
  fs::Result<> add_entry(const std::string& name, Time modified, Reader& of, std::uint64_t longest);

  fs::Result<fs::TemporaryFile> finish() &&;

  const std::string& path() const;  // of the file, until it is finished

 private:
  struct Archive;
  explicit Writer(std::unique_ptr<Archive> archive);

  std::unique_ptr<Archive> archive_;
};

}  // namespace zip

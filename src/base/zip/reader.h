#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/file.h"

namespace zip {

struct Entry {
  std::string name;  // its bytes, which may be any
  std::uint64_t size = 0;
  bool is_link = false;

  bool is_directory() const { return name.ends_with('/') || name.ends_with('\\'); }
};

// Reads an archive in the order of its directory. Blocks.
//
//   auto archive = TRY(zip::Reader::open(file));
//   while (auto entry = TRY(archive.next())) save(entry->name, TRY(archive.read(most)));
class Reader {
 public:
  static fs::Result<Reader> open(const fs::File& file);
  Reader(Reader&&) noexcept;
  ~Reader();

  fs::Result<std::optional<Entry>> next();
  // The content of the entry that next() gave last. Fails with std::errc::file_too_large when it
  // has more than `most` bytes, whatever size the archive names.
  fs::Result<std::vector<std::uint8_t>> read(std::size_t most);
  // Reads the content piece by piece. An error from `take` ends the reading.
  using Take = std::function<fs::Result<>(std::span<const std::uint8_t> piece)>;
  fs::Result<> read(std::uint64_t most, const Take& take);

 private:
  struct Archive;
  explicit Reader(std::unique_ptr<Archive> archive);

  std::unique_ptr<Archive> archive_;
};

}  // namespace zip

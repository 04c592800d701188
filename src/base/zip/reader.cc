#include "zip/reader.h"

#include <minizip/unzip.h>

#include "error/try.h"
#include "zip/stream.h"

namespace zip {

namespace {

constexpr uLong is_encrypted = 1;
constexpr uLong unix_file_type = 0xf000, unix_link = 0xa000;

std::unexpected<error::IoError> damaged(const char* what) {
  return std::unexpected(error::IoError(error::IoKind::invalid_data, what));
}

}  // namespace

struct Reader::Archive {
  ~Archive() {
    if (zip) unzClose(zip);
  }

  std::unique_ptr<Stream> stream;
  unzFile zip = nullptr;
  bool begun = false;
  bool encrypted = false;
};

Reader::Reader(std::unique_ptr<Archive> archive) : archive_(std::move(archive)) {}
Reader::Reader(Reader&&) noexcept = default;
Reader::~Reader() = default;

fs::Result<Reader> Reader::open(const fs::File& file) {
  std::unique_ptr<Archive> archive(new Archive{TRY(Stream::open(file, 0))});
  auto functions = archive->stream->functions();
  archive->zip = unzOpen2_64(nullptr, &functions);
  if (!archive->zip) return damaged("this is no zip archive");
  return Reader(std::move(archive));
}

fs::Result<std::optional<Entry>> Reader::next() {
  unzFile zip = archive_->zip;
  int status = std::exchange(archive_->begun, true) ? unzGoToNextFile(zip) : unzGoToFirstFile(zip);
  if (status == UNZ_END_OF_LIST_OF_FILE) return std::nullopt;
  unz_file_info64 info{};
  if (status == UNZ_OK) {
    status = unzGetCurrentFileInfo64(zip, &info, nullptr, 0, nullptr, 0, nullptr, 0);
  }
  std::string name(info.size_filename, '\0');
  if (status == UNZ_OK) {
    status = unzGetCurrentFileInfo64(zip, &info, name.data(), name.size(), nullptr, 0, nullptr, 0);
  }
  if (status != UNZ_OK) return damaged("the directory of the archive is damaged");
  archive_->encrypted = info.flag & is_encrypted;
  return Entry{.name = std::move(name),
               .size = info.uncompressed_size,
               .is_link = (info.external_fa >> 16 & unix_file_type) == unix_link};
}

fs::Result<std::vector<std::uint8_t>> Reader::read(std::size_t most) {
  std::vector<std::uint8_t> content;
  TRY(read(most, [&content](std::span<const std::uint8_t> piece) -> fs::Result<> {
    content.insert(content.end(), piece.begin(), piece.end());
    return {};
  }));
  return content;
}

fs::Result<> Reader::read(std::uint64_t most, const Take& take) {
  if (archive_->encrypted) return damaged("the entry is encrypted");
  unzFile zip = archive_->zip;
  if (unzOpenCurrentFile(zip) != UNZ_OK) return damaged("the entry is damaged");
  std::vector<std::uint8_t> chunk(64 * 1024);
  int size = 0;
  fs::Result<> taken;
  while (taken &&
         (size = unzReadCurrentFile(zip, chunk.data(), static_cast<unsigned>(chunk.size()))) > 0) {
    const auto piece = std::span(chunk).first(static_cast<std::size_t>(size));
    if (piece.size() > most) {
      taken = std::unexpected(make_error_code(std::errc::file_too_large));
    } else {
      most -= piece.size();
      taken = take(piece);
    }
  }
  // Closing compares the checksum, when all was read.
  const bool is_sound = unzCloseCurrentFile(zip) == UNZ_OK && size >= 0;
  if (!taken) return taken;
  if (!is_sound) return damaged("the entry is damaged");
  return {};
}

}  // namespace zip

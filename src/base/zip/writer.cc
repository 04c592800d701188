#include "zip/writer.h"

#include <minizip/zip.h>

#include <algorithm>
#include <limits>
#include <vector>

#include "error/try.h"
#include "text/bytes.h"
#include "zip/stream.h"

namespace zip {

namespace {

constexpr std::uint64_t largest_entry = std::numeric_limits<std::uint32_t>::max() - 1;
constexpr std::size_t longest_name = std::numeric_limits<std::uint16_t>::max();
constexpr uLong made_by_dos = 0;  // the entries carry no permissions
constexpr uLong name_is_utf8 = 1 << 11;
constexpr uLong is_directory = 0x10;

constexpr std::size_t chunk_size = 64 * 1024;

// The date and the time of MS-DOS, in steps of two seconds.
uLong dos_time(Writer::Time time) {
  auto day = std::chrono::floor<std::chrono::days>(time);
  std::chrono::year_month_day date(day);
  std::chrono::hh_mm_ss clock(time - day);
  int year = int(date.year()) - 1980;
  if (year < 0 || year > 127) return 1 << 21 | 1 << 16;  // its first day
  return static_cast<uLong>(year) << 25 | uLong{unsigned(date.month())} << 21 |
         uLong{unsigned(date.day())} << 16 | static_cast<uLong>(clock.hours().count()) << 11 |
         static_cast<uLong>(clock.minutes().count()) << 5 |
         static_cast<uLong>(clock.seconds().count()) / 2;
}

}  // namespace

struct Writer::Archive {
  ~Archive() {
    if (zip) zipClose(zip, nullptr);
  }

  fs::Result<> check(int status) const {
    if (stream->failure()) return std::unexpected(stream->failure());
    if (status != ZIP_OK) {
      return std::unexpected(error::IoError(error::IoKind::other, "the archive cannot be written"));
    }
    return {};
  }

  fs::Result<> begin(const std::string& name, Time modified, uLong attributes = 0) const {
    if (name.size() > longest_name) {
      return std::unexpected(error::IoError(error::IoKind::invalid_input, "the name is too long"));
    }
    TRY(check(ZIP_OK));
    zip_fileinfo info{.dosDate = dos_time(modified), .external_fa = attributes};
    return check(zipOpenNewFileInZip4_64(zip, name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr,
                                         Z_DEFLATED, Z_DEFAULT_COMPRESSION, 0, -MAX_WBITS,
                                         DEF_MEM_LEVEL, Z_DEFAULT_STRATEGY, nullptr, 0, made_by_dos,
                                         name_is_utf8, 0));
  }
  fs::Result<> write(std::span<const std::uint8_t> bytes) const {
    return check(zipWriteInFileInZip(zip, bytes.data(), static_cast<unsigned>(bytes.size())));
  }
  fs::Result<> end() const { return check(zipCloseFileInZip(zip)); }

  fs::TemporaryFile file;
  std::unique_ptr<Stream> stream;
  zipFile zip = nullptr;
};

Writer::Writer(std::unique_ptr<Archive> archive) : archive_(std::move(archive)) {}
Writer::Writer(Writer&&) noexcept = default;
Writer::~Writer() = default;

fs::Result<Writer> Writer::create(const std::string& directory, std::uint64_t most) {
  auto file = TRY(fs::TemporaryFile::create(directory, ".tmp", ".zip"));
  auto stream = TRY(Stream::open(file.file(), most));
  std::unique_ptr<Archive> archive(new Archive{std::move(file), std::move(stream)});
  auto functions = archive->stream->functions();
  archive->zip = zipOpen2_64(nullptr, APPEND_STATUS_CREATE, nullptr, &functions);
  if (!archive->zip) return std::unexpected(error::IoKind::out_of_memory);
  return Writer(std::move(archive));
}

fs::Result<> Writer::add_directory(const std::string& name, Time modified) {
  TRY(archive_->begin(name + '/', modified, is_directory));
  return archive_->end();
}

fs::Result<> Writer::add(const std::string& name, Time modified,
                         std::span<const std::uint8_t> content) {
  if (content.size() > largest_entry) {
    return std::unexpected(make_error_code(std::errc::file_too_large));
  }
  TRY(archive_->begin(name, modified));
  TRY(archive_->write(content));
  return archive_->end();
}

fs::Result<> Writer::add(const std::string& name, Time modified, std::string_view content) {
  return add(name, modified, text::bytes_of(content));
}

fs::Result<> Writer::add_file(const std::string& name, Time modified, fs::File& content) {
  return add_file(name, modified, content, {});
}

fs::Result<> Writer::add_file(const std::string& name, Time modified, fs::File& content,
                              Part part) {
  TRY(archive_->begin(name, modified));
  TRY(archive_->write(text::bytes_of(part.heading)));
  std::vector<std::uint8_t> chunk(chunk_size);
  fs::Result<std::size_t> size;
  std::uint64_t total = 0;
  auto next = [&] {
    return std::span(chunk).first(std::min<std::uint64_t>(chunk_size, part.most - total));
  };
  while ((size = content.read(next())) && *size > 0) {
    total += *size;
    if (total > largest_entry) {
      size = std::unexpected(make_error_code(std::errc::file_too_large));
      break;
    }
    TRY(archive_->write(std::span(chunk).first(*size)));
  }
  TRY(archive_->end());
  if (!size) return std::unexpected(size.error());
  return {};
}

fs::Result<> Writer::add_entry(const std::string& name, Time modified, Reader& of,
                               std::uint64_t longest) {
  TRY(archive_->begin(name, modified));
  auto copied =
      of.read(std::min(longest, largest_entry),
              [this](std::span<const std::uint8_t> piece) { return archive_->write(piece); });
  TRY(archive_->end());
  return copied;
}

const std::string& Writer::path() const { return archive_->file.path(); }

fs::Result<fs::TemporaryFile> Writer::finish() && {
  auto archive = std::move(archive_);
  TRY(archive->check(ZIP_OK));
  TRY(archive->check(zipClose(std::exchange(archive->zip, nullptr), nullptr)));
  if (auto failure = archive->stream->flush()) return std::unexpected(failure);
  return std::move(archive->file);
}

}  // namespace zip

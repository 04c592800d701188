/*
 * Writes archives to /tmp with Writer and reads them back with Reader, once also with Python's
 * zipfile. Most content is random and hardly compresses, so an archive reaches its byte limit at a
 * predictable size. The tests tell two kinds of failure apart: exceeding the limit ends the
 * archive, while an unreadable file or an overlong source entry still lets later entries follow.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <cstdio>

#include "platform/random.h"
#include "text/bytes.h"
#include "zip/reader.h"
#include "zip/writer.h"

namespace zip {
namespace {

using std::chrono::local_days;
using testing::ElementsAre;

constexpr std::uint64_t megabyte = 1 << 20;
// Archives keep times in steps of two seconds, so noon comes back exactly and can be compared as
// text.
const Writer::Time noon = local_days(std::chrono::year(2026) / 12 / 26) + std::chrono::hours(12);

// Runs another program on an archive and returns its output.
std::string output_of(const std::string& command) {
  // popen hands the command to a shell, so the caller does the quoting.
  std::FILE* pipe = ::popen(command.c_str(), "r");
  std::string output(4096, '\0');
  // Items of one byte make fread's count the length. Output beyond 4096 bytes is not read.
  output.resize(std::fread(output.data(), 1, output.size(), pipe));
  ::pclose(pipe);
  return output;
}

std::vector<std::uint8_t> random_bytes(std::size_t size) {
  std::vector<std::uint8_t> bytes(size);
  platform::fill_random(bytes);
  return bytes;
}

// Rewinds after writing, as add_file reads from the position on and would otherwise find nothing.
fs::TemporaryFile file_with(std::span<const std::uint8_t> content) {
  auto file = fs::TemporaryFile::create("/tmp").value();
  file.file().write_all(content).value();
  ::lseek(file.file().descriptor(), 0, SEEK_SET);
  return file;
}

TEST(Zip, IsReadByUsAndByOthers) {
  auto capture = random_bytes(3 * megabyte);
  auto source = file_with(capture);
  auto archive = Writer::create("/tmp", 4 * megabyte).value();
  ASSERT_TRUE(archive.add("results.json", noon, "{}"));
  ASSERT_TRUE(archive.add_directory("straße", noon));
  ASSERT_TRUE(archive.add_file("straße/en0.pcap", noon, source.file()));
  // 1970 is before the first year that an archive knows: the entry is expected at the start of
  // 1980.
  ASSERT_TRUE(archive.add("old", local_days(std::chrono::year(1970) / 1 / 1), ""));
  auto file = std::move(archive).finish();
  ASSERT_TRUE(file) << file.error().to_text();

  struct stat status;
  ASSERT_EQ(::stat(file->path().c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);

  auto reader = Reader::open(file->file()).value();
  std::vector<std::string> names;
  while (auto entry = reader.next().value()) {
    names.push_back(entry->name);
    // The other entries stay unread, so next() must also get past content that nobody asked for.
    if (entry->name != "straße/en0.pcap") continue;
    EXPECT_EQ(entry->size, capture.size());
    EXPECT_EQ(reader.read(capture.size()), capture);
    // The same entry is read again, with a limit one byte below its size.
    EXPECT_EQ(reader.read(capture.size() - 1).error().code(), EFBIG);
  }
  EXPECT_THAT(names, ElementsAre("results.json", "straße/", "straße/en0.pcap", "old"));

  // Of the four entries, [1::2] picks the second and the last. testzip() gives None when it finds
  // no damaged entry.
  EXPECT_EQ(output_of("python3 -c 'import sys, zipfile\n"
                      "with zipfile.ZipFile(sys.argv[1]) as z:\n"
                      "  print(z.testzip(), [(i.filename, i.date_time, i.is_dir()) for i in "
                      "z.infolist()[1::2]])' " +
                      file->path()),
            "None [('straße/', (2026, 12, 26, 12, 0, 0), True), "
            "('old', (1980, 1, 1, 0, 0, 0), False)]\n");
}

TEST(Zip, NeverExceedsItsLimit) {
  auto archive = Writer::create("/tmp", megabyte).value();
  EXPECT_TRUE(archive.add("small", noon, random_bytes(megabyte / 2)));
  auto source = file_with(random_bytes(megabyte));
  // Half a megabyte fits, another whole one does not. From then on even an empty entry and
  // finish() fail in the same way.
  EXPECT_EQ(archive.add_file("large", noon, source.file()).error().code(), EFBIG);
  EXPECT_EQ(archive.add("small", noon, "").error().code(), EFBIG);
  EXPECT_EQ(std::move(archive).finish().error().code(), EFBIG);
}

TEST(Zip, GoesOnWithoutAFileThatCannotBeRead) {
  auto archive = Writer::create("/tmp", megabyte).value();
  auto directory = fs::open_nofollow("/tmp").value();
  EXPECT_EQ(archive.add_file("directory", noon, directory).error().code(), EISDIR);
  EXPECT_TRUE(archive.add("other", noon, "text"));
  EXPECT_TRUE(std::move(archive).finish());
}

TEST(Zip, EntriesMoveToAnotherArchiveUnlessTheyAreTooLong) {
  const auto content = random_bytes(megabyte);
  auto first = Writer::create("/tmp", 2 * megabyte).value();
  ASSERT_TRUE(first.add("one", noon, content));
  auto file = std::move(first).finish().value();

  auto reader = Reader::open(file.file()).value();
  ASSERT_TRUE(reader.next().value());
  auto second = Writer::create("/tmp", 4 * megabyte).value();
  EXPECT_TRUE(second.add_entry("whole", noon, reader, megabyte));
  // The limit is inclusive: 1048576 bytes pass, 1048575 do not. The reader still stands at the
  // same entry.
  EXPECT_EQ(second.add_entry("cut", noon, reader, megabyte - 1).error().code(), EFBIG);
  auto result = std::move(second).finish().value();

  auto copies = Reader::open(result.file()).value();
  EXPECT_EQ(copies.next().value()->name, "whole");
  EXPECT_EQ(copies.read(megabyte), content);
  EXPECT_LT(copies.next().value()->size, megabyte);
  EXPECT_TRUE(copies.read(megabyte));
}

TEST(Zip, RefusesWhatIsNoArchive) {
  EXPECT_EQ(Reader::open(file_with({}).file()).error().kind(), error::IoKind::invalid_data);

  auto archive = Writer::create("/tmp", megabyte).value();
  ASSERT_TRUE(archive.add("entry", noon, random_bytes(1000)));
  auto file = std::move(archive).finish().value();
  // Zeros at offset 500 fall within the 1000 random bytes, so the entry is still found and only
  // reading it fails.
  std::array<std::uint8_t, 3> other = {};
  ::pwrite(file.file().descriptor(), other.data(), other.size(), 500);
  auto reader = Reader::open(file.file()).value();
  ASSERT_TRUE(reader.next().value());
  EXPECT_EQ(reader.read(megabyte).error().kind(), error::IoKind::invalid_data);
}

}  // namespace
}  // namespace zip

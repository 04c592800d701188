// The archive, what the daemon's archive adds to it, and its place.

#include "vayl_diag/archive.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "error/try.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "text/bytes.h"
#include "vayl_diag/destination.h"
#include "vayl_diag/privileged.h"

namespace vayl_diag {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr Archive::Time noon{};

struct Folder : platform::TemporaryRoot {
  Folder() { std::filesystem::create_directories(path()); }
  std::string path(const std::string& name = "") const {
    return platform::resolve("/archives/" + name);
  }
};

// The names, in their order, with what they hold.
std::vector<std::string> content_of(const std::string& path) {
  std::vector<std::string> entries;
  auto reader = zip::Reader::open(fs::open_nofollow(path).value()).value();
  while (auto entry = reader.next().value())
    entries.push_back(entry->name + "=" +
                      std::string(text::characters_of(reader.read(1 << 20).value())));
  return entries;
}

ASYNC_TEST(PrivilegedArchive, IsMergedWithoutWhatWouldLandElsewhere) {
  const Folder folder;
  auto daemon = zip::Writer::create(folder.path(), 1 << 20).value();
  for (const char* name : {"../x", "/etc/passwd", "a//b", "a\\b", "crash/1", "crash/2", "crash",
                           "crash/1/x", "version.txt", "rules.txt"})
    EXPECT_TRUE(daemon.add(name, noon, name));
  const fs::TemporaryFile file = std::move(daemon).finish().value();

  PrivilegedArchive privileged = PrivilegedArchive::open(file.path()).value();
  Entries readable = {{"crash", "mine"}, {"date.txt", "today"}};
  make_room(readable, privileged);
  EXPECT_EQ(readable.size(), 1u);

  Archive archive = (co_await Archive::create(folder.path(), noon)).value();
  const std::string missing = co_await merge(&archive, privileged, {"version.txt"});
  for (const char* refused : {"'../x'", "'/etc/passwd'", "'a//b'", "'a\\b'", "'crash'", "/1/x'"})
    EXPECT_THAT(missing, HasSubstr(refused));
  EXPECT_TRUE(co_await archive.add(std::move(readable)));
  const fs::TemporaryFile result = (co_await std::move(archive).finish()).value();
  EXPECT_THAT(content_of(result.path()),
              ElementsAre("crash/=", "crash/1=crash/1", "crash/2=crash/2", "rules.txt=rules.txt",
                          "date.txt=today"));
}

ASYNC_TEST(PrivilegedArchive, ThatIsDamagedIsToldOf) {
  const Folder folder;
  std::ofstream(folder.path("broken.zip")) << "no archive";
  EXPECT_THAT(PrivilegedArchive::open(folder.path("broken.zip")).error(),
              HasSubstr("this is no zip archive"));
  EXPECT_FALSE(PrivilegedArchive::open(folder.path("missing.zip")));
  co_return;
}

ASYNC_TEST_ON_THREADS(Archive, LeavesNothingWhenItIsDroppedWhileALargeFileIsWritten) {
  const Folder folder;
  const std::string capture = platform::resolve("/capture.pcap");
  std::ofstream(capture) << "";
  std::filesystem::resize_file(capture, 250'000'000);
  {
    Archive archive = (co_await Archive::create(folder.path(), noon)).value();
    using namespace diagnostic_provider;
    EXPECT_FALSE(co_await async::timeout(
        std::chrono::milliseconds(50),
        archive.add("capture.pcap", FileToRead{ReadPath::unchecked(capture)})));
  }
  EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

async::Task<error::Result<std::string>> keep(std::string output, std::string content,
                                             bool is_root = false) {
  const Destination destination(std::move(output), is_root);
  CO_TRY(destination.check());
  auto draft = fs::TemporaryFile::create(destination.draft_directory()).value();
  EXPECT_TRUE(draft.file().write_all(content));
  co_return co_await destination.keep(std::move(draft));
}

ASYNC_TEST(Destination, NeverReplacesAnArchiveButOverwritesAFileThatWasMadeForOne) {
  const Folder folder;
  auto mode_of = [](const std::string& path) {
    struct ::stat status{};
    EXPECT_EQ(::stat(path.c_str(), &status), 0);
    return status.st_mode & 0777;
  };
  const std::string first = (co_await keep(folder.path(), "1")).value();
  const std::string second = (co_await keep(folder.path(), "2")).value();
  EXPECT_NE(first, second);
  EXPECT_THAT(first, testing::MatchesRegex(".*/vayl-debugging-info-[0-9]{8}-[0-9]{6}.zip"));
  EXPECT_EQ(mode_of(first), 0600u);

  const std::string file = folder.path("archive");
  EXPECT_EQ(co_await keep(file, "new"), file);
  EXPECT_EQ(mode_of(file), 0600u);
  std::ifstream held(file);  // as whoever has made it
  EXPECT_EQ(co_await keep(file, "longer"), file);
  std::string line;
  std::getline(held, line);
  EXPECT_EQ(line, "longer");

  const Destination nowhere(folder.path("missing/archive"));
  EXPECT_FALSE(co_await Archive::create(nowhere.draft_directory(), noon));
}

ASYNC_TEST(Destination, OfRootIsNoFileOfSomebodyElse) {
  const Folder folder;
  const std::string file = folder.path("diag.zip"), link = folder.path("report.zip");
  std::ofstream(file) << "theirs";
  std::ifstream held(file);
  EXPECT_EQ(co_await keep(file, "secret", true), file);
  std::string line;
  std::getline(held, line);
  EXPECT_EQ(line, "theirs");
  EXPECT_EQ(std::filesystem::file_size(file), 6u);

  std::filesystem::create_symlink(file, link);
  EXPECT_FALSE(co_await keep(link, "archive", true));
  EXPECT_EQ(std::filesystem::file_size(file), 6u);

  const std::string pipe = folder.path("pipe.zip");
  EXPECT_EQ(::mkfifo(pipe.c_str(), 0666), 0);
  std::ignore = ::chown(pipe.c_str(), 65534, 65534);
  const platform::Descriptor reader(::open(pipe.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  EXPECT_FALSE(co_await keep(pipe, "secret", true));
}

}  // namespace
}  // namespace vayl_diag

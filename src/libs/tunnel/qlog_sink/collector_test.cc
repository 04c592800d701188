/*
 * Tests the ring by itself, then the collector with its thread, and the trimming of the log
 * directory. The ring tests compare snapshots with the exact records pushed, so they depend on the
 * fixed size that record() gives. The collector test cannot know how many events the thread keeps
 * up with, so it checks that written and dropped ones add up.
 */
#include "qlog_sink/collector.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <thread>

#include "async/testing.h"
#include "fs/directory.h"
#include "fs/remove.h"
#include "json/value.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "qlog_sink/directory.h"
#include "qlog_sink/ring.h"

namespace qlog_sink {
namespace {

constexpr std::size_t mebibyte = 1 << 20;

// Exactly 1000 bytes: the separator, seven digits, 991 spaces and the newline. Adding a million
// keeps the number at seven digits.
std::string record(std::size_t number) {
  return "\x1e" + std::to_string(1'000'000 + number) + std::string(991, ' ') + "\n";
}

TEST(QlogRing, KeepsTheLatestWholeRecordsWithinItsBound) {
  platform::TemporaryRoot root;
  const std::string traces = paths::create_qlog_dir().value(), buffer = traces + "/buffer";
  // The files are the older ones plus the current one. A bound of 0 still keeps one older file,
  // which makes 2; 3 MiB and 1 byte round up to four, which makes 5.
  for (auto [max_bytes, files] : {std::pair{0uz, 2uz}, {mebibyte, 2}, {3 * mebibyte + 1, 5}}) {
    FileBackedQlogRing ring(max_bytes);
    ring.push_records(record(0));  // too early
    ring.start(buffer, "header\n").value();
    std::string all;
    // 9 batches of 700 are 6300 records, or six full files of 1049 and 6 more. As 700 does not
    // divide 1049, files fill up in the middle of a batch.
    for (std::size_t batch = 0; batch < 9; ++batch) {
      std::string records;
      for (std::size_t i = 0; i < 700; ++i) records += record(700 * batch + i);
      ring.push_records(records);
      all += records;
    }
    EXPECT_EQ(fs::read_dir(buffer)->size(), files);

    // A full file has 1049 records, so the sixth has been followed by 6.
    const std::size_t kept = ((files - 1) * 1049 + 6) * 1000;
    auto snapshot =
        fs::read_to_string_nofollow(ring.write_snapshot_to_dir("id", "flush", traces, 0).value());
    // Compared as a bool, so that a failure prints the size and not megabytes of text.
    EXPECT_TRUE(snapshot == "header\n" + all.substr(all.size() - kept)) << snapshot->size();
    ring.remove_files();
    EXPECT_FALSE(fs::read_dir(buffer));
  }
}

TEST(QlogRing, GoesOnAfterItsDirectoryWasDeleted) {
  platform::TemporaryRoot root;
  const std::string traces = paths::create_qlog_dir().value(), buffer = traces + "/buffer";
  FileBackedQlogRing ring(mebibyte);
  ring.start(buffer, "header\n").value();
  ring.push_records(record(0));
  fs::remove_dir_all_nofollow(traces).value();
  // The open file already holds one record, so 1048 more fill it. It cannot be renamed, the
  // directory is made again, and the last 52 records go to a new file.
  for (std::size_t i = 0; i < 1100; ++i) ring.push_records(record(i));
  EXPECT_EQ(fs::read_dir(buffer)->size(), 1u) << "the full file has gone with the directory";

  fs::remove_dir_all_nofollow(traces).value();
  fs::create_file_nofollow(traces).value();  // in the directory's place
  // After 997 more records the file is full, and no new one can be made while a plain file blocks
  // the path. The other 103 are lost.
  for (std::size_t i = 0; i < 1100; ++i) ring.push_records(record(i));
  fs::remove_file_nofollow(traces).value();
  // This push finds no open file and makes one, so the snapshot has only this record, after the
  // header kept in memory.
  ring.push_records(record(7));
  auto snapshot =
      ring.write_snapshot_to_dir("id", "flush", paths::create_qlog_dir().value(), 0).value();
  EXPECT_EQ(fs::read_to_string_nofollow(snapshot), "header\n" + record(7));
}

ASYNC_TEST_ON_THREADS(QlogCollector, AccountsForEveryEventOfAFlood) {
  platform::TemporaryRoot root;
  const std::string traces = paths::create_qlog_dir().value();
  QlogCollectorHandle collector(50 * mebibyte);
  auto sink = collector.create_sink("id");
  // No log has started, so there is neither header nor record and the snapshot is empty.
  EXPECT_EQ(fs::read_to_string_nofollow((co_await collector.flush("id", traces)).value()), "");

  constexpr std::size_t flood = 100'000;
  const json::Value data;
  EXPECT_TRUE(sink->start_log({}));
  for (std::size_t i = 0; i < flood; ++i)
    std::ignore = sink->add_json_event({.name = "e", .data = data}, {});
  std::string trace =
      fs::read_to_string_nofollow((co_await collector.flush("id", traces)).value()).value();

  // The last record is either the count of dropped events or an ordinary event without that field.
  auto last = json::Value::parse(trace.substr(trace.rfind('\x1e') + 1)).value();
  const json::Value* dropped = last.find("data")->find("dropped_events");
  // One separator belongs to the header and one to the count, if there is one. With 20,002
  // separators and a count, 20,000 events were written and 80,000 must have been dropped. The sum
  // needs a ring that discards nothing: 50 MiB leaves about 524 bytes for each event.
  const std::size_t written =
      static_cast<std::size_t>(std::ranges::count(trace, '\x1e')) - 1 - (dropped != nullptr);
  EXPECT_GE(written, QlogCollectorHandle::most_pending);
  EXPECT_EQ(written + (dropped ? *dropped->as_u64() : 0), flood);
  EXPECT_FALSE(co_await collector.flush("id", traces + "/missing"));
}

// The files are sparse: they take no space here.
TEST(QlogDirectory, HasRoomForAnotherLogOnceTheOldestAreGone) {
  platform::TemporaryRoot root;
  const std::string directory = paths::create_qlog_dir().value();
  // Four files of 256 MiB fill largest_directory exactly. The pauses give them distinct times, so
  // that "a" is clearly the oldest.
  for (std::string name : {"a", "b", "c", "d"}) {
    fs::File file = fs::create_file_nofollow(directory + "/" + name).value();
    ASSERT_EQ(::ftruncate(file.descriptor(), 256 << 20), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(directory_with_room(), directory);
  EXPECT_THAT(fs::read_dir(directory).value(), testing::UnorderedElementsAre("b", "c", "d"));
}

TEST(QlogRing, EndsASnapshotWithTheCountOfWhatWasDropped) {
  platform::TemporaryRoot root;
  // The ring was never started, so the count is the only record in the snapshot.
  auto path =
      FileBackedQlogRing(0).write_snapshot_to_dir("ab", "final", *paths::create_qlog_dir(), 3);
  EXPECT_THAT(path.value(), testing::MatchesRegex(".*/ab-final-[0-9]+\\.sqlog"));
  EXPECT_THAT(
      fs::read_to_string_nofollow(*path).value(),
      testing::HasSubstr(R"("name":"qz:qlog_events_dropped","data":{"dropped_events":3}})"));
}

}  // namespace
}  // namespace qlog_sink

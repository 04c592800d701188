/*
 * Keeps the newest records of a log in a current file and numbered older ones, and joins them into
 * snapshots. push_records() fills the current file; when it is over its size, rotate() renames it,
 * deletes the oldest beyond the limit and lets open() make a fresh one. The header stays in
 * memory, so it outlives the files. Nothing here locks, so calls must not overlap.
 */
#include "qlog_sink/ring.h"

#include <fmt/format.h>

#include <cstdio>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/remove.h"
#include "json/value.h"
#include "qlog/sink.h"

namespace qlog_sink {
namespace {

std::string current_file(const std::string& directory) { return directory + "/qlog.buffer"; }

// A file that has gone is passed over.
fs::Result<> append_file(fs::File& to, const std::string& path) {
  auto from = fs::open_nofollow(path);
  if (!from) return {};
  return to.write_all(TRY(from->read_to_end()));
}

fs::Result<> append_dropped_count(fs::File& to, std::uint64_t dropped) {
  const json::Value data = json::Object{{"dropped_events", dropped}};
  qlog::RecordBuffer record;
  record.add(qlog::JsonEvent{.name = "qz:qlog_events_dropped", .data = data});
  return to.write_all(record.view());
}

}  // namespace

// Rounds up to whole files, and to one at least: 1.5 MiB gives 2.
FileBackedQlogRing::FileBackedQlogRing(std::size_t max_bytes)
    : most_older_files_(std::max<std::size_t>(1, (max_bytes + chunk_size - 1) / chunk_size)) {}

fs::Result<> FileBackedQlogRing::start(std::string directory, std::string header) {
  TRY(fs::create_dir_all_safe(directory));
  current_ = TRY(fs::create_file_nofollow(current_file(directory)));
  // Members change only after both steps that can fail, except for current_, which is assigned by
  // the last of them.
  directory_ = std::move(directory);
  header_ = std::move(header);
  current_size_ = oldest_ = next_ = 0;
  return {};
}

void FileBackedQlogRing::push_records(std::string_view records) {
  // After a failed open() each push tries again. An empty directory_ means that no log has
  // started.
  if (!current_ && !directory_.empty()) std::ignore = open();
  while (current_ && !records.empty()) {
    // Each record begins with this byte, which JSON cannot hold.
    std::size_t room = chunk_size - std::min(current_size_, chunk_size);
    // The search starts one past the room left, so a piece that ends at a separator always
    // overfills the file, and no piece is empty. With 1,048,000 bytes written, 576 are left; the
    // next separator, for records of 1000 bytes, is at 1000, so one more record goes in and the
    // file is rotated at 1,049,000.
    std::string_view piece = records.substr(0, records.find('\x1e', room + 1));
    records.remove_prefix(piece.size());
    auto written = current_->write_all(piece);
    // Counted even if the write failed, so a file that cannot be written is replaced in time as
    // well.
    current_size_ += piece.size();
    if (current_size_ > chunk_size) {
      if (auto rotated = rotate(); !rotated) written = rotated;
    }
    if (!written)
      LOG_DEBUG("Failed to write qlog record to file-backed buffer").with("err", written.error());
  }
}

std::string FileBackedQlogRing::older_file(std::uint64_t number) const {
  return fmt::format("{}.{}", current_file(directory_), number);
}

// The full file is closed first. If somebody has deleted the directory, nothing else would free its
// space.
fs::Result<> FileBackedQlogRing::rotate() {
  current_.reset();
  // The number advances only if the rename worked, so the numbers have no gap.
  if (std::rename(current_file(directory_).c_str(), older_file(next_).c_str()) == 0) ++next_;
  // With a limit of 2, oldest_ 0 and next_ 3, file 0 is deleted and 1 becomes the oldest.
  if (next_ - oldest_ > most_older_files_)
    std::ignore = fs::remove_file_nofollow(older_file(oldest_++));
  return open();
}

// Empties a full file that could not be moved aside.
fs::Result<> FileBackedQlogRing::open() {
  TRY(fs::create_dir_all_safe(directory_));
  current_ = TRY(fs::create_file_nofollow(current_file(directory_)));
  current_size_ = 0;
  return {};
}

fs::Result<std::string> FileBackedQlogRing::write_snapshot_to_dir(std::string_view id,
                                                                  std::string_view label,
                                                                  const std::string& directory,
                                                                  std::uint64_t dropped) const {
  auto seconds = async::wall_now().time_since_epoch() / std::chrono::seconds(1);
  if (seconds < 0)
    return std::unexpected(error::IoError(error::IoKind::other, "the clock is before the epoch"));
  std::string path = fmt::format("{}/{}-{}-{}.sqlog", directory, id, label, seconds);
  fs::File snapshot = TRY(fs::create_file_nofollow(path));
  TRY(snapshot.write_all(header_));
  // Ascending numbers, then the current file, give the records in the order in which they came.
  for (std::uint64_t number = oldest_; number < next_; ++number)
    TRY(append_file(snapshot, older_file(number)));
  if (current_) TRY(append_file(snapshot, current_file(directory_)));
  if (dropped > 0) TRY(append_dropped_count(snapshot, dropped));
  return path;
}

void FileBackedQlogRing::remove_files() const {
  if (!directory_.empty()) std::ignore = fs::remove_dir_all_nofollow(directory_);
}

}  // namespace qlog_sink

/*
 * Takes updates out of a directory of numbered files, lowest number first. drain() picks the names
 * for one batch, and take() reads and removes each file and records the result in the batch.
 * Trouble with a single file is logged and the others go on; if the directory cannot be listed,
 * the whole drain fails.
 */
#include "app_bridge/transient_update_reader.h"

#include <algorithm>
#include <charconv>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/directory.h"
#include "fs/file.h"
#include "fs/remove.h"
#include "platform/file_times.h"

namespace app_bridge {
namespace {

constexpr std::string_view extension = ".json";

// Twenty digits are enough for the largest 64-bit number. 42.json is refused for its length, and
// twenty nines because they overflow.
bool is_update(std::string_view name) {
  if (!name.ends_with(extension)) return false;
  name.remove_suffix(extension.size());
  std::uint64_t number = 0;
  auto [end, error] = std::from_chars(name.begin(), name.end(), number);
  return name.size() == 20 && end == name.end() && error == std::errc();
}

// Drops leading zeros but keeps the last digit: 00000000000000000042.json gives 42, and a name of
// zeros gives 0.
std::string number_of(const std::string& name) {
  auto begin = std::min(name.find_first_not_of('0'), name.size() - extension.size() - 1);
  return name.substr(begin, name.size() - extension.size() - begin);
}

// If the times cannot be read, the file counts as fresh and the read decides what happens.
bool is_expired(const std::string& path) {
  auto times = platform::file_times_nofollow(path);
  return times && async::wall_now() - times->modified > std::chrono::minutes(1);
}

}  // namespace

fs::Result<TransientUpdateReader> TransientUpdateReader::open(const std::string& shared_container) {
  return TransientUpdateReader(
      TRY(fs::create_dir_all_safe(shared_container + "/transient-updates")));
}

fs::Result<DrainBatch> TransientUpdateReader::drain() const {
  auto names = TRY(fs::read_dir(directory_));
  std::erase_if(names, [](const std::string& name) { return !is_update(name); });
  // All names have the same width, so the order of the text is the order of the numbers.
  std::ranges::sort(names);
  // Must be set before the list is cut: 300 names give true, and 256 of them are kept.
  DrainBatch batch{.has_more = names.size() > largest_batch};
  names.resize(std::min(names.size(), largest_batch));
  for (const auto& name : names) take(name, batch);
  return batch;
}

void TransientUpdateReader::take(const std::string& name, DrainBatch& batch) const {
  std::string path = directory_ + "/" + name;
  // Checked before reading, so an old update does not reach the app.
  if (is_expired(path)) {
    if (auto removed = fs::remove_file_nofollow(path)) {
      ++batch.consumed;
      ++batch.expired;
    } else if (removed.error().kind() != error::IoKind::not_found) {
      LOG_WARN("failed to remove expired transient-update file")
          .with("seq", number_of(name))
          .with("error", removed.error());
    }
    return;
  }

  auto text = fs::read_to_string_nofollow(path);
  if (!text && text.error().kind() == error::IoKind::not_found) {
    LOG_DEBUG("transient-update file went away before it could be read")
        .with("seq", number_of(name));
    return;
  }
  // Invalid data goes on as empty text to the removal below, or the file would come back at each
  // drain. After other errors the file stays for another try.
  if (!text && text.error().kind() != error::IoKind::invalid_data) {
    LOG_WARN("failed to read transient-update file")
        .with("seq", number_of(name))
        .with("error", text.error());
    return;
  }
  auto update = record::from_json<vayl_ipc::TransientUpdate>(text.value_or(""));
  if (update) {
    batch.updates.push_back(*std::move(update));
  } else {
    LOG_WARN("discarding malformed transient-update file")
        .with("seq", number_of(name))
        .with("error", update.error());
  }
  // Malformed files are removed too. Only a removed file counts as consumed, which lets the caller
  // notice a drain without progress.
  if (auto removed = fs::remove_file_nofollow(path)) {
    ++batch.consumed;
  } else {
    LOG_WARN("failed to remove drained transient-update file")
        .with("seq", number_of(name))
        .with("error", removed.error());
  }
}

}  // namespace app_bridge

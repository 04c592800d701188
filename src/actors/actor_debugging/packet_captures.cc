/*
 * Runs a packet capture process for each user who asks and keeps it in captures_ until stop() or a
 * later start() removes it. start() limits the options, makes room in the shared folder, notes
 * which files the user has already, launches the process and waits a moment to see whether it
 * fails. That note is what has_captured_nothing() later compares with the folder to recognize a
 * capture that wrote nothing.
 */
#include "actor_debugging/packet_captures.h"

#include <algorithm>
#include <iterator>

#include "async/blocking.h"
#include "error/try.h"
#include "fs/directory.h"
#include "fs/limit.h"
#include "platform/file_times.h"
#include "platform/paths.h"

namespace actor_debugging {

namespace {

constexpr std::uint64_t most_megabytes = 500;  // of one capture
constexpr std::uint64_t longest_packet = 512;  // in the captures of users: enough for the headers
constexpr async::Duration longest_capture = std::chrono::hours(24);
constexpr std::uint64_t largest_folder = std::uint64_t{1} << 30;
// The tool ends within this time if it finds none of the interfaces.
constexpr async::Duration time_to_begin = std::chrono::milliseconds(500);

// An unreadable folder gives an empty set, and a file that vanishes after the listing is left out
// because its owner can no longer be read.
std::set<std::string> files_of(users::UserId user, const std::string& folder) {
  auto names = fs::read_dir(folder).value_or(std::vector<std::string>());
  std::erase_if(names, [&](const std::string& name) {
    const auto file = platform::file_times_nofollow(folder + '/' + name);
    return !file || file->owner != user.value;
  });
  return {names.begin(), names.end()};
}

}  // namespace

async::Task<error::Result<std::string>> PacketCaptures::start(dex_commands::PcapOptions options,
                                                              users::UserId user) {
  if (auto own = captures_.find(user); own != captures_.end() && !own->second.process.is_finished())
    co_return std::unexpected("Already running to " + platform::unresolve(own->second.folder));
  if (options.interfaces.empty())
    co_return std::unexpected("At least one network interface must be specified");
  options.size_limit_mb = std::min(options.size_limit_mb, most_megabytes);
  options.time_limit = std::min<async::Duration>(options.time_limit, longest_capture);
  if (user != users::UserId()) options.packet_size = std::min(options.packet_size, longest_packet);

  auto folder = CO_TRY(co_await async::blocking(packet_capture::create_capture_directory));
  std::map<users::UserId, std::set<std::string>> running;  // the files that each had before
  for (const auto& [owner, capture] : captures_)
    if (!capture.process.is_finished()) running.emplace(owner, capture.files_before);
  auto files = co_await async::blocking([folder, user, running = std::move(running)] {
    // What a running capture has written is what its owner has now without what was there before:
    // {a, b} before and {a, b, c} now gives c.
    std::set<std::string> growing;
    for (const auto& [owner, before] : running)
      std::ranges::set_difference(files_of(owner, folder), before,
                                  std::inserter(growing, growing.end()));
    // Leaves room for a new capture of full size: 1024 MiB less 500 MiB keeps 524 MiB for what is
    // there already.
    std::ignore = fs::enforce_dir_policy(folder, largest_folder - (most_megabytes << 20), growing);
    // Listed after the deletion, since a name that is gone by then would make the later comparison
    // differ.
    return files_of(user, folder);
  });
  auto process = packet_capture::collect_pcap(options, folder, user);
  if (!process) co_return std::unexpected(process.error());
  auto finished = process->finished();
  // emplace() would keep the entry of an ended capture, so that has to go first.
  captures_.erase(user);
  // Numbers start at 1, which leaves 0 to mean that there is no capture.
  captures_.emplace(user, Capture{*std::move(process), folder, std::move(files), ++started_});
  std::ignore = co_await async::timeout(time_to_begin, finished.cancelled());
  if (co_await has_captured_nothing(user)) {
    captures_.erase(user);
    co_return std::unexpected("None of the network interfaces can be captured");
  }
  co_return folder;
}

async::Task<std::optional<std::string>> PacketCaptures::stop(users::UserId user) {
  auto own = captures_.find(user);
  if (own == captures_.end()) co_return std::nullopt;
  std::string folder = co_await own->second.process.stop();
  const bool is_empty = co_await has_captured_nothing(user);
  captures_.erase(user);
  if (is_empty) co_return std::nullopt;
  co_return folder;
}

async::Task<std::optional<std::string>> PacketCaptures::stop_all() {
  std::optional<std::string> folder;
  // stop() erases the entry, so the loop comes to an end; the result is the last folder that it
  // returned.
  while (!captures_.empty())
    if (auto stopped = co_await stop(captures_.begin()->first)) folder = std::move(stopped);
  co_return folder;
}

int PacketCaptures::number_of(users::UserId user) const {
  auto own = captures_.find(user);
  return own == captures_.end() ? 0 : own->second.number;
}

async::Task<bool> PacketCaptures::has_captured_nothing(users::UserId user) {
  const Capture& own = captures_.at(user);
  // A capture that failed on its interfaces only after it had written a file does not count as
  // empty.
  if (!own.process.has_failed_on_all_interfaces()) co_return false;
  co_return co_await async::blocking([user, folder = own.folder, old = own.files_before] {
    return files_of(user, folder) == old;
  });
}

}  // namespace actor_debugging

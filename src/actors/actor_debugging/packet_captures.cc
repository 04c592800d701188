#include "actor_debugging/packet_captures.h"

#include <algorithm>

#include "async/blocking.h"
#include "error/try.h"
#include "fs/directory.h"
#include "fs/limit.h"
#include "platform/paths.h"

namespace actor_debugging {

namespace {

constexpr std::uint64_t most_megabytes = 500;  // of one capture
constexpr std::uint64_t longest_packet = 512;  // in the captures of users: enough for the headers
constexpr async::Duration longest_capture = std::chrono::hours(24);
constexpr std::uint64_t largest_folder = std::uint64_t{1} << 30;
// In which the tool ends when it finds none of the interfaces.
constexpr async::Duration time_to_begin = std::chrono::milliseconds(500);

std::set<std::string> files_in(const std::string& folder) {
  auto names = fs::read_dir(folder).value_or(std::vector<std::string>());
  return {names.begin(), names.end()};
}

}  // namespace

async::Task<error::Result<std::string>> PacketCaptures::start(dex_commands::PcapOptions options,
                                                              users::UserId user) {
  if (last_ && !last_->process.is_finished())
    co_return std::unexpected("Already running to " + platform::unresolve(last_->folder));
  if (options.interfaces.empty())
    co_return std::unexpected("At least one network interface must be specified");
  options.size_limit_mb = std::min(options.size_limit_mb, most_megabytes);
  options.time_limit = std::min<async::Duration>(options.time_limit, longest_capture);
  if (user != users::UserId()) options.packet_size = std::min(options.packet_size, longest_packet);

  auto folder = CO_TRY(co_await async::blocking(packet_capture::create_capture_directory));
  auto files = co_await async::blocking([folder] {
    std::ignore = fs::enforce_dir_policy(folder, largest_folder - (most_megabytes << 20));
    return files_in(folder);
  });
  auto process = packet_capture::collect_pcap(options, folder, user);
  if (!process) co_return std::unexpected(process.error());
  last_.emplace(*std::move(process), folder, std::move(files));
  ++last_number_;
  std::ignore = co_await async::timeout(time_to_begin, last_->process.finished().cancelled());
  if (co_await has_captured_nothing()) {
    last_.reset();
    co_return std::unexpected("None of the network interfaces can be captured");
  }
  co_return folder;
}

async::Task<std::optional<std::string>> PacketCaptures::stop() {
  if (!last_) co_return std::nullopt;
  std::string folder = co_await last_->process.stop();
  const bool is_empty = co_await has_captured_nothing();
  last_.reset();
  if (is_empty) co_return std::nullopt;
  co_return folder;
}

async::Task<bool> PacketCaptures::has_captured_nothing() {
  if (!last_->process.has_failed_on_all_interfaces()) co_return false;
  co_return co_await async::blocking(
      [folder = last_->folder, old = last_->files_before] { return files_in(folder) == old; });
}

}  // namespace actor_debugging

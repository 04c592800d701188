#include "vayl_dex/capture.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "network_info/tunnel_interface.h"
#include "vayl_dex/interface_capture.h"

namespace vayl_dex {

namespace {

using namespace std::chrono_literals;
using api_dex::CaptureError;
using api_dex::CaptureFailure;
using api_dex::CaptureResult;
using Clock = std::chrono::steady_clock;

constexpr std::uint64_t megabyte = 1 << 20;
constexpr std::chrono::milliseconds retry_pause(10);    // for interfaces that are off
constexpr std::chrono::milliseconds return_pause(100);  // for those that have gone

// Reads the orders that are typed or sent to the tool while it captures.
class Orders {
 public:
  explicit Orders(int descriptor) : descriptor_(descriptor) {}

  int descriptor() const { return descriptor_; }
  bool wants_to_quit() const { return wants_to_quit_; }

  void read() {
    std::array<char, 256> buffer;
    const ssize_t size = ::read(descriptor_, buffer.data(), buffer.size());
    if (size <= 0) wants_to_quit_ = true;
    for (ssize_t i = 0; i < size; ++i) {
      if (buffer[i] == '\n') {
        wants_to_quit_ |= line_ == "quit" || line_ == "quit\r";
        line_.clear();
      } else if (line_.size() < buffer.size()) {
        line_ += buffer[i];
      }
    }
  }

 private:
  int descriptor_;
  std::string line_;
  bool wants_to_quit_ = false;
};

// The captures that have begun or failed, one for each interface, however often it was named.
struct Started {
  std::vector<InterfaceCapture> captures;
  std::vector<CaptureResult> failures;
};

Started start_all(const CaptureOptions& options) {
  Started started;
  std::vector<std::string> names;
  const auto tunnel = network_info::VaylTunnelInterface::find();
  for (const DexCommandInterfaceArg& wanted : options.interfaces) {
    auto found = find_interfaces(wanted, /*for_root=*/options.owner == 0);
    if (!found) {
      started.failures.emplace_back(CaptureFailure{std::move(found.error())});
      continue;
    }
    for (const std::string& name : *found) {
      if (std::ranges::find(names, name) != names.end()) continue;
      names.push_back(name);
      auto capture = InterfaceCapture::start(name, tunnel && tunnel->name == name, options);
      if (capture) {
        started.captures.push_back(*std::move(capture));
      } else {
        started.failures.emplace_back(CaptureFailure{std::move(capture.error())});
      }
    }
  }
  return started;
}

void capture_until_end(std::vector<InterfaceCapture>& captures, Room room, Clock::time_point end,
                       Orders orders) {
  auto goes_on = [](const InterfaceCapture& capture) { return !capture.has_failed(); };
  while (!room.is_full && !orders.wants_to_quit() && std::ranges::any_of(captures, goes_on)) {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
    if (left <= 0ms) break;
    std::vector<pollfd> sources = {{.fd = orders.descriptor(), .events = POLLIN, .revents = 0}};
    for (const InterfaceCapture& capture : captures) {
      const int descriptor = goes_on(capture) ? capture.descriptor() : -1;
      sources.push_back({.fd = descriptor, .events = POLLIN, .revents = 0});
    }
    auto longest = 60'000ms;
    for (const InterfaceCapture& capture : captures) {
      if (capture.is_waiting())
        longest = std::min(longest, capture.has_begun() ? return_pause : retry_pause);
    }
    ::poll(sources.data(), sources.size(), static_cast<int>(std::min(left, longest).count()));
    if (sources.front().revents != 0) orders.read();
    for (std::size_t i = 0; i < captures.size(); ++i) {
      if (captures[i].is_waiting()) captures[i].begin_if_on();
      if (sources[i + 1].revents != 0) captures[i].write_packets(room);
    }
  }
  // Write the packets that came at the same time as the order to end.
  for (InterfaceCapture& capture : captures) {
    if (goes_on(capture) && !capture.is_waiting() && !room.is_full) capture.write_packets(room);
  }
}

}  // namespace

std::expected<std::vector<CaptureResult>, CaptureError> capture_packets(
    const CaptureOptions& options, int orders) {
  std::error_code ignored;
  if (!std::filesystem::is_directory(options.directory, ignored))
    return std::unexpected(CaptureError{.code = CaptureError::Code::OutputPathMustBeDirectory});

  constexpr std::uint64_t most_minutes = 365 * 24 * std::uint64_t{60};
  const auto time =
      std::chrono::minutes(std::clamp<std::uint64_t>(options.time_limit_min, 1, most_minutes));
  const std::uint64_t megabytes = std::min(options.size_limit_mb, UINT64_MAX / megabyte);

  auto [captures, results] = start_all(options);
  capture_until_end(captures, Room{.bytes = megabytes * megabyte}, Clock::now() + time,
                    Orders(orders));
  for (InterfaceCapture& capture : captures) results.push_back(std::move(capture).finish());
  return results;
}

}  // namespace vayl_dex

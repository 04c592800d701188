/*
 * Runs all captures of one request on the calling thread, with a single poll loop for packets and
 * orders. Captures turns the wanted interfaces into running captures and can look for them again
 * later; Orders notices when the capture should end. capture_until_end joins the two and shares
 * one Room among the captures, so that the size limit holds for all files together. When the loop
 * ends, finish() consumes the captures and returns their results along with the failures.
 */
#include "vayl_dex/capture.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <set>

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
constexpr std::chrono::milliseconds route_pause(1000);  // between looks at the default route

// Reads the orders that are typed or sent to the tool while it captures.
class Orders {
 public:
  explicit Orders(int descriptor) : descriptor_(descriptor) {}

  int descriptor() const { return descriptor_; }
  bool wants_to_quit() const { return wants_to_quit_; }

  // Called once poll has reported the descriptor. An order may come in pieces: "qu" and then "it"
  // with a line break still ends the capture, because line_ lasts from one call to the next.
  void read() {
    std::array<char, 256> buffer;
    const ssize_t size = ::read(descriptor_, buffer.data(), buffer.size());
    // Zero is the end of the stream, which comes when the other end is closed, also by a crash. An
    // error ends the capture in the same way.
    if (size <= 0) wants_to_quit_ = true;
    for (ssize_t i = 0; i < size; ++i) {
      if (buffer[i] == '\n') {
        wants_to_quit_ |= line_ == "quit" || line_ == "quit\r";
        line_.clear();
      } else if (line_.size() < buffer.size()) {
        // At most 256 characters of a line are kept and the rest is dropped, so a line without end
        // takes no more memory. What is kept of such a line cannot equal "quit".
        line_ += buffer[i];
      }
    }
  }

 private:
  int descriptor_;
  std::string line_;
  bool wants_to_quit_ = false;
};

// The request, and its captures: one for each interface, however often it was named.
class Captures {
 public:
  // `options` is kept by reference and has to outlive this object. Interfaces that are already
  // there begin to be captured here, before the loop runs.
  explicit Captures(const CaptureOptions& options) : options_(options) {
    for (const DexCommandInterfaceArg& wanted : options.interfaces) wanted_.push_back({wanted});
    for (Wanted& wanted : wanted_) look_for(wanted);
  }

  std::vector<InterfaceCapture>& begun() { return captures_; }
  // True until the tunnel or the default interface has been found once; is_missing is not set
  // again after that. It keeps the loop alive while there is no capture at all.
  bool awaits_interface() const {
    return std::ranges::any_of(wanted_, [](auto& one) { return one.moves() && one.is_missing; });
  }
  bool may_follow() const { return std::ranges::any_of(wanted_, &Wanted::moves); }
  // Begins with the tunnel when that has come, and with an interface that is the default one now.
  void follow() {
    for (Wanted& wanted : wanted_)
      if (wanted.is_default() || (wanted.moves() && wanted.is_missing)) look_for(wanted);
  }

  // The results are not in the order of the request: captures that could not start come first,
  // then interfaces that were not found, then the captures that ran.
  std::vector<CaptureResult> finish() && {
    for (Wanted& wanted : wanted_)
      if (wanted.is_missing) results_.emplace_back(CaptureFailure{std::move(wanted.why)});
    for (InterfaceCapture& capture : captures_) results_.push_back(std::move(capture).finish());
    return std::move(results_);
  }

 private:
  struct Wanted {
    DexCommandInterfaceArg interface;
    bool is_missing = true;
    CaptureError why = {};

    bool is_named(std::string_view name) const {
      const auto* named = std::get_if<dex_commands::InterfaceName>(&interface);
      return named && named->name == name;
    }
    bool is_default() const { return is_named("_default"); }
    // The tunnel's captures find it again by themselves.
    bool moves() const { return is_default() || is_named("_tun"); }
  };

  void look_for(Wanted& wanted) {
    auto found = find_interfaces(wanted.interface, /*for_root=*/options_.owner == 0);
    if (!found) {
      // The error is kept only for what has not been found yet. If the default route is lost
      // later, the captures already begun stay as they are.
      if (wanted.is_missing) wanted.why = std::move(found.error());
      return;
    }
    wanted.is_missing = false;
    const auto tunnel = network_info::VaylTunnelInterface::find();
    for (const std::string& name : *found) {
      const bool is_tunnel = tunnel && tunnel->name == name;
      // The name is noted even if the start below fails, so a later look neither tries again nor
      // reports it twice. The tunnel's capture finds new names by itself: when utun0 returns as
      // utun1, no second capture is made.
      if (!names_.insert(name).second || (is_tunnel && has_tunnel_)) continue;
      has_tunnel_ |= is_tunnel;
      auto capture = InterfaceCapture::start(name, is_tunnel, options_);
      if (capture) {
        captures_.push_back(*std::move(capture));
      } else {
        results_.emplace_back(CaptureFailure{std::move(capture.error())});
      }
    }
  }

  const CaptureOptions& options_;
  std::vector<Wanted> wanted_;
  std::set<std::string> names_;
  bool has_tunnel_ = false;  // under whichever name
  std::vector<InterfaceCapture> captures_;
  std::vector<CaptureResult> results_;  // of those that could not begin
};

void capture_until_end(Captures& all, Room room, Clock::time_point end, Orders orders) {
  // A reference, since follow() may add captures and move the vector's contents. No iterator or
  // element is held across that call.
  std::vector<InterfaceCapture>& captures = all.begun();
  auto goes_on = [](const InterfaceCapture& capture) { return !capture.has_failed(); };
  auto next_look = Clock::now();
  while (!room.is_full && !orders.wants_to_quit() &&
         (all.awaits_interface() || std::ranges::any_of(captures, goes_on))) {
    if (all.may_follow() && Clock::now() >= next_look) {
      all.follow();
      next_look = Clock::now() + (all.awaits_interface() ? return_pause : route_pause);
    }
    // Rounded up, as 0.4 ms would otherwise become 0 and end the capture early.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
    if (left <= 0ms) break;
    std::vector<pollfd> sources = {{.fd = orders.descriptor(), .events = POLLIN, .revents = 0}};
    for (const InterfaceCapture& capture : captures) {
      // poll ignores negative descriptors. A capture that has failed or is waiting thus keeps its
      // place, and sources[i + 1] always belongs to captures[i].
      const int descriptor = goes_on(capture) ? capture.descriptor() : -1;
      sources.push_back({.fd = descriptor, .events = POLLIN, .revents = 0});
    }
    // The cap also keeps the time within poll's int: the longest limit, 365 days, is
    // 31,536,000,000 ms.
    auto longest = 60'000ms;
    if (all.may_follow())
      longest =
          std::max(std::chrono::ceil<std::chrono::milliseconds>(next_look - Clock::now()), 0ms);
    for (const InterfaceCapture& capture : captures) {
      if (capture.is_waiting())
        longest = std::min(longest, capture.has_begun() ? return_pause : retry_pause);
    }
    ::poll(sources.data(), sources.size(), static_cast<int>(std::min(left, longest).count()));
    if (sources.front().revents != 0) orders.read();
    for (std::size_t i = 0; i < captures.size(); ++i) {
      // A waiting capture was polled as -1 and has no events, so the two tests below pass over it
      // in this round even if it has just begun.
      if (captures[i].is_waiting()) captures[i].begin_if_on();
      // Comes before begin_anew(), so that packets which arrived ahead of the error are written
      // first.
      if (sources[i + 1].revents != 0) captures[i].write_packets(room);
      if (sources[i + 1].revents & POLLERR) captures[i].begin_anew();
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
  // With the error code this does not throw; a path that cannot be examined counts as no
  // directory.
  if (!std::filesystem::is_directory(options.directory, ignored))
    return std::unexpected(CaptureError{.code = CaptureError::Code::OutputPathMustBeDirectory});

  // 525,600 minutes. Without a bound, a huge limit would overflow the clock's count when added to
  // now().
  constexpr std::uint64_t most_minutes = 365 * 24 * std::uint64_t{60};
  const auto time =
      std::chrono::minutes(std::clamp<std::uint64_t>(options.time_limit_min, 1, most_minutes));
  // At most 17,592,186,044,415, so that the product with 1,048,576 below cannot wrap round to a
  // small limit.
  const std::uint64_t megabytes = std::min(options.size_limit_mb, UINT64_MAX / megabyte);

  Captures captures(options);
  capture_until_end(captures, Room{.bytes = megabytes * megabyte}, Clock::now() + time,
                    Orders(orders));
  return std::move(captures).finish();
}

}  // namespace vayl_dex

/*
 * Turns the system's blocking calls for VPN configurations and extensions into tasks by handing
 * each to `async::blocking`. Most methods are a single such call. The two that wait, for a tunnel
 * to go down and for the user's approval, loop between reading the state and `Changes::next`. An
 * event there is only a hint to look again: the state that is read decides.
 */
#include "vpn_lifecycle/system.h"

#include "async/blocking.h"
#include "async/time.h"
#include "fs/file_watcher.h"
#include "product/packet_tunnel.h"

namespace vpn_lifecycle {

namespace {

namespace system = network_extension;
using async::blocking;
using async::Task;
using system::RequestResult;

std::string extension() { return std::string(product::packet_tunnel_identifier); }

// Waits for changes in the system since its construction. If they cannot be watched, it wakes the
// caller periodically to look for itself.
class Changes {
 public:
  // Without a watch this returns every 100 milliseconds whether or not anything has changed, so
  // callers must check the state themselves.
  Task<> next() {
    if (watch_) co_return co_await watch_->next_event();
    co_await async::sleep(std::chrono::milliseconds(100));
  }

 private:
  error::Result<fs::FileWatcher> watch_ = fs::FileWatcher::start(system::change_marker());
};

}  // namespace

SystemCall<std::vector<VpnConfiguration>> VpnManagerOperations::load_all() {
  co_return co_await blocking([] { return system::load_all_configurations(); });
}

SystemCall<std::uint64_t> VpnManagerOperations::save(VpnConfiguration configuration) {
  // Captured by value, so that the call needs nothing from this coroutine's frame.
  co_return co_await blocking(
      [configuration] { return system::save_configuration(configuration); });
}

SystemCall<VpnConfiguration> VpnManagerOperations::reload(std::uint64_t id) {
  co_return co_await blocking([id] { return system::load_configuration(id); });
}

SystemCall<> VpnManagerOperations::remove(std::uint64_t id) {
  co_return co_await blocking([id] { return system::remove_configuration(id); });
}

SystemCall<> VpnManagerOperations::start(std::uint64_t id) {
  co_return co_await blocking([id] { return system::start_tunnel(id); });
}

Task<> VpnManagerOperations::stop(std::uint64_t id) {
  co_await blocking([id] { system::stop_tunnel(id); });
}

Task<VpnStatus> VpnManagerOperations::status(std::uint64_t id) {
  co_return co_await blocking([id] { return system::tunnel_status(id); });
}

Task<> VpnManagerOperations::wait_until_down(std::uint64_t id) {
  // `changes` exists before the status is first read, so a tunnel that goes down between the read
  // and the wait still wakes the loop. There is no time limit here; `Preferences` sets one.
  for (Changes changes; !is_down(co_await status(id));) co_await changes.next();
}

SystemCall<std::vector<system::ExtensionProperties>> SystemExtensionRequests::properties() {
  co_return co_await blocking([] { return system::extension_properties(extension()); });
}

SystemCall<RequestResult> SystemExtensionRequests::activate(
    std::function<void(const std::string&)> on_replacing,
    std::function<void()> on_needs_user_approval) {
  // The version is only for the report: if the properties cannot be read, or no copy is present,
  // activation goes on without it.
  if (auto copies = co_await properties(); copies && !copies->empty())
    on_replacing(copies->front().bundle_short_version);
  auto result = co_await blocking([] { return system::activate_extension(extension()); });
  if (result != RequestResult::needs_user_approval) co_return result;
  on_needs_user_approval();
  // Progress is read once before the first wait, which catches an approval given before the watch
  // began.
  for (Changes changes;; co_await changes.next()) {
    result = co_await blocking([] { return system::activation_progress(extension()); });
    // Errors differ from `needs_user_approval` too, so they end the wait like a final result does.
    if (result != RequestResult::needs_user_approval) co_return result;
  }
}

SystemCall<RequestResult> SystemExtensionRequests::deactivate() {
  co_return co_await blocking([] { return system::deactivate_extension(extension()); });
}

}  // namespace vpn_lifecycle

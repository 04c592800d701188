/*
 * Runs one tunnel provider for the system that launched this process. host_provider() waits for
 * the first request, builds the system adapter and the provider if it is a start, and holds both
 * until the next request, which ends them. The provider acts on the system through the adapter,
 * which applies settings to a virtual interface and passes outcomes back to the host. Beside this,
 * feed() shows the watchdog that the threads still run tasks.
 */
#include "packet_tunnel/hosting.h"

#include "async/blocking.h"
#include "async/runtime.h"
#include "async/spawn.h"
#include "product/packet_tunnel.h"
#include "tunnel_provider/log.h"
#include "tunnel_provider/provider.h"
#include "vayl_packet_tunnel/process.h"

namespace packet_tunnel {

namespace {

using namespace network_extension;
using async::Task;

constexpr tunnel_provider::Log log{"NetworkExtension"};

class LaunchingSystem final : public tunnel_provider::System {
 public:
  LaunchingSystem(const ProviderHost& host, bool enforces_routes) : host_(host) {
    if (auto created = VirtualInterface::create(std::string(product::packet_tunnel_identifier),
                                                enforces_routes)) {
      interface_ = std::make_shared<VirtualInterface>(*std::move(created));
    } else {
      // The failure is only logged here. interface_ stays null, so the name is empty and
      // set_network_settings() answers no_such_device.
      log.error("Failed to create the virtual interface: {}", created.error().message());
    }
  }

  std::optional<std::string> virtual_interface_name() const override {
    return interface_ ? std::optional(interface_->name()) : std::nullopt;
  }

  Task<platform::Result<>> set_network_settings(tunnel_provider::SystemSettings settings) override {
    if (!interface_) co_return std::unexpected(std::make_error_code(std::errc::no_such_device));
    // The closure holds its own share of the interface and a copy of the settings, so both outlive
    // this object if the blocking thread is still busy.
    co_return co_await async::blocking(
        [interface = interface_, settings] { return interface->apply(settings); });
  }

  void complete_start(std::optional<std::string> error) override {
    if (error) log.error("The provider failed to start: {}", *error);
    host_.report(error ? ProviderReport::start_failed : ProviderReport::started);
  }

  void cancel_tunnel() override { host_.report(ProviderReport::cancelled); }

 private:
  const ProviderHost& host_;
  std::shared_ptr<VirtualInterface> interface_;  // with the thread that applies settings
};

Task<ProviderRequest> next_request(ProviderHost* host) {
  auto line = async::Descriptor::shared(host->descriptor());
  auto request = co_await line.io(async::Direction::read, [host] { return host->read_request(); });
  // A failed read counts as system_gone, so a lost system ends host_provider() just as a stop
  // does.
  co_return request.value_or(ProviderRequest{.kind = ProviderRequest::system_gone});
}

Task<> sign_of_life() { co_return; }

}  // namespace

Task<> feed(supervision::Watchdog* watchdog, async::Duration pause) {
  auto engine = vayl_packet_tunnel::engine_thread();
  while (true) {
    // This waits until the engine's thread has run an empty task. If that thread is stuck, the
    // wait does not end and the watchdog goes hungry.
    if (engine) std::ignore = co_await engine->spawn("sign of life", sign_of_life()).wait();
    watchdog->feed();
    co_await async::sleep(pause);
  }
}

Task<> host_provider(ProviderHost host, supervision::Watchdog* watchdog) {
  // A third of 30 seconds gives a pause of 10, so one late round does not yet starve the watchdog.
  auto feeding = async::spawn_local("watchdog feeder", feed(watchdog, longest_hang / 3));
  ProviderRequest start = co_await next_request(&host);
  if (start.kind == ProviderRequest::start) {
    LaunchingSystem system(host, start.enforces_routes);
    // The provider is declared after the system it uses, and so is destroyed before it.
    tunnel_provider::PacketTunnelProvider provider(system);
    provider.start_tunnel();
    ProviderRequest stop = co_await next_request(&host);
    co_await provider.stop_tunnel(stop.reason);
  }
  host.report(ProviderReport::stopped);
}

}  // namespace packet_tunnel

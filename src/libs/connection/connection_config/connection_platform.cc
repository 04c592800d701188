/*
 * Implements the desktop's tunnel device and routes on top of the system libraries. configure_tun
 * opens a device, gives it its addresses and MTU and registers its resolvers under its name;
 * packets flow only after PreparedTunnel::start. A failed step ends the sequence with a startup
 * error that names it.
 */
#include "connection_config/connection_platform.h"

#include "error/try.h"

namespace connection_config {
namespace {

using connection_errors::StartupResult;
using connection_errors::VaylStartupError;

template <class T, class E>
StartupResult<T> step(const char* name, std::expected<T, E> result) {
  if (!result) return std::unexpected(VaylStartupError::io(std::move(result.error()), name));
  // A void result has no value to move out.
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return std::move(*result);
  }
}

}  // namespace

StartupResult<> PreparedTunnel::start() { return step("start tun", device.start()); }

captive_portal::Config DesktopPlatform::captive_portal_config(
    network_info::NetworkInfo network) const {
  return {.network_info = std::move(network), .use_primary_interface = false};
}

StartupResult<PreparedTunnel> DesktopPlatform::configure_tun(
    const TunInterfaceConfig& config) const {
  // The device is a local variable, so an early return from a later step drops it and none is left
  // over.
  auto device = TRY(step("open tun", vayl_tun::PacketIo::open()));
  TRY(step("set IPv4 address", device.set_addr(config.v4)));
  TRY(step("set IPv6 address", device.set_addr(config.v6)));
  TRY(step("set mtu", device.set_mtu(config.mtu)));
  // The device is opened without a name of our choice, so it has to be asked for the one that the
  // DNS entry needs.
  auto name = TRY(step("get tun name", device.name()));
  auto settings =
      TRY(step("create tun settings",
               system_dns::TunSettings::create(name, config.v4, config.v6, config.dns_servers)));
  return PreparedTunnel{std::move(device), std::move(name), std::move(settings)};
}

std::unique_ptr<split_tunnel::RouteApplier> DesktopPlatform::route_applier(
    std::optional<std::string> interface, split_tunnel::LanRangeConfig lan) const {
  return std::make_unique<split_tunnel::DesktopRouteApplier>(std::move(interface), std::move(lan));
}

}  // namespace connection_config

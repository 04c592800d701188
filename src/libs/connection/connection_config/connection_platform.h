#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "captive_portal/config.h"
#include "connection_errors/errors.h"
#include "edge_dialer/socket_configurator.h"
#include "split_tunnel/route_manager.h"
#include "system_dns/dns_settings.h"
#include "vayl_tun/packet_io.h"

namespace connection_config {

struct TunInterfaceConfig {
  ip::Address v4, v6;
  std::uint16_t mtu = 0;
  std::vector<ip::Address> dns_servers = {};
};

// A tunnel device with its addresses, and its entry among the system's network services. The entry
// is removed before the device.
struct PreparedTunnel {
  vayl_tun::PacketIo device;
  std::string interface_name;
  system_dns::TunSettings settings;

  // Packets flow from then on.
  connection_errors::StartupResult<> start();
};

// The services of the operating system that connections use. Any task may call them.
class ConnectionPlatform {
 public:
  virtual ~ConnectionPlatform() = default;

  virtual bool is_ready() const = 0;  // for a connection
  virtual std::shared_ptr<const edge_dialer::SocketConfigurator> socket_configurator() const = 0;
  virtual captive_portal::Config captive_portal_config(network_info::NetworkInfo network) const = 0;

  // After a failure there is no device.
  virtual connection_errors::StartupResult<PreparedTunnel> configure_tun(
      const TunInterfaceConfig& config) const = 0;
  virtual std::unique_ptr<split_tunnel::RouteApplier> route_applier(
      std::optional<std::string> interface, split_tunnel::LanRangeConfig lan) const = 0;
};

class DesktopPlatform : public ConnectionPlatform {
 public:
  bool is_ready() const override { return true; }
  std::shared_ptr<const edge_dialer::SocketConfigurator> socket_configurator() const override {
    return nullptr;
  }
  captive_portal::Config captive_portal_config(network_info::NetworkInfo network) const override;
  connection_errors::StartupResult<PreparedTunnel> configure_tun(
      const TunInterfaceConfig& config) const override;
  std::unique_ptr<split_tunnel::RouteApplier> route_applier(
      std::optional<std::string> interface, split_tunnel::LanRangeConfig lan) const override;
};

}  // namespace connection_config

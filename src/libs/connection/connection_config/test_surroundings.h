/*
 * Provides a test with everything from which a ConnectionConfig is built. A test changes the
 * public fields first and then calls config(), which makes a new configuration from their present
 * values. The network, the firewall and the status channel live here and are shared by all
 * configurations made from it.
 */
#pragma once

#include "connection_config/connection_config.h"
#include "connection_config/connection_platform.h"
#include "firewall/test_firewall.h"
#include "settings/global_configuration.h"

namespace connection_config {

// For tests on the jumping clock: what the connection actor has for a connection, on a Wi-Fi.
struct TestSurroundings {
  static network_info::NetworkInfo wifi(std::string name) {
    network_info::NetworkInfo network;
    network.v4_ifaces.emplace_back().kind = machine::WiFi{std::move(name)};
    return network;
  }

  // The settings are copied, so later changes to the field do not reach inputs made before.
  // Spawner::current() ties the tunnel's tasks to the runtime of the caller.
  ConnectionInputs inputs() const {
    return {.settings = std::make_shared<settings::GlobalConfiguration>(settings),
            .network_info = network.subscribe(),
            .firewall = firewall.commander(),
            .status = daemon_status::ConnectingStatusUpdater(statuses.sender),
            .platform = std::make_shared<DesktopPlatform>(),
            .tunnel_thread = async::Spawner::current()};
  }
  SharedConnectionConfig config() const {
    return std::make_shared<ConnectionConfig>(inputs(), registration);
  }

  settings::GlobalConfiguration settings;
  registration::Registration registration;
  async::WatchSender<network_info::NetworkInfo> network{wifi("Cafe")};
  firewall::TestFirewall firewall;
  // Holds the whole channel, so the receiving end lives as long as these surroundings.
  decltype(async::unbounded_channel<daemon_status::ConnectionStatus>()) statuses =
      async::unbounded_channel<daemon_status::ConnectionStatus>();
};

}  // namespace connection_config

/*
 * Builds the configuration of one connection from the actor's inputs and the registration. The
 * constructor stores the inputs first and then derives the other fields from them. A registration
 * with a connector gets a shorter idle timeout and a socket configurator wrapped around the
 * platform's.
 */
#include "connection_config/connection_config.h"

#include "connection_config/connection_platform.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace connection_config {
namespace {

using namespace std::chrono_literals;
using edge_dialer::SocketConfigurator;

// A whole network depends on a connector, so it gives up on a silent edge soon.
constexpr auto connector_idle_timeout = 3s;

// Leaves the setup of the socket to the platform's configurator, if there is one, and replaces
// only the keepalive.
class ConnectorSocketConfigurator final : public SocketConfigurator {
 public:
  explicit ConnectorSocketConfigurator(std::shared_ptr<const SocketConfigurator> platform)
      : platform_(std::move(platform)) {}

  std::string to_debug() const override {
    return "ConnectorSocketConfigurator { platform: " +
           (platform_ ? "Some(" + platform_->to_debug() + ")" : "None") + " }";
  }
  error::IoResult<> configure_socket(int socket) const override {
    return platform_ ? platform_->configure_socket(socket) : error::IoResult<>();
  }
  std::optional<edge_dialer::TcpKeepaliveConfig> tcp_keepalive() const override {
    // The connection counts as dead after 1 s of silence and two unanswered probes 1 s apart: 1 +
    // 2 * 1 = 3 s, the same as connector_idle_timeout.
    return edge_dialer::TcpKeepaliveConfig{.time = 1s, .interval = 1s, .retries = 2};
  }

 private:
  std::shared_ptr<const SocketConfigurator> platform_;  // may be null
};

edge_dialer::TunnelConnectionSettings tunnel_settings_of(const ConnectionInputs& inputs,
                                                         bool is_connector) {
  auto tunnel = edge_dialer::TunnelConnectionSettings::from_settings(*inputs.settings,
                                                                     inputs.connection_id_cache);
  tunnel.virtual_network = inputs.virtual_network;
  tunnel.socket_configurator = inputs.platform->socket_configurator();
  if (is_connector) {
    tunnel.idle_timeout = tunnel.idle_timeout.with_duration(connector_idle_timeout);
    // The argument is copied before the assignment, so the wrapper holds the platform's
    // configurator and not itself.
    tunnel.socket_configurator =
        std::make_shared<ConnectorSocketConfigurator>(tunnel.socket_configurator);
  }
  return tunnel;
}

}  // namespace

// Once the base is initialised, `inputs` is moved from, so everything after it reads the inherited
// members. Members are initialised in the order of their declaration: connector has to stay before
// tunnel_settings, which reads it.
ConnectionConfig::ConnectionConfig(ConnectionInputs inputs,
                                   const registration::Registration& registration)
    : ConnectionInputs(std::move(inputs)),
      operation_mode(settings->operation_mode),
      interface(registration.config.interface),
      connector(registration.config.connector_config),
      tunnel_settings(tunnel_settings_of(*this, connector.has_value())),
      use_network_extension(uses_network_extension(*settings)) {}

}  // namespace connection_config

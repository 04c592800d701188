/*
 * Describes the stages of connecting twice: by name and fields for records, and as a phrase for
 * people, which also appears in the log lines of ConnectingStatusUpdater. The two work
 * differently. The description goes by type, whereas to_text goes by the position of the
 * alternative in the variant, so reordering the alternatives affects the phrases.
 */
#include "daemon_status/connection_stage.h"

#include <array>

#include "record/describe.h"

namespace daemon_status {

// Only the happy eyeballs and establishing stages record fields, namely the addresses they are
// trying; the others are recorded by name alone.
DESCRIBE_UNION(ConnectionStage) {
  choice.variant<InitializingSettings>("InitializingSettings");
  choice.variant<CheckingNetwork>("CheckingNetwork");
  choice.variant<PerformingHappyEyeballs>("PerformingHappyEyeballs", &PerformingHappyEyeballs::v4,
                                          &PerformingHappyEyeballs::v6);
  choice.variant<EstablishingConnection>("EstablishingConnection", &EstablishingConnection::edge);
  choice.variant<InitializingTunnelInterface>("InitializingTunnelInterface");
  choice.variant<StartingPacketTunnel>("StartingPacketTunnel");
  choice.variant<ConnectingPacketTunnel>("ConnectingPacketTunnel");
  choice.variant<ConfiguringInitialFirewall>("ConfiguringInitialFirewall");
  choice.variant<SettingRoutes>("SettingRoutes");
  choice.variant<ConfiguringFirewallRules>("ConfiguringFirewallRules");
  choice.variant<CheckingForRouteToDnsEndpoint>("CheckingForRouteToDnsEndpoint");
  choice.variant<ConfiguringLocalSockets>("ConfiguringLocalSockets");
  choice.variant<ConfiguringLocalDnsProxy>("ConfiguringLocalDnsProxy");
  choice.variant<ApplyingDnsSettings>("ApplyingDnsSettings");
  choice.variant<ConfiguringForwardProxy>("ConfiguringForwardProxy");
  choice.variant<PerformingConnectivityChecks>("PerformingConnectivityChecks");
  choice.variant<ValidatingDnsConfiguration>("ValidatingDnsConfiguration");
  choice.variant<ValidatingProxyConfiguration>("ValidatingProxyConfiguration");
  choice.variant<EnsuringMtlsIdentity>("EnsuringMtlsIdentity");
}

std::string ConnectionStage::to_text() const {
  // The texts must stand in the order of the variant's alternatives. The phrase for SettingRoutes
  // is the ninth, for example, so that type must have index 8. The two entries that end in a space
  // are completed with addresses below.
  constexpr std::array texts = {
      "Initializing connection settings",
      "Checking network settings",
      "Performing happy eyeballs to ",
      "Establishing connection to ",
      "Initializing tunnel interface",
      "Starting the system extension",
      "Connecting to Quorvane",
      "Configuring initial firewall rules",
      "Setting split tunnel routes",
      "Configuring split tunnel firewall rules",
      "Checking for a route to the DNS endpoint",
      "Configuring local DNS sockets",
      "Configuring local DNS proxy",
      "Applying DNS settings to the OS",
      "Configuring the SOCKS proxy",
      "Performing connectivity checks",
      "Validating DNS configuration",
      "Validating SOCKS proxy configuration",
      "Ensuring mTLS identity",
  };
  // Stops the build when a stage is added without a text or the reverse. It compares only the
  // counts, so two swapped texts would still compile and give wrong phrases.
  static_assert(texts.size() == std::variant_size_v<variant>);
  // The stage must hold a value: a variant left valueless by an exception has the index
  // variant_npos, far outside the array.
  std::string text(texts[index()]);
  // Appends both candidates, giving "Performing happy eyeballs to", then the v4 address, "and" and
  // the v6 address. A new stage that carries data needs a branch of its own here, or its text will
  // leave the data out.
  if (const auto* race = std::get_if<PerformingHappyEyeballs>(this)) {
    text += race->v4.to_text() + " and " + race->v6.to_text();
  } else if (const auto* connection = std::get_if<EstablishingConnection>(this)) {
    text += connection->edge.to_text();
  }
  return text;
}

}  // namespace daemon_status

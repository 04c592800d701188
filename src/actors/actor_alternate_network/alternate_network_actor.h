#pragma once

#include <functional>
#include <memory>

#include "actor_alternate_network/recheck_policy.h"
#include "async/spawn.h"
#include "bus/actor.h"
#include "managed_networks/alternate_network.h"
#include "network_info/messages.h"
#include "registration/messages.h"
#include "settings/organization.h"
#include "settings_manager/messages.h"

namespace actor_alternate_network {

using NetworkName = std::optional<std::string>;
using Networks = std::vector<managed_networks::AlternateNetwork>;
using Detector = std::function<async::Task<NetworkName>(Networks)>;

// Checks networks over TLS and trusts the built-in root certificates.
async::Task<NetworkName> detect_over_tls(Networks networks);

// Knows on which of the registration's managed networks the device is. A round of checks begins
// when their list changes or the device may have moved; one that finds nothing is repeated as the
// settings say. There is one round at a time: a new one aborts the last.
class AlternateNetworkActor : public bus::Actor {
 public:
  // An actor that is made anew starts from the current settings, and knows no networks until the
  // registration changes.
  explicit AlternateNetworkActor(settings::ConfigurationReceiver settings,
                                 Detector detector = detect_over_tls);

 private:
  async::Task<> run() override;

  async::Task<> on_registration_changed(registration::RegistrationChanged update);
  void on_network_changed(const network_info::NetworkInfoChanged& update);
  void on_settings_changed(const settings_manager::SettingsChanged& update);
  async::Task<> on_round_ended(std::expected<NetworkName, async::TaskFailure> outcome);
  void on_recheck_due();

  void spawn_round(std::uint32_t rechecks_run);
  async::Task<> publish(NetworkName name);

  const Detector detector_;
  RecheckPolicy policy_;
  std::optional<settings::Organization> organization_;
  std::optional<Networks> networks_;
  NetworkName current_;
  std::uint32_t rechecks_run_ = 0;  // since the last fresh round
  async::Instant next_recheck_ = async::never;
  async::TaskHandle<NetworkName> round_;
};

}  // namespace actor_alternate_network

#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "async/time.h"
#include "connect_attempt/stage.h"
#include "edge/connection_choices.h"
#include "network_info/network_info.h"
#include "vayl_stats/vayl_stats.h"

namespace connect_attempt {

enum class AttemptedComponent : std::uint8_t { Tunnel, DnsProxy };

struct PortalSighting {
  network_info::NetworkInfo network;
  async::Instant at;
};

struct AttemptFacts {
  // Facts that the controller has learnt from earlier connections.
  edge::ProtocolRacePreference protocol_race_preference =
      edge::ProtocolRacePreference::AsConfigured;
  edge::AddressFamilyPreference address_family_preference =
      edge::AddressFamilyPreference::RejectLowIpv6PathMtu;

  // Facts that the attempts record for the controller.
  std::optional<std::string> captive_portal_ssid;
  std::optional<PortalSighting> captive_portal;  // the first
  std::optional<ConnectAttemptStage> last_stage;
  std::optional<AttemptedComponent> last_attempted_component;
  std::optional<vayl_stats::TunnelConnectionProtocol> last_tunnel_protocol;
  bool is_pausing = false;  // between two attempts
};

// The facts of one start of a connection. Copies share them, and may be used from any thread.
//
//   context.set(&AttemptFacts::last_stage, stage);
class ConnectionAttemptContext {
 public:
  AttemptFacts facts() const {
    std::lock_guard lock(shared_->mutex);
    return shared_->facts;
  }

  template <class T>
  void set(T AttemptFacts::* fact, std::type_identity_t<T> value) const {
    std::lock_guard lock(shared_->mutex);
    shared_->facts.*fact = std::move(value);
  }

 private:
  struct Shared {
    std::mutex mutex;
    AttemptFacts facts;
  };
  std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

}  // namespace connect_attempt

#pragma once

#include <optional>

#include "async/task.h"
#include "async/time.h"
#include "backoff/backoff.h"
#include "registration/messages.h"

namespace actor_connection {

// Into which of an organisation's networks the device connects; only MASQUE knows of them. The
// configuration actor announces the network, and this remembers what the edge made of it.
//
//   NotRequested --an attempt--> Requested --refused, and there is another default--> Refused
//        ^                         |   ^                                                 |
//        +--------refused----------+   +------------an attempt, with the default---------+
//
// For the run loop only.
class VirtualNetworkChoice {
 public:
  using Id = identifiers::VirtualNetworkId;
  using SharedRegistration = std::shared_ptr<const registration::Registration>;

  explicit VirtualNetworkChoice(
      std::optional<registration::VirtualNetworkAnnouncement> announcement);

  // Returns the network to ask the edge for, if any. Without an announcement for this registration
  // it requests one, and returns none.
  async::Task<std::optional<Id>> choose_for_attempt(SharedRegistration registration);

  // Reports the refusal, and returns the pause before the next attempt: none if the default is left
  // to try.
  async::Task<async::Duration> handle_vnet_refusal(SharedRegistration registration);

  // Whether the update calls for a new connection. `registration` may be null.
  bool on_vnet_changed(const registration::VnetChanged& update,
                       const registration::Registration* registration, bool has_connection);

  void on_connected();
  void on_another_registration();

 private:
  struct VnetRequest {
    enum State : std::uint8_t { NotRequested, Requested, Refused };
    State state = NotRequested;
    Id network = {};
  };

  bool is_announced_for(const identifiers::RegistrationId& id) const;
  bool calls_for_reconnect(const registration::VnetChanged& update,
                           const registration::Registration& registration,
                           bool has_connection) const;

  std::optional<registration::VirtualNetworkAnnouncement> announcement_;
  VnetRequest requested_;
  backoff::Delays reconnect_backoff_;
};

}  // namespace actor_connection

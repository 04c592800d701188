#pragma once

#include <optional>

#include "actor_connection/policy.h"
#include "connect_attempt/context.h"

namespace actor_connection {

// For how long the firewall may be opened for the login to a network's captive portal. An
// organisation limits that (`captive_portal`), or a portal that nobody logs in to would keep it
// open for good. The time runs from when the network's portal was first seen, through all attempts
// that the daemon makes by itself. It begins anew
//
//   - in another network,
//   - where the portal wants another login some time after the last one,
//   - when somebody asks for the connection while no start runs, as after the time is over,
//   - when somebody switches off and on, or requests a reconnect.
//
// While the Mac sleeps, the time stands still: nothing gets through the firewall, and nobody can
// log in.
//
// For the run loop only.
class PortalLimit {
 public:
  void on_portal(connect_attempt::PortalSighting seen);
  void on_connected();
  void on_network(const network_info::NetworkInfo& network);
  void begin_anew() { *this = {}; }

  // Until when a connect that begins now may keep the firewall open. Nothing once the time is over.
  settings::EndTime window(const Situation& situation) const;
  // Whether nobody can log in any more. Where the organisation gives no time, that is so as soon as
  // a portal is seen.
  bool is_over(const Situation& situation) const;

 private:
  settings::EndTime until(const Situation& situation) const;

  std::optional<connect_attempt::PortalSighting> first_;
  std::optional<platform::ContinuousClock::time_point> login_;  // the first connect after that
};

}  // namespace actor_connection

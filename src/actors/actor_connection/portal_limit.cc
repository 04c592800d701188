/*
 * Decides until when a connect may hold the firewall open for a portal login. The first sighting
 * starts the time and the first connect after it is noted as the login; another network, or a
 * login at least ten minutes old, clears both. window() and is_over() both build on until(), so
 * that they agree on the end.
 */
#include "actor_connection/portal_limit.h"

#include "network_info/same_network.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"

namespace actor_connection {

using network_info::NetworkInfo;

namespace {

// A network could else alternate between a portal and a short connection, and have the firewall
// open nearly all the time.
constexpr std::chrono::minutes between_logins{10};

}  // namespace

void PortalLimit::on_portal(connect_attempt::PortalSighting seen) {
  if (!first_) first_ = std::move(seen);
}

void PortalLimit::on_connected() {
  if (first_ && !login_) login_ = async::continuous_now();
}

void PortalLimit::on_network(const NetworkInfo& network) {
  const bool is_nowhere = network.v4_ifaces.empty() && network.v6_ifaces.empty();
  // A network without interfaces is no move, so a link that drops and returns to the same network
  // gets no new time.
  const bool has_moved = first_ && !is_nowhere && !is_same_network(first_->network, network);
  const bool was_long_ago = login_ && async::continuous_now() >= *login_ + between_logins;
  if (has_moved || was_long_ago) begin_anew();
}

settings::EndTime PortalLimit::window(const Situation& situation) const {
  return is_over(situation) ? settings::EndTime() : until(situation);
}

bool PortalLimit::is_over(const Situation& situation) const {
  const settings::EndTime end = until(situation);
  // Without an end, a sighting alone means that the time is over, until a connect is noted.
  return end.is_none() ? first_ && !login_ : end.expired();
}

settings::EndTime PortalLimit::until(const Situation& situation) const {
  auto registration = situation.registration.get_registration();
  if (!registration) return {};
  return captive_portal_fw_until(*registration, *situation.settings,
                                 first_ ? first_->at : async::now());
}

}  // namespace actor_connection

/*
 * Decides which virtual network an attempt asks for, and how long to wait after a refusal.
 * choose_for_attempt records its request in requested_, and handle_vnet_refusal turns that record
 * into a fallback to the announced default or a backoff delay, so it must follow the attempt that
 * was refused. on_vnet_changed replaces announcement_, from which the next attempt reads, and
 * tells whether the present connection no longer fits. A connection, another registration or a
 * user's selection starts the delays afresh.
 */
#include "actor_connection/virtual_network.h"

#include "bus/send.h"
#include "events/log.h"
#include "registration/registration.h"

namespace actor_connection {

using namespace std::chrono_literals;
using async::Task;

namespace {

constexpr auto first_delay = 5s;
constexpr auto longest_delay = 150s;
constexpr std::string_view no_bus = "channel closed";

backoff::Delays new_backoff() {
  backoff::Exponential policy;
  policy.min_delay = first_delay;
  policy.max_delay = longest_delay;
  policy.jitter = true;
  return backoff::Delays(policy);
}

bool has_virtual_networks(const registration::Registration& registration) {
  return registration.config.registration_id.is_team() &&
         registration.config.tunnel_key_data.tunnel_type == settings::VaylTunnelProtocol::Masque;
}

}  // namespace

VirtualNetworkChoice::VirtualNetworkChoice(
    std::optional<registration::VirtualNetworkAnnouncement> announcement)
    : announcement_(std::move(announcement)), reconnect_backoff_(new_backoff()) {}

auto VirtualNetworkChoice::choose_for_attempt(SharedRegistration registration)
    -> Task<std::optional<Id>> {
  // Cleared first, so that the early returns leave no request to which a later refusal could be
  // put down; `before` still tells what was refused.
  const VnetRequest before = std::exchange(requested_, {});
  if (!has_virtual_networks(*registration)) co_return std::nullopt;

  const auto& id = registration->config.registration_id;
  if (!is_announced_for(id)) {
    if (!co_await bus::send(registration::VirtualNetworkNeeded{id}))
      LOG_ERROR("Failed to ask for the virtual network").with("err", no_bus);
    co_return std::nullopt;
  }
  std::optional<Id> network = announcement_->virtual_network;
  // If A was refused and the default is B, this asks for B. If C has been announced meanwhile, C
  // gets a try of its own.
  if (before.state == VnetRequest::Refused && network == before.network)
    network = announcement_->default_network;
  if (network) requested_ = {VnetRequest::Requested, *network};
  co_return network;
}

Task<async::Duration> VirtualNetworkChoice::handle_vnet_refusal(SharedRegistration registration) {
  if (!registration || requested_.state != VnetRequest::Requested) co_return first_delay;

  const auto& id = registration->config.registration_id;
  const Id refused = requested_.network;
  // Without a default, value_or yields the refused network itself, so there is nothing to fall
  // back to. With A announced and B as the default, a refusal of B ends the same way: the state
  // returns to NotRequested, and after the delay the next attempt begins with A again.
  bool can_fall_back =
      is_announced_for(id) && announcement_->default_network.value_or(refused) != refused;
  requested_.state = can_fall_back ? VnetRequest::Refused : VnetRequest::NotRequested;
  async::Duration retry = can_fall_back ? 0s : reconnect_backoff_.next().value_or(longest_delay);

  LOG_WARN("The server refused the virtual network").with("refused", refused).with("retry", retry);
  if (!co_await bus::send(registration::VirtualNetworkRefused{id, refused}))
    LOG_ERROR("Failed to report the refused network").with("err", no_bus);
  co_return retry;
}

bool VirtualNetworkChoice::on_vnet_changed(const registration::VnetChanged& update,
                                           const registration::Registration* registration,
                                           bool has_connection) {
  // Must come before announcement_ is replaced, since the decision compares the update with the
  // old one.
  bool reconnect = registration && calls_for_reconnect(update, *registration, has_connection);
  announcement_ = update.announcement;
  if (update.user_selection) {
    // A user's selection gives a refused network another try, even if it is the same one.
    if (requested_.state == VnetRequest::Refused) requested_ = {};
    reconnect_backoff_ = new_backoff();
  }
  return reconnect;
}

void VirtualNetworkChoice::on_connected() { reconnect_backoff_ = new_backoff(); }

void VirtualNetworkChoice::on_another_registration() {
  requested_ = {};
  reconnect_backoff_ = new_backoff();
}

bool VirtualNetworkChoice::is_announced_for(const identifiers::RegistrationId& id) const {
  return announcement_ && announcement_->registration_id == id;
}

bool VirtualNetworkChoice::calls_for_reconnect(const registration::VnetChanged& update,
                                               const registration::Registration& registration,
                                               bool has_connection) const {
  const auto& id = registration.config.registration_id;
  if (update.announcement.registration_id != id) return false;

  const auto& announced = update.announcement.virtual_network;
  bool is_in_one = has_connection && has_virtual_networks(registration);
  bool asked_for_it = requested_.state == VnetRequest::Requested && announced == requested_.network;
  if (update.user_selection) return !(is_in_one && asked_for_it);

  // A repeated announcement must not undo the fallback to the default.
  if (!is_in_one || (is_announced_for(id) && announcement_->virtual_network == announced))
    return false;
  // In NotRequested the connection asked for no network, so only an announced one is a reason to
  // reconnect; otherwise a different or withdrawn one is.
  return requested_.state == VnetRequest::NotRequested ? announced.has_value() : !asked_for_it;
}

}  // namespace actor_connection

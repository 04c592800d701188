/*
 * Keeps the virtual network chosen for each registration and announces the one in force. A choice
 * comes from a client's request, stored once the device API has accepted it, or from the device
 * API's own selection if nothing is stored. evaluate() weighs the stored choice against the
 * registration's policy, and announce() compares the result with `announcement_`, the last one
 * evaluated, to decide what to send.
 */
#include "actor_configuration/virtual_networks.h"

#include "actor_configuration/vnet_selection_store.h"
#include "bus/send.h"
#include "error/try.h"
#include "events/log.h"
#include "vayl_ipc/transient_update.h"

namespace actor_configuration {

using identifiers::RegistrationId;
using identifiers::VirtualNetworkId;
using registration::VirtualNetworkAnnouncement;

VirtualNetworks::VirtualNetworks(State& state, ApiRequests& api, bus::Inbox& inbox)
    : state_(state), api_(api) {
  serve(inbox, this, &VirtualNetworks::on_set_vnet);
  inbox.handle(this, &VirtualNetworks::on_needed);
}

Task<> VirtualNetworks::start() {
  // Comes first because evaluate() reads the store. The result is only remembered here, as the
  // baseline for later comparisons, and not sent.
  co_await take_over_device_api_selection();
  announcement_ = co_await evaluate();
}

Task<> VirtualNetworks::registration_updated() {
  co_await take_over_device_api_selection();
  co_await announce(AnnounceMode::IfChanged);
}

Task<> VirtualNetworks::forget(RegistrationId registration) {
  if (auto forgotten = co_await VnetSelectionStore::set(registration, std::nullopt); !forgotten) {
    LOG_WARN("Failed to forget the deleted registration's virtual network")
        .with("error", forgotten.error());
  }
}

Served VirtualNetworks::on_set_vnet(ConfigRequest<request::SetVirtualNetwork> message) {
  auto vnet = VirtualNetworkId::from_text(message.request.value);
  if (!vnet) co_return IpcStatus::InvalidVNetId;
  CO_TRY(state_.ensure_not_frozen());
  auto session = CO_TRY(state_.get_session_details_for_gf());
  auto policy = state_.any_registration()->config.virtual_networks;
  // Without a policy there is nothing to check against here, and the device API's answer decides.
  if (policy && !policy->contains(*vnet)) co_return IpcStatus::VirtualNetworkNotAllowed;
  co_return api_.call(
      api_endpoints::SetVirtualNetworksRequest{.gf_session_ctx = session, .vnet_id = *vnet},
      [this](auto answered) { return on_accepted(std::move(answered)); });
}

Task<IpcResponse> VirtualNetworks::on_accepted(
    Answered<api_endpoints::SetVirtualNetworksRequest> answered) {
  if (!answered.result) co_return IpcStatus::of(answered.result.error());
  const auto& asked = *answered.request;
  // Stored under the registration that the request was made for, since another one may be active
  // by the time the answer arrives.
  if (auto saved = co_await VnetSelectionStore::set(asked.gf_session_ctx.reg_id, asked.vnet_id);
      !saved) {
    LOG_ERROR("Failed to save the selected virtual network").with("error", saved.error());
    co_return IpcStatus::StorageError;
  }
  // Sent even if the network is the same as before, and with the user's selection, which keeps
  // announce() from also sending the clients a change notice.
  co_await announce(AnnounceMode::Always, asked.vnet_id);
  co_return IpcStatus::Success;
}

Task<> VirtualNetworks::on_needed(registration::VirtualNetworkNeeded command) {
  if (is_active_registration(state_, command.registration_id))
    co_await announce(AnnounceMode::Always);
}

// Stores the network that was selected on the device API, unless the user has chosen one here.
Task<> VirtualNetworks::take_over_device_api_selection() const {
  auto active = state_.any_registration();
  if (!active || !active->config.virtual_networks) co_return;
  const auto& policy = *active->config.virtual_networks;
  const auto& selected = policy.selected;
  // The default is not stored as a choice. With default A and selection B, B is stored if the
  // policy contains it; with selection A nothing is, so the device follows a later change of the
  // default.
  if (!selected || selected == policy.default_network || !policy.contains(*selected)) co_return;

  const auto& id = active->secrets.registration_id;
  // A choice that is already stored wins over the device API's.
  if (co_await VnetSelectionStore::get(id)) co_return;
  if (auto saved = co_await VnetSelectionStore::set(id, selected); !saved) {
    LOG_WARN("Failed to save the virtual network selected on the device API")
        .with("error", saved.error());
  }
}

Task<std::optional<VirtualNetworkAnnouncement>> VirtualNetworks::evaluate() const {
  auto active = state_.any_registration();
  if (!active || !active->secrets.registration_id.is_team()) co_return std::nullopt;
  const auto& id = active->secrets.registration_id;
  const auto& policy = active->config.virtual_networks;
  // A team registration without networks still gets an announcement, with both networks empty, so
  // that a change to this state is noticed and sent.
  if (!policy || policy->allowed.empty()) co_return VirtualNetworkAnnouncement{id, {}, {}};

  auto stored = co_await VnetSelectionStore::get(id);
  if (stored && !policy->contains(*stored)) {
    LOG_INFO("The saved virtual network is no longer allowed; using the default network")
        .with("saved", *stored);
    // The default applies even if the deletion below fails. The stored value then remains, so the
    // next evaluation tries again, and clients are told of the removal only when it has succeeded.
    stored.reset();
    if (auto deleted = co_await VnetSelectionStore::set(id, std::nullopt)) {
      co_await send_transient_update(vayl_ipc::update::SelectedVirtualNetworkRemoved{});
    } else {
      LOG_ERROR("Failed to delete the saved virtual network").with("error", deleted.error());
    }
  }
  co_return VirtualNetworkAnnouncement{id, stored.value_or(policy->default_network),
                                       policy->default_network};
}

Task<> VirtualNetworks::announce(AnnounceMode mode,
                                 std::optional<VirtualNetworkId> user_selection) {
  auto current = co_await evaluate();
  // The new value is remembered even when nothing is sent, including the empty one for a
  // registration that is gone or belongs to no team. Going from A to A under IfChanged sends
  // nothing; going from A to B sends VnetChanged and, unless the user chose B, the notice to
  // clients.
  bool has_changed = std::exchange(announcement_, current) != current;
  if (!current || (mode == AnnounceMode::IfChanged && !has_changed)) co_return;
  co_await bus::send_update(registration::VnetChanged{*current, user_selection});
  if (has_changed && !user_selection && current->virtual_network) {
    co_await send_transient_update(
        vayl_ipc::update::VirtualNetworkChanged{current->virtual_network->to_text()});
  }
}

// Fills gaps in a newly received registration from the stored copy. If the whole policy is absent,
// the stored one is taken; if only its `networks` are, just those are copied and the rest of the
// received policy stands. Another registration's networks are never carried over.
void keep_stored_virtual_networks(const registration::Registration& old,
                                  registration::Registration& updated) {
  const auto& stored = old.config.virtual_networks;
  if (!stored || old.secrets.registration_id != updated.secrets.registration_id) return;
  auto& received = updated.config.virtual_networks;
  if (!received) {
    received = stored;
  } else if (!received->networks) {
    received->networks = stored->networks;
  }
}

bool is_active_registration(const State& state, const RegistrationId& id) {
  if (state.is_active(id)) return true;
  LOG_DEBUG("Ignoring a virtual network request for an inactive registration");
  return false;
}

}  // namespace actor_configuration

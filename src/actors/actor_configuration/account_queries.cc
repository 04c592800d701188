/*
 * Answers what clients ask about the active registration. Questions about the registration and its
 * account are answered directly from the state and the latest virtual network announcement. The
 * list of devices is fetched from the API, and on_devices turns that answer into the reply. The
 * constructor ties the handlers to the inbox.
 */
#include "actor_configuration/account_queries.h"

#include "actor_configuration/virtual_networks.h"
#include "api_endpoints/account.h"
#include "error/try.h"
#include "vayl_ipc/unregistered.h"

namespace actor_configuration {

using api_endpoints::GetDevicesRequest;

namespace {

Task<IpcResponse> on_devices(Answered<GetDevicesRequest> answered) {
  if (!answered.result) co_return IpcStatus::of(answered.result.error());
  co_return vayl_ipc::response_to<request::GetDevices>(*std::move(answered.result));
}

}  // namespace

AccountQueries::AccountQueries(State& state, ApiRequests& api,
                               const VirtualNetworks& virtual_networks, bus::Inbox& inbox)
    : state_(state), api_(api), virtual_networks_(virtual_networks) {
  inbox.handle(this, &AccountQueries::on_get_registration_info);
  inbox.handle(this, &AccountQueries::on_get_account);
  serve(inbox, this, &AccountQueries::on_get_devices);
}

std::optional<registration::RegistrationInfo> AccountQueries::registration_info() const {
  auto active = state_.any_registration();
  if (!active) return std::nullopt;
  // Nothing may have been announced yet; the information then goes out without a virtual network.
  const auto& announcement = virtual_networks_.announcement();
  return active->to_registration_info(announcement ? announcement->virtual_network : std::nullopt);
}

// The app offers a new beginning on a device without a registration. An error has it wait, as after
// the start of the daemon; apps of earlier versions do the same.
IpcResponse AccountQueries::on_get_registration_info(
    ConfigRequest<request::GetRegistrationInfo>) const {
  if (auto none = state_.ensure_none_is_awaited(); !none) return none.error();
  return registration_info();
}

IpcResponse AccountQueries::on_get_account(ConfigRequest<request::GetAccount>) const {
  auto info = registration_info();
  // Without a registration the reply says why there is none, whereas on_get_registration_info
  // answers with an empty value.
  if (info) return *std::move(info);
  return vayl_ipc::why_unregistered(state_.registration.value());
}

Served AccountQueries::on_get_devices(ConfigRequest<request::GetDevices>) {
  auto active = CO_TRY(state_.ensure_registration());
  // Only a consumer's registration converts. For another kind the client gets InvalidAccountType
  // and no request is made.
  auto session = api_session::ConsumerSessionContext::try_from(api_session::session_of(*active));
  if (!session) co_return IpcStatus::InvalidAccountType;
  co_return api_.call(GetDevicesRequest{api_request::NoRetry(), *session}, on_devices);
}

}  // namespace actor_configuration

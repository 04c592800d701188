#include "actor_configuration/account_queries.h"

#include "actor_configuration/virtual_networks.h"
#include "api_endpoints/account.h"
#include "error/try.h"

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
  inbox.handle([this](ConfigRequest<request::GetRegistrationInfo>) {
    return IpcResponse(registration_info());
  });
  inbox.handle(this, &AccountQueries::on_get_account);
  serve(inbox, this, &AccountQueries::on_get_devices);
}

std::optional<registration::RegistrationInfo> AccountQueries::registration_info() const {
  auto active = state_.any_registration();
  if (!active) return std::nullopt;
  const auto& announcement = virtual_networks_.announcement();
  return active->to_registration_info(announcement ? announcement->virtual_network : std::nullopt);
}

IpcResponse AccountQueries::on_get_account(ConfigRequest<request::GetAccount>) const {
  auto info = registration_info();
  return info ? IpcResponse(std::move(*info)) : IpcStatus::MissingRegistration;
}

Served AccountQueries::on_get_devices(ConfigRequest<request::GetDevices>) {
  auto active = CO_TRY(state_.ensure_registration());
  auto session = api_session::ConsumerSessionContext::try_from(api_session::session_of(*active));
  if (!session) co_return IpcStatus::InvalidAccountType;
  co_return api_.call(GetDevicesRequest{api_request::NoRetry(), *session}, on_devices);
}

}  // namespace actor_configuration

// The registration, and signing in to an organisation.

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/tell_user.h"
#include "actor_ipc/topics.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "vayl_ipc/broadcast.h"

namespace actor_ipc {
namespace {

using vayl_ipc::ConfigRequest;

// Empty for a consumer.
std::string get_organization(request::GetOrganization, const Call& call) {
  auto organization = call.settings->organization;
  if (!organization && call.registration) organization = call.registration->config.organization();
  return organization ? organization->name : "";
}

// Tells the clients of one user, or of all.
Task<Outcome<>> pass_on(vayl_ipc::TransientUpdate update, std::optional<std::uint32_t> user) {
  // No client may have the daemon send the others more than they can read.
  constexpr std::size_t longest = 8192;
  if (record::to_json(update).size() > longest)
    co_return std::unexpected(IpcStatus::InvalidUserData);
  if (user) {
    co_await bus::send(TellUser{*user, std::move(update)});
  } else {
    co_await bus::send(vayl_ipc::BroadcastTransientUpdate{std::move(update)});
  }
  co_return {};
}

// The app comes to the front and asks its user. Only root may have it do that to other users.
Task<Outcome<>> request_gui_enrollment(request::RequestGuiEnrollment request, const Call& call) {
  return pass_on(vayl_ipc::update::EnrollGuildRequested{std::move(request.value)},
                 call.is_root() ? std::nullopt : std::optional(call.client.user_id));
}

// The apps of all users stop asking for the sign-in. Nobody may hide that it is due from the person
// at the Mac.
Task<Outcome<>> notify_guild_reauth_complete(request::NotifyGuildReauthComplete request,
                                             const Call& call) {
  return pass_on(
      vayl_ipc::update::GuildReauthComplete{request.value.callback_url_host},
      call.is_somebody_else_at_mac() ? std::optional(call.client.user_id) : std::nullopt);
}

}  // namespace

void add_registration_requests(Dispatcher& dispatcher) {
  using namespace request;
  dispatcher.forward<ConfigRequest<GetRegistrationInfo>>();
  dispatcher.forward<ConfigRequest<GetAccount>>();
  dispatcher.forward<ConfigRequest<GetDevices>>();
  dispatcher.on<GetOrganization>(get_organization);
  dispatcher.on<GetPackageUpdateInProgress>(
      [](auto, const Call&) { return ask_actor(registration::GetPackageUpdateInProgress{}); });

  dispatcher.forward<ConfigRequest<NewRegistration>>();
  dispatcher.forward<ConfigRequest<GuildRegistration>>();
  dispatcher.forward<ConfigRequest<VaylConnectorRegistration>>();
  dispatcher.forward<ConfigRequest<RefreshRegistration>>();
  dispatcher.forward<ConfigRequest<RotateKeys>>();
  dispatcher.forward<ConfigRequest<RenewApiCertificate>>();
  dispatcher.forward<ConfigRequest<DeleteRegistration>>();
  dispatcher.forward<ConfigRequest<DeleteAllRegistrations>>();
  dispatcher.forward<ConfigRequest<RetireDevice>>();
  dispatcher.forward<ConfigRequest<SetMDMConfiguration>>();
  dispatcher.forward<ConfigRequest<SetVirtualNetwork>>();
  dispatcher.forward<ConfigRequest<GetDevicePosture>>();
  dispatcher.forward<ConfigRequest<RunDevicePosture>>();
  dispatcher.forward<vayl_ipc::Forwarded<MeshDns, bus::ActorRequest::MeshDns>>();
  dispatcher.forward<vayl_ipc::Forwarded<ListTargets, bus::ActorRequest::ListTargets>>();
  dispatcher.forward<vayl_ipc::Forwarded<DebugRequestSsoToken, bus::ActorRequest::StartSsoToken>>();
  // The app of everybody who is logged in looks for tokens, and the first report ends the search.
  // No app in the background may end it for the person at the Mac.
  dispatcher.forward<vayl_ipc::Forwarded<ReportSsoToken, bus::ActorRequest::ReportSsoToken>>(
      &Call::is_somebody_else_at_mac);

  dispatcher.on<RequestGuiEnrollment>(request_gui_enrollment);
  dispatcher.on<NotifyGuildReauthComplete>(notify_guild_reauth_complete);
}

}  // namespace actor_ipc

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

// No client may have the daemon send the others more than they can read.
template <class Message>
Task<Outcome<>> pass_on(Message message) {
  constexpr std::size_t longest = 8192;
  if (record::to_json(message.update).size() > longest)
    co_return std::unexpected(IpcStatus::InvalidUserData);
  co_await bus::send(std::move(message));
  co_return {};
}

// The app comes to the front and asks its user. Only root may have it do that to other users.
Task<Outcome<>> request_gui_enrollment(request::RequestGuiEnrollment request, Call call) {
  vayl_ipc::TransientUpdate asked =
      vayl_ipc::update::EnrollGuildRequested{std::move(request.value)};
  if (call.is_root())
    co_return co_await pass_on(vayl_ipc::BroadcastTransientUpdate{std::move(asked)});
  co_return co_await pass_on(TellUser{call.client.user_id, std::move(asked)});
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
  dispatcher.forward<vayl_ipc::Forwarded<ReportSsoToken, bus::ActorRequest::ReportSsoToken>>();

  dispatcher.on<RequestGuiEnrollment>(request_gui_enrollment);
  dispatcher.on<NotifyGuildReauthComplete>([](auto request, const Call&) {
    return pass_on(vayl_ipc::BroadcastTransientUpdate{
        vayl_ipc::update::GuildReauthComplete{request.value.callback_url_host}});
  });
}

}  // namespace actor_ipc

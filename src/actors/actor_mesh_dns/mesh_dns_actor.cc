#include "actor_mesh_dns/mesh_dns_actor.h"

#include "api_client/api_client.h"
#include "api_endpoints/hostnames.h"
#include "bus/send.h"
#include "error/try.h"
#include "mesh_dns/records.h"
#include "registration/messages.h"
#include "text/ascii.h"
#include "vayl_ipc/unregistered.h"

namespace actor_mesh_dns {
namespace {

using namespace api_endpoints;
using async::Task;
using mesh_dns::MeshDnsHostname;
using vayl_ipc::IpcStatus;
using vayl_ipc::Outcome;
using Session = api_session::GuildSessionContext;
using Result = Task<Outcome<mesh_dns::MeshDnsResult>>;

IpcStatus status_of(const api_request::ApiRequestError& error) {
  if (IpcStatus::of(error) == IpcStatus::Timeout) return IpcStatus::Timeout;
  return vayl_ipc::ApiFailure::of(error);
}

template <class R>
Task<Outcome<typename R::Answer>> call(R request) {
  auto response = co_await api_client::spawn_and_wait(std::move(request));
  if (!response.result) co_return std::unexpected(status_of(response.result.error()));
  co_return *std::move(response.result);
}

auto list(Session session) { return call(ListDeviceHostnamesRequest{std::move(session)}); }

Outcome<DeviceHostname> find(const std::vector<DeviceHostname>& listed, std::string_view name) {
  for (const auto& one : listed) {
    if (text::equal_ignoring_case(one.hostname, name)) return one;
  }
  return std::unexpected(IpcStatus::NotFound);
}

MeshDnsHostname shown(const DeviceHostname& one) { return {one.hostname, one.canonical}; }

Result execute(Session session, mesh_dns::List) {
  auto listed = CO_TRY(co_await list(session));
  mesh_dns::Hostnames all;
  for (const auto& one : listed) all.hostnames.push_back(shown(one));
  co_return all;
}

Result execute(Session session, mesh_dns::Set set) {
  auto listed = CO_TRY(co_await list(session));
  auto named = find(listed, set.hostname);
  if (!named) {
    named = co_await call(CreateDeviceHostnameRequest{session, set.hostname, set.canonical});
  } else if (set.canonical && !named->canonical) {
    named = co_await call(UpdateDeviceHostnameRequest{session, named->id, std::nullopt, true});
  }
  co_return mesh_dns::Hostname{shown(CO_TRY(named))};
}

Result execute(Session session, mesh_dns::Update update) {
  if (!update.rename && !update.canonical) co_return std::unexpected(IpcStatus::InvalidUserData);
  auto listed = CO_TRY(co_await list(session));
  auto id = CO_TRY(find(listed, update.hostname)).id;
  auto updated =
      co_await call(UpdateDeviceHostnameRequest{session, id, update.rename, update.canonical});
  co_return mesh_dns::Hostname{shown(CO_TRY(updated))};
}

// Without a name, the only one.
Result execute(Session session, mesh_dns::Clear clear) {
  auto listed = CO_TRY(co_await list(session));
  if (!clear.hostname && listed.empty()) co_return mesh_dns::Cleared{};
  if (!clear.hostname && listed.size() > 1) co_return std::unexpected(IpcStatus::InvalidUserData);
  auto chosen = CO_TRY(find(listed, clear.hostname ? *clear.hostname : listed.front().hostname));
  CO_TRY(co_await call(DeleteDeviceHostnameRequest{session, chosen.id}));
  co_return mesh_dns::Cleared{shown(chosen)};
}

Result handle_operation(mesh_dns::MeshDnsOperation operation) {
  auto state = co_await bus::ask(registration::GetRegistrationState{});
  if (!state) co_return std::unexpected(IpcStatus::Timeout);
  if (!state->get_registration()) co_return std::unexpected(vayl_ipc::why_unregistered(*state));
  auto session = Session::try_from(api_session::MaybeSessionContext::from(*state));
  if (!session) co_return std::unexpected(IpcStatus::InvalidAccountType);
  co_return co_await std::visit([&](auto kind) { return execute(*session, kind); }, operation);
}

Task<> answer(mesh_dns::MeshDnsOperation operation, bus::Reply<MeshDnsRequest> reply) {
  auto outcome = co_await handle_operation(std::move(operation));
  reply.send(vayl_ipc::response_to<vayl_ipc::request::MeshDns>(std::move(outcome)));
}

}  // namespace

MeshDnsActor::MeshDnsActor() : Actor(bus::ActorName::MeshDns) {
  inbox.handle([this](MeshDnsRequest message, bus::Reply<MeshDnsRequest> reply) {
    operations_.spawn("mesh DNS operation", answer(message.request.value, std::move(reply)));
  });
}

Task<> MeshDnsActor::run() {
  while (inbox.is_open())
    co_await async::select_fair(inbox.next(), async::on(operations_.next(), [](const auto&) {}));
}

}  // namespace actor_mesh_dns

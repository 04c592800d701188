#include "actor_ztna/ztna_actor.h"

#include "api_client/api_client.h"
#include "api_endpoints/targets.h"
#include "bus/send.h"
#include "error/try.h"
#include "events/log.h"
#include "registration/messages.h"
#include "registration/registration.h"
#include "vayl_ipc/unregistered.h"

namespace actor_ztna {
namespace {

using api_session::GuildSessionContext;
using async::Task;
using vayl_ipc::IpcStatus;
using vayl_ipc::Outcome;
using vayl_ipc::Target;
using Networks = std::vector<settings::PolicyVirtualNetwork>;

IpcStatus status_of(const api_request::ApiRequestError& error) {
  constexpr std::uint64_t too_many_targets = 5001;
  const auto* answer = std::get_if<api_request::ApiError>(&error);
  if (answer && answer->message && answer->message->code == too_many_targets)
    return vayl_ipc::TargetApiError::TooManyTargets;
  if (IpcStatus::of(error) == IpcStatus::Timeout) return vayl_ipc::TargetApiError::TargetApiTimeout;
  return vayl_ipc::ApiFailure::of(error);
}

Networks networks_of(const registration::Registration& registration) {
  const auto& virtual_networks = registration.config.virtual_networks;
  if (virtual_networks && virtual_networks->networks && !virtual_networks->networks->empty())
    return *virtual_networks->networks;
  LOG_WARN("Registration lists no virtual network names; targets show virtual network IDs");
  return {};
}

void translate_target_vnet_name(std::vector<Target>& targets, const Networks& networks) {
  std::map<std::string, std::string> names;
  for (const auto& network : networks) names[network.id.to_text()] = network.name;
  std::set<std::string> unknown;
  for (Target& target : targets) {
    for (auto& address : target.ips) {
      if (auto name = names.find(address.vnet); name != names.end()) {
        address.vnet = name->second;
      } else {
        unknown.insert(address.vnet);
      }
    }
  }
  if (unknown.empty()) return;
  LOG_DEBUG("Failed to translate some vnets when fetching targets").with("vnets", unknown);
}

Task<Outcome<vayl_ipc::TargetPage>> list_targets(vayl_ipc::TargetQuery query) {
  auto state = co_await bus::ask(registration::GetRegistrationState{});
  if (!state) co_return std::unexpected(IpcStatus::Timeout);
  const auto registration = state->get_registration();
  if (!registration) co_return std::unexpected(vayl_ipc::why_unregistered(*state));
  auto session = GuildSessionContext::try_from(api_session::MaybeSessionContext::from(*state));
  if (!session) co_return std::unexpected(IpcStatus::InvalidAccountType);

  const Networks networks = networks_of(*registration);
  std::map<std::string, identifiers::VirtualNetworkId> ids;
  for (const auto& network : networks) ids[network.name] = network.id;
  auto response = co_await api_client::spawn_and_wait(api_endpoints::ListTargetsRequest{
      *std::move(session), query.page_query, std::move(query.payload), std::move(ids)});
  if (!response.result) co_return std::unexpected(status_of(response.result.error()));

  translate_target_vnet_name(*response.result, networks);
  co_return vayl_ipc::TargetPage{
      response.page_response_info.value_or(api_request::PageResponseInfo()),
      *std::move(response.result)};
}

Task<> answer(vayl_ipc::TargetQuery query, bus::Reply<ListTargets> reply) {
  auto page = co_await list_targets(std::move(query));
  reply.send(vayl_ipc::response_to<vayl_ipc::request::ListTargets>(std::move(page)));
}

}  // namespace

ZtnaActor::ZtnaActor() : Actor(bus::ActorName::Ztna) {
  inbox.handle([this](ListTargets message, bus::Reply<ListTargets> reply) {
    listings_.spawn("target listing", answer(std::move(message.request.value), std::move(reply)));
  });
}

Task<> ZtnaActor::run() {
  while (inbox.is_open())
    co_await async::select_fair(inbox.next(), async::on(listings_.next(), [](const auto&) {}));
}

}  // namespace actor_ztna

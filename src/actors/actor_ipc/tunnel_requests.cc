// Where the tunnel, the device API and the DNS resolver are reached, and how.

#include <algorithm>

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/topics.h"
#include "settings_manager/mutators.h"
#include "text/ascii.h"

namespace actor_ipc {
namespace {

namespace mutators = settings_manager;

// The packet size that every IPv4 host must accept, and the largest that Ethernet carries.
constexpr std::uint64_t smallest_mtu = 576;
constexpr std::uint64_t largest_mtu = 1500;

Task<Outcome<>> set_custom_endpoint(request::SetCustomEndpoint request, Call call) {
  if (!request.value.bytes.empty() && !request.value.as_sockaddr())
    co_return std::unexpected(IpcStatus::InvalidUserData);
  co_return co_await call.change(mutators::set_custom_endpoint(request.value));
}

// The id becomes a label of the resolver's host name.
Task<Outcome<>> set_gateway_id(request::SetGatewayId request, Call call) {
  auto fits_a_label = [](char c) { return text::is_alphanumeric(c) || c == '-'; };
  if (!std::ranges::all_of(request.value.bytes, fits_a_label))
    co_return std::unexpected(IpcStatus::InvalidGatewayId);
  co_return co_await call.change(mutators::set_gateway_id(request.value.id()));
}

Task<Outcome<>> set_tunnel_mtu(request::SetTunnelMTU request, Call call) {
  if (request.value && (*request.value < smallest_mtu || *request.value > largest_mtu))
    co_return std::unexpected(IpcStatus::InvalidMTU);
  co_return co_await call.change(mutators::set_tunnel_mtu(request.value));
}

mutators::UserMutator set_pmtud(const vayl_ipc::SetPmtudEnabledPayload& payload) {
  if (const auto* search = std::get_if<vayl_ipc::EnabledWithSearchInterval>(&payload))
    return mutators::set_pmtud(true, search->search_interval_secs);
  return mutators::set_pmtud(std::get<vayl_ipc::PmtudEnabled>(payload).enabled, std::nullopt);
}

Task<Outcome<>> set_mss_clamp(const Call& call, std::optional<bool> enabled) {
  return outcome_when_made(call.manager().set_doh_mss_clamp_final_override(enabled));
}

Task<Outcome<>> change_for_consumers(const Call& call, mutators::ConsumerMutator mutator) {
  return outcome_when_made(call.manager().update_consumer_prefs_with(std::move(mutator)));
}

}  // namespace

void add_tunnel_requests(Dispatcher& dispatcher) {
  using namespace request;
  dispatcher.on<SetCustomEndpoint>(set_custom_endpoint);
  dispatcher.on<SetGatewayId>(set_gateway_id);
  dispatcher.on_change<SetVaylOverrideIp>(mutators::set_vayl_override_ip);
  dispatcher.on_change<ClearVaylOverrideIp>([] { return mutators::set_vayl_override_ip({}); });
  dispatcher.on_change<SetDohEndpoint>(mutators::set_doh_endpoint);
  dispatcher.on_change<ClearDohEndpoint>([] { return mutators::set_doh_endpoint({}); });
  dispatcher.on_change<SetComplianceEnvironment>(mutators::set_compliance_environment);
  dispatcher.on_change<SetGlobalAccelerationOverride>(mutators::set_global_acceleration_override);

  dispatcher.on<SetTunnelMTU>(set_tunnel_mtu);
  dispatcher.on_change<SetPmtudEnabled>(set_pmtud);
  dispatcher.on_change<ResetPmtudEnabled>([] { return mutators::set_pmtud({}, {}); });
  dispatcher.on<SetDohMssClampEnabled>(
      [](auto request, const Call& call) { return set_mss_clamp(call, request.value); });
  dispatcher.on<ResetDohMssClampEnabled>(
      [](auto, const Call& call) { return set_mss_clamp(call, std::nullopt); });

  dispatcher.on_change<SetMasqueProtocolOptions>(mutators::set_masque_protocol_options);
  dispatcher.on<SetTunnelProtocol>([](auto request, const Call& call) {
    return change_for_consumers(call, mutators::set_tunnel_protocol(request.value));
  });
  dispatcher.on<SetAllowUnrestrictedLanOverride>([](auto request, const Call& call) {
    return change_for_consumers(call, mutators::set_allow_unrestricted_lan_override(request.value));
  });
}

}  // namespace actor_ipc

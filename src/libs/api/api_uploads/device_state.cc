/*
 * Assembles the report of the device's state and posts it as JSON. When the endpoint is asked for,
 * `build` combines the session, the settings and the measurements held by the builder into one
 * CombinedDeviceState, which exists only to be serialised. Its description then decides which
 * parts are nested, flattened, null or left out. Nothing is measured here: the values, the
 * timestamp included, are those that the caller put into the builder.
 */
#include "api_uploads/device_state.h"

#include "api_endpoints/wording.h"
#include "edge/connection_choices.h"
#include "product/version.h"
#include "record/describe.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace api_uploads {

using namespace api_endpoints;

namespace {

struct GlobalAccelerationState {
  edge::GlobalAccelerationEndpoint tunnel_endpoint_in_use{};
  edge::GlobalAccelerationEndpoint api_endpoint_in_use{};
  // A text and not an endpoint, because it has to express "auto" as well.
  std::string user_override;
  RECORD(GlobalAccelerationState);
};

DESCRIBE_RECORD(GlobalAccelerationState) {
  record.field("tunnel_endpoint_in_use", tunnel_endpoint_in_use);
  record.field("api_endpoint_in_use", api_endpoint_in_use);
  record.field("user_override", user_override);
}

// The members stand in the order in which `build` initialises them, which designated initialisers
// require. A new member has to be added here, in the description and in `build`.
struct CombinedDeviceState {
  timing::DateTime timestamp;
  std::string account_id;
  std::string status;
  std::string mode;
  bool always_on = false;
  std::string reg_id;
  std::string doh_subdomain;
  bool switch_locked = false;
  // `build` does not set this or the platform, so both keep the defaults given here.
  std::string client_version{product::version};
  std::string client_platform = "macos";
  std::string vayl_metal;
  std::string vayl_colo;
  std::optional<std::int32_t> handshake_latency_ms;
  std::optional<float> estimated_loss;
  vayl_stats::TunnelConnectionProtocol tunnel_type{};
  std::optional<machine::BatteryInfo> battery_info;
  std::optional<std::vector<InterfaceInfo>> interfaces;
  FirewallInfo firewalls;
  SystemInfo system_info;
  std::optional<TunnelStatsSnapshot> tunnel_stats;
  std::optional<GlobalAccelerationState> global_acceleration;
  RECORD(CombinedDeviceState);
};

// The order of the calls is the order of the keys in the body, which the tests compare as text.
DESCRIBE_RECORD(CombinedDeviceState) {
  record.field("timestamp", timestamp);
  record.field("account_id", account_id);
  record.field("status", status);
  record.field("mode", mode);
  record.field("always_on", always_on);
  record.field("reg_id", reg_id);
  record.field("doh_subdomain", doh_subdomain);
  record.field("switch_locked", switch_locked);
  record.field("client_version", client_version);
  record.field("client_platform", client_platform);
  record.field("vayl_metal", vayl_metal);
  record.field("vayl_colo", vayl_colo);
  // Without omit_unset an unknown value is written as null, unlike the interfaces below, whose key
  // disappears.
  record.field("handshake_latency_ms", handshake_latency_ms);
  record.field("estimated_loss", estimated_loss);
  record.field("tunnel_type", tunnel_type);
  // Flattened, so an unset battery adds no key at all and a known one adds keys such as
  // "battery_pct" at the top level. The tunnel's statistics below behave in the same way.
  record.field("battery_info", battery_info).flattened();
  record.field("interfaces", interfaces).omit_unset();
  record.field("firewalls", firewalls);
  record.field("system_info", system_info).flattened();
  record.field("tunnel_stats", tunnel_stats).flattened();
  record.field("global_acceleration", global_acceleration).omit_unset();
}

// These texts are part of the request's format and independent of the enumerators' names.
std::string_view wire_name(settings::OperationMode mode) {
  using enum settings::OperationMode::Kind;
  switch (mode.kind()) {
    case DnsOverHttps:
      return "doh";
    case DnsOverTls:
      return "dot";
    case Vayl:
      return "vayl";
    case VaylWithDnsOverHttps:
      return "vayl+doh";
    case VaylWithDnsOverTls:
      return "vayl+dot";
    case VaylProxy:
      return "proxy";
    case PostureOnly:
      return "posture_only";
    case TunnelOnly:
      return "tunnel_only";
  }
  // Reaching this is undefined behaviour, so a new kind of mode needs a case above. The switch has
  // no default, which lets the compiler warn about a missing one.
  std::unreachable();
}

// With only the API endpoint overridden, the result is "anycast" for the tunnel,
// "global_acceleration" for the API and "auto" for the user's choice.
std::optional<GlobalAccelerationState> acceleration_of(const settings::GlobalConfiguration& given) {
  // The user's choice alone does not bring the section into the report: if none of these three is
  // set, the key is left out.
  if (!given.global_acceleration && !given.override_vayl_endpoint && !given.override_api_endpoint)
    return std::nullopt;
  auto in_use = [](bool is_accelerated) {
    using enum edge::GlobalAccelerationEndpoint;
    return is_accelerated ? GlobalAcceleration : Anycast;
  };
  const auto& chosen = given.global_acceleration_override;
  // An unset choice compares unequal to Anycast, so this is false for it too. That is why `chosen`
  // itself is tested below before a name is picked.
  const bool wants_anycast = chosen == settings::GlobalAccelerationOverride::Anycast;
  // An endpoint counts as accelerated if the settings' own query selects any for it. The user's
  // choice goes through the same `in_use`, so that it is spelt like the two endpoints.
  return GlobalAccelerationState{
      .tunnel_endpoint_in_use = in_use(settings::select_vayl_endpoints(given).has_value()),
      .api_endpoint_in_use = in_use(settings::select_api_endpoints(given).has_value()),
      .user_override = std::string(chosen ? record::text_of(in_use(!wants_anycast)) : "auto"),
  };
}

CombinedDeviceState build(const DeviceStateBuilder& state) {
  // Dereferenced without a check, so the builder must hold settings before its endpoint is asked
  // for.
  const settings::GlobalConfiguration& configuration = *state.settings;
  // Unset statistics turn into two separate unset values, latency and loss. An empty list of
  // interfaces becomes unset, so that its key is left out instead of being sent as [].
  return {
      .timestamp = state.timestamp,
      .account_id = state.gf_session_ctx.account_id.to_text(),
      .status = state.status.reportable_str(),
      .mode = std::string(wire_name(configuration.operation_mode)),
      .always_on = settings::is_switched_on(configuration),
      .reg_id = state.gf_session_ctx.reg_id.format_uuid(),
      .doh_subdomain = settings::doh_resolvers(configuration).hostname,
      .switch_locked = configuration.switch_locked,
      .vayl_metal = state.vayl_metal,
      .vayl_colo = state.vayl_colo,
      .handshake_latency_ms =
          state.stats.transform([](const auto& stats) { return stats.estimated_latency_ms; }),
      .estimated_loss =
          state.stats.transform([](const auto& stats) { return stats.estimated_loss; }),
      .tunnel_type = state.tunnel_type,
      .battery_info = state.battery,
      .interfaces = state.interfaces.empty() ? std::nullopt : std::optional(state.interfaces),
      .firewalls = state.firewalls,
      .system_info = state.system_info,
      .tunnel_stats = state.tunnel_stats,
      .global_acceleration = acceleration_of(configuration),
  };
}

}  // namespace

// Unlike the structured logs, this request does not ask for batching and has no batch_with: each
// state is a report of its own.
RequestTraits DeviceStateBuilder::traits() const {
  return {.session_ctx = gf_session_ctx,
          .config = {
              .retry_policy = Standard(), .persistence = PersistencePolicy(), .log_request = true}};
}

// The path is filled from the same session that `build` reads, so the account and the registration
// in the path agree with those in the body.
Endpoint DeviceStateBuilder::to_endpoint(const Attempt&) const {
  return {.method = Method::post(),
          .path = path_of("v0/accounts/{account}/reg/{uuid}/devicestate", gf_session_ctx),
          .body = record_body(build(*this))};
}

Read<Done> DeviceStateBuilder::read_answer(const json::Value& result) {
  return read_null(result, "unit struct DeviceStateResponse");
}

}  // namespace api_uploads

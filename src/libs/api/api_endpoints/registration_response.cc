/*
 * Reads the device API's answer about a registration and turns it into the configuration and
 * secrets that are stored. The DESCRIBE_RECORD blocks set how tolerant the reading of each member
 * is, and read_what_counts() falls back to a smaller record when the whole cannot be read. Since
 * into_registration_config() moves members out of the response, from_response() copies the secrets
 * beforehand, and build_registration() joins both with what the device holds itself.
 * update_tunnel() is the shorter way, which changes only the tunnel members of a known
 * configuration.
 */
#include "api_endpoints/registration_response.h"

#include <fmt/format.h>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "record/describe.h"
#include "registration/later_account.h"

namespace api_endpoints {
namespace {

using Refusal = RegistrationConversionError;

std::vector<ip::Address> as_they_are(const std::vector<ip::Address>& addresses) {
  return addresses;
}

// One address of the other family refuses the whole list: "::1" under "ipv4" makes the response
// unreadable. An empty list passes.
template <bool v6>
std::expected<std::vector<ip::Address>, std::string> of_family(std::vector<ip::Address> addresses) {
  for (const auto& address : addresses) {
    if (address.is_v6() != v6)
      return std::unexpected(v6 ? "invalid IPv6 address syntax" : "invalid IPv4 address syntax");
  }
  return addresses;
}

bool is_team(const registration::VaylAccount& account) {
  return account.account_type() == registration::VaylAccountType::Team;
}

// The account type, not the look of the text, decides how the ID is parsed: a team's must start
// with "t.". The account must therefore still be in the response when this is called.
std::expected<identifiers::RegistrationId, Refusal> registration_id_of(
    const VaylRegistrationResponse& response) {
  auto refuse = [&](std::string_view why) {
    return std::unexpected(
        Refusal{Refusal::Kind::DeviceId,
                fmt::format("Failed to convert the device ID '{}' err = {}", response.id, why)});
  };
  if (is_team(response.account)) {
    auto id = identifiers::GuildRegistrationId::from_text(response.id);
    if (!id) return refuse(id.error());
    return *id;
  }
  auto id = identifiers::ConsumerRegistrationId::from_text(response.id);
  if (!id) return refuse(to_text(id.error()));
  return *id;
}

// Gives one address pair for each port of each peer, in the order of the peers. With Masque, a
// peer without ports and a second one with ports [9] give 443, 4443, 8095, 8443 and 9.
std::vector<registration::VaylSocketAddrPair> endpoints_of(
    const std::vector<registration::VaylServer>& peers, settings::VaylTunnelProtocol protocol) {
  using Ports = std::vector<std::uint16_t>;
  const Ports usual_ports = protocol == settings::VaylTunnelProtocol::Masque
                                ? Ports{443, 4443, 8095, 8443}
                                : Ports{2408, 500, 1701, 4500};
  std::vector<registration::VaylSocketAddrPair> pairs;
  for (const auto& [key, endpoint] : peers) {
    if (endpoint.ports)
      LOG_DEBUG("Vayl endpoint override ports").with("ports", record::to_debug(*endpoint.ports));
    // The usual ports stand in only for an absent list; a peer whose list is there but empty adds
    // no pairs.
    for (std::uint16_t port : endpoint.ports.value_or(usual_ports)) {
      auto& pair = pairs.emplace_back(endpoint.v4, endpoint.v6);
      pair.v4.port = pair.v6.port = port;
    }
  }
  return pairs;
}

template <class T>
std::vector<T> joined(std::vector<T> first, const std::vector<T>& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

// Puts IPv4 before IPv6 in both joined lists. Absent routes, or an absent family within them,
// count as empty.
registration::VaylConnectorConfig connector_config_of(const ConnectorConfig& connector) {
  const auto routes = connector.routes.value_or(SubnetCidrs());
  const std::vector<ip::Network> none;
  return {
      .additional_interface_ips =
          joined(connector.additional_interfaces.ipv4, connector.additional_interfaces.ipv6),
      .nat_mode = connector.nat_mode,
      .routes = joined(routes.ipv4.value_or(none), routes.ipv6.value_or(none)),
  };
}

// Chooses SystemUser if there is no physical ID or if it equals the registration's own ID, and
// MultiUser otherwise. It reads the account as well as the IDs, so it has to run before the
// account is moved away.
registration::DeviceIdentifiers device_identifiers_of(const VaylRegistrationResponse& response) {
  if (!response.physical_device_id) {
    if (is_team(response.account)) {
      LOG_ERROR(
          "GF Registration did not receive a physical_device_id. Defaulting to System "
          "registration");
    }
    return registration::SystemUser();
  }
  std::string_view bare_id = response.id;
  if (bare_id.starts_with("t.")) bare_id.remove_prefix(2);
  // Compares text: id "t.8f14" with physical ID "8f14" is the system's registration. A physical ID
  // that differs even in letter case counts as another one.
  if (*response.physical_device_id == bare_id) return registration::SystemUser();

  registration::MultiUser user{.physical_device_id = {}, .hardware_id = response.hardware_id};
  if (auto id = identifiers::PhysicalDeviceId::from_text(*response.physical_device_id)) {
    user.physical_device_id = *id;
  } else {
    // The user stays a MultiUser without a physical ID; falling back to SystemUser would mix it up
    // with the device's own registration.
    LOG_ERROR("Got physical_device_id but it could not be parsed into a UUID")
        .with("err", id.error())
        .with("self.physical_device_id", *response.physical_device_id);
  }
  return user;
}

// The members that read_what_counts() reads: without them, a registration that the request has
// changed would be lost.
struct WhatCounts {
  std::string id;
  std::string key;
  std::optional<identifiers::ApiToken> token;
  TunnelConfigurationResponse config;
  std::optional<MtlsCertificate> mtls;
  std::optional<registration::RegistrationTunnelKeys> tunnel_key_data;
  RECORD(WhatCounts);
};

// With or_default() and lenient(), a missing or unreadable member becomes its default and does not
// cost the device the others.
DESCRIBE_RECORD(WhatCounts) {
  record.field("id", id).or_default().lenient();
  record.field("key", key).or_default().lenient();
  record.field("token", token).or_default().lenient();
  record.field("config", config).or_default().lenient();
  record.field("mtls", mtls).or_default().lenient();
  record.field("tunnel_key_data", tunnel_key_data).flattened();
  record.objects_only();
  record.secret();
}

// What the policy already says wins: the version is only filled in if absent, and an explicit
// allow_managed_deployments of false stays false. Without a policy none is made up to hold the
// version.
void merge_version(std::optional<settings::NetworkPolicySettings>& policy,
                   settings::VersionConfig version) {
  if (!policy) {
    LOG_WARN("version_config present without a policy blob, dropping version_config");
    return;
  }
  if (!policy->version_config) policy->version_config = std::move(version);
  if (!policy->allow_managed_deployments) policy->allow_managed_deployments = true;
}

}  // namespace

DESCRIBE_RECORD(TunnelConfigurationResponse) {
  record.field("interface", interface);
  record.field("peers", peers);
}

DESCRIBE_RECORD(UninstallProtectionPayload) {
  record.field("account_pubkey", account_pubkey);
  record.field("device_secret", device_secret);
  record.field("device_seconds", device_seconds);
  record.secret();
}

// disable_for_time is required, so an empty "override_codes" object makes the whole response
// unreadable, while uninstall_protection may be absent.
DESCRIBE_RECORD(RegistrationOverrideCodes) {
  record.field("disable_for_time", disable_for_time);
  record.field("uninstall_protection", uninstall_protection);
  record.secret();
}

DESCRIBE_RECORD(MtlsCertificate) { record.field("certificate", certificate); }

DESCRIBE_RECORD(ConnectorInterfaces) {
  record.field("ipv4", ipv4).as(as_they_are, of_family<false>).or_default();
  record.field("ipv6", ipv6).as(as_they_are, of_family<true>).or_default();
}

DESCRIBE_RECORD(SubnetCidrs) {
  record.field("ipv4", ipv4);
  record.field("ipv6", ipv6);
}

DESCRIBE_RECORD(ConnectorConfig) {
  record.field("additional_interfaces", additional_interfaces).or_default();
  record.field("routes", routes);
  record.field("nat_mode", nat_mode).or_default();
}

DESCRIBE_RECORD(VaylRegistrationResponse) {
  record.field("id", id);
  record.field("key", key);
  record.field("token", token);
  record.field("config", config);
  // Values from a later version would otherwise make the whole response unreadable; the fallbacks
  // here and for the policy keep the part that is understood.
  record.field("account", account).or_from(registration::account_of_later_version);
  record.field("policy", policy).or_from(settings::readable_part);
  record.field("override_codes", override_codes);
  record.field("alternate_networks", alternate_networks);
  record.field("dex_tests", dex_tests);
  record.field("custom_cert_settings", custom_cert_settings);
  record.field("physical_device_id", physical_device_id);
  record.field("hardware_id", hardware_id);
  // The default covers a missing member only: an explicit null is still refused.
  record.field("is_connector", is_connector).or_default();
  record.field("connector", connector);
  record.field("mtls", mtls);
  record.field("version_config", version_config);
  record.field("entra_properties", entra_properties);
  // The members of the tunnel keys, such as "key_type" and "tunnel_type", stand directly in the
  // response and not in an object of their own.
  record.field("tunnel_key_data", tunnel_key_data).flattened();
  // Not taken from the JSON: read_what_counts() fills it in.
  record.field("fault", fault).without_key();
  // Other records, such as the configuration, can also be read from an array of their members in
  // order; this one must be an object.
  record.objects_only();
  record.secret();
}

// Does not report failure to the caller except through fault. into_registration_config() refuses
// such a partial response, but update_tunnel() and from_response() don't look at fault, so the new
// key, peers and token can still be used.
VaylRegistrationResponse VaylRegistrationResponse::read_what_counts(const json::Value& result) {
  auto whole = record::from_value<VaylRegistrationResponse>(result);
  if (whole) return *std::move(whole);
  auto read = record::from_value<WhatCounts>(result).value_or(WhatCounts());
  return {.id = std::move(read.id),
          .key = std::move(read.key),
          .token = read.token,
          .config = std::move(read.config),
          .mtls = std::move(read.mtls),
          .tunnel_key_data = read.tunnel_key_data,
          .fault = whole.error().to_text()};
}

bool VaylRegistrationResponse::update_tunnel(registration::RegistrationConfig& known) const {
  auto own_key = registration::TunnelClientPublicKey::from_text(key);
  // All checks come before the first assignment, so that a false result leaves the known
  // configuration untouched. The key is tested for emptiness because read_what_counts() leaves it
  // empty when it cannot be read.
  if (!own_key || key.empty() || config.peers.empty()) return false;
  known.own_public_key = *std::move(own_key);
  // Absent tunnel keys reset the known ones to their defaults. This must precede the next line,
  // which picks the ports by the new tunnel type.
  known.tunnel_key_data = tunnel_key_data.value_or(registration::RegistrationTunnelKeys());
  known.endpoints = endpoints_of(config.peers, known.tunnel_key_data.tunnel_type);
  known.public_key = config.peers.front().public_key;
  known.interface = config.interface.addresses;
  return true;
}

std::expected<registration::RegistrationConfig, RegistrationConversionError>
VaylRegistrationResponse::into_registration_config(std::optional<settings::Config> config_name) && {
  // Comes first because a partial response holds a default account, which the steps below would
  // take for a real one.
  if (fault) return std::unexpected(Refusal{Refusal::Kind::Unreadable, *fault});
  registration::RegistrationConfig stored;
  stored.registration_id = TRY(registration_id_of(*this));
  stored.tunnel_key_data = tunnel_key_data.value_or(registration::RegistrationTunnelKeys());
  stored.endpoints = endpoints_of(config.peers, stored.tunnel_key_data.tunnel_type);
  if (is_connector)
    stored.connector_config = connector_config_of(connector.value_or(ConnectorConfig()));

  auto own_key = registration::TunnelClientPublicKey::from_text(key);
  if (!own_key) return std::unexpected(Refusal{Refusal::Kind::Base64, own_key.error().to_text()});
  stored.own_public_key = std::move(*own_key);
  stored.device_identifiers = device_identifiers_of(*this);

  // front() below needs at least one peer. endpoints_of() copes with none, so it could run
  // earlier.
  if (config.peers.empty()) {
    return std::unexpected(
        Refusal{Refusal::Kind::NoPeers, "API registration response contained no peers"});
  }
  // One edge key is stored for the tunnel, that of the first peer, although the endpoints come
  // from all peers.
  stored.public_key = config.peers.front().public_key;

  if (version_config) merge_version(policy, std::move(*version_config));
  // The networks are stored beside the policy, not in it. The exchange also resets the policy's
  // member, which a plain move would leave set with a moved-from value. Both this and the merge
  // must happen before the policy itself is moved.
  if (policy) stored.virtual_networks = std::exchange(policy->virtual_networks, std::nullopt);
  stored.policy = std::move(policy);

  // Only the public key belongs in the configuration; the device secret of the same payload goes
  // through from_response() into the secrets.
  if (override_codes && override_codes->uninstall_protection) {
    stored.uninstall_protection_account_pubkey =
        override_codes->uninstall_protection->account_pubkey;
  }
  // The device's own clock at the time of conversion, not a time from the response.
  stored.time_created = async::wall_now();
  stored.interface = config.interface.addresses;
  // Moved only now, as the registration ID and the device identifiers above depend on the account
  // type.
  stored.account = std::move(account);
  stored.alternate_networks = std::move(alternate_networks);
  stored.dex_tests = std::move(dex_tests);
  stored.install_root_ca = custom_cert_settings.has_value();
  stored.stored_config_name = std::move(config_name);
  stored.entra_properties = std::move(entra_properties);
  return stored;
}

// Copies and leaves the response whole for the conversion that follows. The uninstall secret can
// only be set together with override_codes, since it is nested in them.
VaylRegistrationResponseSecrets VaylRegistrationResponseSecrets::from_response(
    const VaylRegistrationResponse& response) {
  VaylRegistrationResponseSecrets pieces;
  if (const auto& codes = response.override_codes) {
    pieces.override_codes = registration::OverrideCodes{codes->disable_for_time};
    if (const auto& protection = codes->uninstall_protection) {
      pieces.uninstall_protection_device_secret = registration::UninstallProtectionDeviceSecret{
          .totp = {.seconds = protection->device_seconds, .secret = protection->device_secret}};
    }
  }
  if (response.mtls) pieces.mtls_certificate = response.mtls->certificate;
  pieces.api_token = response.token;
  return pieces;
}

void VaylRegistrationResponseSecrets::apply_override_codes(
    registration::RegistrationSecrets& secrets) const {
  secrets.override_codes = override_codes;
  secrets.uninstall_protection_device_secret = uninstall_protection_device_secret;
}

// A token from the response replaces that of the inputs; if neither has one, the token is the
// default. The registration and account IDs are copied from the configuration, so that the secrets
// and the configuration agree, and must be read before it is moved into the result.
registration::Registration build_registration(registration::RegistrationConfig config,
                                              RegistrationInputs inputs,
                                              VaylRegistrationResponseSecrets pieces) {
  registration::RegistrationSecrets secrets{
      .registration_id = config.registration_id,
      .api_token = pieces.api_token.value_or(inputs.api_token),
      .secret_key = std::move(inputs.keys.secret_key),
      .public_key = std::move(inputs.keys.public_key),
      .override_codes = std::move(pieces.override_codes),
      .uninstall_protection_device_secret = std::move(pieces.uninstall_protection_device_secret),
      .stored_auth_method = std::move(inputs.auth_method),
      .compliance_environment = inputs.compliance_environment,
      .registration_persistence = std::move(inputs.registration_persistence),
      .user_id = inputs.user_id,
      .account_id = config.account.id(),
  };
  return registration::Registration::new_from_components(std::move(secrets), std::move(config));
}

}  // namespace api_endpoints

#include "api_hosts/endpoint_manager.h"

#include <algorithm>
#include <cstdlib>

#include "async/blocking.h"
#include "async/join.h"
#include "async/time.h"
#include "dns_resolver/resolver.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "events/log.h"
#include "product/service_addresses.h"
#include "record/describe.h"
#include "record/diff.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "text/utf8.h"
#include "tls_utilities/tls.h"

namespace api_hosts {
namespace {

using async::Task;
using settings::ComplianceEnvironment;

tls::ClientConfig tls_client_config() {
  auto config = tls_utilities::owned_fips_platform_client_config();
  if (config) return *config;
  LOG_WARN("Failed to read the platform's TLS configuration; using the built-in roots instead")
      .with("err", config.error());
  return tls_utilities::owned_fips_client_config();
}

Task<std::vector<ip::Address>> look_up_over_https(std::string host) {
  const auto limit = dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::api_lookup);
  const dns_resolver::Resolver resolver(
      {.servers = dns_resolver::https_servers(product::doh_addresses, product::doh_host)},
      {.timeout = limit, .retries = 0, .ip_strategy = dns_resolver::IpStrategy::ipv4_and_ipv6},
      dns_resolver::standard_provider({.tls = co_await async::blocking(&tls_client_config)}));
  auto found = co_await async::timeout(limit, resolver.lookup_ip(host));
  if (found && *found) co_return std::move(**found);
  LOG_WARN("Failed to resolve API endpoint IP using DNS")
      .with("error", found ? found->error().to_text() : "timed out")
      .with("host", host);
  co_return {};
}

std::optional<std::string> host_from_environment() {
  const char* host = std::getenv("QZ_VAYL_API");
  if (!host || !text::is_utf8(host)) return std::nullopt;
  LOG_DEBUG("Using API override from environment variable")
      .with("environment_api_url_override", host);
  return host;
}

ApiSniType gatefold_name(ComplianceEnvironment compliance) {
  if (compliance == ComplianceEnvironment::FedrampHigh) return GatefoldFedramp();
  return Gatefold();
}

ApiEndpoints built_in_endpoints(const std::optional<std::string>& host_override) {
  ApiEndpoints endpoints;
  endpoints.consumer.api_sni = Consumer();
  endpoints.gf.api_sni = Gatefold();
  if (host_override) endpoints.consumer.api_sni = endpoints.gf.api_sni = Override{*host_override};
  endpoints.sni_env_override = host_override.has_value();
  endpoints.consumer.ips = endpoints.consumer.api_sni.last_resort_ips();
  endpoints.gf.ips = endpoints.gf_hostname_ips = endpoints.gf.api_sni.last_resort_ips();
  return endpoints;
}

}  // namespace

DESCRIBE_UNION(ApiSniType) {
  choice.variant<Consumer>("Consumer");
  choice.variant<Gatefold>("Gatefold");
  choice.variant<GatefoldFedramp>("GatefoldFedramp");
  choice.variant<Override>("Override", &Override::host);
}

std::string ApiSniType::sni() const {
  if (auto* given = std::get_if<Override>(this)) return given->host;
  if (std::holds_alternative<Consumer>(*this)) return std::string(product::consumer_api_host);
  if (std::holds_alternative<Gatefold>(*this)) return std::string(product::organization_api_host);
  return std::string(product::fedramp_api_host);
}

Addresses ApiSniType::last_resort_ips() const {
  auto pair = product::organization_api_addresses;
  if (std::holds_alternative<Consumer>(*this)) pair = product::consumer_api_addresses;
  if (std::holds_alternative<GatefoldFedramp>(*this)) pair = product::fedramp_api_addresses;
  if (std::holds_alternative<Override>(*this))
    LOG_DEBUG("Using GF API IPs as backup for custom API SNI").with("api_sni", sni());
  return {pair.begin(), pair.end()};
}

DESCRIBE_RECORD(ApiEndpointConfig) {
  record.field("ips", ips);
  record.field("api_sni", api_sni);
}

DESCRIBE_RECORD(ApiEndpoints) {
  record.field("consumer", consumer);
  record.field("gf", gf);
  record.field("gf_endpoint_selection", gf_endpoint_selection);
  record.field("gf_hostname_ips", gf_hostname_ips);
  record.field("gf_autoswitch", gf_autoswitch);
  record.field("sni_env_override", sni_env_override);
  record.field("initialized", initialized);
}

Addresses ApiEndpoints::routable_ips() const {
  Addresses addresses = gf.ips;
  if (gf_autoswitch) addresses.insert(gf_hostname_ips.begin(), gf_hostname_ips.end());
  return addresses;
}

EndpointManager::EndpointManager(Lookup lookup, const std::optional<std::string>& host_override)
    : lookup_(std::move(lookup)), current_(built_in_endpoints(host_override)) {}

EndpointManager& EndpointManager::get() {
  static auto& manager = *new EndpointManager(look_up_over_https, host_from_environment());
  return manager;
}

void EndpointManager::update_from_settings(const settings::GlobalConfiguration& settings) {
  Wanted wanted{
      .compliance = settings.compliance_environment,
      .selection = settings::select_api_endpoints(settings).transform(
          [](const auto& list) { return Addresses(list.begin(), list.end()); }),
      .autoswitch = settings.global_acceleration && settings.global_acceleration->autoswitch,
  };
  std::lock_guard lock(wanted_mutex_);
  wanted_ = std::move(wanted);
}

// Nothing is changed before the last wait, so that whoever is dropped leaves the work to the next.
Task<ApiEndpoints> EndpointManager::get_config() {
  auto current = co_await current_.lock();
  std::optional<Wanted> wanted;
  {
    std::lock_guard lock(wanted_mutex_);
    wanted = wanted_;
  }
  if (!wanted) co_return *current;

  ApiEndpoints next = *current;
  if (!next.sni_env_override) next.gf.api_sni = gatefold_name(wanted->compliance);
  next.gf_endpoint_selection = wanted->selection;
  next.gf_autoswitch = wanted->autoswitch;
  next.initialized = true;
  if (next == *current) co_return next;

  const bool names_are_new = !current->initialized || next.gf.api_sni != current->gf.api_sni;
  const bool anycast_is_new =
      current->gf_endpoint_selection && (!next.gf_endpoint_selection || !current->gf_autoswitch);
  next = co_await refresh_api_ips(std::move(next), names_are_new, anycast_is_new);
  if (current->initialized) {
    LOG_DEBUG("Updated API Endpoint Configuration")
        .with("diff", record::diff_string(*current, next));
  } else {
    LOG_DEBUG("Initializing base API endpoint settings")
        .with("consumer", next.consumer)
        .with("gf", next.gf)
        .with("gf_endpoint_selection", record::to_debug(next.gf_endpoint_selection))
        .with("gf_hostname_ips", record::to_debug(next.gf_hostname_ips))
        .with("gf_autoswitch", next.gf_autoswitch)
        .with("compliance_environment", wanted->compliance);
  }
  co_return * current = std::move(next);
}

Task<ApiEndpoints> EndpointManager::get_config_for(ComplianceEnvironment compliance) {
  ApiEndpoints endpoints = co_await get_config();
  if (endpoints.sni_env_override || endpoints.gf.api_sni == gatefold_name(compliance))
    co_return endpoints;
  endpoints.gf.api_sni = gatefold_name(compliance);
  co_return co_await refresh_api_ips(std::move(endpoints), true, false);
}

// The hosts' own addresses are looked up only when they will be used and those at hand won't do.
Task<ApiEndpoints> EndpointManager::refresh_api_ips(ApiEndpoints next, bool names_are_new,
                                                    bool anycast_is_new) const {
  const bool uses_anycast = !next.gf_endpoint_selection || next.gf_autoswitch;
  if (uses_anycast && (names_are_new || anycast_is_new)) {
    std::tie(next.consumer.ips, next.gf_hostname_ips) =
        co_await async::join(fetch_api_ips(next.consumer.api_sni), fetch_api_ips(next.gf.api_sni));
  }
  next.gf.ips = next.gf_endpoint_selection.value_or(next.gf_hostname_ips);
  if (next.gf_endpoint_selection) next.consumer.ips = *next.gf_endpoint_selection;
  co_return next;
}

Task<Addresses> EndpointManager::fetch_api_ips(ApiSniType name) const {
  const auto found = co_await lookup_(name.sni());
  Addresses addresses(found.begin(), found.end());
  for (const ip::Address& last_resort : name.last_resort_ips()) {
    if (std::ranges::count(found, last_resort.is_v6(), &ip::Address::is_v6) == 0)
      addresses.insert(last_resort);
  }
  co_return addresses;
}

}  // namespace api_hosts

// Reading records from text, compared with parsing the same text into Boost.JSON's value.

#include <benchmark/benchmark.h>

#include <boost/json/src.hpp>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <set>

#include "record/describe.h"

namespace record {
namespace {

enum class Protocol { Quic, Tcp };
ENUMERATION(Protocol);
DESCRIBE_ENUMERATION(Protocol) {
  enumeration.value<Protocol::Quic>("quic");
  enumeration.value<Protocol::Tcp>("tcp");
}

struct Route {
  std::string address;
  std::optional<std::string> description;
  RECORD(Route);
};
DESCRIBE_RECORD(Route) {
  record.field("address", address);
  record.field("description", description);
}

struct Domain {
  std::string suffix;
  std::optional<std::string> description;
  std::optional<std::vector<std::string>> servers;
  RECORD(Domain);
};
DESCRIBE_RECORD(Domain) {
  record.field("suffix", suffix);
  record.field("description", description);
  record.field("servers", servers);
}

struct Certificates {
  std::string bundle;
  std::pair<std::string, std::string> names;
  RECORD(Certificates);
};
DESCRIBE_RECORD(Certificates) {
  record.field("bundle", bundle);
  record.field("names", names);
}

struct Timeout {
  std::optional<std::uint64_t> normal;
  std::optional<std::uint64_t> high;
  RECORD(Timeout);
};
DESCRIBE_RECORD(Timeout) {
  // Leaves unset members out of the text instead of writing them as null. The entry
  // "happy_eyeballs" in settings_text sets just high, so it is written with that one key, and
  // normal is unset again after reading.
  record.omit_unset();
  record.field("normal", normal);
  record.field("high", high);
}

// The initial zeros are only starting values. Neither field is marked or_default, so both keys
// have to be there when a Thresholds is read.
struct Thresholds {
  double loss_rate = 0;
  std::uint32_t latency_ms = 0;
  RECORD(Thresholds);
};
DESCRIBE_RECORD(Thresholds) {
  record.field("loss_rate", loss_rate);
  record.field("latency_ms", latency_ms);
}

// A wide record of 76 members, all of them optional, so that any choice of its keys can be read,
// even an empty object.
struct Settings {
  std::optional<bool> always_on, switch_locked, onboarding, disable_for_wifi, disable_for_ethernet;
  std::optional<bool> allow_mode_switch, allow_updates, allowed_to_leave, uninstall_protection;
  std::optional<bool> disable_auto_fallback, disable_connectivity_checks, doh_outside_tunnel;
  std::optional<bool> non_primary_dns, enforce_routes, persistent_device, multi_user,
      recovery_enabled;
  std::optional<bool> hardware_backed, pre_login_enabled, no_auth_no_internet, register_interface;
  std::optional<bool> boundary_support, enable_pmtud, enable_mss_clamp, collect_active_state;
  std::optional<bool> high_timeouts, allow_deployments, unrestricted_override, block_private,
      multicast;
  std::optional<std::uint64_t> auto_connect, captive_portal, tunnel_mtu, search_interval,
      file_debounce;
  std::optional<std::uint64_t> unavailable_debounce, probe_interval, lan_minutes;
  std::optional<std::uint32_t> log_max_mb, receive_buffer, probe_count, subnet_size;
  std::optional<std::uint16_t> proxy_port, control_port;
  std::optional<std::string> gateway_id, support_url, organization, profile_id, client_id,
      client_secret;
  std::optional<std::string> api_endpoint, doh_endpoint, tunnel_endpoint, config_name, environment;
  std::optional<Protocol> protocol, fallback_protocol, probe_protocol, proxy_protocol;
  std::optional<std::set<std::string>> trusted_networks;
  std::optional<std::vector<std::string>> denylist, connectivity_checks, always_excluded;
  std::optional<std::vector<Route>> excluded, included;
  std::optional<std::vector<Domain>> fallback_domains, search_suffixes;
  std::optional<Certificates> certificates, proxy_certificates;
  std::optional<Thresholds> thresholds, strict_thresholds;
  std::optional<std::map<std::string, Timeout>> timeouts;
  std::optional<double> jitter, backoff;
  std::optional<std::vector<std::uint16_t>> ports;
  std::optional<std::vector<std::uint8_t>> fingerprint;
  RECORD(Settings);
};
// Names the members in the order of their declaration, so a new member needs its line here at the
// same place. Text written by to_json has its keys in this order as well, and RecordType::find
// then needs one comparison per key, without a search.
DESCRIBE_RECORD(Settings) {
  record.field("always_on", always_on);
  record.field("switch_locked", switch_locked);
  record.field("onboarding", onboarding);
  record.field("disable_for_wifi", disable_for_wifi);
  record.field("disable_for_ethernet", disable_for_ethernet);
  record.field("allow_mode_switch", allow_mode_switch);
  record.field("allow_updates", allow_updates);
  record.field("allowed_to_leave", allowed_to_leave);
  record.field("uninstall_protection", uninstall_protection);
  record.field("disable_auto_fallback", disable_auto_fallback);
  record.field("disable_connectivity_checks", disable_connectivity_checks);
  record.field("doh_outside_tunnel", doh_outside_tunnel);
  record.field("non_primary_dns", non_primary_dns);
  record.field("enforce_routes", enforce_routes);
  record.field("persistent_device", persistent_device);
  record.field("multi_user", multi_user);
  record.field("recovery_enabled", recovery_enabled);
  record.field("hardware_backed", hardware_backed);
  record.field("pre_login_enabled", pre_login_enabled);
  record.field("no_auth_no_internet", no_auth_no_internet);
  record.field("register_interface", register_interface);
  record.field("boundary_support", boundary_support);
  record.field("enable_pmtud", enable_pmtud);
  record.field("enable_mss_clamp", enable_mss_clamp);
  record.field("collect_active_state", collect_active_state);
  record.field("high_timeouts", high_timeouts);
  record.field("allow_deployments", allow_deployments);
  record.field("unrestricted_override", unrestricted_override);
  record.field("block_private", block_private);
  record.field("multicast", multicast);
  record.field("auto_connect", auto_connect);
  record.field("captive_portal", captive_portal);
  record.field("tunnel_mtu", tunnel_mtu);
  record.field("search_interval", search_interval);
  record.field("file_debounce", file_debounce);
  record.field("unavailable_debounce", unavailable_debounce);
  record.field("probe_interval", probe_interval);
  record.field("lan_minutes", lan_minutes);
  record.field("log_max_mb", log_max_mb);
  record.field("receive_buffer", receive_buffer);
  record.field("probe_count", probe_count);
  record.field("subnet_size", subnet_size);
  record.field("proxy_port", proxy_port);
  record.field("control_port", control_port);
  // Two keys lead to this one member. Writing uses gateway_id, reading takes either, and an object
  // that holds both is refused as a duplicate field.
  record.field("gateway_id", gateway_id).also("gateway_unique_id");
  record.field("support_url", support_url);
  record.field("organization", organization);
  record.field("profile_id", profile_id).also("policy_id");
  record.field("client_id", client_id);
  record.field("client_secret", client_secret).secret();
  record.field("api_endpoint", api_endpoint);
  record.field("doh_endpoint", doh_endpoint);
  record.field("tunnel_endpoint", tunnel_endpoint);
  record.field("config_name", config_name);
  record.field("environment", environment);
  record.field("protocol", protocol);
  record.field("fallback_protocol", fallback_protocol);
  record.field("probe_protocol", probe_protocol);
  // A value that cannot be read is logged and the member goes back to unset, so that reading goes
  // on. In the three protocols above, such a value fails the whole record.
  record.field("proxy_protocol", proxy_protocol).lenient();
  record.field("trusted_networks", trusted_networks);
  record.field("denylist", denylist);
  record.field("connectivity_checks", connectivity_checks);
  record.field("always_excluded", always_excluded);
  record.field("excluded", excluded);
  record.field("included", included);
  record.field("fallback_domains", fallback_domains);
  record.field("search_suffixes", search_suffixes);
  record.field("certificates", certificates);
  record.field("proxy_certificates", proxy_certificates);
  record.field("thresholds", thresholds);
  record.field("strict_thresholds", strict_thresholds);
  record.field("timeouts", timeouts);
  record.field("jitter", jitter);
  record.field("backoff", backoff);
  record.field("ports", ports);
  record.field("fingerprint", fingerprint);
}

// Writes the text from a Settings instead of spelling it out, so that it follows changes to the
// description. Of the 76 members 23 are set here. The other 53 are written as null, since Settings
// does not ask for omit_unset, and reading them is part of what is timed.
std::string settings_text() {
  // Designated initializers must keep the order in which Settings declares its members, or this
  // does not compile.
  Settings settings{
      .always_on = true,
      .switch_locked = false,
      .onboarding = true,
      .allow_updates = true,
      .enforce_routes = false,
      .enable_pmtud = true,
      .auto_connect = 300,
      .tunnel_mtu = 1280,
      .log_max_mb = 50,
      .receive_buffer = 8388608,
      .proxy_port = 40000,
      .gateway_id = "3f9c1e6a77b04d0c",
      .support_url = "https://support.example.com/vpn?from=client",
      .organization = "example",
      .tunnel_endpoint = "192.0.2.1:4443",
      .protocol = Protocol::Quic,
      .trusted_networks = std::set<std::string>{"home", "office", "office-guests"},
      .excluded = std::vector<Route>(),
      .fallback_domains = std::vector<Domain>(),
      .certificates =
          Certificates{.bundle = std::string(1200, 'M'), .names = {"a.example", "b.example"}},
      .thresholds = Thresholds{.loss_rate = 0.05, .latency_ms = 250},
      .timeouts = std::map<std::string, Timeout>{{"dns_lookup", {.normal = 5000, .high = 30000}},
                                                 {"happy_eyeballs", {.high = 10000}}},
      .ports = std::vector<std::uint16_t>{443, 500, 1701, 4500},
  };
  for (int i = 0; i < 20; ++i) {
    settings.excluded->push_back(
        {"10." + std::to_string(i) + ".0.0/16", "network " + std::to_string(i)});
    settings.fallback_domains->push_back({.suffix = "corp" + std::to_string(i) + ".example"});
  }
  // The pretty layout puts white space between the tokens, which both parsers then have to pass
  // over. list_text uses the default layout, which has none.
  return to_json(settings, json::Layout::pretty);
}

std::string list_text() {
  std::vector<Domain> domains;
  for (int i = 0; i < 1000; ++i) {
    // JSON does not allow a bare tab within a string, so every description holds an escape that
    // the reader has to resolve.
    domains.push_back({.suffix = "corp" + std::to_string(i) + ".example",
                       .description = "site\t" + std::to_string(i),
                       .servers = std::vector<std::string>{"192.0.2.1", "2001:db8::1"}});
  }
  return to_json(domains);
}

template <class T>
void read_record(benchmark::State& state, const std::string& text) {
  // The clock runs only within this loop, so building the text in the caller is not part of the
  // time.
  for (auto _ : state) {
    auto value = from_json<T>(text);
    // Has a text that does not fit the record reported as an error, so that quick failures do not
    // pass for fast reading.
    if (!value) state.SkipWithError(value.error().to_text().c_str());
    // Keeps the compiler from dropping a result that nothing uses. The value is destroyed at the
    // end of each round, so freeing its memory counts as well.
    benchmark::DoNotOptimize(value);
  }
  // Gives the throughput in bytes per second: 1000 rounds over 5000 bytes count as 5,000,000
  // bytes. This lets texts of different length be compared.
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}

// Stops at a generic value: no member is matched to a field and no type is checked, whereas
// read_record times those too. There is no check for failure because this overload of parse
// throws.
void parse_with_boost(benchmark::State& state, const std::string& text) {
  for (auto _ : state) benchmark::DoNotOptimize(boost::json::parse(text));
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}

// The text is built as an argument, before the callee starts its loop, and the temporary lives
// until the call returns, so the reference stays valid throughout.
void read_settings(benchmark::State& state) { read_record<Settings>(state, settings_text()); }
void read_list(benchmark::State& state) { read_record<std::vector<Domain>>(state, list_text()); }
void boost_settings(benchmark::State& state) { parse_with_boost(state, settings_text()); }
void boost_list(benchmark::State& state) { parse_with_boost(state, list_text()); }

BENCHMARK(read_settings);
BENCHMARK(boost_settings);
BENCHMARK(read_list);
BENCHMARK(boost_list);

}  // namespace
}  // namespace record

/*
 * Runs the same check against several hosts at once and settles on the first success. have_dns and
 * have_https fill a task set with one task per host and drain it through first_success, which
 * gives up after a stretch of silence. attempt_http needs no such patience, because its requests
 * carry a time limit of their own. For DNS the transport's setup chooses the road: a Protected one
 * uses the client's own resolver, the others a resolver built from the system's configuration.
 */
#include "captive_portal/checks.h"

#include <algorithm>

#include "async/task_set.h"
#include "dns_resolver/system_files.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "platform/socket_options.h"
#include "product/service_addresses.h"
#include "tls_utilities/tls.h"

namespace captive_portal {
namespace {

using namespace std::chrono_literals;
using Checks = async::TaskSet<error::Result<>>;
using Failures = std::vector<error::Error>;

constexpr const char* log_target = "captive_portal::detections::common";
constexpr const char* transport_target = "captive_portal::detections::transport";
constexpr auto dns_patience = 6s;
constexpr auto https_patience = 5s;
constexpr auto http_time_limit = 3s;

// The patience begins anew with each check that ends.
async::Task<std::expected<void, Failures>> first_success(Checks checks, async::Duration patience) {
  // Filled only by checks that ended with an error of their own, and handed back when nothing
  // succeeds.
  Failures failures;
  while (!checks.empty()) {
    auto ended = co_await async::timeout(patience, checks.next());
    // Silence for the whole patience ends the wait. With 6s and three lookups, failures at 5s and
    // 10s keep it waiting for the third until 16s.
    if (!ended) break;
    // A task that ended without an outcome, such as one that threw, is neither success nor
    // failure, but it restarts the patience like any other.
    if (!ended->outcome) continue;
    if (*ended->outcome) co_return {};
    failures.push_back(ended->outcome->error());
  }
  co_return std::unexpected(std::move(failures));
}

// Reduces the result to a bool for the callers; the single failures go no further than this log
// entry.
async::Task<bool> one_passes(std::string kind, Checks checks, async::Duration patience) {
  auto passed = co_await first_success(std::move(checks), patience);
  if (passed) co_return true;
  if (passed.error().empty()) {
    LOG_WARN_TO(log_target, "All {} captive portal checks timed out", kind);
  } else {
    LOG_WARN_TO(log_target, "{} captive portal checks failed", kind)
        .with("failures", passed.error());
  }
  co_return false;
}

async::Task<error::Result<>> look_up(dns_resolver::Resolver resolver, std::string host) {
  auto found = co_await resolver.lookup_ip(host);
  if (found) co_return {};
  LOG_WARN_TO(log_target, "Failure doing captive portal DNS check")
      .with("error", found.error())
      .with("host", host);
  co_return std::unexpected(found.error());
}

// The same check for the other type of resolver; the argument's type picks the overload, and with
// it the log target.
async::Task<error::Result<>> look_up(dns_resolver::ProbeResolver resolver, std::string host) {
  auto found = co_await resolver.lookup(host);
  if (found) co_return {};
  LOG_WARN_TO(transport_target, "Failure doing captive portal DNS check")
      .with("error", found.error())
      .with("host", host);
  co_return std::unexpected(found.error());
}

dns_resolver::Resolver resolver_of(dns_resolver::SystemConfig system, const Bound* bound) {
  // Replaces whatever strategy the system configuration brought, so that a name with addresses of
  // just one family still counts as resolved.
  system.options.ip_strategy = dns_resolver::IpStrategy::ipv4_and_ipv6;
  dns_resolver::ConnectionSettings sockets;
  if (bound) {
    // Port 0 leaves the source port to the system; only the source address is fixed.
    for (auto& server : system.config.servers) server.bind_address = {bound->address, 0};
    // A resolver on this computer is not behind the interface.
    if (std::ranges::none_of(system.config.servers, [](const auto& server) {
          return server.address.address.is_loopback();
        })) {
      // One callback serves the sockets for all servers, so a single loopback server is enough to
      // leave it out. It captures the address by value and so does not depend on how long the
      // pointer stays valid.
      sockets.protect = [address = bound->address](int socket, auto&) {
        return platform::bind_to_interface_of(socket, address.bytes());
      };
    }
  }
  return dns_resolver::Resolver(std::move(system.config), system.options,
                                dns_resolver::standard_provider(std::move(sockets)));
}

async::Task<bool> have_dns_system(Hosts hosts, ProbeClient client) {
  auto system = co_await dns_resolver::read_system_config();
  if (!system) {
    LOG_WARN_TO(log_target, "Failed to get system DNS config").with("error", system.error());
    co_return false;
  }
  // get_if gives null for any setup other than Bound, and resolver_of then leaves the sockets as
  // they are.
  auto resolver = resolver_of(*std::move(system), std::get_if<Bound>(&client.setup()));
  Checks lookups;
  for (const std::string& host : hosts) lookups.spawn("portal DNS check", look_up(resolver, host));
  co_return co_await one_passes("DNS", std::move(lookups), dns_patience);
}

async::Task<bool> have_dns_probe(Hosts hosts, ProbeClient client) {
  // A missing resolver counts as failed DNS, which the legacy detection turns into
  // NoDnsConnectivity.
  if (!client.resolver()) {
    LOG_WARN_TO(transport_target,
                "No DNS servers are known for the network, so DNS cannot be checked");
    co_return false;
  }
  Checks lookups;
  for (const std::string& host : hosts)
    lookups.spawn("portal DNS check", look_up(*client.resolver(), host));
  // Calls first_success directly, so that its one warning goes to the transport target and does
  // not tell timeouts from failures.
  if (co_await first_success(std::move(lookups), dns_patience)) co_return true;
  LOG_WARN_TO(transport_target, "DNS captive portal checks failed");
  co_return false;
}

// Takes its arguments by value, because the task outlives the loop iteration that spawned it; the
// coroutine's frame then owns them.
async::Task<error::Result<>> test_https(Transport transport, std::string host,
                                        tls::ClientConfig tls) {
  co_return co_await transport.https_head_with(std::move(host), std::move(tls));
}

async::Task<HttpResult> send_request(Transport transport, std::string host) {
  // CO_TRY hands on a failed request at once. A response with an error status becomes a failure
  // too, so attempt_http passes over it and waits for another host.
  co_return error_for_status(CO_TRY(co_await transport.get(std::move(host), "/test", std::nullopt,
                                                           http_time_limit, /*skip_body=*/true)));
}

}  // namespace

Hosts probe_hosts() {
  return {product::portal_probe_hosts.begin(), product::portal_probe_hosts.end()};
}

async::Task<bool> have_dns(Hosts hosts, Transport transport) {
  SPAN_DEBUG_TO(log_target, span, "have_dns").with("hosts", hosts);
  if (const auto* bound = std::get_if<Bound>(&transport.client.setup()))
    span.with("local_address", bound->address);
  if (std::holds_alternative<Protected>(transport.client.setup()))
    co_return co_await have_dns_probe(std::move(hosts), std::move(transport.client));
  co_return co_await have_dns_system(std::move(hosts), std::move(transport.client));
}

async::Task<bool> have_https(Hosts hosts, Transport transport) {
  tls::ClientConfig tls = tls_utilities::owned_fips_client_config();
  Checks tests;
  for (const std::string& host : hosts)
    tests.spawn("portal HTTPS check", test_https(transport, host, tls));
  co_return co_await one_passes("HTTPS", std::move(tests), https_patience);
}

async::Task<std::expected<HttpResponse, std::optional<HttpRequestError>>> attempt_http(
    Hosts hosts, Transport transport) {
  async::TaskSet<HttpResult> requests;
  for (const std::string& host : hosts)
    requests.spawn("portal HTTP check", send_request(transport, host));
  // Still empty at the end when there was no host or no request reported an error; the legacy
  // detection logs that as None.
  std::optional<HttpRequestError> last;
  while (!requests.empty()) {
    auto ended = (co_await requests.next()).outcome;
    if (!ended) break;
    // The first star opens the task's outcome and the second the request's result, so the response
    // itself is moved out.
    if (*ended) co_return **std::move(ended);
    last = ended->error();
  }
  co_return std::unexpected(std::move(last));
}

}  // namespace captive_portal

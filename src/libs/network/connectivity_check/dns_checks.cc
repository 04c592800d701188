/*
 * Resolves names through the system's resolver with staggered repeats, and builds the proxy checks
 * on that. The canary check sends a name of the proxy's own through the system and judges the
 * addresses that come back; the direct check then queries the proxy's addresses with a resolver of
 * its own. Causes go to the log, and the caller gets only the kind Dns.
 */
#include "connectivity_check/dns_checks.h"

#include <algorithm>

#include "async/task_set.h"
#include "dns_resolver/resolver.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "network_info/network_info.h"
#include "product/service_addresses.h"

namespace connectivity_check {
namespace {

using namespace std::chrono_literals;
using Lookup = std::expected<error::Result<std::vector<ip::SocketAddress>>, async::TimedOut>;

// Delays from 0 to 9 seconds, both included, make the ten.
constexpr auto longest_delay = 9s;  // ten lookups
constexpr std::string_view canary_name = "connectivity-check.vayl-svc.";

std::unexpected<TraceFailed> dns_failed() { return std::unexpected(TraceFailed{TraceFailed::Dns}); }

// The arguments are taken by value, since the task runs on after the loop step that spawned it.
async::Task<Lookup> look_up_after(async::Duration delay, async::Instant deadline,
                                  async::HostLookup lookup, std::string host) {
  co_await async::sleep(delay);
  co_return co_await async::timeout_at(deadline, lookup(std::move(host), 0));
}

bool is_proxy_address(const ip::Address& address) {
  return network_info::is_advertised_dns_target(address) ||
         address == ip::Address(0, 0, 0, 0, 0, 0, 0, 1);
}

}  // namespace

async::Task<Checked<std::vector<ip::Address>>> check_dns(std::string host, async::Duration timeout,
                                                         async::HostLookup lookup) {
  // One deadline for all lookups: with 4.5 s, the lookup that starts at 3 s has 1.5 s left.
  async::Instant deadline = async::after(timeout);
  async::TaskSet<Lookup> lookups;
  // A lookup is started only if it has at least a second. 4.5 s gives delays of 0, 1, 2 and 3 s;
  // 900 ms gives none, and the check fails at once.
  for (auto delay = 0s; delay + 1s <= timeout && delay <= longest_delay; ++delay)
    lookups.spawn("DNS check", look_up_after(delay, deadline, lookup, host));

  while (!lookups.empty()) {
    // Three layers can fail: the task, the deadline and the lookup itself. None of them ends the
    // check, nor does an empty answer, as a later lookup may still succeed. Returning drops the
    // lookups that remain.
    auto ended = (co_await lookups.next()).outcome;
    if (!ended) {
      LOG_ERROR("DNS lookup failed due to error in task")
          .with("error", ended.error())
          .with("host", host);
    } else if (!*ended) {
      LOG_WARN("DNS lookup timedout").with("host", host);
    } else if (const auto& answer = **ended; !answer) {
      LOG_WARN("DNS lookup failed").with("error", answer.error()).with("host", host);
    } else if (!answer->empty()) {
      std::vector<ip::Address> addresses;
      for (const ip::SocketAddress& found : *answer) addresses.push_back(found.address);
      LOG_DEBUG("Resolved {} to {}", host, addresses);
      co_return addresses;
    }
  }
  LOG_ERROR("DNS connectivity check failed to resolve").with("host", host);
  co_return dns_failed();
}

async::Task<Checked<>> check_dns_trace() {
  CO_TRY(co_await check_dns(std::string(product::connectivity_check_host), check_timeout()));
  co_return {};
}

Checked<> validate_vayl_svc_canary_response(std::span<const ip::Address> addresses) {
  // all_of holds for an empty range, so emptiness is tested apart.
  if (!addresses.empty() && std::ranges::all_of(addresses, is_proxy_address)) return {};
  LOG_WARN(
      "Unable to resolve {}. Is the OS properly sending DNS lookups to the VAYL Client server?",
      canary_name);
  return dns_failed();
}

async::Task<Checked<>> dns_proxy_in_place() {
  auto addresses = CO_TRY(co_await check_dns(std::string(canary_name), check_timeout()));
  co_return validate_vayl_svc_canary_response(addresses);
}

async::Task<Checked<>> dns_proxy_can_resolve() {
  auto servers =
      dns_resolver::clear_servers(std::span(network_info::advertised_dns_targets).first<2>());
  for (dns_resolver::NameServer& server : servers) server.trust_negative_answers = false;
  // Made anew for each call and without a cache, so an answer has to come from these servers now.
  dns_resolver::Resolver resolver({.servers = std::move(servers)},
                                  {.timeout = check_timeout(), .cache_size = 0});
  auto found = co_await resolver.lookup(
      dns::Name::from_text(product::connectivity_check_host).value(), dns::RecordType::A);
  if (found) co_return {};
  LOG_WARN("Unable to resolve {} via direct UDP lookup", product::connectivity_check_host)
      .with("error", found.error());
  co_return dns_failed();
}

async::Task<Checked<>> verify_dns_proxy() {
  SPAN_DEBUG(span, "verify_dns_proxy");
  // Ends here on failure, so the proxy is not asked directly when the system does not use it.
  CO_TRY(co_await dns_proxy_in_place());
  co_return co_await dns_proxy_can_resolve();
}

}  // namespace connectivity_check

/*
 * Follows the log of DNS answers to tell a dead upstream from a dead network. Entries from the
 * cache or from another origin are passed over; an answer ends the suspicion, and a failure starts
 * or continues it. Once the silence has lasted long enough, the caller's check decides whether the
 * watch completes with an error or pauses.
 */
#include "proxying_dns/upstream_watch.h"

#include "async/time.h"
#include "backoff/backoff.h"
#include "dns_resolver/probe_resolver.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "events/log.h"
#include "product/service_addresses.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;
using dns_log::DnsLogEntry;

constexpr auto suspicious_silence = 10s;
constexpr backoff::Exponential between_checks{.min_delay = 20s, .max_delay = 10min};

// A denial counts as well: an upstream that says a name does not exist is alive.
bool is_answered(const DnsLogEntry& entry) {
  using enum dns_log::DnsResponseStatus::Kind;
  return entry.status.kind == NoError || entry.status.kind == NxDomain ||
         entry.status.kind == NoRecords;
}

// An answer from the proxy's cache says nothing of the upstream: a name that some program asks for
// again and again can stay there for hours.
bool is_of_upstream(const DnsLogEntry& entry) {
  return entry.origin.kind == dns_log::DnsResolverOrigin::Kind::Primary && !entry.from_memory;
}

}  // namespace

async::Task<connection_errors::VaylRuntimeError> watch_upstream(
    async::BroadcastReceiver<DnsLogEntry> answers,
    std::function<async::Task<bool>()> is_upstream_to_blame) {
  async::Instant next_check = async::never;  // never while the upstream answers
  backoff::Delays pauses(between_checks);
  while (true) {
    auto entry = co_await answers.receive();
    // No more entries will come. Completing would blame the upstream, so the task sleeps until it
    // is dropped. After missed entries it simply goes on.
    if (!entry && entry.error().missed == 0) co_await async::sleep_until(async::never);
    if (!entry || !is_of_upstream(*entry)) continue;
    if (is_answered(*entry)) {
      next_check = async::never;
      pauses = backoff::Delays(between_checks);
      continue;
    }
    if (next_check == async::never)
      next_check = async::now() - entry->duration + suspicious_silence;
    if (async::now() < next_check) continue;

    LOG_INFO("The DNS upstream is silent; looking whether the network resolves names without it");
    if (co_await is_upstream_to_blame()) break;
    next_check = async::after(pauses.next().value());
  }
  co_return connection_errors::VaylRuntimeError{
      connection_errors::VaylRuntimeError::DnsServeError,
      error::Error("the upstream does not answer in a network that works")};
}

async::Task<bool> resolves_names(std::vector<ip::SocketAddress> resolvers) {
  auto resolver = dns_resolver::ProbeResolver::create(resolvers, {});
  if (!resolver) co_return false;
  auto found =
      co_await async::timeout(dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::dns_lookup),
                              resolver->lookup(std::string(product::connectivity_check_host)));
  co_return found && *found;
}

}  // namespace proxying_dns

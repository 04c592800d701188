/*
 * Reads the log of DNS queries and runs a detection once those to the upstream have kept failing
 * for a while. The time of the next detection carries the state: never after an answer, otherwise
 * the earliest moment at which another failure may start one. Only log entries wake the watch, so
 * without queries it starts nothing.
 */
#include "proxying_dns/portal_watch.h"

#include "async/time.h"
#include "backoff/backoff.h"
#include "events/log.h"

namespace proxying_dns {
namespace {

using namespace std::chrono_literals;
using dns_log::DnsLogEntry;

constexpr auto suspicious_silence = 10s;
constexpr backoff::Exponential between_detections{.min_delay = 20s, .max_delay = 10min};

bool is_of_upstream(const DnsLogEntry& entry) {
  return entry.origin.kind == dns_log::DnsResolverOrigin::Kind::Primary;
}

bool is_answered(const DnsLogEntry& entry) {
  using enum dns_log::DnsResponseStatus::Kind;
  // A name that does not exist is an answer too: it shows that the upstream was reached.
  return entry.status.kind == NoError || entry.status.kind == NxDomain ||
         entry.status.kind == NoRecords;
}

}  // namespace

async::Task<connection_errors::VaylRuntimeError> watch_for_portal(
    async::BroadcastReceiver<DnsLogEntry> answers,
    std::function<async::Task<captive_portal::Verdict>()> detect) {
  async::Instant next_detection = async::never;  // never while the upstream answers
  backoff::Delays pauses(between_detections);
  while (true) {
    auto entry = co_await answers.receive();
    // The log has ended. Waiting for ever keeps the end of this task reserved for a portal that
    // was found.
    if (!entry && entry.error().missed == 0) co_await async::sleep_until(async::never);
    if (!entry || !is_of_upstream(*entry)) continue;
    if (is_answered(*entry)) {
      next_detection = async::never;
      pauses = backoff::Delays(between_detections);
      continue;
    }
    // Silence starts when the first failed query was sent, not when it failed: one that fails at
    // 100 s after 5 s allows a detection from 105 s on.
    if (next_detection == async::never)
      next_detection = async::now() - entry->duration_ms + suspicious_silence;
    if (async::now() < next_detection) continue;

    LOG_INFO("The DNS upstream is silent; looking for a captive portal");
    captive_portal::Verdict verdict = co_await detect();
    if (is_portal(verdict)) break;
    next_detection = async::after(pauses.next().value());
  }
  co_return connection_errors::VaylRuntimeError{
      connection_errors::VaylRuntimeError::DnsServeError,
      error::Error("a captive portal keeps the upstream from answering")};
}

}  // namespace proxying_dns

/*
 * Matches datagrams against the one connection id of a client socket and counts the outcome.
 * Short-header datagrams of sufficient length never get here: admits() answers for them from
 * established_, which on_established sets. All others are parsed for their destination id.
 */
#include "corvel_async/router.h"

#include "corvel_async/driver_metrics.h"
#include "events/log.h"
#include "events/log_cache.h"
#include "text/hex.h"

namespace corvel_async {
namespace {

// Peers that reduce to the same address share one metric label.
std::string network_of(const ip::Address& peer) {
  return quic_expensive_metrics_ip_reduce(peer).to_text();
}

}  // namespace

bool InboundPacketRouter::admits_by_header(corvel::Bytes datagram,
                                           const ip::Address& sender) const {
  auto header = corvel::Header::from_bytes(datagram, corvel::ConnectionId::max_size);
  if (!header) {
    constexpr std::string_view reason = "failed to parse packet";
    Metrics::get().rejected_initial_packet_count.with({reason}).increment();
    if (expensive_metrics_)
      Metrics::get()
          .expensive_rejected_initial_packet_count.with({reason, network_of(sender)})
          .increment();
    return false;
  }
  // A header that parses but names another id is not counted as rejected, only logged, with
  // repeats of the message held back by the cache.
  if (scid_.equals(header->dcid)) return true;
  // Anybody may send them by the thousand.
  static auto& recent = *new events::LogCache(std::chrono::minutes(1));
  constexpr std::string_view message = "Received Initial packet for unknown connection ID";
  if (auto suppressed = recent.should_log(message)) {
    LOG_DEBUG("{}", message)
        .with("scid", text::to_hex(header->dcid))
        .with("trace_log_count", *suppressed);
  }
  return false;
}

void InboundPacketRouter::on_established(const ip::Address& peer) {
  // From now on admits() also lets short-header datagrams through.
  established_ = true;
  Metrics::get().accepted_initial_packet_count.increment();
  if (expensive_metrics_)
    Metrics::get().expensive_accepted_initial_packet_count.with({network_of(peer)}).increment();
}

}  // namespace corvel_async

/*
 * Holds a connection to one edge address and replaces what is inside it when that fails. After an
 * error, maybe_reconnect_inner() picks the error that counts, checks usage, count and age, dials
 * the same address again and installs the result unless it is known to be at another metal. Until
 * install() the old inner connection stays in place, so a refused or failed attempt changes
 * neither the count nor the start time. Lifetime statistics are reported once for each inner
 * connection, which connection_start_ ensures by being emptied.
 */
#include "vayl_edge/tunnel_connection.h"

#include "error/try.h"
#include "events/log.h"
#include "stats/recorder.h"

namespace vayl_edge {

namespace {

using namespace std::chrono_literals;
using async::Task;
using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

}  // namespace

Task<TunnelConnection::Made> TunnelConnection::finish(Winner winner,
                                                      ConnectionParameters parameters) {
  auto finished = CO_TRY(co_await winner.edge->finish(parameters.connection_changed));
  co_return std::unique_ptr<TunnelConnection>(new TunnelConnection(
      winner, std::move(parameters), std::make_unique<Inner>(std::move(finished))));
}

TunnelConnection::TunnelConnection(const Winner& winner, ConnectionParameters parameters,
                                   std::unique_ptr<Inner> inner)
    : dialer_(*winner.dialer),
      peer_address_(winner.peer),
      parameters_(std::move(parameters)),
      connection_start_(async::now()) {
  // Comes last because discovers_path_mtu() reads dialer_ and parameters_.
  install(std::move(inner));
}

TunnelConnection::~TunnelConnection() {
  report_connection_lifetime_stats();
  refresh_cached_id();
}

// Restarts the cached id's lifetime, so that it counts from the end of the connection.
void TunnelConnection::refresh_cached_id() const {
  parameters_.settings.connection_id_cache.refresh(parameters_.registration->client_public_key);
}

void TunnelConnection::install(std::unique_ptr<Inner> inner) {
  inner_ = std::move(inner);
  // Replacing the old counter destroys it, which records its total before the new connection
  // starts from zero.
  if (discovers_path_mtu()) pmtu_stats_.emplace();
}

void TunnelConnection::report_connection_lifetime_stats() {
  // Emptying the start makes a second call do nothing: if report_source_address() fails after a
  // reconnect, the destructor does not report the old connection again.
  auto start = std::exchange(connection_start_, std::nullopt);
  if (!start) return;
  stats::StatisticsRecorder::histogram_with_labels(
      "conn_duration_s", "connection_lifetime",
      {{"inner_reconnect", std::to_string(inner_reconnect_count_)}})
      .record(std::chrono::duration<double>(async::now() - *start).count());
}

// ---- The path's MTU ----

bool TunnelConnection::discovers_path_mtu() const {
  return parameters_.settings.pmtud &&
         dialer_.protocol() == vayl_stats::TunnelConnectionProtocol::Http3;
}

// By then IPv4 was tried too, and a small tunnel is better than none.
bool TunnelConnection::accepts_low_ipv6_path_mtu() const {
  return parameters_.settings.address_family_preference ==
         edge::AddressFamilyPreference::PreferIpv4;
}

void TunnelConnection::record_mtu_change(std::uint16_t from, std::uint16_t to) {
  if (pmtu_stats_) pmtu_stats_->record_mtu_change(from, to);
}

// ---- Reconnecting in place ----

Task<Result<>> TunnelConnection::maybe_reconnect_inner(std::optional<Failure> seen) {
  Failure error = choose_error(std::move(seen));
  if (!may_reconnect(error)) co_return std::unexpected(error);
  LOG_DEBUG("Attempting to reconnect inner tunnel connection on error")
      .with("err", error)
      .with("inner_reconnect_count", inner_reconnect_count_);

  auto next = CO_TRY(co_await connect_again());
  // The caller gets the error that broke the old connection, and `next` is dropped on return.
  if (!is_at_same_metal(*next, error)) co_return std::unexpected(error);
  // Reported before the count goes up, so that the duration is filed under the number the old
  // connection had: the first one under 0.
  report_connection_lifetime_stats();
  install(std::move(next));
  // Must follow install(), since protocol() is that of the current inner_. On failure the count
  // stays, no new start is set and connection_changed is not raised here.
  CO_TRY(report_source_address());

  ++inner_reconnect_count_;
  connection_start_ = async::now();
  parameters_.connection_changed->notify_one();
  LOG_DEBUG("Successfully re-established the inner tunnel connection")
      .with("con_id", protocol().connection_id());
  co_return {};
}

// Only the driver learns that the edge has closed the connection for its virtual network.
Failure TunnelConnection::choose_error(std::optional<Failure> seen) {
  auto of_driver = inner_->driver.tunnel_connection_error();
  // The caller's error wins unless the driver reports a virtual network rejection: SocketRecv with
  // VnetRejected gives VnetRejected, while SocketRecv with another driver error stays SocketRecv.
  // With neither, it is ConnectionDriverStopped.
  if (of_driver && (!seen || of_driver->is_vnet_rejection())) return *of_driver;
  return seen.value_or(Failure{Failure::ConnectionDriverStopped});
}

bool TunnelConnection::may_reconnect(const Failure& error) const {
  if (error.is_vnet_rejection()) {
    LOG_WARN("The server stopped allowing the selected virtual network");
    return false;
  }
  if (parameters_.settings.tunnel_usage != edge_dialer::TunnelUsage::L3Tunnel) {
    LOG_WARN(
        "The tunnel task encountered an error and the protocol does not support inner reconnection")
        .with("err", error);
    return false;
  }
  const auto& conditions = parameters_.settings.inner_reconnect_conditions;
  // Without a start the age is 0, which fails any positive minimum.
  async::Duration age = connection_start_ ? async::now() - *connection_start_ : 0s;
  // The count is of reconnects already made and the comparison includes the limit: with
  // max_retries at 5, counts 0 to 5 pass, which makes six reconnects.
  if (inner_reconnect_count_ <= conditions.max_retries &&
      age >= conditions.minimum_connection_duration)
    return true;
  LOG_WARN(
      "The tunnel task encountered an error and the inner reconnection no longer meets the "
      "reconnect conditions")
      .with("err", error)
      .with("previous_connection_duration", age)
      .with("self.inner_reconnect_count", inner_reconnect_count_)
      .with("conditions", conditions);
  return false;
}

Task<Result<std::unique_ptr<TunnelConnection::Inner>>> TunnelConnection::connect_again() {
  refresh_cached_id();
  const auto& key = parameters_.registration->client_public_key;
  // Built from the stored parameters each time, so a log state set since the last connection
  // applies to the next one.
  edge_dialer::Attempt attempt{.peer = peer_address_,
                               .registration = parameters_.registration,
                               .settings = parameters_.settings,
                               .cached = parameters_.settings.connection_id_cache.get(key)};
  auto winner = co_await perform_happy_eyeballs_connection(&dialer_, std::move(attempt));
  if (!winner) co_return std::unexpected(Failure{Failure::HappyEyeballs, winner.error()});
  // The search hands back an edge that is not yet upgraded, so this has to come before finish().
  if (auto upgraded = co_await winner->edge->upgrade(); !upgraded)
    co_return std::unexpected(Failure{Failure::HappyEyeballs, upgraded.error()});
  auto finished = CO_TRY(co_await winner->edge->finish(parameters_.connection_changed));
  co_return std::make_unique<Inner>(std::move(finished));
}

// False for another server, which knows nothing of the connections inside the tunnel.
bool TunnelConnection::is_at_same_metal(const Inner& next, const Failure& error) const {
  auto before = inner_->protocol->metal_info(), after = next.protocol->metal_info();
  // An unknown metal on either side counts as the same; only two known and different ones end the
  // reconnect.
  if (!before || !after || before == after) return true;
  LOG_WARN("The inner reconnection landed on a new metal, abandoning it")
      .with("err", error)
      .with("previous_metal", *before)
      .with("new_metal", *after);
  return false;
}

Result<> TunnelConnection::report_source_address() {
  ip::SocketAddress local = TRY(protocol().local_address());
  if (!parameters_.update_source_address) return {};
  if (auto updated = parameters_.update_source_address(local); !updated)
    return std::unexpected(Failure{Failure::UpdateSourceAddress, updated.error()});
  return {};
}

}  // namespace vayl_edge

#include "h3_tun/dialer.h"

#include "async/blocking.h"
#include "async/socket.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "h3_tun/commands.h"
#include "h3_tun/connection_params.h"
#include "h3_tun/masque_tunnel.h"
#include "h3_tun/proxy_task.h"
#include "masque/connect_ip.h"
#include "qlog_sink/directory.h"
#include "sockets/udp.h"

namespace h3_tun {
namespace {

using edge_dialer::Attempt;
using error::IoError;
using error::IoKind;
using Failure = tunnel_protocol::ConnectionEstablishmentError;

std::unexpected<Failure> fail(Failure::Kind kind, IoError cause) {
  return std::unexpected(Failure{kind, std::move(cause)});
}

// The proxy task runs from the handshake on, and keeps the connection alive while others race.
class ReachedOverQuic final : public edge_dialer::ReachedEdge {
 public:
  ReachedOverQuic(Attempt attempt, QuicEdgeConnection connection, edge_dialer::UnarmedTimeout idle)
      : attempt_(std::move(attempt)),
        connection_(std::move(connection)),
        idle_(idle),
        proxy_task_(async::spawn(
            "proxy_task",
            run_proxy_connection(connection_.guard->controller(), connection_.guard->quic().report,
                                 connection_.scid(), idle.timeout))) {}

  async::Task<tunnel_protocol::EstablishmentResult<>> upgrade() override {
    LOG_DEBUG("Establishing MASQUE tunnel on existing QUIC connection")
        .with("scid", connection_.scid())
        .with("endpoint", attempt_.peer);
    attempt_.report_establishing();
    auto request = CO_TRY(masque::connect_ip_request(http::Version::http_3, attempt_.settings));
    auto answered = co_await async::timeout(
        edge_dialer::answer_timeout, connection_.guard->sender().send_request(std::move(request)));
    if (!answered) co_return std::unexpected(Failure{Failure::TimedOut});
    auto& response = *answered;
    if (!response)
      co_return fail(Failure::FailedToEstablishTunnel, {IoKind::other, response.error()});
    if (masque::connect_response_rejects_vnet(*response))
      co_return std::unexpected(Failure{Failure::VnetRejected});
    if (!response->datagrams) {
      co_return fail(
          Failure::FailedToBuildConnectRequest,
          {IoKind::other, "Unexpected CONNECT return code: " + response->status.to_text()});
    }
    response->datagrams->set_mode(http3::DatagramStreamMode::WithContextId);
    accepted_.emplace(std::move(response->datagrams),
                      masque::metal_info_from_headers(response->headers),
                      edge_dialer::ArmedTimeoutGuard(idle_));
    co_return {};
  }

  async::Task<tunnel_protocol::Result<edge_dialer::FinishedConnection>> finish(
      std::shared_ptr<async::Notify>) override {
    cache_connection_id(CO_TRY(co_await get_dcid(connection_.guard->controller())));
    // Makes room for this connection's log, which may grow. Logs of failed attempts are small.
    if (attempt_.settings.qlog == tunnel_protocol::ConnectionLogState::Enabled)
      std::ignore = co_await async::blocking(qlog_sink::directory_with_room);
    co_return edge_dialer::FinishedConnection{
        std::make_unique<MasqueTunnel>(std::move(connection_), std::move(accepted_).value(),
                                       attempt_.settings),
        std::move(proxy_task_)};
  }

 private:
  void cache_connection_id(const corvel::ConnectionId& dcid) const {
    auto metadata = edge_dialer::QzConnectionId::try_from(dcid.bytes());
    if (!metadata) {
      LOG_WARN("Failed to parse DCID, caching is disabled")
          .with("dcid", dcid)
          .with("err", metadata.error());
      return;
    }
    LOG_TRACE("Caching QZ Connection ID")
        .with("metadata", *metadata)
        .with("scid", connection_.scid());
    const corvel_async::QuicConnection& quic = connection_.guard->quic();
    attempt_.settings.connection_id_cache.update_or_insert_connection(
        attempt_.registration->client_public_key,
        edge_dialer::DcidMetadata{*metadata, quic.local_addr}, {quic.local_addr, quic.peer_addr});
  }

  Attempt attempt_;
  QuicEdgeConnection connection_;
  edge_dialer::UnarmedTimeout idle_;
  std::optional<MasqueEdgeConnection> accepted_;
  async::TaskHandle<tunnel_protocol::Result<>> proxy_task_;
};

// An id that leads to the server of the last connection, if that had the same local address.
std::optional<corvel::ConnectionId> reused_dcid(const Attempt& attempt,
                                                const ip::SocketAddress& local) {
  const auto* cached =
      attempt.cached ? std::get_if<edge_dialer::DcidMetadata>(&attempt.cached->con_id) : nullptr;
  if (!cached || cached->source_address != local) return std::nullopt;
  LOG_INFO("Using existing CID metadata for new connection").with("meta", cached->metadata);
  return corvel::ConnectionId::from_bytes(cached->metadata.into_connection_id());
}

class MasqueDialer final : public edge_dialer::Dialer {
 public:
  std::string_view name() const override { return MasqueTunnel::protocol_name; }
  vayl_stats::TunnelConnectionProtocol protocol() const override {
    return vayl_stats::TunnelConnectionProtocol::Http3;
  }
  edge_dialer::SocketType socket_type() const override { return edge_dialer::SocketType::Udp; }

  tunnel_protocol::Result<> validate_registration(
      const edge_dialer::EdgeTunnelRegistration& registration) const override {
    return masque::validate_registration_keys(registration);
  }

  std::optional<async::Duration> port_racing(bool is_team) const override {
    using enum dynamic_timeouts::TimeoutKind;
    return dynamic_timeouts::get(is_team ? masque_port_stagger_delay_gatefold
                                         : masque_port_stagger_delay_consumer);
  }

  async::Task<Reached> perform_happy_eyeballs_race(edge_dialer::EdgeSocket socket,
                                                   Attempt attempt) const override {
    auto& udp = std::get<async::UdpSocket>(socket);
    // QUIC finds out which sizes reach the edge whole. WireGuard does not, so its packets may be
    // cut up where a path is narrow.
    if (auto set = sockets::set_no_fragment(udp); !set)
      LOG_WARN("Couldn't set no_fragment on tunnel UDP socket").with("error", IoError(set.error()));
    auto local = async::local_address(udp.descriptor());
    if (!local) co_return fail(Failure::LocalAddress, local.error());
    auto tls =
        CO_TRY(masque::ClientCertificateHook::create(*attempt.registration, attempt.settings));
    auto idle = edge_dialer::get_timeout_unarmed(edge_dialer::IdleProtocol::Masque,
                                                 attempt.settings.idle_timeout);
    ConnectionLog log(attempt.settings);
    auto params = create_connection_params(tls, log.always_on(), attempt.settings, idle.timeout);
    LOG_TRACE("Sending handshake initiation to {}", attempt.peer).with("idle_timeout", idle);
    params.dcid = reused_dcid(attempt, *local);

    LOG_TRACE("Connecting to edge").with("sni", tls.sni());
    const async::Instant start = async::now();
    auto connected =
        co_await http3::Connection::connect(std::move(udp), tls.sni(), std::move(params));
    if (!connected) co_return fail(Failure::FailedToEstablishTunnel, connected.error());
    QuicEdgeConnection connection{ConnectionShutdownGuard(*std::move(connected)), tls.tls_info(),
                                  std::move(log)};
    LOG_DEBUG("Established QUIC connection with {} ---> {}", *local, attempt.peer)
        .with("scid", connection.scid())
        .with("handshake_time", async::now() - start);
    co_return std::make_unique<ReachedOverQuic>(std::move(attempt), std::move(connection), idle);
  }
};

}  // namespace

const edge_dialer::Dialer& dialer() {
  static constexpr MasqueDialer the_one;
  return the_one;
}

}  // namespace h3_tun

/*
 * Opens a tunnel over HTTP/2 on a TCP socket that is already connected.
 * perform_happy_eyeballs_race() prepares the socket, shakes hands over TLS, starts HTTP/2 and
 * hands the connection to a ReachedOverTcp. There upgrade() sends the CONNECT request and keeps
 * the accepted stream, from which finish() makes the H2Tunnel, so finish() may only follow an
 * upgrade() that succeeded. Ownership of the connection moves along this path, and dropping an
 * object on the way closes it. Failures come back as a ConnectionEstablishmentError whose kind
 * names the step.
 */
#include "h2_tun/dialer.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>

#include "async/socket.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "h2_tun/h2_tunnel.h"
#include "masque/client_certificate_hook.h"
#include "masque/connect_ip.h"
#include "tls/stream.h"

namespace h2_tun {
namespace {

using edge_dialer::Attempt;
using edge_dialer::UnarmedTimeout;
using tunnel_protocol::EstablishmentResult;
using Failure = tunnel_protocol::ConnectionEstablishmentError;

// About so many bytes may wait in the stream, and as many in the system's buffer of the socket.
// They are few because everything else that is sent waits behind those of an upload.
constexpr int most_unsent = 32 << 10;

// The connection sends no pings: TCP's keep-alive finds out when the edge has gone.
constexpr http2::Config http2_config{.initial_connection_window = 5 << 20,
                                     .initial_stream_window = 2 << 20,
                                     .max_frame_size = 16384,
                                     .max_header_list_size = 16384,
                                     .initial_max_send_streams = 100,
                                     .max_send_buffer_size = most_unsent};

// Wraps an error of another layer as an IoError, so that its cause stays attached to the kind.
std::unexpected<Failure> fail(Failure::Kind kind, error::Error cause) {
  return std::unexpected(Failure{kind, error::IoError(error::IoKind::other, std::move(cause))});
}

UnarmedTimeout take_idle_timeout(const edge_dialer::TunnelConnectionSettings& settings) {
  return edge_dialer::get_timeout_unarmed(edge_dialer::IdleProtocol::H2, settings.idle_timeout);
}

class ReachedOverTcp final : public edge_dialer::ReachedEdge {
 public:
  // Starting the driver uses connection_, so driver_ has to be declared after it: members are
  // initialised in the order of their declaration. From here on the driver watches for the end of
  // the connection, even before the upgrade.
  ReachedOverTcp(Attempt attempt, std::unique_ptr<H2EdgeConnection> connection, UnarmedTimeout idle)
      : attempt_(std::move(attempt)),
        idle_(idle),
        connection_(std::move(connection)),
        driver_(async::spawn("run_proxy_connection", connection_->run_proxy_connection())) {}

  async::Task<EstablishmentResult<>> upgrade() override {
    LOG_DEBUG("Establishing H2 upgrade connection")
        .with("endpoint", attempt_.peer)
        .with("tcp_local_addr", connection_->tcp_local_addr);
    attempt_.report_establishing();
    auto request = CO_TRY(masque::connect_ip_request(http::Version::http_2, attempt_.settings));
    // Two results are nested here: the outer one is empty when time ran out, the inner one holds
    // the response or the error of HTTP.
    auto answered = co_await async::timeout(edge_dialer::answer_timeout,
                                            connection_->http.send(std::move(request)));
    if (!answered) co_return std::unexpected(Failure{Failure::TimedOut});
    auto& response = *answered;
    if (!response) co_return fail(Failure::FailedToEstablishTunnel, response.error());
    // Comes before the look at the upgrade, so that this refusal is reported as VnetRejected and
    // not as a missing upgrade.
    if (masque::connect_response_rejects_vnet(*response))
      co_return std::unexpected(Failure{Failure::VnetRejected});
    LOG_DEBUG("Upgrading connection").with("headers", response->headers);
    if (!response->upgraded) {
      co_return std::unexpected(
          Failure{Failure::Upgrade, "no upgrade available: " + response->status.to_text()});
    }
    // The idle timeout is armed only now that the edge has accepted the tunnel. The guard goes
    // with the accepted stream into the H2Tunnel.
    accepted_.emplace(std::move(response->upgraded),
                      masque::metal_info_from_headers(response->headers),
                      edge_dialer::ArmedTimeoutGuard(idle_));
    co_return {};
  }

  // Can be called once, since it moves the connection, the accepted stream and the driver out.
  // Without an accepted stream value() throws.
  async::Task<tunnel_protocol::Result<edge_dialer::FinishedConnection>> finish(
      std::shared_ptr<async::Notify>) override {
    co_return edge_dialer::FinishedConnection{
        std::make_unique<H2Tunnel>(std::move(connection_), std::move(accepted_).value()),
        std::move(driver_)};
  }

 private:
  Attempt attempt_;
  UnarmedTimeout idle_;
  std::unique_ptr<H2EdgeConnection> connection_;
  std::optional<H2CapsuleEdgeConnection> accepted_;
  async::TaskHandle<tunnel_protocol::Result<>> driver_;
};

// Takes over the TCP stream, which is closed if the handshake fails. The name that the hook gives
// serves as the server name for TLS, so one that can't be parsed fails before anything is sent.
async::Task<EstablishmentResult<tls::Stream>> shake_hands(masque::ClientCertificateHook hook,
                                                          async::TcpStream tcp) {
  auto context = hook.create_fips_compliant_context();
  if (!context) {
    co_return std::unexpected(
        Failure{Failure::FailedToCreateSslContextBuilder, context.error().to_text()});
  }
  LOG_TRACE("Connecting to edge").with("sni", hook.sni());
  auto name = tls::ServerName::from_text(hook.sni());
  if (!name) co_return fail(Failure::Connect, name.error());
  auto stream = co_await async::timeout(
      edge_dialer::answer_timeout,
      tls::Stream::connect(tls::ClientConfig(*std::move(context)), *name,
                           std::make_unique<async::TcpStream>(std::move(tcp))));
  if (!stream) co_return std::unexpected(Failure{Failure::TimedOut});
  if (!*stream) co_return fail(Failure::Connect, stream->error());
  // The first star takes off the result of the timeout, the second that of the handshake. Both
  // have been checked above.
  co_return **std::move(stream);
}

class H2Dialer final : public edge_dialer::Dialer {
 public:
  std::string_view name() const override { return H2Tunnel::protocol_name; }
  vayl_stats::TunnelConnectionProtocol protocol() const override {
    return vayl_stats::TunnelConnectionProtocol::Http2;
  }
  edge_dialer::SocketType socket_type() const override { return edge_dialer::SocketType::Tcp; }

  tunnel_protocol::Result<> validate_registration(
      const edge_dialer::EdgeTunnelRegistration& registration) const override {
    return masque::validate_registration_keys(registration);
  }

  // Keeps only the endpoints with port 443, if there are any.
  edge_dialer::Endpoints restrict_endpoints(edge_dialer::Endpoints endpoints) const override {
    edge_dialer::Endpoints kept = endpoints;
    // A pair stays if either of its two addresses has port 443. For example, v4 on 443 with v6 on
    // 8443 is kept whole, and the v6 address still has its other port.
    std::erase_if(kept,
                  [](const auto& pair) { return pair.v4.port != 443 && pair.v6.port != 443; });
    // If no pair is left, the original list is returned, as an unusual port is better than no
    // endpoint at all.
    if (kept.empty() || kept.size() == endpoints.size()) return endpoints;
    LOG_DEBUG("Restricted endpoints for HTTP/2").with("from", endpoints).with("to", kept);
    return kept;
  }

  // Lets TCP find a dead edge in step with the idle timeout. The timeout is returned along with
  // the keep-alive that was derived from it, so that both can go on being used together.
  std::optional<edge_dialer::KeepaliveOverride> maybe_keepalive_override(
      const edge_dialer::TunnelConnectionSettings& settings) const override {
    if (settings.idle_timeout.strategy == edge_dialer::IdleTimeoutUpdateStrategy::Fixed)
      return std::nullopt;
    UnarmedTimeout idle = take_idle_timeout(settings);
    // Probes begin after the idle time, and five that stay unanswered, 2 s apart, end the
    // connection. With an effective timeout of 30 s that is about 40 s after the last sign of the
    // edge.
    edge_dialer::TcpKeepaliveConfig keepalive{
        .time = idle.timeout.effective(), .interval = std::chrono::seconds(2), .retries = 5};
    LOG_DEBUG("H2 keepalive override").with("timeout", idle).with("keepalive", keepalive);
    return edge_dialer::KeepaliveOverride{keepalive, idle};
  }

  // The socket must hold a TcpStream, or std::get throws. It is consumed whether or not this
  // succeeds.
  async::Task<Reached> perform_happy_eyeballs_race(edge_dialer::EdgeSocket socket,
                                                   Attempt attempt) const override {
    SPAN_INFO(span, "perform_happy_eyeballs_race").with("endpoint", attempt.peer);
    auto& tcp = std::get<async::TcpStream>(socket);
    // The bare number is kept because `tcp` is moved into the TLS stream below. It remains that of
    // the same open socket, which the connection then owns.
    const int descriptor = tcp.descriptor().get();
    // Limits what waits unsent in the system's buffer. A refusal is ignored: the tunnel works
    // without it, only with more delay beside an upload.
    std::ignore = platform::set_option(descriptor, IPPROTO_TCP, TCP_NOTSENT_LOWAT, most_unsent);
    // Has to be asked before the stream is moved away.
    auto local = async::local_address(tcp.descriptor());
    if (!local)
      co_return std::unexpected(Failure{Failure::LocalAddress, error::IoError(local.error())});
    // A timeout that the attempt already carries has precedence over one worked out anew from the
    // settings.
    UnarmedTimeout idle =
        attempt.idle_timeout ? *attempt.idle_timeout : take_idle_timeout(attempt.settings);
    LOG_DEBUG("H2 dynamic idle timeout").with("idle_timeout", idle);

    auto hook =
        CO_TRY(masque::ClientCertificateHook::create(*attempt.registration, attempt.settings));
    // The handshake gets a copy of the hook, as tls_info() is still read from this one afterwards.
    auto stream = std::make_unique<tls::Stream>(CO_TRY(co_await shake_hands(hook, std::move(tcp))));
    LOG_TRACE("Sending handshake");
    auto connection = std::make_unique<H2EdgeConnection>(
        http2::Connection::start(std::move(stream), http2_config), hook.tls_info(), *local,
        descriptor);
    co_return std::make_unique<ReachedOverTcp>(std::move(attempt), std::move(connection), idle);
  }
};

}  // namespace

const edge_dialer::Dialer& dialer() {
  // The dialer has no state, so one constant object serves all callers, and the reference stays
  // valid for the whole run.
  static constexpr H2Dialer the_one;
  return the_one;
}

}  // namespace h2_tun

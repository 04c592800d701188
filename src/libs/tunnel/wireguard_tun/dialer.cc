/*
 * Makes WireGuard available to the edge dialer: it checks a registration's key, runs the handshake
 * race on a socket and wraps the winner in a Session, whose finish() builds the tunnel. The
 * affinity tag runs through all of it. A cached one goes into the race, the one that was won is
 * stored by finish(), and those of later handshakes are stored by the listener that the tunnel
 * calls.
 */
#include "wireguard_tun/dialer.h"

#include "error/try.h"
#include "events/log.h"
#include "wireguard_tun/last_handshake.h"
#include "wireguard_tun/wireguard_tunnel.h"

namespace wireguard_tun {

namespace {

using async::Task;
using edge_dialer::Attempt;
using edge_dialer::RoutingTag;
using tunnel_protocol::Result;
using Failure = tunnel_protocol::TunnelConnectionError;

// The handshake is all that a tunnel needs, and the packet loop drives it.
class Session final : public edge_dialer::ReachedEdge {
 public:
  // Takes the cache and the key out of the attempt, which ends with the coroutine of the race,
  // before finish() needs them.
  Session(WireguardHappyEyeballsData won, const Attempt& attempt)
      : won_(std::move(won)),
        cache_(attempt.settings.connection_id_cache),
        key_(attempt.registration->client_public_key) {}

  Task<Result<edge_dialer::FinishedConnection>> finish(
      std::shared_ptr<async::Notify> connection_changed) override {
    // Both addresses are read while won_ still owns the socket. At the end won_ is moved into the
    // tunnel, so finish() can be called only once.
    auto local = async::local_address(won_.socket.descriptor());
    if (!local) co_return std::unexpected(Failure{Failure::LocalAddress, local.error()});
    auto peer = async::peer_address(won_.socket.descriptor());
    if (!peer) co_return std::unexpected(Failure{Failure::PeerAddress, peer.error()});
    cache_.update_or_insert_connection(key_, RoutingTag{won_.affinity_tag}, {*local, *peer});

    // The tunnel keeps this listener after the Session is gone, so it captures values and not
    // `this`. The cache is updated even when the tag is the old one, but the notification is only
    // for a change.
    auto on_tag = [cache = cache_, key = key_, connection_changed](std::uint32_t tag, bool is_new) {
      if (is_new) connection_changed->notify_one();
      cache.update_id(key, RoutingTag{tag});
    };
    co_return edge_dialer::FinishedConnection{
        .protocol = std::make_unique<WireguardTunnel>(std::move(won_), on_tag)};
  }

 private:
  WireguardHappyEyeballsData won_;
  edge_dialer::ConnectionIdCache cache_;
  edge_dialer::ConnectionIdCache::Key key_;
};

// A cached id of another kind than a RoutingTag counts as none.
std::optional<std::uint32_t> cached_tag(const Attempt& attempt) {
  const auto* cached = attempt.cached ? std::get_if<RoutingTag>(&attempt.cached->con_id) : nullptr;
  return cached ? std::optional(cached->tag) : std::nullopt;
}

class WireguardDialer final : public edge_dialer::Dialer {
 public:
  std::string_view name() const override { return "wireguard"; }
  vayl_stats::TunnelConnectionProtocol protocol() const override {
    return vayl_stats::TunnelConnectionProtocol::Wireguard;
  }
  edge_dialer::SocketType socket_type() const override { return edge_dialer::SocketType::Udp; }

  Result<> validate_registration(
      const edge_dialer::EdgeTunnelRegistration& registration) const override {
    constexpr auto wireguard = settings::VaylTunnelProtocol::Wireguard;
    const auto& key = registration.client_public_key;
    std::size_t length = key.as_bytes().size();
    if (registration.key_tunnel_type != wireguard) {
      LOG_ERROR("Encountered a non-WG registration in the WG tunnel implementation!");
    } else if (!key.key_length_matches_protocol(wireguard)) {
      LOG_ERROR("Public key is expected to be 32 bytes for WireGuard!").with("pub_key_len", length);
    } else {
      return {};
    }
    // Both refusals end here with the same error and the key's length; the log tells them apart.
    return std::unexpected(Failure{Failure::InvalidPublicKeyLength, length});
  }

  Task<Reached> perform_happy_eyeballs_race(edge_dialer::EdgeSocket socket,
                                            Attempt attempt) const override {
    const auto& registration = *attempt.registration;
    // Must precede the race, whose initiation has to carry a later time than the last one: the
    // edge refuses older initiations.
    if (registration.last_handshake)
      shake_hands_after(registration.client_public_key, registration.last_handshake->time());
    // on_response may refer to `attempt`, as this coroutine owns it and waits for the race to end.
    RaceParameters race{.client_secret_key = attempt.registration->client_secret_key.as_bytes(),
                        .server_public_key = attempt.registration->server_public_key,
                        .cached_tag = cached_tag(attempt),
                        .peer = attempt.peer,
                        .on_response = [&attempt] { attempt.report_establishing(); }};
    auto won = co_await wireguard_tun::perform_happy_eyeballs_race(
        std::get<async::UdpSocket>(std::move(socket)), std::move(race));
    co_return std::make_unique<Session>(CO_TRY(std::move(won)), attempt);
  }
};

}  // namespace

const edge_dialer::Dialer& dialer() {
  static constexpr WireguardDialer wireguard;
  return wireguard;
}

}  // namespace wireguard_tun

// The interface that each tunnel protocol implements for connecting. The search for an edge
// address, the race of protocols and reconnecting are common code (vayl_edge), which calls it in
// this order:
//
//   validate_registration, restrict_endpoints, port_racing    once for a search
//   maybe_keepalive_override, perform_happy_eyeballs_race     for each address, several at a time
//   ReachedEdge::upgrade, ReachedEdge::finish                 for the one that has won
//
// All of it runs on the tunnel's thread, and may be dropped at any wait: nothing is left running
// then.

#pragma once

#include <memory>
#include <variant>
#include <vector>

#include "async/notify.h"
#include "async/spawn.h"
#include "daemon_status/connecting_status_updater.h"
#include "edge_dialer/connection_settings.h"
#include "edge_dialer/edge_tunnel_registration.h"
#include "edge_dialer/sockets.h"
#include "registration/edge_endpoints.h"
#include "tunnel_protocol/tunnel_protocol.h"

namespace edge_dialer {

using Endpoints = std::vector<registration::VaylSocketAddrPair>;

// The longest that a dialer waits for one answer of an edge that it has reached. A server that
// hangs may keep its connections alive, and would hold up the search for another for ever.
inline constexpr async::Duration answer_timeout = std::chrono::seconds(15);

// One attempt to reach one address of the edge.
struct Attempt {
  ip::SocketAddress peer;
  std::shared_ptr<const EdgeTunnelRegistration> registration;
  TunnelConnectionSettings settings;
  std::optional<CachedConnectionId> cached;                      // of the connection before
  std::optional<daemon_status::ConnectingStatusUpdater> status;  // none for a reconnect in place
  std::optional<UnarmedTimeout> idle_timeout;                    // of the keep-alive override

  void report_establishing() const;  // as the stage, if anybody wants to know
};

struct KeepaliveOverride {
  TcpKeepaliveConfig keepalive;
  UnarmedTimeout idle_timeout;
};

struct FinishedConnection {
  std::unique_ptr<tunnel_protocol::TunnelProtocol> protocol;
  // The task whose end is the end of the connection, if there is one. It is dropped after the
  // protocol, and so owns what it uses.
  async::TaskHandle<tunnel_protocol::Result<>> driver;
};

// A connection to an edge that has answered the first handshake. Dropping it closes the connection
// unless finish() has passed it on.
class ReachedEdge {
 public:
  virtual ~ReachedEdge() = default;

  // Asks for the tunnel.
  virtual async::Task<tunnel_protocol::EstablishmentResult<>> upgrade() { co_return {}; }
  // The protocol raises `connection_changed` whenever it finds itself at another server.
  virtual async::Task<tunnel_protocol::Result<FinishedConnection>> finish(
      std::shared_ptr<async::Notify> connection_changed) = 0;
};

enum class SocketType : std::uint8_t { Udp, Tcp };
using EdgeSocket = std::variant<async::UdpSocket, async::TcpStream>;

// There is one for each protocol, without state, for as long as the process lives.
class Dialer {
 public:
  using Reached = tunnel_protocol::EstablishmentResult<std::unique_ptr<ReachedEdge>>;

  virtual std::string_view name() const = 0;  // in logs: "wireguard", "H2", "masque"
  virtual vayl_stats::TunnelConnectionProtocol protocol() const = 0;
  virtual SocketType socket_type() const = 0;

  virtual tunnel_protocol::Result<> validate_registration(
      const EdgeTunnelRegistration& registration) const = 0;
  virtual Endpoints restrict_endpoints(Endpoints endpoints) const { return endpoints; }
  // How long after each other the endpoints are tried. None: each when the one before has failed.
  virtual std::optional<async::Duration> port_racing([[maybe_unused]] bool is_team) const {
    return std::nullopt;
  }
  virtual std::optional<KeepaliveOverride> maybe_keepalive_override(
      const TunnelConnectionSettings&) const {
    return std::nullopt;
  }

  // `socket` is of socket_type() and connected to the peer. Nobody else limits how long this takes.
  virtual async::Task<Reached> perform_happy_eyeballs_race(EdgeSocket socket,
                                                           Attempt attempt) const = 0;

 protected:
  ~Dialer() = default;
};

}  // namespace edge_dialer

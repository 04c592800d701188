// Why a connection to the edge could not be made, and why one has ended. Each kind says what its
// cause is, if it has one:
//
//   return std::unexpected(TunnelConnectionError{TunnelConnectionError::SocketRecv, failure});

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "error/io_error.h"

namespace tunnel_protocol {

struct ConnectionEstablishmentError {
  enum Kind : std::uint8_t {
    UnspecifiedDestinationIp,
    SocketBind,       // io
    SocketConfigure,  // io
    Connect,          // io
    ConnectTls,       // io
    Upgrade,          // text
    HandshakeSend,    // io
    HandshakeRecv,    // io
    LocalAddress,     // io
    InvalidSecretKeyLength,
    InvalidPublicKeyEncoding,
    InvalidPublicKeyLength,
    FailedToInitializeTunnelKey,  // text
    FailedToEstablishTunnel,      // io
    TimedOut,
    NoValidHandshake,
    AllChecksFailed,
    AllChecksTimedOut,
    FailedToCreateSslContextBuilder,      // text
    FailedToReadDERSecrets,               // text
    FailedToCreateSelfSignedCertificate,  // text
    FailedToBuildConnectRequest,          // io
    InvalidPkixConfig,                    // text
    VnetRejected,
  };

  Kind kind;
  std::variant<std::monostate, error::IoError, std::string> cause = {};

  bool is_timeout() const;
  std::string to_text() const;
  std::string to_debug() const;
};

struct SocketSendFailContext {
  error::IoError inner;
  std::optional<std::vector<std::size_t>> chunk_sizes;  // of a datagram that was sent in pieces
  std::size_t total_size = 0;

  std::string to_debug() const;
};

struct TunnelConnectionError {
  enum Kind : std::uint8_t {
    SocketSend,           // SocketSendFailContext
    LocalAddress,         // io
    PeerAddress,          // io
    UpdateSourceAddress,  // io
    SocketRecv,           // io
    TunLeaseRead,         // io
    TunLeaseWrite,        // io
    TunReadBrokenPipe,
    TunDriverStopped,
    ConnectionDriverStopped,
    TunRead,                   // io
    TunWrite,                  // io
    Http3ConnectRequestError,  // io
    TimedOut,
    CommandError,  // io
    ExpireConnection,
    Ipv6Lost,
    HappyEyeballs,           // ConnectionEstablishmentError
    InvalidPublicKeyLength,  // the length
    Ipv6PathMtuTooLow,
    VnetRejected,
    InsideTunnelCheckFailed,
  };

  Kind kind;
  std::variant<std::monostate, error::IoError, SocketSendFailContext, ConnectionEstablishmentError,
               std::size_t>
      cause = {};

  bool is_timeout() const;
  bool is_vnet_rejection() const;  // while connecting or later
  // Whether another connection may take the place of the one that has failed, in the same tunnel.
  bool may_reconnect() const { return kind == SocketRecv; }
  std::string to_text() const;
  std::string to_debug() const;
};

template <class T = void>
using EstablishmentResult = std::expected<T, ConnectionEstablishmentError>;
template <class T = void>
using Result = std::expected<T, TunnelConnectionError>;

}  // namespace tunnel_protocol

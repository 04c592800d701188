// Why a connection could not be started, and why a running one has ended. Each kind says what its
// cause is, if it has one:
//
//   return std::unexpected(VaylStartupError{VaylStartupError::HappyEyeballsFailure, failure});

#pragma once

#include <expected>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "connection_errors/extension_errors.h"
#include "daemon_status/connection_failure.h"
#include "ip/socket_address.h"
#include "tunnel_protocol/errors.h"

namespace connection_errors {

struct AnnotatedIoError {
  error::IoError err;
  std::string context;  // what was being done

  std::string to_debug() const;
};

// Local sockets that could not be bound.
struct SocketBindError {
  enum Kind : std::uint8_t {
    Addresses,  // those of DNS
    Address,    // that of the proxy
    Io,         // no address's fault
  };
  Kind kind;
  std::set<ip::SocketAddress> addresses = {};
  error::IoError io = error::IoKind::other;  // for Io
};

struct VaylStartupError {
  enum Kind : std::uint8_t {
    CaptivePortalConnectionAttemptTimeout,
    DohTlsInterception,        // the gateway as a text, if known
    UdpAddressNotAvailable,    // the processes that hold it, if known
    ProxyAddressNotAvailable,  // the same
    NoNetwork,
    DisabledForWiFi,
    DisabledForEthernet,
    DisabledForNetwork,
    FailedConnectivityCheck,  // ConnectivityCheckFailureReason
    FailedToSetDns,           // error::Error
    FailedToConnectDns,
    InvalidKey,                  // text
    UnableToEnsureMtlsIdentity,  // io
    InsufficientResources,       // SystemResource
    InvalidSplitTunnelConfig,    // InvalidSplitConfigIpRule
    IoError,                     // AnnotatedIoError
    HappyEyeballsFailure,        // TunnelConnectionError
    TunnelInitializationError,   // TunnelConnectionError
    NetworkExtensionDnsUnconfirmed,
    NetworkExtension,  // NetworkExtensionStartupError
  };

  Kind kind;
  std::variant<std::monostate, std::string, std::vector<std::string>,
               daemon_status::ConnectivityCheckFailureReason, error::Error, error::IoError,
               daemon_status::SystemResource, daemon_status::InvalidSplitConfigIpRule,
               AnnotatedIoError, tunnel_protocol::TunnelConnectionError,
               NetworkExtensionStartupError>
      cause = {};

  static VaylStartupError io(error::IoError err, std::string context);
  static VaylStartupError from_socket_bind_error(
      SocketBindError error, std::optional<std::vector<std::string>> bound_processes);

  template <class Cause>
  const Cause* as() const {
    return std::get_if<Cause>(&cause);
  }
  daemon_status::ConnectionStartupFailure to_failure() const;  // what clients are told
  std::string to_debug() const;
};

template <class T = void>
using StartupResult = std::expected<T, VaylStartupError>;

struct VaylRuntimeError {
  enum Kind : std::uint8_t {
    EmptyTaskMap,
    GlissadeTimer,
    UnableToUpdateMtlsStatus,
    UnableToUpdateMtlsIdentitity,
    TunnelError,    // TunnelConnectionError
    DnsServeError,  // error::Error, of the DNS proxy's own
    ProxyError,     // io
    NetworkExtensionDisconnected,
    NetworkExtensionSettingsUpdateFailed,
    NetworkExtensionDnsSessionLost,
  };

  Kind kind;
  std::variant<std::monostate, tunnel_protocol::TunnelConnectionError, error::Error, error::IoError>
      cause = {};

  template <class Cause>
  const Cause* as() const {
    return std::get_if<Cause>(&cause);
  }
  // The error to report when a component ends while others are starting. Empty for EmptyTaskMap,
  // which is no failure.
  std::optional<VaylStartupError> into_startup_error() const;
  daemon_status::ConnectionRuntimeFailure to_failure() const;
  std::string to_text() const;
  std::string to_debug() const;
};

struct VaylError : std::variant<VaylStartupError, VaylRuntimeError> {
  using variant::variant;

  const tunnel_protocol::TunnelConnectionError* tunnel_error() const;  // null if it has none
  std::optional<VaylStartupError> into_startup_error() const;
  std::string to_debug() const;
};

}  // namespace connection_errors

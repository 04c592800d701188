/*
 * Builds startup and runtime errors, renders them as text, and turns a runtime error into the
 * startup error that stands for it. A rendering joins the name or wording looked up by kind with
 * whatever the cause variant holds, so kind and cause have to agree when an error is built.
 * VaylError holds one of the two sorts and hands each question on to it.
 */
#include "connection_errors/errors.h"

#include "text/enum_table.h"
#include "text/quote.h"
#include "tunnel_protocol/causes.h"

namespace connection_errors {

using tunnel_protocol::TunnelConnectionError;
using tunnel_protocol::causes::as_debug;
using tunnel_protocol::causes::as_text;

namespace {

// Looked up by kind, so the entries keep the order of VaylStartupError::Kind; one out of place
// would give an error another's name.
constexpr text::EnumTable<VaylStartupError::Kind> startup_names{{
    "CaptivePortalConnectionAttemptTimeout",
    "DohTlsInterception",
    "UdpAddressNotAvailable",
    "ProxyAddressNotAvailable",
    "NoNetwork",
    "DisabledForWiFi",
    "DisabledForEthernet",
    "DisabledForNetwork",
    "FailedConnectivityCheck",
    "FailedToSetDns",
    "FailedToConnectDns",
    "InvalidKey",
    "UnableToEnsureMtlsIdentity",
    "InsufficientResources",
    "InvalidSplitTunnelConfig",
    "IoError",
    "HappyEyeballsFailure",
    "TunnelInitializationError",
    "NetworkExtensionDnsUnconfirmed",
    "NetworkExtension",
}};

struct Wording {
  std::string_view name, text;  // the cause follows the text
};
// In the order of VaylRuntimeError::Kind. The texts that end in a colon and a space belong to the
// kinds that carry a cause.
constexpr text::EnumTable<VaylRuntimeError::Kind, Wording> runtime_wordings{{
    {"EmptyTaskMap", "Internal VAYL task map is empty"},
    {"GlissadeTimer", "Glissade timer expired"},
    {"UnableToUpdateMtlsStatus", "mTLS identity task is no longer able to update status"},
    {"UnableToUpdateMtlsIdentitity", "mTLS identity task is unable to update identities"},
    {"TunnelError", "The tunnel encountered an error: "},
    {"DnsServeError", "An error occurred serving DNS: "},
    {"ProxyError", "An error occurred serving the forward proxy: "},
    {"NetworkExtensionDisconnected", "The Network Extension reported a terminal disconnect"},
    {"NetworkExtensionSettingsUpdateFailed",
     "The Network Extension did not confirm it applied updated settings"},
    {"NetworkExtensionDnsSessionLost", "The Network Extension ended the DNS-only session"},
}};

}  // namespace

std::string AnnotatedIoError::to_debug() const {
  return "AnnotatedIoError { err: " + err.to_debug() + ", context: " + text::quoted(context) + " }";
}

VaylStartupError VaylStartupError::io(error::IoError err, std::string context) {
  return {IoError, AnnotatedIoError{std::move(err), std::move(context)}};
}

VaylStartupError VaylStartupError::from_socket_bind_error(
    SocketBindError error, std::optional<std::vector<std::string>> bound_processes) {
  // Leaves before a kind is chosen, so the list of processes is dropped here.
  if (error.kind == SocketBindError::Io) return io(std::move(error.io), "Binding sockets");
  Kind kind =
      error.kind == SocketBindError::Address ? ProxyAddressNotAvailable : UdpAddressNotAvailable;
  // Without a list the cause stays empty, which to_debug shows as None. An empty list still counts
  // as a list and is shown as Some.
  if (!bound_processes) return {kind};
  return {kind, *std::move(bound_processes)};
}

std::string VaylStartupError::to_debug() const {
  // These three kinds can lack their cause and are written with a named field: a UDP failure
  // without a list reads "UdpAddressNotAvailable { bound_processes: None }".
  if (kind != DohTlsInterception && kind != UdpAddressNotAvailable &&
      kind != ProxyAddressNotAvailable)
    return as_debug(startup_names[kind], cause);
  return std::string(startup_names[kind]) +
         (kind == DohTlsInterception ? " { gateway: " : " { bound_processes: ") +
         as_debug(cause.index() == 0 ? "None" : "Some", cause) + " }";
}

std::optional<VaylStartupError> VaylRuntimeError::into_startup_error() const {
  using Startup = VaylStartupError;
  // Made from the full text, so that the kinds which become an io error keep their wording as well
  // as their cause.
  error::IoError as_io(error::IoKind::other, to_text());
  switch (kind) {
    case EmptyTaskMap:
      break;
    case GlissadeTimer:
    case ProxyError:
      return Startup::io(as_io, "connection task map");
    case UnableToUpdateMtlsStatus:
    case UnableToUpdateMtlsIdentitity:
      return Startup{Startup::UnableToEnsureMtlsIdentity, as_io};
    case TunnelError:
      // std::get throws if a TunnelError was built without its TunnelConnectionError.
      return Startup{Startup::TunnelInitializationError, std::get<TunnelConnectionError>(cause)};
    // The cause of a DnsServeError is dropped here, as FailedToConnectDns carries none.
    case DnsServeError:
    case NetworkExtensionDnsSessionLost:
      return Startup{Startup::FailedToConnectDns};
    case NetworkExtensionDisconnected:
    case NetworkExtensionSettingsUpdateFailed:
      return Startup{Startup::NetworkExtension,
                     NetworkExtensionStartupError{NetworkExtensionStartupError::DataPlaneLost}};
  }
  return std::nullopt;
}

std::string VaylRuntimeError::to_text() const {
  return as_text(runtime_wordings[kind].text, cause);
}

std::string VaylRuntimeError::to_debug() const {
  return as_debug(runtime_wordings[kind].name, cause);
}

// Goes by the type of the cause and not by the kind. The pointer leads into this error, so it must
// not outlive it.
const TunnelConnectionError* VaylError::tunnel_error() const {
  return std::visit([](const auto& each) { return each.template as<TunnelConnectionError>(); },
                    *this);
}

std::optional<VaylStartupError> VaylError::into_startup_error() const {
  if (const auto* startup = std::get_if<VaylStartupError>(this)) return *startup;
  return std::get<VaylRuntimeError>(*this).into_startup_error();
}

std::string VaylError::to_debug() const {
  auto inner = std::visit([](const auto& each) { return each.to_debug(); }, *this);
  // Index 0 is VaylStartupError, so the label depends on the order of the variant's alternatives.
  return (index() == 0 ? "FailedStart(" : "Inflight(") + inner + ")";
}

}  // namespace connection_errors

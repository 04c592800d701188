/*
 * Turns the errors of a tunnel into text for people and for logs, and answers what callers ask
 * about them. Each kind of error indexes a table that holds its name and its sentence; the helpers
 * in causes.h then join the cause to them. An error that arose while connecting can be the cause
 * of a connection error, and the questions and both texts then reach through to it.
 */
#include "tunnel_protocol/errors.h"

#include "text/enum_table.h"
#include "tunnel_protocol/causes.h"

namespace tunnel_protocol {

using causes::as_debug;
using causes::as_text;

namespace {

// The name is for the debug form and the text for the readable one. A blank at the end of the text
// is a switch: with it as_text() appends the cause, without it the cause is left out. Trimming a
// text would thus silently lose its cause.
struct Wording {
  std::string_view name, text;
};

// Looked up by kind, so the rows must stand in the order of the enum; a kind added there needs its
// row at the same place here.
constexpr text::EnumTable<ConnectionEstablishmentError::Kind, Wording> of_establishment{{
    {"UnspecifiedDestinationIp", "The destination IP was unspecified"},
    {"SocketBind", "Failed to bind to the local socket "},
    {"SocketConfigure", "Failed to configure the local socket "},
    {"Connect", "Failed to connect to the edge "},
    {"ConnectTls", "Failed to connect TLS to the edge "},
    {"Upgrade", "Failed to upgrade connection "},
    {"HandshakeSend", "Failed to send a handshake to the edge "},
    {"HandshakeRecv", "Failed to receive a handshake from the edge "},
    {"LocalAddress", "Failed to read the local address from the socket "},
    {"InvalidSecretKeyLength", "The secret key has invalid length"},
    {"InvalidPublicKeyEncoding", "The public key is not base64"},
    {"InvalidPublicKeyLength", "The public key has invalid length"},
    {"FailedToInitializeTunnelKey", "Failed to initialize tunnel key: "},
    {"FailedToEstablishTunnel", "Failed to establish tunnel with error: "},
    {"TimedOut", "Happy eyeballs handshake timed out"},
    {"NoValidHandshake", "Wireguard handshake expired without a valid handshake"},
    {"AllChecksFailed", "All happy eyeballs checks failed"},
    {"AllChecksTimedOut", "All happy eyeballs checks timed out"},
    {"FailedToCreateSslContextBuilder", "Failed to create the SslContextBuilder with error: "},
    {"FailedToReadDERSecrets", "Failed to read DER into a keypair with error: "},
    {"FailedToCreateSelfSignedCertificate",
     "Failed to create a self-signed client certificate from secrets with error: "},
    {"FailedToBuildConnectRequest", "Failed to craft the QZ-CONNECT-IP request with error: "},
    {"InvalidPkixConfig", "The registration's pkix_config is invalid: "},
    {"VnetRejected", "The server refused the selected virtual network"},
}};

// The order must again be that of the enum. LocalAddress, PeerAddress and UpdateSourceAddress have
// no blank at the end, so their io error shows only in the debug form.
constexpr text::EnumTable<TunnelConnectionError::Kind, Wording> of_connection{{
    {"SocketSend", "The edge socket encountered a send error: "},
    {"LocalAddress", "Failed to read the local address from the edge socket"},
    {"PeerAddress", "Failed to read the peer address from the edge socket"},
    {"UpdateSourceAddress", "Failed to update the source address on the tunnel connection"},
    {"SocketRecv", "Failed to read from the edge socket: "},
    {"TunLeaseRead", "The tunnel encountered an error obtaining a read lease: "},
    {"TunLeaseWrite", "The tunnel encountered an error obtaining a write lease: "},
    {"TunReadBrokenPipe", "The tunnel read end closed"},
    {"TunDriverStopped", "The tunnel driver stopped unexpectedly"},
    {"ConnectionDriverStopped", "The tunnel connection driver stopped unexpectedly"},
    {"TunRead", "The tunnel encountered a read error: "},
    {"TunWrite", "The tunnel encountered a write error: "},
    {"Http3ConnectRequestError",
     "Failed to get a response from QUIC server when establishing a connection with error: "},
    {"TimedOut", "Tunnel connection attempt timed out"},
    {"CommandError", "Command to corvel_async's internal Connection errored: "},
    {"ExpireConnection", "The underlying tunnel protocol expired the connection"},
    {"Ipv6Lost", "The tunnel interface lost its IPv6 configuration to an MTU below 1280"},
    {"HappyEyeballs", "Happy eyeballs failed: "},
    {"InvalidPublicKeyLength", "The length of the public key ("},
    {"Ipv6PathMtuTooLow", "The IPv6 path to the edge is too small for a full-size tunnel"},
    {"VnetRejected", "The server stopped allowing the selected virtual network"},
    {"InsideTunnelCheckFailed",
     "Traffic did not reach the edge through the tunnel after the connection changed"},
}};

}  // namespace

bool ConnectionEstablishmentError::is_timeout() const {
  const auto* io = std::get_if<error::IoError>(&cause);
  // An io error decides alone, whatever the kind: Connect with a timed_out cause is a timeout. The
  // kind counts only when there is no io error.
  return io ? io->kind() == error::IoKind::timed_out
            : kind == TimedOut || kind == AllChecksTimedOut;
}

std::string ConnectionEstablishmentError::to_text() const {
  // Without a cause, a text that ends in a blank is returned with that blank.
  return as_text(of_establishment[kind].text, cause);
}

std::string ConnectionEstablishmentError::to_debug() const {
  return as_debug(of_establishment[kind].name, cause);
}

// This also appears in the readable text of SocketSend, because text_of() falls back to the debug
// form for a cause without to_text().
std::string SocketSendFailContext::to_debug() const {
  std::string sizes;
  // value_or() gives an empty list when there are no chunks, so the loop does nothing then.
  for (std::size_t size : chunk_sizes.value_or(std::vector<std::size_t>()))
    sizes += (sizes.empty() ? "" : ", ") + std::to_string(size);
  // Chunks of 1200 and 300 bytes give "chunk_sizes: Some([1200, 300]), total_size: 1500". None
  // means that there is no list, while an empty list gives "Some([])".
  return "SocketSendFailContext { inner: " + inner.to_debug() +
         ", chunk_sizes: " + (chunk_sizes ? "Some([" + sizes + "])" : "None") +
         ", total_size: " + std::to_string(total_size) + " }";
}

bool TunnelConnectionError::is_timeout() const {
  const auto* connecting = std::get_if<ConnectionEstablishmentError>(&cause);
  // A nested error answers for itself, so HappyEyeballs around AllChecksTimedOut is a timeout. A
  // plain io error is not looked at here: SocketRecv with a timed_out cause is none.
  return connecting ? connecting->is_timeout() : kind == TimedOut;
}

bool TunnelConnectionError::is_vnet_rejection() const {
  const auto* connecting = std::get_if<ConnectionEstablishmentError>(&cause);
  // The same refusal has a kind in both enums. While connecting it arrives inside another error,
  // and on an open connection as the kind itself.
  return connecting ? connecting->kind == ConnectionEstablishmentError::VnetRejected
                    : kind == VnetRejected;
}

std::string TunnelConnectionError::to_text() const {
  std::string text = as_text(of_connection[kind].text, cause);
  // InvalidPublicKeyLength has its number in the middle of the sentence. Its text ends in an open
  // bracket and not in a blank, so as_text() adds nothing, and a length of 31 gives "The length of
  // the public key (31) is not valid".
  if (const auto* length = std::get_if<std::size_t>(&cause))
    text += std::to_string(*length) + ") is not valid";
  return text;
}

std::string TunnelConnectionError::to_debug() const {
  // A cause is shown in brackets even where the readable text leaves it out.
  return as_debug(of_connection[kind].name, cause);
}

}  // namespace tunnel_protocol

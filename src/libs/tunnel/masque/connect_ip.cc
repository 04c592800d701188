/*
 * Checks that a registration suits MASQUE, builds the CONNECT request that opens the tunnel, and
 * reads the edge's response to it. The request depends on the HTTP version: HTTP/3 names the
 * protocol in the request itself, HTTP/2 in a header. From the response come two separate
 * findings, whether the virtual network was rejected and which location answered. The functions
 * share no state.
 */
#include "masque/connect_ip.h"

#include <fmt/format.h>

#include "error/try.h"
#include "events/log.h"
#include "exolane_vayl_client/error_code.h"
#include "product/service_addresses.h"
#include "product/version.h"

namespace masque {
namespace {

constexpr std::string_view protocol = "qz-connect-ip";

// Any header that cannot be appended ends the build through TRY. The caller wraps the syntax error
// in its own kind of failure.
std::expected<http::Request, http::SyntaxError> build_request(
    http::Version version, const edge_dialer::TunnelConnectionSettings& settings) {
  // Decides the scheme as well as the headers: "http" for HTTP/3 and "https" for any other
  // version.
  const bool is_extended = version == http::Version::http_3;
  http::Request request = TRY(http::Request::create(
      http::Method::connect(),
      fmt::format("{}://{}", is_extended ? "http" : "https", product::access_domain)));
  // The header tells what the settings allow, also in an attempt that has been downgraded.
  const std::string_view pq_enabled =
      settings.post_quantum.config == settings::PostQuantumSupport::Disabled ? "false" : "true";
  const std::string client_version = fmt::format("m-{}", product::version);

  if (is_extended) {
    request.protocol = protocol;
    TRY(request.headers.append("pq-enabled", pq_enabled));
    TRY(request.headers.append("qz-client-version", client_version));
  } else {
    TRY(request.headers.append("qz-connect-proto", protocol));
    TRY(request.headers.append("qz-client-version", client_version));
    TRY(request.headers.append("pq-enabled", pq_enabled));
  }
  // Without a virtual network the header is left out altogether, not sent empty.
  if (settings.virtual_network)
    TRY(request.headers.append("vnet", settings.virtual_network->to_text()));
  return request;
}

// Looks at the first value only. A missing header and one whose bytes are not text give the same
// empty result.
std::optional<std::string> text_of(const http::HeaderMap& headers, std::string_view name) {
  const auto& values = headers.values(name);
  if (values.empty() || !values.front().text()) return std::nullopt;
  return std::string(values.front().bytes());
}

}  // namespace

// Both failures return the same error with the key's length, so a key of good length but made for
// another protocol also gives InvalidPublicKeyLength, for instance with 33. Only the log line
// tells the two apart.
tunnel_protocol::Result<> validate_registration_keys(
    const edge_dialer::EdgeTunnelRegistration& registration) {
  using Failure = tunnel_protocol::TunnelConnectionError;
  constexpr auto masque = settings::VaylTunnelProtocol::Masque;
  const std::size_t length = registration.client_public_key.as_bytes().size();
  if (registration.key_tunnel_type != masque) {
    LOG_ERROR("Encountered a non-MASQUE registration in the MASQUE tunnel implementation!");
  } else if (!registration.client_public_key.key_length_matches_protocol(masque)) {
    LOG_ERROR("Public key is expected to be longer than 32 bytes for MASQUE!")
        .with("pub_key_len", length);
  } else {
    return {};
  }
  return std::unexpected(Failure{Failure::InvalidPublicKeyLength, length});
}

tunnel_protocol::EstablishmentResult<http::Request> connect_ip_request(
    http::Version version, const edge_dialer::TunnelConnectionSettings& settings) {
  using Failure = tunnel_protocol::ConnectionEstablishmentError;
  auto request = build_request(version, settings);
  if (request) return *std::move(request);
  return std::unexpected(Failure{Failure::FailedToBuildConnectRequest,
                                 error::IoError(error::IoKind::other, request.error())});
}

// A 403 alone is not enough, since it can have other causes; the error header must also carry the
// code for a rejected virtual network. The header is decoded only once it is known to be there.
bool connect_response_rejects_vnet(const http::ResponseHead& response) {
  using namespace exolane_vayl_client;
  auto value = response.headers.first(error_header);
  return response.status == 403 && value &&
         error_code_from_header_value(*value) == ErrorCode::VnetRejected;
}

// Half a location is treated as none. Even with both texts present, `MetalInfo::create` has the
// last word.
std::optional<edge::MetalInfo> metal_info_from_headers(const http::HeaderMap& headers) {
  auto colo = text_of(headers, "qz-vayl-colo");
  auto metal = text_of(headers, "qz-vayl-metal");
  if (!colo || !metal) return std::nullopt;
  return edge::MetalInfo::create(*std::move(colo), *std::move(metal));
}

}  // namespace masque

// The request to the edge for a tunnel: its authentication, its headers, and reading the response.

#pragma once

#include "edge_dialer/connection_settings.h"
#include "edge_dialer/edge_tunnel_registration.h"
#include "http/message.h"

namespace masque {

tunnel_protocol::Result<> validate_registration_keys(
    const edge_dialer::EdgeTunnelRegistration& registration);

// HTTP/3 sends an extended CONNECT; HTTP/2 a plain one, which names the protocol in a header.
tunnel_protocol::EstablishmentResult<http::Request> connect_ip_request(
    http::Version version, const edge_dialer::TunnelConnectionSettings& settings);

bool connect_response_rejects_vnet(const http::ResponseHead& response);
std::optional<edge::MetalInfo> metal_info_from_headers(const http::HeaderMap& headers);

}  // namespace masque

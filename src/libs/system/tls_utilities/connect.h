// Connections to servers outside the service, which are known by a certificate.

#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "async/task.h"
#include "tls/stream.h"
#include "tls_utilities/network_host.h"

namespace tls_utilities {

// Tries the host's addresses one after the other, each for a second but the last. A failure is told
// as logs have it: FailedToConnect(TcpConnectionFailed(...)) or
// FailedToConnect(TlsHandshakeFailed(...)).
async::Task<std::expected<tls::Stream, std::string>> connect_tls(NetworkHost host,
                                                                 tls::ClientConfig config);

using Digest = std::array<std::uint8_t, 32>;

// SHA-256 of the server's own certificate; none if it has sent no certificate.
std::optional<Digest> certificate_digest(const tls::Stream& stream);

}  // namespace tls_utilities

// Whether a web server of the service answers over HTTP/3.

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "async/lookup.h"

namespace connectivity_report {

using Lookup = std::function<async::Task<error::Result<std::vector<ip::SocketAddress>>>(
    std::string host, std::uint16_t port)>;

// Fetches the page over IPv4 and then over IPv6, and tells what came, and the largest packet that
// QUIC has found to fit. Fails when no family works. It takes 26 seconds at most.
async::Task<error::Result<std::string>> do_h3_quic_connection(std::string url,
                                                              Lookup lookup = async::lookup_host);

// The same for the service's own test host, as lines of a report.
async::Task<std::string> do_h3_quic();

}  // namespace connectivity_report

// Whether a web server of the service answers over HTTP/3.

#pragma once

#include <string>

#include "async/lookup.h"

namespace connectivity_report {

// Fetches the page over IPv4 and then over IPv6, and tells what came, and the largest packet that
// QUIC has found to fit. Fails when no family works. It takes 26 seconds at most.
async::Task<error::Result<std::string>> do_h3_quic_connection(
    std::string url, async::HostLookup lookup = async::lookup_host);

// The same for the service's own test host, as lines of a report.
async::Task<std::string> do_h3_quic();

}  // namespace connectivity_report

// What the report tells of a connection that has worked.

#pragma once

#include <optional>
#include <string>
#include <system_error>

#include "async/task.h"
#include "http/message.h"
#include "ip/socket_address.h"

namespace connectivity_report {

inline constexpr std::size_t largest_packet = 1500;
// The size of the IP and UDP headers together.
inline std::size_t header_size(const ip::SocketAddress& peer) {
  return peer.address.is_v6() ? 48 : 28;
}

// `discovered` is the largest payload that has reached the peer, and `fragments` why larger packets
// might have been split.
std::string describe_pmtu(const ip::SocketAddress& peer, std::optional<std::size_t> discovered,
                          std::error_code fragments);

// With the first piece of the body.
async::Task<std::string> report_h3_quic_results(ip::SocketAddress peer, ip::SocketAddress local,
                                                http::Response response, std::string pmtu);

}  // namespace connectivity_report

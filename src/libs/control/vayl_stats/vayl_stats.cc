/*
 * Builds the report on a tunnel that clients can read, and prints it as text. VaylStats::of
 * flattens the endpoint, the measurements of the connection and the edge's location into one
 * VaylStats with plain numbers in place of optional ones. A measurement that is absent or unusable
 * leaves its field at the default. to_text prints the report line by line, shows -1 as
 * "Unavailable", and uses SiByteCount to shorten the byte counts.
 */
#include "vayl_stats/vayl_stats.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>

#include "edge/location.h"
#include "ip/socket_address.h"
#include "record/describe.h"

namespace vayl_stats {

// Each value has two strings: the name in records, then the text for people, which to_text
// returns. Http3 is "masque" in records, while Http2 goes by its own name.
DESCRIBE_ENUMERATION(TunnelConnectionProtocol) {
  enumeration.value<TunnelConnectionProtocol::Wireguard>("wireguard", "WireGuard");
  enumeration.value<TunnelConnectionProtocol::Http3>("masque", "MASQUE (HTTPS via UDP)");
  enumeration.value<TunnelConnectionProtocol::Http2>("http2", "MASQUE (HTTPS via TCP)");
  enumeration.value<TunnelConnectionProtocol::None>("none", "Tunnel is not connected");
}

std::string_view to_text(TunnelConnectionProtocol protocol) { return record::display_of(protocol); }

DESCRIBE_RECORD(TlsInfo) {
  record.field("version", version);
  record.field("curve", curve);
  record.field("cipher", cipher);
  record.field("post_quantum_enabled", post_quantum_enabled);
  record.field("sni", sni);
}

DESCRIBE_RECORD(EdgeInfo) {
  record.field("colo", colo);
  record.field("metal", metal);
}

DESCRIBE_RECORD(TunnelConnectionStats) {
  record.field("protocol", protocol);
  record.field("time_since_handshake", time_since_handshake);
  record.field("bytes_sent", bytes_sent);
  record.field("bytes_received", bytes_received);
  record.field("estimated_loss", estimated_loss);
  record.field("estimated_latency_ms", estimated_latency_ms);
  record.field("tls_info", tls_info);
}

DESCRIBE_RECORD(VaylStats) {
  record.field("v4_endpoint", v4_endpoint);
  record.field("v6_endpoint", v6_endpoint);
  record.field("vayl_is_on", vayl_is_on);
  record.field("time_since_handshake", time_since_handshake);
  record.field("bytes_sent", bytes_sent);
  record.field("bytes_received", bytes_received);
  record.field("estimated_latency_ms", estimated_latency_ms);
  record.field("estimated_loss", estimated_loss);
  record.field("protocol", protocol);
  record.field("tls_info", tls_info);
  record.field("edge_info", edge_info);
}

// The connection is taken by value so that its tls_info can be moved out. The report is marked as
// on, whatever was measured.
VaylStats VaylStats::of(const ip::SocketAddress& endpoint, TunnelConnectionStats connection,
                        const std::optional<edge::MetalInfo>& location) {
  VaylStats stats{.vayl_is_on = true,
                  .bytes_sent = connection.bytes_sent,
                  .bytes_received = connection.bytes_received,
                  .protocol = connection.protocol,
                  .tls_info = std::move(connection.tls_info)};
  auto bytes = endpoint.address.bytes();
  // Just the endpoint of the address's own family is filled in; the other keeps its default, and
  // to_text prints both.
  if (endpoint.address.is_v4()) {
    std::ranges::copy(bytes, stats.v4_endpoint.begin());
  } else {
    for (std::size_t i = 0; i < stats.v6_endpoint.size(); ++i) {
      // Joins two bytes into one group, high byte first: 0x20 and 0x01 give 0x2001. The shift is
      // done in int, hence the cast back to 16 bits.
      stats.v6_endpoint[i] = static_cast<std::uint16_t>(bytes[2 * i] << 8 | bytes[2 * i + 1]);
    }
  }
  if (connection.time_since_handshake) {
    // Rounds down to whole seconds: 2900 ms becomes 2.
    stats.time_since_handshake =
        std::chrono::duration_cast<std::chrono::seconds>(*connection.time_since_handshake).count();
  }
  // Before the first byte a tunnel divides 0 by 0. JSON cannot hold what that gives.
  if (connection.estimated_loss && std::isfinite(*connection.estimated_loss)) {
    stats.estimated_loss = *connection.estimated_loss;
  }
  if (connection.estimated_latency_ms) {
    // Clamped before the cast, because the field is signed and a larger number would turn
    // negative. 4294967295 would become -1, which to_text takes for "Unavailable"; with the clamp
    // it becomes 2147483647.
    constexpr std::uint32_t most = std::numeric_limits<std::int32_t>::max();
    stats.estimated_latency_ms =
        static_cast<std::int32_t>(std::min(*connection.estimated_latency_ms, most));
  }
  if (location) {
    stats.edge_info = {.colo = location->colo_display_name(), .metal = location->metal_hostname()};
  }
  return stats;
}

std::string VaylStats::to_text() const {
  if (!vayl_is_on) return "Vayl not connected";

  std::string text;
  // Appends one formatted line and its newline to text. The format string is checked against the
  // values at compile time.
  auto line = [&]<class... T>(fmt::format_string<T...> format, T&&... values) {
    fmt::format_to(std::back_inserter(text), format, std::forward<T>(values)...);
    text += '\n';
  };
  const auto& v6 = v6_endpoint;
  // The qualification is needed: inside this member function a plain to_text would find the
  // member, which hides the function for protocols.
  line("Tunnel Protocol: {}", vayl_stats::to_text(protocol));
  line("Endpoints: {}, {}", ip::Address(v4_endpoint).to_text(),
       ip::Address(v6[0], v6[1], v6[2], v6[3], v6[4], v6[5], v6[6], v6[7]).to_text());
  line("Time since last handshake: {}",
       time_since_handshake == -1 ? "Unavailable" : fmt::format("{}s", time_since_handshake));
  // SiByteCount gives the number and prefix without the unit, so the B follows here: 1500 prints
  // as "1.5kB", 999 as "999B".
  line("Sent: {}B; Received: {}B", SiByteCount{bytes_sent}.to_text(),
       SiByteCount{bytes_received}.to_text());
  line("Estimated latency: {}",
       estimated_latency_ms == -1 ? "Unavailable" : fmt::format("{}ms", estimated_latency_ms));
  // The loss is kept as a fraction and shown as a percentage: 0.0123 prints as "1.23%".
  line("Estimated loss: {}",
       estimated_loss == -1 ? "Unavailable" : fmt::format("{:.2f}%", estimated_loss * 100));
  if (tls_info) {
    line("TLS Handshake:");
    line("\tVersion: {}", tls_info->version);
    line("\tPost-Quantum enabled: {}", tls_info->post_quantum_enabled);
    line("\tElliptic curve: {}", tls_info->curve);
    line("\tCipher suite: {}", tls_info->cipher);
    if (tls_info->sni) line("\tSNI: {}", *tls_info->sni);
  }
  if (edge_info) line("Colo: {} ({})", edge_info->colo, edge_info->metal);
  return text;
}

std::string SiByteCount::to_text() const {
  // Small counts stay whole, with neither decimals nor a prefix.
  if (count < 1000) return std::to_string(count);
  constexpr std::string_view units = "kMGTPE";
  double value = static_cast<double>(count) / 1000;
  std::size_t unit = 0;
  // The first division by 1000 is already done, so unit 0 is k. For 1500000 the value starts at
  // 1500, is divided once more to 1.5, and prints as "1.5M". The second condition keeps the index
  // within units, so E is the last prefix however large the value.
  for (; value >= 1000 && unit + 1 < units.size(); ++unit) value /= 1000;
  return fmt::format("{:.1f}{}", value, units[unit]);
}

}  // namespace vayl_stats

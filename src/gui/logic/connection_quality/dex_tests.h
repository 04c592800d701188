// The experience tests that administrators run from this device, as the app shows them.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "connection_quality/formats.h"
#include "ip/address.h"

namespace connection_quality {

enum class DexTestKind : std::uint8_t { http, traceroute, unknown };

struct DexHttpTiming {  // milliseconds
  std::int64_t dns = 0;
  std::int64_t connect = 0;
  std::int64_t tls = 0;
  std::int64_t server = 0;  // until the first byte of the response
  std::int64_t download = 0;
  bool operator==(const DexHttpTiming&) const = default;

  std::int64_t total() const { return dns + connect + tls + server + download; }
};

// The result of a request: an error, or a status with its timing.
struct DexHttpResult {
  std::optional<int> status_code;
  std::optional<DexHttpTiming> timing;
  std::optional<std::string> error;
  bool operator==(const DexHttpResult&) const = default;

  bool is_failing() const { return error || !status_code || *status_code >= 500; }
};

struct DexHop {
  int ttl = 0;
  std::optional<ip::Address> ip;  // nothing when the hop did not answer
  std::optional<std::string> name;
  std::int64_t sent = 0;
  std::vector<std::int64_t> rtts;  // milliseconds, of the probes that were answered
  bool operator==(const DexHop&) const = default;

  std::optional<double> average_rtt_ms() const;
  double loss_percent() const;
};

struct DexTracerouteResult {
  bool destination_reached = false;
  std::vector<DexHop> hops;
  // The hops from this device to the edge, if the trace went through the tunnel.
  std::optional<std::vector<DexHop>> prelude_hops;
  bool operator==(const DexTracerouteResult&) const = default;

  bool starts_on_local_network() const;
  // From this device out to the internet; empty when the trace does not show that.
  std::vector<DexHop> path_hops() const;
};

struct DexTest {
  std::string test_id;
  std::string name;
  DexTestKind kind = DexTestKind::unknown;
  std::string host;  // a URL, a name or an address
  std::optional<timing::WallTime> last_run;
  std::variant<std::monostate, DexHttpResult, DexTracerouteResult> result;
  bool operator==(const DexTest&) const = default;

  const DexHttpResult* http() const { return std::get_if<DexHttpResult>(&result); }
  const DexTracerouteResult* trace() const { return std::get_if<DexTracerouteResult>(&result); }
  bool has_result() const { return result.index() != 0; }

  std::optional<double> latency_ms() const;
  bool is_failing() const;
  Text name_or_unknown(const Texts& texts) const;
  Text subtitle(timing::WallTime now, const Texts& texts) const;  // its host, and how long ago
};

// Whether the address is one of a local network. Not so: loopback, link-local IPv4 and the shared
// addresses of providers.
bool is_private_address(const ip::Address& address);

}  // namespace connection_quality

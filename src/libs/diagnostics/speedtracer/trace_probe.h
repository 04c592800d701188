// Traceroute, one probe at a time.
//
//   auto trace = TraceProbe::open(destination, 30, 1s, 3, 72);
//   while (const TraceResult* result = trace->probe_next()) trace->skip_silent_hop(2);
//
// Each probe blocks its thread for up to a second.

#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <system_error>
#include <variant>
#include <vector>

#include "ip/address.h"
#include "record/record.h"

namespace speedtracer {

// From the destination, or from a router on the way where the probe's time to live ended.
struct Reply {
  std::chrono::nanoseconds rtt{};
  bool destination_reached = false;
  ip::Address from;
};
// The probe cannot travel further, or its answer cannot be read.
struct IcmpError {
  std::vector<std::uint8_t> payload;  // what the message says beyond its header
  std::string kind;
  std::chrono::nanoseconds rtt{};
  std::optional<ip::Address> from;
};
// The probe was not sent.
struct Failed {
  std::string message;
};
struct NoReply {};

struct TraceResult : std::variant<Reply, IcmpError, Failed, NoReply> {
  using variant::variant;
};

enum class TracerouteStatus { InProgress, DestinationReached, MaxHopsExhausted, LastHopFailed };
ENUMERATION(TracerouteStatus);

// Sends one probe and waits for its answer.
class SystemPing {
 public:
  virtual ~SystemPing() = default;
  // `packet_size` includes the IP header.
  virtual std::expected<TraceResult, std::error_code> ping(std::uint16_t ttl,
                                                           std::uint16_t packet_size,
                                                           std::uint16_t identifier) = 0;
};

// For one thread at a time.
class TraceProbe {
 public:
  // `timeout` is how long an answer is awaited: a second at most.
  static std::expected<TraceProbe, std::error_code> open(const ip::Address& destination,
                                                         std::uint16_t max_hops,
                                                         std::chrono::nanoseconds timeout,
                                                         std::uint16_t probes_per_hop,
                                                         std::uint16_t packet_size);
  TraceProbe(std::unique_ptr<SystemPing> pinger, std::uint16_t max_hops,
             std::uint16_t probes_per_hop, std::uint16_t packet_size);

  // The new result, valid until the next call; null when the trace is over.
  const TraceResult* probe_next();
  // Skips to the next hop if the last `threshold` probes of the current one got no reply. 0 never
  // skips.
  void skip_silent_hop(std::size_t threshold);

  TracerouteStatus status() const;
  // The results of each hop, in the order in which they were sent.
  const std::vector<std::vector<TraceResult>>& hops() const { return hops_; }

 private:
  bool hop_complete() const { return hops_.back().size() >= probes_per_hop_; }
  bool hop_failed() const;
  bool last_hop() const { return reached_ || hops_.size() >= max_hops_; }

  std::unique_ptr<SystemPing> pinger_;
  std::uint16_t max_hops_;
  std::uint16_t probes_per_hop_;
  std::uint16_t packet_size_;
  std::uint16_t identifier_;  // tells its answers from those to other traces of this process
  bool reached_ = false;
  std::vector<std::vector<TraceResult>> hops_;  // their number is the time to live
};

}  // namespace speedtracer

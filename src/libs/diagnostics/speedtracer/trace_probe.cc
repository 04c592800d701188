/*
 * Drives a traceroute from hop to hop. open() makes the pinger; each probe_next() first opens a
 * new hop if the newest is complete, then sends one probe and adds its result there. The size of
 * hops_ is thus also the time to live of the probe. status() and the end of the trace are worked
 * out from hops_ and reached_ together with the limits given at the start.
 */
#include "speedtracer/trace_probe.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "error/io_error.h"
#include "error/try.h"
#include "platform/random.h"
#include "record/describe.h"
#include "speedtracer/nix_ping.h"

namespace speedtracer {

DESCRIBE_ENUMERATION(TracerouteStatus) {
  enumeration.value<TracerouteStatus::InProgress>("InProgress");
  enumeration.value<TracerouteStatus::DestinationReached>("DestinationReached");
  enumeration.value<TracerouteStatus::MaxHopsExhausted>("MaxHopsExhausted");
  enumeration.value<TracerouteStatus::LastHopFailed>("LastHopFailed");
}

namespace {

// Begins at random, as other programs count too.
std::uint16_t next_identifier() {
  // Set up once per process. Random bytes such as 0x12 and 0x34 make 0x1234; from there the atomic
  // increment gives traces on different threads different numbers, until they wrap round.
  static std::atomic<std::uint16_t> next = [] {
    std::array<std::uint8_t, 2> random;
    platform::fill_random(random);
    return static_cast<std::uint16_t>(random[0] << 8 | random[1]);
  }();
  return next++;
}

}  // namespace

std::expected<TraceProbe, std::error_code> TraceProbe::open(const ip::Address& destination,
                                                            std::uint16_t max_hops,
                                                            std::chrono::nanoseconds timeout,
                                                            std::uint16_t probes_per_hop,
                                                            std::uint16_t packet_size) {
  auto pinger = TRY(NixPing::open(destination, timeout));
  return TraceProbe(std::make_unique<NixPing>(std::move(pinger)), max_hops, probes_per_hop,
                    packet_size);
}

TraceProbe::TraceProbe(std::unique_ptr<SystemPing> pinger, std::uint16_t max_hops,
                       std::uint16_t probes_per_hop, std::uint16_t packet_size)
    : pinger_(std::move(pinger)),
      max_hops_(max_hops),
      probes_per_hop_(probes_per_hop),
      packet_size_(packet_size),
      identifier_(next_identifier()),
      hops_(1) {}

// True for an empty hop too, so with 0 probes per hop the trace ends before it sends one.
bool TraceProbe::hop_failed() const {
  return std::ranges::all_of(hops_.back(), [](const TraceResult& result) {
    return std::holds_alternative<Failed>(result) || std::holds_alternative<IcmpError>(result);
  });
}

const TraceResult* TraceProbe::probe_next() {
  if (hop_complete()) {
    if (last_hop() || hop_failed()) return nullptr;
    hops_.emplace_back();
  }
  auto result = pinger_->ping(static_cast<std::uint16_t>(hops_.size()), packet_size_, identifier_);
  // A send that fails becomes a result too, so it counts as one of the hop's probes.
  if (!result) result = Failed{error::IoError(result.error()).to_text()};
  if (const Reply* reply = std::get_if<Reply>(&*result)) reached_ |= reply->destination_reached;
  return &hops_.back().emplace_back(*std::move(result));
}

void TraceProbe::skip_silent_hop(std::size_t threshold) {
  const auto& hop = hops_.back();
  // The last hop is not left early, as a further one would go past max_hops_ or the destination.
  if (threshold == 0 || hop.size() < threshold || hop_complete() || last_hop()) return;
  bool silent = std::all_of(hop.end() - static_cast<std::ptrdiff_t>(threshold), hop.end(),
                            [](auto& result) { return std::holds_alternative<NoReply>(result); });
  if (silent) hops_.emplace_back();
}

TracerouteStatus TraceProbe::status() const {
  if (!hop_complete()) return TracerouteStatus::InProgress;
  // The order matters: a destination found at the last allowed hop counts as reached, and a hop
  // that fails there counts as MaxHopsExhausted, not LastHopFailed.
  if (reached_) return TracerouteStatus::DestinationReached;
  if (hops_.size() >= max_hops_) return TracerouteStatus::MaxHopsExhausted;
  return hop_failed() ? TracerouteStatus::LastHopFailed : TracerouteStatus::InProgress;
}

}  // namespace speedtracer

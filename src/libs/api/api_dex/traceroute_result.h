// What a traceroute test has measured.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "ip/address.h"
#include "record/record.h"
#include "speedtracer/trace_probe.h"
#include "timing/date_time.h"

namespace api_dex {

enum class Protocol : std::uint8_t { Tcp, Udp, Icmp };
ENUMERATION(Protocol);

struct TraceHop {
  std::int64_t path_id = 0;
  std::uint16_t ttl = 0;
  std::uint64_t sent = 0;
  std::uint64_t rcvd = 0;
  std::optional<ip::Address> ip;
  std::optional<std::string> name;
  std::vector<std::uint64_t> rtts;  // whole milliseconds
  std::vector<std::string> errors;
  RECORD(TraceHop);
};

// Needed because the two types refer to each other. Traceroute holds a PreludeContext by value,
// which must be complete first, while from() can be declared with a type that is not yet defined.
struct Traceroute;

// An earlier run, reported together with the latest one.
struct PreludeContext {
  // PreludeContext::from() fills these fields by position, so a change of their order must be made
  // there too.
  std::optional<ip::Address> dst_ip;
  std::int64_t duration = 0;
  std::optional<std::uint16_t> max_ttl;
  std::vector<TraceHop> hops;
  timing::DateTime time_start;
  timing::DateTime time_end;
  RECORD(PreludeContext);

  static PreludeContext from(Traceroute run);
};

struct Traceroute {
  std::uint64_t size = 0;
  std::optional<ip::Address> src_ip;
  std::optional<ip::Address> dst_ip;
  std::string dst_name;
  std::int64_t timestamp = 0;
  std::int64_t duration = 0;  // whole milliseconds
  Protocol protocol = Protocol::Icmp;
  std::optional<std::uint16_t> max_ttl;
  std::vector<TraceHop> hops;
  // Goes one level deep, as PreludeContext has no such field itself.
  std::optional<PreludeContext> prelude_context;
  std::string version;  // of this daemon
  timing::DateTime time_start;
  timing::DateTime time_end;
  // A run counts as in progress until another status is set, so whoever finishes it must set one.
  speedtracer::TracerouteStatus status = speedtracer::TracerouteStatus::InProgress;
  RECORD(Traceroute);
};

}  // namespace api_dex

/*
 * Describes how a traceroute and its hops are written, and cuts an earlier run down to the prelude
 * that is reported inside a later one.
 */
#include "api_dex/traceroute_result.h"

#include "record/describe.h"

namespace api_dex {

DESCRIBE_ENUMERATION(Protocol) {
  using enum Protocol;
  enumeration.value<Tcp>("TCP");
  enumeration.value<Udp>("UDP");
  enumeration.value<Icmp>("ICMP");
}

DESCRIBE_RECORD(TraceHop) {
  record.field("path_id", path_id);
  record.field("ttl", ttl);
  record.field("sent", sent);
  record.field("rcvd", rcvd);
  record.field("ip", ip);
  record.field("name", name);
  record.field("rtts", rtts);
  record.field("errors", errors);
}

DESCRIBE_RECORD(PreludeContext) {
  record.field("dst_ip", dst_ip);
  record.field("duration", duration);
  record.field("max_ttl", max_ttl);
  record.field("hops", hops);
  record.field("time_start", time_start);
  record.field("time_end", time_end);
}

// Takes the run by value so that its hops can be moved instead of copied. The values are matched
// by position and must follow the order of the fields in PreludeContext. The run's own prelude is
// dropped, so preludes do not pile up from run to run.
PreludeContext PreludeContext::from(Traceroute run) {
  return {run.dst_ip, run.duration, run.max_ttl, std::move(run.hops), run.time_start, run.time_end};
}

DESCRIBE_RECORD(Traceroute) {
  record.field("size", size);
  record.field("src_ip", src_ip);
  record.field("dst_ip", dst_ip);
  record.field("dst_name", dst_name);
  record.field("timestamp", timestamp);
  record.field("duration", duration);
  record.field("protocol", protocol);
  record.field("max_ttl", max_ttl);
  record.field("hops", hops);
  record.field("prelude_context", prelude_context);
  record.field("version", version);
  record.field("time_start", time_start);
  record.field("time_end", time_end);
  record.field("status", status);
}

}  // namespace api_dex

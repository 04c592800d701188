/*
 * Sets the keys under which target queries and their answers are read and written. The records
 * nest: a TargetQuery holds a ListTargetsPayload beside its page query, and a TargetPage holds
 * Targets, which in turn hold TargetIps.
 */
#include "vayl_ipc/targets.h"

#include "record/describe.h"

namespace vayl_ipc {

DESCRIBE_RECORD(ListTargetsPayload) {
  record.field("attributes", attributes);
  // Unlike the other filters in this record, this one is marked or_default; its default is the
  // empty set.
  record.field("hostnames", hostnames).or_default();
  record.field("ip", ip);
  record.field("ip_begins", ip_begins);
  record.field("protocol", protocol);
  record.field("username", username);
  record.field("ids", ids);
  record.field("vnets", vnets);
  record.field("order_desc", order_desc);
}

DESCRIBE_RECORD(TargetQuery) {
  record.field("page_query", page_query);
  record.field("payload", payload);
}

DESCRIBE_RECORD(TargetIp) {
  record.field("ip", ip);
  record.field("vnet", vnet);
}

DESCRIBE_RECORD(Target) {
  record.field("id", id);
  record.field("hostname", hostname);
  record.field("ips", ips);
  record.field("protocol", protocol);
  record.field("port", port);
  record.field("attributes", attributes);
  record.field("usernames", usernames);
  record.field("jit_required", jit_required).or_default();
}

DESCRIBE_RECORD(TargetPage) {
  record.field("info", info);
  record.field("result", result);
}

}  // namespace vayl_ipc

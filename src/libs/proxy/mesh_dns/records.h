/*
 * Declares what clients can ask about those names and what they are answered. An operation and a
 * result are each a variant, so that code can visit the alternatives.
 */
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "record/record.h"

// The names that the device has in the organisation's mesh DNS, as clients manage them.
namespace mesh_dns {

struct MeshDnsHostname {
  std::string hostname;
  bool canonical = false;
  RECORD(MeshDnsHostname);
};

struct List {};
struct Set {
  std::string hostname;
  bool canonical = false;
  RECORD(Set);
};
struct Update {
  std::string hostname;
  // Without a value this is written as null and not left out.
  std::optional<std::string> rename;
  bool canonical = false;
  RECORD(Update);
};
struct Clear {
  std::optional<std::string> hostname;
  RECORD(Clear);
};

// Takes over the variant's constructors, so that an alternative such as Set{} converts to an
// operation.
struct MeshDnsOperation : std::variant<List, Set, Update, Clear> {
  using variant::variant;
  UNION(MeshDnsOperation);
};

struct Hostnames {
  std::vector<MeshDnsHostname> hostnames;
};
struct Hostname {
  MeshDnsHostname hostname;
};
struct Cleared {
  std::optional<MeshDnsHostname> hostname;
};

struct MeshDnsResult : std::variant<Hostnames, Hostname, Cleared> {
  using variant::variant;
  UNION(MeshDnsResult);
};

}  // namespace mesh_dns

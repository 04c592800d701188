// The log entry for a query that the DNS proxy has answered.

#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "ip/address.h"

namespace dns {
struct Record;
}
namespace dns_resolver {
struct Lookup;
class NetError;
}  // namespace dns_resolver

namespace dns_log {

// Who produced an answer. Entries are counted by the whole value.
struct DnsResolverOrigin {
  enum class Kind : std::uint8_t {
    Primary,
    Default,     // the fallback servers of the network
    NoFallback,  // those would have been asked, but there are none
    Specific,    // the servers of one fallback domain
    Explicit,    // a fallback rule that says "no such name"
    Fixed,       // the proxy's own names
  };
  Kind kind = Kind::Primary;
  std::vector<ip::Address> servers = {};  // of Default
  std::string domain = {};                // of Specific

  std::optional<std::vector<ip::Address>> fallback_servers() const;
  std::string to_text() const;     // "specific (corp.)"
  std::string_view label() const;  // in statistics: "specific"

  auto operator<=>(const DnsResolverOrigin&) const = default;
};

enum class DnsResolverPath : std::uint8_t {
  Lookup,  // a resolver and its cache
  Stub,    // no server
  Raw,     // the client's own message went upstream
};
std::string_view to_text(DnsResolverPath path);

struct DnsResponseStatus {
  enum class Kind : std::uint8_t { NoError, NxDomain, NoRecords, Timeout, ServFail, UnknownError };
  Kind kind = Kind::NoError;
  std::string reason = {};  // of ServFail

  std::string to_text() const;
  bool operator==(const DnsResponseStatus&) const = default;
};

struct LoggedQuery {
  std::string type;
  std::string name;
  bool operator==(const LoggedQuery&) const = default;
};

struct LoggedRecord {
  std::string type;
  std::string name;
  std::string data;
  bool operator==(const LoggedRecord&) const = default;
};

std::string rdata_to_string(const dns::Record& record);
LoggedRecord legible_trio(const dns::Record& record);

struct DnsLogEntry {
  DnsResolverOrigin origin;
  DnsResolverPath path = DnsResolverPath::Lookup;
  DnsResponseStatus status;
  std::chrono::nanoseconds duration{};  // since the query arrived
  LoggedQuery query;
  std::vector<LoggedRecord> answers;  // of the type that was asked for
  std::vector<LoggedRecord> authority;
  std::vector<LoggedRecord> additional;
  bool from_memory = false;  // no server was asked; in neither text

  static DnsLogEntry create(
      DnsResolverOrigin origin, DnsResolverPath path, LoggedQuery query,
      const std::expected<dns_resolver::Lookup, dns_resolver::NetError>& result,
      std::chrono::nanoseconds elapsed);

  std::string to_text() const;  // one line
  std::string to_json() const;
};

}  // namespace dns_log

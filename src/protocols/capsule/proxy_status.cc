/*
 * Extracts the edge's error from a Proxy-Status header. The whole value is parsed as a structured
 * list first, so a syntax error in any member fails the call. The first member whose item is the
 * edge's token is then read: its error parameter is required and must be a known token, while
 * rcode and details may be absent.
 */
#include "capsule/proxy_status.h"

#include <algorithm>

#include "capsule/structured_list.h"
#include "error/try.h"
#include "text/enum_table.h"

namespace capsule {
namespace {

using Kind = BareItem::Kind;

// The order must match ProxyErrorKind, since a position here is cast to the enumerator:
// "dns_error" is at 1, as is DnsError.
constexpr text::EnumTable<ProxyErrorKind> tokens{{
    "dns_timeout",
    "dns_error",
    "destination_not_found",
    "destination_unavailable",
    "destination_ip_prohibited",
    "destination_ip_unroutable",
    "source_addr_in_use",
    "source_addr_not_available",
    "connection_refused",
    "connection_terminated",
    "connection_timeout",
    "connection_read_timeout",
    "connection_write_timeout",
    "connection_limit_reached",
    "rate_limited",
    "http_response_incomplete",
    "tls_protocol_error",
    "tls_certificate_error",
    "http_request_error",
    "http_upgrade_failed",
    "http_request_denied",
    "proxy_internal_error",
    "proxy_loop_detected",
    "http_protocol_error",
}};

// Tells a missing parameter, which gives an empty optional, from one of the wrong type, which is
// an error.
error::Result<std::optional<std::string>> parameter(const ListMember& member, const char* key,
                                                    Kind kind) {
  auto found = member.parameters.find(key);
  if (found == member.parameters.end()) return std::nullopt;
  if (found->second.kind != kind) return std::unexpected("invalid item type");
  return found->second.text;
}

}  // namespace

std::string_view to_text(ProxyErrorKind kind) { return tokens[kind]; }

error::Result<ProxyStatus> parse_proxy_status_header(std::string_view value) {
  const std::vector<ListMember> members = TRY(parse_structured_list(value));
  auto edge = std::ranges::find_if(members, [](const ListMember& member) {
    // The kind matters: the same text in quotes is a string and does not match. The comparison
    // respects case.
    return member.item.kind == Kind::token && member.item.text == "Quorvane-Proxy";
  });
  if (edge == members.end())
    return std::unexpected("Quorvane-Proxy proxy status not found in proxy status header");

  const auto token = TRY(parameter(*edge, "error", Kind::token));
  if (!token) return std::unexpected("error parameter not found");
  ProxyStatus status;
  // The type of rcode is checked for every error, even where the value is dropped below.
  status.rcode = TRY(parameter(*edge, "rcode", Kind::string));
  status.details = TRY(parameter(*edge, "details", Kind::string));
  const auto* known = std::ranges::find(tokens, *token);
  if (known == tokens.end()) return std::unexpected("invalid proxy status error: " + *token);
  status.kind = static_cast<ProxyErrorKind>(known - tokens.begin());
  if (status.kind != ProxyErrorKind::DnsError) status.rcode.reset();
  return status;
}

}  // namespace capsule

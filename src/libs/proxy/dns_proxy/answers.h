// Builds the proxy's responses to its clients.

#pragma once

#include "dns/message.h"
#include "dns_resolver/lookup.h"
#include "dns_resolver/net_error.h"

namespace dns_proxy {

// Whether a client asks for the records of DNSSEC (DO), and whether it understands AD.
struct DnssecFlags {
  explicit DnssecFlags(const dns::Message& request)
      : dnssec_ok(request.edns && request.edns->dnssec_ok),
        authentic_data(request.header.authentic_data) {}

  bool any() const { return dnssec_ok || authentic_data; }
  static std::string_view text_of(bool flag) { return flag ? "enabled" : "disabled"; }

  bool dnssec_ok;
  bool authentic_data;
};

// The text of the fixed message with which the fallback rules refuse a query.
inline constexpr std::string_view refusal_text = "Refused";

// ---- The answer to `request`, which each repeats as it came ----

dns::Message response_from_success(const dns::Message& request, dns_resolver::Lookup lookup);
// Forwards the upstream's response.
dns::Message response_from_dns_response(const dns::Message& request, dns::Message upstream);
// With an Extended DNS Error for clients that speak EDNS. Logs the errors that are worth it.
dns::Message response_from_failure(const dns::Message& request,
                                   const dns_resolver::NetError& error);

// ---- Between responses and lookups ----

dns::Message response_from_no_records(const dns_resolver::NoRecords& negative);
// The requested records and aliases; may be empty.
dns_resolver::Lookup lookup_from_raw_response(const dns::Question& question,
                                              const dns::Message& response);

}  // namespace dns_proxy

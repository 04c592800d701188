#pragma once

#include <optional>

#include "dns_log/entry.h"
#include "dns_resolver/resolver.h"

namespace dns_proxy {

// How a query was resolved, by the primary upstream or by a fallback rule.
struct FallbackOutcome {
  dns_log::DnsResolverOrigin origin;
  dns_log::DnsResolverPath path;
  dns_resolver::Result<dns_resolver::Lookup> result;
  // On the raw path: what the client gets. The result then serves logs and the answer hook only.
  std::optional<dns::Message> raw_response = {};
};

// A request that sets DO or AD goes upstream as it is, since the cache keeps nothing of DNSSEC.
// Others are looked up. Resolver and request, which has one question, outlive the task.
async::Task<FallbackOutcome> resolve_with_raw_fallback(const dns_resolver::Resolver* resolver,
                                                       const dns::Message* request,
                                                       dns_log::DnsResolverOrigin origin);

}  // namespace dns_proxy

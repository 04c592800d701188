// Whether names resolve, and whether the local DNS proxy is what resolves them. All fail with
// TraceFailed::Dns, and tell the log why.

#pragma once

#include <span>

#include "async/lookup.h"
#include "connectivity_check/trace.h"

namespace connectivity_check {

// Asks the system's resolver, and again each second beside the lookups that still wait: one that
// went out just before the resolvers changed may never be answered. The first address wins.
async::Task<Checked<std::vector<ip::Address>>> check_dns(
    std::string host, async::Duration timeout, async::HostLookup lookup = async::lookup_host);

// The same for the host of the connectivity checks.
async::Task<Checked<>> check_dns_trace();

// Whether the addresses are exactly the proxy's answer for its own name.
Checked<> validate_vayl_svc_canary_response(std::span<const ip::Address> addresses);

// Checks that the system sends its queries to the proxy.
async::Task<Checked<>> dns_proxy_in_place();
// Asks the proxy directly for an ordinary name.
async::Task<Checked<>> dns_proxy_can_resolve();
// Both checks, in this order.
async::Task<Checked<>> verify_dns_proxy();

}  // namespace connectivity_check

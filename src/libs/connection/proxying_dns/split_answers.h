// Implements split tunnelling by host name: an answer is returned only when its addresses are
// routed.

#pragma once

#include <memory>
#include <vector>

#include "dns_proxy/proxy.h"
#include "split_tunnel/dns_tracker.h"
#include "split_tunnel/update_coordinator.h"

namespace proxying_dns {

// The names that the question leads to, within 16 steps, with their addresses. A server could else
// have any address routed, by adding it as one of a listed host. For the same reason names that it
// does not speak for are left out. A hotel's resolver may answer for printer.lan:
//
//   printer.lan    CNAME  bank.example
//   bank.example   A      10.0.0.9       the address counts for printer.lan alone
//   intranet.corp  A      10.0.0.8       left out: nothing has led there
std::vector<split_tunnel::AnsweredHost> hosts_to_check(const dns_resolver::Lookup& lookup,
                                                       const dns_proxy::SpeaksFor& speaks_for);

dns_proxy::AnswerHook split_tunnel_hook(
    std::shared_ptr<split_tunnel::DnsSplitTracker> tracker,
    std::shared_ptr<const split_tunnel::SplitUpdateCoordinator> coordinator);

}  // namespace proxying_dns

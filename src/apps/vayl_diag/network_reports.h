#pragma once

#include <string>
#include <vector>

#include "async/task.h"
#include "managed_networks/alternate_network.h"

namespace vayl_diag {

// Checks each managed network once, as "alternate-networks-check.txt" tells it.
async::Task<std::string> get_alternate_networks_check_report(
    std::vector<managed_networks::AlternateNetwork> networks);

// The result of each captive portal detection in this network: "captive-portal-detections.txt".
async::Task<std::string> get_captive_portal_detection_report();

// Whether the system resolves a name that the client's DNS proxy knows: "dns-check.txt".
async::Task<std::string> dns_resolver_check();

}  // namespace vayl_diag

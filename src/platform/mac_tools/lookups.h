// The contents of the system's own stores, as texts for people.

#pragma once

#include <string>

namespace mac_tools {

// Keys of the configuration store: all, those of the resolver, and those of addresses and routes.
std::string all_keys();
std::string resolver_keys();
std::string address_keys();

std::string wifi_networks();
std::string dhcp_leases();  // of all interfaces

std::string vpn_configurations();
std::string system_extensions();  // and the configurations

}  // namespace mac_tools

#pragma once

#include "network_info/dynamic_store.h"

namespace network_info {

// The name of the network that a Wi-Fi device has joined: as the system tells it, or else as the
// DHCP lease for `address` has it. Empty when neither does.
std::string wifi_name(const DynamicStore& store, const InterfaceName& device,
                      const ip::Address& address);

}  // namespace network_info

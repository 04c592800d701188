// Network services and addresses that the daemon adds to the system. All functions block.

#pragma once

#include <span>
#include <string>

#include "error/io_error.h"
#include "ip/address.h"

namespace network_info {

inline constexpr const char* own_service_id = "QuorvaneVayl";

// The network service for a tunnel that the daemon runs itself. It never becomes the primary one.
// What was written before a failure stays.
error::IoResult<> create_service(const std::string& tunnel_name, const ip::Address& v4_addr,
                                 const ip::Address& v6_addr, std::span<const ip::Address> dns);
// Succeeds if the service does not exist.
error::IoResult<> destroy_service();

// Addresses on the loopback interface, for the DNS proxy to listen on.
error::IoResult<> set_localhost_alias(const ip::Address& address);
error::IoResult<> unset_localhost_alias(const ip::Address& address);

}  // namespace network_info

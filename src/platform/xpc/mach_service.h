// Services that processes find by name. Nothing here waits: the sockets do not block.

#pragma once

#include <string>

#include "platform/descriptor.h"

namespace xpc {

// std::errc::address_in_use while another process listens under that name.
platform::Result<platform::Descriptor> listen_as(const std::string& service);
platform::Result<platform::Descriptor> accept_peer(int listener);
platform::Result<platform::Descriptor> connect_to(const std::string& service);

}  // namespace xpc

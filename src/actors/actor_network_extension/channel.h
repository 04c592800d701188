#pragma once

#include <expected>
#include <functional>
#include <memory>

#include "extension_channel/messages.h"
#include "xpc_connection/connection.h"

namespace actor_network_extension {

enum class PacketTunnelLifecycleError { ConnectionFailed, PeerRequirementFailed, NotEstablished };
std::string_view to_text(PacketTunnelLifecycleError error);

// Receives the reply, or nothing if the connection breaks first.
using PendingReply = async::OneshotReceiver<xpc::Dictionary>;

// One connection to the extension, which ends with this. Sending never waits.
class Channel {
 public:
  virtual ~Channel() = default;

  virtual void send(const extension_channel::Request& message) = 0;
  virtual PendingReply request(const extension_channel::Request& message) = 0;
  virtual async::Task<xpc_connection::Event> next_event() = 0;  // safe to drop
};

using OpenedChannel = std::expected<std::unique_ptr<Channel>, PacketTunnelLifecycleError>;
using OpenChannel = std::function<OpenedChannel()>;

// Connects to the Mach service of the installed extension, and accepts only a peer with its
// signature.
OpenedChannel open_xpc_channel();

}  // namespace actor_network_extension

#include "actor_network_extension/channel.h"

#include "events/log.h"
#include "extension_channel/service.h"
#include "product/signatures.h"

namespace actor_network_extension {

namespace {

class XpcChannel final : public Channel {
 public:
  explicit XpcChannel(xpc_connection::Connection connection) : connection_(std::move(connection)) {}

  void send(const extension_channel::Request& message) override {
    connection_.send(extension_channel::encode_request(message));
  }
  PendingReply request(const extension_channel::Request& message) override {
    return connection_.request(extension_channel::encode_request(message));
  }
  async::Task<xpc_connection::Event> next_event() override {
    co_return (co_await connection_.next_event()).value_or(xpc_connection::Invalidated{});
  }

 private:
  xpc_connection::Connection connection_;
};

}  // namespace

std::string_view to_text(PacketTunnelLifecycleError error) {
  switch (error) {
    case PacketTunnelLifecycleError::ConnectionFailed:
      return "failed to create packet tunnel XPC connection";
    case PacketTunnelLifecycleError::PeerRequirementFailed:
      return "packet tunnel provider failed the peer code-signing requirement";
    case PacketTunnelLifecycleError::NotEstablished:
      break;
  }
  return "packet tunnel XPC connection is not established";
}

OpenedChannel open_xpc_channel() {
  auto service = extension_channel::mach_service_name();
  if (!service) {
    LOG_ERROR("Failed to resolve packet tunnel Mach service name").with("error", service.error());
    return std::unexpected(PacketTunnelLifecycleError::ConnectionFailed);
  }
  auto requirement = platform::parse_requirement(product::extension_requirement);
  if (!requirement) {
    LOG_ERROR("Packet tunnel provider failed the peer code-signing requirement");
    return std::unexpected(PacketTunnelLifecycleError::PeerRequirementFailed);
  }
  LOG_INFO("Established packet tunnel XPC connection").with("mach_service", *service);
  return std::make_unique<XpcChannel>(
      xpc_connection::Connection::to_service(*service, *requirement));
}

}  // namespace actor_network_extension

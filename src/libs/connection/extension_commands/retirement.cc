/*
 * Sends the two retirement messages to the network-extension actor. One asks for a retirement and
 * goes no further than the bus; the other carries a oneshot sender and waits for its completion
 * within a limit.
 */
#include "extension_commands/retirement.h"

#include "bus/send.h"
#include "events/log.h"
#include "record/describe.h"

namespace extension_commands {

DESCRIBE_ENUMERATION(UnsettledRetirement) {
  enumeration.value<UnsettledRetirement::Dropped>("Dropped");
  enumeration.value<UnsettledRetirement::TimedOut>("TimedOut");
}

async::Task<> retire_packet_tunnel() {
  if (!co_await bus::send(RetirePacketTunnel{})) LOG_DEBUG("Failed to retire the packet tunnel");
}

async::Task<std::expected<void, UnsettledRetirement>> await_packet_tunnel_retirement(
    async::Duration limit) {
  auto [sender, receiver] = async::oneshot<Retired>();
  co_await bus::send(AwaitPacketTunnelRetirement{std::move(sender)});
  auto answer = co_await async::timeout(limit, receiver.receive());
  // An empty outer result is the elapsed limit; an empty inner one means the sender was destroyed
  // without an answer.
  if (!answer) co_return std::unexpected(UnsettledRetirement::TimedOut);
  if (!*answer) co_return std::unexpected(UnsettledRetirement::Dropped);
  co_return {};
}

}  // namespace extension_commands

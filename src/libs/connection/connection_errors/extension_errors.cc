/*
 * Renders the extension's errors as nested debug text, where a level adds its detail only for the
 * kind that uses it. A Connect error around PacketTunnelCannotStart with a default failure reads
 * "Connect(PacketTunnelCannotStart(Failed))".
 */
#include "connection_errors/extension_errors.h"

#include "text/enum_table.h"

namespace connection_errors {

std::string PacketTunnelStartFailure::to_debug() const {
  if (kind == SetupRequired) return "SetupRequired(" + daemon_status::to_debug(setup) + ")";
  return kind == AwaitingSystem ? "AwaitingSystem" : "Failed";
}

std::string NetworkExtensionConnectError::to_debug() const {
  // Indexed by kind, so the names keep the order of the enumerators.
  constexpr text::EnumTable<Kind> names{
      {"EdgeConnectTimedOut", "DeadlineElapsed", "PacketTunnelCannotStart", "EdgeConnectFailed",
       "DataPlaneSetupFailed", "TunnelInterfaceMissing", "ProviderDisconnected", "Unreachable",
       "InvalidConnectPayload", "VnetRejected"}};
  std::string name(names[kind]);
  return kind == PacketTunnelCannotStart ? name + "(" + failure.to_debug() + ")" : name;
}

std::string NetworkExtensionStartupError::to_debug() const {
  if (kind == Connect) return "Connect(" + connect.to_debug() + ")";
  return kind == DataPlaneLost ? "DataPlaneLost" : "InvalidConnectPayload";
}

}  // namespace connection_errors

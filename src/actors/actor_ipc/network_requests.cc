// The Mac's network and its power state.

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/interface_state.h"
#include "actor_ipc/topics.h"
#include "async/blocking.h"
#include "async/join.h"
#include "error/try.h"
#include "events/log.h"
#include "managed_networks/messages.h"
#include "network_info/messages.h"
#include "network_info/tunnel_interface.h"

namespace actor_ipc {
namespace {

Task<Outcome<std::string>> get_network_info(request::GetNetworkInfo, Call) {
  auto [info, tunnel] = co_await async::join(
      ask_actor(network_info::GetNetworkInfo{}),
      async::blocking([] { return network_info::VaylTunnelInterface::find(); }));
  auto addresses = tunnel ? tunnel->addresses : network_info::TunnelInterfaceAddresses();
  co_return record::to_json(
      network_info::NetworkInfoReply{CO_TRY(std::move(info)), addresses.v4, addresses.v6});
}

// Empty when the device is on none.
Task<Outcome<std::string>> get_alternate_network(request::GetAlternateNetwork, Call) {
  co_return CO_TRY(co_await ask_actor(managed_networks::GetAlternateNetwork{})).value_or("");
}

// Cuts off everybody who uses this computer, so users may only do it to the Wi-Fi of the computer
// at which they sit. It comes on again when the program that has switched it off goes.
Task<Outcome<>> set_interface_state(request::SetInterfaceState request, Call call) {
  const auto& [name, state] = request.value;
  if (!call.is_at_mac()) co_return std::unexpected(IpcStatus::NotAuthorized);
  const auto allowed = call.is_root() ? Interfaces::all : Interfaces::wifi;
  const bool is_for_now = state == vayl_ipc::InterfaceState::Down && !call.is_root();
  auto switched = co_await (
      is_for_now ? switch_off_for_now(name, allowed)
                 : set_interface_enabled(name, state == vayl_ipc::InterfaceState::Up, allowed));
  if (switched) co_return {};
  LOG_ERROR("Failed to set interface state").with("error", switched.error());
  co_return std::unexpected(IpcStatus::FailedToSetInterfaceState);
}

Task<Outcome<>> inject_power_event(request::InjectPowerEvent request, Call) {
  co_await bus::send_update(network_info::PowerStatusChanged{request.value});
  co_return {};
}

}  // namespace

void add_network_requests(Dispatcher& dispatcher) {
  using namespace request;
  dispatcher.on<GetNetworkInfo>(get_network_info);
  dispatcher.on<GetAlternateNetwork>(get_alternate_network);
  dispatcher.on<SetInterfaceState>(set_interface_state);
  dispatcher.on<GetPowerState>(
      [](auto, const Call&) { return ask_actor(network_info::GetPowerState{}); });
  dispatcher.on<InjectPowerEvent>(inject_power_event);
}

}  // namespace actor_ipc

/*
 * Passes the engine's events to the provider's C functions and lets a caller wait until those
 * functions have returned. Every notify call goes through deliver, which notes the calling thread
 * in in_flight_ for as long as the function runs. wait_for_deliveries closes the gate and then
 * watches that set.
 */
#include "vayl_packet_tunnel/callbacks.h"

namespace vayl_packet_tunnel {

using namespace packet_tunnel_types;

CallbackState::~CallbackState() {
  if (table_.release) table_.release(table_.context);
}

template <class... Arguments>
void CallbackState::deliver(void (*function)(void*, Arguments...), Arguments... arguments) {
  // The gate is checked and the thread entered under one lock, so wait_for_deliveries either sees
  // this delivery or has already stopped it.
  std::unique_lock lock(mutex_);
  if (!accepting_ || !function) return;
  auto delivery = in_flight_.insert(std::this_thread::get_id());
  lock.unlock();
  function(table_.context, arguments...);
  lock.lock();
  in_flight_.erase(delivery);
  deliveries_done_.notify_all();
}

// States other than these four are passed over without an event.
void CallbackState::notify_state_change(const ProviderState& state) {
  if (std::holds_alternative<Connecting>(state)) {
    deliver(table_.on_connecting);
  } else if (const auto* connected = std::get_if<Connected>(&state)) {
    deliver(table_.on_connected, connected->via, connected->tunnel_interface,
            PacketTunnelAddr::from_ip(connected->source_ip),
            PacketTunnelAddr::from_socket_addr(connected->peer_addr));
  } else if (std::holds_alternative<Disconnected>(state)) {
    deliver(table_.on_disconnected);
  } else if (const auto* failed = std::get_if<Failed>(&state)) {
    deliver(table_.on_failed, failed->reason);
  }
}

void CallbackState::notify_source_address(const ip::Address& source) {
  deliver(table_.on_source_address, PacketTunnelAddr::from_ip(source));
}

void CallbackState::notify(PacketTunnelJsonSink PacketTunnelCallbacks::* slot,
                           std::string_view document) {
  deliver(table_.*slot, reinterpret_cast<const std::uint8_t*>(document.data()), document.size());
}

void CallbackState::wait_for_deliveries() {
  std::unique_lock lock(mutex_);
  accepting_ = false;
  // The caller's own entries do not count, or a call from within a callback would wait for itself.
  // With threads A, A and B in flight and A calling, 3 differs from 2 and it waits; once B has
  // left, 2 equals 2.
  deliveries_done_.wait(
      lock, [this] { return in_flight_.size() == in_flight_.count(std::this_thread::get_id()); });
}

}  // namespace vayl_packet_tunnel

#pragma once

#include <condition_variable>
#include <mutex>
#include <set>
#include <thread>

#include "packet_tunnel_types/provider_state.h"
#include "vayl_packet_tunnel/engine.h"

namespace vayl_packet_tunnel {

// The provider's table, for one lifecycle; its context is released when this goes. Any thread may
// notify. No lock is held while the provider's functions run.
class CallbackState {
 public:
  explicit CallbackState(const PacketTunnelCallbacks& table) : table_(table) {}
  CallbackState(const CallbackState&) = delete;
  ~CallbackState();

  void notify_state_change(const packet_tunnel_types::ProviderState& state);
  void notify_source_address(const ip::Address& source);
  // `slot` is on_stats, on_connection_id or on_connection_status.
  void notify(PacketTunnelJsonSink PacketTunnelCallbacks::* slot, std::string_view document);

  // Drops all later events, and returns when no other thread is still delivering one.
  void wait_for_deliveries();

 private:
  template <class... Arguments>
  void deliver(void (*function)(void*, Arguments...), Arguments... arguments);

  const PacketTunnelCallbacks table_;
  std::mutex mutex_;
  bool accepting_ = true;
  std::multiset<std::thread::id> in_flight_;
  std::condition_variable deliveries_done_;
};

}  // namespace vayl_packet_tunnel

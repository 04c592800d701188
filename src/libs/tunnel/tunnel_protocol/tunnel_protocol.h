// An established connection to the edge, whichever protocol it speaks: what the packet loop needs.
//
// A tunnel has one thread. It is connected there, its protocol's own tasks run there, and so does
// the packet loop; none of them locks. Tasks that do not wait for a packet's sake belong elsewhere.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "async/task.h"
#include "async/time.h"
#include "edge/location.h"
#include "ip/socket_address.h"
#include "tunnel_protocol/errors.h"
#include "vayl_stats/vayl_stats.h"

namespace tunnel_protocol {

// The packet sizes that the loop accepts in each direction, in bytes.
inline constexpr std::size_t smallest_packet = 16;
inline constexpr std::size_t largest_packet = 2016;

// Takes the packets that come from the edge, where they lie.
class PacketSink {
 public:
  // The packet may be changed in place, and stays where it is until the batch ends. One of a size
  // out of bounds is counted and dropped.
  virtual void deliver(std::span<std::uint8_t> packet) = 0;
  // Hands them to the device. Called before the protocol waits, or uses their memory again.
  virtual void end_batch() = 0;
  // For protocols that want to know before they decrypt. Counts what it refuses.
  virtual bool admits_size(std::size_t size) = 0;

 protected:
  ~PacketSink() = default;
};

enum class ConnectionLogState : std::uint8_t { Disabled, Enabled };

class TunnelProtocol {
 public:
  virtual ~TunnelProtocol() = default;

  // ---- To the edge: packets are gathered, and flushed together ----

  // retry: a handshake went in the packet's place, or the protocol drops packets. One that is
  // refused twice is lost.
  enum class Encapsulated : std::uint8_t { taken, retry };

  // Whether the largest packet can be given before a flush. It is also true while the protocol
  // drops packets because the network carries less than is sent.
  virtual bool has_room() = 0;
  // Only when it has room. The packet is not needed afterwards.
  virtual Result<Encapsulated> encapsulate(std::span<const std::uint8_t> packet) = 0;
  // Sends what is gathered, and completes when has_room() is true again: this is the back-pressure.
  virtual async::Task<Result<>> flush() = 0;

  // ---- From the edge ----

  // Delivers until it fails or is dropped, and not afterwards; yields between batches. It runs
  // beside the calls above. Its error says whether the connection may be made anew.
  virtual async::Task<TunnelConnectionError> receive(PacketSink* sink) = 0;

  // ---- Timers ----

  virtual std::optional<async::Duration> tick_period() const { return std::nullopt; }
  virtual async::Task<Result<>> tick() { co_return {}; }

  // ---- What it knows ----

  virtual std::string_view name() const = 0;  // in logs: "wireguard", "H2", "masque"
  virtual Result<ip::SocketAddress> local_address() = 0;
  virtual std::optional<edge::MetalInfo> metal_info() const { return std::nullopt; }
  virtual std::optional<std::string> connection_id() const { return std::nullopt; }
  virtual async::Task<Result<vayl_stats::TunnelConnectionStats>> stats() = 0;
  virtual async::Task<std::optional<std::size_t>> pmtu() { co_return std::nullopt; }

  // ---- Switches, which do nothing where there is nothing to switch ----

  virtual async::Task<ConnectionLogState> enable_connection_logging(
      [[maybe_unused]] std::string directory) {
    co_return ConnectionLogState::Enabled;
  }
  virtual async::Task<ConnectionLogState> disable_connection_logging() {
    co_return ConnectionLogState::Disabled;
  }
  virtual async::Task<bool> flush_connection_logging() { co_return true; }
  virtual void enable_frequent_connection_stats() {}
  virtual void disable_frequent_connection_stats() {}
};

}  // namespace tunnel_protocol

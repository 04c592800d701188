#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "corvel/connection.h"
#include "corvel/connection_ids.h"
#include "corvel/datagram_queue.h"
#include "corvel/handshake.h"
#include "corvel/key_phases.h"
#include "corvel/packet_numbers.h"
#include "corvel/packet_space.h"
#include "corvel/path_map.h"
#include "corvel/trace.h"
#include "corvel_streams/streams.h"

namespace corvel {

namespace frame = corvel_wire::frame;
namespace sent = corvel_recovery::sent;
using corvel_recovery::never;
using corvel_wire::Frame;

inline constexpr const char* log_target = "corvel";

// RFC 9000 section 20.1.
inline constexpr std::uint64_t application_error = 0x0c;
inline constexpr std::uint64_t aead_limit_reached = 0x0f;

// The parts of a connection, and the steps that concern several of them. Those who work on it:
//
//   connection.cc   the application's calls
//   receiver.h      packets that arrive; frame_handler.h, their frames
//   sender.h        packets that leave; payload.h, their frames
//   outcome.h       frames that were acknowledged or lost
//   timers.h        the time
//
// The parts point at each other, so it stays where it is made.
struct ConnectionState {
  ConnectionState(const Config& with_config, bool as_server, const ConnectionId& scid,
                  const ip::SocketAddress& local, const ip::SocketAddress& peer);
  static ConnectionState& of(Connection& connection) { return *connection.state_; }

  // ---- The handshake ----

  Result<> install_initial_keys(Bytes first_dcid);
  Result<> announce_local_params() { return tls.set_transport_params(local_params, version); }
  Result<> advance_handshake();
  void apply_peer_params(TransportParams params);
  void drop_epoch(Epoch epoch);
  corvel_recovery::HandshakeStatus handshake_status() const {
    return {spaces[Epoch::Handshake].open && spaces[Epoch::Handshake].seal,
            address_validated_by_peer, handshake_confirmed};
  }
  Result<> initiate_key_update();
  void on_keys_updated(bool by_peer);

  // ---- Paths and sizes ----

  const ConnectionId& source_id() const;
  const ConnectionId& destination_id() const;
  void set_active_path(Path& path);
  bool give_destination_id(Path& path);  // one that no other path uses, if there is one
  std::size_t max_send_udp_payload_size() const;
  std::optional<std::size_t> dgram_max_writable_len() const;
  void update_tx_cap();
  // Whether the application, and not the path, decides how much is sent.
  bool is_app_limited(const Path& path) const;
  void count(Path& path, std::uint64_t Traffic::* counter, std::uint64_t amount = 1) {
    path.traffic.*counter += amount;
    stats.*counter += amount;
  }

  // ---- The end ----

  bool is_ending() const { return closed || draining_timer != never || local_error; }
  Result<> close(ConnectionError error);
  void start_draining();
  void mark_closed();
  void restart_idle_timer();
  void set_trace(std::unique_ptr<Trace> to);

  const Config config;
  const bool is_server;
  const std::string trace_id;
  std::uint32_t version;
  Instant now;

  corvel_streams::BlockPool blocks;
  PacketSpaces spaces;
  KeyPhases key_phases{spaces[Epoch::Application]};
  PacketNumbers packet_numbers;
  Handshake tls;
  TransportParams local_params;
  TransportParams peer_params;  // the defaults, or those of a resumed session, until they arrive
  bool has_peer_params = false;

  // How far the handshake has come.
  bool has_initial_keys = false;  // or has had
  bool version_negotiated = false;
  bool peer_id_known = false;
  bool address_validated_by_peer;
  bool established = false;
  bool handshake_confirmed = false;
  bool handshake_done_owed = false;
  bool handshake_done_acked = false;
  std::optional<ConnectionId> original_dcid;  // a client's, to check the server's parameters
  std::optional<ConnectionId> retry_scid;
  std::vector<std::uint8_t> retry_token;
  struct HeldPacket {
    std::vector<std::uint8_t> bytes;
    RecvInfo info;
  };
  std::vector<HeldPacket> early_packets;  // 0-RTT that came before its key

  SourceIds source_ids;
  DestinationIds destination_ids;
  PathMap paths;

  corvel_streams::Streams streams;
  std::uint64_t last_tx_data = 0;  // when there was last nothing to send
  DatagramQueue datagrams_out;
  DatagramQueue datagrams_in;
  DatagramReceiver* datagram_receiver = nullptr;
  bool is_datagrams_turn = true;  // they and the streams take turns

  Instant idle_timer = never;
  bool ack_eliciting_sent = false;  // since the last packet arrived
  Instant draining_timer = never;
  std::optional<ConnectionError> local_error;
  std::optional<ConnectionError> peer_error;
  bool closed = false;
  bool timed_out = false;

  Statistics stats;
  std::unique_ptr<Trace> trace;

  // Scratch lists for the packet at hand, kept for their memory.
  std::vector<corvel_wire::Range> ack_ranges;
  std::vector<corvel_recovery::SentFrame> sent_frames;
  corvel_recovery::Outcome outcome;

 private:
  Result<> check_peer_params(const TransportParams& params) const;
  void on_established();
};

}  // namespace corvel

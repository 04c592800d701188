// The packet-tunnel engine, as the provider in the same process drives it: init, start once, the
// requests at any time, destroy. The engine keeps one lifecycle; an init replaces the one before.
//
// Any thread may call, also several at once and from within a callback. Documents are JSON without
// a terminator, and valid only during the call that hands them over.

#pragma once

#include <cstddef>
#include <cstdint>

#include "packet_tunnel_types/addresses.h"
#include "packet_tunnel_types/wire_values.h"

namespace vayl_packet_tunnel {

enum class FfiResult : std::int32_t {
  Success = 0,
  InvalidParameter = -1,  // also a document that does not read
  ConfigError = -2,       // one that reads, and cannot be used
  NotInitialized = -3,    // the handle is not that of the live lifecycle
  AlreadyRunning = -4,
  NoStagedUpdate = -5,
  UpdateAlreadyStaged = -6,
  InternalError = -7,
  NoTunnelInterface = -8,
};

using PacketTunnelHandle = std::uint64_t;  // never 0

extern "C" {

using PacketTunnelJsonSink = void (*)(void* context, const std::uint8_t* bytes, std::size_t length);
using PacketTunnelFlushCompletion = void (*)(void* context, bool flushed);
using PacketTunnelDestroyCompletion = void (*)(void* context,
                                               packet_tunnel_types::DataPlaneRelease data_plane);

// Any may be null. They are called on the engine's thread or the caller's, and must return. A run
// reports on_connecting first, and on_disconnected or on_failed last.
struct PacketTunnelCallbacks {
  void* context;
  void (*on_connecting)(void* context);
  void (*on_connected)(void* context, packet_tunnel_types::TunnelSocketProtocol via,
                       packet_tunnel_types::PacketTunnelInterface tunnel_interface,
                       packet_tunnel_types::PacketTunnelAddr source_ip,
                       packet_tunnel_types::PacketTunnelAddr peer_addr);
  void (*on_source_address)(void* context, packet_tunnel_types::PacketTunnelAddr source_ip);
  void (*on_disconnected)(void* context);
  void (*on_failed)(void* context, packet_tunnel_types::PacketTunnelFailureReason reason);
  PacketTunnelJsonSink on_stats;
  PacketTunnelJsonSink on_connection_id;
  PacketTunnelJsonSink on_connection_status;
  void (*release)(void* context);  // once, after all others; also when init refuses the call
};

FfiResult vayl_packet_tunnel_init(const std::uint8_t* registration, std::size_t length,
                                  const PacketTunnelCallbacks* callbacks,
                                  PacketTunnelHandle* handle);
// Connects once, and carries the packets of that device, which must be open in this process.
FfiResult vayl_packet_tunnel_start(PacketTunnelHandle handle,
                                   packet_tunnel_types::PacketTunnelInterface interface);
// No event is delivered after it has returned. The completion is called once, also for a stale
// handle.
FfiResult vayl_packet_tunnel_destroy(PacketTunnelHandle handle,
                                     PacketTunnelDestroyCompletion completion, void* context);

// The completion is called once, if the result is Success.
FfiResult vayl_packet_tunnel_flush_qlog(PacketTunnelHandle handle,
                                        PacketTunnelFlushCompletion completion, void* context);
// The next two calls are lost while the tunnel is not connected.
FfiResult vayl_packet_tunnel_set_qlog_enabled(PacketTunnelHandle handle, bool enabled);
FfiResult vayl_packet_tunnel_set_stats_cadence(PacketTunnelHandle handle,
                                               packet_tunnel_types::StatsCadence cadence);
// For the whole process, until the next init.
FfiResult vayl_packet_tunnel_set_dynamic_timeouts(const std::uint8_t* timeouts, std::size_t length);

// The sink is called before they return. An update may change routes and DNS; it stays staged until
// the provider says what the system has made of it.
FfiResult vayl_packet_tunnel_network_settings_json(PacketTunnelHandle handle,
                                                   PacketTunnelJsonSink sink, void* context);
FfiResult vayl_packet_tunnel_begin_network_settings_update(PacketTunnelHandle handle,
                                                           const std::uint8_t* registration,
                                                           std::size_t length,
                                                           PacketTunnelJsonSink sink,
                                                           void* context);
FfiResult vayl_packet_tunnel_commit_network_settings_update(PacketTunnelHandle handle);
FfiResult vayl_packet_tunnel_discard_network_settings_update(PacketTunnelHandle handle);

}  // extern "C"

}  // namespace vayl_packet_tunnel

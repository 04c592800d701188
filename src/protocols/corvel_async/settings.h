// The settings with which a connection is made.

#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "corvel/config.h"
#include "error/error.h"
#include "ip/socket_address.h"
#include "qlog/sink.h"

namespace corvel_async {

using corvel::Duration;
using corvel::Instant;

// corvel::Config explains those that it shares.
struct QuicSettings {
  std::vector<std::string> alpn = {"h3"};
  bool verify_peer = false;  // with the system's trust store; a hook's context verifies as it likes
  bool enable_early_data = false;
  std::optional<Duration> handshake_timeout;
  std::optional<Duration> max_idle_timeout = std::chrono::seconds(56);

  std::size_t max_recv_udp_payload_size = 1350;
  std::size_t max_send_udp_payload_size = 1350;
  bool enable_pmtud = false;
  std::optional<Duration> pmtud_search_interval;  // zero counts as none
  std::uint8_t pmtud_max_probes = 3;

  std::uint64_t initial_max_data = 10'000'000;
  std::uint64_t initial_max_stream_data_bidi_local = 1'000'000;
  std::uint64_t initial_max_stream_data_bidi_remote = 1'000'000;
  std::uint64_t initial_max_stream_data_uni = 1'000'000;
  std::uint64_t initial_max_streams_bidi = 100;
  std::uint64_t initial_max_streams_uni = 100;
  std::uint64_t max_connection_window = 24 << 20;
  std::uint64_t max_stream_window = 16 << 20;
  bool respond_to_data_blocked = false;
  bool send_streams_blocked = false;

  bool enable_dgram = true;
  std::size_t dgram_recv_max_queue_len = 65536;
  std::size_t dgram_send_max_queue_len = 65536;

  std::string cc_algorithm = "cubic";
  std::size_t initial_congestion_window_packets = 10;
  bool enable_hystart = true;
  bool enable_pacing = false;
  std::optional<std::uint64_t> max_pacing_rate;  // Mbit/s
  bool enable_relaxed_loss_threshold = false;
  double send_capacity_multiplier = 1.0;
  std::uint64_t ack_delay_exponent = 3;
  std::uint64_t max_ack_delay = 25;  // milliseconds

  std::uint64_t active_connection_id_limit = 2;
  bool disable_active_migration = true;
  std::size_t path_challenge_recv_max_queue_len = 3;
  std::size_t amplification_factor = 3;
  std::optional<corvel::StatelessResetKey> stateless_reset_key;

  bool grease = true;
  std::optional<std::uint64_t> unrecognized_transport_params_capacity;
  std::optional<std::string> keylog_file;  // only earns a warning: keys are never written
  std::optional<std::string>
      qlog_dir;  // for a trace of each connection, unless the hook has a sink
  bool enable_expensive_packet_count_metrics = false;
};

struct QlogSinkRequest {
  ip::SocketAddress local_addr;
  ip::SocketAddress peer_addr;
  std::string id;  // the source connection id
  bool is_server = false;
};

// Asked once for each connection, by the task that connects.
class ConnectionHook {
 public:
  virtual ~ConnectionHook() = default;

  // Null for the library's own context. A failure ends the attempt: falling back would connect
  // without the checks that the hook wanted.
  virtual error::Result<std::shared_ptr<ssl_ctx_st>> create_custom_ssl_context_builder() {
    return nullptr;
  }
  virtual std::unique_ptr<qlog::QlogSink> create_qlog_sink(const QlogSinkRequest&) {
    return nullptr;
  }
};

// PEM files.
struct TlsCertificatePaths {
  std::string cert;
  std::string private_key;
};

struct ConnectionParams {
  QuicSettings settings;
  std::shared_ptr<ConnectionHook> hook;
  std::optional<TlsCertificatePaths> tls_cert;  // unless the hook has a context
  std::vector<std::uint8_t> session;            // to resume: corvel::Connection::session()
  std::optional<corvel::ConnectionId> dcid;     // for the first Initial packet
};

error::Result<corvel::Config> make_config(const ConnectionParams& params);

}  // namespace corvel_async

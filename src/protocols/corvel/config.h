#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/vocabulary.h"

struct ssl_ctx_st;

namespace corvel {

// The configuration of connections. Each of them keeps a copy, so later changes do not reach it;
// only the TLS context is shared, by copies and connections alike.
class Config {
 public:
  // With a TLS context of its own that knows the system's trust store. Besides 1, `version` may be
  // a reserved one, which makes servers negotiate.
  static Result<Config> create(std::uint32_t version = protocol_version);
  // Around a context that the caller has prepared, and of which it takes a reference of its own.
  // Peers are verified as that context says.
  static Result<Config> with_boring_ssl_ctx_builder(std::uint32_t version, ssl_ctx_st* context);

  // ---- TLS ----

  Result<> set_application_protos(std::vector<std::string> protocols);  // best first
  Result<> load_cert_chain_from_pem_file(const std::string& path);
  Result<> load_priv_key_from_pem_file(const std::string& path);
  void verify_peer(bool verify);
  void enable_early_data();

  // ---- Transport parameters. Values are cut to what the wire can carry. ----

  void set_max_idle_timeout(std::uint64_t milliseconds);
  void set_max_recv_udp_payload_size(std::uint64_t size);
  void set_initial_max_data(std::uint64_t size);
  void set_initial_max_stream_data_bidi_local(std::uint64_t size);
  void set_initial_max_stream_data_bidi_remote(std::uint64_t size);
  void set_initial_max_stream_data_uni(std::uint64_t size);
  void set_initial_max_streams_bidi(std::uint64_t count);
  void set_initial_max_streams_uni(std::uint64_t count);
  void set_ack_delay_exponent(std::uint64_t exponent);
  void set_max_ack_delay(std::uint64_t milliseconds);
  void set_active_connection_id_limit(std::uint64_t count);  // less than 2 is ignored
  void set_disable_active_migration(bool disable);
  // DATAGRAM frames, and how many of them may wait in each direction.
  void enable_dgram(bool enable, std::size_t recv_queue_capacity, std::size_t send_queue_capacity);

  // ---- Sending ----

  void set_max_send_udp_payload_size(std::size_t size);  // at least 1200
  // "reno", "cubic", "bbr", "bbr2", "bbr2_gcongestion" or "cwnd_max".
  Result<> set_cc_algorithm_name(std::string_view name);

  corvel_recovery::Settings recovery;
  // Times the free congestion window is what the application may queue on streams.
  double send_capacity_scale = 1.0;
  // Times what a server has received is what it sends to an address that is not validated.
  std::size_t amplification_factor = 3;
  // Keys are updated when they have protected so many packets: half of what RFC 9001 section 6.6
  // allows, since an update may have to wait for the one before.
  std::uint64_t key_update_packets = std::uint64_t{1} << 22;

  // ---- Paths ----

  bool pmtu_discovery = false;
  std::uint8_t pmtud_max_probes = 3;             // lost probes that prove a size too large
  std::optional<Duration> pmtud_raise_interval;  // after which a search begins anew
  std::size_t max_pending_path_challenges = 3;
  bool forbid_dcid_reuse = false;  // when the peer migrates

  // ---- Flow control ----

  std::uint64_t connection_window_ceiling = 24 << 20;
  std::uint64_t stream_window_ceiling = 16 << 20;
  bool respond_to_data_blocked = true;   // repeat MAX_DATA for a peer that seems to have missed it
  bool track_peer_stream_limit = false;  // send STREAMS_BLOCKED

  // ---- The rest ----

  std::optional<std::size_t> unknown_transport_params_limit;  // bytes of the peer's to keep
  std::optional<StatelessResetKey> stateless_reset_key;       // for a server's first id
  bool grease = true;                                         // for HTTP/3

  std::uint32_t version() const { return version_; }
  ssl_ctx_st* tls_context() const { return tls_context_.get(); }
  const std::vector<std::string>& application_protos() const { return application_protos_; }
  const TransportParams& local_transport_params() const { return params_; }
  std::size_t max_send_udp_payload_size() const { return max_send_udp_payload_size_; }
  std::size_t datagram_recv_queue_capacity() const { return datagram_recv_queue_capacity_; }
  std::size_t datagram_send_queue_capacity() const { return datagram_send_queue_capacity_; }

 private:
  Config() = default;

  std::uint32_t version_ = protocol_version;
  std::shared_ptr<ssl_ctx_st> tls_context_;
  std::vector<std::string> application_protos_;
  TransportParams params_;
  std::size_t max_send_udp_payload_size_ = min_datagram_size;
  std::size_t datagram_recv_queue_capacity_ = 0;
  std::size_t datagram_send_queue_capacity_ = 0;
};

}  // namespace corvel

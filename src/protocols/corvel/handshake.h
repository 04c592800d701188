#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/config.h"
#include "corvel/packet_space.h"

struct ssl_st;

namespace corvel {

// The TLS session of a connection (RFC 9001 section 4). BoringSSL calls back into it, so it stays
// where it is made; it puts keys and messages into the packet spaces, which outlive it.
class Handshake {
 public:
  // Prepare a TLS context: every context needs the first call, and one with ALPN the second too.
  static void collect_sessions(ssl_ctx_st* context);
  static bool set_alpn(ssl_ctx_st* context, const std::vector<std::string>& protocols);

  Handshake(const Config& config, bool is_server, PacketSpaces& spaces,
            const std::string& trace_id);
  Handshake(const Handshake&) = delete;

  // Each of these comes before the first step that needs it.
  Result<> init();
  Result<> set_host_name(std::string_view name);
  Result<> set_transport_params(const TransportParams& params, std::uint32_t version);
  // Tells the transport parameters that the server had then.
  Result<Bytes> set_session(Bytes session);
  // Begins again, for a first flight in another version.
  Result<> restart();

  Result<> provide_data(Epoch epoch, Bytes data);
  // Does what the data so far allows, also after the handshake.
  Result<> advance();
  // The code for CONNECTION_CLOSE, once TLS has failed.
  const std::optional<std::uint64_t>& failure_code() const { return failure_code_; }

  bool has_begun() const { return begun_; }
  bool is_completed() const { return completed_; }
  bool is_in_early_data() const { return in_early_data_; }
  bool is_resumed() const;
  Epoch write_epoch() const;
  // Seals for a client, opens for a server.
  const std::optional<PacketKey>& early_key() const { return early_key_; }
  Bytes peer_transport_params() const;  // empty until they have arrived
  std::string_view alpn_protocol() const;
  std::optional<corvel_wire::Algorithm> cipher() const;
  std::string summary() const;  // what was negotiated, for the log
  Bytes session() const { return session_; }
  ssl_st* ssl() const { return ssl_.get(); }

 private:
  struct Callbacks;
  Result<> on_refusal(int returned);

  const Config& config_;
  bool is_server_;
  PacketSpaces& spaces_;
  const std::string& trace_id_;
  std::optional<PacketKey> early_key_;
  std::vector<std::uint8_t> session_;
  std::optional<std::uint64_t> failure_code_;
  bool begun_ = false;
  bool completed_ = false;
  bool in_early_data_ = false;
  std::unique_ptr<ssl_st, void (*)(ssl_st*)> ssl_;
};

}  // namespace corvel

/*
 * Holds the settings that connections are made from: a BoringSSL context for everything about TLS,
 * and plain fields for transport parameters and sending. Both factories end in
 * with_boring_ssl_ctx_builder(), the one place where a Config gets its context. The TLS setters
 * act on that context at once and so reach each copy that shares it, while the other setters
 * change this object alone. Calls that can fail report it through Result; numeric setters cut or
 * ignore what does not fit.
 */
#include "corvel/config.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>

#include "corvel/handshake.h"
#include "error/try.h"
#include "octets/octets.h"

namespace corvel {
namespace {

// Transport parameters travel as QUIC variable-length integers, which have 62 bits for the value.
// A larger request becomes the largest encodable one instead of an error.
std::uint64_t fitted(std::uint64_t value) { return std::min(value, octets::max_varint); }

// BoringSSL keeps its errors in a queue per thread. Emptying it here keeps a failed setup call
// from being taken for the failure of a later TLS operation on the same thread.
Result<> tls_result(bool succeeded) {
  if (succeeded) return {};
  ERR_clear_error();
  return fail(Error::TlsFail);
}

}  // namespace

Result<Config> Config::create(std::uint32_t version) {
  const bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  // The null check comes first, so a context that could not be allocated ends as TlsFail too.
  TRY(tls_result(context && SSL_CTX_set_default_verify_paths(context.get())));
  // The callee takes a reference of its own, so the one held here can be dropped on return,
  // whether the call succeeds or not.
  return with_boring_ssl_ctx_builder(version, context.get());
}

Result<Config> Config::with_boring_ssl_ctx_builder(std::uint32_t version, ssl_ctx_st* context) {
  // RFC 9000 section 15 reserves 0x?a?a?a?a.
  if (version != protocol_version && (version & 0xfafafafa) != version) {
    return fail(Error::UnknownVersion);
  }
  Handshake::collect_sessions(context);
  // This reference is the one that SSL_CTX_free gives back when the last copy of the shared
  // pointer goes. Without it, the caller's own release would leave the Config with a dangling
  // context.
  SSL_CTX_up_ref(context);
  Config config;
  config.version_ = version;
  config.tls_context_.reset(context, SSL_CTX_free);
  return config;
}

Result<> Config::set_application_protos(std::vector<std::string> protocols) {
  // The list is stored only after the context has accepted it, so a failure leaves
  // application_protos() as it was.
  TRY(tls_result(Handshake::set_alpn(tls_context(), protocols)));
  application_protos_ = std::move(protocols);
  return {};
}

Result<> Config::load_cert_chain_from_pem_file(const std::string& path) {
  // c_str() ends at the first NUL for the C library: "a.pem" followed by NUL and "x" would open
  // "a.pem". Such a path is refused before any file is touched.
  return tls_result(!path.contains('\0') &&
                    SSL_CTX_use_certificate_chain_file(tls_context(), path.c_str()));
}

Result<> Config::load_priv_key_from_pem_file(const std::string& path) {
  return tls_result(!path.contains('\0') &&
                    SSL_CTX_use_PrivateKey_file(tls_context(), path.c_str(), SSL_FILETYPE_PEM));
}

void Config::verify_peer(bool verify) {
  // With no callback, BoringSSL's own verdict on the chain stands. On a server, SSL_VERIFY_PEER
  // asks for a client certificate but accepts a client that has none.
  SSL_CTX_set_verify(tls_context(), verify ? SSL_VERIFY_PEER : SSL_VERIFY_NONE, nullptr);
}

void Config::enable_early_data() { SSL_CTX_set_early_data_enabled(tls_context(), 1); }

void Config::set_max_idle_timeout(std::uint64_t milliseconds) {
  params_.max_idle_timeout = fitted(milliseconds);
}

void Config::set_max_recv_udp_payload_size(std::uint64_t size) {
  params_.max_udp_payload_size = fitted(size);
}

void Config::set_initial_max_data(std::uint64_t size) { params_.initial_max_data = fitted(size); }

void Config::set_initial_max_stream_data_bidi_local(std::uint64_t size) {
  params_.initial_max_stream_data_bidi_local = fitted(size);
}

void Config::set_initial_max_stream_data_bidi_remote(std::uint64_t size) {
  params_.initial_max_stream_data_bidi_remote = fitted(size);
}

void Config::set_initial_max_stream_data_uni(std::uint64_t size) {
  params_.initial_max_stream_data_uni = fitted(size);
}

void Config::set_initial_max_streams_bidi(std::uint64_t count) {
  params_.initial_max_streams_bidi = fitted(count);
}

void Config::set_initial_max_streams_uni(std::uint64_t count) {
  params_.initial_max_streams_uni = fitted(count);
}

void Config::set_ack_delay_exponent(std::uint64_t exponent) {
  // RFC 9000 section 18.2 declares exponents above 20 invalid, a far tighter bound than the
  // encoding sets.
  params_.ack_delay_exponent = std::min<std::uint64_t>(exponent, 20);
}

void Config::set_max_ack_delay(std::uint64_t milliseconds) {
  params_.max_ack_delay = fitted(milliseconds);
}

void Config::set_active_connection_id_limit(std::uint64_t count) {
  // A peer must treat a limit below 2 as an error (RFC 9000 section 18.2), so 0 or 1 leaves the
  // previous value in place.
  if (count >= 2) params_.active_conn_id_limit = fitted(count);
}

void Config::set_disable_active_migration(bool disable) {
  params_.disable_active_migration = disable;
}

void Config::enable_dgram(bool enable, std::size_t recv_queue_capacity,
                          std::size_t send_queue_capacity) {
  // An absent parameter tells the peer that DATAGRAM frames are not accepted. The queue capacities
  // are stored in either case.
  params_.max_datagram_frame_size = enable ? std::optional<std::uint64_t>(65536) : std::nullopt;
  datagram_recv_queue_capacity_ = recv_queue_capacity;
  datagram_send_queue_capacity_ = send_queue_capacity;
}

void Config::set_max_send_udp_payload_size(std::size_t size) {
  max_send_udp_payload_size_ = std::max(size, min_datagram_size);
}

Result<> Config::set_cc_algorithm_name(std::string_view name) {
  using enum CongestionAlgorithm;
  static constexpr std::pair<std::string_view, CongestionAlgorithm> names[] = {
      {"reno", Reno},
      {"cubic", Cubic},
      {"bbr", Bbr2Gcongestion},
      {"bbr2", Bbr2Gcongestion},
      {"bbr2_gcongestion", Bbr2Gcongestion},
      {"cwnd_max", CwndMax}};
  // Names must match exactly, so "BBR" fails. Three of them select the same algorithm, and an
  // unknown name leaves the earlier choice untouched.
  for (const auto& [known, algorithm] : names) {
    if (name != known) continue;
    recovery.cc_algorithm = algorithm;
    return {};
  }
  return fail(Error::CongestionControl);
}

}  // namespace corvel

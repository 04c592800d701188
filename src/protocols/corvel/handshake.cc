/*
 * Runs BoringSSL's handshake over QUIC: CRYPTO bytes go in through provide_data, advance lets TLS
 * work on them, and callbacks put keys and outgoing messages into the packet spaces. The callbacks
 * are plain functions that find their object through a slot in the SSL, so init has to succeed
 * before the handshake moves. A refusal by TLS comes back as TlsFail, while the code meant for the
 * peer is kept in failure_code_. Sessions are stored together with the peer's transport
 * parameters, and set_session reads that same layout for a resumption.
 */
#include "corvel/handshake.h"

#include <fmt/core.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include "crypto/error_stack.h"
#include "error/try.h"
#include "events/log.h"
#include "octets/octets.h"
#include "text/bytes.h"
#include "text/enum_table.h"

namespace corvel {

using corvel_wire::Algorithm;
using Level = ssl_encryption_level_t;

namespace {

constexpr const char* log_target = "corvel::tls";
constexpr std::uint64_t internal_error = 0x1;
constexpr std::uint64_t crypto_error = 0x100;  // plus the alert

int ex_data_index() {
  static const int index = SSL_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
  return index;
}

// Early data counts as Application, as 0-RTT and 1-RTT packets share one number space.
Epoch epoch_of(Level level) {
  if (level == ssl_encryption_initial) return Epoch::Initial;
  return level == ssl_encryption_handshake ? Epoch::Handshake : Epoch::Application;
}

std::string_view name_of(Level level) {
  constexpr text::EnumTable<Level> names{{"Initial", "ZeroRTT", "Handshake", "OneRTT"}};
  return names[level];
}

std::optional<Algorithm> algorithm_of(const SSL_CIPHER* cipher) {
  switch (cipher ? SSL_CIPHER_get_protocol_id(cipher) : 0) {
    case 0x1301:
      return Algorithm::AES128_GCM;
    case 0x1302:
      return Algorithm::AES256_GCM;
    case 0x1303:
      return Algorithm::ChaCha20_Poly1305;
    default:
      return std::nullopt;
  }
}

Result<> checked(bool succeeded) {
  if (succeeded) return {};
  const auto errors = crypto::ErrorStack::take();
  LOG_TRACE_TO(log_target, "{}", errors);
  return fail(Error::TlsFail);
}

}  // namespace

// Nested, so that these static functions can reach private members. A key or message callback that
// returns 0 makes BoringSSL fail the handshake.
struct Handshake::Callbacks {
  // Null where the context also serves something else than QUIC.
  static Handshake* of(const SSL* ssl) {
    return static_cast<Handshake*>(SSL_get_ex_data(ssl, ex_data_index()));
  }

  static int set_secret(Handshake& self, std::optional<PacketKey> PacketSpace::* direction,
                        Level level, const SSL_CIPHER* cipher, Bytes secret) {
    const auto algorithm = algorithm_of(cipher);
    if (!algorithm) return 0;
    auto key = PacketKey::from_secret(*algorithm, secret);
    if (!key) return 0;
    // Early data flows only from client to server, so the server keeps the key that opens and the
    // client the key that seals. It stays out of the spaces, where epoch_of would put it in the
    // place of the 1-RTT key.
    if (level != ssl_encryption_early_data) {
      self.spaces_[epoch_of(level)].*direction = std::move(*key);
    } else if (self.is_server_ == (direction == &PacketSpace::open)) {
      self.early_key_ = std::move(*key);
    }
    return 1;
  }

  static int set_read_secret(SSL* ssl, Level level, const SSL_CIPHER* cipher,
                             const std::uint8_t* secret, std::size_t size) {
    LOG_TRACE_TO(log_target, "{} set read secret lvl={}", of(ssl)->trace_id_, name_of(level));
    return set_secret(*of(ssl), &PacketSpace::open, level, cipher, {secret, size});
  }

  static int set_write_secret(SSL* ssl, Level level, const SSL_CIPHER* cipher,
                              const std::uint8_t* secret, std::size_t size) {
    LOG_TRACE_TO(log_target, "{} set write secret lvl={}", of(ssl)->trace_id_, name_of(level));
    return set_secret(*of(ssl), &PacketSpace::seal, level, cipher, {secret, size});
  }

  static int add_handshake_data(SSL* ssl, Level level, const std::uint8_t* data, std::size_t size) {
    Handshake& self = *of(ssl);
    LOG_TRACE_TO(log_target, "{} write message lvl={} len={}", self.trace_id_, name_of(level),
                 size);
    return self.spaces_[epoch_of(level)].crypto.send.write({data, size}, false).has_value();
  }

  // The messages already wait in the crypto streams, so there is nothing to flush.
  static int flush_flight(SSL*) { return 1; }

  static int send_alert(SSL* ssl, Level level, std::uint8_t alert) {
    Handshake& self = *of(ssl);
    LOG_TRACE_TO(log_target, "{} send alert lvl={} alert={}", self.trace_id_, name_of(level),
                 fmt::format("{:x}", alert));
    // Nothing is sent from here; the code is only noted. Alert 40, which is 0x28, becomes 0x128.
    self.failure_code_ = crypto_error + alert;
    return 1;
  }

  // The client's order decides.
  static int select_alpn(SSL* ssl, const std::uint8_t** out, std::uint8_t* out_size,
                         const std::uint8_t* offer, unsigned offer_size, void*) {
    const Handshake* self = of(ssl);
    if (!self) return SSL_TLSEXT_ERR_NOACK;
    octets::ByteReader reader(Bytes(offer, offer_size));
    // If the client offers `a`, `b` and the own list is `b`, `a`, the answer is `a`. BoringSSL
    // gets a pointer to the own name, not a copy made here.
    while (const auto offered = reader.get_bytes_with_u8_length()) {
      const std::string_view name = text::characters_of(offered->buf());
      for (const std::string& own : self->config_.application_protos()) {
        LOG_TRACE_TO(log_target, "checking peer ALPN {} against {}", name, own);
        if (name != own) continue;
        *out = text::bytes_of(own).data();
        *out_size = static_cast<std::uint8_t>(own.size());
        return SSL_TLSEXT_ERR_OK;
      }
    }
    return SSL_TLSEXT_ERR_NOACK;
  }

  // Keeps the session and the peer's transport parameters, each behind its size in 64 bits.
  static int new_session(SSL* ssl, SSL_SESSION* session) {
    Handshake* self = of(ssl);
    std::uint8_t* data = nullptr;
    std::size_t size = 0;
    if (!self || !SSL_SESSION_to_bytes(session, &data, &size)) return 0;
    const bssl::UniquePtr<std::uint8_t> owned(data);

    const Bytes params = self->peer_transport_params();
    // The buffer fits exactly, so the ignored writes have the room they need: 200 bytes of session
    // and 60 of parameters take 8 + 200 + 8 + 60 = 276. A later session replaces the earlier one.
    self->session_.resize(8 + size + 8 + params.size());
    octets::ByteWriter writer(self->session_);
    for (Bytes part : {Bytes(data, size), params}) {
      std::ignore = writer.put_u64(part.size());
      std::ignore = writer.put_bytes(part);
    }
    return 0;  // the session stays BoringSSL's
  }

  static constexpr SSL_QUIC_METHOD method = {set_read_secret, set_write_secret, add_handshake_data,
                                             flush_flight, send_alert};
};

void Handshake::collect_sessions(ssl_ctx_st* context) {
  // Without client caching, BoringSSL would not call new_session for the sessions a client
  // receives.
  SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_CLIENT);
  SSL_CTX_sess_set_new_cb(context, Callbacks::new_session);
}

bool Handshake::set_alpn(ssl_ctx_st* context, const std::vector<std::string>& protocols) {
  std::string list;
  for (const std::string& protocol : protocols) {
    // The wire format has one size byte before each name: `h3` becomes 02 68 33. A longer name
    // than 255 bytes would not fit that byte.
    if (protocol.size() > 255) return false;
    list += static_cast<char>(protocol.size()) + protocol;
  }
  SSL_CTX_set_alpn_select_cb(context, Callbacks::select_alpn, nullptr);
  const auto size = static_cast<unsigned>(list.size());
  // Unlike its neighbours, this BoringSSL function returns 0 on success.
  return SSL_CTX_set_alpn_protos(context, text::bytes_of(list).data(), size) == 0;
}

Handshake::Handshake(const Config& config, bool is_server, PacketSpaces& spaces,
                     const std::string& trace_id)
    : config_(config),
      is_server_(is_server),
      spaces_(spaces),
      trace_id_(trace_id),
      ssl_(SSL_new(config.tls_context()), SSL_free) {}

Result<> Handshake::init() {
  // The constructor cannot report that SSL_new failed, so it comes out here.
  TRY(checked(ssl_ != nullptr));
  is_server_ ? SSL_set_accept_state(ssl()) : SSL_set_connect_state(ssl());
  SSL_set_quiet_shutdown(ssl(), 1);
  const Bytes context = text::bytes_of("corvel");
  // The callbacks need the object's address as soon as the handshake runs. QUIC requires TLS 1.3,
  // hence the equal bounds. A server takes early data only if this context matches the one under
  // which the ticket was issued.
  return checked(SSL_set_ex_data(ssl(), ex_data_index(), this) &&
                 SSL_set_min_proto_version(ssl(), TLS1_3_VERSION) &&
                 SSL_set_max_proto_version(ssl(), TLS1_3_VERSION) &&
                 SSL_set_quic_method(ssl(), &Callbacks::method) &&
                 SSL_set_quic_early_data_context(ssl(), context.data(), context.size()));
}

Result<> Handshake::set_host_name(std::string_view name) {
  // The C string would end at an embedded NUL, and the name sent would then differ from the one
  // the certificate is checked against.
  return checked(!name.contains('\0') &&
                 SSL_set_tlsext_host_name(ssl(), std::string(name).c_str()) &&
                 X509_VERIFY_PARAM_set1_host(SSL_get0_param(ssl()), name.data(), name.size()));
}

Result<> Handshake::set_transport_params(const TransportParams& params, std::uint32_t version) {
  std::array<std::uint8_t, 256> encoded;
  const std::size_t size = TRY(params.encode(is_server_, encoded));
  // Drafts of QUIC used another TLS extension number for these parameters; any version but
  // protocol_version gets that one.
  SSL_set_quic_use_legacy_codepoint(ssl(), version != protocol_version);
  return checked(SSL_set_quic_transport_params(ssl(), encoded.data(), size));
}

// Reads what new_session wrote: size, session, size, parameters. Both parts must be complete
// before TLS sees the first. The result is a view into the argument, so the caller's bytes have to
// stay.
Result<Bytes> Handshake::set_session(Bytes session) {
  octets::ByteReader reader(session);
  const Bytes of_tls = TRY(reader.get_bytes(TRY(reader.get_u64()))).buf();
  const Bytes params = TRY(reader.get_bytes(TRY(reader.get_u64()))).buf();
  const bssl::UniquePtr<SSL_SESSION> parsed(
      SSL_SESSION_from_bytes(of_tls.data(), of_tls.size(), config_.tls_context()));
  TRY(checked(parsed && SSL_set_session(ssl(), parsed.get())));
  return params;
}

Result<> Handshake::restart() {
  // SSL_clear keeps the settings of the SSL, but the early key belongs to the abandoned attempt
  // and has to go separately.
  early_key_.reset();
  in_early_data_ = false;
  return checked(SSL_clear(ssl()));
}

Result<> Handshake::provide_data(Epoch epoch, Bytes data) {
  constexpr corvel_wire::PerEpoch<Level> levels{
      {ssl_encryption_initial, ssl_encryption_handshake, ssl_encryption_application}};
  // This only queues the bytes; advance makes TLS read them. The table has no level for early
  // data, as 0-RTT packets carry no CRYPTO frames.
  return checked(SSL_provide_quic_data(ssl(), levels[epoch], data.data(), data.size()));
}

Result<> Handshake::advance() {
  ERR_clear_error();  // SSL_get_error would take what others have left on this thread for ours
  begun_ = true;
  int returned = completed_ ? 1 : SSL_do_handshake(ssl());
  // The server has refused early data. BoringSSL needs the reset below before the handshake can go
  // on as an ordinary one.
  if (returned != 1 && SSL_get_error(ssl(), returned) == SSL_ERROR_EARLY_DATA_REJECTED) {
    // Packets that were sent with this key will be found lost, and their data sent again.
    early_key_.reset();
    SSL_reset_early_data_reject(ssl());
    returned = SSL_do_handshake(ssl());
  }
  in_early_data_ = SSL_in_early_data(ssl());
  // A client that may send early data also gets 1, with the handshake still unfinished;
  // SSL_in_init tells the two cases apart. The messages processed after completion include the
  // tickets that lead to new_session.
  if (returned == 1 && !SSL_in_init(ssl())) {
    completed_ = true;
    returned = SSL_process_quic_post_handshake(ssl());
  }
  return returned == 1 ? Result<>() : on_refusal(returned);
}

Result<> Handshake::on_refusal(int returned) {
  // The listed answers mean that TLS waits for data or for some pending operation, so a later
  // advance can go on. For the rest, a code noted by send_alert wins over the general one.
  switch (SSL_get_error(ssl(), returned)) {
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE:
    case SSL_ERROR_WANT_X509_LOOKUP:
    case SSL_ERROR_PENDING_SESSION:
    case SSL_ERROR_PENDING_CERTIFICATE:
    case SSL_ERROR_WANT_PRIVATE_KEY_OPERATION:
    case SSL_ERROR_PENDING_TICKET:
    case SSL_ERROR_WANT_CERTIFICATE_VERIFY:
      return {};
    default:
      if (!failure_code_) failure_code_ = internal_error;
      return checked(false);
  }
}

bool Handshake::is_resumed() const { return SSL_session_reused(ssl()); }

Epoch Handshake::write_epoch() const {
  const Level level = SSL_quic_write_level(ssl());
  // epoch_of would answer Application, but set_secret puts the early key into early_key_, not into
  // that space.
  return level == ssl_encryption_early_data ? Epoch::Initial : epoch_of(level);
}

Bytes Handshake::peer_transport_params() const {
  const std::uint8_t* data = nullptr;
  std::size_t size = 0;
  SSL_get_peer_quic_transport_params(ssl(), &data, &size);
  return {data, size};
}

std::string_view Handshake::alpn_protocol() const {
  const std::uint8_t* data = nullptr;
  unsigned size = 0;
  SSL_get0_alpn_selected(ssl(), &data, &size);
  return text::characters_of({data, size});
}

std::optional<Algorithm> Handshake::cipher() const {
  return algorithm_of(SSL_get_current_cipher(ssl()));
}

std::string Handshake::summary() const {
  // BoringSSL gives null for a curve or algorithm it has no name for, which fmt cannot print as a
  // string.
  auto or_none = [](const char* name) { return name ? name : "None"; };
  const auto algorithm = cipher();
  return fmt::format(
      "proto={} cipher={} curve={} sigalg={} resumed={}", alpn_protocol(),
      algorithm ? to_text(*algorithm) : "None",
      or_none(SSL_get_curve_name(SSL_get_curve_id(ssl()))),
      or_none(SSL_get_signature_algorithm_name(SSL_get_peer_signature_algorithm(ssl()), 1)),
      is_resumed());
}

}  // namespace corvel

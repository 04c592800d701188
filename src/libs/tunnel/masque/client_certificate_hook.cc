/*
 * Sets up BoringSSL contexts for connections to the edge and records how their first handshake
 * turned out. Creation turns the registration's key into a self-signed certificate and resolves
 * how the server is to be checked. The result lives in one shared block, which each context also
 * holds through its ex data. During a handshake BoringSSL's callbacks find that block from the SSL
 * object, judge the server's certificates with it and store the negotiated parameters there, where
 * the hook later reads them. No lock protects the block.
 */
#include "masque/client_certificate_hook.h"

#include "error/try.h"
#include "events/log.h"
#include "masque/server_auth.h"

namespace masque {

// Owned jointly by the hook, its copies and each context made from it, so the callbacks find it
// even after the last hook is gone.
struct ClientCertificateHook::Shared {
  EdgeTlsConfig config;
  cert_utils::Certificate certificate;
  bool use_post_quantum;
  // Empty until a handshake completes, and then never overwritten. Its SNI is filled in only when
  // it is read out.
  std::optional<vayl_stats::TlsInfo> tls_info = {};
};

namespace {

using Attached = std::shared_ptr<ClientCertificateHook::Shared>;

// The edge would rather have P256Kyber768Draft00. This BoringSSL takes that one's name,
// "P256KYBER", and then fails every handshake.
constexpr struct {
  // The numeric id is compared with the negotiated group, `library_name` goes into the list of
  // curves, and `name` is what is reported. All three must mean the same group.
  std::uint16_t id = SSL_CURVE_X25519KYBER768;
  std::string_view library_name = "X25519KYBER";
  std::string_view name = "X25519Kyber768Draft00";
} post_quantum_group;

// Applies to TLS 1.2 alone; the TLS 1.3 suites are governed by the compliance policy.
constexpr const char* tls12_ciphers =
    "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384:TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384";
constexpr const char* signature_algorithms =
    "ecdsa_secp256r1_sha256:ecdsa_secp384r1_sha384:ecdsa_secp521r1_sha512:"
    "rsa_pss_rsae_sha256:rsa_pss_rsae_sha384:rsa_pkcs1_sha256:rsa_pkcs1_sha384";

// Registers the slot once per process, on first use. The callback given here deletes the attached
// shared_ptr when a context is freed, which gives up that context's share of the block.
int attachment_index() {
  static const int index = SSL_CTX_get_ex_new_index(
      0, nullptr, nullptr, nullptr, [](void*, void* attached, CRYPTO_EX_DATA*, int, long, void*) {
        delete static_cast<Attached*>(attached);
      });
  return index;
}

// The context takes ownership only if storing succeeds. On failure `release()` is not reached and
// the unique_ptr deletes the copy, so it is freed exactly once either way.
bool attach(SSL_CTX* context, Attached shared) {
  auto attached = std::make_unique<Attached>(std::move(shared));
  return SSL_CTX_set_ex_data(context, attachment_index(), attached.get()) && attached.release();
}

// Requires an SSL whose context went through a successful `attach`; the stored pointer is
// dereferenced without a check.
ClientCertificateHook::Shared& shared_of(const SSL* ssl) {
  return **static_cast<Attached*>(SSL_CTX_get_ex_data(SSL_get_SSL_CTX(ssl), attachment_index()));
}

// A custom verifier takes the place of BoringSSL's own check of the chain, so `validate_server`
// alone decides. On refusal its error is the alert sent to the server.
ssl_verify_result_t verify_server(SSL* ssl, std::uint8_t* alert) {
  Verdict verdict =
      validate_server(shared_of(ssl).config.server_auth, SSL_get_peer_cert_chain(ssl));
  if (verdict) return ssl_verify_ok;
  *alert = verdict.error();
  return ssl_verify_invalid;
}

std::optional<vayl_stats::TlsInfo> into_tls_info(const SSL* ssl) {
  const std::uint16_t group = SSL_get_curve_id(ssl);
  const char* group_name = SSL_get_curve_name(group);
  const SSL_CIPHER* cipher = SSL_get_current_cipher(ssl);
  // Either is null when no known group or no cipher was negotiated. The name must be tested before
  // a std::string is built from it.
  if (!group_name || !cipher) return std::nullopt;
  const bool is_post_quantum = group == post_quantum_group.id;
  return vayl_stats::TlsInfo{
      .version = SSL_get_version(ssl),
      .curve = std::string(is_post_quantum ? post_quantum_group.name : group_name),
      .cipher = SSL_CIPHER_get_name(cipher),
      .post_quantum_enabled = is_post_quantum};
}

void on_handshake_progress(const SSL* ssl, int step, int) {
  // BoringSSL calls this for many steps of a handshake; the negotiated values are read only at the
  // last.
  if (step != SSL_CB_HANDSHAKE_DONE) return;
  auto info = into_tls_info(ssl);
  if (!info) {
    LOG_ERROR("Failed to extract TLS info");
    return;
  }
  LOG_DEBUG("TLS handshake completed").with("tls_info", *info);
  // The first handshake wins. A later one on any context that shares this block is logged as an
  // error and leaves the kept value as it is.
  if (auto& kept = shared_of(ssl).tls_info; !kept) {
    kept = std::move(info);
  } else {
    LOG_ERROR("Failed to update TLS info").with("err", *info);
  }
}

// The chain stops at the first call that fails, which leaves its error on the stack for the caller
// to take. The policy has to stay ahead of the calls for versions, ciphers, signatures and curves,
// or it would override them.
bool configure_builder(SSL_CTX* context, const Attached& shared) {
  SSL_CTX_set_custom_verify(context, SSL_VERIFY_PEER, verify_server);
  SSL_CTX_set_info_callback(context, on_handshake_progress);
  // The policy restricts TLS 1.3 to AES-256-GCM, as intended. The calls after it undo its other
  // restrictions.
  return attach(context, shared) &&
         SSL_CTX_use_certificate(context, shared->certificate.to_boring()) &&
         SSL_CTX_use_PrivateKey(context, shared->certificate.key().to_boring()) &&
         SSL_CTX_set_compliance_policy(context, ssl_compliance_policy_wpa3_192_202304) &&
         SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION) &&
         SSL_CTX_set_max_proto_version(context, TLS1_3_VERSION) &&
         SSL_CTX_set_strict_cipher_list(context, tls12_ciphers) &&
         SSL_CTX_set1_sigalgs_list(context, signature_algorithms) &&
         SSL_CTX_set1_curves_list(context, key_exchange_curves(shared->use_post_quantum).c_str());
}

}  // namespace

// The order is the order of preference. With post-quantum the result is
// "X25519KYBER:P-256:P-384:P-521", so a server without that group can still agree on a classic
// one.
std::string key_exchange_curves(bool use_post_quantum) {
  const std::string classic = "P-256:P-384:P-521";
  return use_post_quantum ? std::string(post_quantum_group.library_name) + ":" + classic : classic;
}

// Each step has its own kind of failure: reading the key, making the certificate, resolving how to
// check the server. The key is moved into the certificate, which from then on is its only holder
// here.
tunnel_protocol::EstablishmentResult<ClientCertificateHook> ClientCertificateHook::create(
    const edge_dialer::EdgeTunnelRegistration& registration,
    const edge_dialer::TunnelConnectionSettings& settings) {
  using Failure = tunnel_protocol::ConnectionEstablishmentError;
  auto failure = [](Failure::Kind kind, const cert_utils::BoringCertError& cause) {
    return std::unexpected(Failure{kind, std::string(cause.to_text())});
  };
  auto key = cert_utils::KeyPair::from_der(registration.client_secret_key.as_bytes().reveal());
  if (!key) return failure(Failure::FailedToReadDERSecrets, key.error());
  auto certificate = cert_utils::Certificate::create(*std::move(key));
  if (!certificate)
    return failure(Failure::FailedToCreateSelfSignedCertificate, certificate.error());
  EdgeTlsConfig config = TRY(resolve_edge_tls_config(registration, settings.tunnel_usage));
  return ClientCertificateHook(
      std::make_shared<Shared>(std::move(config), *std::move(certificate),
                               settings.post_quantum.use_post_quantum_for_connection));
}

const std::string& ClientCertificateHook::sni() const { return shared_->config.sni; }

std::expected<bssl::UniquePtr<SSL_CTX>, crypto::ErrorStack>
ClientCertificateHook::create_fips_compliant_context() const {
  bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  // Contexts are built anew on each call but share one block. The null test comes first because
  // `configure_builder` uses the context at once.
  if (!context || !configure_builder(context.get(), shared_))
    return std::unexpected(crypto::ErrorStack::take());
  return context;
}

std::optional<vayl_stats::TlsInfo> ClientCertificateHook::tls_info() const {
  // Works on a copy, so adding the SNI leaves the shared value untouched. Empty until a handshake
  // has completed.
  auto info = shared_->tls_info;
  if (info) info->sni = sni();
  return info;
}

}  // namespace masque

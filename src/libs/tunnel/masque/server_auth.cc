/*
 * Decides how the edge must prove its identity, and carries out that check during the TLS
 * handshake. Before connecting, the registration is resolved into an SNI and one of two forms of
 * proof: a pinned public key, or a set of trust anchors with a host name. During the handshake the
 * form that was chosen picks the check, and a failure comes back as the TLS alert to send. The two
 * forms are never mixed: a registration with a faulty PKIX configuration is an error and does not
 * fall back to the pinned key.
 */
#include "masque/server_auth.h"

#include <fmt/format.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "cert_utils/keys.h"
#include "crypto/error_stack.h"
#include "events/log.h"
#include "product/service_addresses.h"

namespace masque {
namespace {

using crypto::ErrorStack;
using edge_dialer::TunnelUsage;

std::string_view builtin_sni(bool is_team, TunnelUsage usage) {
  if (usage == TunnelUsage::L4Proxy)
    return is_team ? product::organization_proxy_sni : product::consumer_proxy_sni;
  return is_team ? product::organization_tunnel_sni : product::consumer_tunnel_sni;
}

// Reads certificates until none is left. The text is accepted as a whole or not at all: one
// damaged block after a good one fails the entire set.
std::expected<std::shared_ptr<X509_STORE>, std::string> read_trust_anchors(const std::string& pem) {
  std::shared_ptr<X509_STORE> store(X509_STORE_new(), X509_STORE_free);
  bssl::UniquePtr<BIO> in(BIO_new_mem_buf(pem.data(), std::ssize(pem)));
  // The loop's outcome is judged by the last error on the stack, so errors left over from earlier
  // calls must go first.
  ERR_clear_error();
  std::size_t count = 0;
  while (bssl::UniquePtr<X509> anchor{PEM_read_bio_X509(in.get(), nullptr, nullptr, nullptr)}) {
    // A failure here leaves an error that is not the PEM end marker, so the test below turns it
    // into a refusal.
    if (!X509_STORE_add_cert(store.get(), anchor.get())) break;
    ++count;
  }
  // Has to be read before `ErrorStack::take` below takes the errors away.
  const std::uint32_t last = ERR_peek_last_error();
  const ErrorStack why = ErrorStack::take();
  // Running out of input is itself reported as "no start line", so this one error means a normal
  // end. With two certificates the third read produces it, and `count` is 2. Text without a
  // certificate ends the same way, which is why the count is tested next.
  if (ERR_GET_LIB(last) != ERR_LIB_PEM || ERR_GET_REASON(last) != PEM_R_NO_START_LINE)
    return std::unexpected("failed to parse CA trust anchors from PEM: " + why.to_text());
  if (count > 0) return store;
  LOG_ERROR("CA trust anchors PEM contained no certificates");
  return std::unexpected("CA trust anchors contained no certificates");
}

Verdict refuse(std::uint8_t alert) { return std::unexpected(alert); }

// The key alone decides here. Both sides are compared as PEM text, so the pinned text must match
// the encoder's output to the letter, line breaks included.
Verdict validate_server_pubkey(const PinnedKey& expected, X509* leaf) {
  bssl::UniquePtr<EVP_PKEY> key(X509_get_pubkey(leaf));
  if (!key) return refuse(SSL_AD_DECRYPT_ERROR);
  auto encoded = cert_utils::PublicKey::of(*key);
  if (!encoded) return refuse(SSL_AD_DECODE_ERROR);
  if (encoded->to_text() == expected.pem) return {};
  LOG_ERROR("Server's public key does not match what is expected.")
      .with("expected", expected.pem)
      .with("server", *encoded);
  return refuse(SSL_AD_BAD_CERTIFICATE);
}

// A certificate without the extension would be good for everything.
bool names_server_auth(X509* leaf) {
  // For a certificate without the extension BoringSSL reports all usages as set, so the flag that
  // the extension exists must be tested too.
  return (X509_get_extension_flags(leaf) & EXFLAG_XKUSAGE) &&
         (X509_get_extended_key_usage(leaf) & XKU_SSL_SERVER);
}

// The certificates sent by the server serve only as links; the path has to end at one of the
// bundle's anchors.
Verdict validate_server_chain(const CaBundle& bundle, X509* leaf, STACK_OF(X509) * chain) {
  bssl::UniquePtr<X509_STORE_CTX> check(X509_STORE_CTX_new());
  if (!check) {
    LOG_ERROR("Failed to create X509 store context").with("err", ErrorStack::take());
    return refuse(SSL_AD_INTERNAL_ERROR);
  }
  const std::string& name = bundle.server_name;
  // The host name is set before verification, so that `X509_verify_cert` checks it together with
  // the chain.
  bool is_ready =
      X509_STORE_CTX_init(check.get(), bundle.anchors.get(), leaf, chain) &&
      X509_VERIFY_PARAM_set1_host(X509_STORE_CTX_get0_param(check.get()), name.data(), name.size());
  // Failed preparation is mapped to -1, the same as an error inside verification. Below zero means
  // that no verdict was reached and gives an internal error; zero is a verdict against the
  // certificate.
  int verified = is_ready ? X509_verify_cert(check.get()) : -1;
  if (verified < 0) {
    LOG_ERROR("Error while verifying server certificate chain").with("err", ErrorStack::take());
    return refuse(SSL_AD_INTERNAL_ERROR);
  }
  if (verified == 0) {
    LOG_ERROR("Server certificate failed PKIX chain/hostname validation against the CA bundle")
        .with("error", X509_verify_cert_error_string(X509_STORE_CTX_get_error(check.get())))
        .with("error_depth", X509_STORE_CTX_get_error_depth(check.get()))
        .with("expected_hostname", name);
    return refuse(SSL_AD_BAD_CERTIFICATE);
  }
  // No purpose was set for the verification above, so the usage is checked here separately.
  if (names_server_auth(leaf)) return {};
  LOG_ERROR(
      "Server leaf certificate is not valid for TLS server authentication (missing serverAuth "
      "EKU)");
  return refuse(SSL_AD_BAD_CERTIFICATE);
}

}  // namespace

// Without a PKIX configuration the server's key from the registration is pinned and the SNI is one
// of four built-in names, chosen by team or consumer and by usage.
tunnel_protocol::EstablishmentResult<EdgeTlsConfig> resolve_edge_tls_config(
    const edge_dialer::EdgeTunnelRegistration& registration, TunnelUsage usage) {
  using Failure = tunnel_protocol::ConnectionEstablishmentError;
  const auto& pkix = registration.masque_pkix;
  if (!pkix) {
    return EdgeTlsConfig{PinnedKey{registration.server_public_key},
                         std::string(builtin_sni(registration.id.is_team(), usage))};
  }
  const std::string& sni = usage == TunnelUsage::L3Tunnel ? pkix->sni.tunnel : pkix->sni.proxy;
  // The same string is offered as SNI and later demanded as the certificate's host name, so it
  // must not be empty. It is tested before the anchors are parsed.
  if (sni.empty()) {
    return std::unexpected(
        Failure{Failure::InvalidPkixConfig,
                fmt::format("empty {} SNI in pkix_config", record::to_debug(usage))});
  }
  auto anchors = read_trust_anchors(pkix->ca_bundle.pem());
  if (!anchors) return std::unexpected(Failure{Failure::InvalidPkixConfig, anchors.error()});
  return EdgeTlsConfig{CaBundle{*std::move(anchors), sni}, sni};
}

Verdict validate_server(const ServerAuth& auth, STACK_OF(X509) * chain) {
  // Also covers a null chain, for which the count is 0. The leaf is the first element, so there
  // must be one before it is taken.
  if (sk_X509_num(chain) == 0) return refuse(SSL_AD_CERTIFICATE_UNKNOWN);
  X509* leaf = sk_X509_value(chain, 0);
  if (const auto* pinned = std::get_if<PinnedKey>(&auth))
    return validate_server_pubkey(*pinned, leaf);
  return validate_server_chain(std::get<CaBundle>(auth), leaf, chain);
}

}  // namespace masque

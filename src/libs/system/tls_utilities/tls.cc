/*
 * Puts together the BoringSSL contexts behind the client configurations. Each starts from the same
 * range of protocol versions. Those that verify servers then get a store of roots, while the FIPS
 * ones are narrowed in suites, curves and signatures as well. The last configuration accepts
 * certificates without a look at their chain and is built once for all callers.
 */
#include "tls_utilities/tls.h"

#include "error/try.h"
#include "tls_utilities/roots.h"
#include "tls_utilities/unsafe_config.h"

namespace tls_utilities {
namespace {

using Certificate = std::shared_ptr<const tls::ClientCertificate>;

bssl::UniquePtr<SSL_CTX> new_context() {
  bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  SSL_CTX_set_min_proto_version(context.get(), TLS1_2_VERSION);
  SSL_CTX_set_max_proto_version(context.get(), TLS1_3_VERSION);
  return context;
}

// Without SSL_VERIFY_PEER a BoringSSL client finishes the handshake even when the chain does not
// verify. The context takes over the store, hence the release.
void trust(SSL_CTX& context, bssl::UniquePtr<X509_STORE> roots) {
  SSL_CTX_set_verify(&context, SSL_VERIFY_PEER, nullptr);
  SSL_CTX_set_cert_store(&context, roots.release());
}

tls::ClientConfig fips_client_config(bssl::UniquePtr<X509_STORE> roots, Certificate certificate) {
  // In order of preference. One list serves both for what the server may sign with and for what a
  // client certificate signs with.
  static constexpr std::uint16_t signatures[] = {
      SSL_SIGN_ECDSA_SECP256R1_SHA256, SSL_SIGN_RSA_PSS_RSAE_SHA256, SSL_SIGN_RSA_PKCS1_SHA256,
      SSL_SIGN_ECDSA_SECP384R1_SHA384, SSL_SIGN_RSA_PSS_RSAE_SHA384, SSL_SIGN_RSA_PKCS1_SHA384,
      SSL_SIGN_RSA_PSS_RSAE_SHA512,    SSL_SIGN_RSA_PKCS1_SHA512};
  bssl::UniquePtr<SSL_CTX> context = new_context();
  // A policy is the only way to choose the suites of TLS 1.3, and this one leaves AES-256-GCM
  // alone. What else it narrows is set anew.
  SSL_CTX_set_compliance_policy(context.get(), ssl_compliance_policy_wpa3_192_202304);
  // This and the cipher and curve lists below must come after the policy, which writes the same
  // settings and would overwrite them.
  SSL_CTX_set_verify_algorithm_prefs(context.get(), signatures, std::size(signatures));
  SSL_CTX_set_signing_algorithm_prefs(context.get(), signatures, std::size(signatures));
  // Concerns TLS 1.2 only. The strict variant fails on a name it does not know, where the plain
  // one would pass over it.
  SSL_CTX_set_strict_cipher_list(context.get(),
                                 "ECDHE-RSA-AES256-GCM-SHA384:ECDHE-ECDSA-AES256-GCM-SHA384");
  SSL_CTX_set1_curves_list(context.get(), "P-256:P-384");
  trust(*context, std::move(roots));
  // With no certificate the context stays as it is, and the client has none to show when a server
  // asks.
  if (certificate) tls::use_client_certificate(*context, std::move(certificate));
  return tls::ClientConfig(std::move(context));
}

}  // namespace

tls::ClientConfig owned_fips_client_config(Certificate certificate) {
  return fips_client_config(builtin_roots(), std::move(certificate));
}

error::Result<tls::ClientConfig> owned_fips_platform_client_config(Certificate certificate) {
  return fips_client_config(TRY(system_roots()), std::move(certificate));
}

tls::ClientConfig actually_reasonable_config() {
  bssl::UniquePtr<SSL_CTX> context = new_context();
  trust(*context, builtin_roots());
  return tls::ClientConfig(std::move(context));
}

error::Result<tls::ClientConfig> platform_client_config() {
  bssl::UniquePtr<SSL_CTX> context = new_context();
  // On failure TRY returns from here, and the half-made context is freed by its pointer.
  trust(*context, TRY(system_roots()));
  return tls::ClientConfig(std::move(context));
}

const tls::ClientConfig& no_client_or_fips_validation_config() {
  // More than BoringSSL takes by itself: nobody chose the certificates of these servers for us.
  static constexpr std::uint16_t signatures[] = {SSL_SIGN_ECDSA_SECP256R1_SHA256,
                                                 SSL_SIGN_ECDSA_SECP384R1_SHA384,
                                                 SSL_SIGN_ECDSA_SECP521R1_SHA512,
                                                 SSL_SIGN_ED25519,
                                                 SSL_SIGN_RSA_PSS_RSAE_SHA256,
                                                 SSL_SIGN_RSA_PSS_RSAE_SHA384,
                                                 SSL_SIGN_RSA_PSS_RSAE_SHA512,
                                                 SSL_SIGN_RSA_PKCS1_SHA256,
                                                 SSL_SIGN_RSA_PKCS1_SHA384,
                                                 SSL_SIGN_RSA_PKCS1_SHA512,
                                                 SSL_SIGN_ECDSA_SHA1,
                                                 SSL_SIGN_RSA_PKCS1_SHA1};
  // Made at the first call and never destroyed, so the reference stays valid until the process
  // ends. Initialisation of a local static is thread-safe, so first calls may come from several
  // threads at once.
  static const auto& config = *new auto([] {
    bssl::UniquePtr<SSL_CTX> context = new_context();
    SSL_CTX_set_verify_algorithm_prefs(context.get(), signatures, std::size(signatures));
    // The callback replaces the whole check of chain, name and dates. BoringSSL still verifies the
    // handshake's signature with the key in the certificate, so a server that merely copies a
    // certificate fails.
    SSL_CTX_set_custom_verify(context.get(), SSL_VERIFY_PEER,
                              [](SSL*, std::uint8_t*) { return ssl_verify_ok; });
    return tls::ClientConfig(std::move(context));
  }());
  return config;
}

}  // namespace tls_utilities

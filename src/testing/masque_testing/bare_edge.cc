/*
 * Builds a TLS server context around a certificate made on the spot from the given key.
 */
#include "masque_testing/bare_edge.h"

#include <openssl/ssl.h>

namespace masque_testing {

bssl::UniquePtr<SSL_CTX> server_context(const cert_utils::KeyPair& key) {
  bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  SSL_CTX_use_certificate(context.get(), cert_utils::Certificate::create(key).value().to_boring());
  SSL_CTX_use_PrivateKey(context.get(), key.to_boring());
  SSL_CTX_set1_curves_list(context.get(), "X25519KYBER:X25519:P-256");
  // A client without a certificate fails the handshake; the callback then accepts whichever
  // certificate was sent, without looking at it.
  SSL_CTX_set_custom_verify(context.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                            [](SSL*, std::uint8_t*) { return ssl_verify_ok; });
  return context;
}

}  // namespace masque_testing

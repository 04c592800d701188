/*
 * Lets a handshake use a key that may take its time to sign. BoringSSL's callbacks do not call
 * sign() themselves: one puts the certificates on the connection, one stores the message in the
 * connection's Signing and asks for a retry, and one hands over the signature once the driver of
 * the handshake has put it there. Signing::attach must come before the handshake, as the callbacks
 * find their state through it.
 */
#include "tls/signing.h"

#include <algorithm>

namespace tls {
namespace {

using Certificate = std::shared_ptr<const ClientCertificate>;

ssl_private_key_result_t begin_signature(SSL* ssl, std::uint8_t*, std::size_t*, std::size_t,
                                         std::uint16_t, const std::uint8_t* in, std::size_t size) {
  Signing& signing = Signing::of(*ssl);
  // Copied, because signing happens after this call has returned.
  signing.message.assign(in, in + size);
  // Otherwise the signature of an earlier message would be handed out for this one.
  signing.signature.reset();
  return ssl_private_key_retry;
}

// Only servers decrypt.
ssl_private_key_result_t decrypt(SSL*, std::uint8_t*, std::size_t*, std::size_t,
                                 const std::uint8_t*, std::size_t) {
  return ssl_private_key_failure;
}

ssl_private_key_result_t finish_signature(SSL* ssl, std::uint8_t* out, std::size_t* out_size,
                                          std::size_t room) {
  const auto& signature = Signing::of(*ssl).signature;
  if (!signature) return ssl_private_key_retry;
  if (!*signature || (*signature)->size() > room) return ssl_private_key_failure;
  std::ranges::copy(**signature, out);
  *out_size = (*signature)->size();
  return ssl_private_key_success;
}

constexpr SSL_PRIVATE_KEY_METHOD private_key = {begin_signature, decrypt, finish_signature};

// Called when the server asks for a certificate. Without one, the handshake goes on and the server
// decides.
int choose_certificate(SSL* ssl, void* argument) {
  const auto& certificate = *static_cast<const Certificate*>(argument);
  const std::uint16_t* accepted = nullptr;
  std::size_t count = SSL_get0_peer_verify_algorithms(ssl, &accepted);
  std::uint16_t algorithm = certificate->algorithm();
  if (certificate->chain().empty() ||
      std::ranges::find(accepted, accepted + count, algorithm) == accepted + count)
    return 1;

  // Holds the buffers until the end of this function; the connection takes references of its own.
  std::vector<bssl::UniquePtr<CRYPTO_BUFFER>> owned;
  std::vector<CRYPTO_BUFFER*> chain;
  for (const auto& der : certificate->chain()) {
    owned.emplace_back(CRYPTO_BUFFER_new(der.data(), der.size(), nullptr));
    chain.push_back(owned.back().get());
  }
  Signing::of(*ssl).certificate = certificate;
  // With the key's algorithm as the only preference, BoringSSL cannot choose one that sign() does
  // not produce.
  return SSL_set_chain_and_key(ssl, chain.data(), chain.size(), nullptr, &private_key) &&
         SSL_set_signing_algorithm_prefs(ssl, &algorithm, 1);
}

void release_certificate(void*, void* certificate, CRYPTO_EX_DATA*, int, long, void*) {
  delete static_cast<Certificate*>(certificate);
}

}  // namespace

void Signing::attach(SSL& ssl, Signing& signing) { SSL_set_app_data(&ssl, &signing); }
Signing& Signing::of(const SSL& ssl) { return *static_cast<Signing*>(SSL_get_app_data(&ssl)); }

void use_client_certificate(SSL_CTX& context, Certificate certificate) {
  static const int place =
      SSL_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, release_certificate);
  auto* owned = new Certificate(std::move(certificate));
  // From here on the context owns the pointer and frees it by release_certificate, so the
  // callback's argument lives as long as the context.
  SSL_CTX_set_ex_data(&context, place, owned);
  SSL_CTX_set_cert_cb(&context, choose_certificate, owned);
}

}  // namespace tls

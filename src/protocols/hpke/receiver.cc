/*
 * Opens a single HPKE message in Base mode. The key's decapsulation gives a shared secret, the key
 * schedule turns it and `info` into an AES-256-GCM key and a nonce, and the cipher checks the tag
 * and decrypts. Bad input comes back as an Error, whereas a failing library call in the derivation
 * or setup is thrown as std::bad_alloc.
 */
#include "hpke/receiver.h"

#include <openssl/aead.h>
#include <openssl/digest.h>
#include <openssl/err.h>
#include <openssl/hkdf.h>

#include <array>
#include <new>
#include <vector>

namespace hpke {

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::size_t hash_size = 32;
constexpr std::uint8_t base_mode = 0;

// RFC 9180 section 5.1: the KEM, the KDF and the AEAD.
constexpr std::string_view suite("HPKE\x64\x7a\x00\x01\x00\x02", 10);

void append(std::vector<std::uint8_t>& out, std::string_view text) {
  out.insert(out.end(), text.begin(), text.end());
}

// Section 4. The secrets are salts and keys here, never part of `input`.
secret::Bytes labeled_extract(Bytes salt, std::string_view label, std::string_view input) {
  std::vector<std::uint8_t> labeled;
  for (std::string_view part : {std::string_view("HPKE-v1"), suite, label, input}) {
    append(labeled, part);
  }
  secret::Bytes key(hash_size);
  std::size_t size = 0;
  if (!HKDF_extract(key.reveal().data(), &size, EVP_sha256(), labeled.data(), labeled.size(),
                    salt.data(), salt.size())) {
    throw std::bad_alloc();
  }
  return key;
}

secret::Bytes labeled_expand(const secret::Bytes& key, std::string_view label, Bytes context,
                             std::size_t size) {
  // The output size goes in front as two bytes, the high one fixed at 0, so `size` must not exceed
  // 255. The callers ask for 32 and 12.
  std::vector<std::uint8_t> labeled = {0, static_cast<std::uint8_t>(size)};
  for (std::string_view part : {std::string_view("HPKE-v1"), suite, label}) append(labeled, part);
  labeled.insert(labeled.end(), context.begin(), context.end());
  secret::Bytes out(size);
  if (!HKDF_expand(out.reveal().data(), size, EVP_sha256(), key.reveal().data(), hash_size,
                   labeled.data(), labeled.size())) {
    throw std::bad_alloc();
  }
  return out;
}

struct Schedule {
  secret::Bytes key, base_nonce;
};

// Section 5.1, without a pre-shared key.
Schedule schedule(const secret::Bytes& shared, std::string_view info) {
  // The context is the mode and two hashes, 1 + 32 + 32 = 65 bytes. Both expansions below use it,
  // so a different `info` changes the key as well as the nonce.
  std::vector<std::uint8_t> context = {base_mode};
  for (const secret::Bytes& hash :
       {labeled_extract({}, "psk_id_hash", ""), labeled_extract({}, "info_hash", info)}) {
    context.insert(context.end(), hash.reveal().begin(), hash.reveal().end());
  }
  // The shared secret is the salt here, and the input is empty because there is no pre-shared key.
  secret::Bytes secret = labeled_extract(shared.reveal(), "secret", "");
  return {.key = labeled_expand(secret, "key", context, 32),
          .base_nonce = labeled_expand(secret, "base_nonce", context, 12)};
}

}  // namespace

std::string_view to_text(Error error) {
  return error == Error::EncapsulatedKeySize ? "EncapsulatedKeySize" : "OpenError";
}

std::expected<secret::Bytes, Error> open(const XWingKey& key, std::string_view info,
                                         const Sealed& sealed) {
  // This must come before first<>(), whose behaviour is undefined on a shorter span.
  if (sealed.encapsulated_key.size() != XWingKey::ciphertext_size) {
    return std::unexpected(Error::EncapsulatedKeySize);
  }
  constexpr std::size_t tag_size = 16;
  // Without this check the subtraction below would wrap: 15 - 16 would ask for a huge buffer.
  // Exactly 16 bytes are a tag over an empty message.
  if (sealed.cipher_text.size() < tag_size) return std::unexpected(Error::OpenError);
  // A changed encapsulated key gives no error here, just another secret. It comes to light when
  // the tag does not match.
  auto shared = key.decapsulate(sealed.encapsulated_key.first<XWingKey::ciphertext_size>());
  // The nonce of the first message is the base nonce itself.
  auto [aead_key, nonce] = schedule(shared, info);

  bssl::ScopedEVP_AEAD_CTX context;
  if (!EVP_AEAD_CTX_init(context.get(), EVP_aead_aes_256_gcm(), aead_key.reveal().data(),
                         aead_key.reveal().size(), tag_size, nullptr)) {
    throw std::bad_alloc();
  }
  secret::Bytes plain(sealed.cipher_text.size() - tag_size);
  std::size_t size = 0;
  if (!EVP_AEAD_CTX_open(context.get(), plain.reveal().data(), &size, plain.reveal().size(),
                         nonce.reveal().data(), nonce.reveal().size(), sealed.cipher_text.data(),
                         sealed.cipher_text.size(), sealed.aad.data(), sealed.aad.size())) {
    // The library leaves its failure in the error queue of the thread, where later code could take
    // it for its own.
    ERR_clear_error();
    return std::unexpected(Error::OpenError);
  }
  // With GCM the plain text is exactly as long as the cipher text without its tag, so the buffer
  // needs no trimming to `size`.
  return plain;
}

}  // namespace hpke

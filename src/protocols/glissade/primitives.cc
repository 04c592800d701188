#include "glissade/primitives.h"

#include <openssl/aead.h>
#include <openssl/curve25519.h>
#include <openssl/err.h>
#include <openssl/mem.h>

#include <algorithm>
#include <string_view>

#include "glissade/blake2s.h"
#include "platform/random.h"
#include "text/bytes.h"

namespace glissade {

namespace {

Hash labelled_key(std::string_view label, const PublicKey& receiver) {
  return b2s_hash(text::bytes_of(label), receiver);
}

struct Aead {
  Aead(Bytes key, Bytes nonce) {
    auto* kind = nonce.size() == 24 ? EVP_aead_xchacha20_poly1305() : EVP_aead_chacha20_poly1305();
    EVP_AEAD_CTX_init(&context, kind, key.data(), key.size(), tag_size, nullptr);
  }
  ~Aead() { OPENSSL_cleanse(&context, sizeof context); }

  EVP_AEAD_CTX context;
};

}  // namespace

Key::Key(std::span<const std::uint8_t, 32> plain) { std::ranges::copy(plain, bytes.begin()); }

Key::~Key() { OPENSSL_cleanse(bytes.data(), bytes.size()); }

Key Key::random() {
  Key key;
  platform::fill_random(key.bytes);
  return key;
}

Hash b2s_hash(Bytes first, Bytes second) {
  Hash hash;
  Blake2s(hash.size()).add(first).add(second).finish(hash);
  return hash;
}

// RFC 2104.
Key b2s_hmac(const Key& key, Bytes first, Bytes second) {
  auto keyed = [&key](std::uint8_t pad) {
    Blake2s hash(32);
    for (std::size_t i = 0; i < Blake2s::block_size; ++i) {
      hash.add(bytes_of(std::uint8_t(i < key.bytes.size() ? key.bytes[i] ^ pad : pad)));
    }
    return hash;
  };
  Key inner, outer;
  keyed(0x36).add(first).add(second).finish(inner.bytes);
  keyed(0x5c).add(inner.bytes).finish(outer.bytes);
  return outer;
}

Mac b2s_keyed_mac_16(Bytes key, Bytes first, Bytes second) {
  Mac mac;
  Blake2s(mac.size(), key).add(first).add(second).finish(mac);
  return mac;
}

std::array<std::uint8_t, 24> b2s_mac_24(Bytes key, Bytes input) {
  std::array<std::uint8_t, 24> mac;
  Blake2s(mac.size(), key).add(input).finish(mac);
  return mac;
}

bool equal_in_constant_time(Bytes a, Bytes b) {
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

Hash mac1_key(const PublicKey& receiver) { return labelled_key("mac1----", receiver); }
Hash cookie_key(const PublicKey& receiver) { return labelled_key("cookie--", receiver); }

PublicKey public_key_of(const Key& private_key) {
  PublicKey key;
  X25519_public_from_private(key.data(), private_key.bytes.data());
  return key;
}

std::optional<Key> shared_secret(const Key& private_key, const PublicKey& public_key) {
  Key secret;
  if (!X25519(secret.bytes.data(), private_key.bytes.data(), public_key.data()))
    return std::nullopt;
  return secret;
}

void aead_seal(Bytes key, Bytes nonce, Bytes plain, Bytes associated, WritableBytes sealed) {
  Aead aead(key, nonce);
  std::size_t size = 0;
  EVP_AEAD_CTX_seal(&aead.context, sealed.data(), &size, sealed.size(), nonce.data(), nonce.size(),
                    plain.data(), plain.size(), associated.data(), associated.size());
}

bool aead_open(Bytes key, Bytes nonce, Bytes sealed, Bytes associated, WritableBytes plain) {
  Aead aead(key, nonce);
  std::size_t size = 0;
  if (EVP_AEAD_CTX_open(&aead.context, plain.data(), &size, plain.size(), nonce.data(),
                        nonce.size(), sealed.data(), sealed.size(), associated.data(),
                        associated.size())) {
    return true;
  }
  ERR_clear_error();
  return false;
}

}  // namespace glissade

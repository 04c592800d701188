// The functions that the protocol is made of (section 5.4 of the whitepaper).

#pragma once

#include <optional>

#include "glissade/messages.h"

namespace glissade {

// 32 secret bytes, wiped when they go.
struct Key {
  Key() = default;
  explicit Key(std::span<const std::uint8_t, 32> plain);
  Key(const Key&) = default;
  Key& operator=(const Key&) = default;
  ~Key();

  static Key random();

  std::array<std::uint8_t, 32> bytes{};
};

using Hash = std::array<std::uint8_t, 32>;

Hash b2s_hash(Bytes first, Bytes second = {});
Key b2s_hmac(const Key& key, Bytes first, Bytes second = {});
Mac b2s_keyed_mac_16(Bytes key, Bytes first, Bytes second = {});
std::array<std::uint8_t, 24> b2s_mac_24(Bytes key, Bytes input);
bool equal_in_constant_time(Bytes a, Bytes b);

// The keys for messages that go to the owner of this public key.
Hash mac1_key(const PublicKey& receiver);
Hash cookie_key(const PublicKey& receiver);

PublicKey public_key_of(const Key& private_key);
// None for a point of small order, with which anybody would know the result.
std::optional<Key> shared_secret(const Key& private_key, const PublicKey& public_key);

// ChaCha20-Poly1305 for a nonce of 12 bytes, XChaCha20-Poly1305 for one of 24. What is sealed is
// longer by a tag.
void aead_seal(Bytes key, Bytes nonce, Bytes plain, Bytes associated, WritableBytes sealed);
[[nodiscard]] bool aead_open(Bytes key, Bytes nonce, Bytes sealed, Bytes associated,
                             WritableBytes plain);

}  // namespace glissade

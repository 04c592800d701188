/*
 * Makes connection ids from given or random bytes, and derives the reset token of an id from the
 * key and the id, so that no token needs storing.
 */
#include "corvel_wire/connection_id.h"

#include <openssl/digest.h>
#include <openssl/hkdf.h>
#include <openssl/rand.h>

#include <stdexcept>

#include "text/hex.h"

namespace corvel_wire {

std::optional<ConnectionId> ConnectionId::from_bytes(Bytes bytes) {
  if (bytes.size() > max_size) return std::nullopt;
  // Bytes behind the size stay zero: the defaulted comparison takes in the whole array.
  ConnectionId id;
  std::ranges::copy(bytes, id.bytes_.begin());
  id.size_ = static_cast<std::uint8_t>(bytes.size());
  return id;
}

ConnectionId ConnectionId::random(std::size_t size) {
  ConnectionId id;
  id.size_ = static_cast<std::uint8_t>(std::min(size, max_size));
  RAND_bytes(id.bytes_.data(), id.size_);
  return id;
}

std::string ConnectionId::to_text() const { return text::to_hex(bytes()); }

ResetToken StatelessResetKey::derive_token(const ConnectionId& id) const {
  std::array<std::uint8_t, EVP_MAX_MD_SIZE> extracted;
  std::size_t size = 0;
  // The key goes in as the salt and the id as the secret, which makes this the HMAC-SHA256 of the
  // id under the key. The token is the first 16 of its 32 bytes.
  if (!HKDF_extract(extracted.data(), &size, EVP_sha256(), id.bytes().data(), id.size(),
                    bytes.data(), bytes.size())) {
    throw std::runtime_error("HKDF_extract failed");
  }
  ResetToken token;
  std::copy_n(extracted.begin(), token.size(), token.begin());
  return token;
}

}  // namespace corvel_wire

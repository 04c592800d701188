/*
 * Keeps a secret in one heap block of fixed size. The copying constructors start from the zeroing
 * one, so each allocation is made there, and the destructor wipes the block before it frees it.
 * Text only views those bytes as characters.
 */
#include "secret/secret.h"

#include <openssl/mem.h>

#include <algorithm>

#include "text/bytes.h"

namespace secret {

Bytes::Bytes(std::size_t size) : data_(new std::uint8_t[size]()), size_(size) {}

Bytes::Bytes(std::span<const std::uint8_t> plain) : Bytes(plain.size()) {
  std::ranges::copy(plain, data_);
}

Bytes::Bytes(const Bytes& other) : Bytes(other.reveal()) {}

Bytes::~Bytes() {
  // A plain memset just before delete[] could be optimised away as a dead store; OPENSSL_cleanse
  // is not.
  OPENSSL_cleanse(data_, size_);
  delete[] data_;
}

std::span<const std::uint8_t> Bytes::reveal() const { return {data_, size_}; }
std::span<std::uint8_t> Bytes::reveal() { return {data_, size_}; }
std::string Bytes::to_debug() const { return "REDACTED"; }

bool Bytes::operator==(const Bytes& other) const {
  // Sizes are compared first, so CRYPTO_memcmp reads no further than either block reaches.
  return size_ == other.size_ && CRYPTO_memcmp(data_, other.data_, size_) == 0;
}

Text::Text(std::string_view plain) : characters_(text::bytes_of(plain)) {}

Text Text::take(std::string& plain) {
  Text text(plain);
  plain.resize(plain.capacity());  // also what an earlier, longer text left behind
  OPENSSL_cleanse(plain.data(), plain.size());
  plain.clear();
  return text;
}

std::string_view Text::reveal() const { return text::characters_of(characters_.reveal()); }

}  // namespace secret

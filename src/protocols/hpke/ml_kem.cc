/*
 * Builds ML-KEM-768 out of polynomial arithmetic and Keccak. The constructor expands a seed into
 * the secret vector and the public key, and hashes that key. Decapsulation recovers a message from
 * the ciphertext, derives the shared secret and fresh randomness from it, and runs the same
 * encryption a sender would to compare the results. Products are taken between transformed
 * polynomials, while messages and the noise of a ciphertext are added after transforming back.
 */
#include "hpke/ml_kem.h"

#include <openssl/mem.h>

#include <algorithm>

#include "hpke/keccak.h"

namespace hpke {

namespace {

constexpr std::size_t rank = 3;
constexpr std::size_t packed = 384;          // a polynomial with all its bits
constexpr unsigned u_bits = 10, v_bits = 4;  // what a ciphertext keeps of its polynomials
constexpr std::size_t u_size = 32uz * u_bits;

using Seed = std::span<const std::uint8_t, 32>;

// Takes small polynomials from one secret seed, each from a stream of its own.
class SmallPolynomials {
 public:
  explicit SmallPolynomials(Seed seed) : seed_(seed) {}

  // The counter separates the streams, so the order of calls decides which polynomial comes out.
  // Encryption uses 0 to 2 for `y`, 3 to 5 for the noise of `u` and 6 for that of `v`; another
  // order would no longer agree with other implementations.
  Polynomial next() {
    secret::Bytes random(128);
    Keccak::shake256().add(seed_).add(std::array{count_++}).take(random.reveal());
    return Polynomial::small(random.reveal().first<128>());
  }
  // Braces evaluate their elements from left to right, which keeps the counter in step with the
  // index.
  Vector next_vector() { return {next(), next(), next()}; }

 private:
  Seed seed_;
  std::uint8_t count_ = 0;
};

// A row of the public matrix, or one of its columns.
Vector matrix_row(Seed seed, std::uint8_t row) {
  return {Polynomial::uniform(seed, 0, row), Polynomial::uniform(seed, 1, row),
          Polynomial::uniform(seed, 2, row)};
}
// Encryption multiplies by the transposed matrix, so the two index bytes trade places compared
// with matrix_row.
Vector matrix_column(Seed seed, std::uint8_t column) {
  return {Polynomial::uniform(seed, column, 0), Polynomial::uniform(seed, column, 1),
          Polynomial::uniform(seed, column, 2)};
}

// FIPS 203 algorithm 14.
std::array<std::uint8_t, MlKem768Key::ciphertext_size> encrypt(
    const MlKem768Key::PublicKey& public_key, std::span<const std::uint8_t> message, Seed random) {
  std::span key(public_key);
  Vector t;
  for (std::size_t i = 0; i < rank; ++i) {
    t[i] = Polynomial::unpack(key.subspan(i * packed, packed), 12);
  }
  SmallPolynomials small(random);
  Vector y = small.next_vector(), noise = small.next_vector();
  // Only `y` is transformed, as it gets multiplied. The noise is added to results that were
  // already transformed back.
  for (Polynomial& each : y) each.transform();

  std::array<std::uint8_t, MlKem768Key::ciphertext_size> ciphertext;
  std::span out(ciphertext);
  for (std::size_t i = 0; i < rank; ++i) {
    Polynomial u = matrix_column(key.last<32>(), static_cast<std::uint8_t>(i)) * y;
    u.transform_back();
    u += noise[i];
    u.pack(out.subspan(i * u_size, u_size), u_bits);
  }
  Polynomial v = t * y;
  v.transform_back();
  v += small.next();
  // A message bit of 1 becomes 1665, about half of 3329, and a 0 stays 0. That distance lets the
  // bit survive the noise.
  v += Polynomial::unpack(message, 1);
  // The three parts of `u` take 3 * 320 = 960 bytes, which leaves 128 for `v`: 256 coefficients of
  // 4 bits.
  v.pack(out.subspan(rank * u_size), v_bits);
  return ciphertext;
}

}  // namespace

// Algorithms 13 and 16.
MlKem768Key::MlKem768Key(std::span<const std::uint8_t, seed_size> seed)
    : rejection_(seed.last<32>()) {
  secret::Bytes expanded(64);
  Keccak::sha3_512()
      .add(seed.first<32>())
      .add(std::array{std::uint8_t{rank}})
      .take(expanded.reveal());
  std::span matrix_seed = expanded.reveal().first<32>();

  SmallPolynomials small(expanded.reveal().last<32>());
  secret_ = small.next_vector();
  for (Polynomial& each : secret_) each.transform();
  std::span out(public_key_);
  for (std::size_t i = 0; i < rank; ++i) {
    Polynomial t = small.next();
    t.transform();
    // The sum stays transformed and is packed that way, so encrypt() can multiply by it right
    // after unpacking.
    t += matrix_row(matrix_seed, static_cast<std::uint8_t>(i)) * secret_;
    t.pack(out.subspan(i * packed, packed), 12);
  }
  std::ranges::copy(matrix_seed, out.last<32>().begin());
  // The hash covers the whole key, 3 * 384 bytes and the matrix seed, so it has to come after both
  // are written.
  Keccak::sha3_256().add(public_key_).take(public_hash_);
}

// Algorithms 15 and 18.
secret::Bytes MlKem768Key::decapsulate(
    std::span<const std::uint8_t, ciphertext_size> ciphertext) const {
  Vector u;
  for (std::size_t i = 0; i < rank; ++i) {
    u[i] = Polynomial::unpack(ciphertext.subspan(i * u_size, u_size), u_bits);
    u[i].transform();
  }
  Polynomial mask = secret_ * u;
  mask.transform_back();
  Polynomial noisy = Polynomial::unpack(ciphertext.subspan(rank * u_size), v_bits);
  noisy -= mask;
  secret::Bytes message(32);
  // Rounding to one bit removes the noise: 1600 gives (3200 + 1664) / 3329 = 1, while 100 gives 0
  // and 3300 gives 2, whose lowest bit is 0.
  noisy.pack(message.reveal(), 1);

  secret::Bytes derived(64), shared(32);
  // The first half is the shared secret, the second the randomness for encrypting again.
  Keccak::sha3_512().add(message.reveal()).add(public_hash_).take(derived.reveal());
  Keccak::shake256().add(rejection_.reveal()).add(ciphertext).take(shared.reveal());

  // Encrypting the message again shows whether the sender was honest. Which of the two secrets
  // comes out must not show in the time.
  auto again = encrypt(public_key_, message.reveal(), derived.reveal().last<32>());
  unsigned difference = 0;
  for (std::size_t i = 0; i < ciphertext_size; ++i) difference |= ciphertext[i] ^ again[i];
  // A difference of 0 wraps to 0xffffffff and leaves 0xff; 1 to 255 become 0 to 254, which the
  // shift turns into 0.
  auto honest = static_cast<std::uint8_t>((difference - 1) >> 8);  // 0xff or 0
  for (std::size_t i = 0; i < 32; ++i) {
    std::uint8_t& byte = shared.reveal()[i];
    // With 0xff the two XORs cancel `byte` and leave the derived one; with 0 `byte` stays as it
    // is.
    byte = static_cast<std::uint8_t>(byte ^ (honest & (byte ^ derived.reveal()[i])));
  }
  OPENSSL_cleanse(again.data(), again.size());
  return shared;
}

}  // namespace hpke

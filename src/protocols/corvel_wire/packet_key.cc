/*
 * Derives the keys of packet protection from a secret and applies them to packets in place. Each
 * way to make a PacketKey ends in Material::derive, which expands the secret into the payload key,
 * the iv and the next secret. To send, protect writes the number, seals the payload and masks the
 * header last. To receive, the order is reversed: unprotect_header comes first, the caller
 * restores the full number, and open then checks and decrypts, as the tag covers the header in its
 * unmasked form.
 */
#include "corvel_wire/packet_key.h"

#include <openssl/aead.h>
#include <openssl/aes.h>
#include <openssl/chacha.h>
#include <openssl/digest.h>
#include <openssl/err.h>
#include <openssl/hkdf.h>
#include <openssl/mem.h>

#include <vector>

#include "error/try.h"
#include "text/enum_table.h"

namespace corvel_wire {
namespace {

// The sample is taken as if the number had its full four bytes, because the receiver does not know
// the real size before it has the mask.
constexpr std::size_t sample_offset = 4;  // from the packet number
constexpr std::size_t sample_size = 16;

using Nonce = std::array<std::uint8_t, 12>;
using Mask = std::array<std::uint8_t, AES_BLOCK_SIZE>;  // five bytes are used

// Bytes that leave no copy behind.
struct Secret {
  // OPENSSL_cleanse is not optimized away as a plain memset before the end of a lifetime may be.
  // Each copy wipes its own room.
  ~Secret() { OPENSSL_cleanse(room.data(), room.size()); }
  Bytes bytes() const { return {room.data(), size}; }

  std::array<std::uint8_t, EVP_MAX_MD_SIZE> room{};
  std::size_t size = 0;
};

std::size_t key_size(Algorithm algorithm) { return algorithm == Algorithm::AES128_GCM ? 16 : 32; }

const EVP_AEAD* aead_of(Algorithm algorithm) {
  if (algorithm == Algorithm::ChaCha20_Poly1305) return EVP_aead_chacha20_poly1305();
  return algorithm == Algorithm::AES128_GCM ? EVP_aead_aes_128_gcm() : EVP_aead_aes_256_gcm();
}

// RFC 8446 section 7.1, with no context.
Result<Secret> hkdf_expand_label(Algorithm algorithm, Bytes secret, std::string_view label,
                                 std::size_t size) {
  constexpr std::string_view prefix = "tls13 ";
  // The high byte of the length is always 0, as the sizes that pass the check below fit in one
  // byte. For a 16-byte "quic key" the bytes are 0, 16, 6 + 8 = 14, then the prefixed label and a
  // 0 for the empty context.
  std::vector<std::uint8_t> info{0, static_cast<std::uint8_t>(size),
                                 static_cast<std::uint8_t>(prefix.size() + label.size())};
  info.insert(info.end(), prefix.begin(), prefix.end());
  info.insert(info.end(), label.begin(), label.end());
  info.push_back(0);

  Secret out{.size = size};
  const EVP_MD* digest = algorithm == Algorithm::AES256_GCM ? EVP_sha384() : EVP_sha256();
  // The size is tested first, so HKDF_expand never writes beyond the room.
  if (size > out.room.size() || !HKDF_expand(out.room.data(), size, digest, secret.data(),
                                             secret.size(), info.data(), info.size())) {
    return fail(Error::CryptoFail);
  }
  return out;
}

// A long header hides its low four bits, a short one five, with the key phase among them. The top
// bit is never masked, so sender and receiver choose alike.
std::uint8_t protected_bits(std::uint8_t first) { return first & 0x80 ? 0x0f : 0x1f; }

}  // namespace

std::string_view to_text(Algorithm algorithm) {
  constexpr text::EnumTable<Algorithm> names{{"AES128_GCM", "AES256_GCM", "ChaCha20_Poly1305"}};
  return names[algorithm];
}

struct PacketKey::Material {
  // The header key is given, not derived, because it must stay the same over key updates while all
  // else changes.
  static Result<PacketKey> derive(Algorithm algorithm, Bytes secret, const Secret& header_key) {
    const Secret key = TRY(hkdf_expand_label(algorithm, secret, "quic key", key_size(algorithm)));
    const Secret iv = TRY(hkdf_expand_label(algorithm, secret, "quic iv", sizeof(Nonce)));

    auto made = std::make_unique<Material>();
    made->algorithm = algorithm;
    made->next_secret = TRY(hkdf_expand_label(algorithm, secret, "quic ku", secret.size()));
    made->header_key = header_key;
    std::ranges::copy(iv.bytes(), made->iv.begin());
    made->aead.reset(EVP_AEAD_CTX_new(aead_of(algorithm), key.room.data(), key.size, tag_size));
    // AES takes its key size in bits: 16 bytes are 128, 32 bytes are 256.
    const auto bits = static_cast<unsigned>(8 * header_key.size);
    if (!made->aead || AES_set_encrypt_key(header_key.room.data(), bits, &made->header_aes) != 0) {
      return fail(Error::CryptoFail);
    }
    return PacketKey(std::move(made));
  }

  // An AES_KEY does not wipe itself, unlike the Secret members.
  ~Material() { OPENSSL_cleanse(&header_aes, sizeof header_aes); }

  Nonce nonce(std::uint64_t number) const {
    Nonce nonce = iv;
    // The number is laid big-endian over the last eight of the twelve bytes: 0x0102 changes
    // nonce[11] by 0x02 and nonce[10] by 0x01. A number must not be used twice with one key, or
    // the nonce would repeat.
    for (std::size_t i = 0; i < 8; ++i) nonce[11 - i] ^= static_cast<std::uint8_t>(number >> 8 * i);
    return nonce;
  }

  // RFC 9001 sections 5.4.3 and 5.4.4.
  Mask mask(const std::uint8_t* sample) const {
    Mask mask{};
    if (algorithm == Algorithm::ChaCha20_Poly1305) {
      std::uint32_t counter = 0;
      // The first four bytes of the sample are the block counter, lowest byte first, and the other
      // twelve are the nonce.
      for (std::size_t i = 0; i < 4; ++i) counter |= std::uint32_t{sample[i]} << 8 * i;
      // The input is all zeros, so what comes out is the key stream itself.
      CRYPTO_chacha_20(mask.data(), mask.data(), 5, header_key.room.data(), sample + 4, counter);
    } else {
      AES_encrypt(sample, mask.data(), &header_aes);
    }
    return mask;
  }

  Algorithm algorithm;
  bssl::UniquePtr<EVP_AEAD_CTX> aead;
  Nonce iv;
  // Kept beside header_aes because ChaCha20 uses the raw key and derive_next hands it on.
  Secret header_key;
  AES_KEY header_aes;
  Secret next_secret;
};

PacketKey::PacketKey(std::unique_ptr<Material> material) : material_(std::move(material)) {}
// These are defaulted here, where Material is complete, since unique_ptr needs that to delete it.
PacketKey::PacketKey(PacketKey&&) noexcept = default;
PacketKey& PacketKey::operator=(PacketKey&&) noexcept = default;
PacketKey::~PacketKey() = default;

Result<PacketKey> PacketKey::from_secret(Algorithm algorithm, Bytes secret) {
  const Secret header_key =
      TRY(hkdf_expand_label(algorithm, secret, "quic hp", key_size(algorithm)));
  return Material::derive(algorithm, secret, header_key);
}

Result<PacketKey> PacketKey::initial(Bytes first_dcid, bool of_server) {
  // RFC 9001 section 5.2.
  static constexpr std::uint8_t salt[] = {0x38, 0x76, 0x2c, 0xf7, 0xf5, 0x59, 0x34,
                                          0xb3, 0x4d, 0x17, 0x9a, 0xe6, 0xa4, 0xc8,
                                          0x0c, 0xad, 0xcc, 0xbb, 0x7f, 0x0a};
  Secret common;
  // Extraction sets the size to the 32 bytes of SHA-256, and the secret below takes the same size.
  if (!HKDF_extract(common.room.data(), &common.size, EVP_sha256(), first_dcid.data(),
                    first_dcid.size(), salt, sizeof salt)) {
    return fail(Error::CryptoFail);
  }
  // The label is all that separates the two directions; both ends know the id and can derive both
  // keys.
  const Secret secret = TRY(hkdf_expand_label(Algorithm::AES128_GCM, common.bytes(),
                                              of_server ? "server in" : "client in", common.size));
  return from_secret(Algorithm::AES128_GCM, secret.bytes());
}

// This key stays usable, so packets of the old phase that arrive late can still be opened.
Result<PacketKey> PacketKey::derive_next() const {
  return Material::derive(material_->algorithm, material_->next_secret.bytes(),
                          material_->header_key);
}

Result<> PacketKey::protect(WritableBytes packet, std::size_t number_offset,
                            std::uint64_t number) const {
  // Room for the sample is room for the tag as well: 4 + 16 bytes from the number on, less a
  // number of at most 4, leave at least 16, so `sealed.size() - tag_size` below cannot wrap.
  if (packet.size() < number_offset + sample_offset + sample_size) return fail(Error::CryptoFail);
  const std::size_t number_size = (packet[0] & 3) + 1;
  std::uint8_t* const number_bytes = packet.data() + number_offset;
  for (std::size_t i = 0; i < number_size; ++i) {
    // Only the low bytes are sent, highest first: 654360564 is 0x2700bff4 and goes out in three
    // bytes as 00 bf f4. The nonce still takes the whole number.
    number_bytes[i] = static_cast<std::uint8_t>(number >> 8 * (number_size - 1 - i));
  }

  const std::size_t header_size = number_offset + number_size;
  const WritableBytes sealed = packet.subspan(header_size);
  const Nonce nonce = material_->nonce(number);
  std::size_t size = 0;
  // Sealed in place, with the tag filling the last 16 bytes. The header with its number is
  // additional data and must not be masked yet.
  if (!EVP_AEAD_CTX_seal(material_->aead.get(), sealed.data(), &size, sealed.size(), nonce.data(),
                         nonce.size(), sealed.data(), sealed.size() - tag_size, packet.data(),
                         header_size)) {
    return fail(Error::CryptoFail);
  }

  // The sample is ciphertext, so the mask can be made only after the sealing.
  const Mask mask = material_->mask(number_bytes + sample_offset);
  packet[0] ^= mask[0] & protected_bits(packet[0]);
  for (std::size_t i = 0; i < number_size; ++i) number_bytes[i] ^= mask[1 + i];
  return {};
}

// Checks nothing but the length: with damage or a wrong key the fields are merely wrong, which
// open then finds. It changes the packet, so a second call would not give the same fields.
Result<HiddenFields> PacketKey::unprotect_header(WritableBytes packet,
                                                 std::size_t number_offset) const {
  if (packet.size() < number_offset + sample_offset + sample_size)
    return fail(Error::BufferTooShort);
  std::uint8_t* const number_bytes = packet.data() + number_offset;
  const Mask mask = material_->mask(number_bytes + sample_offset);
  // The first byte has to be restored before the size of the number can be read from it.
  packet[0] ^= mask[0] & protected_bits(packet[0]);

  // The test includes the long-form bit, so a long header never reports a key phase.
  HiddenFields fields{.number_size = (packet[0] & 3u) + 1, .key_phase = (packet[0] & 0x84) == 0x04};
  for (std::size_t i = 0; i < fields.number_size; ++i) {
    number_bytes[i] ^= mask[1 + i];
    fields.truncated_number = fields.truncated_number << 8 | number_bytes[i];
  }
  return fields;
}

Result<WritableBytes> PacketKey::open(WritableBytes packet, std::size_t payload_offset,
                                      std::uint64_t number) const {
  if (packet.size() < payload_offset + tag_size) return fail(Error::CryptoFail);
  const auto payload = packet.subspan(payload_offset, packet.size() - payload_offset - tag_size);
  const Nonce nonce = material_->nonce(number);
  // The header up to `payload_offset` is checked along with the payload, so it must already be
  // unmasked, and `number` must be the full one.
  if (!EVP_AEAD_CTX_open_gather(material_->aead.get(), payload.data(), nonce.data(), nonce.size(),
                                payload.data(), payload.size(), packet.last(tag_size).data(),
                                tag_size, packet.data(), payload_offset)) {
    ERR_clear_error();  // or the next handshake on this thread would take it for its own
    return fail(Error::CryptoFail);
  }
  return payload;
}

}  // namespace corvel_wire

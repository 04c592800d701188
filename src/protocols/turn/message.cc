/*
 * Writes and reads STUN messages: a header of 20 bytes, then attributes, each with a type, a
 * length and a value padded to four bytes. MessageWriter corrects the header's length with each
 * attribute it adds. Message::read() checks the layout once, and find() relies on that when it
 * walks the same bytes again. Writer and reader share the mask for addresses and the computation
 * of the signature. A Message only points into its datagram, which must outlive it and the views
 * that it hands out.
 */
#include "turn/message.h"

#include <openssl/hmac.h>
#include <openssl/md5.h>
#include <openssl/mem.h>

#include <algorithm>

#include "octets/octets.h"

namespace turn {

namespace {

constexpr std::size_t header_size = 20;
constexpr std::uint32_t magic_cookie = 0x2112a442;
constexpr std::size_t signature_size = 20;  // of HMAC-SHA-1
constexpr std::uint8_t family_v4 = 1;
constexpr std::uint8_t family_v6 = 2;

using Signature = std::array<std::uint8_t, signature_size>;

// A message is signed as if it ended with the signature: its length says so.
Signature signature_of(Bytes before, const secret::Bytes& key) {
  // A copy, because the length in the header changes for the signature alone. `before` must hold
  // at least the whole header.
  std::vector<std::uint8_t> covered(before.begin(), before.end());
  // The 4 is for the type and length of the signature's attribute. With 8 bytes of attributes so
  // far: 28 - 20 + 4 + 20 = 32.
  const std::size_t length = covered.size() - header_size + 4 + signature_size;
  covered[2] = static_cast<std::uint8_t>(length >> 8);
  covered[3] = static_cast<std::uint8_t>(length);
  Signature signature;
  HMAC(EVP_sha1(), key.reveal().data(), key.reveal().size(), covered.data(), covered.size(),
       signature.data(), nullptr);
  return signature;
}

// The mask for addresses: the cookie and the transaction's id, which stand in the header.
Bytes mask_of(Bytes message) { return message.subspan(4, 16); }

}  // namespace

secret::Bytes long_term_key(std::string_view user, std::string_view realm,
                            std::string_view password) {
  // The joined text contains the password, so it is kept as a secret too.
  auto plain = secret::Text::join({user, ":", realm, ":", password});
  secret::Bytes key(MD5_DIGEST_LENGTH);
  MD5(reinterpret_cast<const std::uint8_t*>(plain.reveal().data()), plain.reveal().size(),
      key.reveal().data());
  return key;
}

// The three fields fill bytes 0 to 7 and the id bytes 8 to 19, so the writes cannot run out of
// room. The length stays zero until add() sets it.
MessageWriter::MessageWriter(MessageType type, const TransactionId& id) : bytes_(header_size) {
  octets::ByteWriter header(bytes_);
  header.put_u16(static_cast<std::uint16_t>(type)).value();
  header.put_u16(0).value();
  header.put_u32(magic_cookie).value();
  std::ranges::copy(id, bytes_.begin() + 8);
}

MessageWriter& MessageWriter::add(Attribute attribute, Bytes value) {
  const auto type = static_cast<std::uint16_t>(attribute);
  // The length is that of the value without its padding, so that a reader can tell the two apart.
  for (std::size_t number : {std::size_t{type}, value.size()}) {
    bytes_.push_back(static_cast<std::uint8_t>(number >> 8));
    bytes_.push_back(static_cast<std::uint8_t>(number));
  }
  bytes_.insert(bytes_.end(), value.begin(), value.end());
  // Pads with zeros. A first value of 5 bytes makes 20 + 4 + 5 = 29, rounded up to 32; the
  // attribute says 5 and the header 12.
  bytes_.resize((bytes_.size() + 3) / 4 * 4);
  const std::size_t length = bytes_.size() - header_size;
  bytes_[2] = static_cast<std::uint8_t>(length >> 8);
  bytes_[3] = static_cast<std::uint8_t>(length);
  return *this;
}

MessageWriter& MessageWriter::add(Attribute attribute, std::string_view value) {
  return add(attribute, Bytes(reinterpret_cast<const std::uint8_t*>(value.data()), value.size()));
}

MessageWriter& MessageWriter::add(Attribute attribute, std::uint32_t value) {
  std::array<std::uint8_t, 4> bytes;
  octets::ByteWriter(bytes).put_u32(value).value();
  return add(attribute, bytes);
}

MessageWriter& MessageWriter::add(Attribute attribute, const ip::SocketAddress& address) {
  const Bytes plain = address.address.bytes();
  // A zero byte, the family, the port and then the address: 8 bytes for IPv4, 20 for IPv6.
  std::vector<std::uint8_t> value = {0, address.address.is_v4() ? family_v4 : family_v6,
                                     static_cast<std::uint8_t>(address.port >> 8),
                                     static_cast<std::uint8_t>(address.port)};
  value.insert(value.end(), plain.begin(), plain.end());
  // The mask points into bytes_, so it must be used before add() makes the vector grow.
  const Bytes mask = mask_of(bytes_);
  // Port and address both start at the mask's first byte. Port 40321 is 0x9d81, and with 0x2112 it
  // becomes 0xbc93.
  for (std::size_t i = 0; i < 2; ++i) value[2 + i] ^= mask[i];
  for (std::size_t i = 0; i < plain.size(); ++i) value[4 + i] ^= mask[i];
  return add(attribute, value);
}

MessageWriter& MessageWriter::sign(const secret::Bytes& key) {
  // The signed length already counts the attribute that add() appends next, so it equals the one
  // finally in the header.
  const Signature signature = signature_of(bytes_, key);
  return add(Attribute::message_integrity, signature);
}

std::optional<Message> Message::read(Bytes datagram) {
  Message message(datagram);
  octets::ByteReader reader(datagram);
  auto type = reader.get_u16();
  auto length = reader.get_u16();
  auto cookie = reader.get_u32();
  // A cookie that could be read implies that type and length could be too. The size must match
  // exactly: a datagram cut short or with bytes left over is no message.
  if (!cookie || *cookie != magic_cookie || datagram.size() != header_size + *length) return {};
  message.type_ = *type;
  reader.skip(12).value();
  while (reader.cap() > 0) {
    const std::size_t begin = reader.off();
    auto attribute = reader.get_u16();
    auto size = reader.get_u16();
    // The padding must be there as well, or the skip fails. This lets find() walk the same
    // attributes without a check.
    if (!size || !reader.skip((std::size_t{*size} + 3) / 4 * 4)) return {};
    if (Attribute{*attribute} != Attribute::message_integrity) continue;
    if (*size != signature_size) return {};
    // The walk ends at the first signature. What follows is neither checked here nor seen by
    // find().
    message.signature_ = begin;
    break;
  }
  return message;
}

// The answers to allocate, 0x003, are 0x103 for success and 0x113 for an error. The id stands in
// bytes 8 to 19.
bool Message::answers(MessageType request, const TransactionId& id) const {
  const auto method = static_cast<std::uint16_t>(request);
  return (type_ == (method | success_bit) || type_ == (method | error_bits)) &&
         std::ranges::equal(datagram_.subspan(8, 12), id);
}

std::optional<Bytes> Message::find(Attribute attribute) const {
  // Stops before the signature, so an attribute added behind it is not found. Of several with the
  // same type, the first counts.
  octets::ByteReader reader(datagram_.first(signature_.value_or(datagram_.size())));
  reader.skip(header_size).value();
  while (reader.cap() > 0) {
    const Attribute type{reader.get_u16().value()};
    const std::size_t size = reader.get_u16().value();
    if (type == attribute) return reader.as_ref().first(size);
    reader.skip((size + 3) / 4 * 4).value();
  }
  return std::nullopt;
}

std::optional<std::string_view> Message::find_text(Attribute attribute) const {
  auto value = find(attribute);
  if (!value) return std::nullopt;
  return std::string_view(reinterpret_cast<const char*>(value->data()), value->size());
}

std::optional<ip::SocketAddress> Message::find_address(Attribute attribute) const {
  auto value = find(attribute);
  if (!value || value->size() < 4) return std::nullopt;
  std::array<std::uint8_t, 18> plain{};
  // The longest value let through has 20 bytes, 4 before the address and 16 of it, so the loop
  // below stays within the mask's 16 bytes.
  if (value->size() > plain.size() + 2) return std::nullopt;
  const Bytes mask = mask_of(datagram_);
  const Bytes masked = value->subspan(4);
  const std::uint16_t port =
      static_cast<std::uint16_t>(((*value)[2] ^ mask[0]) << 8 | ((*value)[3] ^ mask[1]));
  for (std::size_t i = 0; i < masked.size(); ++i) plain[i] = masked[i] ^ mask[i];
  const Bytes address(plain);
  // Family and length must agree: an IPv4 family with 16 bytes gives nothing.
  if ((*value)[1] == family_v4 && masked.size() == 4)
    return ip::SocketAddress{ip::Address(address.first<4>()), port};
  if ((*value)[1] == family_v6 && masked.size() == 16)
    return ip::SocketAddress{ip::Address(address.first<16>()), port};
  return std::nullopt;
}

std::optional<unsigned> Message::error_code() const {
  auto value = find(Attribute::error_code);
  if (!value || value->size() < 4) return std::nullopt;
  // The hundreds stand in the low three bits of the third byte, the rest in the fourth: 4 and 38
  // make 438.
  return ((*value)[2] & 7) * 100u + (*value)[3];
}

bool Message::is_signed_with(const secret::Bytes& key) const {
  if (!signature_) return false;
  const Signature expected = signature_of(datagram_.first(*signature_), key);
  // The 4 skips the attribute's type and length; read() has made sure that 20 bytes follow.
  // CRYPTO_memcmp takes equally long wherever the bytes differ.
  return CRYPTO_memcmp(expected.data(), datagram_.data() + *signature_ + 4, signature_size) == 0;
}

}  // namespace turn

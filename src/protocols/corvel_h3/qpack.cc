/*
 * Writes and reads QPACK field sections using only the static table and literals. encode() puts
 * out an empty prefix and then one line per header, choosing the form by what the table holds.
 * decode() runs a Decoder, which picks the form from the leading bits of each line and charges a
 * size budget as it goes. Indices and string lengths in both directions pass through encode_int()
 * and decode_int(), where `prefix` counts the low bits of the first byte that are free for the
 * number.
 */
#include "corvel_h3/qpack.h"

#include <optional>

#include "corvel_h3/qpack_static_table.h"
#include "error/try.h"
#include "events/log.h"
#include "huffman/huffman.h"
#include "text/ascii.h"
#include "text/bytes.h"
#include "text/quote.h"

namespace corvel_h3::qpack {
namespace {

template <class T = void>
using Result = std::expected<T, Error>;

constexpr std::uint64_t field_overhead = 32;  // RFC 9114 section 4.2.2

// The bit above the prefix says that the string is in Huffman's code.
void encode_str(std::string_view text, std::uint8_t flags, int prefix,
                std::vector<std::uint8_t>& out) {
  // A tie goes to Huffman's code, so an empty string is written as a zero length with the flag
  // set: 0x80 for a value.
  std::size_t coded_size = huffman::encoded_size(text);
  if (coded_size > text.size()) {
    encode_int(text.size(), flags, prefix, out);
    out.insert(out.end(), text.begin(), text.end());
    return;
  }
  // For the name "custom-key" the prefix is 3, so the flag is 0x08 and the byte 0x20 | 0x08 | 7 =
  // 0x2f. A second byte, 1, completes the coded length of 8.
  encode_int(coded_size, static_cast<std::uint8_t>(flags | 1 << prefix), prefix, out);
  out.resize(out.size() + coded_size);
  huffman::encode(text, std::span(out).last(coded_size));
}

void encode_field(std::string_view name, std::string_view value, std::vector<std::uint8_t>& out) {
  std::optional<std::size_t> named;
  for (std::size_t index = 0; index < std::size(static_table); ++index) {
    const StaticEntry& entry = static_table[index];
    if (entry.name != name) continue;
    // A full match takes one indexed line and ends the search. An empty value never does, even if
    // the table has such an entry; it goes out as a name reference with an empty string.
    if (!value.empty() && entry.value == value) return encode_int(index, 0xc0, 6, out);
    // The first entry with the name is kept, as a lower index is more likely to fit the four-bit
    // prefix.
    if (!named) named = index;
  }
  if (named) {
    encode_int(*named, 0x50, 4, out);
  } else {
    encode_str(name, 0x20, 3, out);
  }
  encode_str(value, 0x00, 7, out);
}

// Reads one field section. Its log lines leave out the values, which may be credentials.
class Decoder {
 public:
  Decoder(octets::Bytes section, std::uint64_t max_size) : in_(section), budget_(max_size) {}

  Result<Headers> decode() {
    // Both numbers of the prefix are only logged. A line that really needs a dynamic table is
    // refused when it is met.
    std::uint64_t insert_count = TRY(decode_int(in_, 8));
    std::uint64_t base = TRY(decode_int(in_, 7));
    LOG_TRACE("Header count={} base={}", insert_count, base);
    Headers headers;
    while (auto first = in_.peek_u8()) {
      // Charged before the line is read, so that many tiny lines also use up the budget: a limit
      // of 1000 admits at most 31 fields.
      TRY(charge(field_overhead));
      headers.push_back(TRY(decode_field(*first)));
    }
    return headers;
  }

 private:
  // RFC 9204 sections 4.5.2 to 4.5.6.
  Result<Header> decode_field(std::uint8_t first) {
    // The highest set bit picks the form, so the tests must run from the top down. 0xd1 is 1101
    // 0001: indexed, static, index 17.
    if (first & 0x80) return indexed(first & 0x40);
    if (first & 0x40) return with_name_reference(first & 0x10);
    if (first & 0x20) return with_literal_name();
    if (first & 0x10) {
      // The index serves only the log, but if it is cut off the error is Truncated instead of
      // DynamicReference.
      std::uint64_t index = TRY(decode_int(in_, 4));
      LOG_TRACE("Indexed With Post Base index={}", index);
    } else {
      LOG_TRACE("Literal With Post Base");
    }
    return std::unexpected(Error::DynamicReference);
  }

  Result<Header> indexed(bool is_static) {
    std::uint64_t index = TRY(decode_int(in_, 6));
    LOG_TRACE("Indexed index={} static={}", index, is_static);
    if (!is_static) return std::unexpected(Error::DynamicReference);
    StaticEntry entry = TRY(look_up(index));
    // The entry is charged at its full length although the line may be a single byte.
    TRY(charge(entry.name.size() + entry.value.size()));
    return Header{std::string(entry.name), std::string(entry.value)};
  }

  Result<Header> with_name_reference(bool is_static) {
    if (!is_static) return std::unexpected(Error::DynamicReference);
    std::uint64_t index = TRY(decode_int(in_, 4));
    StaticEntry entry = TRY(look_up(index));
    TRY(charge(entry.name.size()));
    std::string value = TRY(decode_str(7));
    LOG_TRACE("Literal name_idx={} static={}", index, is_static);
    return Header{std::string(entry.name), std::move(value)};
  }

  Result<Header> with_literal_name() {
    std::string name = TRY(decode_str(3));
    std::string value = TRY(decode_str(7));
    LOG_TRACE("Literal Without Name Reference name={}", text::quoted(name));
    return Header{std::move(name), std::move(value)};
  }

  static Result<StaticEntry> look_up(std::uint64_t index) {
    if (index >= std::size(static_table)) return std::unexpected(Error::InvalidStaticIndex);
    return static_table[index];
  }

  Result<std::string> decode_str(int prefix) {
    // The flag shares its byte with the length, so it must be peeked at before decode_int()
    // consumes that byte. With no input left, the 0 is harmless because decode_int() then fails.
    bool is_coded = in_.peek_u8().value_or(0) >> prefix & 1;
    auto bytes = in_.get_bytes(TRY(decode_int(in_, prefix)));
    if (!bytes) return std::unexpected(Error::Truncated);
    std::string text;
    if (!is_coded) {
      text = text::characters_of(bytes->as_ref());
    } else if (!huffman::decode(bytes->as_ref(), text)) {
      return std::unexpected(Error::HeaderListTooLarge);
    }
    // The decoded length counts, not the shorter one on the wire.
    TRY(charge(text.size()));
    return text;
  }

  Result<> charge(std::uint64_t size) {
    // Compared before subtracting, since the unsigned budget would otherwise wrap round to a huge
    // one.
    if (size > budget_) return std::unexpected(Error::HeaderListTooLarge);
    budget_ -= size;
    return {};
  }

  octets::ByteReader in_;
  std::uint64_t budget_;
};

}  // namespace

std::vector<std::uint8_t> encode(std::span<const Header> headers) {
  std::vector<std::uint8_t> out = {0, 0};  // the section needs nothing of a dynamic table
  for (const Header& header : headers) encode_field(text::to_lower(header.name), header.value, out);
  return out;
}

Result<Headers> decode(octets::Bytes section, std::uint64_t max_size) {
  return Decoder(section, max_size).decode();
}

void encode_int(std::uint64_t value, std::uint8_t flags, int prefix,
                std::vector<std::uint8_t>& out) {
  const std::uint64_t mask = (1u << prefix) - 1;
  out.push_back(static_cast<std::uint8_t>(flags | std::min(value, mask)));
  // A value equal to the mask does not fit, as all ones announce further bytes. With prefix 5, 31
  // becomes 1f 00.
  if (value < mask) return;
  // Low groups of seven bits go first, with the top bit set on all but the last. For 1337, 1337 -
  // 31 = 1306 gives 9a 0a.
  for (value -= mask; value >= 0x80; value >>= 7)
    out.push_back(static_cast<std::uint8_t>(value | 0x80));
  out.push_back(static_cast<std::uint8_t>(value));
}

Result<std::uint64_t> decode_int(octets::ByteReader& in, int prefix) {
  const std::uint64_t mask = (1u << prefix) - 1;
  auto byte = in.get_u8();
  if (!byte) return std::unexpected(Error::Truncated);
  std::uint64_t value = *byte & mask;
  if (value < mask) return value;
  // At most ten further bytes are read, with shifts from 0 to 63. If the input ends first, or all
  // ten ask for more, the result is Truncated.
  for (int shift = 0; shift < 64 && (byte = in.get_u8()); shift += 7) {
    if (__builtin_add_overflow(value, std::uint64_t{*byte & 0x7fu} << shift, &value)) break;
    if (*byte < 0x80) return value;
  }
  return std::unexpected(Error::Truncated);
}

}  // namespace corvel_h3::qpack

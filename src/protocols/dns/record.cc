/*
 * Builds the data of records in the form messages use, and parses it again on request. The of_
 * functions write names in full, because a Reader over the data alone has no message for a pointer
 * to lead into. The accessors check the type first, then read without looking at errors in
 * between, and if_whole() decides at the end whether the result counts.
 */
#include "dns/record.h"

#include <cassert>

#include "dns/wire.h"
#include "text/bytes.h"

namespace dns {
namespace {

// How many numbers stand before the name, in the types whose data ends with one.
std::optional<std::size_t> numbers_before_target(RecordType type) {
  using enum RecordType;
  // Zero means that the name stands at the very front, whereas nullopt means that the type has no
  // target at all.
  if (type == CNAME || type == ANAME || type == NS || type == PTR) return 0;
  if (type == MX) return 1;
  if (type == SRV) return 3;
  return std::nullopt;
}

// The value is an argument, so all reading is done before the body looks at the reader. Bytes left
// over make the data malformed just as missing ones do.
template <class T>
std::optional<T> if_whole(const Reader& reader, T value) {
  if (reader.failure() || !reader.rest().empty()) return std::nullopt;
  return value;
}

}  // namespace

std::string_view to_text(RecordType type) {
  switch (type) {
#define RECORD_TYPE(mnemonic, number) \
  case RecordType::mnemonic:          \
    return #mnemonic;
#include "dns/record_types.inc"
#undef RECORD_TYPE
    case RecordType::Null:
      return "NULL";
  }
  // Reached by numbers without a mnemonic, which the enum may hold as well.
  return "Unknown";
}

Record Record::of_address(Name name, std::uint32_t ttl, const ip::Address& address) {
  return {std::move(name), address.is_v4() ? RecordType::A : RecordType::AAAA, RecordClass::IN, ttl,
          std::string(text::characters_of(address.bytes()))};
}

Record Record::of_target(Name name, RecordType type, std::uint32_t ttl, const Name& target) {
  Writer data;
  data.name(target);
  return {std::move(name), type, RecordClass::IN, ttl, std::move(data.bytes)};
}

Record Record::of_soa(Name name, std::uint32_t ttl, const Soa& soa) {
  Writer data;
  data.name(soa.primary);
  data.name(soa.mailbox);
  data.u32(soa.serial);
  // The signed times keep their bits: -1 is written as ffffffff, and soa() turns it back into -1.
  for (auto time : {soa.refresh, soa.retry, soa.expire}) data.u32(static_cast<std::uint32_t>(time));
  data.u32(soa.minimum);
  return {std::move(name), RecordType::SOA, RecordClass::IN, ttl, std::move(data.bytes)};
}

Record Record::of_texts(Name name, std::uint32_t ttl, const std::vector<std::string>& texts) {
  std::string data;
  for (const std::string& text : texts) {
    assert(text.size() <= 255);
    // The length has a single byte, hence the limit of 255.
    data += static_cast<char>(text.size()) + text;
  }
  return {std::move(name), RecordType::TXT, RecordClass::IN, ttl, std::move(data)};
}

std::optional<ip::Address> Record::address() const {
  auto bytes = text::bytes_of(data);
  if (record_class != RecordClass::IN) return std::nullopt;
  // The size must be known before first(), which requires that many bytes to be there.
  if (type == RecordType::A && bytes.size() == 4) return ip::Address(bytes.first<4>());
  if (type == RecordType::AAAA && bytes.size() == 16) return ip::Address(bytes.first<16>());
  return std::nullopt;
}

std::optional<Name> Record::target() const {
  auto count = numbers_before_target(type);
  if (!count) return std::nullopt;
  Reader reader(data);
  // Each number has two bytes, so for SRV the name starts at 6. If the data is shorter, the reader
  // fails here and if_whole() returns nothing.
  reader.take(2 * *count);
  return if_whole(reader, reader.name());
}

std::vector<std::uint16_t> Record::numbers() const {
  Reader reader(data);
  // Types without a target get an empty list, as do those with no numbers before it. A list is
  // never partly filled: data that ends early clears it.
  std::vector<std::uint16_t> numbers(numbers_before_target(type).value_or(0));
  for (auto& number : numbers) number = reader.u16();
  if (reader.failure()) numbers.clear();
  return numbers;
}

std::optional<Soa> Record::soa() const {
  if (type != RecordType::SOA) return std::nullopt;
  Reader reader(data);
  auto time = [&] { return static_cast<std::int32_t>(reader.u32()); };
  // The braces matter: they evaluate from left to right, in the order of the fields in the data,
  // which the arguments of a function call would not guarantee.
  return if_whole(reader, Soa{reader.name(), reader.name(), reader.u32(), time(), time(), time(),
                              reader.u32()});
}

std::optional<std::vector<std::string>> Record::texts() const {
  if (type != RecordType::TXT) return std::nullopt;
  Reader reader(data);
  // Each round takes at least the length byte, and a failure empties rest(), so the loop ends. 01
  // 61 00 gives "a" and an empty text; a length beyond the end gives nothing.
  std::vector<std::string> texts;
  while (!reader.rest().empty()) texts.emplace_back(reader.take(reader.byte()));
  return if_whole(reader, std::move(texts));
}

}  // namespace dns

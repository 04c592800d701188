#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "dns/name.h"
#include "ip/address.h"

namespace dns {

// Any number is a type.
enum class RecordType : std::uint16_t {
#define RECORD_TYPE(mnemonic, number) mnemonic = number,
#include "dns/record_types.inc"
#undef RECORD_TYPE
  Null = 10,  // its mnemonic is a macro
};
std::string_view to_text(RecordType type);  // the mnemonic, or "Unknown"

enum class RecordClass : std::uint16_t { IN = 1, CH = 3 };

struct Soa {
  Name primary;
  Name mailbox;
  std::uint32_t serial = 0;
  std::int32_t refresh = 0;
  std::int32_t retry = 0;
  std::int32_t expire = 0;
  std::uint32_t minimum = 0;
};

// A resource record. Its data stays as messages carry it, so that every type passes through
// unchanged, known or not; only the names in it are written out.
struct Record {
  Name name;
  RecordType type = RecordType::A;
  RecordClass record_class = RecordClass::IN;
  std::uint32_t ttl = 0;  // seconds
  std::string data;

  static Record of_address(Name name, std::uint32_t ttl, const ip::Address& address);
  // CNAME, ANAME, NS or PTR.
  static Record of_target(Name name, RecordType type, std::uint32_t ttl, const Name& target);
  static Record of_soa(Name name, std::uint32_t ttl, const Soa& soa);
  // Each text has at most 255 bytes.
  static Record of_texts(Name name, std::uint32_t ttl, const std::vector<std::string>& texts);

  // Each is empty for other types, and where the data is malformed.
  std::optional<ip::Address> address() const;  // A, AAAA
  std::optional<Name> target() const;          // CNAME, ANAME, NS, PTR, MX, SRV
  std::optional<Soa> soa() const;
  std::optional<std::vector<std::string>> texts() const;  // TXT
  // The numbers before the target: preference (MX); priority, weight and port (SRV).
  std::vector<std::uint16_t> numbers() const;

  bool operator==(const Record&) const = default;
};

}  // namespace dns

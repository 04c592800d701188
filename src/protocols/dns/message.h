// DNS messages (RFC 1035) with EDNS (RFC 6891), read and written.

#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "dns/name.h"
#include "dns/record.h"

namespace dns {

inline constexpr std::size_t plain_datagram_size = 512;  // what everybody can receive
inline constexpr std::size_t largest_message = 65535;

enum class WireError : std::uint8_t { cut_short, bad_name, bad_record_data, bad_edns, too_large };
std::string_view to_text(WireError error);

enum class Opcode : std::uint8_t { Query = 0, Status = 2, Notify = 4, Update = 5 };

// Twelve bits, of which only four travel without EDNS.
enum class ResponseCode : std::uint16_t {
  NoError = 0,
  FormErr = 1,
  ServFail = 2,
  NxDomain = 3,
  NotImp = 4,
  Refused = 5,
  BadVers = 16,
};
std::string to_text(ResponseCode code);  // "NXDOMAIN", "RCODE9"

struct Header {
  std::uint16_t id = 0;
  bool is_response = false;
  Opcode opcode = Opcode::Query;
  bool authoritative = false;
  bool truncated = false;
  bool recursion_desired = false;
  bool recursion_available = false;
  bool authentic_data = false;
  bool checking_disabled = false;
  ResponseCode code = ResponseCode::NoError;

  // Reads the header of a message, even if the rest of the message is unreadable.
  static std::expected<Header, WireError> decode(std::string_view bytes);
  bool operator==(const Header&) const = default;
};

struct Question {
  Name name;
  RecordType type = RecordType::A;
  RecordClass record_class = RecordClass::IN;

  std::string to_text() const;  // "example.com. AAAA"
  bool operator==(const Question&) const = default;
};

struct Edns {
  struct Option {
    std::uint16_t code = 0;
    std::string data;
    bool operator==(const Option&) const = default;
  };
  // An Extended DNS Error (RFC 8914).
  static Option extended_error(std::uint16_t info_code, std::string_view text);

  std::uint16_t max_payload = 1232;  // passes every IPv6 path in one piece
  std::uint8_t version = 0;
  bool dnssec_ok = false;
  std::vector<Option> options;

  bool operator==(const Edns&) const = default;
};

struct Message {
  Header header;
  std::vector<Question> questions;
  std::vector<Record> answers;
  std::vector<Record> authorities;
  std::vector<Record> additionals;  // without the OPT record
  std::optional<Edns> edns;

  // Asks for recursion; has no id and no EDNS yet.
  static Message query(Question question);
  // The beginning of a resolver's answer to this query: its id, opcode, questions, RD and CD.
  Message reply(ResponseCode code = ResponseCode::NoError) const;

  // How large a datagram the sender of this query can receive.
  std::size_t max_payload() const;

  // Any bytes may be given. What follows the last record is ignored.
  static std::expected<Message, WireError> decode(std::string_view bytes);
  // A message that is larger than `limit` loses its additional records; if that is not enough it
  // loses all records and is marked as truncated (RFC 2181, 9).
  std::expected<std::string, WireError> encode(std::size_t limit = largest_message) const;

  bool operator==(const Message&) const = default;
};

}  // namespace dns

// A ticket of the help desk, as a person writes it and as the client describes the device in it.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "record/record.h"

namespace help_desk {

// The fields that the help desk's tickets have for what the client tells. Their numbers belong to
// its configuration.
enum class Field : std::uint64_t {
  system_name = 900000000001,
  platform = 900000000002,
  system_version = 900000000003,
  client_version = 900000000004,
  model = 900000000005,
  language = 900000000006,
  country = 900000000007,
  colo = 900000000008,
  correlation_id = 900000000009,
  has_correlation_id = 900000000010,
  account_type = 900000000011,
  public_key = 900000000012,
  lacks_gateway = 900000000013,
  gateway_id = 900000000014,
  registration_id = 900000000015,
  tunnel_protocol = 900000000016,
  has_archive = 900000000017,
};

struct CustomField {
  Field field{};
  std::string value;
};

struct Comment {
  std::string body;  // what the person describes
  // The tokens of what was uploaded for it. Unset, the ticket does not mention uploads at all.
  std::optional<std::vector<std::string>> uploads;
  RECORD(Comment);
};

struct Ticket {
  std::string email;
  std::string subject;
  Comment comment;
  std::vector<CustomField> fields;

  std::string to_json() const;  // the request that creates it
};

}  // namespace help_desk

// Header values that are lists of Structured Field Values (RFC 8941, section 3.1).

#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "error/error.h"

namespace capsule {

// Numbers, booleans, byte sequences and inner lists are checked, but not kept.
struct BareItem {
  enum class Kind : std::uint8_t { token, string, other };

  Kind kind = Kind::other;
  std::string text;
};

struct ListMember {
  BareItem item;
  std::map<std::string, BareItem> parameters;
};

error::Result<std::vector<ListMember>> parse_structured_list(std::string_view value);

}  // namespace capsule

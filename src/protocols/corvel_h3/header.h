#pragma once

#include <string>
#include <vector>

namespace corvel_h3 {

// A field of a message, pseudo-headers included. Both parts are any bytes.
struct Header {
  std::string name;
  std::string value;

  bool operator==(const Header&) const = default;
};

using Headers = std::vector<Header>;

}  // namespace corvel_h3

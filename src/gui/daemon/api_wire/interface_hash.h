#pragma once

#include <cstdint>

namespace api_wire {

// A hash of the product's version, of the functions, and of the headers that declare what these
// take and give. The app and the library compute it from the same source, so that each notices if
// the other was built from different records.
std::uint32_t interface_hash();

}  // namespace api_wire

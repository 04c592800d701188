#pragma once

#include <cstdint>

namespace api_wire {

// A hash of the product's version and of the functions with their types. The app and the library
// compute it from the same source, so that a library of another build is noticed.
std::uint32_t interface_hash();

}  // namespace api_wire

#pragma once

#include <string>
#include <string_view>

namespace text {

// Lays a debug text of one line out over many, for reports: each field, element and datum stands on
// a line of its own, four spaces deeper than what it belongs to.
//
//   TraceResult {
//       colo: "ams01",
//   }
std::string indented(std::string_view debug);

}  // namespace text

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "ip/address.h"
#include "record/record.h"

namespace edge {

// The content of the edge's trace page: the server that answered, and the client's address as seen
// there.
struct TraceResult {
  std::string metal_id;
  std::string colo;
  ip::Address ip;
  RECORD(TraceResult);

  // Reads the page, lines of key=value. The error says what is missing or wrong.
  static std::expected<TraceResult, std::string> from_page(std::string_view page);
};

// Where a connection landed: a location of the edge, and a server there.
struct MetalInfo {
  std::string colo;
  std::string metal;
  RECORD(MetalInfo);

  // Empty when the texts are not valid names of a location and a server.
  static std::optional<MetalInfo> create(std::string colo, std::string metal);
  static std::optional<MetalInfo> from_trace(TraceResult trace);

  std::string colo_display_name() const;  // SJC
  const std::string& metal_hostname() const { return metal; }
  std::string to_text() const;  // 88f123 : sjc

  // The airport that a location's code begins with.
  static std::string colo_airport_name(std::string_view colo);
};

}  // namespace edge

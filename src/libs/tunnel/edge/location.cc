/*
 * Reads the edge's trace page into a TraceResult and derives from it the location and server of a
 * connection. Parsing checks only that the three keys occur once and that the address is valid.
 * Whether the names are plausible is decided later, by MetalInfo::create.
 */
#include "edge/location.h"

#include <algorithm>
#include <array>

#include "record/describe.h"
#include "text/ascii.h"
#include "text/trim.h"
#include "text/utf8.h"

namespace edge {

DESCRIBE_RECORD(TraceResult) {
  record.field("metal_id", metal_id);
  record.field("colo", colo);
  record.field("ip", ip);
}

DESCRIBE_RECORD(MetalInfo) {
  record.field("colo", colo);
  record.field("metal", metal);
}

std::expected<TraceResult, std::string> TraceResult::from_page(std::string_view page) {
  // The order matters: values uses the same indexes, and the result below takes 0, 1 and 2 as
  // server, location and address.
  constexpr std::array<std::string_view, 3> keys = {"fl", "colo", "ip"};
  std::array<std::optional<std::string_view>, keys.size()> values;
  while (!page.empty()) {
    std::string_view line = page.substr(0, page.find('\n'));
    // Also removes the line break. The last line may have none, hence the limit.
    page.remove_prefix(std::min(line.size() + 1, page.size()));
    const std::size_t equals = line.find('=');
    // Lines without "=" and unknown keys are skipped, so a page may hold other content.
    if (equals == std::string_view::npos) continue;
    auto key = std::ranges::find(keys, text::trim(line.substr(0, equals)));
    if (key == keys.end()) continue;
    auto& value = values[static_cast<std::size_t>(key - keys.begin())];
    // An empty value counts as present, so a second "colo=" is still a duplicate.
    if (value) return std::unexpected("duplicate field `" + std::string(*key) + "`");
    value = text::trim(line.substr(equals + 1));
  }
  for (std::size_t i = 0; i < keys.size(); ++i) {
    if (!values[i]) return std::unexpected("missing field `" + std::string(keys[i]) + "`");
  }
  auto address = ip::Address::from_text(*values[2]);
  if (!address) return std::unexpected(std::string(to_text(address.error())));
  return TraceResult{
      .metal_id = std::string(*values[0]), .colo = std::string(*values[1]), .ip = *address};
}

std::optional<MetalInfo> MetalInfo::create(std::string colo, std::string metal) {
  // The size is in bytes: "sj" is refused, and so is a server such as "88123", which has no "f".
  if (colo.size() < 3 || !metal.contains('f')) return std::nullopt;
  return MetalInfo{.colo = std::move(colo), .metal = std::move(metal)};
}

std::optional<MetalInfo> MetalInfo::from_trace(TraceResult trace) {
  return create(std::move(trace.colo), std::move(trace.metal_id));
}

std::string MetalInfo::colo_display_name() const { return text::to_upper(colo); }
std::string MetalInfo::to_text() const { return metal + " : " + colo; }

std::string MetalInfo::colo_airport_name(std::string_view colo) {
  std::size_t end = 0;
  for (int letter = 0; letter < 3 && end < colo.size(); ++letter) {
    // Steps by whole UTF-8 characters so that none is cut in half. At least one byte is taken each
    // time, so the loop advances even where no character is recognised.
    end += std::max<std::size_t>(text::character_size(colo.substr(end)), 1);
  }
  return text::to_upper(colo.substr(0, end));
}

}  // namespace edge

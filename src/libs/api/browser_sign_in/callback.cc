/*
 * Parses the callback link once and reads the token and other values from its query. redact()
 * needs no Callback: it takes the raw link, so that links which fail to parse can be logged too.
 */
#include "browser_sign_in/callback.h"

#include <algorithm>

namespace browser_sign_in {

std::expected<Callback, std::string> Callback::from_text(std::string_view link) {
  auto url = url::Url::from_text(link);
  if (!url) return std::unexpected("Failed to parse TokenCallback URL");
  return Callback(*std::move(url));
}

std::optional<std::string> Callback::query_value(std::string_view key) const {
  // When a name occurs twice, the first value wins.
  for (auto& [name, value] : url_.query_pairs())
    if (name == key) return std::move(value);
  return std::nullopt;
}

std::expected<secret::Text, std::string> Callback::token() const {
  if (url_.path() != "/auth") return std::unexpected("Invalid token path: " + url_.path());
  auto token = query_value("token");
  if (!token) return std::unexpected("No valid token found from URL path");
  return secret::Text::take(*token);
}

std::string redact(std::string_view link) {
  constexpr std::string_view redacted = "[REDACTED]";
  auto url = url::Url::from_text(link);
  // The token could stand anywhere in a link that does not parse, so the whole text is replaced.
  if (!url) return std::string(redacted);
  const auto pairs = url->query_pairs();
  if (std::ranges::none_of(pairs, [](const auto& pair) { return pair.first == "token"; }))
    return url->to_text();
  // The pairs were read before this empties the query. They go back in the same order, and each
  // token among them is replaced, duplicates too.
  url->clear_query();
  for (const auto& [key, value] : pairs) url->append_query(key, key == "token" ? redacted : value);
  return url->to_text();
}

}  // namespace browser_sign_in

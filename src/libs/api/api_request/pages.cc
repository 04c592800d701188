/*
 * Describes the paging records for JSON and debug output, and turns a PageId into a text and back.
 * encode() writes JSON and then Base64; decode() undoes the two in reverse, and a failure of
 * either step becomes an error text.
 */
#include "api_request/pages.h"

#include "record/describe.h"
#include "text/base64.h"
#include "text/bytes.h"

namespace api_request {

// Texts given out earlier contain these names, so a renamed field would make them unreadable.
DESCRIBE_RECORD(PageId) {
  record.field("index", index);
  record.field("page", page);
  record.field("per_page", per_page);
}

std::string PageId::encode() const {
  const std::string json = record::to_json(*this);
  return text::to_base64(text::bytes_of(json));
}

std::expected<std::optional<PageId>, std::string> PageId::decode(std::string_view text) {
  // Accepts the text with or without trailing `=`.
  auto json = text::from_base64(text, text::Base64::optional_padding);
  if (!json) return std::unexpected(std::string(to_text(json.error())));
  // Reading an optional lets a JSON null succeed as no page.
  auto id = record::from_json<std::optional<PageId>>(text::characters_of(*json));
  if (!id) return std::unexpected(id.error().to_text());
  return *std::move(id);
}

DESCRIBE_RECORD(PageResponseInfo) {
  record.field("per_page", per_page);
  record.field("page_id", page_id);
}

DESCRIBE_UNION(PageQueryStrategy) {
  choice.variant<NoPaginate>("NoPaginate");
  choice.variant<MaxItems>("MaxItems", &MaxItems::count);
}

DESCRIBE_RECORD(PageQuery) {
  record.field("per_page", per_page);
  record.field("page_id", page_id);
  record.field("strategy", strategy);
}

}  // namespace api_request

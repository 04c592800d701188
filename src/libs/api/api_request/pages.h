#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "record/record.h"

// Listings that are fetched page by page.
namespace api_request {

// The position at which a listing continues.
struct PageId {
  std::uint64_t index = 0;  // the first item of interest in the page
  std::string page;         // a number or a token, as the API gave it; empty for the first
  std::uint64_t per_page = 0;
  RECORD(PageId);

  // The text that users see and give back: Base64 of the record.
  std::string encode() const;
  // A text may also say that there is no page.
  static std::expected<std::optional<PageId>, std::string> decode(std::string_view text);
};

struct PageResponseInfo {
  std::uint64_t per_page = 0;
  std::optional<PageId> page_id;  // of the next page
  RECORD(PageResponseInfo);
};

struct NoPaginate {};
struct MaxItems {
  std::uint64_t count = 0;  // of all pages together
};

struct PageQueryStrategy : std::variant<NoPaginate, MaxItems> {
  using variant::variant;
  UNION(PageQueryStrategy);
};

struct PageQuery {
  std::uint64_t per_page = 0;
  std::optional<PageId> page_id;
  PageQueryStrategy strategy;
  RECORD(PageQuery);
};

}  // namespace api_request

/*
 * Parses answer bodies by way of private record types and hands on only what callers need. A
 * successful body yields its result and, if it has page information, the request for the next
 * page. Any other body is searched for its first error alone.
 */
#include "api_transport/envelope.h"

#include "error/try.h"
#include "record/describe.h"

namespace api_transport {
namespace {

using api_request::PageId;
using api_request::PageResponseInfo;

struct ApiCursorInfo {
  std::uint64_t per_page = 0;
  std::optional<std::string> cursor;
  RECORD(ApiCursorInfo);
};
struct ApiPaginationInfo {
  std::uint64_t page = 0;
  std::uint64_t per_page = 0;
  std::uint64_t count = 0;
  std::uint64_t total_count = 0;
  RECORD(ApiPaginationInfo);
};
struct ApiResultInfo : std::variant<ApiCursorInfo, ApiPaginationInfo> {
  using variant::variant;
  UNION(ApiResultInfo);
};

struct ApiError {
  std::uint16_t code = 0;
  std::string message;
  RECORD(ApiError);
};
struct ApiErrors {
  std::vector<ApiError> errors;
  RECORD(ApiErrors);
};

struct ApiResponse {
  std::optional<json::Value> result;
  std::optional<ApiResultInfo> result_info;
  bool success = false;
  json::Value messages;
  std::vector<ApiError> errors;
  RECORD(ApiResponse);
};

DESCRIBE_RECORD(ApiCursorInfo) {
  record.field("per_page", per_page);
  record.field("cursor", cursor);
}

DESCRIBE_RECORD(ApiPaginationInfo) {
  record.field("page", page);
  record.field("per_page", per_page);
  record.field("count", count);
  record.field("total_count", total_count);
}

DESCRIBE_UNION(ApiResultInfo) {
  choice.untagged<ApiCursorInfo>();
  choice.untagged<ApiPaginationInfo>();
}

DESCRIBE_RECORD(ApiError) {
  record.field("code", code);
  record.field("message", message);
  record.objects_only();
}

DESCRIBE_RECORD(ApiErrors) {
  record.field("errors", errors);
  record.objects_only();
}

DESCRIBE_RECORD(ApiResponse) {
  record.field("result", result);
  record.field("result_info", result_info);
  record.field("success", success).or_default();
  record.field("messages", messages).or_default();
  record.field("errors", errors).or_default();
  record.secret();
}

// A missing or empty cursor marks the last page, and page_id then stays unset.
PageResponseInfo next_page(const ApiCursorInfo& info) {
  PageResponseInfo next{.per_page = info.per_page};
  if (info.cursor && !info.cursor->empty())
    next.page_id = PageId{.page = *info.cursor, .per_page = info.per_page};
  return next;
}

// Page 2 of 50 entries each with a total of 120 has shown 100, so page "3" follows; page 3 gives
// 150 and ends the listing. A product that overflows ends it too, rather than wrapping to a small
// number and asking for more.
PageResponseInfo next_page(const ApiPaginationInfo& info) {
  PageResponseInfo next{.per_page = info.per_page};
  std::uint64_t seen = 0;
  if (!__builtin_mul_overflow(info.page, info.per_page, &seen) && seen < info.total_count)
    next.page_id = PageId{.page = std::to_string(info.page + 1), .per_page = info.per_page};
  return next;
}

}  // namespace

std::expected<ApiResult, json::Error> read_envelope(std::string_view body) {
  // Only a body that does not fit the record fails here. The success flag and the errors are
  // parsed but not consulted.
  auto response = TRY(record::from_json<ApiResponse>(body));
  ApiResult read{std::move(response.result).value_or(json::Value())};
  if (response.result_info)
    read.page = std::visit([](const auto& info) { return next_page(info); }, *response.result_info);
  return read;
}

std::optional<api_request::VaylApiErrorMessage> read_first_error(std::string_view body) {
  auto read = record::from_json<ApiErrors>(body);
  // A body of another shape, such as an HTML page from a proxy, is no error of its own: the caller
  // then has just the status to go by.
  if (!read || read->errors.empty()) return std::nullopt;
  return {{.code = read->errors.front().code, .message = read->errors.front().message}};
}

}  // namespace api_transport

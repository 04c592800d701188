/*
 * Downloads the trace page from the edge and reads two of its "key=value" lines as a place. The
 * last page that came with status 200 is kept, so another status or an unreadable body still
 * yields the place from that page. When no response comes at all, the kept page is not used.
 */
#include "feedback/trace_page.h"

#include "events/log.h"
#include "product/service_addresses.h"

namespace feedback {

namespace {

constexpr std::size_t longest_page = 64 << 10;

}  // namespace

async::Task<std::optional<TraceRepository::Place>> TraceRepository::fetch(
    http_client::Client client) {
  const std::string url =
      "https://" + std::string(product::connectivity_check_host) + "/edge-cgi/trace";
  auto response = co_await client.get(url).send();
  if (!response) co_return std::nullopt;
  if (response->status == 200) {
    if (auto page = co_await response->bytes(longest_page)) page_ = *std::move(page);
  } else {
    LOG_INFO("Unable to GET {}.{}", url, page_ ? " Using cached value." : "");
  }
  if (!page_) co_return std::nullopt;
  co_return Place{value_of("colo", *page_).value_or(""), value_of("loc", *page_).value_or("")};
}

std::optional<std::string> value_of(std::string_view key, std::string_view page) {
  while (!page.empty()) {
    const auto end = page.find_first_of("\r\n");
    const std::string_view line = page.substr(0, end);
    // The "=" must follow the key at once, so "loc" does not match "location=x". A "\r\n" ending
    // leaves an empty line after each real one, which matches no key.
    if (line.starts_with(key) && line.substr(key.size()).starts_with('='))
      return std::string(line.substr(key.size() + 1));
    page.remove_prefix(end == std::string_view::npos ? page.size() : end + 1);
  }
  return std::nullopt;
}

}  // namespace feedback

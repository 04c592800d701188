#include "h3_tun/stats_exchange.h"

#include <fmt/format.h>

#include "product/service_addresses.h"
#include "text/enum_table.h"

namespace h3_tun {
namespace {

using exolane_vayl_client::StatsResponse;
using enum TunnelStatsError::Kind;

// A hundred times what an answer needs.
constexpr std::size_t largest_answer = 64 * 1024;

std::unexpected<TunnelStatsError> fail(TunnelStatsError::Kind kind, std::string_view cause = "") {
  return std::unexpected(TunnelStatsError{kind, std::string(cause)});
}

}  // namespace

std::string TunnelStatsError::to_debug() const {
  constexpr text::EnumTable<Kind> names{{"WrongSchemaVersion", "StatsPayloadTooLarge",
                                         "SerializeError", "StatsRequestBuilderError",
                                         "StatsRequestError", "StatsResponseError", "BadStatus"}};
  return cause.empty() ? std::string(names[kind]) : fmt::format("{}({})", names[kind], cause);
}

async::Task<std::expected<StatsResponse, TunnelStatsError>> report_tunnel_stats(
    exolane_vayl_client::StatsFields client, http3::SendRequest sender) {
  auto request = http::Request::create(
      http::Method::post(),
      fmt::format("http://{}{}", product::access_domain, exolane_vayl_client::stats_path));
  if (!request) co_return fail(StatsRequestBuilderError, to_text(request.error()));
  const std::string report = record::to_json(exolane_vayl_client::StatsRequest{.stats = client});
  request->body = http::Body(report);

  auto response = co_await sender.send_request(*std::move(request));
  if (!response) co_return fail(StatsRequestError, response.error().to_text());
  if (response->status == 422) co_return fail(WrongSchemaVersion);
  if (response->status == 413) co_return fail(StatsPayloadTooLarge, std::to_string(report.size()));
  if (!response->status.is_success()) co_return fail(BadStatus, response->status.to_debug());

  auto body = co_await response->body.read_to_end(largest_answer);
  if (!body) co_return fail(StatsResponseError, body.error().to_text());
  auto answer = StatsResponse::from_body(*body);
  if (!answer) co_return fail(SerializeError, answer.error().to_text());
  co_return *std::move(answer);
}

}  // namespace h3_tun

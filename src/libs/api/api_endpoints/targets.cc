#include "api_endpoints/targets.h"

#include <fmt/ranges.h>

#include <ranges>

#include "api_endpoints/wording.h"
#include "record/describe.h"
#include "text/trim.h"

namespace api_endpoints {
namespace {

Query query_of(const ListTargetsRequest& request, const api_request::PageQuery& page) {
  const auto& filter = request.payload;
  Query query = {{"per_page", std::to_string(page.per_page)}};
  auto add_list = [&](const char* key, const auto& texts) {
    query.emplace_back(key, fmt::to_string(fmt::join(texts, ",")));
  };

  if (page.page_id && !page.page_id->page.empty()) query.emplace_back("cursor", page.page_id->page);
  if (filter.order_desc) query.emplace_back("asc", "false");
  if (!filter.vnets.empty()) {
    std::vector<std::string> known;
    for (const auto& name : filter.vnets) {
      if (auto found = request.vnets_mapping.find(name); found != request.vnets_mapping.end())
        known.push_back(found->second.to_text());
    }
    add_list("vnet", known);
  }
  if (!filter.ids.empty())
    add_list("target", filter.ids | std::views::transform(&uuid::Uuid::to_text));
  if (!filter.hostnames.empty()) add_list("hostname", filter.hostnames);
  if (!filter.username.empty()) add_list("username", filter.username);
  if (filter.ip) query.emplace_back("ip", filter.ip->to_text());
  if (filter.ip_begins) query.emplace_back("ip_begins", *filter.ip_begins);
  if (!filter.protocol.empty()) add_list("protocol", filter.protocol);
  return query;
}

json::Array values_of(std::string_view list) {
  json::Array values;
  for (auto piece : std::views::split(list, ',')) {
    if (auto value = text::trim(std::string_view(piece)); !value.empty())
      values.emplace_back(value);
  }
  return values;
}

json::Object body_of(const ListTargetsRequest& request) {
  json::Object vnets;
  for (const auto& [name, id] : request.vnets_mapping) vnets[name] = id.to_text();
  json::Array attributes;
  for (const auto& [key, list] : request.payload.attributes)
    attributes.emplace_back(json::Object{{"key", key}, {"value", values_of(list)}});
  return {{"vnets", json::Array{std::move(vnets)}}, {"attributes", std::move(attributes)}};
}

}  // namespace

RequestTraits ListTargetsRequest::traits() const {
  return {.session_ctx = gf_session_ctx,
          .config = {.page_query = page_query, .retry_policy = BestEffort()}};
}

Endpoint ListTargetsRequest::to_endpoint(const Attempt& attempt) const {
  return {
      .method = Method::post(),
      .path =
          path_of("/infrastructure/v1/accounts/{account}/devices/{uuid}/targets", gf_session_ctx),
      .query = attempt.page_query ? query_of(*this, *attempt.page_query) : Query(),
      .body = json_body(body_of(*this)),
  };
}

auto ListTargetsRequest::read_answer(const json::Value& result) -> Read<Answer> {
  return record::from_value<Answer>(result);
}

}  // namespace api_endpoints

#pragma once

#include <map>

#include "api_endpoints/request.h"
#include "vayl_ipc/targets.h"

namespace api_endpoints {

// The machines that the user may reach. The answer's page_response_info says where they go on.
struct ListTargetsRequest {
  static constexpr std::string_view name = "list_targets";
  using Answer = std::vector<vayl_ipc::Target>;

  api_session::GuildSessionContext gf_session_ctx;
  // Without a page, only the filter's attributes are sent.
  std::optional<api_request::PageQuery> page_query;
  vayl_ipc::ListTargetsPayload payload = {};
  std::map<std::string, identifiers::VirtualNetworkId> vnets_mapping = {};

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt& attempt) const;
  static Read<Answer> read_answer(const json::Value& result);
};

}  // namespace api_endpoints

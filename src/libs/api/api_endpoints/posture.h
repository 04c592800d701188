#pragma once

#include "api_endpoints/request.h"
#include "device_posture/posture_check.h"
#include "device_posture/posture_result.h"

namespace api_endpoints {

struct GetPostureRulesRequest {
  static constexpr std::string_view name = "get_posture_rules";
  using Answer = std::vector<device_posture::PostureCheck>;

  api_session::GuildSessionContext gf_session_ctx;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value& result);
};

// Reports results. A newer request takes the place of one that is under way, so it must also
// contain the results of that one.
struct PatchPostureRulesRequest {
  static constexpr std::string_view name = "patch_posture_rules";
  using Answer = Done;

  api_session::GuildSessionContext gf_session_ctx;
  device_posture::PostureResults results;

  RequestTraits traits() const;
  Endpoint to_endpoint(const Attempt&) const;
  static Read<Answer> read_answer(const json::Value&) { return Done(); }
};

}  // namespace api_endpoints

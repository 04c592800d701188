// Tests what the test bed does not look at. That it takes every kind is tested with the API actor.

#include <gmock/gmock.h>

#include "api_endpoints/network_defaults.h"
#include "api_endpoints/new_registration.h"
#include "api_endpoints/targets.h"

namespace api_endpoints {
namespace {

using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;

std::string body_of(const Endpoint& endpoint) {
  return std::string(std::get<JsonBody>(endpoint.body).text->reveal());
}

Endpoint attempt_at(const NewRegistrationRequest& request, Attempt attempt = {}) {
  request.prepare_request_attempt(attempt).value();
  return request.to_endpoint(attempt);
}

TEST(NewRegistration, LeavesOutTheIdentifiersThatTheApiDoesNotKnow) {
  const NewRegistrationRequest request{
      .setup = {.model = "Mac",
                .os_version_extra = "(a)",
                .device_identifiers = registration::MultiUser{{}, "board"}}};
  Attempt attempt;
  EXPECT_FALSE(request.compute_retry_decision({409, 2500}, attempt));
  EXPECT_THAT(body_of(attempt_at(request, attempt)),
              ContainsRegex(R"(^\{"type":"macos","model":"Mac","key":"[^"]+","tos":"[^"]+",)"
                            R"("key_type":"secp256r1","tunnel_type":"masque",)"
                            R"("multi_user_enabled":true,"hardware_id":"board"\}$)"));
  EXPECT_TRUE(request.compute_retry_decision({404, 2500}, attempt));
  EXPECT_THAT(body_of(attempt_at(request, attempt)), EndsWith(R"("multi_user_enabled":true})"));
}

TEST(NewRegistration, AConnectorsTokenChoosesThePathButCannotLeaveIt) {
  const secret::Text text("the-token");
  auto old = attempt_at({.credentials = {.connector = settings::ConnectorTokenV0{text}}});
  EXPECT_EQ(old.to_debug(), "POST /v0/reg?device_mode=vayl_connector");
  EXPECT_THAT(body_of(old), HasSubstr(R"("vayl_connector_token":"the-token")"));
  EXPECT_EQ(
      attempt_at(
          {.credentials = {.connector = settings::ConnectorTokenV1{text, {.account_tag = "a/b?"}}}})
          .to_debug(),
      "POST v1/accounts/a%2Fb%3F/vayl_connector");
}

TEST(NewRegistration, OfAUserNeedsItsOwner) {
  NewRegistrationRequest request{
      .setup = {.owner = registration::FallBackToActiveUser(), .multi_user = true}};
  Attempt attempt;
  EXPECT_FALSE(request.prepare_request_attempt(attempt));
  request.setup.config = settings::PreLoginConfig();
  ASSERT_TRUE(request.prepare_request_attempt(attempt));
  EXPECT_FALSE(attempt.new_registration->user_id);
  request.setup = {.owner = registration::Resolved{{501}}, .multi_user = true};
  ASSERT_TRUE(request.prepare_request_attempt(attempt));
  EXPECT_EQ(attempt.new_registration->user_id, users::UserId{501});
}

TEST(ListTargets, PutsTheFilterIntoQueryAndBody) {
  const std::string id = "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77";
  const ListTargetsRequest request{
      .payload = {.attributes = {{"os", " mac ,, linux,"}},
                  .hostnames = {"b", "a"},
                  .vnets = {"known", "unknown"},
                  .order_desc = true},
      .vnets_mapping = {{"known", identifiers::VirtualNetworkId::from_text(id).value()}}};
  const auto endpoint =
      request.to_endpoint({.page_query = api_request::PageQuery{
                               .per_page = 5, .page_id = api_request::PageId{.page = "c"}}});
  EXPECT_THAT(endpoint.to_debug(),
              EndsWith("/targets?per_page=5&cursor=c&asc=false&vnet=" + id + "&hostname=a,b"));
  EXPECT_EQ(body_of(endpoint), R"({"vnets":[{"known":")" + id +
                                   R"("}],"attributes":[{"key":"os","value":["mac","linux"]}]})");
}

TEST(NetworkDefaults, AreReadFromMasksAndPrefixes) {
  auto read = [](std::string_view text) {
    return DefaultNetworkSettingsRequest::read_answer(json::Value::parse(text).value());
  };
  const auto defaults = read(R"({
    "denylist": [{"name": "apps"}, {"networks": {
        "v4": [{"address": "10.1.2.3", "netmask": "255.0.255.0"}, ["0.0.0.0", "0.0.0.0"]],
        "v6": [{"address": "fe80::", "prefix": 129}, {"address": "fd00::", "prefix": 8}]}}],
    "captive_portal": [{"name": "other", "networks": []},
                       {"name": "apple_captive", "networks": [{"address": "192.0.2.0/24"}]}]})")
                            .value();
  std::string excluded;
  for (const auto& entry : defaults.split_config->ips) excluded += entry.address.to_text() + " ";
  EXPECT_EQ(excluded, "10.1.2.3/24 0.0.0.0/0 fd00::/8 ");
  EXPECT_EQ(defaults.apple_connectivity_check->at(0).to_text(), "192.0.2.0/24");

  EXPECT_FALSE(read("{}"));
  EXPECT_FALSE(read(R"({"denylist": [{"networks": {"v4": [["::", "::"]], "v6": []}}]})"));
}

}  // namespace
}  // namespace api_endpoints

#include <gmock/gmock.h>

#include "api_endpoints/credentials.h"
#include "api_endpoints/hostnames.h"
#include "api_endpoints/new_registration.h"
#include "api_endpoints/registration_upkeep.h"
#include "api_transport/envelope.h"
#include "api_transport/vayl_api_error.h"

namespace api_transport {
namespace {

using namespace std::chrono_literals;
using api_endpoints::ApiRequest;
using api_request::BackoffError;
using api_request::Transient;

BackoffError evaluate(const VaylApiError& error,
                      const ApiRequest& request = api_endpoints::ListDeviceHostnamesRequest()) {
  api_endpoints::Attempt next;
  return evaluate_vayl_api_error(request, next, error);
}

TEST(Envelope, NamesTheNextPageInBothStyles) {
  auto next = [](const std::string& info) -> std::string {
    auto read = read_envelope(R"({"result": [], "result_info": )" + info + "}");
    if (!read) return "unreadable";
    return read->page && read->page->page_id ? read->page->page_id->page : "none";
  };
  EXPECT_EQ(next(R"({"per_page": 5, "cursor": "c"})"), "c");
  EXPECT_EQ(next(R"({"per_page": 5, "cursor": ""})"), "none");
  EXPECT_EQ(next("null"), "none");
  EXPECT_EQ(next("[2, 50, 50, 120]"), "3");
  EXPECT_EQ(next("[2, 50, 50, 100]"), "none");
  EXPECT_EQ(next(R"({"per_page": -1})"), "unreadable");
}

TEST(Envelope, OfASuccessIsOneWhateverItSays) {
  EXPECT_TRUE(read_envelope("{}")->result.is_null());
  EXPECT_EQ(
      read_envelope(R"({"success": false, "errors": [{"code": 1, "message": ""}], "result": 7})")
          ->result,
      7);
  EXPECT_FALSE(read_envelope("{} {}"));
  EXPECT_FALSE(read_first_error(R"({"errors": [{"code": 70000, "message": ""}]})"));
}

TEST(RetryAfter, IsSecondsOrADateThatIsToCome) {
  const auto now = timing::DateTime::from_text("2026-03-05T12:00:00Z")->time();
  const std::pair<const char*, std::optional<std::chrono::nanoseconds>> cases[] = {
      {"120", 120s},
      {"+60", 60s},
      {"-60", {}},
      {"+", {}},
      {"", {}},
      {"60s", {}},
      {"18446744073709551615", std::chrono::nanoseconds::max()},
      {"Thu, 05 Mar 2026 12:01:30 GMT", 90s},
      {"5 Mar 2026 13:31:00 +0130", 60s},
      {"Thu, 05 Mar 2026 11:59:59 GMT", {}},
      {"Thu, 05 Mar 2026 12:01:30", {}},
  };
  for (auto [text, expected] : cases) EXPECT_EQ(parse_retry_after(text, now), expected) << text;
}

TEST(Evaluation, StretchesTheServersPauseAndLimitsIt) {
  auto pause = [](std::uint16_t status, std::chrono::nanoseconds asked) {
    return std::get<Transient>(evaluate(ApiFailure{http::StatusCode(status), {}, asked}))
        .retry_after.value();
  };
  EXPECT_THAT(pause(429, 120s), testing::AllOf(testing::Ge(120s), testing::Le(180s)));
  EXPECT_THAT(pause(503, std::chrono::nanoseconds::max()),
              testing::AllOf(testing::Ge(24h), testing::Le(36h)));
  EXPECT_FALSE(
      std::holds_alternative<Transient>(evaluate(ApiFailure{http::StatusCode(404), {}, 1s})));
}

TEST(Evaluation, ARequestMayForceARetryButNotOfAnInvalidRegistration) {
  const ApiRequest insistent = api_endpoints::GetAccessTokenRequest();
  EXPECT_EQ(evaluate(ApiFailure{http::StatusCode(400)}, insistent),
            BackoffError(Transient{api_request::ForceRetry(), {}}));
  EXPECT_THAT(to_debug(evaluate(ApiFailure{http::StatusCode(404), {{1006, ""}}}, insistent)),
              testing::HasSubstr("ApiMismatch"));
}

TEST(Evaluation, OnlyAConnectionThatBrokeIsWorthAnotherAttempt) {
  auto is_transient = [](error::IoKind cause) {
    return std::holds_alternative<Transient>(
        evaluate(http_client::Error(http_client::Error::Kind::request, {}, error::IoError(cause))));
  };
  EXPECT_TRUE(is_transient(error::IoKind::broken_pipe));
  EXPECT_FALSE(is_transient(error::IoKind::invalid_data));
}

// The service may have made a device, or taken a key, although its answer is lost.
TEST(Evaluation, WhatMustNotBeDoneTwiceIsRepeatedOnlyIfNothingWasSent) {
  using enum http_client::Error::Kind;
  const ApiRequest once[] = {api_endpoints::NewRegistrationRequest(),
                             api_endpoints::RotateKeysRequest()};
  for (const ApiRequest& request : once) {
    for (auto kind : {connect, http_client::Error::Kind::request}) {
      const http_client::Error timed_out(kind, {}, error::IoError(error::IoKind::timed_out));
      EXPECT_EQ(std::holds_alternative<Transient>(evaluate(timed_out, request)), kind == connect)
          << request.name();
    }
  }
}

TEST(Evaluation, OnlyAKeyThatIsGoneEndsItsRegistration) {
  auto of = [](tpm::TpmError::Kind kind) {
    return ClientCreationError{"text", {{kind}}}.to_request_error().to_text();
  };
  EXPECT_THAT(of(tpm::TpmError::Kind::NotFound), testing::HasSubstr("PersistenceMismatch"));
  EXPECT_EQ(of(tpm::TpmError::Kind::Busy), "API client error: text");
}

}  // namespace
}  // namespace api_transport

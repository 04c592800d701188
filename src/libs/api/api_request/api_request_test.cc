/*
 * Fixes the exact wording, labels and JSON of the request types, and the counting of attempts
 * against the retry policies. The JSON tests use rewritten(), which is expected to read a text
 * into the type and write it out again, or to give the error's text if reading fails. The expected
 * strings are compared whole, so a changed field order or debug form shows up here.
 */
#include <gtest/gtest.h>

#include "api_request/request_config.h"
#include "api_request/request_status.h"
#include "record/describe.h"
#include "record/outcome.h"
#include "stats/key.h"

namespace api_request {
namespace {

using namespace std::chrono_literals;
using record::rewritten;

TEST(ApiRequestError, HasATextAndLabels) {
  struct Case {
    ApiRequestError error;
    // The labels are joined as key=value with a space after each, so an expected line ends in a
    // space.
    std::string_view text, labels;
  };
  auto invalidated =
      DetectedInvalidatedRegistration{registration::RegistrationInvalidatedReason::Revoked};
  // The vector is itself the range of the loop and so lives until the loop ends.
  for (const auto& [error, text, labels] : std::vector<Case>{
           {ChannelTimeout{1500ms}, "Timed out waiting to receive a response after 1.5s",
            "error=channel_timeout "},
           {Skipped{ApiRequestSkippedReason::RateLimitedEndpoint},
            "Request was skipped due to: RateLimitedEndpoint", "error=rate_limited_endpoint "},
           {ForceNoRetry{.reason = invalidated},
            "Request will NOT be retried due to custom retry decision: "
            "DetectedInvalidatedRegistration(Revoked)",
            "error=detected_invalidated_registration "},
           {RegistrationTypeMismatch{.expected = RegistrationType::Gatefold},
            "Registration type mismatch: expected: Gatefold, actual: Consumer",
            "error=registration_type_mismatch "},
           {ApiTokenRequired(), "API token required", "error=api_token_missing "},
           {ApiError{.status_code = 500}, "API request failed with 500 (None)",
            "error=api_error http_status=500 "},
           {ApiError{.status_code = 403, .message = VaylApiErrorMessage{.code = 1000}},
            "API request failed with 403 (Some(VaylApiErrorMessage { code: 1000, message: None }))",
            "error=api_error http_status=403 vdapi_error_code=1000 "},
           {HttpClientError{.status_code = 502, .error = "bad gateway"},
            "HTTP client error: 'bad gateway'", "error=http_client_error http_status=502 "},
           {ExpectedArrayResponse{},
            "Expected an array response for paginated request. Received: None",
            "error=expected_array_response "},
           {Other{"x"}, "Other error: x", "error=other "},
       }) {
    EXPECT_EQ(error.to_text(), text);
    std::string line;
    // Joined in the order given, so the test also fixes that `error` comes first.
    for (const auto& label : error.labels()) line += label.key + '=' + label.value + ' ';
    EXPECT_EQ(line, labels);
  }
}

// The two forms are an object, whose unknown keys are ignored, and an array in field order.
TEST(VaylApiErrorMessage, IsReadFromEitherForm) {
  EXPECT_EQ(rewritten<VaylApiErrorMessage>(R"({"code":1000,"x":1})"),
            R"({"code":1000,"message":null})");
  EXPECT_EQ(rewritten<VaylApiErrorMessage>(R"([1000,"text"])"),
            R"({"code":1000,"message":"text"})");
  // The missing field is noticed at the closing brace, the second character.
  EXPECT_EQ(rewritten<VaylApiErrorMessage>("{}"), "missing field `code` at line 1 column 2");
  // Column 16 is the closing quote of the second "code", so the repeated key is refused before its
  // value is read.
  EXPECT_EQ(rewritten<VaylApiErrorMessage>(R"({"code":1,"code":1})"),
            "duplicate field `code` at line 1 column 16");
}

TEST(RequestStatus, CountsWhatBecameOfTheAttempts) {
  RequestStatus status;
  EXPECT_EQ(status.num_times_retried(), 0u);
  status.record_error(Permanent{Timeout()});
  // A lone permanent error means that there was no retry.
  EXPECT_EQ(status.num_times_retried(), 0u);
  // A copy shares its state with the original, so what is recorded through `same` counts for
  // `status`.
  RequestStatus same = status;
  same.record_error(Transient{.error = RateLimited(), .retry_after = 2s});
  // Once a second error follows, both count, the permanent one included.
  EXPECT_EQ(status.num_times_retried(), 2u);
  EXPECT_EQ(status.num_times_timed_out(), 1u);
  // One second after the epoch, hence 00:00:01Z below.
  status.set_rate_limited(timing::WallTime(1s));
  EXPECT_EQ(status.to_debug(),
            "RequestStatus { rate_limit_status: RateLimitStatus { is_rate_limited: true, "
            "active_until: Some(1970-01-01T00:00:01Z), num_times_rate_limited: 1 }, error_history: "
            "[Permanent { error: Timeout }, Transient { error: RateLimited, retry_after: "
            "Some(2s) }] }");
  status.clear_rate_limit();
  // Clearing drops the flag and the time but keeps the count of 1.
  EXPECT_EQ(status.rate_limit_status(), (RateLimitStatus{.num_times_rate_limited = 1}));
}

TEST(RetryPolicy, LimitsHowOftenARequestIsRefusedForItsRate) {
  RequestStatus status;
  auto reached = [&](const RetryPolicy& policy) {
    return policy.max_rate_limit_attempts_reached(status).reached;
  };
  // The limit is reached when the count exceeds the maximum: here 0 against 0, which is still
  // within it.
  EXPECT_FALSE(reached(NoRetry()));
  status.set_rate_limited({});
  // One refusal is above the 0 of NoRetry, but not above the 1 of Standard.
  EXPECT_TRUE(reached(NoRetry()));
  EXPECT_FALSE(reached(Standard()));
  // Brings the count to 5, just what Critical allows; the sixth refusal goes over it.
  for (int i = 0; i < 4; ++i) status.set_rate_limited({});
  EXPECT_FALSE(reached(Critical()));
  status.set_rate_limited({});
  EXPECT_TRUE(reached(Critical()));
  // Six refusals against a maximum of 6 are still within it.
  EXPECT_FALSE(reached(Custom{.max_rate_limit_attempts = 6}));
  // 306 refusals in all, more than the 8-bit counter holds; it stops at 255, and the limit stays
  // reached.
  for (int i = 0; i < 300; ++i) status.set_rate_limited({});
  EXPECT_TRUE(reached(Critical()));
}

TEST(Pages, AreReadAsClientsWriteThem) {
  // Already in the order and form that the writer uses, so it must come back unchanged. A strategy
  // with a value is an object with one key.
  std::string_view query =
      R"({"per_page":25,"page_id":{"index":0,"page":"2","per_page":25},"strategy":{"MaxItems":50}})";
  EXPECT_EQ(rewritten<PageQuery>(query), query);
  // Keys may come in another order and `page_id` may be absent; the output has the described order
  // and a null. A strategy without a value is a plain string.
  EXPECT_EQ(rewritten<PageQuery>(R"({"strategy":"NoPaginate","per_page":1})"),
            R"({"per_page":1,"page_id":null,"strategy":"NoPaginate"})");

  PageId id{.index = 3, .page = "c", .per_page = 25};
  EXPECT_EQ(id.encode(), "eyJpbmRleCI6MywicGFnZSI6ImMiLCJwZXJfcGFnZSI6MjV9");
  EXPECT_EQ(PageId::decode(id.encode()).value(), id);
  // Two layers: the outer result succeeds, and the optional inside it is empty.
  EXPECT_EQ(PageId::decode("bnVsbA").value(), std::nullopt);
  EXPECT_FALSE(PageId::decode("e30="));
  // Not a Base64 character, so decoding fails before there is any JSON to read.
  EXPECT_FALSE(PageId::decode("!"));
}

}  // namespace
}  // namespace api_request

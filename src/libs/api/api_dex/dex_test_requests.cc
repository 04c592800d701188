/*
 * Fetches the sealed headers of a test, uploads test results in batches, and makes the redacted
 * results that clients see. Results are uploaded in full; redaction happens only on the way into
 * RedactedDexTestResults. Uploads can be merged by batch_with(), older tests first, and
 * for_keeping() relies on that order when it thins out a large batch from the front.
 */
#include "api_dex/dex_test_requests.h"

#include "api_endpoints/wording.h"
#include "events/log.h"
#include "record/describe.h"

namespace api_dex {

using namespace api_endpoints;

namespace {

constexpr std::size_t most_tests_in_a_batch = 50;
constexpr std::size_t largest_kept_batch = 1 << 20;  // it is sent every few minutes, maybe in vain

// A test that cannot be written as JSON counts as 0 bytes. The sum over a batch leaves out the
// brackets and commas between tests, so it is slightly below the real size.
std::size_t size_of(const DexTest& test) {
  auto json = record::try_to_json(test);
  return json ? json->size() : 0;
}

// Null for a traceroute and for an HTTP test that ended in an error. The pointer leads into the
// test itself, so a reset through it changes that test.
HttpGetAnswer* answer_of(DexTest& test) {
  auto* http = std::get_if<HttpGet>(&test.data);
  return http ? std::get_if<HttpGetAnswer>(&http->response) : nullptr;
}

}  // namespace

RequestTraits DexHttpTestSecretHeadersRequest::traits() const {
  return {.session_ctx = gf_session_ctx, .config = {.retry_policy = Standard()}};
}

Endpoint DexHttpTestSecretHeadersRequest::to_endpoint(const Attempt&) const {
  Endpoint endpoint{.path =
                        path_of("dex/v1/accounts/{account}/devices/{uuid}/tests/", gf_session_ctx) +
                        test_id.to_text() + "/headers"};
  for (const auto& [header, value] : headers) endpoint.headers.emplace_back(header, value);
  return endpoint;
}

DESCRIBE_UNION(DexTestData) {
  choice.tagged_by("type", "data");
  choice.variant<HttpGet>("http");
  choice.variant<Traceroute>("traceroute");
}

// A traceroute is returned unchanged.
DexTestData DexTestData::redacted() const {
  if (auto* http = std::get_if<HttpGet>(this)) return http->redacted();
  return *this;
}

DESCRIBE_RECORD(DexTest) {
  record.omit_unset();
  record.field("test_id", test_id);
  // Puts "type" and "data" on the same level as "test_id" instead of in an object of their own.
  record.field("data", data).flattened();
  record.field("tunnel", tunnel);
  record.field("timestamp", timestamp);
  record.field("tunnel_type", tunnel_type);
  record.field("vayl_colo", vayl_colo);
  record.field("vayl_metal", vayl_metal);
  record.field("data_plane", data_plane);
}

RequestTraits UploadDexTestResultsRequest::traits() const {
  return {.session_ctx = gf_session_ctx,
          .config = {.retry_policy = Standard(), .persistence = PersistencePolicy{.batch = true}}};
}

Endpoint UploadDexTestResultsRequest::to_endpoint(const Attempt&) const {
  // If a test cannot be written, the error is carried in the body in place of the text. The tests
  // go out as a bare array.
  return {.method = Method::post(),
          .path = path_of("v0/accounts/{account}/reg/{uuid}/dex_results", gf_session_ctx),
          .body = JsonBody{std::expected<secret::Text, std::string>(record::try_to_json(tests))}};
}

std::optional<UploadDexTestResultsRequest> UploadDexTestResultsRequest::batch_with(
    const UploadDexTestResultsRequest& newer) const {
  // Exactly 50 tests still fit: 30 and 20 are merged, 30 and 21 are not. Neither request is
  // changed or cut.
  if (tests.size() + newer.tests.size() > most_tests_in_a_batch) {
    LOG_DEBUG("DEX test results will not be batched due to size limit");
    return std::nullopt;
  }
  // The merged request keeps the session of the older one; that of the newer one is not looked at.
  UploadDexTestResultsRequest both = *this;
  both.tests.insert(both.tests.end(), newer.tests.begin(), newer.tests.end());
  return both;
}

UploadDexTestResultsRequest UploadDexTestResultsRequest::for_keeping() const {
  UploadDexTestResultsRequest kept = *this;
  std::size_t size = 0;
  for (const DexTest& test : tests) size += size_of(test);
  // Works for either optional part, given as a pointer to a member. The size is shared by both
  // calls, so the second goes on from what the first has left.
  auto leave_out = [&](auto part) {
    for (DexTest& test : kept.tests) {
      if (size <= largest_kept_batch) return;
      HttpGetAnswer* answer = answer_of(test);
      if (!answer || !(answer->*part)) continue;
      // Measures the test before and after the reset, since escaping can make a part longer in
      // JSON than in memory.
      size -= size_of(test);
      (answer->*part).reset();
      size += size_of(test);
    }
  };
  // Headers go only if the batch is still too large without any bodies. The tests themselves stay,
  // so a batch of long traceroutes can remain above the limit.
  leave_out(&HttpGetAnswer::body);
  leave_out(&HttpGetAnswer::headers);
  return kept;
}

DESCRIBE_RECORD(RedactedDexTestResults) {
  record.field("definition", definition);
  record.field("result", result);
  record.field("last_run", last_run);
}

RedactedDexTestResults RedactedDexTestResults::of(const dex::DexTestDefinition& definition,
                                                  const std::optional<DexTestData>& result,
                                                  std::optional<timing::DateTime> last_run) {
  return {definition.redacted(), result.transform(&DexTestData::redacted), last_run};
}

void RedactedDexTestResults::set_result(const std::optional<DexTestData>& latest) {
  result = latest.transform(&DexTestData::redacted);
}

}  // namespace api_dex

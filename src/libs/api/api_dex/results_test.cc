/*
 * Checks the forms in which test results, capture results and command errors are written and read.
 * The upload tests go through to_endpoint(), so they see the body as it would be sent, while the
 * others convert the records directly.
 */
#include <gmock/gmock.h>

#include "api_dex/command_requests.h"
#include "api_dex/dex_test_requests.h"
#include "record/outcome.h"

namespace api_dex {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;

// Returns "no form" if the tests could not be written, so that a failure can be compared like any
// other body.
std::string body_of(std::vector<DexTest> tests) {
  const auto endpoint = UploadDexTestResultsRequest{{}, std::move(tests)}.to_endpoint({});
  const auto& text = std::get<api_endpoints::JsonBody>(endpoint.body).text;
  return text ? std::string(text->reveal()) : "no form";
}

// The two times lie on either side of the rounding: 1499 µs must become 1 and 2500 µs must become
// 3.
HttpGet answered_with(std::string_view header_value) {
  HttpGetAnswer answer{.headers = dex::DexResponseHeaders(),
                       .body = {{"page"}},
                       .domain_lookup_start = {1499us},
                       .domain_lookup_end = {2500us}};
  answer.headers->headers.append("via", header_value).value();
  return {.response = answer};
}

TEST(TestResults, AreUploadedInTheClearAndShownRedacted) {
  HttpGet test = answered_with("proxy");
  test.request.url = "https://site.example/page?key=1";
  const DexTestData data = test;
  const std::string body = body_of({{.data = data}});
  // The zeros are the end of the empty test id. That "type" follows at once shows that the data is
  // flattened into the test.
  EXPECT_THAT(body, HasSubstr(R"(0000","type":"http","data":{"request":{)"));
  EXPECT_THAT(
      body, HasSubstr(R"("headers":[{"name":"via","value":"proxy"}],"body_bytes":0,"body":"page",)"
                      R"("domain_lookup_start":1,"domain_lookup_end":3,)"));
  // The optional fields after the tunnel type are unset and must leave no keys behind.
  EXPECT_THAT(body, EndsWith(R"("tunnel_type":"none"}])"));
  const std::string shown = record::to_json(RedactedDexTestResults::of({}, data, {}));
  EXPECT_THAT(shown, HasSubstr(R"("value":"<REDACTED>"}],"body_bytes":0,"body":"REDACTED",)"));
  EXPECT_THAT(shown, HasSubstr(R"("url":"https://site.example/page",)"));
  // A single byte that is not UTF-8 in a header makes the whole upload fail.
  EXPECT_EQ(body_of({{.data = answered_with("\xff")}}), "no form");
}

TEST(TestResults, AreBatchedUpToFifty) {
  auto of = [](std::size_t count) {
    return UploadDexTestResultsRequest{{}, std::vector<DexTest>(count)};
  };
  EXPECT_EQ(of(30).batch_with(of(20))->tests.size(), 50u);
  EXPECT_FALSE(of(30).batch_with(of(21)));
}

TEST(TestResults, AreKeptWithoutTheirOldestPagesWhenTheyAreLarge) {
  UploadDexTestResultsRequest results;
  for (int i = 0; i < 4; ++i) {
    HttpGet test = answered_with("proxy");
    // Four pages of 400,000 bytes make 1.6 million, above the limit of 1,048,576. Without one page
    // it is still 1.2 million, and without two it is 0.8 million, so exactly two have to go.
    std::get<HttpGetAnswer>(test.response).body = {std::string(400'000, 'x')};
    results.tests.push_back({.data = test});
  }
  std::string left;
  for (const DexTest& test : results.for_keeping().tests) {
    const auto& answer = std::get<HttpGetAnswer>(std::get<HttpGet>(test.data).response);
    // Leaving out pages was enough, so no headers may be missing.
    EXPECT_TRUE(answer.headers);
    left += answer.body ? "+" : "-";
  }
  EXPECT_EQ(left, "--++");
}

TEST(CaptureResults, AreReadInEveryFormOfTheTool) {
  const std::string not_found = R"({"code":"InterfaceNotFound","interface":"en9"})";
  // An output is recognised even if a code comes with it. Codes count from 0, so 2 is
  // InterfaceNotFound and 11 is AnotherCaptureInProgress. Fields that a code does not have are
  // dropped, such as the error of the second case and the interface of the last. An array holds
  // the code and then its fields.
  const std::pair<const char*, std::string> cases[] = {
      {R"({"interface": "en0", "pcap": "f", "code": 2})", R"({"interface":"en0","pcap":"f"})"},
      {R"({"error": "x", "interface": "en9", "code": "InterfaceNotFound"})", not_found},
      {R"([2, "en9"])", not_found},
      {R"({"code": 11, "interface": "x"})", R"({"code":"AnotherCaptureInProgress"})"},
  };
  for (const auto& [text, expected] : cases)
    EXPECT_EQ(record::rewritten<CaptureResult>(text), expected);
  // These must be refused: 12 is past the last code, 3 lacks its error text, [11, 1] has one
  // element too many, and the empty array has no code.
  for (auto text : {R"({"code": 12})", R"({"code": 3, "interface": "x"})", "[11, 1]", "[]"})
    EXPECT_FALSE(record::from_json<CaptureResult>(text)) << text;
}

TEST(CommandStatus, CarriesItsErrorsValueIfItHasOne) {
  using Code = CaptureError::Code;
  // Each code gets the same interface and text, so the output shows which of them the conversion
  // uses.
  auto of = [](Code code) {
    return record::to_json(RemoteDexCommandError::from({code, "en0", "why"}));
  };
  EXPECT_EQ(of(Code::InterfaceNotFound), R"({"name":"InterfaceNotFound","value":"en0"})");
  EXPECT_EQ(of(Code::AnotherCaptureInProgress), R"({"name":"AnotherCaptureInProgress"})");
  EXPECT_EQ(
      of(Code::FailedToCreateOutputFile),
      R"({"name":"FailedToRunCommand","value":"Failed to create the output file for 'en0': why"})");
  // A null that was set must be written, in contrast to the value left out above.
  EXPECT_EQ(record::to_json(
                RemoteDexCommandError{RemoteDexCommandErrorName::UploadFailed, json::Value()}),
            R"({"name":"UploadFailed","value":null})");
}

}  // namespace
}  // namespace api_dex

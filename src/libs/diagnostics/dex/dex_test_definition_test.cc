/*
 * Checks how definitions of experience tests are read, written, compared, hashed and redacted.
 * Most tests put a piece of test data into the JSON frame made by `definition`, then either
 * compare the rewritten text or look into the value that `read` returns. Since texts are compared
 * whole, the frame and `http_data` keep the order in which the fields are written. Captured log
 * lines show what is reported for unreadable data and what a logged definition reveals.
 */
#include "dex/dex_test_definition.h"

#include <gtest/gtest.h>

#include "events/capture.h"
#include "events/log.h"
#include "record/outcome.h"

namespace dex {
namespace {

using record::rewritten;

constexpr std::string_view id = "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77";

// `more` goes behind the last field, which allows for an unknown field or a repeated one.
std::string definition(std::string_view data, std::string_view more = "") {
  return R"({"test_id":")" + std::string(id) + R"(","name":"intranet","interval":300,)" +
         R"("enabled":true,"data":)" + std::string(data) +
         R"(,"updated":"2024-05-01T13:45:09Z","created":"2024-04-01T00:00:00+02:00")" +
         std::string(more) + "}";
}

// Sets every field of an HTTP test, so none is omitted on writing. A header with several values is
// an array, one with a single value a plain string.
const std::string http_data =
    R"({"kind":"http","method":"POST","host":"https://a.example/x","include_response_body":false,)"
    R"("include_response_headers":true,"follow_redirects":false,"allow_untrusted_certs":false,)"
    R"("fetch_headers":false,"headers":{"x-key":["k1","k2"],"x-id":"k3"},"request_body":"b0dy"})";

// After a failure the test goes on with a default definition. Its data is a TracerouteTest, the
// first alternative, so it cannot pass for a test that was left out.
DexTestDefinition read(std::string_view text) {
  auto definition = record::from_json<DexTestDefinition>(text);
  EXPECT_TRUE(definition) << definition.error().to_text();
  return definition ? *definition : DexTestDefinition();
}

TEST(DexTestDefinition, IsWrittenAsItWasRead) {
  for (const std::string& data :
       {http_data, std::string(R"({"kind":"traceroute","host":"a.example"})")}) {
    EXPECT_EQ(rewritten<DexTestDefinition>(definition(data)), definition(data));
  }
  // The unknown kind loses its name and its host, which would not even read as text, and the
  // unknown field `x` is dropped.
  EXPECT_EQ(rewritten<DexTestDefinition>(definition(R"({"kind":"dns","host":5})", R"(,"x":1)")),
            definition(R"({"kind":"Unknown"})"));
}

TEST(DexTestDefinition, FillsInDefaults) {
  // The identifier may have braces and capitals, and `kind` may come last. Blanks around the host
  // are trimmed, even the wide one, U+2003. The method keeps its case, missing flags become false,
  // and unset headers and body are not written.
  EXPECT_EQ(rewritten<DexTestDefinition>(
                R"({"test_id":"{8F14E45F-CEEA-467F-A2F4-5E3B1C0D9A77}","interval":0,)"
                R"("data":{"host":" \n http://a.example\u2003","method":"get","kind":"http"},)"
                R"("updated":"2024-05-01T13:45:09Z","created":"2024-05-01T13:45:09Z"})"),
            R"({"test_id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77","name":"","interval":0,)"
            R"("enabled":false,"data":{"kind":"http","method":"get","host":"http://a.example/",)"
            R"("include_response_body":false,"include_response_headers":false,)"
            R"("follow_redirects":false,"allow_untrusted_certs":false,"fetch_headers":false},)"
            R"("updated":"2024-05-01T13:45:09Z","created":"2024-05-01T13:45:09Z"})");
}

TEST(DexTestDefinition, TakesTargetsWithoutAScheme) {
  for (const auto& [authority, path] : {std::pair<std::string, std::string>("a.example", ""),
                                        {"a.example:81", "/x?y"},
                                        {"a.example", "/login?next=https://a.example/"}}) {
    const auto test =
        read(definition(R"({"kind":"http","method":"GET","host":")" + authority + path + R"("})"));
    const http::Uri& host = std::get<HttpTest>(test.data).host;
    EXPECT_EQ(host.to_text(), authority + path);
    EXPECT_EQ(host.authority(), authority);
    EXPECT_EQ(host.path_and_query(), path);
    // Writing must not add the borrowed scheme, or the second reading would differ.
    EXPECT_EQ(read(record::to_json(test)), test);
  }
}

TEST(DexTestDefinition, LeavesOutTestsThatDoNotRead) {
  struct Case {
    std::string_view data, error;
  };
  // The kind is missing or a number, a required field is missing, or a value is malformed. The
  // blank host is reported as empty because it is trimmed before it is parsed.
  for (auto [data, error] : {
           Case{R"({"host":"a"})", "missing field `kind`"},
           Case{R"({"kind":0,"host":"a"})",
                "invalid type: integer `0`, expected variant identifier"},
           Case{R"({"kind":"traceroute"})", "missing field `host`"},
           Case{R"({"kind":"http","host":"a"})", "missing field `method`"},
           Case{R"({"kind":"http","method":"A B","host":"a"})", "invalid HTTP method"},
           Case{R"({"kind":"http","method":"GET","host":"http://a b"})", "invalid uri character"},
           Case{R"({"kind":"http","method":"GET","host":"  "})", "empty string"},
           Case{R"({"kind":"http","method":"GET","host":"a","fetch_headers":1})",
                "invalid type: integer `1`, expected a boolean"},
       }) {
    // A new capture for each case, so that the single expected line belongs to this case.
    events::Capture log;
    EXPECT_TRUE(std::holds_alternative<UnknownTest>(read(definition(data)).data)) << data;
    EXPECT_EQ(log.lines().size(), 1u);
    EXPECT_TRUE(log.lines().at(0).ends_with(error)) << log.lines().at(0);
  }
}

TEST(DexTestDefinition, SaysWhatIsMissing) {
  // Only `data` has a fallback. An error in the frame around it, such as a second `interval`,
  // fails the whole definition.
  EXPECT_EQ(
      record::from_json<DexTestDefinition>(definition(R"({"kind":"dns"})", R"(,"interval":1)"))
          .error()
          .message,
      "duplicate field `interval`");
  EXPECT_EQ(record::from_json<DexTestDefinition>("{}").error().message, "missing field `test_id`");
}

TEST(DexTestDefinition, IsAKeyByAllItsFields) {
  const DexTestDefinition original = read(definition(http_data));
  DexTestDefinition copy = original;
  std::hash<DexTestDefinition> hash;
  EXPECT_EQ(copy, original);
  EXPECT_EQ(hash(copy), hash(original));
  // Changes nothing but the creation time, which must already make a different key.
  copy.created = {};
  EXPECT_NE(copy, original);
  EXPECT_NE(hash(copy), hash(original));
  copy = original;
  std::get<HttpTest>(copy.data).request_body.reset();
  // Asks for inequality alone, since different definitions may share a hash.
  EXPECT_NE(copy, original);
}

TEST(DexTestDefinition, HidesItsSecretsFromClientsAndLogs) {
  DexTestDefinition original = read(definition(http_data));
  std::string shown = record::to_json(original.redacted());
  // The names of the headers stay visible. The two values of `x-key` become a single placeholder.
  EXPECT_TRUE(shown.contains(
      R"("headers":{"x-key":"<REDACTED>","x-id":"<REDACTED>"},"request_body":"REDACTED"})"))
      << shown;
  const DexTestDefinition page =
      read(definition(R"({"kind":"http","method":"GET","host":"me:pass@a.example/x?key=1"})"));
  // User, password and query are gone, and no scheme was added to a target that had none.
  EXPECT_EQ(std::get<HttpTest>(page.redacted().data).host.to_text(), "a.example/x");

  events::Capture log;
  // Logs the original, not the redacted copy: the debug form itself must hide the name, headers
  // and body. Unlike the JSON for clients it hides the names of headers too, but it shows this URL
  // in full.
  LOG_INFO("Scheduled").with("test", original);
  EXPECT_EQ(
      log.lines().at(0),
      "INFO dex::dex_test_definition_test: Scheduled test=DexTestDefinition { test_id: "
      "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77, name: REDACTED, interval: 300, enabled: true, data: "
      "Http { method: POST, host: https://a.example/x, include_response_body: false, "
      "include_response_headers: true, follow_redirects: false, allow_untrusted_certs: false, "
      "fetch_headers: false, headers: Some(RedactedHeaders { headers: \"<redacted>\" }), "
      "request_body: Some(REDACTED) }, updated: 2024-05-01T13:45:09Z, created: "
      "2024-04-01T00:00:00+02:00 }");
}

}  // namespace
}  // namespace dex

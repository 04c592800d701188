/*
 * Checks the JSON and debug forms of response headers, and how the answers to a request for secret
 * headers are read. Response headers are built by `response` and only written, while the other
 * types are read from JSON and compared by their debug text or error.
 */
#include <gtest/gtest.h>

#include "dex/response_headers.h"
#include "dex/sealed_headers.h"
#include "record/outcome.h"

namespace dex {
namespace {

using record::shown;

DexResponseHeaders response(std::initializer_list<std::pair<const char*, const char*>> headers) {
  DexResponseHeaders response;
  for (auto [name, value] : headers) EXPECT_TRUE(response.headers.append(name, value));
  return response;
}

TEST(DexResponseHeaders, AreWrittenWithoutCookies) {
  // Names are written in lower case, and "x-a" joins "X-A" at its earlier place, with one entry
  // for each value.
  auto headers = response({{"X-A", "1"}, {"Set-Cookie", "id=1"}, {"x-b", "2"}, {"x-a", "3"}});
  EXPECT_EQ(
      record::try_to_json(headers),
      R"([{"name":"x-a","value":"1"},{"name":"x-a","value":"3"},{"name":"x-b","value":"2"}])");
  // Redaction leaves one entry for each name, however many values it had.
  EXPECT_EQ(record::try_to_json(response({{"x-a", "1"}, {"x-a", "2"}, {"x-b", "3"}}).redacted()),
            R"([{"name":"x-a","value":"<REDACTED>"},{"name":"x-b","value":"<REDACTED>"}])");
  EXPECT_EQ(to_debug(headers), R"(DexResponseHeaders { headers: "<redacted>" })");
}

TEST(DexResponseHeaders, HaveNoFormWhenAValueIsNoText) {
  // One value outside ASCII makes the whole list fail, although `x-b` could be written.
  EXPECT_EQ(record::try_to_json(response({{"x-a", "caf\xc3\xa9"}, {"x-b", "2"}})),
            std::unexpected("failed to convert header to a str"));
  // Cookies are skipped before their value is converted, so a bad one does no harm.
  EXPECT_TRUE(record::try_to_json(response({{"set-cookie", "\xe9"}})));
}

TEST(DexHeaderResult, IsToldByItsContent) {
  EXPECT_EQ(shown<DexHeaderResult>(R"({"headers":{"authorization":"t0ken"},"more":1})"),
            R"(Success { headers: "<redacted>" })");
  // With both keys present, `headers` decides.
  EXPECT_EQ(shown<DexHeaderResult>(R"({"headers":{},"errors":[]})"),
            R"(Success { headers: "<redacted>" })");
  EXPECT_EQ(shown<DexHeaderResult>(R"({"errors":["no such test"]})"),
            R"(Errors { errors: ["no such test"] })");
  // Neither shape fits when both keys are missing, a key is repeated or a header's value is a
  // number.
  for (std::string_view text : {"{}", R"({"headers":{},"headers":{}})", R"({"headers":{"a":1}})"}) {
    EXPECT_EQ(record::from_json<DexHeaderResult>(text).error().message,
              "data did not match any variant of untagged enum DexHeaderResult");
  }
}

TEST(DexTestEncryptedHeadersResponse, NeedsAllItsTexts) {
  EXPECT_EQ(shown<DexTestEncryptedHeadersResponse>(R"({"encapsulated_key":"a","cipher_text":"b"})"),
            "missing field `aad` at line 1 column 42");
}

}  // namespace
}  // namespace dex

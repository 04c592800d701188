#include "http/headers.h"

#include <gtest/gtest.h>

#include "http/redacted_headers.h"
#include "record/outcome.h"

namespace http {
namespace {

using record::rewritten;

TEST(HeaderMap, KeepsTheOrderOfNamesAndValues) {
  EXPECT_EQ(rewritten<HeaderMap>(R"({"X-B":"1","x-a":["2","3"],"x-b":"4","none":[]})"),
            R"({"x-b":["1","4"],"x-a":["2","3"]})");
  HeaderMap headers;
  ASSERT_TRUE(headers.append("Via", "a\tb"));
  EXPECT_EQ(headers.values("VIA").front().text(), "a\tb");
  EXPECT_TRUE(headers.values("x").empty());
  headers.remove("x");
  headers.remove("vIA");
  EXPECT_TRUE(headers.empty());
}

TEST(HeaderMap, RefusesWhatIsNoHeader) {
  struct Case {
    std::string_view text, error;
  };
  for (auto [text, error] : {
           Case{R"({"a b":"1"})", "invalid HTTP header name at line 1 column 10"},
           Case{R"({"":"1"})", "invalid HTTP header name at line 1 column 7"},
           Case{R"({"a":"1\r\nb: 2"})", "failed to parse header value at line 1 column 16"},
           Case{R"({"a":4711})", "invalid type: integer, expected a string at line 1 column 9"},
           Case{R"({"a":["1",null]})", "invalid type: null, expected a string at line 1 column 14"},
           Case{R"(["a"])", "invalid type: sequence, expected a map at line 1 column 0"},
           Case{R"({"a":["1")", "EOF while parsing a list at line 1 column 9"},
       }) {
    EXPECT_EQ(rewritten<HeaderMap>(text), error) << text;
  }
  auto beyond_ascii = HeaderValue::from_bytes("caf\xc3\xa9");
  ASSERT_TRUE(beyond_ascii);
  EXPECT_EQ(beyond_ascii->text(), std::unexpected(SyntaxError::header_text));
}

TEST(HeaderMap, ComparesNamesInAnyOrderButValuesInTheirs) {
  auto read = [](std::string_view text) { return *record::from_json<HeaderMap>(text); };
  HeaderMap headers = read(R"({"a":["1","2"],"b":"3"})");
  EXPECT_EQ(headers, read(R"({"b":"3","a":["1","2"]})"));
  EXPECT_EQ(headers.hash(), read(R"({"b":"3","a":["1","2"]})").hash());
  EXPECT_NE(headers, read(R"({"a":["2","1"],"b":"3"})"));
  EXPECT_NE(headers, read(R"({"a":["1","2"]})"));
}

TEST(RedactedHeaders, ShowsNeitherNamesNorValuesInLogs) {
  std::string_view text = R"({"a":["1","2"],"b":"3"})";
  EXPECT_EQ(rewritten<RedactedHeaders>(text), text);
  auto headers = record::from_json<RedactedHeaders>(text);
  ASSERT_TRUE(headers);
  EXPECT_EQ(to_debug(*headers), R"(RedactedHeaders { headers: "<redacted>" })");
  EXPECT_EQ(record::to_json(headers->redacted()),
            R"({"a":["<REDACTED>","<REDACTED>"],"b":"<REDACTED>"})");
  EXPECT_EQ(record::to_json(headers->headers.with_names_only()),
            R"({"a":"<REDACTED>","b":"<REDACTED>"})");
}

}  // namespace
}  // namespace http

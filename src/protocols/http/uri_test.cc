#include "http/uri.h"

#include <gtest/gtest.h>

#include "http/method.h"

namespace http {
namespace {

// The parts read from a text: scheme|host|port|path|query|fragment and the text written again.
std::string parsed(std::string_view text) {
  auto uri = Uri::from_text(text);
  if (!uri) return std::string(to_text(uri.error()));
  std::string port = uri->port() ? std::to_string(*uri->port()) : "-";
  std::string parts;
  for (std::string_view part : {uri->scheme(), uri->host(), std::string_view(port), uri->path(),
                                uri->query().value_or("-"), uri->fragment()}) {
    parts += part;
    parts += '|';
  }
  return parts + uri->to_text();
}

TEST(Uri, TellsItsThreeForms) {
  struct Case {
    std::string_view text, parts;
  };
  for (auto [text, parts] : {
           Case{"HTTPS://Host.example:8443/a/b?x=1#top",
                "https|Host.example|8443|/a/b|x=1|top|https://Host.example:8443/a/b?x=1#top"},
           Case{"http://a", "http|a|-|/|-||http://a/"},
           Case{"http://a?", "http|a|-|/|||http://a/?"},
           Case{"http://a#f", "http|a|-|/|-|f|http://a/#f"},
           Case{"Coap+tcp://u:p@[2001:db8::1]:5683/",
                "Coap+tcp|[2001:db8::1]|5683|/|-||Coap+tcp://u:p@[2001:db8::1]:5683/"},
           Case{"http://[::1]/", "http|[::1]|-|/|-||http://[::1]/"},
           Case{"host.example:443", "|host.example|443||-||host.example:443"},
           Case{"a", "|a|-||-||a"},
           Case{"/a\"b?c#", "||-|/a\"b|c||/a\"b?c"},
           Case{"*", "||-|*|-||*"},
           Case{"", "empty string"},
           Case{"http://", "invalid format"},
           Case{"://a", "invalid scheme"},
           Case{"host/path", "invalid format"},
           Case{"http://a b", "invalid uri character"},
           Case{"http://a/b c", "invalid uri character"},
           Case{"/?\"", "invalid uri character"},
           Case{"http://a/#\r\nx: y", "invalid uri character"},
           Case{"http://u@", "invalid authority"},
           Case{"http://a:1:2", "invalid authority"},
           Case{"http://[::1", "invalid authority"},
           Case{"http://%61", "invalid authority"},
       }) {
    EXPECT_EQ(parsed(text), parts) << text;
  }
  EXPECT_EQ(parsed(std::string(64, 's') + "://a").substr(60, 8), "ssss|a|-");
  EXPECT_EQ(parsed(std::string(65, 's') + "://a"), "scheme too long");
  EXPECT_EQ(parsed("/" + std::string(65534, 'a')), "uri too long");
}

TEST(Uri, ComparesWithoutTheHostsLetterCaseAndTheFragment) {
  auto uri = [](std::string_view text) { return *Uri::from_text(text); };
  EXPECT_EQ(uri("http://Host/a"), uri("HTTP://host/a"));
  EXPECT_EQ(std::hash<Uri>()(uri("http://Host/a")), std::hash<Uri>()(uri("HTTP://host/a")));
  EXPECT_EQ(uri("http://host/a?b#c"), uri("http://host/a?b"));
  EXPECT_EQ(std::hash<Uri>()(uri("http://host/a#c")), std::hash<Uri>()(uri("http://host/a")));
  EXPECT_NE(uri("http://host/a?b"), uri("http://host/a"));
  EXPECT_NE(uri("http://host/a"), uri("http://host/A"));
  EXPECT_NE(uri("http://host/a"), uri("https://host/a"));
  EXPECT_NE(uri("http://user:secret@host/"), uri("http://user:Secret@host/"));
  EXPECT_EQ(uri("http://user:secret@host/a?key=1#b").to_debug(),
            "http://REDACTED@host/a?REDACTED#b");
}

TEST(Method, IsAnyToken) {
  EXPECT_EQ(Method::from_text("GET"), Method());
  EXPECT_NE(Method::from_text("get"), Method());
  for (std::string_view text : {"", "A B", "A#", "G\xc3\xa9t"}) {
    EXPECT_EQ(Method::from_text(text), std::unexpected(SyntaxError::method)) << text;
  }
}

}  // namespace
}  // namespace http

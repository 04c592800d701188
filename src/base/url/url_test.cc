#include "url/url.h"

#include <gtest/gtest.h>

#include "url/passwords.h"

using url::SyntaxError;
using url::Url;

namespace {

std::string normal_form(std::string_view text) {
  auto url = Url::from_text(text);
  return url ? url->to_text() : "failed: " + std::string(to_text(url.error()));
}

}  // namespace

TEST(Url, HasOneForm) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"https://example.com", "https://example.com/"},
      {" HTTPS://Example.COM:443/a/./b/../c?q=a b'#f g\n",
       "https://example.com/a/c?q=a%20b%27#f%20g"},
      {"http:\\\\example.com\\a", "http://example.com/a"},
      {"https:example.com", "https://example.com/"},
      {"https://me:pass@word@example.com:8443/%2e%2E/a",
       "https://me:pass%40word@example.com:8443/a"},
      {"https://example.com/caf\u00e9/..", "https://example.com/"},
      {"https://0x7f.1/", "https://127.0.0.1/"},
      {"https://3221225985/", "https://192.0.2.1/"},
      {"https://[2001:DB8:0::1]:444/", "https://[2001:db8::1]:444/"},
      {"wss://%65xample.com", "wss://example.com/"},
      {"com.example.app://sign-in?token=a#b", "com.example.app://sign-in?token=a#b"},
      {"file:///etc/../etc/hosts", "file:///etc/hosts"},
      {"mailto:me@example.com", "mailto:me@example.com"},
      {"x:/..//a", "x:/.//a"},
  };
  for (const auto& [text, normal] : cases) {
    EXPECT_EQ(normal_form(text), normal) << text;
    EXPECT_EQ(normal_form(normal), normal);
  }
}

TEST(Url, RefusesWhatIsNone) {
  std::pair<std::string_view, SyntaxError> cases[] = {
      {"", SyntaxError::no_scheme},
      {"example.com", SyntaxError::no_scheme},
      {"/path", SyntaxError::no_scheme},
      {"1https://example.com", SyntaxError::no_scheme},
      {"https://", SyntaxError::no_host},
      {"https://me@/", SyntaxError::no_host},
      {"https://:443/", SyntaxError::no_host},
      {"https://exa mple.com", SyntaxError::host},
      {"https://a%00b/", SyntaxError::host},
      {"https://b\u00fccher.example/", SyntaxError::host},
      {"https://192.0.2.256/", SyntaxError::address},
      {"https://192.0.2.1.5/", SyntaxError::address},
      {"https://[::1/", SyntaxError::address},
      {"https://[192.0.2.1]/", SyntaxError::address},
      {"https://example.com:65536/", SyntaxError::port},
      {"https://example.com:+1/", SyntaxError::port},
      {"https://[::1]x/", SyntaxError::address},
  };
  for (const auto& [text, error] : cases) {
    auto url = Url::from_text(text);
    ASSERT_FALSE(url) << text;
    EXPECT_EQ(url.error(), error) << text;
  }
}

TEST(Url, TellsNamesFromAddresses) {
  auto named = Url::from_text("https://org.example.com/");
  EXPECT_EQ(named->domain(), "org.example.com");
  EXPECT_EQ(named->address(), std::nullopt);
  EXPECT_EQ(named->port(), std::nullopt);
  EXPECT_EQ(named->port_or_default(), 443);

  auto numeric = Url::from_text("https://[2001:db8::1]:8443/");
  EXPECT_EQ(numeric->domain(), std::nullopt);
  EXPECT_EQ(numeric->address(), ip::Address(0x2001, 0xdb8, 0, 0, 0, 0, 0, 1));
  EXPECT_EQ(numeric->port_or_default(), 8443);
}

TEST(Url, TakesWhatAFormWouldSend) {
  auto url = *Url::from_text("https://example.com/a");
  url.append_query("network", "caf\u00e9 & bar~*-._");
  url.append_query("page", "2");
  EXPECT_EQ(url.to_text(), "https://example.com/a?network=caf%C3%A9+%26+bar%7E*-._&page=2");
}

TEST(Url, ResolvesReferences) {
  auto base = *Url::from_text("https://me@example.com:8443/a/b/c?q#f");
  std::pair<std::string_view, std::string_view> cases[] = {
      {"http://other.example", "http://other.example/"},
      {"//other.example/x", "https://other.example/x"},
      {"/x?y", "https://me@example.com:8443/x?y"},
      {"x", "https://me@example.com:8443/a/b/x"},
      {"../../../x/", "https://me@example.com:8443/x/"},
      {"?y", "https://me@example.com:8443/a/b/c?y"},
      {"#g", "https://me@example.com:8443/a/b/c?q#g"},
      {"", "https://me@example.com:8443/a/b/c?q"},
      {"https:x", "https://me@example.com:8443/a/b/x"},
  };
  for (const auto& [reference, target] : cases)
    EXPECT_EQ(base.resolve(reference)->to_text(), target) << reference;
  EXPECT_FALSE(Url::from_text("mailto:me@example.com")->resolve("x"));
}

TEST(Url, IsLoggedWithoutItsPassword) {
  std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {"https://", "https://"},
      {"https://example.com:80/a:b@c", "https://example.com:80/a:b@c"},
      {"https://me@example.com", "https://me@example.com"},
      {"https://me:pa:ss@word@example.com/", "https://me:REDACTED@example.com/"},
      {R"({"a":"https:\/\/me:pass@b","c":"x://:d@e"})",
       R"({"a":"https:\/\/me:REDACTED@b","c":"x://:REDACTED@e"})"},
      {"at https://a:b@c/d?key=1&x=y now? https://e/? f?",
       "at https://a:REDACTED@c/d?REDACTED now? "
       "https://e/? f?"},
      {R"("{\"a\":\"https://b?c\"}")", R"("{\"a\":\"https://b?REDACTED\"}")"},
  };
  for (const auto& [text, shown] : cases) EXPECT_EQ(url::without_passwords(text), shown);
}

TEST(Url, IsShownWithoutWhatOpensIt) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"https://me:pass@word@example.com:8443/a@b?key=1#top", "https://example.com:8443/a@b"},
      {"me@example.com/a//b@c?key", "example.com/a//b@c"},
      {"//me@example.com", "//example.com"},
      {"/a@b#top", "/a@b"},
      {"", ""},
  };
  for (const auto& [text, shown] : cases) EXPECT_EQ(url::without_secrets(text), shown);
}

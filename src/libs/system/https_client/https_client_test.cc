/*
 * Sends one request to a local nginx by a pinned address and reads back what the server saw: path
 * and query, user agent and cipher. A second client shows that a bad user agent surfaces both in
 * build() and in a single request.
 */
#include "https_client/https_client.h"

#include <filesystem>

#include "async/testing.h"
#include "http_client/test_servers.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"

using https_client::HttpClient;

ASYNC_TEST_ON_THREADS(HttpClient, ReachesThePinnedHostWithTheFipsConfiguration) {
  const platform::TemporaryRoot root;
  const http_client::TestSite site;
  // The test site's certificate is put in the place of the built-in roots before the client is
  // made.
  const std::filesystem::path roots = paths::builtin_roots_path();
  std::filesystem::create_directories(roots.parent_path());
  std::filesystem::copy(site.certificate(), roots);
  auto server = co_await http_client::TestWebServer::nginx(
      &site, "ssl http2",
      R"(ssl_protocols TLSv1.2; return 200 "$request_uri $http_user_agent $ssl_cipher";)");

  const auto client =
      HttpClient::new_with_addresses("Site.test", {server.address()}).user_agent("agent");
  auto response = co_await client.request_builder({}, "/a?b").send();
  CO_ASSERT(response);
  EXPECT_EQ((co_await response->bytes(99)).value(), "/a?b agent ECDHE-ECDSA-AES256-GCM-SHA384");

  // A line break is not allowed in a header value.
  const auto broken = HttpClient(client).user_agent("a\nb");
  EXPECT_FALSE(broken.build());
  EXPECT_FALSE(co_await broken.request_builder({}, "/").send());
}

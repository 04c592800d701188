#include "dns_proxy/doh_provider.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "async/testing.h"
#include "dns_testing/servers.h"
#include "events/capture.h"
#include "http_client/test_servers.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"

namespace dns_proxy {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns_resolver::NameServer;
using dns_resolver::Protocol;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

struct Tokens final : DohJwtCache {
  Task<std::optional<std::string>> get_jwt() override { co_return token; }
  void invalidate_jwt() override { token = "fresh"; }
  std::optional<std::string> token;
};

class DohProvider : public testing::Test {
 public:
  DohProvider() {
    std::filesystem::path roots = paths::builtin_roots_path();
    std::filesystem::create_directories(roots.parent_path());
    std::filesystem::copy_file(site.certificate(), roots);
  }

  // The status of the answer tells what the request had.
  Task<http_client::TestWebServer> start_server() {
    return http_client::TestWebServer::nginx(&site, "ssl http2", R"(
      location = /dns-query {
        if ($request_method != POST) { return 405; }
        if ($http_qz_authorization = "") { return 401; }
        if ($http_qz_authorization != "fresh") { return 403; }
        default_type text/html;
        return 200 "a web page";
      })");
  }

  Task<> presents_the_token() {
    auto server = co_await start_server();
    auto tokens = std::make_shared<Tokens>();
    MultiplexedDohProvider provider(tokens, DohHealthTracker(), std::nullopt);
    NameServer upstream{server.address(), Protocol::https, "site.test", "/dns-query"};
    auto connection = (co_await provider.new_connection(upstream, async::after(60s))).value();

    std::vector<std::string> failures;
    for (const char* token : {"line\nfeed", "stale", ""}) {
      if (*token) tokens->token = token;
      auto query = dns::Message::query({dns_testing::name("a.")});
      failures.push_back((co_await connection->send(query, async::after(60s))).error().to_text());
    }
    EXPECT_THAT(failures, ElementsAre("unexpected HTTP status 401", "unexpected HTTP status 403",
                                      "the response is not a DNS message"));

    events::Capture log("dns_proxy");
    connection.reset();
    EXPECT_THAT(
        log.lines(),
        ElementsAre(AllOf(StartsWith("DEBUG"), HasSubstr("attempted_queries:3,"),
                          HasSubstr("proto_errors:1, io_errors:0, msg_errors:0, http_errors:2"))));
  }

  Task<> warns_once() {
    auto server = co_await start_server();
    auto tls_failure = std::make_shared<std::atomic<TlsFailure>>();
    MultiplexedDohProvider provider(nullptr, DohHealthTracker(tls_failure), std::nullopt);
    MultiplexedDohProvider misbound(nullptr, DohHealthTracker(), {{{192, 0, 2, 99}, 0}});
    NameServer upstream{server.address(), Protocol::https, "impostor.test", "/dns-query"};

    events::Capture log("dns_proxy");
    for (auto* which : {&provider, &provider, &misbound, &misbound})
      EXPECT_FALSE(co_await which->new_connection(upstream, async::after(60s)));
    EXPECT_EQ(*tls_failure, TlsFailure::Other);
    std::string levels;
    for (const std::string& line : log.lines()) levels += line.front();
    // Each attempt logs its error and its end: Warn, Debug or Trace.
    EXPECT_EQ(levels, "WDTDWTTT");
  }

  platform::TemporaryRoot root;
  http_client::TestSite site;
  async::Runtime runtime{{.threads = 4}};
};

TEST_F(DohProvider, PresentsTheTokenAndForgetsOneThatIsRefused) {
  runtime.block_on(presents_the_token());
}

TEST_F(DohProvider, WarnsOnceOfErrorsThatWouldComeWithEveryQuery) {
  runtime.block_on(warns_once());
}

}  // namespace
}  // namespace dns_proxy

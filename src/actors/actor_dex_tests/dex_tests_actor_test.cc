#include "actor_dex_tests/dex_tests_actor.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "api_client/testing.h"
#include "api_dex/messages.h"
#include "async/testing.h"
#include "connection_requests/requests.h"
#include "registration/registration.h"

namespace actor_dex_tests {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using api_dex::UploadDexTestResultsRequest;
using async::Task;
using machine::PowerStatus;
using registration::RegistrationState;
using Tests = std::vector<dex::DexTestDefinition>;

const ip::Address edge_address(192, 0, 2, 40);

dex::DexTestDefinition trace_to(std::string host, std::uint64_t interval = 300) {
  return {.test_id = uuid::Uuid::random(),
          .interval = interval,
          .enabled = true,
          .data = dex::TracerouteTest{secret::Text(std::move(host))}};
}

RegistrationState enrolled(Tests tests, std::uint8_t number = 1) {
  auto made = std::make_shared<registration::Registration>();
  made->secrets.registration_id = identifiers::GuildRegistrationId{{{number}}};
  made->config.dex_tests = std::move(tests);
  return registration::Registered{made};
}

// The tunnel is up. A trace takes as many minutes as its host says.
class World {
 public:
  explicit World(const RegistrationState& state, async::Duration time_to_answer = 0s) {
    bus_.fake([](daemon_status::GetDaemonStatus) -> daemon_status::DaemonStatus {
      return daemon_status::Connected();
    });
    bus_.fake([time_to_answer](connection_requests::GetVaylConnectionInfo) {
      return info_after(time_to_answer);
    });
    DexTestRunner runner;
    runner.run_traceroute_test = [this](std::string host, auto connected_peer) {
      return trace(std::move(host), connected_peer());
    };
    bus_.add<DexTestsActor>(async::watch(state).receiver, runner);
    bus_.start();
  }

  Task<UploadDexTestResultsRequest> next_upload() {
    auto call = co_await api.next();
    call.answer("null");
    co_return *call.request.as<UploadDexTestResultsRequest>();
  }

  // How long after the start the traces to a host began.
  std::vector<async::Duration> runs_of(const std::string& host) { return runs_[host]; }

  Task<std::size_t> runs_in_an_hour() {
    const std::size_t before = runs_["a"].size();
    co_await async::sleep(1h);
    co_return runs_["a"].size() - before;
  }

 private:
  static Task<std::optional<connection_requests::VaylConnectionInfo>> info_after(
      async::Duration time) {
    co_await async::sleep(time);
    co_return connection_requests::VaylConnectionInfo{
        .stats = vayl_stats::VaylStats{.protocol = vayl_stats::TunnelConnectionProtocol::Http2},
        .metal_info = edge::MetalInfo{.colo = "sjc", .metal = "88f123"},
        .peer_addr = ip::SocketAddress{edge_address, 443}};
  }

  Task<error::Result<dex_runner::TracerouteWrapper>> trace(std::string host,
                                                           std::optional<ip::Address> peer) {
    EXPECT_EQ(peer, edge_address);
    auto& runs = runs_[host];
    runs.push_back(async::now() - start_);
    if (host == "broken" && runs.size() == 1) throw std::logic_error("broken");
    co_await async::sleep(std::atoi(host.c_str()) * 1min);
    co_return dex_runner::TracerouteWrapper{.traceroute = {.dst_name = std::move(host)},
                                            .tunneled = true};
  }

  const async::Instant start_ = async::now();
  std::map<std::string, std::vector<async::Duration>> runs_;
  bus::TestBus bus_;

 public:
  api_client::FakeApi api{bus_};
};

Task<std::vector<api_dex::RedactedDexTestResults>> latest_results() {
  co_return (co_await bus::ask(api_dex::GetDexTestResults{})).value();
}

ASYNC_TEST(DexTests, AreUploadedTogetherAndToldToClients) {
  const Tests tests = {trace_to("a"), trace_to("b")};
  World world(enrolled(tests));
  EXPECT_THAT(co_await latest_results(), SizeIs(2));
  auto upload = co_await world.next_upload();
  CO_ASSERT(upload.tests.size() == 2);
  const api_dex::DexTest& test = upload.tests[0];
  EXPECT_TRUE(test.tunnel);
  EXPECT_EQ(test.tunnel_type, vayl_stats::TunnelConnectionProtocol::Http2);
  EXPECT_EQ(test.vayl_colo, "SJC");
  EXPECT_EQ(test.vayl_metal, "88f123");
  EXPECT_EQ(test.data_plane, edge::ConnectionDataPlane::Daemon);

  auto latest = co_await latest_results();
  CO_ASSERT(latest.size() == 2);
  EXPECT_EQ(latest[0].definition, tests[0]);
  EXPECT_TRUE(latest[0].result && latest[0].last_run);
}

ASYNC_TEST(DexTests, NameTheEdgeThatABusyConnectionTellsLate) {
  World world(enrolled({trace_to("a")}), 5s);
  EXPECT_EQ((co_await world.next_upload()).tests.at(0).vayl_colo, "SJC");
}

ASYNC_TEST(DexTests, BeginInGroupsAndRunEveryFiveMinutesAtMost) {
  World world(
      enrolled({trace_to("hourly", 3600), trace_to("7 minutes", 301), trace_to("fast", 60)}));
  co_await async::sleep(20min);
  auto fast = world.runs_of("fast"), slow = world.runs_of("7 minutes"),
       hourly = world.runs_of("hourly");
  CO_ASSERT(fast.size() == 4 && slow.size() == 3 && hourly.size() == 1);
  EXPECT_LT(fast[0], 5s);
  EXPECT_EQ(fast[3] - fast[0], 15min);
  EXPECT_TRUE(slow[0] >= 5s && slow[0] < 10s);
  EXPECT_EQ(slow[2] - slow[0], 14min);
  EXPECT_TRUE(hourly[0] >= 10s && hourly[0] < 15s);
}

ASYNC_TEST(DexTests, PauseWhileTheTunnelIsDownOrTheComputerSleeps) {
  World world(enrolled({trace_to("a")}));
  EXPECT_EQ(co_await world.runs_in_an_hour(), 12u);
  co_await bus::send_update(network_info::PowerStatusChanged{PowerStatus::Suspend});
  EXPECT_EQ(co_await world.runs_in_an_hour(), 0u);
  co_await bus::send_update(network_info::PowerStatusChanged{PowerStatus::Wakeup});
  EXPECT_EQ(co_await world.runs_in_an_hour(), 12u);
  co_await bus::send_update(daemon_status::StatusChanged{daemon_status::Connecting()});
  EXPECT_EQ(co_await world.runs_in_an_hour(), 0u);
  ::setenv("QZ_VAYL_ALWAYS_RUN_DEX", "", 1);
  EXPECT_EQ(co_await world.runs_in_an_hour(), 12u);
  ::unsetenv("QZ_VAYL_ALWAYS_RUN_DEX");
}

ASYNC_TEST(DexTests, MakeUpForARunOnceTheTunnelIsUp) {
  World world(enrolled({trace_to("daily", 86400)}));
  co_await bus::send_update(daemon_status::StatusChanged{daemon_status::Connecting()});
  co_await async::sleep(20min);
  EXPECT_THAT(world.runs_of("daily"), IsEmpty());
  co_await bus::send_update(daemon_status::StatusChanged{daemon_status::Connected()});
  co_await async::sleep(6s);
  EXPECT_THAT(world.runs_of("daily"), SizeIs(1));
  co_await async::sleep(23h);
  EXPECT_THAT(world.runs_of("daily"), SizeIs(1));
}

ASYNC_TEST(DexTests, FollowTheRegistration) {
  const Tests tests = {trace_to("a"), trace_to("b", 600)};
  const RegistrationState first = enrolled(tests), second = enrolled(tests, 2);
  World world(first);
  auto change = [](const RegistrationState& state) {
    return bus::send_update(registration::RegistrationChanged{state});
  };
  co_await world.next_upload();
  co_await change(enrolled({tests[1], tests[0]}));
  EXPECT_TRUE((co_await latest_results())[0].result);  // nothing has begun anew

  co_await change(second);
  EXPECT_FALSE((co_await latest_results())[0].result);
  auto upload = co_await world.next_upload();
  EXPECT_EQ(upload.gf_session_ctx.reg_id, (identifiers::GuildRegistrationId{{{2}}}));

  // Results from before the registration went are still uploaded.
  const std::size_t runs = world.runs_of("a").size();
  while (world.runs_of("a").size() == runs) co_await async::sleep(100ms);
  co_await change(registration::Missing{});
  EXPECT_THAT(co_await latest_results(), IsEmpty());
  EXPECT_THAT((co_await world.next_upload()).tests, SizeIs(1));
}

ASYNC_TEST(DexTests, AreUploadedFiftyAtATime) {
  Tests tests;
  for (int i = 0; i < 51; ++i) tests.push_back(trace_to("a"));
  World world(enrolled(tests));
  EXPECT_THAT((co_await world.next_upload()).tests, SizeIs(50));
  EXPECT_THAT((co_await world.next_upload()).tests, SizeIs(1));
}

ASYNC_TEST(DexTests, BeginAnewWhenOneFails) {
  World world(enrolled({trace_to("broken")}));
  EXPECT_THAT((co_await world.next_upload()).tests, SizeIs(1));
  EXPECT_THAT(world.runs_of("broken"), SizeIs(2));
}

ASYNC_TEST(DexTests, SendNoRequestWithoutItsSecretHeaders) {
  dex::DexTestDefinition test = trace_to("");
  test.data = dex::HttpTest{.method = http::Method::get(),
                            .host = http::Uri::from_text("https://site.example/").value(),
                            .fetch_headers = true};
  World world(enrolled({test}));
  (co_await world.api.next()).fail(api_request::ChannelClosed());
  auto upload = co_await world.next_upload();
  CO_ASSERT(upload.tests.size() == 1);
  const auto& result = std::get<api_dex::HttpGet>(upload.tests[0].data);
  EXPECT_EQ(result.request.url, "https://site.example/");
  EXPECT_THAT(std::get<api_dex::HttpGetError>(result.response).error_message,
              StartsWith("Failed to fetch secret headers: "));
}

}  // namespace
}  // namespace actor_dex_tests

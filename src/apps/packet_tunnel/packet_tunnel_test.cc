// The installed extension on the test bed, launched by the system, with this process as the daemon.

#include <gmock/gmock.h>
#include <unistd.h>

#include "async/runtime.h"
#include "async/testing.h"
#include "bed/scenario.h"
#include "fs/file.h"
#include "network_extension/vpn_preferences.h"
#include "packet_tunnel/hosting.h"
#include "platform/paths.h"
#include "product/service_addresses.h"
#include "start_document/start_document.h"
#include "test_enrolment/enrol.h"
#include "tunnel_provider/test_daemon.h"
#include "vayl_packet_tunnel/process.h"
#include "vayl_stats/vayl_stats.h"
#include "xpc/mach_service.h"

namespace packet_tunnel {
namespace {

using namespace extension_channel;
using namespace network_extension;
using namespace packet_tunnel_types;
using edge::EdgeProtocolChoice;
using testing::HasSubstr;

constexpr std::uint64_t configuration_id = 1;

// Blocks the thread itself. async::sleep() would only suspend this task and let the thread run
// others, which is no hang.
async::Task<> hang(std::chrono::seconds time) {
  std::this_thread::sleep_for(time);
  co_return;
}

// The feeder's pause of 100ms is far below the limit of 2s, so four quiet seconds must not starve
// the watchdog. The hang then lasts 4s, twice the limit. The feeder runs elsewhere and is not
// blocked itself: it starves the watchdog because it waits for the engine's thread.
ASYNC_TEST_ON_THREADS(Watchdog, StarvesWhenTheEnginesThreadHangs) {
  using namespace std::chrono_literals;
  std::atomic<bool> is_starved = false;
  supervision::Watchdog watchdog(2s, [&] { is_starved = true; });
  auto feeding = async::spawn("feeder", feed(&watchdog, 100ms));
  co_await async::sleep(4s);
  EXPECT_FALSE(is_starved);
  vayl_packet_tunnel::engine_thread()->spawn("hang", hang(4s)).detach();
  co_await async::sleep(4s);
  EXPECT_TRUE(is_starved);
}

class Extension : public bed::Scenario {
 protected:
  void SetUp() override {
    if (!bed) return;
    for (std::string program : {"stand_ins/launchd", "apps/packet_tunnel"}) {
      auto installed = mac.run({"cmake", "--install", bed::build_folder() + "/src/" + program,
                                "--prefix", platform::root()});
      ASSERT_EQ(installed.status, 0) << installed.errors;
    }
    bed({"trust"});
    bed({"extension", "approve"});
    // The extension answers only a process signed with this name, as
    // RefusesOtherProgramsAndOutlivesGarbage shows. It has to be set before launch() creates the
    // daemon.
    tunnel_provider::sign_this_process_as("QuorvaneVayl");
    // Taken before launchd runs, so that expect_all_undone() compares with a network that no
    // extension has touched.
    network_at_first = mac.network_state();
    launchd.emplace(mac.start({platform::resolve("/sbin/launchd")}));
  }

  void TearDown() override {
    // The log is read before the scenario is torn down, and printed for failed tests only.
    if (HasFailure()) std::cout << system_log();
    Scenario::TearDown();
  }

  // Both MASQUE choices enrol the device in the same way. They differ only in the protocol that
  // the document names.
  void enrol(EdgeProtocolChoice protocol) {
    using enum settings::VaylTunnelProtocol;
    auto device =
        test_enrolment::enrol(mac, protocol == EdgeProtocolChoice::Wireguard ? Wireguard : Masque);
    document = {.registration = edge_dialer::EdgeTunnelRegistration::of(device, {}),
                .protocol = protocol,
                .endpoints = device.config.endpoints,
                .always_included_ips = {product::connectivity_check_address},
                .local_ipv4 = device.config.interface.v4,
                .local_ipv6 = device.config.interface.v6,
                .mtu = 1280,
                .always_on_qlog_max_mb = 1};
  }

  void launch(bool enforce_routes = true) {
    auto configuration = load_configuration(configuration_id).value();
    configuration.enforce_routes = enforce_routes;
    save_configuration(configuration).value();
    start_tunnel(configuration_id).value();
    // The extension comes up some time after start_tunnel() returns, so the daemon is created only
    // once the service accepts connections.
    bed::wait_until("the extension", [] { return bool(xpc::connect_to(*mach_service_name())); });
    daemon = run(new_daemon());
  }

  // A failed ASSERT leaves only this function, not the test that called it.
  void start() {
    StartPacketTunnel request{ConnectCycleId::random(), record::to_secret_json(document)};
    ASSERT_EQ(run(daemon->start(request)).outcome, StartAttemptOutcome::Started);
    ASSERT_EQ(run(daemon->next_state()), "Connecting");
  }

  // As the daemon does it: routes come when the edge is known.
  Connected connect(std::vector<std::string> excluded) {
    start();
    // std::get throws if the next state is anything but Connected, which ends the test here and
    // not at some later check.
    auto connected = std::get<Connected>(run(daemon->next<StateChanged>()).state);
    edge = ip::Network(connected.peer_addr.address);
    EXPECT_TRUE(exclude(std::move(excluded)));
    return connected;
  }

  // Replaces the whole list of excluded networks, with the edge always first. A network that an
  // earlier call named and this one does not goes back into the tunnel. The entire document is
  // sent, so other fields changed since the last call go with it. Returns whether the extension
  // accepted the update.
  bool exclude(std::vector<std::string> networks) {
    ExcludeRoutes routes{{edge}};
    for (const auto& text : networks) routes.networks.push_back(*ip::Network::from_text(text));
    document.split_routes = routes;
    return run(daemon->update(std::string(record::to_secret_json(document).reveal())));
  }

  void expect_all_undone() {
    // The status is awaited first, because the network is compared just once.
    bed::wait_until("the end", [] { return is_down(tunnel_status(configuration_id)); });
    EXPECT_EQ(mac.network_state(), network_at_first);
  }

  std::string way_to(std::string host) { return mac.run({"ip", "route", "get", host}).output; }
  static std::string system_log() {
    return fs::read_to_string_nofollow(platform::resolve("/var/log/system.log")).value_or("");
  }

  template <class T>
  T run(async::Task<T> task) {
    return runtime.block_on(std::move(task));
  }
  // A coroutine, so that the daemon is constructed inside the runtime, under block_on(), and not
  // on a bare thread.
  static async::Task<std::unique_ptr<tunnel_provider::TestDaemon>> new_daemon() {
    co_return std::make_unique<tunnel_provider::TestDaemon>();
  }

  const std::vector<std::string> local_networks{"192.168.1.0/24", "2001:db8:1::/64", "fe80::/10"};
  std::string network_at_first;
  start_document::PacketTunnelRegistrationData document;
  ip::Network edge;
  std::optional<bed::Process> launchd;
  async::Runtime runtime{{.threads = 1}};
  // Declared after the runtime, and so destroyed before it.
  std::unique_ptr<tunnel_provider::TestDaemon> daemon;
};

struct EachProtocol : Extension, testing::WithParamInterface<EdgeProtocolChoice> {};
INSTANTIATE_TEST_SUITE_P(, EachProtocol,
                         testing::Values(EdgeProtocolChoice::Wireguard,
                                         EdgeProtocolChoice::MasqueH3WithH2Fallback,
                                         EdgeProtocolChoice::MasqueH2),
                         [](const auto& info) { return to_debug(info.param); });

// Goes through a whole life of the tunnel: traffic, each kind of report, the stop, and the network
// as it was. The steps share one connection, so their order matters.
TEST_P(EachProtocol, CarriesTrafficReportsOnItAndLeavesNothingBehind) {
  enrol(GetParam());
  launch();
  Connected connected = connect(local_networks);
  // Only MasqueH2 may use TCP. The choice with a fallback has to get by with UDP here, as nothing
  // hinders it.
  EXPECT_EQ(connected.via == TunnelSocketProtocol::Tcp, GetParam() == EdgeProtocolChoice::MasqueH2);
  EXPECT_EQ(connected.tunnel_interface.to_text(), "utun0");
  for (std::string family : {"-4", "-6"}) {
    EXPECT_THAT(mac.fetch("https://site.example", {family}).value_or(""),
                HasSubstr("here: tunnel"));
    EXPECT_TRUE(mac.downloads(300'000, {family}));
  }
  EXPECT_EQ(tunnel_status(configuration_id), VpnStatus::connected);

  EXPECT_THAT(run(daemon->next<ConnectionStatusChanged>()).connection_status,
              HasSubstr(R"({"Connecting":{"PerformingHappyEyeballs":[)"));
  daemon->connection.send(encode_request(SetStatsCadence{StatsCadence::Frequent}));
  bed::wait_until("statistics of the downloads", [&] {
    auto stats = run(daemon->next<StatsReported>()).stats;
    // Two downloads of 300'000 make 600'000, one for each address family. The sum must be
    // exceeded, so one family alone does not suffice. Reports that come too early are passed over
    // by asking for the next.
    return record::from_json<vayl_stats::VaylStats>(stats).value().bytes_received > 600'000;
  });
  // A connection id is awaited over UDP only. Over TCP the wait for one could not be relied on to
  // end.
  if (connected.via == TunnelSocketProtocol::Udp) {
    auto id = run(daemon->next<ConnectionIdChanged>()).connection_id;
    EXPECT_EQ(record::from_json<edge_dialer::CachedConnectionId>(id).value().last_edge_con.peer,
              connected.peer_addr);
  }
  EXPECT_EQ(decode_verdict(Verdict::flushed, run(daemon->ask(FlushQlog{})).value()), true);
  // Looked for after the flush, which has put the log on disk by then.
  if (GetParam() == EdgeProtocolChoice::MasqueH3WithH2Fallback)
    EXPECT_NE(mac.run({"find", platform::root(), "-name", "*.sqlog"}).output, "");

  EXPECT_EQ(run(daemon->stop()), "Withdrawn, Released");
  EXPECT_THAT(way_to("198.51.100.1"), HasSubstr("dev en0"));
  expect_all_undone();
}

// Follows one set of routes through an update, a refused update and a sudden death.
TEST_F(Extension, RoutesAndResolversFollowUpdatesAndGoWhenItIsKilled) {
  enrol(EdgeProtocolChoice::Wireguard);
  launch();
  document.dns_servers = {{127, 0, 2, 2}};
  document.dns_search_domains = {"corp.example"};
  connect({"198.51.100.0/24"});
  EXPECT_THAT(mac.run({"cat", "/etc/resolv.conf"}).output,
              testing::EndsWith("search corp.example\nnameserver 127.0.2.2\n"));
  EXPECT_THAT(way_to("198.51.100.1"), HasSubstr("dev en0"));
  EXPECT_THAT(way_to("192.168.1.77"), HasSubstr("dev utun0")) << "enforced routes win";
  EXPECT_THAT(way_to("2001:db8:1::77"), HasSubstr("dev utun0"));

  EXPECT_TRUE(exclude(local_networks));
  EXPECT_THAT(way_to("198.51.100.1"), HasSubstr("dev utun0"));
  EXPECT_THAT(way_to("192.168.1.77"), HasSubstr("dev en0"));
  EXPECT_THAT(way_to("2001:db8:1::77"), HasSubstr("dev en0"));

  document.mtu = 1400;
  EXPECT_FALSE(exclude({})) << "that is another connection";
  EXPECT_THAT(way_to("192.168.1.77"), HasSubstr("dev en0"));

  // The process id is read from the system's log, where it follows these words. std::stoi stops at
  // the first character that is no digit.
  std::string log = system_log(), launched = "as process ";
  ::kill(std::stoi(log.substr(log.find(launched) + launched.size())), SIGKILL);
  // SIGKILL leaves the extension no chance to clean up, so the network has to recover without its
  // help.
  expect_all_undone();
}

TEST_F(Extension, LocalNetworksWinOverRoutesThatAreNotEnforced) {
  enrol(EdgeProtocolChoice::Wireguard);
  launch(/*enforce_routes=*/false);
  connect({});
  EXPECT_THAT(way_to("198.51.100.1"), HasSubstr("dev utun0"));
  EXPECT_THAT(way_to("192.168.1.77"), HasSubstr("dev en0"));
  // Here the system ends the tunnel, not the daemon.
  stop_tunnel(configuration_id);
  expect_all_undone();
}

TEST_F(Extension, TellsWhyItCouldNotConnectAndConnectsWhenAskedAgain) {
  enrol(EdgeProtocolChoice::MasqueH2);
  launch();
  bed({"edge", "key", "wrong"});
  // Not connect(), which expects to reach Connected.
  start();
  EXPECT_THAT(run(daemon->next_state()), HasSubstr("ConnectFailed"));
  EXPECT_THAT(std::get<ConnectionStatusChanged>(daemon->reports.back()).connection_status,
              HasSubstr(R"({"Ended":{"error":"Connect failed: )"));
  bed({"edge", "key", "right"});
  // The same process and the same daemon try again, without another launch().
  connect(local_networks);
  EXPECT_TRUE(mac.downloads(1000));
}

TEST_F(Extension, SaysSoWhenItsTunnelEnds) {
  enrol(EdgeProtocolChoice::MasqueH2);
  launch();
  connect(local_networks);
  bed({"edge", "stop"});
  EXPECT_EQ(run(daemon->next_state()), "Disconnected");
  EXPECT_THAT(std::get<ConnectionStatusChanged>(daemon->reports.back()).connection_status,
              HasSubstr(R"({"Ended":{"error":"Session ended: )"));
  // With its connection ended, the provider has nothing to update and refuses.
  EXPECT_FALSE(exclude({}));
  // The routes outlive the connection, so traffic runs into the dead tunnel and not past it.
  EXPECT_THAT(way_to("198.51.100.1"), HasSubstr("dev utun0")) << "nothing leaks until the stop";
  EXPECT_EQ(run(daemon->stop()), "Withdrawn, Released");
}

TEST_F(Extension, RefusesOtherProgramsAndOutlivesGarbage) {
  tunnel_provider::sign_this_process_as("somebody.else");
  launch();
  // No answer comes, as this process has the wrong signature. The last line of the test checks
  // that the request was not carried out either.
  EXPECT_FALSE(run(daemon->ask(StopPacketTunnel{})));
  tunnel_provider::sign_this_process_as("QuorvaneVayl");

  auto raw = xpc::connect_to(*mach_service_name()).value();
  // The length is given because the text contains zero bytes, at which a string function would
  // stop: four bytes and five letters make 9.
  EXPECT_EQ(::write(raw.get(), "\5\0\0\0hello", 9), 9);
  daemon = run(new_daemon());
  // Each type goes out twice: first bare and without waiting, then with fields whose bytes open a
  // JSON array and break off. Whatever the answer is, it is ignored; what counts is that the
  // extension still answers below.
  for (std::int64_t type : {-1, 1, 3, 5, 6, 8, 9, 13, 14, 15}) {
    xpc::Dictionary message;
    message.set("type", type);
    daemon->connection.send(message);
    message.set("connect_cycle_id", xpc::Data(16));
    for (auto key : {"network_settings", "dynamic_timeouts", "stats_cadence", "qlog_enabled"})
      message.set(key, xpc::Data{'[', 0xff});
    std::ignore = daemon->connection.request(message);
  }
  EXPECT_FALSE(run(daemon->update("[")));
  EXPECT_TRUE(run(daemon->ask(ProviderReady{})));
  EXPECT_THAT(system_log(), Not(HasSubstr("Received stop request")));
}

}  // namespace
}  // namespace packet_tunnel

/*
 * Drives the provider through a fake system and test daemons, and checks two things: what the
 * daemon is told and, in asked, what the system was asked for and in which order. The fake takes
 * one second for a settings write by default, which leaves room to act while a write is in flight.
 * The last test uses the settings writer on its own.
 */
#include "tunnel_provider/provider.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "network_extension/system_extensions.h"
#include "platform/temporary_root.h"
#include "product/packet_tunnel.h"
#include "tunnel_provider/test_daemon.h"
#include "vayl_packet_tunnel/test_document.h"

namespace tunnel_provider {
namespace {

using namespace std::chrono_literals;
using namespace extension_channel;
using enum packet_tunnel_types::StartAttemptOutcome;
using testing::ElementsAre;
using testing::HasSubstr;

// The system's tunnel interface has no device, so that the engine never runs.
struct FakeSystem final : System {
  // Members are initialized before this body runs, so root already exists when the bundle's files
  // are written.
  FakeSystem() {
    auto contents =
        network_extension::extension_bundle(std::string(product::packet_tunnel_identifier)) +
        "/Contents";
    std::filesystem::create_directories(contents);
    std::ofstream(contents + "/Info.plist") << "{NetworkExtension = {NEMachServiceName = test;};}";
    sign_this_process_as("QuorvaneVayl");
  }

  std::optional<std::string> virtual_interface_name() const override { return interface; }
  async::Task<platform::Result<>> set_network_settings(SystemSettings settings) override {
    // Recorded before the delay, so asked shows the order in which writes began, including those
    // that fail afterwards.
    asked.push_back(settings ? "mtu " + std::to_string(settings->mtu) : "withdraw");
    co_await async::sleep(delay);
    if (refuses) co_return std::unexpected(std::make_error_code(std::errc::invalid_argument));
    co_return {};
  }
  void complete_start(std::optional<std::string> error) override {
    asked.push_back(error.value_or("started"));
  }
  void cancel_tunnel() override { asked.push_back("cancel"); }

  platform::TemporaryRoot root;
  std::string interface = "utun9";
  async::Duration delay = 1s;
  bool refuses = false;
  std::vector<std::string> asked;
};

const ConnectCycleId cycle = ConnectCycleId::random(), other_cycle = ConnectCycleId::random();

Request dns_only(ConnectCycleId id = cycle) {
  return StartDnsOnlySession{id, record::to_json(NetworkSettings{.mtu = 1300})};
}
Request tunnel(std::string document = vayl_packet_tunnel::test_document()) {
  return StartPacketTunnel{cycle, secret::Text(document)};
}

ASYNC_TEST(Provider, FailsItsStartWithoutAnInterfaceOrADaemon) {
  FakeSystem system;
  PacketTunnelProvider unwanted(system), without_interface(system);
  unwanted.start_tunnel();
  system.interface = std::string(16, 'u');
  without_interface.start_tunnel();
  // One second short of the 30-second deadline, so by now only the provider with the invalid
  // interface name has failed. The 3 seconds below cover the last second of waiting and the
  // one-second withdrawal, 31 seconds in all.
  co_await async::sleep(29s);
  EXPECT_THAT(std::exchange(system.asked, {}),
              ElementsAre("Network Extension did not provide a valid packet tunnel interface"));
  co_await async::sleep(3s);
  EXPECT_THAT(
      system.asked,
      ElementsAre("withdraw", "The daemon did not deliver a packet tunnel registration in time"));
  // The channel was closed before the start was failed, so a daemon that comes now gets no answer.
  TestDaemon late;
  EXPECT_FALSE(co_await late.ask(ProviderReady{}));
}

ASYNC_TEST(Provider, ServesOneCycleAndTellsANewConnectionOfIt) {
  FakeSystem system;
  PacketTunnelProvider provider(system);
  provider.start_tunnel();
  TestDaemon first, second, stranger;
  EXPECT_TRUE(co_await first.ask(ProviderReady{}));
  EXPECT_EQ((co_await first.start(dns_only())).outcome, Started);
  EXPECT_EQ(co_await first.next_state(), "PublishingDns");
  // A DNS-only session has no tunnel to reconfigure.
  EXPECT_FALSE(co_await first.update(vayl_packet_tunnel::test_document()));

  // The answer names the cycle that is active, not the one asked for. A second connection with the
  // same cycle is also given the last state, while the one with another cycle hears nothing for a
  // minute.
  StartAttempt active{AttemptActive, cycle};
  EXPECT_EQ(co_await stranger.start(dns_only(other_cycle)), active);
  EXPECT_EQ(co_await second.start(tunnel()), active);
  EXPECT_EQ(co_await second.next_state(), "PublishingDns");
  EXPECT_FALSE(co_await async::timeout(1min, stranger.connection.next_event()));
  EXPECT_THAT(system.asked, ElementsAre("mtu 1300", "started"));
}

// The cases fail at different steps: engine initialization, the settings write of a tunnel, that
// of a DNS-only session, and the engine's start. In the last, the daemon gets the engine's own
// reason instead of SetupFailed, because queued reports are drained before the attempt is
// abandoned.
ASYNC_TEST(Provider, SaysWhyAStartHasFailedAndTakesTheNext) {
  struct {
    Request start;
    bool system_refuses;
    std::string for_daemon, for_system;
  } cases[] = {
      {tunnel("{}"), false, "SetupFailed", "Packet tunnel initialization failed with result -1"},
      {tunnel(), true, "SetupFailed", "Invalid argument"},
      {dns_only(), true, "SetupFailed", "Invalid argument"},
      {tunnel(), false, "TunnelInterfaceMissing", "Packet tunnel start failed with result -8"},
  };
  FakeSystem system;
  // The system is shared by the cases and asked keeps growing, so the checks look at its last
  // entry.
  for (const auto& [start, system_refuses, for_daemon, for_system] : cases) {
    PacketTunnelProvider provider(system);
    provider.start_tunnel();
    TestDaemon daemon;
    system.refuses = system_refuses;
    EXPECT_EQ((co_await daemon.start(start)).outcome, Started);
    EXPECT_THAT(co_await daemon.next_state(), HasSubstr(for_daemon));
    EXPECT_EQ(system.asked.back(), for_system);

    // The same cycle is used again after its failure, which works because the failed attempt is no
    // longer active. A second completion would have put "started" after the mtu entry.
    system.refuses = false;
    EXPECT_EQ((co_await daemon.start(dns_only())).outcome, Started);
    EXPECT_EQ(co_await daemon.next_state(), "PublishingDns");
    EXPECT_EQ(system.asked.back(), "mtu 1300") << "the system's start is completed once";
  }
}

ASYNC_TEST(Provider, AStopWhileComingUpIsFinal) {
  FakeSystem system;
  PacketTunnelProvider provider(system);
  provider.start_tunnel();
  TestDaemon daemon;
  EXPECT_EQ((co_await daemon.start(tunnel())).outcome, Started);
  // The stop comes while the first write is still in flight, so the start is never reached and the
  // engine's tunnel is simply released.
  EXPECT_EQ(co_await daemon.stop(), "Withdrawn, Released");
  EXPECT_EQ((co_await daemon.start(tunnel())).outcome, SessionStopped);
  EXPECT_FALSE(co_await async::timeout(1min, daemon.ask(ProviderReady{})));
  co_await provider.stop_tunnel(0);
  // The failed start precedes "withdraw" because it is reported at once, while the withdrawal
  // waits for the first write to end. There is one "withdraw" although both daemon and system
  // stopped, since the second stop joined the finished teardown.
  EXPECT_THAT(
      system.asked,
      ElementsAre("mtu 1280", "Packet tunnel stopped before the daemon delivered a registration",
                  "withdraw", "cancel"));
}

ASYNC_TEST(Provider, TheDaemonGetsItsReportInTimeAlsoWhenTheSystemStoppedFirst) {
  FakeSystem system;
  PacketTunnelProvider provider(system);
  provider.start_tunnel();
  TestDaemon daemon;
  EXPECT_TRUE(co_await daemon.ask(ProviderReady{}));
  // The withdrawal now takes far longer than the teardown will wait, so the settings part ends as
  // TimedOut. No tunnel was started, hence Released.
  system.delay = 1h;
  async::Instant before = async::now();
  auto stopping = async::spawn_local("system", provider.stop_tunnel(1));
  EXPECT_EQ(co_await daemon.stop(), "TimedOut, Released");
  EXPECT_TRUE(co_await stopping.wait());
  // The 5 seconds count from the system's stop. The daemon's stop joins that teardown and doesn't
  // begin a new wait.
  EXPECT_EQ(async::now() - before, 5s);
}

ASYNC_TEST(NetworkSettingsWriter, WritesOnlyTheNewestOfThoseThatWait) {
  FakeSystem system;
  NetworkSettingsWriter writer(system);
  // The first write goes straight to the system, the second waits, and the third takes its place.
  // The first also ends as superseded although the system took it, because a newer write was
  // waiting when it finished.
  auto first = writer.write({{.mtu = 1}});
  auto second = writer.write({{.mtu = 2}});
  auto third = writer.write({{.mtu = 3}});
  EXPECT_EQ((co_await std::move(third)).kind, WriteOutcome::applied);
  EXPECT_EQ((co_await std::move(second)).kind, WriteOutcome::superseded);
  EXPECT_EQ((co_await std::move(first)).kind, WriteOutcome::superseded);
  EXPECT_THAT(system.asked, ElementsAre("mtu 1", "mtu 3"));
}

}  // namespace
}  // namespace tunnel_provider

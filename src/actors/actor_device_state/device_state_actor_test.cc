#include "actor_device_state/device_state_actor.h"

#include <gmock/gmock.h>

#include "api_client/testing.h"
#include "async/testing.h"
#include "connection_requests/requests.h"
#include "daemon_status/messages.h"
#include "load_meter/messages.h"
#include "platform/temporary_root.h"
#include "registration/test_registered.h"
#include "settings/global_configuration.h"

namespace actor_device_state {
namespace {

using namespace std::chrono_literals;
using api_client::FakeApi;
using api_uploads::DeviceStateBuilder;
using machine::PowerStatus;
using registration::registered;
using registration::RegistrationChanged;
using registration::RegistrationState;

network_info::NetworkInfo wifi_with_both_families() {
  const network_info::Interface v4{.name = "en0",
                                   .addr = ip::Address(10, 0, 0, 2),
                                   .kind = machine::WiFi{"cafe"},
                                   .gateway = ip::Address(10, 0, 0, 1),
                                   .network = ip::Network(ip::Address(10, 0, 0, 0), 24)};
  network_info::Interface v6 = v4;
  v6.addr = ip::Address(0x2001, 0xdb8, 0, 0, 0, 0, 0, 2);
  v6.gateway.reset();
  v6.network = ip::Network(v6.addr, 64);
  return {.v4_ifaces = {v4}, .v6_ifaces = {v6}};
}

// As the edge would see it: over IPv4 alone.
async::Task<std::optional<ip::Address>> find_address(std::vector<ip::Address> edge) {
  EXPECT_THAT(edge, testing::SizeIs(1));
  if (edge.front().is_v6()) co_return std::nullopt;
  co_return ip::Address(203, 0, 113, 7);
}

// As an actor does that is busy with a connection.
async::Task<daemon_status::DaemonStatus> answer_late() {
  co_await async::sleep(3s);
  co_return daemon_status::Connected{};
}

class World {
 public:
  explicit World(const RegistrationState& state, bool collect_active_state = false) {
    auto settings = std::make_shared<settings::GlobalConfiguration>();
    settings->collect_device_active_state = collect_active_state;
    bus_.fake([](network_info::GetNetworkInfo) { return wifi_with_both_families(); });
    bus_.fake([](daemon_status::GetDaemonStatus) { return answer_late(); });
    bus_.fake([](connection_requests::GetVaylConnectionInfo) {
      return std::optional(connection_requests::VaylConnectionInfo{
          .stats = vayl_stats::VaylStats{.protocol = vayl_stats::TunnelConnectionProtocol::Http2},
          .metal_info = edge::MetalInfo{.colo = "sjc", .metal = "88f123"}});
    });
    bus_.add<DeviceStateActor>(async::watch(state).receiver,
                               async::watch(settings::SharedConfiguration(settings)).receiver,
                               find_address);
    bus_.start();
  }

  async::Task<std::shared_ptr<const DeviceStateBuilder>> next_report() {
    auto call = co_await api_.next();
    call.answer("null");
    co_return call.request.as<DeviceStateBuilder>();
  }

 private:
  platform::TemporaryRoot root_;
  bus::TestBus bus_;
  FakeApi api_{bus_};
};

async::Task<> send_tunnel_stats(std::uint64_t packets, std::chrono::seconds when) {
  co_await bus::send_update(vayl_stats::MasqueTunnelStatsUpdated{
      {.stats = {.upstream = {.packets_sent = packets}},
       .timestamp = std::chrono::steady_clock::time_point(when)}});
}

ASYNC_TEST(DeviceState, TellsWhatOthersKnowAndLeavesOutTheRest) {
  World world(registered(1), true);
  co_await send_tunnel_stats(5, 1s);
  co_await send_tunnel_stats(7, 3s);
  auto report = co_await world.next_report();
  EXPECT_EQ(report->status.reportable_str(), "Connected");
  EXPECT_EQ(report->vayl_colo, "sjc");
  EXPECT_EQ(report->tunnel_type, vayl_stats::TunnelConnectionProtocol::Http2);
  CO_ASSERT(report->tunnel_stats);
  EXPECT_EQ(report->tunnel_stats->window_duration_msec, 2000u);
  EXPECT_EQ(report->tunnel_stats->upstream.packets_sent, 7u);
  EXPECT_EQ(report->tunnel_stats->upstream_diff.packets_sent, 2u);

  CO_ASSERT(report->interfaces.size() == 1);
  const auto& interface = report->interfaces[0];
  EXPECT_TRUE(std::holds_alternative<api_uploads::WiFi>(interface.type.value()));
  EXPECT_EQ(interface.device_ipv4->netmask, 24);
  EXPECT_EQ(interface.gateway_ipv4->address, ip::Address(10, 0, 0, 1));
  EXPECT_EQ(interface.device_ipv6->netmask, 64);
  EXPECT_FALSE(interface.gateway_ipv6);
  CO_ASSERT(interface.isp_ipv4);
  EXPECT_EQ(interface.isp_ipv4->address, ip::Address(203, 0, 113, 7));
  EXPECT_FALSE(interface.isp_ipv6);

  CO_ASSERT(report->system_info.experimental_extra);
  EXPECT_EQ(report->system_info.experimental_extra->wake_state, machine::WakeState::Awake);
  EXPECT_FALSE(report->system_info.experimental_extra->lock_state);
}

ASYNC_TEST(DeviceState, IsReportedRegularlyToTheOrganisationExceptWhileAsleep) {
  World world(registration::Missing{});
  co_await async::sleep(1h);
  auto began = async::now();
  co_await bus::send_update(RegistrationChanged{registered(1)});
  auto first = co_await world.next_report();
  EXPECT_GE(async::now() - began, 10s);
  EXPECT_LT(async::now() - began, 20s);
  EXPECT_FALSE(first->system_info.experimental_extra);
  co_await world.next_report();
  EXPECT_GE(async::now() - began, 5min);
  EXPECT_LT(async::now() - began, 6min);

  co_await bus::send_update(network_info::PowerStatusChanged{PowerStatus::Suspend});
  co_await async::sleep(1h);
  began = async::now();
  co_await bus::send_update(network_info::PowerStatusChanged{PowerStatus::Wakeup});
  auto next = co_await world.next_report();
  EXPECT_LT(async::now() - began, 10s);
  EXPECT_GT(next->timestamp.time(), first->timestamp.time() + 1h);
}

ASYNC_TEST(DeviceState, ComesWithTheSystemsLoadForTheAppAlsoWithoutAnEnrolment) {
  World world(registration::Missing{});
  auto load = co_await bus::ask(load_meter::GetSystemLoad{}, bus::no_timeout);
  CO_ASSERT(load);
  EXPECT_GT(load->num_cpus, 0u);
  EXPECT_GT(load->ram_total_kb, 0u);
}

}  // namespace
}  // namespace actor_device_state

#include "actor_configuration/virtual_networks.h"

#include "actor_configuration/test_device.h"

namespace actor_configuration {
namespace {

using namespace registration;

ASYNC_TEST(VirtualNetworks, AreAnnouncedWhenTheOneInForceChangesOrIsNeeded) {
  TestDevice device;
  std::vector<std::optional<identifiers::VirtualNetworkId>> announced;
  device.bus.fake(
      [&](VnetChanged update) { announced.push_back(update.announcement.virtual_network); });
  const identifiers::VirtualNetworkId usual{uuid::Uuid::random()}, chosen{uuid::Uuid::random()};
  auto stored = registration_with("acme");
  stored.config.virtual_networks = {{usual, chosen}, usual, std::nullopt, chosen};
  co_await device.start_with(stored);  // whose answer leaves the networks out
  EXPECT_EQ(device.output->vnet_announcement.value().virtual_network, chosen);
  EXPECT_TRUE(announced.empty());

  const auto& id = stored.config.registration_id;
  co_await bus::send(VirtualNetworkNeeded{identifiers::GuildRegistrationId{}});
  co_await bus::send(VirtualNetworkNeeded{id});
  co_await bus::send(VirtualNetworkRefused{id, chosen});
  co_await settle();
  auto response = response_for(stored);
  response.policy->virtual_networks = {{usual}, usual, std::nullopt, std::nullopt};
  answer(device.take<Fetch>(), response);
  co_await settle();
  EXPECT_THAT(announced, testing::ElementsAre(chosen, usual));
}

}  // namespace
}  // namespace actor_configuration

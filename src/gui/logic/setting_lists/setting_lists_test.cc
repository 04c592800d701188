/*
 * Runs the lists against a fake daemon and checks both what it is asked and what the user is told.
 * Each test builds a World, waits with soon() until the lists are loaded, starts a change with
 * told() as its callback, waits again, and compares `asked` and `outcome` with what it expects.
 * The fake only writes changes down and does not carry them out, so the lists keep their first
 * entries, and a test can change the same entry several times.
 */
#include "setting_lists/setting_lists.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "repositories/test_registered_daemon.h"

namespace setting_lists {
namespace {

using ipc_manager::answer;
using ipc_manager::done;
using std::chrono::milliseconds;
using testing::ElementsAre;
using testing::IsEmpty;
using vayl_ipc::DomainWithDescription;
using vayl_ipc::HostWithDescription;
using vayl_ipc::IpcError;
using vayl_ipc::IpcResult;
using vayl_ipc::IpcStatus;
using vayl_ipc::IpNetWithDescription;

// A daemon that writes down what it is asked to change, and refuses what begins with `refused`.
struct World {
  // The members, the lists among them, are built before this body runs. The answers are in place
  // by the time a test first waits.
  World() {
    auto& calls = daemon.calls;
    calls.get_excluded_ips = [] {
      return answer<std::vector<IpNetWithDescription>>(
          {{{ip::Network::from_text("10.0.0.0/8").value(), "home"}}});
    };
    calls.get_excluded_hosts = [] {
      return answer<std::vector<HostWithDescription>>({{{"site.example"}}});
    };
    calls.get_fallback_domains = [] {
      return answer<std::vector<DomainWithDescription>>({{{"corp.example", "work"}, {"lan"}}});
    };
    daemon.settings.disable_for_networks = {settings::TrustedSSID::of("cafe").value()};

    calls.add_excluded_ip = [this](const auto& entry) {
      return ask("add " + entry.value.to_text(), entry.description);
    };
    calls.remove_excluded_ip = [this](const auto& entry) {
      return ask("remove " + entry.value.to_text());
    };
    // Hosts and fallback domains share one handler, so they look alike in `asked`; a test tells
    // them apart by the list it uses.
    calls.add_excluded_host = calls.add_fallback_domain = [this](const auto& entry) {
      return ask("add " + entry.value, entry.description);
    };
    calls.remove_excluded_host = calls.remove_fallback_domain = [this](const auto& entry) {
      return ask("remove " + entry.value);
    };
    calls.set_trusted_ssid = [this](const auto& ssid) { return ask("add " + *ssid.name()); };
    calls.remove_trusted_ssid = [this](const auto& ssid) { return ask("remove " + *ssid.name()); };
  }

  async::Task<IpcResult<>> ask(std::string change, std::optional<std::string> description = {}) {
    const bool is_refused = refused && change.starts_with(*refused);
    asked.push_back(change + (description ? " (" + *description + ")" : ""));
    return is_refused ? answer<void>(std::unexpected(IpcError::of(IpcStatus::NotFound))) : done();
  }
  // A change is only spawned by the call that asks for it. The test has to give way before it
  // looks at the result.
  async::Sleep soon() { return async::sleep(milliseconds(1)); }
  EditableList::Finished told() {
    return [this](const Outcome& told) { outcome = told; };
  }

  std::optional<std::string> refused;
  std::vector<std::string> asked;
  // What the latest finished change has reported; it is not reset between changes.
  Outcome outcome;
  // The order matters: the manager is built from the daemon, the repositories from the manager,
  // and the lists from both of these. They are destroyed in reverse, so none outlives what it was
  // built from.
  repositories::RegisteredDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  repositories::Repositories repositories{manager};
  SettingLists lists{manager.calls(), repositories};
};

ASYNC_TEST(SplitTunnelList, AddsNetworksAndHostsOnce) {
  World world;
  co_await world.soon();
  EXPECT_THAT(*world.lists.split_tunnel.entries(),
              ElementsAre(Entry{"10.0.0.0/8", "home"}, Entry{"site.example"}));
  struct Case {
    const char* value;
    const char* asked;  // null when nobody is
    const char* notice;
  };
  const Case cases[] = {
      {"192.168.1.7/24", "add 192.168.1.0/24", "Entry added to excluded list"},
      {"10.1.2.3", "add 10.1.2.3/32", "Entry added to excluded list"},
      {"2001:db8::1", "add 2001:db8::1/128", "Entry added to excluded list"},
      {"Wiki.Example.", "add wiki.example", "Entry added to excluded list"},
      {"10.9.9.9/8", nullptr, "This entry already exists."},
      {"SITE.example.", nullptr, "This entry already exists."},
      {"10.0.0.300", nullptr, "Invalid entry. Please enter a valid IP address or a domain name."},
      {"...", nullptr, "Invalid entry. Please enter a valid IP address or a domain name."}};
  for (const auto& [value, asked, notice] : cases) {
    world.asked.clear();
    world.lists.split_tunnel.add({value}, world.told());
    co_await world.soon();
    EXPECT_EQ(world.outcome.notice, notice) << value;
    EXPECT_EQ(world.outcome.is_done, asked != nullptr) << value;
    EXPECT_EQ(world.asked, asked ? std::vector<std::string>{asked} : std::vector<std::string>());
  }
}

ASYNC_TEST(SplitTunnelList, NoChangeLosesAnEntry) {
  World world;
  co_await world.soon();
  auto& list = world.lists.split_tunnel;
  const std::string long_description(300, 'x');
  // The destination stays the same, so there is one addition and no removal. The 300 characters
  // are cut to the 255 that may be sent.
  list.update("10.0.0.0/8", {"10.0.0.0/8", long_description}, world.told());
  co_await world.soon();
  EXPECT_THAT(world.asked, ElementsAre("add 10.0.0.0/8 (" + long_description.substr(0, 255) + ")"));

  world.asked.clear();
  // With a new destination the addition has to come first. The other order could leave the user
  // with neither entry.
  list.update("10.0.0.0/8", {"11.0.0.0/8"}, world.told());
  co_await world.soon();
  EXPECT_THAT(world.asked, ElementsAre("add 11.0.0.0/8", "remove 10.0.0.0/8"));
  EXPECT_EQ(world.outcome.notice, "Entry updated.");

  // A value that another entry has would overwrite that one.
  world.asked.clear();
  list.update("10.0.0.0/8", {"site.example"}, world.told());
  co_await world.soon();
  EXPECT_THAT(world.asked, IsEmpty());
  EXPECT_FALSE(world.outcome.is_done);

  // When the addition is refused, the old entry must not be removed, so one request is all there
  // is.
  world.refused = "add";
  list.update("10.0.0.0/8", {"12.0.0.0/8"}, world.told());
  co_await world.soon();
  EXPECT_THAT(world.asked, ElementsAre("add 12.0.0.0/8"));
  EXPECT_FALSE(world.outcome.is_done);

  // When the old entry stays, the new one goes again.
  world.asked.clear();
  // This refuses the removal of the old entry but not that of the new one, so the recovery itself
  // succeeds.
  world.refused = "remove 10";
  list.update("10.0.0.0/8", {"12.0.0.0/8"}, world.told());
  co_await world.soon();
  EXPECT_THAT(world.asked, ElementsAre("add 12.0.0.0/8", "remove 10.0.0.0/8", "remove 12.0.0.0/8"));
  EXPECT_FALSE(world.outcome.is_done);
}

ASYNC_TEST(FallbackDomainList, TakesANewDomainBackWhenTheOldOneStays) {
  World world;
  co_await world.soon();
  auto& list = world.lists.fallback_domains;
  EXPECT_TRUE(list.check("corp.example", "CORP.example.").is_valid);
  // The comparison ignores case and the final dot, while the message quotes the text as it was
  // typed.
  EXPECT_EQ(list.check(std::nullopt, "Lan.").problem,
            "Lan. is already configured as a fallback domain.");
  EXPECT_FALSE(list.check("corp.example", "lan").is_valid);

  list.update("corp.example", {"corp.example", "work"}, world.told());
  co_await world.soon();
  EXPECT_THAT(world.asked, IsEmpty());
  EXPECT_TRUE(world.outcome.is_done);

  world.refused = "remove corp";
  // The empty description leaves no brackets in `asked`: it is sent as none and not as an empty
  // text.
  list.update("corp.example", {"new.example", ""}, world.told());
  co_await world.soon();
  EXPECT_THAT(world.asked,
              ElementsAre("add new.example", "remove corp.example", "remove new.example"));
  EXPECT_EQ(world.outcome.notice, "Unable to modify fallback domain.");
}

ASYNC_TEST(TrustedNetworkList, ChecksNames) {
  World world;
  co_await world.soon();
  const auto& list = world.lists.trusted_networks;
  EXPECT_THAT(*list.entries(), ElementsAre(Entry{"cafe"}));
  // Unlike domains, network names differ by case: "Cafe" may stand beside "cafe".
  EXPECT_TRUE(list.check(std::nullopt, "Cafe").is_valid);
  EXPECT_EQ(list.check(std::nullopt, "cafe").problem,
            "cafe is already configured as a trusted network.");
  // An unchanged name cannot be saved, but there is no problem to read either.
  const Verdict unchanged = list.check("cafe", "cafe");
  EXPECT_FALSE(unchanged.is_valid);
  EXPECT_EQ(unchanged.problem, "");
  // Both sides of the limit: 32 bytes are accepted, 33 are not.
  EXPECT_TRUE(list.check(std::nullopt, std::string(32, 'x')).is_valid);
  EXPECT_EQ(list.check(std::nullopt, std::string(33, 'x')).problem,
            "Network name must be 32 bytes or less.");
}

ASYNC_TEST(SettingLists, ChangeNothingOnAnOrganisationsDevice) {
  World world;
  // The account is replaced before the first wait. The entry itself would be accepted on a
  // consumer's device, so it is the account that keeps the daemon from being asked.
  world.daemon.registration->account = registration::VaylAccount::Team{};
  co_await world.soon();
  world.lists.split_tunnel.add({"wiki.example"}, world.told());
  co_await world.soon();
  EXPECT_THAT(world.asked, IsEmpty());
}

}  // namespace
}  // namespace setting_lists

// What the collector reads out of other programs' output, and of its own command line.

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "json/value.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "settings/global_configuration.h"
#include "settings/split_tunnel.h"
#include "vayl_diag/daemon_answers.h"
#include "vayl_diag/installed_applications.h"
#include "vayl_diag/options.h"
#include "vayl_diag/processes.h"
#include "vayl_diag/routes.h"
#include "vayl_diag/system_information.h"

namespace vayl_diag {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(Inventory, SeparatesTheSystemsApplicationsFromAllOthers) {
  const auto inventory = Inventory::read(R"({"SPApplicationsDataType": [
      {"_name": "Zeta", "version": "1.0", "obtained_from": "identified_developer"},
      {"version": "2"},
      {"_name": "Beta", "version": 3},
      {"_name": "Alpha", "obtained_from": "apple"}]})");
  EXPECT_THAT(inventory.user, ElementsAre("Beta", "Zeta 1.0"));
  EXPECT_THAT(inventory.system, ElementsAre("Alpha"));
  for (const char* other : {"", "[]", R"({"SPApplicationsDataType": {}})"})
    EXPECT_THAT(Inventory::read(other).user, IsEmpty()) << other;
}

ASYNC_TEST_ON_THREADS(Inventory, HasThePackagesOfAManagerThatNeedsAHome) {
  platform::TemporaryRoot root;
  const std::filesystem::path manager = platform::resolve("/usr/local/bin/brew");
  std::filesystem::create_directories(manager.parent_path());
  std::ofstream(manager) << "#!/bin/sh\n[ -n \"$HOME\" ] && expr \"jq 1.7\"\n";
  std::filesystem::permissions(manager, std::filesystem::perms(0755));
  const std::string search_path = std::getenv("PATH");
  ::setenv("PATH", (manager.parent_path().string() + ":" + search_path).c_str(), 1);
  EXPECT_THAT(co_await installed_applications(),
              testing::ContainsRegex("brew Applications  \\|\n.*\njq 1.7\n"));
  ::setenv("PATH", search_path.c_str(), 1);
}

TEST(DaemonStateFiles, HaveNoPasswordsOfThePolicy) {
  auto configuration = std::make_shared<settings::GlobalConfiguration>();
  configuration->support_url = "https://ada:s3cret@help.example/x?key=t0ken";
  DaemonAnswers answers;
  answers.settings = settings::ConfigurationWithSources{.config = configuration};
  const auto shown = std::get<std::string>(daemon_state_files(answers).at("vayl-settings.txt"));
  EXPECT_THAT(shown, HasSubstr("https://ada:REDACTED@help.example/x?REDACTED"));
}

TEST(Processes, ShowNoTokensOfTheClient) {
  EXPECT_EQ(without_secrets("root 1 /sbin/launchd\n"
                            "ada 2 sudo /A b/vayl-cli registration token x://y?token=hush\n"
                            "ada 3 open com.quorvane.vayl://acme.example/auth?token=hush\n"
                            "ada 4 sh -c cat vayl-cli.txt; '/A b/vayl-cli' override 1234\n"
                            "ada 5 vayl-cli"),
            "root 1 /sbin/launchd\n"
            "ada 2 sudo /A b/vayl-cli REDACTED\n"
            "ada 3 open com.quorvane.vayl://REDACTED\n"
            "ada 4 sh -c cat vayl-cli.txt; '/A b/vayl-cli' REDACTED\n"
            "ada 5 vayl-cli\n");
}

TEST(KeyRoutes, HaveOneAddressOfEachNetworkAndNoWildcards) {
  auto network = [](const char* text) {
    return settings::SplitAddress{ip::Network::from_text(text).value(), {}};
  };
  KeyRoutes routes;
  const std::size_t built_in = routes.addresses.size();
  routes.add({settings::SplitConfig::Exclude,
              {network("10.0.0.0/8"), network("192.168.1.4/31"), network("2001:db8::/32")},
              {{"*.intranet", {}}, {"intranet", {}}}});
  std::vector<std::string> added;
  for (std::size_t i = built_in; i < routes.addresses.size(); ++i)
    added.push_back(routes.addresses[i].label + ": " + routes.addresses[i].address.to_text());
  EXPECT_THAT(added, ElementsAre("Excluded ip 10.0.0.0/8: 10.0.0.1",
                                 "Excluded ip 192.168.1.4/31: 192.168.1.4",
                                 "Excluded ip 2001:db8::/32: 2001:db8::"));
  ASSERT_EQ(routes.hosts.size(), 1u);
  EXPECT_EQ(routes.hosts[0].label, "Excluded host intranet");
}

// Leads to resolvers that never answer.
struct DeadNetwork final : dns_resolver::ConnectionProvider {
  async::Task<dns_resolver::Result<std::shared_ptr<dns_resolver::Connection>>> new_connection(
      dns_resolver::NameServer, async::Instant deadline) override {
    co_await async::sleep_until(deadline);
    co_return std::unexpected(dns_resolver::NetError::Kind::timeout);
  }
};

async::Task<error::Result<std::vector<ip::SocketAddress>>> unknown_to_the_system() {
  co_return std::unexpected("unknown");
}

ASYNC_TEST(KeyRoutes, TakeNoLongerForManyHostsThanForOneWhereNoResolverAnswers) {
  const std::vector<ip::Address> servers = {ip::Address(127, 0, 0, 1)};
  async::Duration taken[2];
  for (std::size_t i = 0; i < 2; ++i) {
    KeyRoutes routes;
    routes.addresses.clear();
    routes.hosts.resize(i == 0 ? 1 : 200, {"Excluded host intranet", "intranet.example."});
    const auto start = async::now();
    EXPECT_THAT(co_await generate_route_info(
                    std::move(routes), {.first = dns_resolver::Resolver(
                                            {.servers = dns_resolver::clear_servers(servers)}, {},
                                            std::make_shared<DeadNetwork>()),
                                        .system = [](auto...) { return unknown_to_the_system(); }}),
                HasSubstr("The name has no address: "));
    taken[i] = async::now() - start;
  }
  EXPECT_LT(taken[1], 2 * taken[0]);
}

TEST(SystemInformation, TellsInPlaceOfTheirUseThatTheProcessorsHaveChanged) {
  const auto info = json::Value::parse(system_information_since(load::Processors())).value();
  for (const char* member : {"global_cpu_usage", "cpus", "physical_core_count"})
    EXPECT_EQ(*info.find(member), json::Value("the processors have changed")) << member;
}

TEST(Options, TellACommentFromOneThatIsAskedFor) {
  auto parsed = [](std::vector<std::string> words) {
    static const command_line::Command tree = Options::command_tree();
    return Options::of(command_line::parse(tree, words).value());
  };
  EXPECT_FALSE(parsed({}).has_comment);
  EXPECT_TRUE(parsed({"-c"}).has_comment);
  EXPECT_EQ(parsed({"--comment", "--verbose"}).comment, std::nullopt);
  EXPECT_EQ(parsed({"-c", " as it is ", "feedback"}).comment, " as it is ");

  const auto portal = std::get<CaptivePortal>(parsed({"captive-portal", "-t", "7"}).command);
  EXPECT_EQ(portal.packet_size, 512u);
  EXPECT_EQ(portal.size_limit_mb, 5u);
  EXPECT_EQ(portal.time_limit_sec, 7u);
  EXPECT_FALSE(portal.accept_current_ssid);
}

}  // namespace
}  // namespace vayl_diag

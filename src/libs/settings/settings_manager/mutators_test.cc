#include "settings_manager/mutators.h"

#include <gtest/gtest.h>

#include "events/capture.h"

namespace settings_manager {
namespace {

using settings::FallbackDomain;
using settings::SplitAddress;
using settings::SplitConfig;
using settings::SplitHost;
using settings::UserOverrides;
using enum MutateResult;

ip::Network network(std::string_view text) { return *ip::Network::from_text(text); }

class ListMutators : public testing::Test {
 protected:
  MutateResult apply(UserMutator mutator) { return mutator(user_); }

  UserOverrides user_;
  SplitConfig effective_{.ips = {{network("10.1.2.3/8"), "ours"}}, .hosts = {{"A.example.", {}}}};
  SplitConfig included_{.mode = SplitConfig::Include, .ips = effective_.ips};
};

TEST_F(ListMutators, TheFirstChangeBeginsWithWhatIsInEffect) {
  EXPECT_EQ(apply(clear_excluded_ip(network("192.168.0.0/16"), effective_)), NotFound);
  EXPECT_EQ(apply(clear_excluded_host("b.example", effective_)), NotFound);
  EXPECT_EQ(user_.split_config, std::nullopt);

  EXPECT_EQ(apply(add_excluded_ip({network("192.168.0.0/16"), {}}, effective_)), Applied);
  EXPECT_EQ(user_.split_config->ips, (std::vector<SplitAddress>{{network("10.1.2.3/8"), "ours"},
                                                                {network("192.168.0.0/16"), {}}}));
  EXPECT_EQ(apply(clear_excluded_ip(network("10.0.0.0/8"), effective_)), Applied);
  EXPECT_EQ(user_.split_config->ips.size(), 1u);  // what is in effect no longer matters
  EXPECT_EQ(apply(exclude_private_ips()), Applied);
  EXPECT_EQ(user_.split_config, std::nullopt);
  EXPECT_EQ(apply(clear_excluded_ip(network("10.0.0.0/8"), effective_)), Applied);
  EXPECT_TRUE(user_.split_config->ips.empty());
}

TEST_F(ListMutators, AnEntryThatIsThereGetsTheNewDescription) {
  EXPECT_EQ(apply(add_excluded_ip({network("10.0.0.0/8"), "office"}, effective_)), Applied);
  EXPECT_EQ(apply(add_excluded_host({"a.example", "site"}, effective_)), Applied);
  EXPECT_EQ(user_.split_config->ips,
            (std::vector<SplitAddress>{{network("10.1.2.3/8"), "office"}}));
  EXPECT_EQ(user_.split_config->hosts, (std::vector<SplitHost>{{"A.example.", "site"}}));
}

TEST_F(ListMutators, NothingIsExcludedFromATunnelThatIncludes) {
  EXPECT_EQ(apply(add_excluded_ip({network("10.0.0.0/8"), {}}, included_)), NotFound);
  EXPECT_EQ(apply(clear_excluded_ip(network("10.0.0.0/8"), included_)), NotFound);
  EXPECT_EQ(user_.split_config, std::nullopt);

  user_.split_config = included_;
  EXPECT_EQ(apply(clear_excluded_ip(network("10.0.0.0/8"), effective_)), NotFound);
  EXPECT_EQ(apply(add_excluded_host({"b.example", {}}, effective_)), Applied);
  EXPECT_EQ(user_.split_config->mode, SplitConfig::Exclude);
  EXPECT_EQ(user_.split_config->hosts.size(), 2u);
}

TEST_F(ListMutators, FallbackDomainsAreTheSameWhateverTheirCase) {
  std::vector<FallbackDomain> effective = {{"corp", {}, {}}, {"Lan.", "home", {{ip::Address()}}}};
  EXPECT_EQ(apply(clear_fallback_domain("office", effective)), NotFound);
  EXPECT_EQ(user_.fallback_domains, std::nullopt);
  EXPECT_EQ(apply(add_fallback_domain("lan", "new", effective)), Applied);
  EXPECT_EQ(apply(add_fallback_domain("office", {}, {})), Applied);
  EXPECT_EQ(apply(clear_fallback_domain("corp", {})), Applied);
  EXPECT_EQ(user_.fallback_domains,
            (std::vector<FallbackDomain>{{"Lan.", "new", {{ip::Address()}}}, {"office", {}, {}}}));
  EXPECT_EQ(apply(restore_default_fallback_domains()), Applied);
  EXPECT_EQ(user_.fallback_domains, std::nullopt);
}

TEST(Mutators, TrustedNetworksAreASet) {
  UserOverrides user;
  EXPECT_EQ(clear_trusted_ssid("home")(user), NotFound);
  EXPECT_EQ(user.disable_for_networks, std::nullopt);
  EXPECT_EQ(set_trusted_ssid("home")(user), Applied);
  EXPECT_EQ(set_trusted_ssid("home")(user), AlreadyExists);
  EXPECT_EQ(clear_trusted_ssid("home")(user), Applied);
  EXPECT_EQ(clear_trusted_ssid("home")(user), NotFound);
}

TEST(Mutators, PreferencesOfAnotherVersionAreLeftAlone) {
  events::Capture log("settings_manager");
  UserOverrides user{.version = settings::UserOverridesVersion{7}, .gateway_id = "abc"};
  upgrade(settings::Organization{"acme"})(user);
  EXPECT_EQ(user.organization, std::nullopt);
  EXPECT_EQ(user.version->number, 7u);
  EXPECT_EQ(log.lines(), std::vector<std::string>{
                             "ERROR settings_manager::mutators: UserOverrides version is invalid, "
                             "no upgrade performed version=7"});
  forget_organization()(user);
  EXPECT_EQ(user.gateway_id, "abc");
  user.organization = settings::Organization{"acme"};
  forget_organization()(user);
  EXPECT_EQ(user, UserOverrides());
}

}  // namespace
}  // namespace settings_manager

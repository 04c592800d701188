/*
 * Feeds small property lists, built as text, through the parser and checks the names, settings,
 * errors and log lines that come out. The helpers wrap dictionaries into the formats of a file,
 * and names() reduces a result to strings, so that successes and failures can be compared alike.
 * One test works on the file system instead, to check which path is chosen, and the last one uses
 * very large and deeply nested content.
 */
#include "managed_policy/policy_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "error/io_error.h"
#include "events/capture.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "text/bytes.h"

namespace managed_policy {
namespace {

using settings::Config;
using settings::NamedConfig;
using settings::SingleConfig;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

// The second argument is raw XML that goes after the name, for further keys of the same
// dictionary.
std::string configuration(std::string_view name, std::string_view more = "") {
  return "<dict><key>display_name</key><string>" + std::string(name) + "</string>" +
         std::string(more) + "</dict>";
}

std::string extended(std::string_view configurations, std::string_view more = "") {
  return "<dict><key>configs</key><array>" + std::string(configurations) + "</array>" +
         std::string(more) + "</dict>";
}

// The names of a file's configurations, or the error.
std::vector<std::string> names(std::string_view file) {
  auto configurations = get_unique_mdm_configs(text::bytes_of(file));
  if (!configurations) {
    // Checked here so that each failing file in the tests that use names() must also have the
    // documented error kind.
    EXPECT_EQ(configurations.error().as<error::IoError>()->kind(), error::IoKind::invalid_data);
    return {configurations.error().to_text()};
  }
  std::vector<std::string> names;
  for (const auto& policy : *configurations) names.push_back(policy.config_name->to_text());
  return names;
}

TEST(PolicyFile, HoldsOneConfigurationOrAList) {
  events::Capture log;
  // Four dictionaries: the second has no name and the last repeats A. That makes 4 found, 3
  // accepted and 2 returned.
  std::string list = configuration("A") + "<dict/>" + configuration("B") + configuration("A");
  EXPECT_THAT(names("<array>" + list + "</array>"), ElementsAre("A", "B"));
  // Exactly one line: a plain list returns before the messages about the other formats, and an
  // entry without a name is dropped silently.
  EXPECT_THAT(log.lines(), ElementsAre(EndsWith("Found 4 dictionary objects in MDM file and 3 were "
                                                "accepted as a valid configuration")));
  EXPECT_THAT(names(extended(list)), ElementsAre("A", "B"));
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Found 4 dictionary objects in extended")));
  // A dictionary on its own is a single configuration, and its display_name is not kept.
  EXPECT_THAT(names(configuration("A")), ElementsAre("<single-config>"));
  // An empty list is a valid file without configurations, unlike the empty dictionary in the next
  // test.
  EXPECT_THAT(names("<array/>"), IsEmpty());
  EXPECT_THAT(names(extended("")), IsEmpty());
}

TEST(PolicyFile, SaysWhyItHoldsNone) {
  events::Capture log;
  constexpr std::string_view invalid =
      "Found one single configuration, but it appears invalid. Error: ";
  EXPECT_THAT(names("<dict/>"),
              ElementsAre("MDM file parsed into an empty configuration dictionary"));
  // The key is "config", without the s. The dictionary is not empty, but no setting comes of it,
  // so the policy equals a default one and is refused.
  EXPECT_THAT(names("<dict><key>config</key><array/></dict>"),
              ElementsAre("No key of the MDM file can be used"));
  EXPECT_THAT(names("<dict><key>configs</key><string/></dict>"),
              ElementsAre(HasSubstr("The `configs` value could not be parsed as an array of valid "
                                    "configuration dictionaries. Error: not an array")));
  // The string makes the array unfit as a list, and an array cannot be a single configuration
  // either.
  EXPECT_THAT(names("<array><dict/><string/></array>"), ElementsAre(HasSubstr(invalid)));
  // The first 31 characters open the list and the next 29 reach the end of the display_name key,
  // so the text stops just before the value.
  std::string half = extended(configuration("A")).substr(0, 60);
  EXPECT_THAT(names(half), ElementsAre(HasSubstr(invalid)));
  EXPECT_THAT(
      log.lines(),
      Contains(HasSubstr("plist error when reading single-config MDM file e=the text ends")));
}

TEST(PolicyFile, HasALimitOfConfigurations) {
  std::string list;
  // The names run from 0 to 149. The first 100 are kept, so the last one is 99, while the log
  // still counts 150.
  for (int i = 0; i < 150; ++i) list += configuration(std::to_string(i));
  events::Capture log;
  std::vector<std::string> found = names("<array>" + list + "</array>");
  EXPECT_EQ(found.size(), 100);
  EXPECT_EQ(found.back(), "99");
  EXPECT_THAT(log.lines(), Contains(EndsWith("Found 150 configurations in MDM file, which is more "
                                             "than supported limit of 100")));
}

TEST(PolicyFile, SetsForAnOrganisationWhatGoesBeforeItsConfigurations) {
  // Three cases: Acme sets just an environment, corp has an unusable one beside a good one under
  // the other key, and bad is not a dictionary.
  constexpr std::string_view organizations = R"(<key>organization_configs</key><dict>
      <key>Acme</key><dict><key>environment</key><string>fedramp_high</string></dict>
      <key>corp</key><dict><key>environment</key><string>none</string>
        <key>compliance_environment</key><string>normal</string>
        <key>hardware_backed_registration</key><true/></dict>
      <key>bad</key><string/></dict>)";
  std::string list = configuration("A", R"(<key>organization</key><string>ACME</string>
      <key>environment</key><string>normal</string>
      <key>hardware_backed_registration</key><false/>)");
  list += configuration("B", "<key>organization</key><string>corp</string>");
  events::Capture log;
  auto configurations = get_unique_mdm_configs(text::bytes_of(extended(list, organizations)));
  ASSERT_TRUE(configurations);
  const auto& acme = configurations->at(0);
  // The organisation's value wins over the configuration's normal, and is found although the file
  // spells the name Acme in one place and ACME in the other.
  EXPECT_EQ(acme.compliance_environment, settings::ComplianceEnvironment::FedrampHigh);
  // The entry for Acme says nothing of this setting, so the configuration's own false stays.
  EXPECT_EQ(acme.hardware_backed_registration, false);
  EXPECT_EQ(acme.universal_local_policy_settings, UniversalLocalPolicySettings());
  const auto& corp = configurations->at(1);
  // "none" cannot be read as an environment, so compliance_environment is used.
  EXPECT_EQ(corp.compliance_environment, settings::ComplianceEnvironment::Normal);
  EXPECT_EQ(corp.hardware_backed_registration, true);
  EXPECT_THAT(log.lines(),
              Contains(EndsWith("organization_configs couldn't be deserialized organization=bad")));
}

TEST(PolicyFile, GivesTheConfigurationThatIsAskedFor) {
  auto load = [](std::string_view file, std::optional<Config> name) {
    // Dereferences the parse result unchecked, so the files given to load must parse; just the
    // choice of a configuration may fail here.
    auto policy = load_local_policy(*get_unique_mdm_configs(text::bytes_of(file)), name);
    return policy ? policy->config_name->to_text() : policy.error().to_text();
  };
  std::string list = "<array>" + configuration("A") + configuration("B") + "</array>";
  EXPECT_EQ(load(list, {}), "A");
  EXPECT_EQ(load(list, NamedConfig{"B"}), "B");
  EXPECT_EQ(load(list, NamedConfig{"C"}), "A configuration with the given name, C, was not found");
  EXPECT_EQ(load(configuration("A"), SingleConfig()), "<single-config>");
  // The name A in the file does not help: the single configuration is known as SingleConfig.
  EXPECT_THAT(load(configuration("A"), NamedConfig{"A"}), HasSubstr("A, was not found"));
  // The file parses, but its one entry has no name and is dropped, which leaves nothing to choose
  // from.
  EXPECT_EQ(load("<array><dict/></array>", {}),
            "No valid configuration was found in the MDM file. It is most likely that none of the "
            "available configurations have the required `display_name` key-value pair.");
}

TEST(PolicyFile, OffersTheConfigurationsOfOrganisations) {
  std::string list =
      configuration("A", "<key>organization</key><string>Corp</string>") + configuration("B");
  auto offered =
      enumerate_mdm_configs(*get_unique_mdm_configs(text::bytes_of("<array>" + list + "</array>")));
  // B has no organisation and is left out. The organisation of A comes back in lower case.
  EXPECT_THAT(offered,
              ElementsAre(std::pair(Config(NamedConfig{"A"}), settings::Organization{"corp"})));
}

TEST(PolicyFile, InTheDataDirectoryGoesFirst) {
  platform::TemporaryRoot root;
  EXPECT_EQ(get_mdm_path(), paths::mdm_path());
  std::string own = paths::mdm_path_override();
  std::filesystem::create_directories(std::filesystem::path(own).parent_path());
  // The target does not exist yet, so the link alone must not take precedence.
  std::filesystem::create_symlink(own + ".real", own);
  EXPECT_EQ(get_mdm_path(), paths::mdm_path());
  // Creating the target is enough, even without content: the choice of the path does not look into
  // the file.
  std::ofstream(own + ".real").close();
  EXPECT_EQ(get_mdm_path(), own);
}

// Whatever a hostile file does, its good keys count.
TEST(PolicyFile, SurvivesHostileContent) {
  // 50,000 dictionaries, one inside the other, as the value of pkix_config. Reading or skipping
  // them must not exhaust the stack.
  std::string deep;
  for (int i = 0; i < 50'000; ++i) deep += "<dict><key>a</key>";
  deep += "<true/>";
  for (int i = 0; i < 50'000; ++i) deep += "</dict>";
  std::string many;
  for (int i = 0; i < 100'000; ++i) many += "<key>k" + std::to_string(i) + "</key><true/>";
  // The entity b refers three times to a, which has four characters. The good key switch_locked
  // comes last, after the nesting, the entity and 100,000 unknown keys, so the reader has to get
  // past them all.
  std::string file = "<!DOCTYPE plist [<!ENTITY a \"aaaa\"><!ENTITY b \"&a;&a;&a;\">]>" +
                     configuration("A", "<key>pkix_config</key>" + deep +
                                            "<key>support_url</key><string>&b;</string>" + many +
                                            "<key>switch_locked</key><true/>");
  auto policy = load_local_policy(*get_unique_mdm_configs(text::bytes_of(file)), {});
  ASSERT_TRUE(policy);
  // Compares the whole policy: pkix_config and support_url must be unset, not half read, and the
  // unknown keys must leave no trace.
  EXPECT_EQ(*policy, (LocalPolicySettings{.config_name = SingleConfig(), .switch_locked = true}));
}

}  // namespace
}  // namespace managed_policy

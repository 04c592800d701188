// The administrators' page holds what the keys of the policy are and what holds without them.

#include <gmock/gmock.h>

#include <fstream>
#include <regex>
#include <sstream>

#include "events/capture.h"
#include "managed_policy/policy_keys.h"
#include "plist/plist.h"
#include "settings/built_in_defaults.h"
#include "settings/optional_global_configuration.h"

namespace managed_policy {
namespace {

using testing::IsEmpty;
using testing::UnorderedElementsAre;
using Texts = std::vector<std::string>;

const std::string& page() {
  static const std::string text = [] {
    std::stringstream content;
    content << std::ifstream(ADMINISTRATORS_PAGE).rdbuf();
    return content.str();
  }();
  return text;
}

Texts all_matches(const std::string& text, const std::regex& pattern) {
  Texts found;
  for (std::sregex_iterator match(text.begin(), text.end(), pattern), end; match != end; ++match)
    found.push_back((*match)[1]);
  return found;
}

// A row of the page's tables: | `key` | its values | what holds without it | ...
struct Key {
  std::string name;
  Texts values;                         // all that it may have, or an example; none for lists
  std::optional<std::string> fallback;  // where the configuration itself has one
};

std::vector<Key> documented_keys() {
  static const std::regex row(R"(\n\| `([^`]+)` \| ([^|]+) \| ([^|]*)\|)");
  static const std::regex code("`([^`]+)`");
  std::vector<Key> keys;
  for (std::sregex_iterator match(page().begin(), page().end(), row), end; match != end; ++match) {
    const std::string values = (*match)[2];
    Key key{.name = (*match)[1]};
    if (!values.starts_with("a list") && !values.starts_with("a dictionary"))
      key.values = all_matches(values, code);
    for (auto& fallback : all_matches((*match)[3], code)) key.fallback = std::move(fallback);
    keys.push_back(std::move(key));
  }
  return keys;
}

std::string entry(const std::string& key, const std::string& value) {
  const bool is_number = value.find_first_not_of("0123456789") == value.npos;
  std::string element = "<" + value + "/>";
  if (value != "true" && value != "false") {
    const std::string type = is_number ? "integer" : "string";
    element = "<" + type + ">" + value + "</" + type + ">";
  }
  return "<key>" + key + "</key>" + element;
}

LocalPolicySettings read(const std::string& entries) {
  auto list = plist::parse("<dict>" + entries + "</dict>");
  if (!list) ADD_FAILURE() << list.error().to_text() << entries;
  return list ? settings_of(MdmMap(*list->as_dictionary())) : LocalPolicySettings();
}

TEST(AdministratorsPage, NamesEveryKeyWithItsValues) {
  std::string all = R"(<key>pkix_config</key><dict><key>ca_bundle</key><string>pem</string>
    <key>sni</key><dict><key>tunnel</key><string>t</string><key>proxy</key><string>p</string></dict>
    </dict>)";
  for (const std::string& example : all_matches(page(), std::regex("(<key>exclude</key>[^`]*)```")))
    all += example;

  events::Capture capture;
  for (const auto& [name, values, fallback] : documented_keys()) {
    // The keys of the external signal only count together.
    const bool is_alone = !name.starts_with("external_") && name != "proxy_port";
    for (const std::string& value : values) {
      if (!is_alone) continue;
      const auto policy = read(entry(name, value));
      EXPECT_NE(policy, LocalPolicySettings()) << name << value;
      // A member that no setting is called like would be read and never take effect.
      EXPECT_FALSE(policy.widen({}).fields().empty()) << name;
    }
    if (!values.empty()) all += entry(name, values.front());
  }
  const std::string policy = to_debug(read(all));
  EXPECT_THAT(capture.lines(), IsEmpty());
  // No key sets the first two, and those of the others have no effect.
  EXPECT_THAT(
      all_matches(policy, std::regex(R"((\w+): None)")),
      UnorderedElementsAre("universal_local_policy_settings", "fallback_domains", "onboarding",
                           "persistent_tunnel_device", "vayl_connector_token"))
      << policy;
}

TEST(AdministratorsPage, SaysWhatHoldsWithoutAKey) {
  using settings::GlobalConfiguration;
  const auto defaults = GlobalConfiguration::from(settings::built_in_defaults());
  int compared = 0;
  for (const auto& [name, values, fallback] : documented_keys()) {
    if (!fallback) continue;
    auto layers = settings::built_in_defaults();
    layers.merge(read(entry(name, *fallback)).widen(layers));
    EXPECT_EQ(GlobalConfiguration::from(layers), defaults) << name;
    ++compared;
  }
  EXPECT_GT(compared, 10);
}

}  // namespace
}  // namespace managed_policy

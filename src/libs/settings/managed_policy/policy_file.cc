/*
 * Finds the managed policy file and reads its bytes into configurations with distinct names. The
 * content is tried as a plain list, then as a dictionary with a "configs" list, then as one
 * configuration; both list forms go through parse_config_array, which applies the name, duplicate
 * and limit rules. Callers pass the result to load_local_policy to get one configuration, or to
 * enumerate_mdm_configs to offer a choice.
 */
#include "managed_policy/policy_file.h"

#include <filesystem>
#include <set>

#include "error/io_error.h"
#include "error/try.h"
#include "events/log.h"
#include "managed_policy/policy_keys.h"
#include "paths/paths.h"
#include "plist/plist.h"

namespace managed_policy {
namespace {

std::unexpected<error::Error> fail(error::IoKind kind, std::string message) {
  return std::unexpected<error::Error>(error::IoError(kind, std::move(message)));
}

std::unexpected<error::Error> invalid(std::string message) {
  return fail(error::IoKind::invalid_data, std::move(message));
}

// Accepts an array of dictionaries, which may be empty; one element of another type rejects the
// whole array. The pointer refers into value, which must outlive it.
std::expected<const plist::Array*, std::string> as_configurations(const plist::Value& value) {
  const plist::Array* elements = value.as_array();
  if (!elements) return std::unexpected("not an array");
  for (const plist::Value& element : *elements) {
    if (!element.as_dictionary()) return std::unexpected("an element is not a dictionary");
  }
  return elements;
}

// The configurations of a list. Only those that will count are kept: the file may have any number.
struct Configurations {
  std::vector<LocalPolicySettings> unique;
  // Includes duplicates and those beyond the limit, so it can exceed the size of unique: the names
  // A, none, B, A give 3 accepted and 2 unique.
  std::size_t accepted = 0;  // they have a name
};

// The elements must be dictionaries, as as_configurations checks: they are dereferenced here
// without a test.
Configurations parse_config_array(
    const plist::Array& configurations,
    const std::optional<UniversalLocalPolicySettings>& universal = {},
    const OrganizationWideLocalPolicySettings::ByOrganization& organization_wide = {}) {
  Configurations found;
  std::set<std::string> names;
  for (const plist::Value& configuration : configurations) {
    LocalPolicySettings policy =
        settings_of(MdmMap(*configuration.as_dictionary()), universal, organization_wide);
    if (!policy.config_name) continue;
    ++found.accepted;
    // Stands after the count, so that the log can give the full number, and before the insertion,
    // so that the set of names stops growing at the limit too.
    if (found.unique.size() == most_configurations) continue;
    // The first configuration of a name wins; insert() reports false in second for a later one.
    if (!names.insert(policy.config_name->to_text()).second) continue;
    found.unique.push_back(std::move(policy));
  }
  return found;
}

std::vector<LocalPolicySettings> counted(Configurations found) {
  if (found.accepted > most_configurations) {
    LOG_INFO("Found {} configurations in MDM file, which is more than supported limit of {}",
             found.accepted, most_configurations);
  }
  // The move is written out because a member of a local object is not moved implicitly on return.
  return std::move(found.unique);
}

std::vector<LocalPolicySettings> from_array(const plist::Array& configurations) {
  Configurations found = parse_config_array(configurations);
  LOG_INFO("Found {} dictionary objects in MDM file and {} were accepted as a valid configuration",
           configurations.size(), found.accepted);
  return counted(std::move(found));
}

// The configurations stand under "configs", beside what is common to them.
error::Result<std::vector<LocalPolicySettings>> from_extended(const plist::Dictionary& file,
                                                              const plist::Value& configs) {
  auto configurations = as_configurations(configs);
  if (!configurations) {
    return invalid(
        "The `configs` value could not be parsed as an array of valid configuration dictionaries. "
        "Error: " +
        configurations.error());
  }
  // The configurations get a default struct of common settings here, where from_array passes an
  // empty optional.
  Configurations found = parse_config_array(
      **configurations, UniversalLocalPolicySettings(),
      OrganizationWideLocalPolicySettings::map_from_top_level_config(MdmMap(file)));
  LOG_INFO(
      "Found {} dictionary objects in extended configuration file and {} were accepted as a valid "
      "configuration",
      (*configurations)->size(), found.accepted);
  return counted(std::move(found));
}

error::Result<std::vector<LocalPolicySettings>> from_single(const plist::Dictionary& file) {
  if (file.size() == 0) {
    LOG_ERROR("MDM file parsed successfully but resulted in an empty configuration dictionary.");
    return invalid("MDM file parsed into an empty configuration dictionary");
  }
  LOG_INFO("Found single configuration in MDM file.");
  std::vector<LocalPolicySettings> only = {settings_of(MdmMap(file))};
  // A policy that said nothing would end all enrolments, and `configs` may only be mistyped.
  if (only.front() == LocalPolicySettings()) return invalid("No key of the MDM file can be used");
  // Must come after the comparison with a default policy, since a policy with a name would never
  // equal it. It also replaces a name read from display_name.
  only.front().config_name = settings::SingleConfig();
  LOG_INFO("Found a single configuration in the original MDM file format");
  return only;
}

}  // namespace

// Looks at the disk on each call, so the answer changes when the override file appears or goes
// away.
std::string get_mdm_path() { return mdm_override_file_exists().value_or(paths::mdm_path()); }

std::optional<std::string> mdm_override_file_exists() {
  std::string path = paths::mdm_path_override();
  std::error_code ignored;
  // exists() follows links, so a link without a target counts as absent and the installed path is
  // used.
  return std::filesystem::exists(path, ignored) ? std::optional(std::move(path)) : std::nullopt;
}

bool mdm_file_exists() {
  std::error_code ignored;
  // Just not_found counts as missing. If status() fails for another reason, such as denied access,
  // the type is a different one and the file is taken to exist.
  return std::filesystem::status(get_mdm_path(), ignored).type() !=
         std::filesystem::file_type::not_found;
}

// The first format that matches decides. Bytes that do not parse, or a list with an element that
// is not a dictionary, pass through the tests below and end as invalid_data.
error::Result<std::vector<LocalPolicySettings>> get_unique_mdm_configs(
    std::span<const std::uint8_t> file) {
  auto list = plist::parse(file);
  if (list) {
    if (auto configurations = as_configurations(*list)) return from_array(**configurations);
  }
  LOG_INFO("Did not detect plist format when parsing the MDM file");
  LOG_INFO("Attempting to parse the MDM file as extended configuration instead");

  if (const plist::Dictionary* top = list ? list->as_dictionary() : nullptr) {
    // The key alone commits to this format: if its value is not a list of dictionaries, that is an
    // error and the file is not tried as a single configuration.
    if (const plist::Value* configs = top->find("configs")) return from_extended(*top, *configs);
    LOG_INFO("The `configs` key is missing from the MDM file");
    return from_single(*top);
  }
  LOG_INFO("Did not detect extended format when parsing MDM config");
  std::string fault = list ? "neither a dictionary nor an array of them" : list.error().to_text();
  LOG_ERROR("plist error when reading single-config MDM file").with("e", fault);
  return invalid("Found one single configuration, but it appears invalid. Error: " + fault);
}

// Takes the vector by value so that the chosen configuration can be moved out of it.
error::Result<LocalPolicySettings> load_local_policy(
    std::vector<LocalPolicySettings> configurations, const std::optional<settings::Config>& name) {
  for (LocalPolicySettings& configuration : configurations) {
    if (!name || configuration.config_name == name) return std::move(configuration);
  }
  // Without a name the loop returns the first element, so the error below it means that the vector
  // was empty.
  if (name) {
    return fail(error::IoKind::not_found,
                "A configuration with the given name, " + name->to_text() + ", was not found");
  }
  return fail(error::IoKind::not_found,
              "No valid configuration was found in the MDM file. It is most likely that none of "
              "the available configurations have the required `display_name` key-value pair.");
}

std::vector<std::pair<settings::Config, settings::Organization>> enumerate_mdm_configs(
    const std::vector<LocalPolicySettings>& configurations) {
  std::vector<std::pair<settings::Config, settings::Organization>> offered;
  for (const LocalPolicySettings& each : configurations) {
    // Both are needed: a configuration without an organisation can still be loaded by name, but is
    // not offered.
    if (each.config_name && each.organization) {
      offered.emplace_back(*each.config_name, *each.organization);
    }
  }
  return offered;
}

}  // namespace managed_policy

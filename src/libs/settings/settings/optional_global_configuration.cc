/*
 * Expands the settings table once for each job: merging layers, listing what a layer sets and
 * describing the record for reading. merge() and fields() ask the same counts() about every value,
 * so the names that are listed match what a merge would take, apart from settings for which the
 * table gives no field name.
 */
#include "settings/optional_global_configuration.h"

#include "record/describe.h"

namespace settings {
namespace {

template <class T>
bool counts(const std::optional<T>& value) {
  return value.has_value();
}

// Overload resolution prefers this non-template to the template above. An end that has passed is
// treated like an unset one, so it can't displace the time of a weaker layer.
bool counts(const std::optional<FutureSystemTime>& until) { return until && until->enabled(); }

}  // namespace

OptionalGlobalConfiguration::OptionalGlobalConfiguration() = default;
OptionalGlobalConfiguration::OptionalGlobalConfiguration(const OptionalGlobalConfiguration&) =
    default;
OptionalGlobalConfiguration::OptionalGlobalConfiguration(OptionalGlobalConfiguration&&) noexcept =
    default;
OptionalGlobalConfiguration& OptionalGlobalConfiguration::operator=(
    const OptionalGlobalConfiguration&) = default;
OptionalGlobalConfiguration& OptionalGlobalConfiguration::operator=(
    OptionalGlobalConfiguration&&) noexcept = default;
OptionalGlobalConfiguration::~OptionalGlobalConfiguration() = default;

void OptionalGlobalConfiguration::merge(const OptionalGlobalConfiguration& stronger) {
// A stronger layer can replace a value but not clear it, since an unset one leaves what is here.
#define SETTING(type, key, ...) \
  if (counts(stronger.key)) key = stronger.key;
#include "settings/table.inc"
}

std::vector<FieldName> OptionalGlobalConfiguration::fields() const {
  std::vector<FieldName> names;
#define RECORDED(key, name, number) \
  if (counts(key)) names.push_back(FieldName::name);
// Rows that end after `effect` expand to nothing, so such a setting is merged but not listed.
#define SETTING(type, key, unset, effect, ...) __VA_OPT__(RECORDED(key, __VA_ARGS__))
#include "settings/table.inc"
#undef RECORDED
  return names;
}

DESCRIBE_RECORD(OptionalGlobalConfiguration) {
#define SETTING(type, key, ...) record.field(#key, key);
#include "settings/table.inc"

  record[fallback_domains].or_from(fallback_domains_from_suffixes);
  // Both keys fill one member, so a document that has both is rejected for a duplicate field.
  record[override_api_endpoint].also("override_qz_api");
  record[override_vayl_endpoint].also("override_endpoint");
  record[dns_policy].key("dns");

  // Set by other layers than the built-in one, which alone is read.
  record[unpause_time].without_key();
  record[lan_access_time].without_key();
  record[version_config].without_key();
  record[allow_managed_deployments].without_key();
}

}  // namespace settings

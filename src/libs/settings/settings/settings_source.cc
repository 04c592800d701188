#include "settings/settings_source.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_ENUMERATION(SettingsSource) {
  enumeration.value<SettingsSource::Derived>("derived", "derived");
  enumeration.value<SettingsSource::NetworkPolicy>("network_policy", "network policy");
  enumeration.value<SettingsSource::LocalPolicy>("local_policy", "local policy");
  enumeration.value<SettingsSource::ConsumerOverrides>("consumer_overrides", "consumer overrides");
  enumeration.value<SettingsSource::UserSet>("user_set", "user set");
  enumeration.value<SettingsSource::Default>("default", "default");
  enumeration.value<SettingsSource::RegistrationDefaults>("registration_defaults", "reg defaults");
  enumeration.value<SettingsSource::ApiDefaults>("api_defaults", "api defaults");
  enumeration.value<SettingsSource::Override>("override", "override");
  enumeration.value<SettingsSource::NetworkDefaults>("network_defaults", "network defaults");
  enumeration.value<SettingsSource::NotSet>("not_set", "not set");
}

}  // namespace settings

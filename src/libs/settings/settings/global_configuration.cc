#include "settings/global_configuration.h"

#include <concepts>

#include "record/describe.h"
#include "settings/optional_global_configuration.h"
#include "url/passwords.h"

namespace settings {
namespace {

template <class T>
void take(T& setting, std::optional<T>& layers) {
  if (layers) setting = *std::move(layers);
}

template <class T>
void take(std::optional<T>& setting, std::optional<T>& layers) {
  setting = std::move(layers);
}

secret::Text redacted(const secret::Text&) { return secret::Text("REDACTED"); }
VaylConnectorTokenParam redacted(const VaylConnectorTokenParam& token) { return token.redacted(); }
ExternalEmergencyDisconnectConfiguration redacted(
    const ExternalEmergencyDisconnectConfiguration& signal) {
  auto shown = signal;
  const auto url = url::IpUrl::from_text(url::without_passwords(signal.signal_url.to_text()));
  shown.signal_url = url.value_or(url::IpUrl());
  return shown;
}

template <class T>
T as_read(T value) {
  return value;
}

template <class T>
void add_setting(record::FieldList& record, std::string_view key, const T& setting) {
  record.field(key, setting);
}

// A setting that holds a secret is written without it.
template <class T>
  requires requires(const T& secret) {
    { redacted(secret) } -> std::same_as<T>;
  }
void add_setting(record::FieldList& record, std::string_view key, const std::optional<T>& setting) {
  T (*without_secret)(const T&) = redacted;
  record.field(key, setting).as(without_secret, as_read<T>);
}

}  // namespace

GlobalConfiguration::GlobalConfiguration() {
#define LAYER_ONLY(...)
#define SETTING(type, key, unset, ...) key = unset;
#include "settings/table.inc"
}

GlobalConfiguration::GlobalConfiguration(const GlobalConfiguration&) = default;
GlobalConfiguration::GlobalConfiguration(GlobalConfiguration&&) noexcept = default;
GlobalConfiguration& GlobalConfiguration::operator=(const GlobalConfiguration&) = default;
GlobalConfiguration& GlobalConfiguration::operator=(GlobalConfiguration&&) noexcept = default;
GlobalConfiguration::~GlobalConfiguration() = default;

GlobalConfiguration GlobalConfiguration::from(OptionalGlobalConfiguration merged) {
  GlobalConfiguration configuration;
#define LAYER_ONLY(...)
#define SETTING(type, key, ...) take(configuration.key, merged.key);
#include "settings/table.inc"

  // Settings that depend on others, or not on the layers.
  OperationMode& mode = configuration.operation_mode;
  if (mode == OperationMode::VaylProxy && !mode.proxy_port()) {
    mode = OperationMode::vayl_proxy(merged.proxy_port.value_or(0));
  }
  if (configuration.allow_managed_deployments) configuration.allow_updates = false;
  if (configuration.non_primary_dns == true) configuration.disable_auto_fallback = true;
  if (configuration.organization) configuration.android_app_denylist.clear();
  configuration.service_recovery_task_enabled = false;
  return configuration;
}

DESCRIBE_RECORD(GlobalConfiguration) {
#define LAYER_ONLY(...)
#define SETTING(type, key, ...) add_setting(record, #key, key);
#include "settings/table.inc"

  // Settings that are not simply written under their names.
  record[lan_access_time].without_key();
  record[lan_allow_settings].flattened();
  record[pkix_config].omit_unset();
  record[dns_policy].key("dns");
}

}  // namespace settings

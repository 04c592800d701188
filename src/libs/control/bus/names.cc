#include "bus/names.h"

#include <iterator>
#include <utility>

namespace bus {
namespace {

using enum ActorName;

struct Addressed {
  std::string_view text;
  ActorName target;
};

// Each in the order of its enumeration.

constexpr std::string_view actors[] = {
    "connectivity",
    "watchdog",
    "statistics",
    "alternate_network",
    "remote_dex_command",
    "device_state",
    "root_ca",
    "configuration",
    "emergency_disconnect",
    "enrollment_reminder",
    "reauth",
    "registration_verifier",
    "network_monitor",
    "network_extension",
    "notification",
    "api",
    "crash_reporting",
    "dex_tests",
    "dynamic_timeouts",
    "tpm_storage",
    "managed_deployment",
    "snapshot",
    "ztna",
    "mesh_dns",
    "ipc",
    "tpm_cert_renewal",
    "connection",
    "debugging",
    "uninstall_protection",
    "service_recovery",
    "structured_log",
    "global_acceleration",
};
static_assert(std::size(actors) == std::to_underlying(GlobalAcceleration) + 1);

constexpr std::string_view updates[] = {
    "registration",
    "network_info_changed",
    "power_status_changed",
    "alternate_network",
    "settings_changed",
    "emergency_disconnect",
    "api_notification",
    "status_changed",
    "masque_tunnel_stats_updated",
    "network_health_changed",
    "connection_in_progress",
    "pull_config_notification",
    "reauth_gf_notification",
    "vnet_changed",
    "admin_override_changed",
    "user_session_changed",
    "package_update_state_changed",
};
static_assert(std::size(updates) ==
              std::to_underlying(ActorUpdateName::PackageUpdateStateChanged) + 1);

constexpr Addressed commands[] = {
    {"watchdog", Watchdog},
    {"remote_dex_command", RemoteDexCommand},
    {"configuration", Configuration},
    {"stats", Statistics},
    {"registration_verifier", RegistrationVerifier},
    {"network_monitor_command", NetworkMonitor},
    {"network_extension", NetworkExtension},
    {"api_request", Api},
    {"dynamic_timeouts", DynamicTimeouts},
    {"tpm_storage", TpmStorage},
    {"snapshot", Snapshot},
    {"ipc", Ipc},
    {"connection", Connection},
};
static_assert(std::size(commands) == std::to_underlying(ActorCommand::Connection) + 1);

constexpr Addressed requests[] = {
    {"watchdog_tick", Watchdog},
    {"connection_actor_health", Connection},
    {"get_network_info", Connectivity},
    {"get_alternate_network", AlternateNetwork},
    {"get_daemon_status", Connection},
    {"graceful_connection_shutdown", Connection},
    {"get_package_update_in_progress", ManagedDeployment},
    {"get_vayl_connection_info", Connection},
    {"get_vayl_stats", Connection},
    {"get_vayl_dns_stats", Connection},
    {"get_tunnel_routes", Connection},
    {"get_default_dns_fallbacks", Connection},
    {"get_vayl_metal_info", Connection},
    {"get_power_state", Connectivity},
    {"get_local_area_network", Connectivity},
    {"get_statistics_snapshot", Statistics},
    {"get_histogram_snapshot", Statistics},
    {"get_speed_test_result", RemoteDexCommand},
    {"get_in_flight_api_requests", Api},
    {"get_uninstall_protection_status", UninstallProtection},
    {"unlock_uninstall_protection", UninstallProtection},
    {"open_managed_deployment_grace_window", UninstallProtection},
    {"close_managed_deployment_grace_window", UninstallProtection},
    {"flush_structured_logs", StructuredLog},
    {"config", Configuration},
    {"debugging", Debugging},
    {"start_sso_token", Reauth},
    {"report_sso_token", Reauth},
    {"get_dex_test_results", DexTests},
    {"get_system_load", DeviceState},
    {"delete_all_tpm_keys", TpmStorage},
    {"upgrade_tpm_key", TpmStorage},
    {"cancel_in_flight_requests", Api},
    {"list_targets", Ztna},
    {"mesh_dns", MeshDns},
    {"update_network_extension_settings", NetworkExtension},
    {"flush_network_extension_qlog", NetworkExtension},
    {"reconnect", Connection},
    {"reconnect_fresh_metal", Connection},
    {"flush_connection_log", Connection},
    {"enable_frequent_connection_stats", Connection},
    {"disable_frequent_connection_stats", Connection},
};
static_assert(std::size(requests) ==
              std::to_underlying(ActorRequest::DisableFrequentConnectionStats) + 1);

}  // namespace

std::string_view to_text(ActorName name) { return actors[std::to_underlying(name)]; }
std::string_view to_text(ActorUpdateName kind) { return updates[std::to_underlying(kind)]; }
std::string_view to_text(ActorCommand kind) { return commands[std::to_underlying(kind)].text; }
std::string_view to_text(ActorRequest kind) { return requests[std::to_underlying(kind)].text; }

ActorName target_of(ActorCommand kind) { return commands[std::to_underlying(kind)].target; }
ActorName target_of(ActorRequest kind) { return requests[std::to_underlying(kind)].target; }

}  // namespace bus

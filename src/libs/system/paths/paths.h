// The directories and files of this system. Whoever needs one asks here instead of building a path.
//
// All paths are resolved (see platform/paths.h): any function of the operating system takes them.
// Show platform::unresolve(path) to people. Only the two create_ functions touch the file system.

#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/result.h"

namespace paths {

// The data directory.
std::string app_data_path();
platform::Result<> create_data_dir();  // with its parents; one that exists is fine

// The log directory: LOGS_DIRECTORY where the environment has it, else the data directory. Asked
// anew by each of the functions below.
std::string app_log_dir();
std::string app_log_path();
std::string app_dynamic_log_path();
std::string app_boring_path();  // of the TLS library
std::string app_dex_log_path();
std::string app_dns_log_path();
std::string app_dns_stats_path();
std::string app_taskdump_log_path();
std::string route_change_log_path();
std::string app_connection_stats_path();
std::string app_captive_portal_log_path();
std::string app_network_health_stats_path();
std::string updater_log_path();
std::string snapshots_collection_log_path();  // always in the data directory

// Every log file that may exist, rolled ones too, under its name in a diagnostics archive:
// "daemon.log", "daemon.1.log" to "daemon.3.log".
std::map<std::string, std::string> all_app_log_paths();

// The root certificates that the installation comes with.
std::string builtin_roots_path();

// Diagnostics.
std::string vayl_diag_partials_dir();
std::string privileged_archive_path(std::uint32_t process);  // what root collects for a client
std::string diagnostics_bundle_path(std::uint32_t process);
std::string snapshots_dir();
std::string crash_reports_path();

// State and settings.
std::string daemon_lock_path();  // held by the daemon that runs
std::string vayl_db_path();
std::string reg_cache_path();
std::string handshake_times_path();
std::string system_reg_config_path();
std::string app_settings_path();
std::string settings_reserve_path();
std::string consumer_specific_settings_path();
std::string final_overrides_settings_path();
std::string emergency_disconnect_file_path();

// The administrator's policy: the file that comes first, and the one that managed Macs have.
std::string mdm_path_override();
std::string mdm_path();

// Captures.
std::string traceroutes_path();
std::string packet_capture_path();
std::string connectivity_checks_path();
std::string qlog_path();
platform::Result<std::string> create_qlog_dir();  // the path, when it exists
std::string always_on_qlog_buffer_path();

// The updater.
std::string updater_data_dir();
std::string updater_request_sentinel_path();
std::string updater_status_sentinel_path();
std::string updater_packages_dir();
std::string updater_installer_logs_dir();

}  // namespace paths

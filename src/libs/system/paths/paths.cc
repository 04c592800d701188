/*
 * Builds all paths from a few roots: the data directory, the log directory that the environment
 * may move, and two fixed files outside them, the root certificates and the managed policy. The
 * small helpers append names to a root that has been through platform::resolve() where that is
 * needed, so the functions below them don't call it again. Nothing is cached: each call builds a
 * new string, and a change of LOGS_DIRECTORY shows in the next one.
 */
#include "paths/paths.h"

#include <cstdlib>
#include <filesystem>

#include "error/try.h"
#include "platform/paths.h"
#include "text/utf8.h"

namespace paths {

namespace {

// Puts a slash between the parts only where one is needed: "logs" and "logs/" both give "logs/a"
// for "a". An empty base gives "a" and not "/a", so that an empty log directory stays relative
// instead of becoming the root directory.
std::string join(std::string base, std::string_view name) {
  if (!base.empty() && !base.ends_with('/')) base += '/';
  return base += name;
}

// These helpers call functions that are defined further down; the declarations in the header make
// that possible.
std::string in_data(std::string_view name) { return join(app_data_path(), name); }
std::string in_logs(std::string_view name) { return join(app_log_dir(), name); }
std::string in_traces(std::string_view name) { return join(in_data("traces"), name); }
std::string in_updater(std::string_view name) { return join(updater_data_dir(), name); }

// Uses the overload that reports through an error code, so a failure of the file system comes back
// as a value and not as an exception. The returned bool is ignored because it is also false for a
// directory that was there already.
platform::Result<> create_directories(const std::string& path) {
  std::error_code failure;
  std::filesystem::create_directories(path, failure);
  if (failure) return std::unexpected(failure);
  return {};
}

}  // namespace

std::string app_data_path() { return platform::resolve("/Library/Application Support/Quorvane"); }
platform::Result<> create_data_dir() { return create_directories(app_data_path()); }

// An empty value counts: the log files are then named relative to the working directory.
std::string app_log_dir() {
  const char* chosen = std::getenv("LOGS_DIRECTORY");
  // The null check has to come first, as getenv() gives null for an unset variable. A value that
  // isn't UTF-8 is treated as if it were unset.
  return chosen && text::is_utf8(chosen) ? platform::resolve(chosen) : app_data_path();
}
std::string app_log_path() { return in_logs("qzvayl_service_log.txt"); }
std::string app_dynamic_log_path() { return in_logs("qzvayl_service_dynamic_log.txt"); }
std::string app_boring_path() { return in_logs("qzvayl_service_boring.txt"); }
std::string app_dex_log_path() { return in_logs("qzvayl_service_dex.txt"); }
std::string app_dns_log_path() { return in_logs("qzvayl_daemon_dns.txt"); }
std::string app_dns_stats_path() { return in_logs("qzvayl_service_dns_stats.txt"); }
std::string app_taskdump_log_path() { return in_logs("qzvayl_service_taskdump.txt"); }
std::string route_change_log_path() { return in_logs("qzvayl_route_change_log.txt"); }
std::string app_connection_stats_path() { return in_logs("qzvayl_service_connection_stats.txt"); }
std::string app_captive_portal_log_path() { return in_logs("qzvayl_service_captive_portal.txt"); }
std::string app_network_health_stats_path() {
  return in_logs("qzvayl_service_network_health_stats.txt");
}
std::string updater_log_path() { return in_logs("qzvayl_updater_log.txt"); }
std::string snapshots_collection_log_path() { return in_data("qzvayl_snapshots_collection.txt"); }

std::map<std::string, std::string> all_app_log_paths() {
  // The names have no ".log" yet, because the number of a rolled file goes in front of it in the
  // archive but at the very end on disk: "daemon.1.log" stands for "qzvayl_service_log.txt.1".
  const std::pair<std::string, std::string> rolling[] = {
      {"connection_stats", app_connection_stats_path()},
      {"dns_stats", app_dns_stats_path()},
      {"glissade", app_boring_path()},
      {"daemon", app_log_path()},
      {"daemon_dns", app_dns_log_path()},
      {"dex", app_dex_log_path()},
      {"taskdump", app_taskdump_log_path()},
      {"tamper-protection", in_logs("qzvayl_service_tamper_protection.txt")},
      {"dynamic", app_dynamic_log_path()},
      {"snapshots-collection", snapshots_collection_log_path()},
      {"captive-portal", app_captive_portal_log_path()},
      {"network-health-stats", app_network_health_stats_path()},
      {"route-change", route_change_log_path()},
  };
  // The updater's log is entered apart from the table, so it gets no numbered entries.
  std::map<std::string, std::string> all = {{"updater.log", updater_log_path()}};
  for (const auto& [name, path] : rolling) {
    all[name + ".log"] = path;
    // Each of the 13 names in the table gets four entries, which makes 53 with the updater's. The
    // disk isn't asked, so a caller must expect that some of the files are missing.
    for (auto number : {".1", ".2", ".3"}) all[name + number + ".log"] = path + number;
  }
  return all;
}

std::string builtin_roots_path() {
  return platform::resolve("/Applications/Quorvane Vayl.app/Contents/Resources/roots.pem");
}

// Lies in the log directory and not in the data directory, so LOGS_DIRECTORY moves the archives
// too.
std::string vayl_diag_partials_dir() { return in_logs("vayl-diag-partials"); }
// The process number keeps the archives of several clients apart. For process 7 this is "7.zip",
// and the bundle beside it is "7-bundle.zip", so the two never collide.
std::string privileged_archive_path(std::uint32_t process) {
  return join(vayl_diag_partials_dir(), std::to_string(process) + ".zip");
}
std::string diagnostics_bundle_path(std::uint32_t process) {
  return join(vayl_diag_partials_dir(), std::to_string(process) + "-bundle.zip");
}
std::string snapshots_dir() { return in_data("snapshots"); }
std::string crash_reports_path() { return in_data("crash_reports"); }

std::string daemon_lock_path() { return in_data("vayl-svc.lock"); }
std::string vayl_db_path() { return in_data("vayl.db"); }
std::string reg_cache_path() { return in_data("reg_mdm_orgs.json"); }
std::string handshake_times_path() { return in_data("handshake-times.json"); }
std::string system_reg_config_path() { return in_data("conf.json"); }
std::string app_settings_path() { return in_data("settings.json"); }
std::string settings_reserve_path() { return in_data(".reserve"); }
std::string consumer_specific_settings_path() { return in_data("consumer-settings.json"); }
std::string final_overrides_settings_path() { return in_data("final-overrides-settings.json"); }
std::string emergency_disconnect_file_path() { return in_data("emergency_disconnect.json"); }

std::string mdm_path_override() { return in_data("mdm.xml"); }
std::string mdm_path() {
  return platform::resolve("/Library/Managed Preferences/com.quorvane.vayl.plist");
}

std::string traceroutes_path() { return in_traces("traceroutes"); }
std::string packet_capture_path() { return in_traces("packet_captures"); }
std::string connectivity_checks_path() { return in_traces("connectivity"); }
std::string qlog_path() { return in_traces("qlogs"); }
// The path is handed out only after the directory has been made, along with "traces" and the data
// directory above it. A failure is passed on instead.
platform::Result<std::string> create_qlog_dir() {
  auto path = qlog_path();
  TRY(create_directories(path));
  return path;
}
// One level below the qlog directory: create_qlog_dir() makes its parent, but not this entry
// itself.
std::string always_on_qlog_buffer_path() { return join(qlog_path(), "always-on-qlog-buffer"); }

std::string updater_data_dir() { return in_data("updater"); }
std::string updater_request_sentinel_path() { return in_updater(".sentinel-request"); }
std::string updater_status_sentinel_path() { return in_updater(".sentinel-status"); }
std::string updater_packages_dir() { return in_updater("packages"); }
std::string updater_installer_logs_dir() { return in_updater("installer-logs"); }

}  // namespace paths

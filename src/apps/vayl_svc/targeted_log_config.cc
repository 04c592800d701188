/*
 * Builds the table that sends each topic of the log to a file of its own: a layer pairs a target
 * with a path, and its flags choose how the lines look and who may read them. A new topic needs
 * one more layer here.
 */
#include "vayl_svc/targeted_log_config.h"

#include "paths/paths.h"

namespace vayl_svc {

logger::DaemonLogLayerConfig targeted_log_config() {
  logger::DaemonLogLayerConfig config;
  config.add_targeted_layer({.path = paths::app_boring_path(), .target = "glissade"});
  // The only layer that asks for JSON.
  config.add_targeted_layer({.path = paths::app_connection_stats_path(),
                             .target = "vayl-connection-stats",
                             .shows_level = false,
                             .json = true});
  config.add_targeted_layer(
      {.path = paths::app_dns_stats_path(), .target = "vayl-dns-stats", .shows_level = false});
  // Nobody else may learn which names the users of a Mac ask for.
  config.add_targeted_layer({.path = paths::app_dns_log_path(),
                             .target = "dns_log",
                             .shows_level = false,
                             .is_private = true});
  config.add_targeted_layer({.path = paths::app_dex_log_path(), .target = "dex"});
  config.add_targeted_layer({.path = paths::app_taskdump_log_path(), .target = "task-dump"});
  config.add_targeted_layer(
      {.path = paths::snapshots_collection_log_path(), .target = "snapshots-collection"});
  // C++ wants designators in the order of the struct's fields, so the level has to stand before
  // the path.
  config.add_targeted_layer({.main_log_level = events::Level::debug,
                             .path = paths::app_captive_portal_log_path(),
                             .target = "captive_portal"});
  config.add_targeted_layer({.path = paths::app_network_health_stats_path(),
                             .target = "vayl-network-health-stats",
                             .shows_level = false});
  config.add_targeted_layer({.path = paths::route_change_log_path(), .target = "route-change"});
  return config;
}

}  // namespace vayl_svc

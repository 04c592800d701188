// Topics: parts of the event stream with a file of their own.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "logger/filter.h"
#include "logger/rolling_file.h"

namespace logger {

// An event belongs to a topic when its target, or that of the innermost span around it, begins with
// the topic's.
struct DaemonTargetedLogLayer {
  LevelFilter main_log_level;                // what also reaches the main log
  LevelFilter level = events::Level::debug;  // what reaches the topic's file
  std::string path;
  std::string_view target;  // a literal
  RollingLimits limits = {};
  bool shows_level = true;
  bool json = false;
  bool is_private = false;  // for root alone, and so never in the dynamic log
};

class DaemonLogLayerConfig {
 public:
  // 24 at most.
  void add_targeted_layer(DaemonTargetedLogLayer layer) { layers_.push_back(std::move(layer)); }
  const std::vector<DaemonTargetedLogLayer>& layers() const { return layers_; }

 private:
  std::vector<DaemonTargetedLogLayer> layers_;
};

}  // namespace logger

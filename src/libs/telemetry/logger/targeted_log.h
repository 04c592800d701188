// Topics: parts of the event stream with a file of their own.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "logger/filter.h"
#include "logger/rolling_file.h"
#include "timing/date_time.h"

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
  // Tells what the users of the Mac do. The topic's file is for root alone, no other file and no
  // crash report has its events, and there are none before log_private_topics_until().
  bool is_private = false;
};

// Private topics are logged until this time, and not at all when there is none. From any thread.
void log_private_topics_until(std::optional<timing::WallTime> end);

class DaemonLogLayerConfig {
 public:
  // 24 at most.
  void add_targeted_layer(DaemonTargetedLogLayer layer) { layers_.push_back(std::move(layer)); }
  const std::vector<DaemonTargetedLogLayer>& layers() const { return layers_; }

 private:
  std::vector<DaemonTargetedLogLayer> layers_;
};

}  // namespace logger

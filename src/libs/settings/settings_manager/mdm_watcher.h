#pragma once

#include <memory>
#include <optional>
#include <string>

#include "async/channel.h"
#include "async/notify.h"
#include "async/spawn.h"
#include "async/watch.h"
#include "error/error.h"
#include "fs/file_watcher.h"
#include "settings/receivers.h"
#include "settings_manager/layer_update.h"
#include "settings_manager/mdm_config.h"

namespace settings_manager {

// Keeps the layer of the local policy, and the list of offered configurations, equal to the managed
// policy file. There are two such files; the one in the data directory takes precedence while it
// exists.
//
// A changed file is read when it has not changed for a while. A file that cannot be read keeps its
// effect a little longer, because it may be about to be replaced.
class MdmWatcher {
 public:
  // Where the watcher publishes what it has read, and what it follows.
  struct Channels {
    std::weak_ptr<const async::Sender<LayerUpdateTransaction>> layers;
    std::shared_ptr<async::WatchSender<MdmConfigs>> mdm_configs;
    async::WatchReceiver<std::optional<MdmConfig>> current_config;
    settings::ConfigurationReceiver configuration;
  };

  // `file` watches `path`, from before it was read for the first time.
  MdmWatcher(std::string path, fs::FileWatcher file, Channels channels);

  // Notify this to have the file read immediately. If it was removed, it loses its effect
  // immediately as well.
  const std::shared_ptr<async::Notify>& refresh() const { return refresh_; }

 private:
  std::shared_ptr<async::Notify> refresh_ = std::make_shared<async::Notify>();
  async::TaskHandle<> task_;
};

}  // namespace settings_manager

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

// Keeps the layer of the local policy, and the list of the configurations that are offered, as one
// of the two managed policy files has them. While the one in the data directory exists, the other
// does not count.
//
// A file that changes is read when it has been quiet for a while. One that cannot be read loses its
// effect only after a further while: it may be on its way back.
class MdmWatcher {
 public:
  struct Surroundings {
    std::weak_ptr<const async::Sender<LayerUpdateTransaction>> layers;
    std::shared_ptr<async::WatchSender<MdmConfigs>> mdm_configs;
    async::WatchReceiver<std::optional<MdmConfig>> current_config;
    settings::ConfigurationReceiver configuration;
  };

  // `file` watches `path`, from before it was read for the first time.
  MdmWatcher(std::string path, fs::FileWatcher file, Surroundings surroundings);

  // Has the file read at once; one that cannot be read then loses its effect at once, too.
  const std::shared_ptr<async::Notify>& refresh() const { return refresh_; }

 private:
  std::shared_ptr<async::Notify> refresh_ = std::make_shared<async::Notify>();
  async::TaskHandle<> task_;
};

}  // namespace settings_manager

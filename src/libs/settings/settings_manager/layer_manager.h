#pragma once

#include <memory>
#include <optional>

#include "async/channel.h"
#include "async/continuous_time.h"
#include "async/time.h"
#include "async/watch.h"
#include "settings/receivers.h"
#include "settings_manager/config_holder.h"
#include "settings_manager/layer_update.h"
#include "settings_manager/mdm_config.h"
#include "settings_manager/mdm_watcher.h"

namespace settings_manager {

// Owns the layers of the settings. Its task, run(), makes all changes, one after the other: it
// changes a layer, writes the layer's file, merges, publishes what has changed and then answers.
// A file that cannot be written is tried again every few seconds, so that a full disk loses nothing
// but the time that it was full.
//
// The task runs until the last sender is dropped, and still makes the changes sent before that.
// Its own timers for overrides and its watchers of the managed policy do not keep it running.
class LayerManager {
 public:
  // Reads the layers' files. `selected` is the managed configuration to begin with.
  static async::Task<std::unique_ptr<LayerManager>> load(std::optional<MdmConfig> selected);

  LayerSender take_sender() { return std::move(sender_); }
  settings::ConfigurationReceiver subscribe() const { return configuration_.subscribe(); }
  settings::SourcesReceiver sources() const { return sources_.subscribe(); }
  async::WatchReceiver<MdmConfigs> mdm_configs() const { return mdm_configs_->subscribe(); }
  async::WatchReceiver<std::optional<async::ContinuousInstant>> subscribe_to_admin_override_until()
      const {
    return admin_override_until_.subscribe();
  }
  // The watchers that could be started.
  std::vector<std::shared_ptr<async::Notify>> refresh_mdm() const;

  async::Task<> run();

 private:
  LayerManager(ConfigHolder layers, MdmConfigs offered, std::optional<MdmConfig> selected,
               async::Channel<LayerUpdateTransaction> updates);

  void follow(std::string path, fs::FileWatcher file);
  async::Task<std::optional<LayerUpdateTransaction>> next();
  async::Task<std::optional<LayerUpdateTransaction>> next_update();
  async::Task<> store_layers(ConfigHolder::Change change);
  async::Task<> merge();
  void publish();
  void publish_current_config(const settings::GlobalConfiguration& configuration);

  ConfigHolder layers_;
  ConfigHolder::Change unwritten_;  // whose files are older than the layers
  async::Instant next_attempt_to_write_ = async::never;
  bool is_mode_override_over_ = false;

  async::WatchSender<settings::SharedConfiguration> configuration_;
  async::WatchSender<settings::Sources> sources_;
  async::WatchSender<std::optional<MdmConfig>> current_config_;
  async::WatchSender<std::optional<async::ContinuousInstant>> admin_override_until_;
  std::shared_ptr<async::WatchSender<MdmConfigs>> mdm_configs_;

  LayerSender sender_;  // until it is taken
  async::Receiver<LayerUpdateTransaction> updates_;
  std::vector<MdmWatcher> watchers_;
};

}  // namespace settings_manager

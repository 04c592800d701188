#include "settings_manager/mdm_watcher.h"

#include <algorithm>

#include "async/blocking.h"
#include "async/select.h"
#include "async/time.h"
#include "events/log.h"
#include "fs/async.h"
#include "managed_policy/policy_file.h"
#include "paths/paths.h"
#include "record/describe.h"
#include "settings/global_configuration.h"
#include "settings_manager/local_policy.h"

namespace settings_manager {
namespace {

using async::Instant;
using managed_policy::LocalPolicySettings;
using std::chrono::seconds;

struct MdmFileDebounce {
  seconds changed = {};      // a file that was changed must be quiet for so long
  seconds unavailable = {};  // one that cannot be read keeps its effect for so long
  RECORD(MdmFileDebounce);

  static MdmFileDebounce from(const settings::GlobalConfiguration& configuration) {
    auto within = [](std::uint64_t value, std::uint64_t least, std::uint64_t most) {
      return seconds(std::clamp(value, least, most));
    };
    return {within(configuration.mdm_file_debounce_secs.value_or(10), 1, 60),
            within(configuration.mdm_file_unavailable_debounce_secs.value_or(20), 0, 300)};
  }
};

DESCRIBE_RECORD(MdmFileDebounce) {
  record.field("changed", changed);
  record.field("unavailable", unavailable);
}

enum class UnavailablePolicy : std::uint8_t { Retain, Clear };
ENUMERATION(UnavailablePolicy);

DESCRIBE_ENUMERATION(UnavailablePolicy) {
  enumeration.value<UnavailablePolicy::Retain>("Retain");
  enumeration.value<UnavailablePolicy::Clear>("Clear");
}

// Publishes what the file offers. If there is a choice, returns the configuration that is in use
// and still offered. When none is in use, as after the file was away, a configuration of the
// organisation in force is chosen. Without a result, the first configuration will be used.
std::optional<settings::Config> check_for_mdm_configs(const MdmWatcher::Channels& channels,
                                                      const MdmConfigs& configs) {
  LOG_INFO("enumerated mdm configs: {}", record::to_debug(configs));
  channels.mdm_configs->send(configs);
  if (configs.size() < 2) return std::nullopt;
  const auto configuration = channels.configuration.value();
  auto chosen = std::ranges::find(configs, channels.current_config.value());
  if (chosen == configs.end() && !configuration->config_name)
    chosen = std::ranges::find(configs, configuration->organization, &MdmConfig::second);
  return chosen == configs.end() ? std::nullopt : std::optional(chosen->first);
}

// The layer that the file asks for; none when the file is unavailable and may come back.
std::optional<update::LocalPolicy> load(const fs::Result<std::vector<std::uint8_t>>& file,
                                        const std::string& path, UnavailablePolicy on_unavailable,
                                        const MdmWatcher::Channels& channels) {
  error::Result<std::vector<LocalPolicySettings>> configurations =
      file ? managed_policy::get_unique_mdm_configs(*file) : std::unexpected(file.error());
  if (!configurations) {
    LOG_WARN("Local policy file is unavailable")
        .with("error", configurations.error())
        .with("on_unavailable", on_unavailable)
        .with("path", path);
    if (on_unavailable == UnavailablePolicy::Retain) return std::nullopt;
    check_for_mdm_configs(channels, {});
    return update::LocalPolicy{};
  }
  auto name =
      check_for_mdm_configs(channels, managed_policy::enumerate_mdm_configs(*configurations));
  auto policy = parse_local_policy(*std::move(configurations), name);
  if (policy) return update::LocalPolicy{*std::move(policy)};
  LOG_WARN("Unable to refresh local policy from file").with("error", policy.error());
  return update::LocalPolicy{};
}

class Follower {
 public:
  Follower(std::string path, fs::FileWatcher file, std::shared_ptr<async::Notify> refresh,
           MdmWatcher::Channels channels)
      : path_(std::move(path)),
        file_(std::move(file)),
        refresh_(std::move(refresh)),
        channels_(std::move(channels)) {}

  async::Task<> run() {
    while (!stopped_) {
      update_debounce();
      co_await async::select(
          on(refresh_->notified(), [this] { return reload(true); }),
          on(channels_.configuration.changed(), [this](bool open) { stopped_ = !open; }),
          on(file_.next_event(), [this] { changed_at_ = async::now(); }),
          on(async::sleep_until(deadline()), [this] { return reload(false); }));
    }
  }

 private:
  void update_debounce() {
    auto configuration = channels_.configuration.value();
    auto debounce = MdmFileDebounce::from(*configuration);
    if (debounce_ == debounce) return;
    debounce_ = debounce;
    LOG_INFO("MDM file debounce")
        .with("path", path_)
        .with("configured",
              record::to_debug(std::pair(configuration->mdm_file_debounce_secs,
                                         configuration->mdm_file_unavailable_debounce_secs)))
        .with("debounce", debounce);
  }

  Instant deadline() const {
    if (changed_at_) return *changed_at_ + debounce_->changed;
    if (unavailable_since_) return *unavailable_since_ + debounce_->unavailable;
    return async::never;
  }

  async::Task<> reload(bool is_forced) {
    // If the file turns out to be unavailable, it has been since then.
    Instant since = unavailable_since_.value_or(changed_at_.value_or(async::now()));
    changed_at_.reset();
    LOG_DEBUG("mdm_path updated").with("mdm_path", path_);

    std::string path = path_;
    if (managed_policy::mdm_override_file_exists()) {
      if (path_ == paths::mdm_path()) {
        LOG_DEBUG("Original MDM file changed while override file active, skipping change action");
        unavailable_since_.reset();
        co_return;
      }
    } else if (path_ == paths::mdm_path_override()) {
      path = paths::mdm_path();
      LOG_DEBUG("mdm_path override file was removed, using original mdm file path")
          .with("mdm_path_process", path);
    }

    auto file = co_await fs::async_::read_nofollow(path, largest_policy_file);
    // Somebody who has removed the file wants that to count at once. Somebody who has mistyped
    // something in it can still correct that.
    const bool was_removed = is_forced && !file && file.error().kind() == error::IoKind::not_found;
    auto on_unavailable = was_removed || async::now() - since >= debounce_->unavailable
                              ? UnavailablePolicy::Clear
                              : UnavailablePolicy::Retain;
    auto update = co_await async::blocking(
        [file = std::move(file), path, on_unavailable, channels = channels_] {
          return load(file, path, on_unavailable, channels);
        });
    if (!update) {
      unavailable_since_ = since;
      co_return;
    }
    unavailable_since_.reset();
    auto layers = channels_.layers.lock();
    if (!layers) co_return;  // the settings are about to end, and this with them
    if (!co_await send_and_await_update(std::move(layers), *std::move(update))) {
      LOG_ERROR("Config updater terminated prematurely");
      stopped_ = true;
    }
  }

  std::string path_;
  fs::FileWatcher file_;
  std::shared_ptr<async::Notify> refresh_;
  MdmWatcher::Channels channels_;

  std::optional<MdmFileDebounce> debounce_;
  std::optional<Instant> changed_at_;         // the file's last event that was not acted upon
  std::optional<Instant> unavailable_since_;  // while it cannot be read and keeps its effect
  bool stopped_ = false;
};

async::Task<> follow(Follower follower) { co_await follower.run(); }

}  // namespace

MdmWatcher::MdmWatcher(std::string path, fs::FileWatcher file, Channels channels)
    : task_(async::spawn(
          "managed policy watcher",
          follow(Follower(std::move(path), std::move(file), refresh_, std::move(channels))))) {}

}  // namespace settings_manager

/*
 * Applies changes to the layers one at a time, stores the layers that have files and publishes the
 * configuration that results. load() reads the layers and starts the watchers of the policy files,
 * which send into the same channel as the other callers. run() then takes a transaction from
 * there, or makes one itself when an override ends, and goes through storing, merging and
 * publishing before it answers. Writes that failed are remembered in unwritten_ and tried again
 * between the changes.
 */
#include "settings_manager/layer_manager.h"

#include <filesystem>

#include "async/select.h"
#include "events/log.h"
#include "events/span.h"
#include "fs/path.h"
#include "managed_policy/policy_file.h"
#include "paths/paths.h"
#include "settings/built_in_defaults.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "settings_manager/layer_file.h"
#include "settings_manager/local_policy.h"
#include "timing/duration.h"

namespace settings_manager {
namespace {

constexpr std::size_t waiting_updates = 8;
constexpr std::chrono::seconds between_attempts_to_write(10);

// Reads nothing but layers.merged, so refresh() must have run since the last change to a layer.
settings::SharedConfiguration effective(const ConfigHolder& layers) {
  return std::make_shared<settings::GlobalConfiguration>(
      settings::GlobalConfiguration::from(layers.merged));
}

// Wakes the subscribers only if there is something new. Answers whether there was.
template <class T>
bool publish_change(async::WatchSender<T>& sender, T value, auto is_equal) {
  // The comparison is passed in because a shared pointer to a new but equal object would otherwise
  // count as a change.
  if (is_equal(sender.value(), value)) return false;
  sender.send(std::move(value));
  return true;
}

struct PolicyFile {
  managed_policy::LocalPolicySettings chosen;
  MdmConfigs offered;
};

// The path is taken by value: it has to outlive the suspension, and log_failure refers to it.
async::Task<PolicyFile> load_policy_file(std::string path, std::optional<settings::Config> name) {
  auto log_failure = [&path](const error::Error& error) {
    LOG_WARN("Unable to read local policy file").with("e", error).with("path", path);
  };
  PolicyFile file;
  auto configurations = co_await read_policy_file(path);
  // There are two levels: an error is logged, while a result without configurations passes
  // silently and leaves both parts of the answer empty.
  if (!configurations) {
    log_failure(configurations.error());
  } else if (*configurations) {
    // Comes before the parsing, which moves the configurations away. What the file offers is thus
    // kept even if the chosen one cannot be parsed.
    file.offered = managed_policy::enumerate_mdm_configs(**configurations);
    auto chosen = parse_local_policy(**std::move(configurations), name);
    if (chosen) {
      file.chosen = *std::move(chosen);
    } else {
      log_failure(chosen.error());
    }
  }
  co_return file;
}

// Whether the change restarts a connection that its user could not simply switch off.
bool restarts_for_others(const settings::GlobalConfiguration& now, ConfigHolder changed) {
  // With neither a lock nor an organisation the user could switch off anyway, so the comparison is
  // spared. `changed` is a copy, since it has to be refreshed to be compared.
  if (!now.switch_locked && !now.organization) return false;
  changed.refresh();
  return settings::requires_restart(now, *effective(changed));
}

// If the user's switch is lost, a device that has a registration connects: that is the safer of the
// two. If the organisation is lost, the version is removed, so that upgrade() takes the
// organisation from the registration.
async::Task<settings::UserOverrides> load_user_overrides() {
  auto loaded = co_await load<settings::UserOverrides>(user_overrides_file);
  // has_lost() is also true for a key that is one character off, such as "organizatiom", as the
  // damage may have hit the name and not the value.
  if (loaded.has_lost("organization")) loaded.layer.version.reset();
  std::error_code ignored;
  if (loaded.has_lost("always_on") &&
      std::filesystem::exists(paths::system_reg_config_path(), ignored)) {
    LOG_WARN("Whether the user wants to be connected is lost with the settings; connecting");
    loaded.layer.always_on = true;
  }
  co_return std::move(loaded.layer);
}

// Does nothing without an organisation. After a reboot its policy file may appear later than this,
// and what its administrators have set must survive until then. `layers` outlives the task.
async::Task<> restrict_to_organization(ConfigHolder* layers) {
  // The order matters: the call on the right already changes the layers and answers whether it
  // did. Files are written only in that case, and merged is then out of date until refresh().
  if (!layers->merged.organization || !layers->restrict_to_organization()) co_return;
  co_await store(user_overrides_file, layers->user_overrides);
  co_await store(consumer_overrides_file, layers->consumer_overrides);
  layers->refresh();
}

}  // namespace

// ---- Construction ----

async::Task<std::unique_ptr<LayerManager>> LayerManager::load(std::optional<MdmConfig> selected) {
  // The policy files are watched before they are read, so that no change is missed.
  auto watch = [](const std::string& path) {
    LOG_DEBUG("Starting local policy file watch").with("parent_path", fs::parent_directory(path));
    return fs::FileWatcher::start(path, fs::FileWatcher::MissingDirectory::await);
  };
  auto preferences = watch(paths::mdm_path());
  auto override = watch(paths::mdm_path_override());
  // Without a watcher the manager still starts and reads the policy once; follow() is then left
  // out for that path.
  if (!preferences) {
    LOG_ERROR("Failed to create local policy watcher")
        .with("err", preferences.error())
        .with("mdm_path", paths::mdm_path());
  }
  if (!override) {
    LOG_ERROR("Failed to create local policy watcher")
        .with("err", override.error())
        .with("mdm_override_path", paths::mdm_path_override());
  }

  ConfigHolder layers;
  layers.defaults = settings::built_in_defaults();
  layers.user_overrides = co_await load_user_overrides();
  layers.consumer_overrides =
      (co_await settings_manager::load<settings::ConsumerOverrides>(consumer_overrides_file)).layer;
  PolicyFile policy = co_await load_policy_file(
      managed_policy::get_mdm_path(), selected ? std::optional(selected->first) : std::nullopt);
  layers.local_policy = std::move(policy.chosen);
  layers.final_overrides =
      (co_await settings_manager::load<FinalOverrides>(final_overrides_file)).layer;
  // restrict_to_organization() looks at merged, which is empty of the loaded layers until this
  // call.
  layers.refresh();
  co_await restrict_to_organization(&layers);

  std::unique_ptr<LayerManager> manager(
      new LayerManager(std::move(layers), std::move(policy.offered), std::move(selected),
                       async::channel<LayerUpdateTransaction>(waiting_updates)));
  // Follows only now, because a watcher needs the sender and the subscriptions of the finished
  // manager.
  if (preferences) manager->follow(paths::mdm_path(), *std::move(preferences));
  if (override) manager->follow(paths::mdm_path_override(), *std::move(override));
  co_return manager;
}

// configuration_ and sources_ are built from layers_, so layers_ has to be declared before them.
// The sender and the offered configurations are shared, since the watchers use them too.
LayerManager::LayerManager(ConfigHolder layers, MdmConfigs offered,
                           std::optional<MdmConfig> selected,
                           async::Channel<LayerUpdateTransaction> updates)
    : layers_(std::move(layers)),
      configuration_(effective(layers_)),
      sources_(layers_.source_map),
      current_config_(std::move(selected)),
      admin_override_until_(std::optional<async::ContinuousInstant>()),
      mdm_configs_(std::make_shared<async::WatchSender<MdmConfigs>>(std::move(offered))),
      sender_(std::make_shared<async::Sender<LayerUpdateTransaction>>(std::move(updates.sender))),
      updates_(std::move(updates.receiver)) {}

void LayerManager::follow(std::string path, fs::FileWatcher file) {
  watchers_.emplace_back(std::move(path), std::move(file),
                         MdmWatcher::Channels{.layers = sender_,
                                              .mdm_configs = mdm_configs_,
                                              .current_config = current_config_.subscribe(),
                                              .configuration = subscribe()});
}

// Gives one notifier for each watcher, in the order of watchers_; a path whose watcher could not
// be started has none.
std::vector<std::shared_ptr<async::Notify>> LayerManager::refresh_mdm() const {
  std::vector<std::shared_ptr<async::Notify>> notifiers;
  for (const MdmWatcher& watcher : watchers_) notifiers.push_back(watcher.refresh());
  return notifiers;
}

// ---- Changes ----

async::Task<> LayerManager::run() {
  SPAN_DEBUG(span, "run");
  while (auto transaction = co_await next()) {
    LOG_DEBUG("LayerManager update: {}", debug_text(transaction->update));
    // The change is made to a copy, so that one refused below leaves layers_ as it was.
    ConfigHolder changed = layers_;
    auto change = changed.apply(std::move(transaction->update));
    // admits_restart() is asked last and so just for a change that would restart the connection. A
    // refused transaction is dropped without an answer.
    if (const auto& limit = transaction->limit;
        limit && restarts_for_others(*configuration_.value(), changed) && !limit->admits_restart())
      continue;
    layers_ = std::move(changed);
    // Stored before it is published and answered, so that a crash after the answer does not take
    // back what the caller was told.
    co_await store_layers(change);

    // An end may pass while other updates are being handled. This removes such overrides before
    // the merge, without waiting for their own transaction.
    layers_.final_overrides.check_timers();
    co_await merge();
    publish();
    // Sent after publish(), so a caller who has the answer already finds the new configuration.
    if (transaction->reply) transaction->reply->send(change.result);
  }
}

async::Task<> LayerManager::store_layers(ConfigHolder::Change change) {
  // These are references to the flags of the files that still have to be written, bound in the
  // order of the fields of Change.
  auto& [_, user, consumer, final] = unwritten_;
  user |= change.user_overrides;
  consumer |= change.consumer_overrides;
  final |= change.final_overrides;
  // A failed write leaves its flag set. If only the user's file fails, the next call, even with an
  // empty change, writes that file alone, with the layer as it is by then.
  if (user) user = !co_await store(user_overrides_file, layers_.user_overrides);
  if (consumer) consumer = !co_await store(consumer_overrides_file, layers_.consumer_overrides);
  if (final) final = !co_await store(final_overrides_file, layers_.final_overrides);
  next_attempt_to_write_ =
      user || consumer || final ? async::after(between_attempts_to_write) : async::never;
}

// None when nobody is left who could send any.
async::Task<std::optional<LayerUpdateTransaction>> LayerManager::next() {
  while (true) {
    // The outer optional is empty when the next attempt to write is due, the inner one when the
    // channel is closed. With nothing left to write the time is async::never, and this just waits
    // for an update.
    auto update = co_await async::timeout_at(next_attempt_to_write_, next_update());
    if (update) co_return *std::move(update);
    co_await store_layers({});
  }
}

async::Task<std::optional<LayerUpdateTransaction>> LayerManager::next_update() {
  // Goes before the updates that wait in the channel. The exchange clears the flag, so the
  // override is removed once; the empty update stands for no override.
  if (std::exchange(is_mode_override_over_, false)) {
    co_return LayerUpdateTransaction{update::OperationModeOverride{}};
  }
  // next_end() is asked anew at each call. A transaction that moves an end brings run() back here,
  // so the old time is no longer waited for.
  co_return co_await async::select(
      on(updates_.receive(),
         [](std::optional<LayerUpdateTransaction> transaction) { return transaction; }),
      on(async::sleep_until(layers_.final_overrides.next_end()), [this] {
        return std::optional(LayerUpdateTransaction{layers_.final_overrides.expired()});
      }));
}

async::Task<> LayerManager::merge() {
  // Both values describe the state before the change, as merged has not been refreshed yet. Read
  // after refresh() they would show no difference.
  auto before = layers_.merged.auto_connect;
  const bool was_locked_on = layers_.is_locked_on();
  layers_.refresh();
  // Each step that alters a layer stores it and refreshes at once, because the next step decides
  // by merged.
  if (layers_.restrict_to_organization()) {
    co_await store_layers({.user_overrides = true, .consumer_overrides = true});
    layers_.refresh();
  }
  // Writes the switch into the user's own layer, so the device stays on when the lock is lifted,
  // even after a restart.
  if (layers_.switch_on_with_lock()) {
    co_await store_layers({.user_overrides = true});
    layers_.refresh();
  }
  // A pause from before the lock would switch the device off as well.
  if (was_locked_on && layers_.merged.switch_locked != true &&
      layers_.final_overrides.admin_override_until.is_none()) {
    layers_.final_overrides.pause(settings::EndTime());
    layers_.refresh();
  }
  auto now = layers_.merged.auto_connect;
  if (now == before) co_return;

  std::optional<std::chrono::nanoseconds> duration;
  // For example, 300 becomes a duration of 300 s, which leaves a pause begun 100 s ago another 200
  // s. Under a lock, or without auto_connect, the duration stays empty and the pause gets no end.
  if (now && layers_.merged.switch_locked != true) {
    duration = timing::duration_of<std::chrono::seconds>(*now);
  }
  layers_.final_overrides.adjust_pause_for_auto_connect_change(duration);
  layers_.refresh();  // with the pause as it is now
}

// While the policy file is away, its last configuration stays the current one, unless another
// organisation comes into force. The file may come back, and must not move the user elsewhere then.
void LayerManager::publish_current_config(const settings::GlobalConfiguration& configuration) {
  const auto& organization = configuration.organization;
  if (configuration.config_name && organization) {
    current_config_.send(MdmConfig(*configuration.config_name, *organization));
  } else if (const auto last = current_config_.value(); last && last->second != organization) {
    current_config_.send(std::nullopt);
  }
}

void LayerManager::publish() {
  auto configuration = effective(layers_);
  publish_current_config(*configuration);

  // Before the configuration: whoever is woken by that finds what belongs to it.
  publish_change(sources_, layers_.source_map, std::equal_to());
  const settings::EndTime& end = layers_.final_overrides.admin_override_until;
  // No override is published as an empty value, so that subscribers can tell it from an end that
  // has an instant.
  publish_change(admin_override_until_, end.is_none() ? std::nullopt : std::optional(end.instant()),
                 std::equal_to());

  // Read before the next statement moves the configuration away.
  bool allows_mode_override = configuration->allow_mode_switch == true;
  bool is_new = publish_change(configuration_, std::move(configuration),
                               [](const auto& a, const auto& b) { return *a == *b; });
  if (is_new && layers_.final_overrides.operation_mode) {
    // Only noted here: next_update() makes a transaction of it, after the current one has been
    // answered.
    is_mode_override_over_ = !allows_mode_override;
  }
}

}  // namespace settings_manager

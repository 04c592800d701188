#include "vayl_svc/settings_log.h"

#include "events/log.h"
#include "settings/configuration_with_sources.h"
#include "settings/queries.h"

namespace vayl_svc {

async::Task<> log_settings(
    async::WatchReceiver<std::shared_ptr<const settings::GlobalConfiguration>> configuration,
    async::WatchReceiver<std::map<settings::FieldName, settings::SettingsSource>> sources) {
  auto current = configuration.latest();
  LOG_INFO("New User Settings");
  do {
    auto before = std::exchange(current, configuration.latest());
    if (before != current) {
      LOG_INFO("User Settings Changed: {}", settings::diff_string(*before, *current));
    }
    LOG_INFO("{}", settings::ConfigurationWithSources{current, sources.value()}.to_text());
  } while (co_await configuration.changed());
}

}  // namespace vayl_svc

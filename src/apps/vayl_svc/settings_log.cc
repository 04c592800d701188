/*
 * Logs the whole configuration once, then after each change the differences and the whole again,
 * until changed() yields false.
 */
#include "vayl_svc/settings_log.h"

#include "events/log.h"
#include "settings/configuration_with_sources.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace vayl_svc {

async::Task<> log_settings(settings::ConfigurationReceiver configuration,
                           settings::SourcesReceiver sources) {
  auto log_listing = [&] {
    auto shown = std::make_shared<const settings::GlobalConfiguration>(
        settings::without_decision_reason(*configuration.value()));
    LOG_INFO("{}", settings::ConfigurationWithSources{std::move(shown), sources.value()});
  };
  auto current = configuration.latest();
  LOG_INFO("New User Settings");
  log_listing();
  while (co_await configuration.changed()) {
    // The exchange returns the configuration that was current and keeps the newest, so each
    // difference starts where the last one ended.
    auto before = std::exchange(current, configuration.latest());
    LOG_INFO("User Settings Changed: {}", settings::diff_string(*before, *current));
    log_listing();
  }
}

}  // namespace vayl_svc

// The privileged daemon.

#include <cstdio>
#include <cstdlib>

#include "async/runtime.h"
#include "async/signals.h"
#include "child_process/nobody.h"
#include "device_info/identity.h"
#include "error/try.h"
#include "events/log.h"
#include "logger/logger.h"
#include "paths/paths.h"
#include "platform/descriptor.h"
#include "settings_manager/settings_manager.h"
#include "vayl_svc/settings_log.h"
#include "vayl_svc/targeted_log_config.h"

namespace {

error::Result<logger::LogGuard> set_up() {
  TRY(paths::create_data_dir(), "failed to create the data directory");
  // Nobody sends filters or uploads records yet, so the other ends of their channels are closed.
  return logger::setup_logger(
      paths::app_log_path(), vayl_svc::targeted_log_config(),
      {.path = paths::app_dynamic_log_path(), .filters = async::channel<std::string>(1).receiver},
      {.uploader = async::channel<json::Value>(100).sender,
       .os_version = device_info::get_os_semver});
}

async::Task<int> serve() {
  auto log = set_up();
  if (!log) {
    std::fprintf(stderr, "vayl-svc: %s\n", log.error().to_text().c_str());
    co_return EXIT_FAILURE;
  }
  async::Signals stop{SIGINT, SIGTERM};
  LOG_INFO("Service started");
  std::optional settings = co_await settings_manager::VaylSettingsManager::start({});
  auto settings_log = async::spawn(
      "settings log", vayl_svc::log_settings(settings->configuration(), settings->sources()));
  int signal = co_await stop.next();
  settings.reset();
  co_await settings_log.wait();  // ends when all changes are stored
  LOG_INFO("Service stopped").with("signal", signal);
  co_return EXIT_SUCCESS;
}

}  // namespace

int main(int count, char** arguments) {
  platform::replace_closed_standard_streams();
  child_process::exec_as_nobody_if_requested({arguments, static_cast<std::size_t>(count)});
  async::Runtime runtime;
  return runtime.block_on(serve());
}

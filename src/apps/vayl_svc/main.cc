// The privileged daemon.

#include <cstdio>
#include <cstdlib>

#include "actor_crash_reporting/crash_folder.h"
#include "async/runtime.h"
#include "child_process/nobody.h"
#include "device_info/identity.h"
#include "error/try.h"
#include "events/log.h"
#include "logger/logger.h"
#include "paths/paths.h"
#include "platform/descriptor.h"
#include "platform/heap.h"
#include "vayl_svc/service.h"
#include "vayl_svc/targeted_log_config.h"

namespace {

error::Result<logger::LogGuard> set_up(async::Sender<json::Value> structured_logs,
                                       async::Receiver<std::string> filters) {
  TRY(paths::create_data_dir(), "failed to create the data directory");
  // A failure here does not stop the daemon. The result is kept until the logger exists, since
  // before that there is no log to report it in.
  auto crash_folder = actor_crash_reporting::create_crash_folder();
  auto log = TRY(logger::setup_logger(
      paths::app_log_path(), vayl_svc::targeted_log_config(),
      {.path = paths::app_dynamic_log_path(), .filters = std::move(filters)},
      {.uploader = std::move(structured_logs), .os_version = device_info::get_os_semver}));
  if (!crash_folder)
    LOG_ERROR("Failed to create the folder of crash reports").with("error", crash_folder.error());
  return log;
}

int fail(const error::Error& error) {
  std::fprintf(stderr, "vayl-svc: %s\n", error.to_text().c_str());
  return EXIT_FAILURE;
}

async::Task<int> serve(async::Runtime* runtime) {
  // The two channels run in opposite directions: structured logs go from the logger to the
  // service, filters from the service to the logger. They are made first because each side needs
  // its end at the start.
  auto structured_logs = async::channel<json::Value>(100);
  auto filters = async::channel<std::string>(1);
  // Holds the log guard until this coroutine ends, so that the error of a failed run can still be
  // logged below.
  auto log = set_up(std::move(structured_logs.sender), std::move(filters.receiver));
  if (!log) co_return fail(log.error());
  auto served = co_await vayl_svc::VaylService::run(
      runtime, {std::move(structured_logs.receiver), std::move(filters.sender)});
  if (served) co_return EXIT_SUCCESS;
  LOG_ERROR("{}", served.error());
  co_return fail(served.error());
}

}  // namespace

int main(int count, char** arguments) {
  // Comes before anything opens a file: with descriptor 2 closed, the next file could get that
  // number and receive what fail() prints.
  platform::replace_closed_standard_streams();
  // Done before there is a runtime, so a process that is to become another program has not begun
  // to be the daemon.
  child_process::exec_as_nobody_if_requested({arguments, static_cast<std::size_t>(count)});
  platform::keep_heap_small();
  async::Runtime runtime;
  return runtime.block_on(serve(&runtime));
}

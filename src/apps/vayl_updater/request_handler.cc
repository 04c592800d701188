/*
 * Carries one update request from the download to the installation, with the database as the
 * channel to the daemon: orders are read from the request row, and progress is written as
 * statuses. run() races the download against next_interruption(), verifies the file, records it as
 * downloaded, and waits for the order that leads to handle_install(). Expected ends come back as a
 * RequestOutcome, while an error such as a failed database access goes to the caller, which then
 * has to settle the request.
 */
#include "vayl_updater/request_handler.h"

#include "async/blocking.h"
#include "async/select.h"
#include "async/time.h"
#include "backoff/backoff.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/temporary_file.h"
#include "paths/paths.h"
#include "platform/package.h"
#include "semver/version.h"
#include "vayl_updater/installation.h"
#include "vayl_updater/package_signature.h"
#include "vayl_updater/status.h"

namespace vayl_updater {

using namespace std::chrono_literals;
using namespace vayl_db::updater;
using async::on;
using async::Task;

namespace {

constexpr auto install_command_timeout = 600s;

// The signature covers the file alone, and would also fit an older version that was signed with
// that key. Blocks.
error::Result<> verify(const UpdateRequestRow& request, const DownloadedPackage& package) {
  // The signature comes first, so that the package's contents are parsed only once it fits the
  // key.
  TRY(verify_signature(package.path, package.signature, request.public_key));
  auto info =
      TRY(platform::read_package_info(package.path), "failed to read the package's version");
  if (semver::is_same_version(info.version, request.target_version)) return {};
  return std::unexpected("the package holds version '" + info.version + "' in place of '" +
                         request.target_version + "'");
}

}  // namespace

Task<error::Result<RequestOutcome>> RequestHandler::run() {
  // Only root can look into it: what has been verified there is what gets installed.
  auto folder = fs::TemporaryDirectory::create(paths::updater_packages_dir(),
                                               request_.request_id.to_text() + "-");
  if (!folder)
    co_return fail(UpdateError::DownloadFailed,
                   error::Error(folder.error()).context("failed to create package temp directory"));

  std::expected<DownloadedPackage, error::Error> package;
  // Whichever ends first decides. The download's branch stores its result and yields nullopt, so
  // `package` is to be read only when no interruption came. A failed read of the request row
  // leaves through CO_TRY.
  auto interrupted = CO_TRY(co_await async::select(
      on(next_interruption(false),
         [](auto reason) -> error::Result<std::optional<Interruption>> { return reason; }),
      on(download_with_retries(folder->path()),
         [&](auto downloaded) -> error::Result<std::optional<Interruption>> {
           package = std::move(downloaded);
           return std::nullopt;
         })));
  if (interrupted) co_return stop_for(*interrupted);
  if (!package) {
    LOG_ERROR("Download failed, retries exhausted").with("err", package.error());
    co_return fail(UpdateError::DownloadFailed, package.error());
  }

  auto verified = co_await async::blocking(
      [request = request_, package = *package] { return verify(request, package); });
  if (!verified) {
    LOG_ERROR("Signature verification failed")
        .with("err", verified.error())
        .with("ed_signature", package->signature)
        .with("public_key", request_.public_key);
    co_return fail(UpdateError::SignatureInvalid, verified.error());
  }
  // Recorded only after the verification, so that the daemon does not take a package for
  // downloaded that has not passed it.
  CO_TRY(record_status(context_.database, request_, {.status = UpdateStatus::Downloaded}));
  // Runs while `folder` is still in scope, since the installation needs the package in it.
  co_return co_await wait_for_install();
}

Task<std::expected<DownloadedPackage, error::Error>> RequestHandler::download_with_retries(
    std::string folder) {
  // Three delays of 5 seconds make four attempts at most. A permanent error ends them at once.
  auto delays = backoff::Delays(backoff::Constant{.delay = 5s, .max_times = 3});
  while (true) {
    auto package =
        co_await download_package(request_.target_version, folder, [this](const std::string& path) {
          return record_status(context_.database, request_, {.status = UpdateStatus::Downloading},
                               path);
        });
    if (package) co_return *std::move(package);
    const error::Error& why = package.error().error;
    auto delay = package.error().is_permanent ? std::nullopt : delays.next();
    if (!delay) co_return std::unexpected(why);
    // The status stays at Downloading with the error beside it, since the request is still alive.
    // Failing to record this does not stop the retries.
    std::ignore = record_status(context_.database, request_,
                                {.status = UpdateStatus::Downloading,
                                 .error = UpdateError::DownloadFailed,
                                 .error_detail = why.to_debug()});
    LOG_WARN("Download failed, retrying after 5s").with("err", why);
    co_await async::sleep(*delay);
  }
}

Task<error::Result<RequestOutcome>> RequestHandler::wait_for_install() {
  // Three cases come out of this: empty after 600 seconds, an error if the request row could not
  // be read, or the interruption itself.
  auto interruption = co_await async::select(
      on(async::sleep(install_command_timeout),
         [] { return std::optional<error::Result<Interruption>>(); }),
      on(next_interruption(true), [](auto next) { return std::optional(std::move(next)); }));
  if (!interruption) {
    CO_TRY(record_status(context_.database, request_,
                         {.status = UpdateStatus::Error,
                          .error = UpdateError::Timeout,
                          .error_detail = "daemon did not send install command within timeout"}));
    LOG_WARN("Timed out waiting for install command");
    co_return Failed{request_.request_id, UpdateError::Timeout};
  }
  const Interruption reason = CO_TRY(*std::move(interruption));
  if (reason != Interruption::install_ordered) co_return stop_for(reason);
  LOG_INFO("Daemon sent install command");
  co_return co_await handle_install(&context_, request_);
}

// Events only wake the loop, and the row decides. It is read before the first wait, so that an
// earlier change counts too, such as a cancel sent during the verification, or an order to install
// that was passed over while the download ran.
Task<error::Result<RequestHandler::Interruption>> RequestHandler::next_interruption(
    bool is_downloaded) {
  while (true) {
    auto request = CO_TRY(read_request(context_.database));
    // Another id means that the request has been replaced, which ends this one just as a deleted
    // row does.
    if (!request || request->request_id != request_.request_id)
      co_return Interruption::request_gone;
    if (request->action == UpdateAction::Cancel) co_return Interruption::cancelled;
    if (request->action == UpdateAction::Install && is_downloaded)
      co_return Interruption::install_ordered;
    bool is_ending =
        co_await async::select(on(context_.shutdown.requested(), [] { return true; }),
                               on(context_.request_changes.next_event(), [] { return false; }));
    if (is_ending) co_return Interruption::shutdown;
  }
}

error::Result<RequestOutcome> RequestHandler::stop_for(Interruption reason) {
  switch (reason) {
    case Interruption::cancelled:
      LOG_INFO("Daemon sent cancel command");
      return handle_cancel(context_.database, request_);
    case Interruption::request_gone:
      return Rejected{"request row disappeared while waiting for install command"};
    case Interruption::shutdown:
    // The order to install does not get here: wait_for_install() takes it itself, and during the
    // download it is not reported. The case completes the switch.
    case Interruption::install_ordered:
      return Interrupted{};
  }
  std::unreachable();
}

// If the status cannot be recorded, the caller gets that error in place of Failed, and the request
// is still without its last status.
error::Result<RequestOutcome> RequestHandler::fail(UpdateError kind, const error::Error& why) {
  TRY(record_status(
      context_.database, request_,
      {.status = UpdateStatus::Error, .error = kind, .error_detail = why.to_debug()}));
  return Failed{request_.request_id, kind};
}

error::Result<RequestOutcome> handle_cancel(vayl_db::Connection& database,
                                            const UpdateRequestRow& request) {
  auto latest = TRY(latest_status(database, request.request_id));
  // A request can be cancelled without a status, or at Downloading or Downloaded. At Installing,
  // say, it is rejected and its status stays as it is.
  if (latest && latest->status != UpdateStatus::Downloading &&
      latest->status != UpdateStatus::Downloaded) {
    return Rejected{"cancel received for request " + request.request_id.to_text() +
                    ", but status is Some(" + to_debug(latest->status) + ")"};
  }
  TRY(record_status(database, request, {.status = UpdateStatus::Cancelled}));
  return Cancelled{request.request_id};
}

}  // namespace vayl_updater
